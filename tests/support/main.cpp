// Runs the tests, or the role of a second process.

#include <gtest/gtest.h>
#include <thread>

#include "tests/support/second_process.h"

int main(int a_argc, char** a_argv)
{
    int result = 0;
    if (SecondProcess::RunRole(a_argc, a_argv, &result)) {
        return result;
    }
    // A sanitizer has a thread of its own as soon as there is a second one: tests count them.
    std::thread([] {}).join();
    testing::InitGoogleTest(&a_argc, a_argv);
    return RUN_ALL_TESTS();
}
