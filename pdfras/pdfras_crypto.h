// Wrappers for functions of OpenSSL. They own OpenSSL's objects and turn its errors into
// exceptions.

#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include <openssl/cms.h>
#include <openssl/evp.h>
#include <openssl/pkcs12.h>

template <auto Free>
struct PdfrasFree {
    template <class T>
    void operator()(T* a_object) const
    {
        Free(a_object);
    }
};
template <class T, auto Free>
using PdfrasOwned = std::unique_ptr<T, PdfrasFree<Free>>;
using PdfrasBio = PdfrasOwned<BIO, BIO_free_all>;
using PdfrasCertificate = PdfrasOwned<X509, X509_free>;
using PdfrasCms = PdfrasOwned<CMS_ContentInfo, CMS_ContentInfo_free>;

// Throws an exception if a_condition is false. The exception's text contains a_errorText, and
// OpenSSL's error if there is one.
void PdfrasThrowUnless(bool a_condition, const char* a_errorText);

// Returns a_byteCount random bytes.
std::string PdfrasCreateRandomBytes(size_t a_byteCount);
std::string PdfrasComputeHash(const EVP_MD* a_algorithm, std::string_view a_bytes);
// Returns the message in the binary format DER.
std::string PdfrasToDer(CMS_ContentInfo* a_message);

// Encrypts data piece by piece.
class PdfrasCipher {
public:
    // If a_isPadded is false, the data must consist of complete blocks.
    PdfrasCipher(const EVP_CIPHER* a_algorithm, std::string_view a_key,
                 std::string_view a_initVector, bool a_isPadded);
    // Encrypts a_bytes. *a_out receives the encrypted data.
    void Add(std::string_view a_bytes, std::string* a_out);
    // Ends the encryption. *a_out receives the last encrypted block. Without padding, *a_out
    // becomes empty, because Add has already returned all blocks.
    void Finish(std::string* a_out);

private:
    PdfrasOwned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> m_context;
};
// Encrypts data that consists of complete blocks.
std::string PdfrasEncryptBlocks(const EVP_CIPHER* a_algorithm, std::string_view a_key,
                                std::string_view a_initVector, std::string_view a_bytes);
