// Runs the tests of the USB cable. They need a fake system under them, which has to be loaded
// before everything else: the program starts itself again with it.

#include <gtest/gtest.h>

#include <cstdlib>
#include <glib-object.h>
#include <unistd.h>

#include "tests/support/second_process.h"

// GLib reads the environment at its first signal. That must not come from a thread of the fake
// system, while the services that start add to the environment.
static void WakeGLib()
{
    void* const object = g_object_new(G_TYPE_OBJECT, nullptr);
    g_signal_connect(object, "notify", G_CALLBACK(+[] {}), nullptr);
    g_object_unref(object);
}

int main(int a_argc, char** a_argv)
{
    if (getenv("LD_PRELOAD") == nullptr) {
        setenv("LD_PRELOAD", USB_TESTS_PRELOAD, 1);
        // libusb forgets some bytes of a device whose descriptors make no sense.
        setenv("LSAN_OPTIONS", "suppressions=" FOREIGN_LEAKS, 0);
        execv("/proc/self/exe", a_argv);
        return EXIT_FAILURE;
    }
    int result = 0;
    if (SecondProcess::RunRole(a_argc, a_argv, &result)) {
        return result;
    }
    WakeGLib();
    testing::InitGoogleTest(&a_argc, a_argv);
    return RUN_ALL_TESTS();
}
