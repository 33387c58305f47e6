#include "os/image/os_cosimage.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "os/config/os_coscfg.h"
#include "tests/os/image/scanned_picture.h"
#include "tests/support/running_services.h"

namespace {

constexpr EOSIMAGEFORMAT BW = OS_IMAGEFORMAT_BW;
constexpr EOSIMAGEFORMAT GRAY = OS_IMAGEFORMAT_GRAY8;
constexpr EOSIMAGEFORMAT RGB = OS_IMAGEFORMAT_RGB24;
constexpr EOSIMAGECOMPRESSION NONE = OS_IMAGECOMPRESSION_NONE;
constexpr EOSIMAGECOMPRESSION GROUP4 = OS_IMAGECOMPRESSION_GROUP4;
constexpr EOSIMAGECOMPRESSION JPEG = OS_IMAGECOMPRESSION_JPEG;

class Image : public testing::Test {
protected:
    std::string Path(const std::string& a_name) const { return m_services.Tree().Path(a_name); }
    EOSSTS Create(const std::string& a_name, const ScannedPicture& a_picture)
    {
        return m_image.Create(Path(a_name).c_str(), a_picture.Report().c_str());
    }
    static void Configure(EOSCFGTAG a_tag, const char* a_value)
    {
        EXPECT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, a_tag, a_value));
    }
    static std::string Look(const std::string& a_file)
    {
        return RunProgram("identify -units PixelsPerInch -format '%wx%h %xx%y' " + a_file +
                          " 2>/dev/null");
    }

    RunningServices m_services;
    COsImage m_image;
};

TEST_F(Image, OfEveryKindOpensAsTiff)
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
        Configure(OS_CFGTAG_FORCE_TIFF_VERSION, c.version);
        const ScannedPicture picture(Path(""), c.format, c.compression, c.padding, c.jpegOptions);
        ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
        const std::string file = Path("page.tif");
        EXPECT_EQ(c.headerBytes, std::filesystem::file_size(file) -
                                     (picture.bytes - c.padding * picture.pixels.height));
        EXPECT_EQ("101x67 300x300", Look(file));
        const Pixels seen = ReadPixels("tiff2rgba -c none -n " + file + " " + file +
                                       ".rgb && tifftopnm " + file + ".rgb");
        EXPECT_LE(Difference(picture.pixels, seen), c.compression == JPEG ? 4 : 0);
    }
}

TEST_F(Image, CarriesItsColourProfile)
{
    std::string profile(3145, 'p');
    InstalledTree::Write(Path("colours.icc"), profile);
    for (const EOSIMAGEFORMAT format : {GRAY, RGB}) {
        ScannedPicture picture(Path(""), format, NONE);
        picture.extra = "<iccprofilefilename>" + Path("colours.icc") + "</iccprofilefilename>";
        ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
        const std::string file = InstalledTree::Read(Path("page.tif"));
        EXPECT_EQ(format == GRAY ? 3356 : 3364, file.size() - picture.bytes);
        EXPECT_EQ(format == GRAY ? 210 : 216, file.find(profile));
        EXPECT_EQ(0, Difference(picture.pixels, ReadPixels("tifftopnm " + Path("page.tif"))));

        picture.extra = "<iccprofilefilename>/none.icc</iccprofilefilename>";
        EXPECT_EQ(OS_STS_FAILED, Create("other.tif", picture));
        EXPECT_FALSE(std::filesystem::exists(Path("other.tif")));
    }
}

TEST_F(Image, GetsTheFormatOfItsNameOrOfItsBytes)
{
    const ScannedPicture gray(Path(""), GRAY, NONE);
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.TIFF", gray));
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.v2", gray));
    EXPECT_EQ("II", InstalledTree::Read(Path("page.TIFF")).substr(0, 2));
    EXPECT_EQ("II", InstalledTree::Read(Path("page.v2.tif")).substr(0, 2));

    const ScannedPicture jpeg(Path(""), RGB, JPEG);
    ASSERT_EQ(OS_STS_SUCCESS, Create("page", jpeg));
    EXPECT_EQ(InstalledTree::Read(jpeg.file), InstalledTree::Read(Path("page.jpg")));
    EXPECT_EQ("101x67 300x300", Look(Path("page.jpg")));
}

TEST_F(Image, IsRefusedWithoutAFile)
{
    const auto refuses = [&](const std::string& a_report, const std::string& a_name = "page.tif") {
        return m_image.Create(Path(a_name).c_str(), a_report.c_str()) == OS_STS_FAILED &&
               !std::filesystem::exists(Path(a_name));
    };
    ScannedPicture picture(Path(""), RGB, NONE);
    const std::string report = picture.Report();
    for (const char* element : {"compressionmode", "imagefilename", "imageformat", "imagewidth",
                                "imageheight", "imagesize", "imageresolutionx"}) {
        std::string cut = report;
        cut.erase(cut.find(element), 1);
        EXPECT_TRUE(refuses(cut)) << element;
    }
    EXPECT_TRUE(refuses(""));
    picture.bytes += 1;
    EXPECT_TRUE(refuses(picture.Report())) << "the file is shorter";
    picture.bytes /= 2;
    EXPECT_TRUE(refuses(picture.Report())) << "pixels are missing";
    const ScannedPicture fax(Path(""), BW, GROUP4);
    EXPECT_TRUE(refuses(fax.Report(), "page.jpg")) << "no JPEG stream";
    EXPECT_EQ(OS_STS_FAILED, m_image.Create(nullptr, report.c_str()));
    EXPECT_EQ(OS_STS_FAILED, m_image.Create(Path("page.tif").c_str(), nullptr));

    // Over its own bytes an image would lose them.
    const std::string bytes = InstalledTree::Read(fax.file);
    std::filesystem::create_symlink("scanned.raw", Path("link.tif"));
    EXPECT_EQ(OS_STS_FAILED, Create("link.tif", fax));
    EXPECT_EQ(bytes, InstalledTree::Read(fax.file));
}

TEST_F(Image, ThatTheDiskDoesntTakeLeavesNoFile)
{
    const ScannedPicture picture(Path(""), RGB, NONE);
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit = {8192, 8192}; // from here on no file can grow above it
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(OS_STS_FAILED, Create("page.tif", picture));
    EXPECT_FALSE(std::filesystem::exists(Path("page.tif")));
}

TEST_F(Image, LivesAsLongAsItIsWanted)
{
    const ScannedPicture picture(Path(""), GRAY, NONE);
    const std::string page = Path("page.tif");
    ASSERT_EQ(OS_STS_SUCCESS, m_image.Create(page.c_str(), picture.Report().c_str(), true));
    EXPECT_TRUE(std::filesystem::exists(page));
    EXPECT_EQ(OS_STS_SUCCESS, m_image.Close());
    EXPECT_FALSE(std::filesystem::exists(page)) << "temporary";

    ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
    EXPECT_EQ(OS_STS_SUCCESS, m_image.Close());
    EXPECT_TRUE(std::filesystem::exists(page));
    ASSERT_EQ(OS_STS_SUCCESS, Create("page.tif", picture));
    EXPECT_EQ(OS_STS_SUCCESS, m_image.Close(true, true));
    EXPECT_FALSE(std::filesystem::exists(page));
    EXPECT_FALSE(std::filesystem::exists(picture.file));
}

} // namespace
