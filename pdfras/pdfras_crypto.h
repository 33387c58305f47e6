// The parts of OpenSSL that pages need, with owners for its objects and exceptions for its errors.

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

// Throws with a_what and OpenSSL's own reason.
void PdfrasCheck(bool a_isGood, const char* a_what);

std::string PdfrasRandom(size_t a_count);
std::string PdfrasHash(const EVP_MD* a_kind, std::string_view a_bytes);
std::string PdfrasToDer(CMS_ContentInfo* a_message);

// Enciphers a text that comes in pieces.
class PdfrasCipher {
public:
    PdfrasCipher(const EVP_CIPHER* a_kind, std::string_view a_key, std::string_view a_vector,
                 bool a_pads);
    void Add(std::string_view a_bytes, std::string* a_out); // replaces what a_out held
    void Finish(std::string* a_out);

private:
    PdfrasOwned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> m_context;
};
// A text of whole blocks in one go.
std::string PdfrasEncipher(const EVP_CIPHER* a_kind, std::string_view a_key,
                           std::string_view a_vector, std::string_view a_bytes);
