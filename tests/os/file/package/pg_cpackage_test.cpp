#include "os/file/package/pg_cpackage.h"

#include <filesystem>
#include <gtest/gtest.h>

#include "os/file/package/pg_package.h"
#include "tests/support/running_services.h"

namespace {

namespace fs = std::filesystem;

class ScannerPackage : public testing::Test {
protected:
    std::string Path(const std::string& a_name) const
    {
        return m_services.Tree().Path("pg/" + a_name);
    }
    void WriteFile(const std::string& a_name, const std::string& a_content) const
    {
        TemporaryRoot::Write(Path(a_name), a_content);
    }
    std::string Get(EPGFIELD a_field)
    {
        char text[512] = "";
        EXPECT_EQ(PG_STS_SUCCESS, m_package.Get(a_field, text, sizeof(text)));
        return text;
    }
    std::string GetLastError() { return Get(PG_FIELD_LASTERROR); }
    EPGSTS OpenScript(const std::string& a_text)
    {
        WriteFile("test.Script", a_text);
        return m_package.OpenFile(Path("test.Script").c_str());
    }
    static std::string CreateFileSection(const std::string& a_name,
                                         const std::string& a_destination)
    {
        return "[FILE]\nNAME=" + a_name + "\nDESTINATION=" + a_destination +
               "\nTYPE=FIRMWARE\nVERSION=2\nDESCRIPTION=d\n";
    }
    // Creates a package with three files. Two of them are for the scanner.
    void CreatePackageOfThreeFiles(const std::string& a_name = "b.bin")
    {
        WriteFile("a.bin", std::string(10, 'a'));
        WriteFile(a_name, std::string(100, 'b'));
        WriteFile("c.bin", std::string(20, 'c'));
        ASSERT_EQ(PG_STS_SUCCESS, OpenScript("[PACKAGE]\nTYPE=FIRMWARE\nDESCRIPTION=x\n" +
                                             CreateFileSection("a.bin", "SCANNER") +
                                             CreateFileSection(a_name, "MIREL") +
                                             CreateFileSection("c.bin", "SCANNER")))
            << GetLastError();
        ASSERT_EQ(PG_STS_SUCCESS, m_package.Pack()) << GetLastError();
        for (const std::string& name : {std::string("a.bin"), a_name, std::string("c.bin")}) {
            fs::remove(Path(name));
        }
    }
    std::string PackagePath() const { return Path("test.qnpgfw"); }

    RunningServices m_services;
    CPackage m_package;
};

TEST_F(ScannerPackage, ReadsAScript)
{
    ASSERT_EQ(PG_STS_SUCCESS, OpenScript("; a comment\r\n"
                                         "[PACKAGE] ; another\r\n"
                                         "  MODEL = 5000\r\n"
                                         "\tTYPE=MCDO\r\n"
                                         "DESCRIPTION=  \"Two words\"  \r\n"
                                         "[FILE]\r\n"
                                         "NAME=a.bin\"\r\n"
                                         "DESTINATION=MIREL\r\nTYPE=GAMMA\r\nVERSION=1.2\r\n"
                                         "DESCRIPTION=\"one\r\n" +
                                         CreateFileSection("b.bin", "NONE")))
        << GetLastError();
    EXPECT_EQ("5000", Get(PG_FIELD_MODEL));
    EXPECT_EQ("12", Get(PG_FIELD_TYPE));
    EXPECT_EQ("Two words", Get(PG_FIELD_DESCRIPTION));
    EXPECT_EQ("a.bin", Get(PG_FIELD_FILENAME));
    EXPECT_EQ("1", Get(PG_FIELD_FILEDESTINATION));
    EXPECT_EQ("8", Get(PG_FIELD_FILETYPE));
    EXPECT_EQ("1.2", Get(PG_FIELD_FILEVERSION));
    EXPECT_EQ("one", Get(PG_FIELD_FILEDESCRIPTION));
    EXPECT_EQ(PG_STS_SUCCESS, m_package.FileNext());
    EXPECT_EQ("b.bin", Get(PG_FIELD_FILENAME));
    EXPECT_EQ(PG_STS_FAILED, m_package.FileNext());
    EXPECT_EQ("No more Files", GetLastError());
}

TEST_F(ScannerPackage, ReportsInvalidLines)
{
    const std::string head = "[PACKAGE]\nDESCRIPTION=x\n";
    std::string files;
    for (size_t i = 0; i < g_pgMaxFiles; ++i) {
        files += CreateFileSection("f", "NONE");
    }
    const struct {
        std::string script;
        std::string error;
    } cases[] = {
        {"[PACKAGE]\r\n\r\nNAME=x", "Invalid field on line 3: NAME=x"},
        {head + "TYPE=GAMMA", "Invalid value on line 3: GAMMA"},
        {head + "TYPE=gamma", "Unrecognized value on line 3: gamma"},
        {head + "COLOUR=red", "Unrecognized field on line 3: COLOUR=red"},
        {head + "[FILES]", "Unexpected '[' on line 3: [FILES]"},
        {head + "words", "Unexpected line 3: words"},
        {head + "[FILE]\nMODEL=1", "Invalid field on line 4: MODEL=1"},
        {head + "[FILE]\nDESTINATION=MOON", "Unrecognized value on line 4: MOON"},
        {head + "[FILE]\nNAME=" + std::string(64, 'n'), "Missing NAME for file 1"},
        {head + "[FILE]\nNAME=a\nDESTINATION=NONE\nTYPE=INFO\nDESCRIPTION=d",
         "Missing VERSION for file 1"},
        {"[PACKAGE]\nMODEL=1\n", "Missing 2: MODEL=1"},
        {head + files + "[FILE]", "Too many files on line 765: [FILE]"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(PG_STS_FAILED, OpenScript(test.script));
        EXPECT_EQ(test.error, GetLastError());
    }
    EXPECT_EQ(PG_STS_SUCCESS, OpenScript(head + files));
}

TEST_F(ScannerPackage, ReadsDefaultsFromTheFolderNamesOfAScript)
{
    WriteFile("1.5/5000/ct/x.script", "[PACKAGE]\nDESCRIPTION=x\n");
    fs::current_path(Path(""));
    ASSERT_EQ(PG_STS_SUCCESS, m_package.OpenScript(".\\1.5\\5000\\ct\\x.script")) << GetLastError();
    EXPECT_EQ("1.5", Get(PG_FIELD_VERSION));
    EXPECT_EQ("5000", Get(PG_FIELD_MODEL));
    EXPECT_EQ("1", Get(PG_FIELD_TYPE));
    ASSERT_EQ(PG_STS_SUCCESS, m_package.Pack()) << GetLastError();
    EXPECT_EQ(32'769u, fs::file_size(Path("1.5/5000/ct/x.qnpgct")));
}

// Other programs read these packages, so every byte must be correct.
TEST_F(ScannerPackage, WritesTheDefinedFormat)
{
    std::string firmware(100, 'x');
    firmware.replace(70, 16, "0123456789abcdef");
    WriteFile("fw.bin", firmware);
    ASSERT_EQ(PG_STS_SUCCESS, m_package.OpenFile(Path("fw.bin").c_str()));
    ASSERT_EQ(PG_STS_SUCCESS, m_package.Pack()) << GetLastError();
    const std::string package = TemporaryRoot::Read(Path("fw.qnpgfw"));
    ASSERT_EQ(32'769u + 100, package.size());

    std::string expected(32'769, '\0');
    const auto put = [&expected](size_t a_at, std::string_view a_bytes) {
        expected.replace(a_at, a_bytes.size(), a_bytes);
    };
    constexpr size_t file = 1 + 256;
    put(0, "\1");
    put(1 + 4, "\2");
    put(1 + 8, "Test file: INTERNAL USE ONLY");
    put(1 + 72, "Pre-release");
    put(file, "fw.bin");
    put(file + 64, "\2");
    put(file + 68, "\3");
    put(file + 72, {"\x01\x80\0\0", 4});
    put(file + 76, "\x64");
    put(file + 80, "Test file: INTERNAL USE ONLY");
    put(file + 144, "Pre-release");
    put(file + 176, "0123456789abcdef");
    EXPECT_TRUE(expected + firmware == package);
}

TEST_F(ScannerPackage, RefusesAFileWhoseNameIsTooLong)
{
    EXPECT_EQ(PG_STS_FAILED, m_package.OpenFile(Path(std::string(64, 'f')).c_str()));
    EXPECT_EQ("Missing NAME for file 1", GetLastError());
    EXPECT_EQ(PG_STS_SUCCESS, m_package.OpenFile(Path(std::string(63, 'f')).c_str()));
}

TEST_F(ScannerPackage, UnpacksItsFiles)
{
    CreatePackageOfThreeFiles();
    ASSERT_EQ(PG_STS_SUCCESS, m_package.OpenPackage(PackagePath().c_str())) << GetLastError();
    m_package.FileNext();
    char data[200] = "";
    EXPECT_EQ("100", Get(PG_FIELD_FILESIZE));
    EXPECT_EQ(PG_STS_SUCCESS, m_package.Get(PG_FIELD_FILEDATA, data, sizeof(data)));
    EXPECT_EQ(std::string(100, 'b'), data);

    ASSERT_EQ(PG_STS_SUCCESS, m_package.Unpack()) << GetLastError();
    EXPECT_EQ(std::string(10, 'a'), TemporaryRoot::Read(Path("a.bin")));
    EXPECT_EQ(std::string(100, 'b'), TemporaryRoot::Read(Path("b.bin")));
    EXPECT_EQ(std::string(20, 'c'), TemporaryRoot::Read(Path("c.bin")));
}

TEST_F(ScannerPackage, StreamsTheFilesOfOneDestination)
{
    CreatePackageOfThreeFiles();
    ASSERT_EQ(PG_STS_SUCCESS, m_package.OpenPackage(PackagePath().c_str()));
    unsigned char buffer[16];
    int count = 0;
    int percent = 0;
    unsigned char isDone = 0;
    const auto next = [&](EPGDESTINATION a_destination) {
        return m_package.GetPacket(buffer, sizeof(buffer), &count, &percent, &isDone,
                                   a_destination);
    };
    const struct {
        int count;
        char letter;
        bool isDone;
        int percent;
    } packets[] = {{10, 'a', true, 33}, {16, 'c', false, 86}, {4, 'c', true, 100}};
    for (int round = 0; round < 2; ++round) {
        for (const auto& packet : packets) {
            ASSERT_EQ(PG_STS_SUCCESS, next(PG_DESTINATION_SCANNER));
            EXPECT_EQ(packet.count, count);
            EXPECT_EQ(packet.letter, buffer[count - 1]);
            EXPECT_EQ(packet.isDone, isDone == 1);
            EXPECT_EQ(packet.percent, percent);
        }
    }
    EXPECT_EQ(PG_STS_SUCCESS, next(PG_DESTINATION_NONE));
    EXPECT_EQ(100, percent);

    // If the package is shortened while it is read, the firmware is incomplete and must not be
    // reported as complete.
    next(PG_DESTINATION_SCANNER);
    fs::resize_file(PackagePath(), fs::file_size(PackagePath()) - 19);
    EXPECT_EQ(PG_STS_FAILED, next(PG_DESTINATION_SCANNER));
    EXPECT_NE(100, percent);
}

TEST_F(ScannerPackage, RefusesDamagedPackages)
{
    CreatePackageOfThreeFiles();
    const std::string whole = TemporaryRoot::Read(PackagePath());
    const auto open = [&](const std::string& a_content) {
        WriteFile("bad", a_content);
        return m_package.OpenPackage(Path("bad").c_str());
    };
    EXPECT_EQ(PG_STS_SUCCESS, open(whole));
    EXPECT_EQ(PG_STS_FAILED, open(whole.substr(0, whole.size() - 1)));
    EXPECT_EQ("Corrupt package (data missing): " + Path("bad"), GetLastError());
    EXPECT_EQ(PG_STS_FAILED, open(whole.substr(0, 1'000)));
    EXPECT_EQ(PG_STS_FAILED, open("\2" + whole.substr(1)));
    std::string overlapping = whole;
    // Makes the second file begin at the offset of the first one.
    overlapping[1 + 512 + 72] = 1;
    EXPECT_EQ(PG_STS_FAILED, open(overlapping));
    EXPECT_EQ(PG_STS_FAILED, m_package.Unpack());
    EXPECT_EQ(PG_STS_FAILED, m_package.Pack());
}

TEST_F(ScannerPackage, WritesNothingOutsideItsFolder)
{
    for (const std::string name : {"../evil", "sub/x", "..\\evil", "..", "test.qnpgfw"}) {
        CreatePackageOfThreeFiles("12345678901"); // as long as the longest name in the list above
        std::string package = TemporaryRoot::Read(PackagePath());
        package.replace(1 + 512, 11, name + std::string(11 - name.size(), '\0'));
        WriteFile("test.qnpgfw", package);
        ASSERT_EQ(PG_STS_SUCCESS, m_package.OpenPackage(PackagePath().c_str())) << GetLastError();
        EXPECT_EQ(PG_STS_FAILED, m_package.Unpack()) << name;
        EXPECT_FALSE(fs::exists(Path("a.bin")));
        EXPECT_FALSE(fs::exists(Path("../evil")));
        EXPECT_EQ(package, TemporaryRoot::Read(PackagePath()));
    }
}

TEST_F(ScannerPackage, KeepsTheOldPackageWhenAFileIsMissing)
{
    CreatePackageOfThreeFiles();
    const std::string whole = TemporaryRoot::Read(PackagePath());
    EXPECT_EQ(PG_STS_FAILED, m_package.Pack());
    EXPECT_EQ("Unable to open file: " + Path("a.bin"), GetLastError());
    EXPECT_EQ(whole, TemporaryRoot::Read(PackagePath()));
}

} // namespace
