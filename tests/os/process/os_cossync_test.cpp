#include "os/process/os_cossync.h"

#include <gtest/gtest.h>

namespace {

TEST(SyncEvent, ReleasesOneWaitForEachSet)
{
    COsSync event;
    EXPECT_EQ(OS_STS_FAILED, event.EventSet());
    ASSERT_EQ(OS_STS_SUCCESS, event.EventCreate(nullptr));
    EXPECT_EQ(OS_STS_TIMEOUT, event.EventWait(0));
    EXPECT_EQ(OS_STS_SUCCESS, event.EventSet());
    EXPECT_EQ(OS_STS_SUCCESS, event.EventWait(COsSync::ms_forever));
    EXPECT_EQ(OS_STS_TIMEOUT, event.EventWait(10));
    event.EventSet();
    event.EventReset();
    EXPECT_EQ(OS_STS_TIMEOUT, event.EventWait(0));
}

} // namespace
