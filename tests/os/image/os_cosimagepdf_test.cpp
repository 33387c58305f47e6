#include "os/image/os_cosimage.h"

#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <tuple>

#include "tests/os/image/image_services.h"
#include "tests/os/image/scanned_picture.h"

namespace {

using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

class PdfImage : public ImageServices {
protected:
    // Creates a PDF page with the same arguments as the driver.
    EOSSTS Create(const ScannedPicture& a_picture, const std::string& a_profile,
                  const char* a_certificate = nullptr, const char* a_password = nullptr)
    {
        return m_image->Create(m_page.c_str(), a_picture.CreateReport().c_str(), false, false,
                               OS_IMAGEFILEFORMAT_PDFRASTER, OS_IMAGEMULTIPAGE_NONE, false, false,
                               0, a_certificate, a_password, a_profile.c_str(), true);
    }
    // Returns the image that a PDF reader extracts from the page.
    Pixels ExtractImage(const std::string& a_options = "")
    {
        RunProgram("pdfimages " + a_options + " " + m_page + " " + Path("seen"));
        const Pixels pixels = ReadPixels("cat " + Path("seen-000.p?m"));
        RunProgram("rm " + Path("seen-000.p?m"));
        return pixels;
    }
    // Creates a key and a certificate in separate files, and both together in a .pfx file with the
    // password "secret".
    void CreateKeyFiles(const std::string& a_name)
    {
        const std::string name = Path(a_name);
        RunProgram("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=" + a_name + " -keyout " +
                   name + ".key -out " + name + ".pem 2>/dev/null");
        RunProgram("openssl pkcs12 -export -passout pass:secret -inkey " + name + ".key -in " +
                   name + ".pem -out " + name + ".pfx");
    }

    const std::string m_page = Path("page.pdf");
};

constexpr const char* s_passwords =
    "<name>office</name><type>password</type><passwordUser><![CDATA[Öffne mich]]></passwordUser>"
    "<passwordOwner>meins</passwordOwner>";

TEST_F(PdfImage, AllFormatsCanBeSavedAsPdf)
{
    constexpr auto BW = OS_IMAGEFORMAT_BW;
    constexpr auto GRAY = OS_IMAGEFORMAT_GRAY8;
    constexpr auto RGB = OS_IMAGEFORMAT_RGB24;
    constexpr auto NONE = OS_IMAGECOMPRESSION_NONE;
    constexpr auto GROUP4 = OS_IMAGECOMPRESSION_GROUP4;
    constexpr auto JPEG = OS_IMAGECOMPRESSION_JPEG;
    for (const auto& [format, compression, padding] :
         {std::tuple(BW, NONE, 0), std::tuple(BW, NONE, 3), std::tuple(BW, GROUP4, 0),
          std::tuple(GRAY, NONE, 3), std::tuple(GRAY, JPEG, 0), std::tuple(RGB, NONE, 0),
          std::tuple(RGB, JPEG, 0)}) {
        SCOPED_TRACE(testing::Message() << format << " " << compression << " +" << padding);
        const ScannedPicture picture(Path(""), format, compression, padding);
        m_image->SetMetadata("{\"page\": \"<1>\"}");
        ASSERT_EQ(OS_STS_SUCCESS, Create(picture, ""));
        EXPECT_THAT(RunProgram("qpdf --check " + m_page), HasSubstr("No syntax"));
        EXPECT_THAT(RunProgram("pdfimages -list " + m_page), HasSubstr(" 300   300 "));
        EXPECT_THAT(RunProgram("pdfinfo " + m_page), HasSubstr("Morva Quenta Inc."));
        EXPECT_THAT(TemporaryRoot::Read(m_page),
                    HasSubstr("<twaindirect:metadata>eyJwYWdlIjogIjwxPiJ9</twaindirect:metadata>"));
        EXPECT_LE(GetMaxDifference(picture.pixels, ExtractImage()), compression == JPEG ? 4 : 0);
    }
}

TEST_F(PdfImage, OpensWithEitherPasswordOnly)
{
    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE);
    m_image->SetMetadata("page 1");
    for (const bool hidesMetadata : {true, false}) {
        SetConfigValue(OS_CFGTAG_FORCE_PDF_RASTER_ENCRYPT_METADATA, hidesMetadata ? "1" : "0");
        ASSERT_EQ(OS_STS_SUCCESS, Create(picture, s_passwords));
        EXPECT_EQ(0, GetMaxDifference(picture.pixels, ExtractImage("-upw 'Öffne mich'")));
        EXPECT_EQ(0, GetMaxDifference(picture.pixels, ExtractImage("-opw meins")));
        EXPECT_THAT(RunProgram("qpdf --password=meins --check " + m_page), HasSubstr("AESv3"));
        for (const char* password : {"", "other"}) {
            EXPECT_EQ("", RunProgram("! pdfinfo -upw '" + std::string(password) + "' " + m_page +
                                     " 2>/dev/null"));
        }
        const std::string bytes = TemporaryRoot::Read(m_page);
        EXPECT_EQ(hidesMetadata, bytes.find("<twaindirect:") == std::string::npos);
        EXPECT_THAT(bytes, Not(HasSubstr(TemporaryRoot::Read(picture.file).substr(0, 100))));
    }
}

// Common programs can't read files that are encrypted for a certificate. Therefore the test
// decrypts the file step by step with OpenSSL.
TEST_F(PdfImage, OpensForTheOwnerOfTheCertificate)
{
    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    CreateKeyFiles("reader");
    CreateKeyFiles("other");
    for (const bool hidesMetadata : {true, false}) {
        SetConfigValue(OS_CFGTAG_FORCE_PDF_RASTER_ENCRYPT_METADATA, hidesMetadata ? "1" : "0");
        ASSERT_EQ(OS_STS_SUCCESS,
                  Create(picture,
                         "<type>publicKey</type><publicKeyType>AES256</publicKeyType><publicKey>" +
                             Path("reader.pem") + "</publicKey>"));
        const std::string bytes = TemporaryRoot::Read(m_page);
        const size_t message = bytes.find("/Recipients [ <") + 15;
        ASSERT_LT(message, bytes.size());
        TemporaryRoot::Write(Path("hex"),
                             bytes.substr(message, bytes.find('>', message) - message));
        const size_t image = bytes.find("\r\nstream\r\n") + 10;
        const size_t end = bytes.find("\r\nendstream\r\n");
        TemporaryRoot::Write(Path("image"), bytes.substr(image + 16, end - image - 16));
        TemporaryRoot::Write(Path("vector"), bytes.substr(image, 16));
        const std::string open = "cd " + Path("") +
                                 " && xxd -r -p hex > message && openssl cms -decrypt -inform DER "
                                 "-in message -inkey NAME.key -recip NAME.pem -out secret";
        const auto as = [&](const std::string& a_name) {
            std::string command = open;
            for (size_t i = 0; (i = command.find("NAME")) != std::string::npos;) {
                command.replace(i, 4, a_name);
            }
            return command;
        };
        RunProgram("! ( " + as("other") + " ) 2>/dev/null");
        RunProgram(as("reader"));
        RunProgram(
            "cd " + Path("") + " && KEY=$( (head -c 20 secret; cat message" +
            (hidesMetadata ? "" : "; printf '\\377\\377\\377\\377'") +
            ") | sha256sum | head -c 64)"
            " && openssl enc -d -aes-256-cbc -K $KEY -iv $(xxd -p vector) -in image -out plain"
            " && cmp plain " +
            picture.file);
    }
}

TEST_F(PdfImage, HasAValidSignature)
{
    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_GROUP4);
    CreateKeyFiles("office");
    const std::string pfx = Path("office.pfx");
    const auto look = [&](const std::string& a_password) {
        return RunProgram("pdfsig -nocert -upw '" + a_password + "' " + m_page);
    };
    SetConfigValue(OS_CFGTAG_PDFRASTER_PFX_FILE00, pfx.c_str());
    SetConfigValue(OS_CFGTAG_PDFRASTER_PFX_PASSWORD00, "secret");
    ASSERT_EQ(OS_STS_SUCCESS, Create(picture, s_passwords));
    EXPECT_THAT(look("Öffne mich"), testing::AllOf(HasSubstr("Signature is Valid"),
                                                   HasSubstr("Total document signed")));
    SetConfigValue(OS_CFGTAG_PDFRASTER_PFX_FILE00, "");
    // A key file in the format of older programs.
    const std::string old = Path("old.pfx");
    RunProgram("openssl pkcs12 -export -legacy -passout pass:secret -inkey " + Path("office.key") +
               " -in " + Path("office.pem") + " -out " + old);
    ASSERT_EQ(OS_STS_SUCCESS, Create(picture, "", old.c_str(), "secret"));
    EXPECT_THAT(look(""), HasSubstr("Signature is Valid"));
    EXPECT_EQ(0, GetMaxDifference(picture.pixels, ExtractImage()));

    std::string bytes = TemporaryRoot::Read(m_page);
    bytes[bytes.find("\r\nstream\r\n") + 20] ^= 1;
    TemporaryRoot::Write(m_page, bytes);
    EXPECT_THAT(look(""), HasSubstr("Digest Mismatch"));
}

TEST_F(PdfImage, RefusesInvalidProtectionProfiles)
{
    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    CreateKeyFiles("office");
    g_poslog->SetDebugLevel(1);
    const std::string pfx = Path("office.pfx");
    const std::string cut(s_passwords);
    for (const std::string& profile : std::initializer_list<std::string>{
             "office", "<profile><passwordUser>pass-0</passwordUser></profile>",
             "<type>Password</type><passwordUser>pass-1</passwordUser>"
             "<passwordOwner>pass-2</passwordOwner>",
             "<type>password</type><passwordUser>pass-1</passwordUser>"
             "<passwordOwner></passwordOwner>",
             cut.substr(0, cut.size() - 3),
             "<type>publicKey</type><publicKeyType>aes128</publicKeyType><publicKey>" +
                 Path("office.pem") + "</publicKey>",
             "<type>publicKey</type><publicKeyType>aes256</publicKeyType><publicKey>" +
                 Path("none.pem") + "</publicKey>",
             "<type>publicKey</type><publicKeyType>aes256</publicKeyType><publicKey>" +
                 picture.file + "</publicKey>"}) {
        EXPECT_EQ(OS_STS_FAILED, Create(picture, profile)) << profile;
    }
    EXPECT_EQ(OS_STS_FAILED, Create(picture, "", pfx.c_str(), "pass-3"));
    EXPECT_EQ(OS_STS_FAILED, Create(picture, "", pfx.c_str()));
    EXPECT_EQ(OS_STS_FAILED, Create(picture, "", picture.file.c_str(), "pass-3"));
    SetConfigValue(OS_CFGTAG_PDFRASTER_PFX_FILE00, "/none.pfx");
    SetConfigValue(OS_CFGTAG_PDFRASTER_PFX_PASSWORD00, "pass-4");
    EXPECT_EQ(OS_STS_FAILED, Create(picture, ""));
    EXPECT_FALSE(fs::exists(m_page));
    SetConfigValue(OS_CFGTAG_PDFRASTER_PFX_FILE00, "");
    EXPECT_EQ(OS_STS_SUCCESS, Create(picture, s_passwords));

    g_poslog->Flush();
    char log[512];
    ASSERT_EQ(0, g_poslog->GetFilename(log, sizeof log));
    const std::string text = TemporaryRoot::Read(log);
    EXPECT_THAT(text, HasSubstr("encryption passwords: user=true owner=false"));
    for (const char* secret : {"pass-", "ffne mich", "meins", "secret"}) {
        EXPECT_THAT(text, Not(HasSubstr(secret)));
    }
}

TEST_F(PdfImage, FailsWithoutEncoderOrDiskSpace)
{
    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE);
    // With this value, PDF/raster is supported only if the host process uses TWAIN.
    SetConfigValue(OS_CFGTAG_FORCE_PDF_RASTER_SUPPORTED, "2");
    m_image.emplace();
    EXPECT_EQ(OS_STS_FAILED, Create(picture, ""));
    setenv("TAV_TWAINPROTOCOL", "2.4", 1);
    m_image.emplace();
    EXPECT_EQ(OS_STS_SUCCESS, Create(picture, ""));

    fs::remove(m_page);
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit = {8192, 8192}; // no file can grow beyond 8192 bytes now
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(OS_STS_IOERROR, Create(picture, s_passwords)) << "it may have room later";
    EXPECT_FALSE(fs::exists(m_page));
}

} // namespace
