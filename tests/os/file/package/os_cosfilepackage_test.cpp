/*
 * Packs small folder trees with COsFile::Package, reads the raw entries back, and checks what
 * packing, unpacking and folder copying leave on disk. PackageFiles owns the temporary tree and
 * the path of the one package that its helpers share: Package writes it, ListEntries shows its
 * entries, and Unpackage extracts it into the folder "back". ForeignPackages adds hand-made
 * entries to test names that packing would not produce, and CopyFolders applies the same tree to
 * COsFile::CopyDirectory. Writers that get killed or run at the same time are started as second
 * processes, which receive the package path and the source as arguments. Several tests compare the
 * package byte by byte before and after a failure, because a failed call must leave the old one
 * unchanged.
 */
#include "os/file/package/os_cosfilepackage.h"

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <pwd.h>
#include <random>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "tests/support/disk_faults.h"
#include "tests/support/package_list.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
namespace fs = std::filesystem;

// Each test works in the tree of its own m_services, so names such as "logs" or "back" can be
// reused without affecting other tests.
class PackageFiles : public testing::Test {
protected:
    std::string Path(const std::string& a_name) const { return m_services.Tree().Path(a_name); }
    void Write(const std::string& a_name, const std::string& a_content) const
    {
        TemporaryRoot::Write(Path(a_name), a_content);
    }

    EOSSTS Package(const std::string& a_source, EOSFILEPACKAGE a_mode = OS_FILEPACKAGE_NEW,
                   const char* a_root = nullptr, bool a_withImages = true)
    {
        return COsFile::Package(m_package.c_str(), Path(a_source).c_str(), a_withImages, a_mode,
                                true, OS_FILECOMPRESSION_AUTOMATIC, nullptr, a_root);
    }
    // With a_keep, files that already exist in an unpacked folder stay. Without it, the old folder
    // of the same name is replaced as a whole. a_dump writes a description of the package to the
    // log directory.
    EOSSTS Unpackage(bool a_keep = false, bool a_dump = false)
    {
        return COsFile::Unpackage(Path("back").c_str(), m_package.c_str(), a_keep, nullptr, a_dump);
    }

    // Returns the type and the name of each entry in the package.
    std::vector<std::string> ListEntries(uint64_t* a_totalBytes = nullptr)
    {
        OsPackageHeader header;
        std::vector<std::string> entries;
        for (const OsPackageEntry& entry : ReadPackageEntries(m_package, &header)) {
            // The type becomes a leading digit, 1 for a folder and 2 for a file, so a file
            // logs/a.txt is listed as "2logs/a.txt". Tests can then filter by the first character.
            entries.push_back(std::to_string(entry.type) + entry.name);
        }
        if (a_totalBytes != nullptr) {
            *a_totalBytes = header.totalBytes;
        }
        return entries;
    }

    RunningServices m_services;
    // Must be declared after m_services, because its initializer calls Path, which uses the tree
    // of m_services.
    const std::string m_package = Path("package");
};

TEST_F(PackageFiles, FoldersHaveAnEntryBeforeAndAfterTheirContent)
{
    Write("logs/a.txt", "12345");
    fs::create_directory(Path("logs/s"));
    uint64_t total = 0;
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs"));
    // The order in which a directory lists its content is unspecified, so the comparison ignores
    // order. The empty folder s still has its two entries.
    EXPECT_THAT(ListEntries(&total),
                UnorderedElementsAre("1logs", "2logs/a.txt", "1logs/s", "1logs/s", "1logs"));
    // The total counts the original bytes of the files, here the five of a.txt. Folders add
    // nothing.
    EXPECT_EQ(5u, total);
    // A given root replaces the folder name of the source. For a single file it gets one folder
    // entry in front and none behind.
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs/a.txt", OS_FILEPACKAGE_NEW, "r"));
    EXPECT_THAT(ListEntries(), ElementsAre("1r", "2r/a.txt"));
    // Without a root, files found by a pattern are stored below ".".
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs/*.txt"));
    EXPECT_THAT(ListEntries(), ElementsAre("2./a.txt"));
    // A slash at the end selects the content of the folder without the folder itself. As s is
    // empty, the result is a valid package without entries.
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs/s/"));
    EXPECT_THAT(ListEntries(), ElementsAre());
    // The path is resolved before the name is taken from it: logs/s/.. is stored as "logs", not as
    // "..".
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs/s/.."));
    EXPECT_THAT(ListEntries(), testing::Contains("2logs/a.txt"));
    // The old package has to go first, so that the last check shows that neither mode creates a
    // file when the pattern matches nothing.
    fs::remove(m_package);
    EXPECT_EQ(OS_STS_FILENOTFOUND, Package("logs/*.xml"));
    EXPECT_EQ(OS_STS_FILENOTFOUND, Package("logs/*.xml", OS_FILEPACKAGE_APPEND));
    EXPECT_FALSE(fs::exists(m_package));
}

TEST_F(PackageFiles, LeavesOutTemporaryAndSpecialFiles)
{
    // With images turned off, scan.jpg is left out, but the one in the folder profiles stays. The
    // mixed case in Thumbs.DB, a.Socket and scan.JPG shows that case does not matter.
    for (const char* name : {"Thumbs.DB", "x.nolog", "a.Socket", "mirel/tmp/x", "scan.jpg",
                             "profiles/scan.JPG", "x"}) {
        Write(std::string("logs/") + name, "1");
    }
    // Together with "logs/" this name has 256 characters. The file is left out, and packing still
    // succeeds.
    Write("logs/" + std::string(251, 'n'), "1");
    // The link leads back to logs, so following it would descend without end.
    fs::create_symlink("..", Path("logs/profiles/circle"));
    fs::create_symlink("nothing", Path("logs/dead"));
    // Opening a pipe for reading normally blocks until a writer appears, so packing must skip it
    // without opening it that way.
    mkfifo(Path("logs/pipe").c_str(), 0666);
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs", OS_FILEPACKAGE_NEW, nullptr, false));
    std::vector<std::string> files = ListEntries();
    // Drops the folder entries, because this test is about files.
    std::erase_if(files, [](const std::string& a_entry) { return a_entry[0] == '1'; });
    EXPECT_THAT(files, UnorderedElementsAre("2logs/profiles/scan.JPG", "2logs/x"));
}

TEST_F(PackageFiles, APackageInThePackedFolderLeavesItselfOut)
{
    Write("logs/a", "a");
    fs::create_directory_symlink("logs", Path("link"));
    // All three paths lead to the same file. Comparing path texts would miss the last two, so the
    // package has to be recognized by what it is, not by its spelling.
    for (const char* const path : {"logs/package", "logs/./package", "link/package"}) {
        const std::string package = Path(path);
        for (const EOSFILEPACKAGE mode : {OS_FILEPACKAGE_NEW, OS_FILEPACKAGE_APPEND}) {
            // copy_file throws if the target exists, so the copy of the previous round is removed.
            fs::remove(m_package);
            EXPECT_EQ(OS_STS_SUCCESS,
                      COsFile::Package(package.c_str(), Path("logs").c_str(), true, mode, true,
                                       OS_FILECOMPRESSION_AUTOMATIC, nullptr, nullptr));
            // ListEntries reads m_package, which lies outside the packed folder.
            fs::copy_file(package, m_package);
            std::vector<std::string> files = ListEntries();
            std::erase_if(files, [](const std::string& a_entry) { return a_entry[0] == '1'; });
            // The package of the first round is still there in the append round, so logs/a is then
            // listed twice. Each accepts the repetition but no other file, such as the package
            // itself.
            EXPECT_THAT(files, testing::Each("2logs/a")) << path << mode;
        }
        // The next path has to start without a package again.
        fs::remove(package);
    }
}

TEST_F(PackageFiles, AppendsToPackagesWithoutDamagingThem)
{
    Write("logs/a", "a");
    Write("more/b", "b");
    // Appending to a missing package creates it.
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs", OS_FILEPACKAGE_APPEND));
    EXPECT_EQ(OS_STS_SUCCESS, Package("more", OS_FILEPACKAGE_APPEND));
    // This mode puts the folder below logs/extra and ignores the given root: "unused" does not
    // show up in the list.
    EXPECT_EQ(OS_STS_SUCCESS, Package("more", OS_FILEPACKAGE_APPEND_EXTRA, "unused"));
    // A single file gets no logs_normal prefix and is stored as ./b, while the folder in the next
    // call does get it.
    EXPECT_EQ(OS_STS_SUCCESS, Package("more/b", OS_FILEPACKAGE_APPEND_NORMAL));
    EXPECT_EQ(OS_STS_SUCCESS, Package("more", OS_FILEPACKAGE_APPEND_NORMAL));
    uint64_t total = 0;
    EXPECT_THAT(ListEntries(&total),
                ElementsAre("1logs", "2logs/a", "1logs", "1more", "2more/b", "1more",
                            "1logs/extra/more", "2logs/extra/more/b", "1logs/extra/more", "2./b",
                            "1logs_normal/more", "2logs_normal/more/b", "1logs_normal/more"));
    // Five file entries of one byte each: a once and b four times.
    EXPECT_EQ(5u, total);

    const std::string before = TemporaryRoot::Read(m_package);
    std::string deep = "deep";
    // Builds 33 nested folders, "deep" and 32 times "d". This is deeper than packing accepts, and
    // the failure must not leave the entries of the upper folders in the package.
    for (int level = 0; level < 32; ++level) {
        deep += "/d";
    }
    Write(deep + "/file", "1");
    EXPECT_EQ(OS_STS_FAILED, Package("deep", OS_FILEPACKAGE_APPEND));
    EXPECT_TRUE(before == TemporaryRoot::Read(m_package));
    // Appending must not overwrite a file that is no package, for example after a mistyped path.
    TemporaryRoot::Write(m_package, "no package");
    EXPECT_EQ(OS_STS_FAILED, Package("logs", OS_FILEPACKAGE_APPEND));
    EXPECT_EQ("no package", TemporaryRoot::Read(m_package));

    // Older versions wrote directly to the package. If they were killed, the package ends with an
    // incomplete entry, which is removed.
    TemporaryRoot::Write(m_package, before);
    std::vector<std::string> whole = ListEntries();
    whole.push_back("2./a");
    // The three endings are a header cut after 100 of its 304 bytes, a complete header with
    // unusable content, and the same with more content. In each case the append has to drop the
    // remains and put its entry directly behind the last whole one.
    for (const std::string& half : {std::string(100, 'x'), std::string(304, '\0') + "content",
                                    std::string(304, '\0') + std::string(1000, 'x')}) {
        TemporaryRoot::Write(m_package, before + half);
        EXPECT_EQ(OS_STS_SUCCESS, Package("logs/a", OS_FILEPACKAGE_APPEND));
        EXPECT_EQ(whole, ListEntries());
    }
}

// Not a member of the fixture, because the second process calls it without one.
EOSSTS AddToPackage(const std::string& a_package, const std::string& a_source)
{
    return COsFile::Package(a_package.c_str(), a_source.c_str(), true, OS_FILEPACKAGE_APPEND, true,
                            OS_FILECOMPRESSION_RUNS, nullptr, nullptr);
}

// The arguments are the package, the source and optionally the number of bytes by which a file may
// outgrow the present package before the process is killed. With a limit the package must already
// exist, because file_size throws otherwise. The exit code is the status of the packing.
SECOND_PROCESS(Packager)
{
    OsServicesStart(nullptr);
    if (a_args.size() > 2) {
        KillWhenFileExceeds(fs::file_size(a_args[0]) + std::stoul(a_args[2]));
    }
    return AddToPackage(a_args[0], a_args[1]);
}

// The fixed seed gives the same bytes in each run. Random bytes hardly shrink when compressed, so
// the size of the package stays predictable enough for the file size limits.
std::string CreateRandomBytes(size_t a_bytes)
{
    std::mt19937 random(7);
    std::string noise(a_bytes, '\0');
    std::generate(noise.begin(), noise.end(), [&random] { return static_cast<char>(random()); });
    return noise;
}

TEST_F(PackageFiles, AKilledOrFailedWriterKeepsTheOldPackage)
{
    Write("logs/a", "a");
    Write("more/b", CreateRandomBytes(100'000));
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs"));
    const std::string before = TemporaryRoot::Read(m_package);
    EXPECT_EQ(OS_STS_FILENOTFOUND, Package("mistyped"));
    // Measured from the end of the old package, 200 lies within the first entry header of 304
    // bytes, 400 within the second header, and 50000 in the content of b. The first comparison
    // also covers the mistyped source above.
    for (const char* bytes : {"200", "400", "50000"}) {
        SecondProcess killed("Packager", {m_package, Path("more"), bytes});
        // SIGXFSZ is the signal for exceeding the file size limit. The check makes sure that the
        // process really died while writing and did not finish or fail earlier.
        EXPECT_EQ(128 + SIGXFSZ, killed.WaitForExit());
        EXPECT_TRUE(before == TemporaryRoot::Read(m_package)) << bytes;
    }
    // Whatever the killed writers left behind must not disturb the next append.
    EXPECT_EQ(OS_STS_SUCCESS, Package("more", OS_FILEPACKAGE_APPEND));
    EXPECT_THAT(ListEntries(),
                ElementsAre("1logs", "2logs/a", "1logs", "1more", "2more/b", "1more"));
    const std::string after = TemporaryRoot::Read(m_package);
    // This time the process survives and sees a failed write. The 100,000 random bytes of b can't
    // fit into the limit, so even a new package must not replace the old one before it is
    // complete.
    LimitFileSize(50'000);
    EXPECT_EQ(OS_STS_FAILED, Package("more"));
    EXPECT_TRUE(after == TemporaryRoot::Read(m_package));
}

TEST_F(PackageFiles, SeveralProcessesCanAppendAtTheSameTime)
{
    std::vector<std::unique_ptr<SecondProcess>> packagers;
    for (const char* folder : {"a", "b", "c", "d", "e", "f"}) {
        // The large content keeps each process busy for a while, which makes it likely that they
        // overlap. All are started before the first wait.
        Write(folder + std::string("/file"), CreateRandomBytes(300'000));
        packagers.push_back(std::make_unique<SecondProcess>(
            "Packager", std::vector<std::string>{m_package, Path(folder)}));
    }
    for (const auto& packager : packagers) {
        EXPECT_EQ(OS_STS_SUCCESS, packager->WaitForExit());
    }
    // The processes finish in any order, so only the presence of the files is checked. If one
    // writer replaced the result of another, a file would be missing.
    EXPECT_THAT(ListEntries(), testing::IsSupersetOf({"2a/file", "2b/file", "2c/file", "2d/file",
                                                      "2e/file", "2f/file"}));
}

// Files that can't be read are reported by the status. All other files are copied.
TEST_F(PackageFiles, ReportsFilesThatCannotBeRead)
{
    // Each name is short enough for a file system limit of 255 bytes, but the whole path is longer
    // than g_osPathSize, which the assertion below confirms.
    const std::string logs = std::string(200, 'd') + '/' + std::string(200, 'e') + "/logs";
    const std::string far = std::string(150, 'f');
    Write(logs + '/' + far, "far down");
    Write(logs + "/closed/x", "x");
    ASSERT_GT(Path(logs + '/' + far).size(), g_osPathSize);
    const auto copy = [&](OsFileCopyDirectoryCallback a_callback) {
        fs::remove_all(Path("copy"));
        return COsFile::CopyDirectory(Path(logs).c_str(), Path("copy").c_str(), true, a_callback,
                                      nullptr);
    };
    EXPECT_EQ(OS_STS_SUCCESS, copy(nullptr));
    EXPECT_EQ("far down", TemporaryRoot::Read(Path("copy/" + far)));
    // Without a callback the long path was copied. With one, the path has to fit into the record
    // that the callback receives, so the status reports the lack of room.
    EXPECT_EQ(OS_STS_NOROOM, copy([](OsFileCopyDirectoryInfo*) { return OS_STS_SUCCESS; }))
        << "the caller's record has no room for the path";

    // A process with root's capabilities can read the closed folder in spite of its permissions,
    // and the test would then see no error.
    DropCapabilities();
    fs::permissions(Path(logs + "/closed"), fs::perms::none);
    EXPECT_EQ(OS_STS_ACCESSDENIED, copy(nullptr));
    EXPECT_EQ("far down", TemporaryRoot::Read(Path("copy/" + far)));
    EXPECT_EQ(OS_STS_ACCESSDENIED, Package(logs));
    // The closed folder keeps both of its entries, but x is missing. The other file is packed
    // although the status reports an error.
    EXPECT_THAT(ListEntries(), UnorderedElementsAre("1logs", "2logs/" + far, "1logs/closed",
                                                    "1logs/closed", "1logs"));
    OsFilePackageDetails details;
    // The separate calls for beginning, adding and ending must report the unreadable folder just
    // like the single call.
    ASSERT_EQ(OS_STS_SUCCESS, COsFile::PackageBegin(&details, true, nullptr, nullptr));
    EXPECT_EQ(OS_STS_ACCESSDENIED,
              COsFile::PackageAdd(&details, Path(logs).c_str(), nullptr, true, false));
    COsFile::PackageEnd(&details);
    // Without these rights the file in the folder could not be deleted with the tree.
    fs::permissions(Path(logs + "/closed"), fs::perms::owner_all);
}

// Packages are read on other computers, so their format must not depend on the computer that
// creates them. The same files must therefore always result in the same package.
TEST_F(PackageFiles, PackagesAreIdenticalOnEveryComputer)
{
    std::string text;
    // Unsigned multiplication wraps in a defined way, so the text is the same everywhere. At
    // 70,000 bytes or more it exceeds one block of 65,536 bytes, and the second file below exceeds
    // two.
    for (unsigned line = 0; text.size() < 70'000; ++line) {
        text += "image " + std::to_string(line * line) + " of the batch\r\n";
    }
    Write("logs/driver.log", text);
    Write("logs/image.bin", std::string(70'000, 'x') + text);
    for (const char* name : {"logs/driver.log", "logs/image.bin"}) {
        // The modification time is stored in the package, so it has to be fixed. The files are
        // added one by one, because the order of a directory listing may differ between computers.
        const timespec times[2] = {{1'700'000'000, 0}, {1'700'000'000, 0}};
        utimensat(AT_FDCWD, Path(name).c_str(), times, 0);
        EXPECT_EQ(OS_STS_SUCCESS, Package(name, OS_FILEPACKAGE_APPEND));
    }
    // The hash covers each byte of the package. A change to the headers, the compressed data or
    // the order of the entries changes it, so an intended change of the format needs a new value.
    EXPECT_EQ(5894457238394787123u, OsHashString(TemporaryRoot::Read(m_package)));
}

TEST_F(PackageFiles, UnpackingRestoresContentTimesAndPermissions)
{
    const std::string text = "text\r\n";
    Write("logs/sub/a.txt", text);
    Write("logs/empty", "");
    Write("logs/back\\slash", "1");
    // These names contain wildcards and backslashes, which are ordinary characters here. Read as a
    // pattern, "What?" would also match "What1". Each file contains its own name, so a mix-up
    // shows in the content.
    const std::vector<std::string> odd = {"What?/x", "What1/x", "*/x*", "*/xy", "..\\x", "end\\"};
    for (const std::string& name : odd) {
        Write("logs/" + name, name);
    }
    fs::permissions(Path("logs/sub/a.txt"), fs::perms::owner_read);
    // Set after a.txt was written, because creating a file changes the time of its folder.
    // Unpacking has the same problem and must set the time after the content.
    const timespec times[2] = {{1'600'000'000, 0}, {1'600'000'000, 0}};
    utimensat(AT_FDCWD, Path("logs/sub").c_str(), times, 0);
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs"));

    // This file tells the two modes apart: it survives the first unpacking and disappears with the
    // second.
    Write("back/logs/old", "");
    umask(027);
    EXPECT_EQ(OS_STS_SUCCESS, Unpackage(true));
    EXPECT_TRUE(fs::exists(Path("back/logs/old")));
    EXPECT_EQ(OS_STS_SUCCESS, Unpackage());
    EXPECT_FALSE(fs::exists(Path("back/logs/old")));
    for (const std::string& name : odd) {
        EXPECT_EQ(name, TemporaryRoot::Read(Path("back/logs/" + name)));
    }
    // The new folder follows the umask: 0777 without 027 is 0750. The read-only file below gets
    // 0444 regardless of the umask.
    EXPECT_EQ(0750u, TemporaryRoot::GetPermissions(Path("back/logs")));
    EXPECT_EQ(text, TemporaryRoot::Read(Path("back/logs/sub/a.txt")));
    EXPECT_EQ(0u, fs::file_size(Path("back/logs/empty")));
    struct stat state = {};
    stat(Path("back/logs/sub").c_str(), &state);
    EXPECT_EQ(1'600'000'000, state.st_mtime);
    EXPECT_EQ(0444u, TemporaryRoot::GetPermissions(Path("back/logs/sub/a.txt")));
}

TEST_F(PackageFiles, AFailedUnpackKeepsTheOldFolder)
{
    Write("logs/a", "a");
    Write("logs/b", CreateRandomBytes(100'000));
    Write("back/logs/old", "old");
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs"));
    // Set after packing. File a still fits into the limit, but b with its 100,000 bytes does not,
    // so unpacking fails after it has begun.
    LimitFileSize(50'000);
    EXPECT_EQ(OS_STS_FAILED, Unpackage());
    std::vector<std::string> left;
    // Lists everything below "back", so a forgotten temporary folder or a half-written file would
    // show up too.
    for (const auto& entry : fs::recursive_directory_iterator(Path("back"))) {
        left.push_back(entry.path().lexically_relative(Path("back")));
    }
    EXPECT_THAT(left, UnorderedElementsAre("logs", "logs/old"));
}

TEST_F(PackageFiles, TheDumpDescribesThePackage)
{
    Write("a.txt", "12345");
    EXPECT_EQ(OS_STS_SUCCESS, Package("a.txt"));
    EXPECT_EQ(OS_STS_SUCCESS, Unpackage(false, true));
    const std::string dump = TemporaryRoot::Read(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) +
                                                 std::string("/ospackagedump.txt"));
    // The first entry follows the package header directly, so its offset equals the header size of
    // 24.
    EXPECT_THAT(dump, HasSubstr("Package Header\r\n au8Tag...................TAVPKG01\r\n"
                                " u32OsFilePackageHeader...24\r\n"
                                " u32OsFilePackageChunk....304\r\n"
                                " u64TotalOriginalBytes....5\r\n\r\n"
                                "Package Chunk (count=1 offset=24)\r\n"));
    EXPECT_THAT(dump, HasSubstr(" szFilename................/a.txt\r\n"
                                " u32OsFileType............2 (file)\r\n"
                                " u32OsFileAccess..........3 (readwrite)\r\n"));
}

// Creates packages with entries that the library itself would not write.
class ForeignPackages : public PackageFiles {
protected:
    // Writes headers without any content behind them, also for files. The total size is given as
    // 0.
    void CreatePackage(const std::vector<OsPackageEntry>& a_entries)
    {
        COsFile file;
        EXPECT_EQ(OS_STS_SUCCESS, file.Open(m_package.c_str(), OS_FILEOPEN_CREATE,
                                            OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE));
        EXPECT_EQ(OS_STS_SUCCESS, OsWritePackageHeader(file, 0));
        for (const OsPackageEntry& entry : a_entries) {
            EXPECT_EQ(OS_STS_SUCCESS, OsWritePackageEntryHeader(file, entry));
        }
    }
    static OsPackageEntry CreateEntry(const std::string& a_name, EOSFILETYPE a_type)
    {
        OsPackageEntry entry;
        entry.name = a_name;
        entry.type = a_type;
        return entry;
    }
    // Lists just the top level, where a file that escaped from "back" would appear. Sorting makes
    // two lists comparable, because the directory order is unspecified.
    std::vector<std::string> ListRoot() const
    {
        std::vector<std::string> names;
        for (const auto& entry : fs::directory_iterator(Path(""))) {
            names.push_back(entry.path().filename());
        }
        std::sort(names.begin(), names.end());
        return names;
    }
};

TEST_F(ForeignPackages, RefusesNamesOutsideTheFolder)
{
    Write("back/keep", "keep");
    // Creates the package file, so that it is already part of the list taken next.
    CreatePackage({});
    const auto before = ListRoot();
    // The second name goes down one folder and up two, so it leaves the target although it does
    // not begin with "..". The last one is an absolute path.
    const std::vector<std::string> bad = {"../x", "a/../../x", "..", Path("outside")};
    for (const std::string& name : bad) {
        for (const EOSFILETYPE type : {OS_FILETYPE_FILE, OS_FILETYPE_FOLDER}) {
            CreatePackage({CreateEntry("first", OS_FILETYPE_FILE), CreateEntry(name, type)});
            EXPECT_EQ(OS_STS_FAILED, Unpackage()) << name;
            // Entries are unpacked in order, so the valid one in front of the refused name is
            // already there.
            EXPECT_TRUE(fs::exists(Path("back/first")));
        }
    }
    EXPECT_FALSE(fs::exists(Path("outside")));
    // The first three names stand for the target folder itself. They are accepted, but must not
    // cause it to be replaced like an unpacked folder, which would delete "keep".
    for (const char* name : {"", ".", "./.", "C:../x"}) {
        CreatePackage({CreateEntry(name, OS_FILETYPE_FOLDER), CreateEntry("", OS_FILETYPE_FILE)});
        EXPECT_EQ(OS_STS_SUCCESS, Unpackage()) << name;
        EXPECT_TRUE(fs::exists(Path("back/keep")));
    }
    EXPECT_EQ(before, ListRoot());
    CreatePackage({CreateEntry("x", OS_FILETYPE_FILE), CreateEntry("x", OS_FILETYPE_FOLDER)});
    EXPECT_EQ(OS_STS_ALREADYEXISTS, Unpackage());
}

TEST_F(ForeignPackages, ChangesNothingElseForADamagedPackage)
{
    Write("logs/a.txt", std::string(300, 'a') + "b");
    Write("logs/sub/b.txt", "some text in a file");
    EXPECT_EQ(OS_STS_SUCCESS, Package("logs"));
    const std::string package = TemporaryRoot::Read(m_package);
    // Creates "back" before listing, because the unpacking in the rounds below would otherwise add
    // it to the list.
    const auto before = [&] {
        Write("back/x", "");
        return ListRoot();
    }();
    // The fixed seed makes a failing round repeatable.
    std::mt19937 random(13);
    for (int round = 0; round < 100; ++round) {
        std::string changed = package;
        for (size_t changes = 1 + random() % 3; changes > 0; --changes) {
            changed[random() % changed.size()] = static_cast<char>(random());
        }
        TemporaryRoot::Write(m_package, changed);
        // The status is ignored, because a changed byte can also leave a package that still
        // unpacks. What counts is that nothing beside "back" changes.
        std::ignore = Unpackage();
        ASSERT_EQ(before, ListRoot());
    }
    // The sizes cut off the last byte, cut off as much as two entry headers, end 6 bytes into the
    // first entry, and end within the package header of 24 bytes.
    for (const size_t size :
         {package.size() - 1, package.size() - 304 * 2, size_t{30}, size_t{9}}) {
        TemporaryRoot::Write(m_package, package.substr(0, size));
        EXPECT_EQ(OS_STS_FAILED, Unpackage()) << size;
    }
    TemporaryRoot::Write(m_package, package);
    fs::remove_all(Path("back"));
    Write("back", "a file in the place of the folder");
    EXPECT_EQ(OS_STS_FAILED, Unpackage());
}

class CopyFolders : public PackageFiles {
protected:
    std::vector<std::string> ListCopiedFiles() const
    {
        std::vector<std::string> names;
        std::error_code missing;
        // With an error code, a missing folder gives an empty list instead of an exception.
        for (const auto& entry : fs::recursive_directory_iterator(Path("copy"), missing)) {
            names.push_back(entry.path().lexically_relative(Path("copy")));
        }
        return names;
    }
};

TEST_F(CopyFolders, CopiesOnlyWhatTheCallbackSelects)
{
    Write("from/a", "a");
    Write("from/sub/b", "b");
    Write("from/whole/sub/c", "c");
    fs::create_directory(Path("from/whole/empty"));
    mkfifo(Path("from/pipe").c_str(), 0666);
    const auto copy = [&](OsFileCopyDirectoryCallback a_callback, bool a_recurse = true) {
        fs::remove_all(Path("copy"));
        return COsFile::CopyDirectory(Path("from").c_str(), Path("copy").c_str(), a_recurse,
                                      a_callback, this);
    };
    // Without a callback everything is copied, including the empty folder. The pipe is skipped and
    // does not count as an error.
    EXPECT_EQ(OS_STS_SUCCESS, copy(nullptr));
    EXPECT_THAT(ListCopiedFiles(), UnorderedElementsAre("a", "sub", "sub/b", "whole", "whole/sub",
                                                        "whole/sub/c", "whole/empty"));
    EXPECT_EQ(OS_STS_SUCCESS, copy(nullptr, false));
    EXPECT_THAT(ListCopiedFiles(), UnorderedElementsAre("a"));
    // OS_STS_NOTHING takes a folder with all its content without asking again, as the callback
    // would refuse sub and c. OS_STS_CANCELLED leaves out an entry, and the copy still succeeds.
    EXPECT_EQ(OS_STS_SUCCESS, copy([](OsFileCopyDirectoryInfo* a_info) {
                  const bool isWhole = std::string(a_info->path).ends_with("whole");
                  return isWhole ? OS_STS_NOTHING : OS_STS_CANCELLED;
              }));
    EXPECT_THAT(ListCopiedFiles(),
                UnorderedElementsAre("whole", "whole/sub", "whole/sub/c", "whole/empty"));
    // If each entry is refused, not even the target folder is created.
    EXPECT_EQ(OS_STS_SUCCESS, copy([](OsFileCopyDirectoryInfo* a_info) {
                  return a_info->info == nullptr ? OS_STS_SUCCESS : OS_STS_CANCELLED;
              }));
    EXPECT_FALSE(fs::exists(Path("copy")));
    // Other statuses are errors and become the result of the copy.
    EXPECT_EQ(OS_STS_BUSY, copy([](OsFileCopyDirectoryInfo* a_info) {
                  return a_info->info == nullptr ? OS_STS_SUCCESS : OS_STS_BUSY;
              }));
}

// After a successful copy, the scanner service deletes the old folder of its filters.
TEST_F(CopyFolders, FailsIfAnotherUserHasLinkedTheSource)
{
    Write("from/a", "a");
    fs::permissions(Path(""), fs::perms::all);
    fs::create_directory_symlink(Path("from"), Path("link"));
    const uid_t other = getpwnam("daemon")->pw_uid;
    // lchown changes the owner of the link itself, while the folder behind it keeps its owner.
    // Giving a file to another user needs the matching privilege.
    ASSERT_EQ(0, lchown(Path("link").c_str(), other, other));
    EXPECT_EQ(
        OS_STS_ACCESSDENIED,
        COsFile::CopyDirectory(Path("link").c_str(), Path("copy").c_str(), true, nullptr, nullptr));
}

TEST_F(CopyFolders, AFolderCanBeCopiedIntoItself)
{
    Write("from/a", "a");
    Write("from/copy/b", "b");
    EXPECT_EQ(OS_STS_SUCCESS,
              COsFile::CopyDirectory(Path("from").c_str(), Path("from/copy").c_str(), true, nullptr,
                                     nullptr));
    EXPECT_TRUE(fs::exists(Path("from/copy/a")));
    // The target is left out when the source is read. Otherwise the copy would contain itself, one
    // level deeper each time.
    EXPECT_FALSE(fs::exists(Path("from/copy/copy")));
}

} // namespace
