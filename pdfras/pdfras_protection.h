// How a document is encrypted: the key for what it holds, and what it says to those who may open
// it.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "pdfras/pdfras.h"

struct PdfrasProtection {
    static PdfrasProtection ForPasswords(std::string_view a_user, std::string_view a_owner,
                                         uint32_t a_permissions, bool a_hidesMetadata);
    static PdfrasProtection ForRecipients(const PdfrasRecipient* a_recipients, int a_count,
                                          bool a_hidesMetadata);

    bool IsOn() const { return !key.empty(); }

    std::string key;        // for AES-256; empty: not encrypted
    std::string dictionary; // of the document
    bool hidesMetadata = true;
};
