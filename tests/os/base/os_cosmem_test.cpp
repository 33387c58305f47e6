#include "os/base/os_cosmem.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

class MemTest : public testing::Test {
protected:
    COsMem m_mem{OS_MEM_METHOD_MALLOC, 1};
};

TEST_F(MemTest, BlocksAreZeroFilledAndFreedOnce)
{
    for (int round = 0; round < 2; round++) {
        auto* block = static_cast<unsigned char*>(OsMemAlloc(5000));
        ASSERT_NE(nullptr, block);
        EXPECT_TRUE(std::all_of(block, block + 5000, [](unsigned char c) { return c == 0; }));
        std::fill(block, block + 5000, 0xAA);
        OsMemFree(block);
        OsMemFree(block); // unknown by now: nothing happens
    }
}

} // namespace
