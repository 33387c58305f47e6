// The functions of COsString for SHA-256 and for encryption. Encryption isn't available on this
// platform, so Encrypt and Decrypt always fail.

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_sha256.h"

EOSSTS COsString::EncryptSHA256(char* a_dst, size_t a_size, const void* a_data, size_t a_length)
{
    constexpr size_t textSize = 2 * sizeof(OsSha256Digest) + 1;
    if (a_dst == nullptr || a_size < textSize || (a_data == nullptr && a_length != 0)) {
        OS_LOG_SEVERE("Bad argument...");
        return OS_STS_NOROOM;
    }
    for (const uint8_t byte : OsCalculateSha256(a_data, a_length)) {
        *a_dst++ = "0123456789ABCDEF"[byte >> 4];
        *a_dst++ = "0123456789ABCDEF"[byte & 15];
    }
    *a_dst = 0;
    return OS_STS_SUCCESS;
}

int COsString::Encrypt(unsigned char*, int*, const char*, const char*, int)
{
    OS_LOG_SEVERE("Not implemented...");
    return OS_STS_FAILED;
}

int COsString::Decrypt(char*, int*, const unsigned char*, int, const char*, int)
{
    OS_LOG_SEVERE("Not implemented...");
    return OS_STS_FAILED;
}
