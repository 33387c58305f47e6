#include "os/start/os_logdirectories.h"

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
    OsLockLogFolder(a_args[0], 6, false);
    puts("ready");
    getchar();
    return 0;
}

// Returns the name of a log folder as the library creates it, with the start time and the process.
std::string Log(int a_year) { return "log." + std::to_string(a_year) + "0102030405067890"; }

TEST(LogDirectories, OnlyOldUnusedLogFoldersAreDeleted)
{
    TemporaryRoot tree;
    const std::string folder = tree.Path("twain/");
    const auto make = [&](const std::string& a_name) {
        const std::string lock = folder + a_name + "/log.lock";
        TemporaryRoot::Write(folder + a_name + "/sub/tav.log", "x");
        TemporaryRoot::Write(lock, "");
        fs::last_write_time(lock, fs::file_time_type::clock::now() - std::chrono::hours(1));
    };
    for (int year = 2019; year <= 2026; ++year) {
        make(Log(year));
    }
    std::set<std::string> expected = {"device", "log.2018", "log.old"};
    for (const std::string& name : expected) {
        make(name);
    }
    // Without a lock file, this isn't a log folder of the library, although it has such a name.
    fs::remove(folder + Log(2019) + "/log.lock");
    fs::last_write_time(folder + Log(2020) + "/log.lock", fs::file_time_type::clock::now());
    fs::create_directory_symlink(folder + "device", folder + Log(1999));
    // The process `logger` logs to a folder inside the log folder of another process, which has
    // ended.
    SecondProcess logger("Logger", {folder + Log(2021) + "/sub"});
    ASSERT_EQ("ready", logger.ReadLine());

    const auto cleanUntilGone = [&](int a_year) {
        OsLockLogFolder(folder + Log(2023), 2, true);
        EXPECT_TRUE(WaitUntil([&] { return !fs::exists(folder + Log(a_year)); }));
        OsReleaseLogFolderLock();
        std::set<std::string> names;
        for (const auto& entry : fs::directory_iterator(folder)) {
            names.insert(entry.path().filename());
        }
        return names;
    };
    // 1999 is a link, and 2019 has no lock file. The folder of 2020 was just created. Those of 2021
    // and 2023 are in use, and those of 2025 and 2026 are the newest.
    for (const int year : {1999, 2019, 2020, 2021, 2023, 2025, 2026}) {
        expected.insert(Log(year));
    }
    EXPECT_EQ(expected, cleanUntilGone(2022));
    EXPECT_TRUE(fs::exists(folder + "device/sub/tav.log"));

    logger.Kill();
    logger.WaitForExit();
    make(Log(2024));
    expected.erase(Log(2021));
    EXPECT_EQ(expected, cleanUntilGone(2021));
}

} // namespace
