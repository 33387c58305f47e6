// The main function of the test program. It runs the tests or, if a test has started the program as
// a second process, the function that SECOND_PROCESS defines for this process.

#include <gtest/gtest.h>
#include <thread>

#include "tests/support/second_process.h"

int main(int a_argc, char** a_argv)
{
    int result = 0;
    if (SecondProcess::RunRoleFromCommandLine(a_argc, a_argv, &result)) {
        return result;
    }
    // When a process starts its first additional thread, a sanitizer starts a thread of its own.
    // Make this happen now, because some tests count the threads.
    std::thread([] {}).join();
    testing::InitGoogleTest(&a_argc, a_argv);
    return RUN_ALL_TESTS();
}
