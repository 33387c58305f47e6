/*
 * Checks which log folders are removed when a process starts logging. A second process keeps one
 * folder in use, and the test cleans twice, before and after that process ends, and compares the
 * folders that are left.
 */
#include "os/config/os_logdirectories.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <set>

#include "tests/support/installed_tree.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;

namespace {

SECOND_PROCESS(Logger)
{
    OsLogDirectoriesStart(a_args[0], 6, false);
    puts("ready");
    getchar();
    return 0;
}

TEST(LogDirectories, KeepsTheNewestAndThoseInUse)
{
    InstalledTree tree;
    // The time is set last, because creating the content updates the folder's own time. An hour is
    // old enough for removal.
    const auto make = [&](const char* a_name) {
        InstalledTree::Write(tree.Path(std::string("twain/") + a_name) + "/sub/tav.log", "x");
        fs::last_write_time(tree.Path(std::string("twain/") + a_name),
                            fs::file_time_type::clock::now() - std::chrono::hours(1));
    };
    for (const char* name : {"log.2020", "log.2021", "log.2022", "log.2023", "log.2024", "log.2025",
                             "log.2026", "log.old", "device"}) {
        make(name);
    }
    fs::last_write_time(tree.Path("twain/log.2020"), fs::file_time_type::clock::now());
    // The link has the name of an old log folder. Neither the link nor the content of its target
    // may be deleted.
    fs::create_directory_symlink(tree.Path("twain/device"), tree.Path("twain/log.1999"));
    // One process logs into a folder inside its parent's; the parent has gone.
    SecondProcess logger("Logger", {tree.Path("twain/log.2021/sub")});
    ASSERT_EQ("ready", logger.ReadLine());

    // a_last is the folder that is expected to go last, since the removal may still be running
    // when Start returns.
    const auto cleanUntilGone = [&](const char* a_last) {
        OsLogDirectoriesStart(tree.Path("twain/log.2023"), 2, true);
        EXPECT_TRUE(WaitUntil([&] { return !fs::exists(tree.Path(a_last)); }));
        OsLogDirectoriesStop();
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(tree.Path("twain"))) {
            names.insert(entry.path().filename());
        }
        return names;
    };
    // 2020 is just being made, 2021 and 2023 are in use.
    std::set<std::string> expected = {"device",   "log.1999", "log.2020", "log.2021",
                                      "log.2023", "log.2025", "log.2026", "log.old"};
    EXPECT_EQ(expected, cleanUntilGone("twain/log.2022"));
    EXPECT_TRUE(fs::exists(tree.Path("twain/device/sub/tav.log")));

    logger.Kill();
    logger.Wait();
    // This folder is now the most recently made, but it must go again: the name decides which two
    // are the newest, not the time.
    make("log.2024");
    expected.erase("log.2021");
    EXPECT_EQ(expected, cleanUntilGone("twain/log.2021"));
}

} // namespace
