// The signature of a document, made while the document is written.

#pragma once

#include <string>
#include <string_view>

#include <openssl/provider.h>

#include "pdfras/pdfras_crypto.h"

struct PdfrasSignature {
    // Certificate and key come from a PKCS #12 file.
    PdfrasSignature(const char* a_certificateFile, const char* a_password);

    void Add(std::string_view a_bytes);
    std::string Finish();

    // What the document says of it.
    std::string contact;
    std::string location;
    std::string name;
    std::string reason;

private:
    using Provider = PdfrasOwned<OSSL_PROVIDER, OSSL_PROVIDER_unload>;

    // Older certificate files are enciphered with what only the legacy part of OpenSSL still knows.
    // The host's own settings stay as they are.
    const PdfrasOwned<OSSL_LIB_CTX, OSSL_LIB_CTX_free> m_library;
    const Provider m_default;
    const Provider m_legacy; // without it only those files fail
    PdfrasCms m_message;
    PdfrasBio m_input;
};
