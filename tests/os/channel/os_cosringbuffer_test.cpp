#include "os/channel/os_cosringbuffer.h"

#include <gtest/gtest.h>

#include "os/base/memory/os_cosmem.h"
#include "tests/support/installed_tree.h"

namespace {

class RingBuffer : public testing::Test {
protected:
    TemporaryRoot tree;
    const std::string path = tree.Path("ring");
    COsMem mem{OS_MEM_METHOD_MALLOC, 0};
    COsRingBuffer creator;
    COsRingBuffer connector;
    size_t count = 0;
};

TEST_F(RingBuffer, TransfersOnlyWhatFits)
{
    EXPECT_EQ(OS_STS_BADARGUMENT, creator.Write("x", 1, &count)) << "not open";
    ASSERT_EQ(OS_STS_SUCCESS, creator.Create(path.c_str(), 16));
    ASSERT_EQ(OS_STS_SUCCESS, connector.Connect(path.c_str()));
    char buffer[32];
    EXPECT_EQ(OS_STS_NOTAVAILABLE, connector.Read(buffer, sizeof buffer, &count));
    // Each round writes and reads data across the end of the ring, starting at another position.
    for (int i = 0; i < 100; ++i) {
        ASSERT_EQ(OS_STS_SUCCESS, creator.Write("0123456789abcdefgh", 18, &count));
        ASSERT_EQ(16U, count);
        ASSERT_EQ(OS_STS_NOTAVAILABLE, creator.Write("x", 1, &count));
        ASSERT_EQ(OS_STS_SUCCESS, connector.Read(buffer, 5, &count));
        ASSERT_EQ("01234", std::string(buffer, count));
        ASSERT_EQ(OS_STS_SUCCESS, connector.Read(buffer, sizeof buffer, &count));
        ASSERT_EQ("56789abcdef", std::string(buffer, count));
        ASSERT_EQ(OS_STS_SUCCESS, creator.Write("odd", 3, &count));
        ASSERT_EQ(OS_STS_SUCCESS, connector.Read(buffer, sizeof buffer, &count));
    }

    EXPECT_TRUE(connector.HasPeerConnected() && !connector.HasPeerEnded());
    creator.Close();
    EXPECT_TRUE(connector.HasPeerConnected() && connector.HasPeerEnded());
    EXPECT_NE(OS_STS_SUCCESS, COsRingBuffer().Connect(path.c_str())) << "its file has gone";
}

// Another process may write anything into the shared memory. This process must not access memory
// outside the block.
TEST_F(RingBuffer, RefusesInvalidSharedMemory)
{
    EXPECT_EQ(OS_STS_FILENOTFOUND, connector.Connect(path.c_str()));
    for (const uint32_t size : {0U, 63U, 128U, 1U << 31}) {
        std::string block(320 + 64, '\0');
        block.replace(0, sizeof size, reinterpret_cast<const char*>(&size), sizeof size);
        TemporaryRoot::Write(path, block);
        EXPECT_EQ(OS_STS_FAILED, connector.Connect(path.c_str())) << size;
    }
    TemporaryRoot::Write(path, "short");
    EXPECT_EQ(OS_STS_FAILED, connector.Connect(path.c_str()));

    std::string block(320 + 64, '\xff'); // impossible read and write positions
    block.replace(0, 4, std::string("\x40\0\0\0", 4));
    block.replace(64, 4, std::string(4, '\0'));
    TemporaryRoot::Write(path, block);
    ASSERT_EQ(OS_STS_SUCCESS, connector.Connect(path.c_str()));
    char buffer[100];
    EXPECT_EQ(OS_STS_FAILED, connector.Read(buffer, sizeof buffer, &count));
    EXPECT_EQ(OS_STS_FAILED, connector.Write(buffer, sizeof buffer, &count));
}

} // namespace
