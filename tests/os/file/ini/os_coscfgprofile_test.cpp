/*
 * Checks how values in INI files are read, changed in memory and written back, using real files in
 * a temporary folder. Setting or deleting a key changes only the copy in memory, which later reads
 * use at once. A flush, or the removal of the file from memory, combines these changes with the
 * current contents of the file and saves them. Several tests let a thread or other processes write
 * to the same file, to show that changes aren't lost and that readers don't see incomplete
 * contents.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <grp.h>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/file/ini/os_initext.h"
#include "tests/support/installed_tree.h"
#include "tests/support/second_process.h"

namespace {

// The fixture gives each test an empty folder of its own. Get, Set and Flush go through COsCfg and
// its copy in memory, while Write and Read access the file directly, as another program would.
class Profile : public testing::Test {
protected:
    // Returns "(none)" for every status other than success, so that a missing key differs from an
    // empty value. This includes values that don't fit into the 64 bytes. The buffer starts with
    // "old" to prove that a failed call empties it.
    std::string Get(const char* a_section, const char* a_key, const char* a_file = nullptr)
    {
        char value[64] = "old";
        const EOSSTS status = COsCfg::ProfileGet(a_file == nullptr ? m_file.c_str() : a_file,
                                                 a_section, a_key, value, sizeof(value));
        if (status != OS_STS_SUCCESS) {
            EXPECT_STREQ("", value);
            return "(none)";
        }
        return value;
    }
    EOSSTS Set(const char* a_section, const char* a_key, const char* a_value)
    {
        return COsCfg::ProfileSet(m_file.c_str(), a_section, a_key, a_value);
    }
    EOSSTS Flush() { return COsCfg::ProfileFlush(m_file.c_str()); }
    void Write(const std::string& a_content) { TemporaryRoot::Write(m_file, a_content); }
    std::string Read() const { return TemporaryRoot::Read(m_file); }

    // Must be declared before m_file, whose initializer uses it.
    TemporaryRoot m_tree;
    std::string m_file = m_tree.Path("test.ini");
};

TEST_F(Profile, ReadsKeys)
{
    // The text has a byte order mark, Windows line ends, a second [main] section and a last line
    // without an end.
    Write("\xEF\xBB\xBF[Main]\r\n\r\nDebug=1\r\nblank =2\r\n;note=x\r\nplain\r\nempty=\r\n"
          "path=a=b \r\n[other]\r\nDebug=3\r\n[main]\r\nlate=4\r\nlast=5");
    // Names are compared without regard to case, and a space before the equals sign belongs to the
    // key. The value is everything after the first equals sign. Keys of the second [main] section
    // aren't found. "@" and a number select a line of the section, counted from 0: the empty line
    // isn't counted, but the comment (@2) and the line without a value (@3) are, which makes the
    // path @5.
    const struct {
        const char* section;
        const char* key;
        const char* value;
    } cases[] = {
        {"main", "debug", "1"},  {"main", "blank", "(none)"},
        {"main", "blank ", "2"}, {"main", "path", "a=b "},
        {"main", "empty", ""},   {"main", "late", "(none)"},
        {"OTHER", "DEBUG", "3"}, {"none", "debug", "(none)"},
        {"main", "", "(none)"},  {"main", "@0", "1"},
        {"main", "@2", "x"},     {"main", "@3", "(none)"},
        {"main", "@5", "a=b "},  {"main", "@6", "(none)"},
        {"main", "@", "(none)"}, {"main", "@99999999999999999999", "(none)"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(each.value, Get(each.section, each.key)) << each.section << '/' << each.key;
    }
    // "a=b " needs 5 bytes with its null. It isn't shortened to fit into 4, but refused.
    char small[4] = "old";
    EXPECT_EQ(OS_STS_NOROOM, COsCfg::ProfileGet(m_file.c_str(), "main", "path", small, 4));
    EXPECT_STREQ("", small);
}

TEST_F(Profile, KeepsTheOrderOfSectionsAndKeys)
{
    Write("; head\n[one]\na=1\n;about two\n[two]\nb=2\n; tail\n");
    // An existing key keeps its spelling in the file: "A" changes the line of "a".
    EXPECT_EQ(OS_STS_SUCCESS, Set("ONE", "A", "longer"));
    EXPECT_EQ(OS_STS_SUCCESS, Set("one", "new", "x"));
    EXPECT_EQ(OS_STS_SUCCESS, Set("two", "c", ""));
    EXPECT_EQ(OS_STS_SUCCESS, Set("three", "d", "4"));
    EXPECT_EQ(OS_STS_SUCCESS, COsCfg::ProfileDelete(m_file.c_str(), "two", "B"));
    // Deleting something that doesn't exist is a success.
    EXPECT_EQ(OS_STS_SUCCESS, COsCfg::ProfileDelete(m_file.c_str(), "none", "b"));
    EXPECT_EQ("4", Get("three", "d"));
    // Nothing has reached the file yet, although Get already returns the new values.
    EXPECT_EQ("; head\n[one]\na=1\n;about two\n[two]\nb=2\n; tail\n", Read());
    EXPECT_EQ(OS_STS_SUCCESS, Flush());
    EXPECT_EQ("; head\n[one]\na=longer\nnew=x\n\n;about two\n\n[two]\n; tail\nc=\n\n[three]\nd=4\n",
              Read());
    // Other users must be able to edit the file.
    EXPECT_EQ(0777u, TemporaryRoot::GetPermissions(m_file));
}

// Changes the file a_args[0] as a user who isn't its owner, but a member of its group.
SECOND_PROCESS(IniEditor)
{
    constexpr gid_t group = 3;
    const char* const file = a_args[0].c_str();
    // The user must be changed last, because a process that is no longer root can't change its
    // groups.
    const bool isMember = setgroups(1, &group) == 0 && setgid(2) == 0 && setuid(2) == 0;
    // The sum is 0 if both calls succeed. -1 prevents a failed change of the user from looking
    // like a success.
    return isMember ? COsCfg::ProfileSet(file, "main", "key", "2") + COsCfg::ProfileFlush(file)
                    : -1;
}

// An administrator can let only some users read the passwords.
TEST_F(Profile, DoesntOpenAFileWithPasswordsToAllUsers)
{
    chmod(m_tree.RootPath().c_str(), 0777);
    // A file is opened to all users only if its folder is open to them, and if it is a text
    // without a password. The explicit length of 15 keeps the null byte in the last text, which
    // marks it as something other than an INI file.
    const struct {
        std::string text;
        mode_t folder; // permissions of the folder
        bool isOpened;
    } cases[] = {{"[main]\nPfxPassword=x\n", 0777, false},
                 {"[main]\nother=x\n", 0777, true},
                 {"[main]\nother=x\n", 0755, false}, // an administrator has protected the file
                 {{"a scanned page\0", 15}, 0777, false}};
    for (const auto& [text, folder, isOpened] : cases) {
        chmod(m_tree.RootPath().c_str(), folder);
        Write(text);
        // Only root may give the file to this owner and group, so the test needs these rights.
        ASSERT_EQ(0, chown(m_file.c_str(), 0, 3));
        chmod(m_file.c_str(), 0640);
        EXPECT_EQ(OS_STS_SUCCESS, Set("main", "key", "1"));
        EXPECT_EQ(OS_STS_SUCCESS, Flush());
        EXPECT_EQ(isOpened ? 0777u : 0640u, TemporaryRoot::GetPermissions(m_file)) << text;
    }
    Write("[main]\nPfxPassword=x\n");
    chmod(m_file.c_str(), 0640);
    // Mode 0640 lets a member of the group read the file, but not write to it. The change is
    // possible because the folder, still at 0777 from the last case, lets the member put a new
    // file in its place. That file must get the old group and permissions.
    EXPECT_EQ(0, SecondProcess("IniEditor", {m_file}).WaitForExit());
    EXPECT_EQ("2", Get("main", "key"));
    struct stat state = {};
    EXPECT_EQ(0, stat(m_file.c_str(), &state));
    EXPECT_EQ(0640u, state.st_mode & 07777);
    EXPECT_EQ(3u, state.st_gid) << "the other members can still read it";
}

TEST_F(Profile, CreatesAFile)
{
    EXPECT_EQ("(none)", Get("main", "key"));
    EXPECT_EQ(OS_STS_SUCCESS, COsCfg::ProfileDelete(m_file.c_str(), "main", "key"));
    // Nothing has changed, so no file is created.
    EXPECT_EQ(OS_STS_SUCCESS, Flush());
    EXPECT_NE(0, access(m_file.c_str(), F_OK));
    EXPECT_EQ(OS_STS_SUCCESS, Set("main", "key", "1"));
    EXPECT_EQ(OS_STS_SUCCESS, Flush());
    EXPECT_EQ("[main]\nkey=1\n", Read());
    // This file was never read or changed before, so there is nothing in memory to flush. m_file
    // was at least looked up above, and its flush succeeds.
    EXPECT_EQ(OS_STS_FAILED, COsCfg::ProfileFlush(m_tree.Path("unknown.ini").c_str()));
}

// A line break would add lines to the file, and "[", ";" or "@" at the start of a key would be
// read as a section, a comment or a line number. A refused call must leave the old value in memory
// and in the file.
TEST_F(Profile, RefusesKeysAndValuesThatCannotBeReadBack)
{
    Write("[main]\nkey=1\n");
    EXPECT_EQ(OS_STS_FAILED, Set("main", "key", "2\n[other]\nkey=3"));
    EXPECT_EQ(OS_STS_FAILED, Set("main", "key\nother", "2"));
    for (const char* key : {"", "[key", ";key", "@1"}) {
        EXPECT_EQ(OS_STS_FAILED, Set("main", key, "2")) << key;
    }
    EXPECT_EQ(OS_STS_FAILED, Set("main", "key", nullptr));
    EXPECT_EQ(OS_STS_FAILED, COsCfg::ProfileSet("", "main", "key", "2"));
    EXPECT_EQ("1", Get("main", "key"));
    EXPECT_EQ(OS_STS_SUCCESS, Flush());
    EXPECT_EQ("[main]\nkey=1\n", Read());
}

// Changes of other processes are detected and kept, even if they happen within the same second.
TEST_F(Profile, MergesWithOtherWriters)
{
    Write("[main]\na=1\nb=1\n");
    EXPECT_EQ("1", Get("main", "a"));
    // The new text has the same length as the old one and is written at nearly the same time, so
    // neither the size nor a time in whole seconds reveals the change.
    Write("[main]\na=2\nb=1\n");
    EXPECT_EQ("2", Get("main", "a"));
    EXPECT_EQ(OS_STS_SUCCESS, Set("main", "b", "mine"));
    // The other writer still has b=1. The value that was set here but not saved takes precedence,
    // while a comes from the new file.
    Write("[main]\na=30\nb=1\n");
    EXPECT_EQ("30", Get("main", "a"));
    EXPECT_EQ("mine", Get("main", "b"));
    // The flush must read the file again before it writes. Saving the copy in memory would bring
    // back a=30.
    Write("[main]\na=400\nb=1\n");
    EXPECT_EQ(OS_STS_SUCCESS, Flush());
    EXPECT_EQ("[main]\na=400\nb=mine\n", Read());
}

TEST_F(Profile, DoesNotTruncateLargeFiles)
{
    std::string large = "[main]\nfirst=1\n";
    // The fill leaves 8184 bytes before the line break, so "key=value" starts at offset 8185. A
    // reader that stops after 8192 bytes gets "key=val" and must not return "val".
    large.append(8192 - large.size() - 8, 'x') += "\nkey=value\n[late]\nkey=1\n";
    Write(large);
    EXPECT_EQ("1", Get("main", "first"));
    EXPECT_EQ("(none)", Get("main", "key")); // the line is incomplete, so it is ignored
    // Saving would drop everything behind the part that was read, so changes to such a file are
    // refused.
    EXPECT_EQ(OS_STS_FAILED, Set("main", "first", "2"));
    EXPECT_EQ(OS_STS_FAILED, COsCfg::ProfileDelete(m_file.c_str(), "main", "first"));
    EXPECT_EQ(OS_STS_SUCCESS, Flush()); // there is nothing to write
    EXPECT_EQ(large, Read());

    // A file can be filled up to the maximum size. All of it can still be read.
    Write("[main]\n");
    int count = 0;
    // Adds keys until one is refused for lack of room. count is then the number of accepted keys,
    // and the last of them has the number count - 1.
    while (Set("main", ("key" + std::to_string(count)).c_str(), "value") == OS_STS_SUCCESS) {
        count++;
    }
    EXPECT_EQ(OS_STS_SUCCESS, Flush());
    EXPECT_GE(8192u, Read().size());
    // A line such as "key100=value" takes 13 bytes with its line break, so the file must be nearly
    // full when a key is refused.
    EXPECT_LT(8150u, Read().size());
    EXPECT_EQ("value", Get("main", ("key" + std::to_string(count - 1)).c_str()));
}

// Saves 50 keys one by one instead of together, so that the processes often get in each other's
// way. The prefix in a_args[1] keeps their keys apart.
SECOND_PROCESS(ProfileSaver)
{
    const std::string& file = a_args[0];
    for (int i = 0; i < 50; ++i) {
        const std::string key = a_args[1] + std::to_string(i);
        if (COsCfg::ProfileSet(file.c_str(), "main", key.c_str(), "1") != OS_STS_SUCCESS ||
            COsCfg::ProfileFlush(file.c_str()) != OS_STS_SUCCESS) {
            return 1;
        }
    }
    return 0;
}

TEST_F(Profile, LosesNoChangesOfSeveralProcesses)
{
    const std::string names[] = {"a", "b", "c", "d"};
    // All processes are started before the first one is awaited. Otherwise they would run one
    // after the other and never compete.
    std::vector<std::unique_ptr<SecondProcess>> savers;
    for (const std::string& name : names) {
        savers.push_back(
            std::make_unique<SecondProcess>("ProfileSaver", std::vector{m_file, name}));
    }
    for (const auto& saver : savers) {
        EXPECT_EQ(0, saver->WaitForExit());
    }
    int lost = 0;
    for (const std::string& name : names) {
        for (int i = 0; i < 50; ++i) {
            // The comparison adds 1 for each of the 200 keys that is missing or wrong.
            lost += Get("main", (name + std::to_string(i)).c_str()) != "1";
        }
    }
    EXPECT_EQ(0, lost);
}

TEST_F(Profile, SavesChangesBeforeRemovingAFileFromMemory)
{
    // Looks up eight other files, which must be enough to push m_file out of memory. If more files
    // are kept in memory one day, this number has to grow.
    const auto useOthers = [this](const std::string& a_name) {
        for (int i = 0; i < 8; ++i) {
            Get("main", "key", m_tree.Path(a_name + std::to_string(i)).c_str());
        }
    };
    EXPECT_EQ(OS_STS_SUCCESS, Set("main", "key", "1"));
    useOthers("first");
    // The file was saved without a flush, and the next line has to load it again.
    EXPECT_EQ("[main]\nkey=1\n", Read());
    EXPECT_EQ("1", Get("main", "key"));

    // A folder may be temporarily unavailable, for example on a server. The changes are then
    // written later.
    const std::string folder = m_tree.Path("server");
    m_file = folder + "/test.ini";
    Write("[main]\nkey=1\n");
    EXPECT_EQ(OS_STS_SUCCESS, Set("main", "key", "2"));
    rename(folder.c_str(), m_tree.Path("away").c_str());
    // The file can't be saved while its folder is away, so its changes must stay in memory in
    // spite of the eight other files. The flush then reports the failure, and succeeds once the
    // folder is back.
    useOthers("second");
    EXPECT_EQ(OS_STS_FAILED, Flush());
    rename(m_tree.Path("away").c_str(), folder.c_str());
    EXPECT_EQ(OS_STS_SUCCESS, Flush());
    EXPECT_EQ("[main]\nkey=2\n", Read());
}

// Reads fall back to the shared file as long as the user has no file. The first save copies the
// shared values into the user's file, which gets a=1 along with b=2. Later changes of the shared
// file don't show up any more: a stays 1 and doesn't become 3.
TEST_F(Profile, StoresTheUsersConstantsInASeparateFile)
{
    COsCfg config("tav", OS_CFGENTITY_APPLICATION, nullptr, nullptr, false, nullptr);
    const std::string shared = m_tree.Path("shared.ini");
    const auto get = [&](const char* a_key) {
        char value[64];
        const EOSSTS status = config.ConstIniGet("main", a_key, value, sizeof(value));
        return std::string(status == OS_STS_SUCCESS ? value : "(none)");
    };
    EXPECT_EQ(OS_STS_SUCCESS,
              config.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI, m_file.c_str()));
    EXPECT_EQ(OS_STS_SUCCESS,
              config.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_CONST_INI_SHARED, shared.c_str()));

    EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniFlush()); // nothing to write
    EXPECT_EQ("", Read());
    TemporaryRoot::Write(shared, "[main]\na=1\n");
    EXPECT_EQ("1", get("a"));
    EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniSet("main", "b", "2"));
    EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniFlush());
    EXPECT_EQ("[main]\na=1\nb=2\n", Read());
    TemporaryRoot::Write(shared, "[main]\na=3\n");
    EXPECT_EQ("1", get("a"));

    unlink(m_file.c_str());
    unlink(shared.c_str());
    EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniSet("main", "b", "4"));
    EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniFlush());
    EXPECT_NE(std::string::npos, Read().find("b=4\n"));

    // Changed values are written even if another process has deleted the file.
    EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniSet("main", "b", "5"));
    unlink(m_file.c_str());
    EXPECT_EQ(OS_STS_SUCCESS, config.ConstIniFlush());
    EXPECT_NE(std::string::npos, Read().find("b=5\n"));
}

// The file is looked up in the model's folder below the system folder. The number 1 selects
// [machine], 2 selects [user], and others are refused. The first call fails because there is no
// file yet, but this must not be remembered.
TEST_F(Profile, ReadsTheRegistryFile)
{
    COsCfg config("tav", OS_CFGENTITY_APPLICATION, nullptr, nullptr, false, nullptr);
    EXPECT_EQ(OS_STS_SUCCESS, config.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SYSTEM_DIRECTORY,
                                         m_tree.RootPath().c_str()));
    EXPECT_EQ(OS_STS_SUCCESS,
              config.Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MODEL_DIRECTORY, "tav100"));
    char value[16] = "";
    EXPECT_EQ(OS_STS_FAILED, config.GetRegistry(1, "a", value, sizeof(value), 0));
    TemporaryRoot::Write(m_tree.Path("tav100/registry.ini"), "[machine]\nA_b_1=m\n[user]\na=u\n");
    // Backslashes and spaces become underscores, so this name finds "A_b_1" when case is ignored.
    EXPECT_EQ(OS_STS_SUCCESS, config.GetRegistry(1, "a\\b 1", value, sizeof(value), 0));
    EXPECT_STREQ("m", value);
    EXPECT_EQ(OS_STS_SUCCESS, config.GetRegistry(2, "a", value, sizeof(value), 0));
    EXPECT_STREQ("u", value);
    EXPECT_EQ(OS_STS_BADARGUMENT, config.GetRegistry(3, "a", value, sizeof(value), 0));
}

// Replaces a value of 7000 characters by one of 3000 and back until the process is killed. The
// test i == 0 must come last in the condition: if it came first, only the first round would write
// anything.
SECOND_PROCESS(ProfileWriter)
{
    const std::string values[] = {std::string(7000, 'a'), std::string(3000, 'b')};
    for (int i = 0;; ++i) {
        if (COsCfg::ProfileSet(a_args[0].c_str(), "main", "key", values[i % 2].c_str()) ==
                OS_STS_SUCCESS &&
            COsCfg::ProfileFlush(a_args[0].c_str()) == OS_STS_SUCCESS && i == 0) {
            puts("ready");
        }
    }
}

// Another process replaces the file with a shorter and a longer version in turn. Readers must
// always get one of the two values.
TEST_F(Profile, IsReadCompletelyWhileItIsReplaced)
{
    const std::string files[] = {"[main]\nfolder=/srv/scans\n",
                                 "[main]\nfolder=/srv/scans/customers/january/incoming\n"};
    const std::string next = m_tree.Path("next.ini");
    // The file must exist before the reader starts, because a failed read counts as an error.
    Write(files[0]);
    std::atomic<bool> isOver{false};
    std::thread writer([&] {
        for (unsigned i = 1; !isOver; ++i) {
            TemporaryRoot::Write(next, files[i % 2]);
            // A rename replaces the file in one step, so a reader that mixes two versions has
            // opened or measured the file more than once.
            std::filesystem::rename(next, m_file);
        }
    });
    // Stops at the first error. An ASSERT would return from the test before the thread is joined,
    // which ends the whole program.
    for (int i = 0; i < 20'000 && !HasFailure(); ++i) {
        const std::string text = OsReadIniFile(m_file, OsIniText::ms_maxFileSize).value_or("");
        EXPECT_TRUE(text == files[0] || text == files[1]) << i << text;
    }
    // Must be set before the join, which would otherwise wait forever.
    isOver = true;
    writer.join();
}

TEST_F(Profile, IsCompleteAfterItsWriterWasKilled)
{
    for (int i = 0; i < 10; ++i) {
        SecondProcess writer("ProfileWriter", {m_file});
        // From now on the file holds a complete version, so an empty or missing file is an error,
        // too.
        ASSERT_EQ("ready", writer.ReadLine());
        // The delay grows from 2 to 17.3 milliseconds to hit different moments of the saving.
        usleep(2000 + 1700 * i);
        writer.Kill();
        // Once the process is gone, the file can't change between the kill and the read.
        writer.WaitForExit();
        const std::string text = Read();
        EXPECT_TRUE(text == "[main]\nkey=" + std::string(7000, 'a') + "\n" ||
                    text == "[main]\nkey=" + std::string(3000, 'b') + "\n")
            << text.size();
    }
}

// Reads random files. This must not crash, and values that are set afterwards must be readable.
TEST_F(Profile, SurvivesRandomFiles)
{
    // The fixed seed makes every run use the same files, so a failure can be repeated.
    std::mt19937 random(7);
    // The characters are those with a meaning in INI files. The explicit length is needed because
    // the text contains a null byte.
    const std::string alphabet("[]=;@a\n\r\xEF\xBB\xBF \0main", 18);
    for (int i = 0; i < 200; ++i) {
        // Every tenth file can have up to 19999 bytes and thus exceed the maximum size, the others
        // have at most 199. Every third file consists of arbitrary bytes.
        std::string content(random() % (i % 10 == 0 ? 20000 : 200), '\0');
        for (char& each : content) {
            each = i % 3 == 0 ? static_cast<char>(random()) : alphabet[random() % alphabet.size()];
        }
        Write(content);
        Get("main", "a");
        Get("a", "@1");
        const std::string value = std::to_string(i);
        if (Set("main", "key", value.c_str()) == OS_STS_SUCCESS) {
            ASSERT_EQ(OS_STS_SUCCESS, Flush());
            ASSERT_EQ(value, Get("main", "key"));
            ASSERT_NE(std::string::npos, Read().find("key=" + value + "\n"));
        } else {
            // Only a lack of room may be the reason for a refusal, so it is accepted for large
            // files alone.
            ASSERT_LT(7000u, content.size());
        }
    }
}

} // namespace
