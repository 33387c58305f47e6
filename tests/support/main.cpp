// The main function of the tests. It runs the tests, or the role of a second process.

#include <gtest/gtest.h>
#include <thread>

#include "tests/support/second_process.h"

int main(int a_argc, char** a_argv)
{
    int result = 0;
    if (SecondProcess::RunRoleFromCommandLine(a_argc, a_argv, &result)) {
        return result;
    }
    // With the first additional thread, a sanitizer starts a thread of its own. Start it now,
    // because some tests count the threads.
    std::thread([] {}).join();
    testing::InitGoogleTest(&a_argc, a_argv);
    return RUN_ALL_TESTS();
}
