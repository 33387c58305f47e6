// Tests of the program brevant, started as scripts start it.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/openusb/fake_scanner.h"

namespace {

struct Outcome {
    std::string output;
    int code;
    bool operator==(const Outcome&) const = default;
};

void PrintTo(const Outcome& a_outcome, std::ostream* a_stream)
{
    *a_stream << '"' << a_outcome.output << "\", " << a_outcome.code;
}

// Runs brevant with these arguments. a_environment contains assignments such as "TAV_DEBUG=1".
// a_streams redirects the output streams, so that only one of them is read.
Outcome RunBrevant(const std::string& a_arguments, const std::string& a_environment = "",
                   const std::string& a_streams = "2>/dev/null")
{
    FILE* const pipe =
        popen((a_environment + " '" BREVANT "' " + a_arguments + " " + a_streams).c_str(), "r");
    Outcome outcome = {};
    for (int letter = fgetc(pipe); letter != EOF; letter = fgetc(pipe)) {
        outcome.output += static_cast<char>(letter);
    }
    const int status = pclose(pipe);
    outcome.code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return outcome;
}

TEST(Brevant, ListsConnectedDevices)
{
    FakeUsbBus bus;
    EXPECT_EQ((Outcome{"@END@", 0}), RunBrevant(""));
    EXPECT_EQ((Outcome{"@END@", 1}), RunBrevant("1209,1"));

    FakeUsbScanner scanner(bus), other(bus, {.vendor = 0x0BAD, .product = 0x10}),
        nameless(bus, {.vendor = 0, .product = 5});
    for (FakeUsbScanner* const device : {&scanner, &other, &nameless}) {
        device->Plug();
    }
    const auto count = [](const Outcome& a_outcome) {
        return std::ranges::count(a_outcome.output, ',');
    };
    EXPECT_EQ(2, count(RunBrevant(""))) << "a device without a vendor is never listed";

    struct Case {
        const char* filter;
        Outcome outcome;
    };
    const Case cases[] = {
        {"1209,1", {"4617,1 @END@", 0}},
        {"0x1209,0x0001", {"4617,1 @END@", 0}},
        {"';1209,2;BAD,10'", {"2989,16 @END@", 0}},
        {"1209,2", {"@END@", 1}},
        {"'1209;BAD,10'", {"2989,16 @END@", 0}},
        {"1209,1 BAD,10", {"4617,1 @END@", 0}},
    };
    for (const Case& row : cases) {
        EXPECT_EQ(row.outcome, RunBrevant(row.filter)) << row.filter;
        EXPECT_EQ(row.outcome, RunBrevant(row.filter, "TAV_BREVANT_CLEANUP=1")) << row.filter;
    }
    EXPECT_EQ(2, count(RunBrevant("1209"))) << "no pair is no filter";
    EXPECT_EQ(0, RunBrevant("1209").code);
}

TEST(Brevant, PrintsErrors)
{
    FakeUsbBus bus;
    const auto errors = [](const std::string& a_arguments, const std::string& a_environment = "") {
        return RunBrevant(a_arguments, a_environment, "2>&1 >/dev/null").output;
    };
    EXPECT_EQ("brevant>>> discarding pair...<1209,1;>\r\n", errors("'1209,1;'"));
    EXPECT_EQ("", errors("", "TAV_DEBUG=0"));
    EXPECT_NE(std::string::npos, errors("", "TAV_DEBUG=").find("brevant>>> debugger is on...\r\n"));

    if (access("/usr/local/lib/libopenusb.so", F_OK) == 0) {
        GTEST_SKIP() << "the product is installed here, and with it the library";
    }
    const std::string noLibrary = "LD_PRELOAD=";
    EXPECT_EQ((Outcome{"@END@", 1}), RunBrevant("", noLibrary));
    EXPECT_NE(std::string::npos,
              errors("", noLibrary + " TAV_DEBUG=1").find("brevant>>> dlopen failed...\r\n"));
}

} // namespace
