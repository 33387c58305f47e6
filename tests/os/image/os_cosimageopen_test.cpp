#include "os/image/os_cosimage.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "os/document/os_xmlelement.h"
#include "tests/os/image/image_services.h"
#include "tests/os/image/scanned_picture.h"

namespace {

class OpenedImage : public ImageServices {
protected:
    EOSSTS Open(const std::string& a_file, EOSIMAGEFILEFORMAT* a_format = nullptr)
    {
        m_report.assign(2048, '\0');
        const EOSSTS status = m_image->Open(a_file.c_str(), m_report.data(), 2048, a_format);
        m_report.resize(m_report.find('\0'));
        return status;
    }
    std::string Header()
    {
        uint32_t count = 0;
        EXPECT_EQ(OS_STS_SUCCESS, m_image->GetHeaderData(nullptr, 0, &count));
        std::string bytes(count, '\0');
        EXPECT_EQ(OS_STS_SUCCESS, m_image->GetHeaderData(bytes.data(), count, &count));
        return bytes;
    }
    std::string ReadData()
    {
        uint32_t bytes = 0;
        EXPECT_EQ(OS_STS_SUCCESS, m_image->GetImageData(nullptr, 0, 0, &bytes));
        std::string data(bytes, '\0');
        const uint32_t half = bytes / 2;
        uint32_t count = 0;
        EXPECT_EQ(OS_STS_SUCCESS, m_image->GetImageData(data.data(), 0, half, &count));
        EXPECT_EQ(half, count);
        EXPECT_EQ(OS_STS_SUCCESS, m_image->GetImageData(&data[half], half, bytes, &count));
        EXPECT_EQ(bytes - half, count);
        return data;
    }

    std::string m_report;
};

constexpr struct {
    EOSIMAGEFORMAT format;
    EOSIMAGECOMPRESSION compression;
    const char* file;
} s_files[] = {
    {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_NONE, "page.tif"},
    {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_GROUP4, "page.tif"},
    {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, "page.tif"},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE, "page.tif"},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG, "page.tif"},
    {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_JPEG, "page.jpg"},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG, "page.jpg"},
    {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_GROUP4, "page.pdf"},
    {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, "page.pdf"},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_JPEG, "page.pdf"},
    {OS_IMAGEFORMAT_BW, OS_IMAGECOMPRESSION_NONE, "page.bmp"},
    {OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE, "page.bmp"},
    {OS_IMAGEFORMAT_RGB24, OS_IMAGECOMPRESSION_NONE, "page.bmp"},
};

TEST_F(OpenedImage, HasThePropertiesThatWereWritten)
{
    // These metadata are longer than the first block that a reader loads.
    m_image->SetMetadata(std::string(20'000, 'm'));
    // Lengths are in units of 1/1200 inch. With the last two resolutions, the size of a pixel isn't
    // a multiple of this unit.
    constexpr int resolutions[] = {300, 250, 72};
    size_t files = 0;
    for (const auto& f : s_files) {
        ScannedPicture picture(Path(""), f.format, f.compression);
        // A JPEG stream is copied, including its resolution.
        const bool isFixed = std::string_view(f.file).ends_with("jpg");
        picture.resolution = isFixed ? 300 : resolutions[files++ % std::size(resolutions)];
        SCOPED_TRACE(testing::Message() << f.format << " " << f.compression << " " << f.file << " "
                                        << picture.resolution);
        const std::string file = Path(f.file);
        ASSERT_EQ(OS_STS_SUCCESS, m_image->Create(file.c_str(), picture.CreateReport().c_str()));
        ASSERT_EQ(OS_STS_SUCCESS, Open(file));
        for (const char* element :
             {"compressionmode", "imageformat", "imagewidth", "imageheight", "imageresolutionx"}) {
            EXPECT_EQ(OsXmlReadElement(picture.CreateReport(), element),
                      OsXmlReadElement(m_report, element));
        }
        EXPECT_EQ(file, OsXmlReadElement(m_report, "imagefilename"));
        const std::string scanned = TemporaryRoot::Read(picture.file);
        const bool isBitmap = file.ends_with(".bmp");
        if (!isBitmap) {
            EXPECT_EQ(scanned, ReadData());
        }
        EXPECT_TRUE(TemporaryRoot::Read(file).starts_with(Header() + ReadData()));
        ASSERT_EQ(OS_STS_SUCCESS, m_image->Save(Path("copy").c_str()));
        EXPECT_EQ(TemporaryRoot::Read(file), TemporaryRoot::Read(Path("copy")));

        // An opened file can be converted to another file.
        if (!isBitmap) {
            ASSERT_EQ(OS_STS_SUCCESS, m_image->Create(Path("other.pdf").c_str(), m_report.c_str()));
            RunProgram("pdfimages " + Path("other.pdf") + " " + Path("seen"));
            EXPECT_GE(4,
                      GetMaxDifference(picture.pixels, ReadPixels("cat " + Path("seen-000.p?m"))));
            RunProgram("rm " + Path("seen-000.p?m"));
        }
        EXPECT_EQ(OS_STS_SUCCESS, m_image->Close());
    }
    // The scanner may deliver its next image in a file that has the same name as one that was open
    // before. The data of the earlier file must not be used then.
    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    std::filesystem::copy(picture.file, Path("page.bmp"),
                          std::filesystem::copy_options::overwrite_existing);
    std::string report = picture.CreateReport();
    report.replace(report.find(picture.file), picture.file.size(), Path("page.bmp"));
    EXPECT_EQ(OS_STS_SUCCESS, m_image->Create(Path("page.tif").c_str(), report.c_str()));
}

TEST_F(OpenedImage, ReturnsAStatusForDamagedFiles)
{
    std::mt19937 random(7);
    // Don't log the thousands of errors, because writing them takes too long.
    COsLog* const log = g_poslog.Remove();
    for (const auto& f : s_files) {
        SCOPED_TRACE(testing::Message() << f.format << " " << f.compression << " " << f.file);
        const ScannedPicture picture(Path(""), f.format, f.compression);
        const std::string file = Path(f.file);
        ASSERT_EQ(OS_STS_SUCCESS, m_image->Create(file.c_str(), picture.CreateReport().c_str()));
        const std::string whole = TemporaryRoot::Read(file);
        ASSERT_EQ(OS_STS_SUCCESS, Open(file));
        const size_t header = Header().size();
        for (int i = 0; i < 300; ++i) {
            std::string bytes = whole;
            if (i % 3 == 0) {
                bytes.resize(random() % (i % 2 == 0 ? header + 30 : bytes.size()));
            }
            for (int change = i % 4; change > 0 && !bytes.empty(); --change) {
                const size_t place = random() % std::min(bytes.size(), header + 30);
                bytes[place] = static_cast<char>(random() % 5 == 0 ? 0xFF : random());
            }
            // Overwriting the file would be much slower.
            std::filesystem::remove(file);
            TemporaryRoot::Write(file, bytes);
            if (Open(file) == OS_STS_SUCCESS) {
                EXPECT_LE(ReadData().size(), bytes.size());
                EXPECT_EQ(OS_STS_SUCCESS, m_image->Close());
            } else {
                EXPECT_EQ(OS_STS_FAILED, m_image->Save(Path("copy").c_str()));
            }
        }
    }
    g_poslog = log;
}

TEST_F(OpenedImage, FailsForUnsupportedData)
{
    uint32_t count = 0;
    char buffer[16];
    EXPECT_EQ(OS_STS_FAILED, m_image->GetHeaderData(buffer, 16, &count)) << "nothing is open";
    EXPECT_EQ(OS_STS_FAILED, Open(Path("none.tif")));
    TemporaryRoot::Write(Path("text"), "MM no image");
    EOSIMAGEFILEFORMAT format = OS_IMAGEFILEFORMAT_TIFF;
    EXPECT_EQ(OS_STS_FAILED, Open(Path("text"), &format));
    EXPECT_EQ(OS_IMAGEFILEFORMAT_UNKNOWN, format);
    format = OS_IMAGEFILEFORMAT_BYTES;
    ASSERT_EQ(OS_STS_SUCCESS, Open(Path("text"), &format));
    EXPECT_EQ("MM no image", ReadData());

    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    const std::string file = Path("page.dib");
    const uint32_t bytes = 104 * 67;
    // A file that was just written can be read as well, if the caller requests this.
    ASSERT_EQ(OS_STS_SUCCESS,
              m_image->Create(file.c_str(), picture.CreateReport().c_str(), false, true));
    EXPECT_EQ(OS_STS_NOROOM, m_image->GetHeaderData(buffer, 16, &count));
    EXPECT_EQ(1064u, count);
    EXPECT_EQ(OS_STS_NOROOM, m_image->GetImageData(buffer, bytes + 1, 16, &count));
    EXPECT_EQ(bytes, count);
    EXPECT_EQ(OS_STS_SUCCESS, m_image->GetImageData(buffer, bytes, 16, &count));
    EXPECT_EQ(0u, count);
    ASSERT_EQ(OS_STS_SUCCESS, m_image->Save(Path("saved.bmp").c_str()));
    EXPECT_EQ(0, GetMaxDifference(picture.pixels, ReadPixels("bmptopnm " + Path("saved.bmp"))));
    EXPECT_EQ(OS_STS_FAILED, m_image->Save(file.c_str())) << "over itself";
    ASSERT_EQ(OS_STS_SUCCESS, m_image->Create(Path("page.pdf").c_str(),
                                              picture.CreateReport().c_str(), false, true));
    EXPECT_EQ(TemporaryRoot::Read(Path("page.pdf")), ReadData());
}

TEST_F(OpenedImage, EncryptedPagesAreRefused)
{
    SetConfigValue(OS_CFGTAG_FORCE_PDF_RASTER_ENCRYPT_METADATA, "0");
    const ScannedPicture picture(Path(""), OS_IMAGEFORMAT_GRAY8, OS_IMAGECOMPRESSION_NONE);
    const char* profile = "<type>password</type><passwordUser>a</passwordUser>"
                          "<passwordOwner>b</passwordOwner>";
    ASSERT_EQ(OS_STS_SUCCESS,
              m_image->Create(Path("page.pdf").c_str(), picture.CreateReport().c_str(), false,
                              false, OS_IMAGEFILEFORMAT_PDFRASTER, OS_IMAGEMULTIPAGE_NONE, false,
                              false, 0, nullptr, nullptr, profile));
    EXPECT_EQ(OS_STS_FAILED, Open(Path("page.pdf")));
}

} // namespace
