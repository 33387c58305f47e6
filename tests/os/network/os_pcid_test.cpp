#include "os/network/os_pcid.h"

#include <gtest/gtest.h>

#include "os/usb/os_cosusb.h"
#include "tests/support/running_services.h"

namespace {

// All processes on this computer must use the same id. An invalid file is replaced.
TEST(PcId, StaysTheSame)
{
    const RunningServices services;
    const std::string file = COsUsb::GetPcidFilePath();
    const std::string id = OsComputerId();
    EXPECT_EQ(36U, id.size());
    EXPECT_EQ(id, TemporaryRoot::Read(file));
    EXPECT_EQ(id, OsComputerId());

    const std::string theirs = "01234567-89ab-4def-8123-456789abcdef";
    TemporaryRoot::Write(file, theirs);
    EXPECT_EQ(theirs, OsComputerId());

    TemporaryRoot::Write(file,
                         "no identifier, and longer than one would ever be: 0123456789012345");
    EXPECT_EQ(36U, OsComputerId().size());
    EXPECT_EQ(OsComputerId(), TemporaryRoot::Read(file));

    EXPECT_EQ(OsComputerId("/no/such/folder"), OsComputerId("/no/such/folder"))
        << "it can't be kept";
}

} // namespace
