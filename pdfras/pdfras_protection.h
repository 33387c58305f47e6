// PdfrasProtection: the key that encrypts a file, and the encryption dictionary, from which
// authorized persons can get the key.

#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "pdfras/pdfras.h"

struct PdfrasProtection {
    // For files that can be opened with the user password or the owner password. a_permissions
    // restricts what is allowed with the user password.
    static PdfrasProtection ForPasswords(std::string_view a_userPassword,
                                         std::string_view a_ownerPassword, uint32_t a_permissions,
                                         bool a_encryptsMetadata);
    // For files that can be opened with the private key for one of the recipients' certificates.
    static PdfrasProtection ForRecipients(const PdfrasRecipient* a_recipients, int a_count,
                                          bool a_encryptsMetadata);

    bool IsOn() const { return !key.empty(); }

    std::string key;              // for AES-256; empty: the file isn't encrypted
    std::string dictionary;       // the encryption dictionary in the file
    bool encryptsMetadata = true; // also encrypt the metadata
};
