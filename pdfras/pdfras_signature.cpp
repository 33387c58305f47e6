// Creates signatures with OpenSSL.

#include "pdfras/pdfras_signature.h"

static void FreeCertificates(STACK_OF(X509) * a_list) { sk_X509_pop_free(a_list, X509_free); }

// Members are initialized in the order of their declaration: the library context comes first,
// because both providers load into it. Destruction runs in reverse, so the context goes last.
PdfrasSignature::PdfrasSignature(const char* a_certificateFile, const char* a_password)
    : m_library(OSSL_LIB_CTX_new()), m_default(OSSL_PROVIDER_load(m_library.get(), "default")),
      m_legacy(OSSL_PROVIDER_load(m_library.get(), "legacy"))
{
    constexpr const char* what = "the signer's certificate";
    const PdfrasBio file(BIO_new_file(a_certificateFile, "rb"));
    PdfrasThrowUnless(file != nullptr, what);
    // Ties the store to m_library, so that decryption can use the providers loaded there.
    // d2i_PKCS12_bio fills this object and returns it, so store becomes its owner.
    PKCS12* empty = PKCS12_init_ex(NID_pkcs7_data, m_library.get(), nullptr);
    const PdfrasOwned<PKCS12, PKCS12_free> store(d2i_PKCS12_bio(file.get(), &empty));
    PdfrasThrowUnless(store != nullptr, what);
    EVP_PKEY* key = nullptr;
    X509* certificate = nullptr;
    STACK_OF(X509)* chain = nullptr;
    // The result is checked only after the three pointers have owners, so that they are freed if
    // the check throws. A file can also open without containing a key or a certificate.
    const bool isOpen = PKCS12_parse(store.get(), a_password, &key, &certificate, &chain) == 1;
    const PdfrasOwned<EVP_PKEY, EVP_PKEY_free> ownedKey(key);
    const PdfrasCertificate ownedCertificate(certificate);
    const PdfrasOwned<STACK_OF(X509), FreeCertificates> ownedChain(chain);
    PdfrasThrowUnless(isOpen && key != nullptr && certificate != nullptr, what);
    // CMS_PARTIAL leaves the message open for the data that Add supplies later, and CMS_DETACHED
    // keeps that data out of the message.
    m_message.reset(CMS_sign_ex(certificate, key, chain, nullptr,
                                CMS_BINARY | CMS_DETACHED | CMS_PARTIAL | CMS_NOSMIMECAP,
                                m_library.get(), nullptr));
    PdfrasThrowUnless(m_message != nullptr, "signature");
    m_input.reset(CMS_dataInit(m_message.get(), nullptr));
    PdfrasThrowUnless(m_input != nullptr, "signature");
}

void PdfrasSignature::Add(std::string_view a_bytes)
{
    // BIO_write takes the count as an int, so 2.5 GiB go in as pieces of 1, 1 and 0.5 GiB.
    for (constexpr size_t maxPieceSize = 1 << 30; !a_bytes.empty();) {
        const std::string_view piece = a_bytes.substr(0, maxPieceSize);
        const int count = static_cast<int>(piece.size());
        PdfrasThrowUnless(BIO_write(m_input.get(), piece.data(), count) == count, "signature");
        a_bytes.remove_prefix(piece.size());
    }
}

std::string PdfrasSignature::Finish()
{
    // Signs the digest that m_input has computed so far, so all calls of Add must come before
    // this.
    PdfrasThrowUnless(BIO_flush(m_input.get()) == 1 &&
                          CMS_dataFinal(m_message.get(), m_input.get()) == 1,
                      "signature");
    return PdfrasToDer(m_message.get());
}
