// The device session, with a scanner in software and without the driver's entry.

#include <gtest/gtest.h>

#include "tests/dev/device_session.h"

TEST(DeviceSession, ScansBothSidesOfEachSheet)
{
    DeviceSession session;
    ASSERT_EQ(session.Open(), DEV_STS_SUCCESS);
    ASSERT_EQ(session.Begin(), DEV_STS_SUCCESS);
    std::vector<ScannedImage> images;
    EXPECT_EQ(session.Finish(&images), DEV_STS_ENDOFJOB);
    EXPECT_EQ(images.size(), 6u);
    session.device.ScanEnd();
}
