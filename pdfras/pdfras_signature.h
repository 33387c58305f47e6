// The signature of a document, made while the document is written.

#pragma once

#include <string>
#include <string_view>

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
    PdfrasOwned<OSSL_LIB_CTX, OSSL_LIB_CTX_free> m_library;
    PdfrasCms m_message;
    PdfrasBio m_input;
};
