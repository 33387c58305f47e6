// PdfrasSignature: creates the signature of a file while the file is written.

#pragma once

#include <string>
#include <string_view>

#include <openssl/provider.h>

#include "pdfras/pdfras_crypto.h"

struct PdfrasSignature {
    // Reads the certificate and the key from a PKCS #12 file.
    PdfrasSignature(const char* a_certificateFile, const char* a_password);

    // Adds data that the signature covers.
    void Add(std::string_view a_bytes);
    // Returns the signature in the binary format DER.
    std::string Finish();

    // ---- Texts that are written to the file together with the signature

    std::string contact;
    std::string location;
    std::string name;
    std::string reason;

private:
    using Provider = PdfrasOwned<OSSL_PROVIDER, OSSL_PROVIDER_unload>;

    // Older certificate files use ciphers that only OpenSSL's legacy provider supports. The
    // providers are loaded into a separate library context, so that the settings of the host
    // process don't change.
    const PdfrasOwned<OSSL_LIB_CTX, OSSL_LIB_CTX_free> m_library;
    const Provider m_default;
    const Provider m_legacy; // may be null; then only such old files can't be read
    PdfrasCms m_message;
    PdfrasBio m_input;
};
