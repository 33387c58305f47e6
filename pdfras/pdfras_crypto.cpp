// Random numbers, hashes and encryption with OpenSSL.

#include "pdfras/pdfras_crypto.h"

#include <stdexcept>

#include <openssl/err.h>
#include <openssl/rand.h>

static const unsigned char* Bytes(std::string_view a_text)
{
    return reinterpret_cast<const unsigned char*>(a_text.data());
}
static unsigned char* Bytes(std::string* a_text)
{
    return reinterpret_cast<unsigned char*>(a_text->data());
}

void PdfrasThrowUnless(bool a_condition, const char* a_errorText)
{
    if (a_condition) {
        return;
    }
    std::string text = a_errorText;
    // Takes the oldest entry from the thread's error queue. The code is 0 if OpenSSL reported
    // nothing, and then the text is a_errorText alone.
    if (const unsigned long code = ERR_get_error()) {
        char reason[256];
        ERR_error_string_n(code, reason, sizeof reason);
        text += std::string(": ") + reason;
    }
    // One failure can leave several entries. The rest must go, or a later exception would report
    // an old error.
    ERR_clear_error();
    throw std::runtime_error(text);
}

std::string PdfrasCreateRandomBytes(size_t a_byteCount)
{
    std::string bytes(a_byteCount, '\0');
    PdfrasThrowUnless(RAND_bytes(Bytes(&bytes), static_cast<int>(a_byteCount)) == 1,
                      "random numbers");
    return bytes;
}

std::string PdfrasComputeHash(const EVP_MD* a_algorithm, std::string_view a_bytes)
{
    // Has room for the longest digest. The hash is cut to its real length below, such as 32 bytes
    // for SHA-256.
    std::string hash(EVP_MAX_MD_SIZE, '\0');
    unsigned length = 0;
    PdfrasThrowUnless(EVP_Digest(a_bytes.data(), a_bytes.size(), Bytes(&hash), &length, a_algorithm,
                                 nullptr) == 1,
                      "hash");
    hash.resize(length);
    return hash;
}

std::string PdfrasToDer(CMS_ContentInfo* a_message)
{
    // The first call has no buffer and only measures. A negative result becomes 0, so der stays
    // empty and the check below throws.
    std::string der(static_cast<size_t>(std::max(i2d_CMS_ContentInfo(a_message, nullptr), 0)),
                    '\0');
    // i2d_CMS_ContentInfo moves this pointer past the bytes it writes, so it must be a separate
    // variable.
    unsigned char* place = Bytes(&der);
    PdfrasThrowUnless(!der.empty() && i2d_CMS_ContentInfo(a_message, &place) > 0, "message");
    return der;
}

PdfrasCipher::PdfrasCipher(const EVP_CIPHER* a_algorithm, std::string_view a_key,
                           std::string_view a_initVector, bool a_isPadded)
    : m_context(EVP_CIPHER_CTX_new())
{
    // OpenSSL isn't told the lengths of the key and the vector. Both must have the size that
    // a_algorithm expects, such as 32 and 16 bytes for AES-256 in CBC mode.
    PdfrasThrowUnless(m_context != nullptr &&
                          EVP_EncryptInit_ex(m_context.get(), a_algorithm, nullptr, Bytes(a_key),
                                             Bytes(a_initVector)) == 1,
                      "cipher");
    EVP_CIPHER_CTX_set_padding(m_context.get(), a_isPadded);
}

void PdfrasCipher::Add(std::string_view a_bytes, std::string* a_out)
{
    int count = 0;
    // Bytes left over from the previous call can complete a block, so the output can be longer
    // than a_bytes. With AES, 20 bytes give 16 and leave 4; another 12 then give 16.
    a_out->resize(a_bytes.size() + EVP_MAX_BLOCK_LENGTH);
    PdfrasThrowUnless(EVP_EncryptUpdate(m_context.get(), Bytes(a_out), &count, Bytes(a_bytes),
                                        static_cast<int>(a_bytes.size())) == 1,
                      "cipher");
    a_out->resize(static_cast<size_t>(count));
}

void PdfrasCipher::Finish(std::string* a_out)
{
    int count = 0;
    a_out->resize(EVP_MAX_BLOCK_LENGTH);
    PdfrasThrowUnless(EVP_EncryptFinal_ex(m_context.get(), Bytes(a_out), &count) == 1, "cipher");
    a_out->resize(static_cast<size_t>(count));
}

std::string PdfrasEncryptBlocks(const EVP_CIPHER* a_algorithm, std::string_view a_key,
                                std::string_view a_initVector, std::string_view a_bytes)
{
    std::string out;
    // Finish isn't needed, because without padding Add returns each complete block at once.
    PdfrasCipher(a_algorithm, a_key, a_initVector, false).Add(a_bytes, &out);
    return out;
}
