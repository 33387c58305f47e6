// The main function of the tests with simulated USB devices. These tests need libraries that are
// loaded before all others. The program therefore restarts itself with LD_PRELOAD.

#include <gtest/gtest.h>

#include <cstdlib>
#include <glib-object.h>
#include <unistd.h>

#include "tests/support/second_process.h"

// GLib reads the environment when the first signal is connected. This function makes GLib do so
// now. Otherwise, a thread of the simulated bus could do it later, while the OS services change the
// environment.
static void InitializeGLibSignals()
{
    void* const object = g_object_new(G_TYPE_OBJECT, nullptr);
    g_signal_connect(object, "notify", G_CALLBACK(+[] {}), nullptr);
    g_object_unref(object);
}

int main(int a_argc, char** a_argv)
{
    if (getenv("LD_PRELOAD") == nullptr) {
        setenv("LD_PRELOAD", USB_TESTS_PRELOAD, 1);
        // libusb leaks some bytes if the descriptors of a device are invalid.
        setenv("LSAN_OPTIONS", "suppressions=" FOREIGN_LEAKS, 0);
        execv("/proc/self/exe", a_argv);
        return EXIT_FAILURE;
    }
    int result = 0;
    if (SecondProcess::RunRoleFromCommandLine(a_argc, a_argv, &result)) {
        return result;
    }
    InitializeGLibSignals();
    testing::InitGoogleTest(&a_argc, a_argv);
    return RUN_ALL_TESTS();
}
