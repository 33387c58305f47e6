#include "os/image/os_cosimage.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <tuple>

#include "tests/os/image/image_services.h"
#include "tests/os/image/scanned_picture.h"

namespace {

constexpr EOSIMAGEFORMAT BW = OS_IMAGEFORMAT_BW;
constexpr EOSIMAGEFORMAT GRAY = OS_IMAGEFORMAT_GRAY8;
constexpr EOSIMAGEFORMAT RGB = OS_IMAGEFORMAT_RGB24;
constexpr EOSIMAGECOMPRESSION NONE = OS_IMAGECOMPRESSION_NONE;
constexpr EOSIMAGECOMPRESSION GROUP4 = OS_IMAGECOMPRESSION_GROUP4;
constexpr EOSIMAGECOMPRESSION JPEG = OS_IMAGECOMPRESSION_JPEG;

class Image : public ImageServices {
protected:
    EOSSTS Create(const std::string& a_name, const ScannedPicture& a_picture)
    {
        return m_image->Create(Path(a_name).c_str(), a_picture.CreateReport().c_str());
    }
    static std::string DescribeImageFile(const std::string& a_file)
    {
        return RunProgram("identify -units PixelsPerInch -format '%wx%h %xx%y' " + a_file +
                          " 2>/dev/null");
    }
};

TEST_F(Image, AllFormatsCanBeSavedAsTiff)
{
    constexpr struct {
        EOSIMAGEFORMAT format;
        EOSIMAGECOMPRESSION compression;
        const char* version;
        int padding;
        const char* jpegOptions;
        size_t headerBytes;
    } cases[] = {
        {BW, NONE, "7", 0, "", 222},
        {BW, NONE, "7", 3, "", 222},
        {BW, GROUP4, "7", 0, "", 222},
        {GRAY, NONE, "7", 0, "", 198},
        {GRAY, NONE, "7", 3, "", 198},
        {GRAY, JPEG, "7", 0, "", 210},
        {GRAY, JPEG, "6", 0, "", 222},
        {RGB, NONE, "7", 0, "", 204},
        {RGB, NONE, "7", 1, "", 204},
        {RGB, JPEG, "7", 0, "-sampling-factor 2x2", 252},
        {RGB, JPEG, "7", 0, "-sampling-factor 1x1", 252},
        {RGB, JPEG, "7", 0, "-sampling-factor 2x1", 252},
        {RGB, JPEG, "6", 0, "-sampling-factor 1x1", 264},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.format << " " << c.compression << " version "
                                        << c.version << " +" << c.padding << c.jpegOptions);
        SetConfigValue(OS_CFGTAG_FORCE_TIFF_VERSION, c.version);
        const ScannedPicture picture(Path(""), c.format, c.compression, c.padding, c.jpegOptions);
        ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
        const std::string file = Path("page.tif");
        EXPECT_EQ(c.headerBytes, std::filesystem::file_size(file) -
                                     (picture.bytes - c.padding * picture.pixels.height));
        EXPECT_EQ("101x67 300x300", DescribeImageFile(file));
        const Pixels seen = ReadPixels("tiff2rgba -c none -n " + file + " " + file +
                                       ".rgb && tifftopnm " + file + ".rgb");
        EXPECT_LE(GetMaxDifference(picture.pixels, seen), c.compression == JPEG ? 4 : 0);
    }
}

TEST_F(Image, AcceptsRoundedHeights)
{
    ScannedPicture picture(Path(""), RGB, NONE);
    picture.resolution = 250;
    // The picture has 67 rows, but these reported heights correspond to 66 and 68 rows.
    for (const char* const told : {"321", "327"}) {
        std::string report = picture.CreateReport();
        report.replace(report.find("<imageheight>322") + 13, 3, told);
        ASSERT_EQ(OS_STS_SUCCESS, m_image->Create(Path("page.tif").c_str(), report.c_str()));
        EXPECT_EQ(0, GetMaxDifference(picture.pixels, ReadPixels("tifftopnm " + Path("page.tif"))));
    }
}

TEST_F(Image, ContainsItsColorProfile)
{
    std::string profile(3145, 'p');
    TemporaryRoot::Write(Path("colours.icc"), profile);
    for (const EOSIMAGEFORMAT format : {GRAY, RGB}) {
        ScannedPicture picture(Path(""), format, NONE);
        picture.extra = "<iccprofilefilename>" + Path("colours.icc") + "</iccprofilefilename>";
        ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
        const std::string file = TemporaryRoot::Read(Path("page.tif"));
        EXPECT_EQ(format == GRAY ? 3356 : 3364, file.size() - picture.bytes);
        EXPECT_EQ(format == GRAY ? 210 : 216, file.find(profile));
        EXPECT_EQ(0, GetMaxDifference(picture.pixels, ReadPixels("tifftopnm " + Path("page.tif"))));

        picture.extra = "<iccprofilefilename>/none.icc</iccprofilefilename>";
        EXPECT_EQ(OS_STS_FAILED, Create("other.tif", picture));
        EXPECT_FALSE(std::filesystem::exists(Path("other.tif")));
    }
}

TEST_F(Image, TheFileFormatDependsOnTheNameOrTheData)
{
    const ScannedPicture gray(Path(""), GRAY, NONE);
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.TIFF", gray));
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.v2", gray));
    EXPECT_EQ("II", TemporaryRoot::Read(Path("page.TIFF")).substr(0, 2));
    EXPECT_EQ("II", TemporaryRoot::Read(Path("page.v2.tif")).substr(0, 2));

    const ScannedPicture jpeg(Path(""), RGB, JPEG);
    ASSERT_EQ(OS_STS_SUCCESS, Create("page", jpeg));
    EXPECT_EQ(TemporaryRoot::Read(jpeg.file), TemporaryRoot::Read(Path("page.jpg")));
    EXPECT_EQ("101x67 300x300", DescribeImageFile(Path("page.jpg")));
}

TEST_F(Image, RefusesIncompleteReports)
{
    const auto refuses = [&](const std::string& a_report, const std::string& a_name = "page.tif") {
        return m_image->Create(Path(a_name).c_str(), a_report.c_str()) == OS_STS_FAILED &&
               !std::filesystem::exists(Path(a_name));
    };
    ScannedPicture picture(Path(""), RGB, NONE);
    const std::string report = picture.CreateReport();
    for (const char* element : {"compressionmode", "imagefilename", "imageformat", "imagewidth",
                                "imageheight", "imagesize", "imageresolutionx"}) {
        std::string cut = report;
        cut.erase(cut.find(element), 1);
        EXPECT_TRUE(refuses(cut)) << element;
    }
    EXPECT_TRUE(refuses(""));
    picture.bytes += 1;
    EXPECT_TRUE(refuses(picture.CreateReport())) << "the file is shorter";
    picture.bytes /= 2;
    EXPECT_TRUE(refuses(picture.CreateReport())) << "pixels are missing";
    const ScannedPicture fax(Path(""), BW, GROUP4);
    EXPECT_TRUE(refuses(fax.CreateReport(), "page.jpg")) << "no JPEG stream";
    EXPECT_EQ(OS_STS_FAILED, m_image->Create(nullptr, report.c_str()));
    EXPECT_EQ(OS_STS_FAILED, m_image->Create(Path("page.tif").c_str(), nullptr));

    // The output file must not be the file with the scanned image, because writing would destroy
    // the image.
    const std::string bytes = TemporaryRoot::Read(fax.file);
    std::filesystem::create_symlink("scanned.raw", Path("link.tif"));
    EXPECT_EQ(OS_STS_FAILED, Create("link.tif", fax));
    EXPECT_EQ(bytes, TemporaryRoot::Read(fax.file));
}

TEST_F(Image, AFullDiskLeavesNoIncompleteFile)
{
    const ScannedPicture picture(Path(""), RGB, NONE);
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit = {8192, 8192}; // no file can grow beyond 8192 bytes now
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(OS_STS_FAILED, Create("page.tif", picture));
    EXPECT_FALSE(std::filesystem::exists(Path("page.tif")));
}

TEST_F(Image, CloseDeletesTemporaryFiles)
{
    const ScannedPicture picture(Path(""), GRAY, NONE);
    const std::string page = Path("page.tif");
    ASSERT_EQ(OS_STS_SUCCESS, m_image->Create(page.c_str(), picture.CreateReport().c_str(), true));
    EXPECT_TRUE(std::filesystem::exists(page));
    EXPECT_EQ(OS_STS_SUCCESS, m_image->Close());
    EXPECT_FALSE(std::filesystem::exists(page)) << "temporary";

    ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
    EXPECT_EQ(OS_STS_SUCCESS, m_image->Close());
    EXPECT_TRUE(std::filesystem::exists(page));
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
    EXPECT_EQ(OS_STS_SUCCESS, m_image->Close(true, true));
    EXPECT_FALSE(std::filesystem::exists(page));
    EXPECT_FALSE(std::filesystem::exists(picture.file));
}

TEST_F(Image, AppendsPagesToOneFile)
{
    const std::string book = Path("book.tif");
    const auto add = [&](COsImage& a_image, const ScannedPicture& a_picture, int a_page) {
        return a_image.Create(book.c_str(), a_picture.CreateReport().c_str(), false, false,
                              OS_IMAGEFILEFORMAT_TIFFMULTIPAGE,
                              static_cast<EOSIMAGEMULTIPAGE>(a_page));
    };
    const auto see = [&](int a_page) {
        return ReadPixels("tiffcp " + book + "," + std::to_string(a_page) + " " + Path("one") +
                          " && tifftopnm " + Path("one"));
    };
    constexpr int first = OS_IMAGEMULTIPAGE_FIRST;
    constexpr int next = OS_IMAGEMULTIPAGE_NEXT;
    constexpr int last = OS_IMAGEMULTIPAGE_LAST;

    ScannedPicture picture(Path(""), BW, GROUP4);
    const Pixels fax = picture.pixels;
    EXPECT_EQ(OS_STS_FAILED, add(*m_image, picture, OS_IMAGEMULTIPAGE_NONE));
    EXPECT_EQ(OS_STS_FAILED, add(*m_image, picture, next)) << "there is no page before";
    EXPECT_FALSE(std::filesystem::exists(book));
    ASSERT_EQ(OS_STS_SUCCESS, add(*m_image, picture, first));
    EXPECT_EQ(222U + picture.bytes, std::filesystem::file_size(book));
    COsImage other; // has no information about the earlier pages
    picture = ScannedPicture(Path(""), RGB, NONE);
    picture.resolution = 150;
    ASSERT_EQ(OS_STS_SUCCESS, add(other, picture, next));
    EXPECT_EQ("101x67 300x300101x67 150x150", DescribeImageFile(book))
        << "complete without a last page";
    const ScannedPicture gray(Path(""), GRAY, NONE);
    ASSERT_EQ(OS_STS_SUCCESS, add(other, gray, last));
    EXPECT_EQ("101x67 300x300101x67 150x150101x67 300x300", DescribeImageFile(book));
    EXPECT_EQ(0, GetMaxDifference(fax, see(0)));
    EXPECT_EQ(0, GetMaxDifference(picture.pixels, see(1)));
    EXPECT_EQ(0, GetMaxDifference(gray.pixels, see(2)));

    // If a page can't be written, the earlier pages remain unchanged.
    const std::string bytes = TemporaryRoot::Read(book);
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit = {bytes.size() + 4096, bytes.size() + 4096};
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(OS_STS_FAILED, add(other, gray, next));
    EXPECT_EQ(bytes, TemporaryRoot::Read(book));
    EXPECT_EQ(OS_STS_SUCCESS, m_image->Close());
    ASSERT_EQ(OS_STS_SUCCESS, add(*m_image, gray, last)) << "the only page";
    EXPECT_EQ("101x67 300x300", DescribeImageFile(book));
}

// All users can write to shared folders. So another user could have created a file or a link with
// the name of the image, in order to read the image.
TEST_F(Image, OnlyItsUserCanReadAnImageInASharedFolder)
{
    const ScannedPicture picture(Path(""), BW, GROUP4);
    const std::string page = COsCfg::GetText(OS_CFGTAG_ROOT_PATH) + std::string("/page.tif");
    const auto write = [&](EOSIMAGEMULTIPAGE a_page) {
        return m_image->Create(page.c_str(), picture.CreateReport().c_str(), false, false,
                               OS_IMAGEFILEFORMAT_TIFFMULTIPAGE, a_page);
    };
    const std::string trap = Path("trap");
    TemporaryRoot::Write(trap, "trap");
    std::filesystem::permissions(trap, std::filesystem::perms::all);
    for (const bool isLink : {false, true}) {
        std::filesystem::remove(page);
        isLink ? std::filesystem::create_symlink(trap, page)
               : std::filesystem::create_hard_link(trap, page);
        ASSERT_EQ(OS_STS_SUCCESS, write(OS_IMAGEMULTIPAGE_FIRST));
        ASSERT_EQ(OS_STS_SUCCESS, write(OS_IMAGEMULTIPAGE_NEXT));
        EXPECT_EQ("trap", TemporaryRoot::Read(trap));
        EXPECT_EQ("101x67 300x300101x67 300x300", DescribeImageFile(page));
        EXPECT_EQ(0600u, TemporaryRoot::GetPermissions(page));
    }
    umask(022);
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
    EXPECT_EQ(0644u, TemporaryRoot::GetPermissions(Path("page.tif"))) << "not in a shared folder";
}

TEST_F(Image, AllFormatsCanBeSavedAsBitmap)
{
    for (const auto& [format, padding, headerBytes, bytes] :
         {std::tuple(BW, 0, 62, 16 * 67), std::tuple(BW, 3, 62, 16 * 67),
          std::tuple(GRAY, 3, 1078, 104 * 67), std::tuple(RGB, 0, 54, 304 * 67)}) {
        SCOPED_TRACE(testing::Message() << format << " +" << padding);
        const ScannedPicture picture(Path(""), format, NONE, padding);
        ASSERT_EQ(OS_STS_SUCCESS, Create("page.bmp", picture));
        EXPECT_EQ(headerBytes + bytes, std::filesystem::file_size(Path("page.bmp")));
        EXPECT_EQ("101x67 300x300", DescribeImageFile(Path("page.bmp")));
        EXPECT_EQ(0, GetMaxDifference(picture.pixels, ReadPixels("bmptopnm " + Path("page.bmp"))));

        // These formats have no file header. The rows of .dib are bottom-up, and those of .rawbmp
        // are in the scanned order.
        ASSERT_EQ(OS_STS_SUCCESS, Create("page.dib", picture));
        ASSERT_EQ(OS_STS_SUCCESS, Create("page.rawbmp", picture));
        const std::string bmp = TemporaryRoot::Read(Path("page.bmp"));
        const std::string raw = TemporaryRoot::Read(Path("page.rawbmp"));
        EXPECT_EQ(bmp.substr(14), TemporaryRoot::Read(Path("page.dib")));
        EXPECT_EQ(bmp.substr(headerBytes, bytes / 67), raw.substr(raw.size() - bytes / 67));
    }
}

// Decodes an image with another program. A host process can register such a function to use its own
// decoder.
EOSSTS DecodeJpeg(void* a_context, const char* a_input, uint32_t, EOSIMAGECOMPRESSION,
                  EOSIMAGEFORMAT, uint32_t, uint32_t, const char* a_output, uint32_t* a_outputBytes)
{
    if (a_context == nullptr) {
        return OS_STS_BUSY;
    }
    const std::string folder = std::filesystem::path(a_output).parent_path();
    EXPECT_EQ(0700u, TemporaryRoot::GetPermissions(folder));
    *static_cast<std::string*>(a_context) = folder;
    RunProgram(std::string("convert jpeg:") + a_input + " bgr:" + a_output);
    *a_outputBytes = static_cast<uint32_t>(std::filesystem::file_size(a_output));
    return OS_STS_SUCCESS;
}

TEST_F(Image, SavingJpegAsBitmapNeedsADecoder)
{
    const ScannedPicture picture(Path(""), RGB, JPEG);
    EXPECT_EQ(OS_STS_FAILED, Create("page.bmp", picture));
    EXPECT_EQ(OS_STS_SUCCESS, m_image->RegisterDecompressionFunction(nullptr, DecodeJpeg));
    EXPECT_EQ(OS_STS_BUSY, Create("page.bmp", picture)) << "the decoder's own status";
    std::string folder; // the folder for the decoded image
    EXPECT_EQ(OS_STS_SUCCESS, m_image->RegisterDecompressionFunction(&folder, DecodeJpeg));
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.bmp", picture));
    EXPECT_GE(4, GetMaxDifference(picture.pixels, ReadPixels("bmptopnm " + Path("page.bmp"))));
    EXPECT_FALSE(std::filesystem::exists(folder));
}

} // namespace
