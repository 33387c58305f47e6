// Creates the keys and encryption dictionaries that PDF 2.0 defines, for passwords and for the
// owners of certificates.

#include "pdfras/pdfras_protection.h"

#include "pdfras/pdfras_crypto.h"
#include "pdfras/pdfras_text.h"

#include <openssl/pem.h>

namespace {

constexpr uint32_t s_reservedPermissions = 0xFFFFF2C0; // always set in a permission word
constexpr const char* s_yesOrNo[] = {"false", "true"};

// Returns a hash of the password. The computation is slow on purpose, so that attackers can't try
// many passwords.
std::string HashPassword(std::string_view a_password, std::string_view a_salt,
                         std::string_view a_userEntry)
{
    const EVP_MD* const kinds[] = {EVP_sha256(), EVP_sha384(), EVP_sha512()};
    std::string key =
        PdfrasComputeHash(kinds[0], std::string(a_password).append(a_salt).append(a_userEntry));
    for (int round = 1;; ++round) {
        const std::string once = std::string(a_password).append(key).append(a_userEntry);
        std::string many;
        for (int i = 0; i < 64; ++i) {
            many += once;
        }
        const std::string mixed =
            PdfrasEncryptBlocks(EVP_aes_128_cbc(), key.substr(0, 16), key.substr(16, 16), many);
        // The first 16 bytes, read as one number modulo 3, select the next hash function. The sum
        // of these bytes has the same remainder, because 256 modulo 3 is 1.
        unsigned rest = 0;
        for (int i = 0; i < 16; ++i) {
            rest += static_cast<unsigned char>(mixed[i]);
        }
        key = PdfrasComputeHash(kinds[rest % 3], mixed);
        if (round >= 64 && static_cast<unsigned char>(mixed.back()) <= round - 32) {
            return key.substr(0, 32);
        }
    }
}

// The entries for a password in the encryption dictionary: a hash to check the password, and the
// key of the file, encrypted with the password.
struct Lock {
    Lock(std::string_view a_password, std::string_view a_userEntry, const std::string& a_key)
    {
        const std::string_view password = a_password.substr(0, 127); // PDF ignores further bytes
        const std::string checkSalt = PdfrasCreateRandomBytes(8);
        const std::string keySalt = PdfrasCreateRandomBytes(8);
        entry = HashPassword(password, checkSalt, a_userEntry) + checkSalt + keySalt;
        wrappedKey =
            PdfrasEncryptBlocks(EVP_aes_256_cbc(), HashPassword(password, keySalt, a_userEntry),
                                std::string(16, '\0'), a_key);
    }
    std::string entry;
    std::string wrappedKey;
};

PdfrasCertificate ReadCertificate(const char* a_path)
{
    const PdfrasBio file(BIO_new_file(a_path, "rb"));
    PdfrasThrowUnless(file != nullptr, "the recipient's certificate");
    PdfrasCertificate certificate(PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr));
    if (certificate == nullptr) { // not in PEM format, so try the binary format
        PdfrasThrowUnless(BIO_seek(file.get(), 0) == 0, "the recipient's certificate");
        certificate.reset(d2i_X509_bio(file.get(), nullptr));
    }
    PdfrasThrowUnless(certificate != nullptr, "the recipient's certificate");
    return certificate;
}

void FreeListOnly(STACK_OF(X509) * a_list) { sk_X509_free(a_list); }

// Returns a message that contains a_secret and that only the owner of the certificate can read.
std::string EncryptForOwner(const std::string& a_secret, X509* a_certificate)
{
    const PdfrasOwned<STACK_OF(X509), FreeListOnly> readers(sk_X509_new_null());
    PdfrasThrowUnless(readers != nullptr && sk_X509_push(readers.get(), a_certificate) == 1,
                      "message");
    const PdfrasBio input(BIO_new_mem_buf(a_secret.data(), static_cast<int>(a_secret.size())));
    const PdfrasCms message(CMS_encrypt(readers.get(), input.get(), EVP_aes_256_cbc(), CMS_BINARY));
    PdfrasThrowUnless(message != nullptr, "message");
    return PdfrasToDer(message.get());
}

} // namespace

PdfrasProtection PdfrasProtection::ForPasswords(std::string_view a_userPassword,
                                                std::string_view a_ownerPassword,
                                                uint32_t a_permissions, bool a_encryptsMetadata)
{
    const std::string key = PdfrasCreateRandomBytes(32);
    const Lock user(a_userPassword, "", key);
    const Lock owner(a_ownerPassword, user.entry, key);
    const uint32_t permissions = a_permissions | s_reservedPermissions;
    std::string check(8, '\xFF');
    for (unsigned i = 0; i < 4; ++i) {
        check[i] = static_cast<char>(permissions >> 8 * i);
    }
    check += (a_encryptsMetadata ? "Tadb" : "Fadb") + PdfrasCreateRandomBytes(4);
    const std::string checkEntry =
        PdfrasEncryptBlocks(EVP_aes_256_ecb(), key, std::string(16, '\0'), check);
    const std::string dictionary = PdfrasFormat(
        "<< /Filter /Standard /V 5 /R 6 /Length 256 /P %d /U %s /UE %s /O %s /OE %s /Perms %s "
        "/EncryptMetadata %s /CF << /StdCF << /CFM /AESV3 /AuthEvent /DocOpen /Length 32 >> >> "
        "/StmF /StdCF /StrF /StdCF >>",
        static_cast<int32_t>(permissions), PdfrasFormatHexString(user.entry).c_str(),
        PdfrasFormatHexString(user.wrappedKey).c_str(), PdfrasFormatHexString(owner.entry).c_str(),
        PdfrasFormatHexString(owner.wrappedKey).c_str(), PdfrasFormatHexString(checkEntry).c_str(),
        s_yesOrNo[a_encryptsMetadata]);
    return {key, dictionary, a_encryptsMetadata};
}

PdfrasProtection PdfrasProtection::ForRecipients(const PdfrasRecipient* a_recipients, int a_count,
                                                 bool a_encryptsMetadata)
{
    PdfrasThrowUnless(a_count > 0, "nobody could open the page");
    const std::string seed = PdfrasCreateRandomBytes(20);
    std::string material = seed;
    std::string messages;
    for (int i = 0; i < a_count; ++i) {
        std::string secret = seed;
        for (int shift = 24; shift >= 0; shift -= 8) {
            secret +=
                static_cast<char>((a_recipients[i].permissions | s_reservedPermissions) >> shift);
        }
        const PdfrasCertificate certificate = ReadCertificate(a_recipients[i].certificateFile);
        const std::string message = EncryptForOwner(secret, certificate.get());
        material += message;
        messages += PdfrasFormatHexString(message) + ' ';
    }
    if (!a_encryptsMetadata) {
        material += "\xFF\xFF\xFF\xFF";
    }
    const std::string dictionary =
        PdfrasFormat("<< /Filter /Adobe.PubSec /SubFilter /adbe.pkcs7.s5 /V 5 /Length 256 /CF << "
                     "/DefaultCryptFilter << /CFM /AESV3 /Length 256 /EncryptMetadata %s "
                     "/Recipients [ %s] >> >> "
                     "/StmF /DefaultCryptFilter /StrF /DefaultCryptFilter >>",
                     s_yesOrNo[a_encryptsMetadata], messages.c_str());
    return {PdfrasComputeHash(EVP_sha256(), material), dictionary, a_encryptsMetadata};
}
