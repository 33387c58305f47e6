#include "tests/support/other_model.h"

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "os/start/os_coscfgroots.h"
#include "tests/support/installed_tree.h"

namespace fs = std::filesystem;

bool IsModelOrRerunTest(const char* a_model)
{
    if (OsGetModelFromLibraryPath() == a_model) {
        return true;
    }
    // If this is already the child process, it must not start another one. Otherwise, processes
    // would be started without end.
    if (getenv("SCANCORE_TEST_MODEL") != nullptr) {
        ADD_FAILURE() << "the library didn't take itself for " << a_model;
        return false;
    }
    const TemporaryRoot tree;
    const fs::path folder = tree.Path(std::string(a_model) + "/lib");
    const fs::path library = OsGetOwnLibraryPath();
    fs::create_directories(folder);
    std::error_code isOtherDisk;
    fs::create_hard_link(library, folder / library.filename(), isOtherDisk);
    if (isOtherDisk) {
        fs::copy_file(library, folder / library.filename());
    }

    const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
    const std::string filter =
        std::string("--gtest_filter=") + test.test_suite_name() + "." + test.name();
    const std::string path = "LD_LIBRARY_PATH=" + folder.string();
    std::vector<const char*> environment = {path.c_str(), "SCANCORE_TEST_MODEL=1"};
    for (char** variable = environ; *variable != nullptr; ++variable) {
        environment.push_back(*variable);
    }
    environment.push_back(nullptr);
    const char* const arguments[] = {"scancore_tests", filter.c_str(), nullptr};
    pid_t child = 0;
    int status = 1;
    if (posix_spawn(&child, "/proc/self/exe", nullptr, nullptr, const_cast<char**>(arguments),
                    const_cast<char**>(environment.data())) == 0) {
        waitpid(child, &status, 0);
    }
    EXPECT_EQ(status, 0) << "as " << a_model;
    return false;
}
