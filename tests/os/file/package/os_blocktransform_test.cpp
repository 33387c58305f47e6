#include "os/file/package/os_blocktransform.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <utility>

namespace {

const uint8_t* ToBytes(const std::string& a_text)
{
    return reinterpret_cast<const uint8_t*>(a_text.data());
}

// Computes the same result as BWTTransform, but by comparing complete rotations of the block. This
// is simple, but far too slow for blocks of 64 KiB.
std::string TransformByComparison(const std::string& a_block, uint32_t* a_row)
{
    std::vector<size_t> starts = {0};
    for (size_t start = a_block.size(); --start > 0;) {
        starts.push_back(start);
    }
    const std::string twice = a_block + a_block;
    std::stable_sort(starts.begin(), starts.end(), [&](size_t a_one, size_t a_other) {
        return twice.compare(a_one, a_block.size(), twice, a_other, a_block.size()) < 0;
    });
    std::string last;
    for (const size_t start : starts) {
        last += twice[start + a_block.size() - 1];
    }
    *a_row = static_cast<uint32_t>(std::find(starts.begin(), starts.end(), 0) - starts.begin());
    return last;
}

class TransformBlocks : public testing::Test {
protected:
    void CheckTransform(const std::string& a_block)
    {
        const uint32_t length = static_cast<uint32_t>(a_block.size());
        std::string out(length, '?');
        std::string back(length, '?');
        uint32_t row = 0;
        const std::string expected = TransformByComparison(a_block, &row);
        EXPECT_EQ(row, m_transform.BWTTransform(ToWritableBytes(out), ToBytes(a_block), length))
            << a_block;
        EXPECT_EQ(expected, out) << a_block;
        EXPECT_TRUE(m_transform.BWTUntransform(ToWritableBytes(back), ToBytes(out), length, row));
        EXPECT_EQ(a_block, back);
    }
    static uint8_t* ToWritableBytes(std::string& a_text)
    {
        return reinterpret_cast<uint8_t*>(a_text.data());
    }

    OsBlockTransform m_transform;
};

// The blocks consist of few letters and repeated parts. Their rotations are hard to sort, because
// they have long common beginnings or are equal.
TEST_F(TransformBlocks, ReturnsTheSameResultAsASimpleImplementation)
{
    std::mt19937 random(5);
    for (int round = 0; round < 3000 && !HasFailure(); ++round) {
        const size_t letters = 1 + random() % 4;
        std::string part(1 + random() % 40, ' ');
        std::generate(part.begin(), part.end(), [&] { return "a\xFFz\0"[random() % letters]; });
        std::string block = part;
        for (size_t repeats = random() % 4; repeats > 0; --repeats) {
            block += part;
        }
        if (block.size() > 1) {
            CheckTransform(block);
        }
    }
    std::string fibonacci = "ab";
    for (std::string before = "a"; fibonacci.size() < 3000;) {
        before = std::exchange(fibonacci, fibonacci + before);
    }
    CheckTransform(fibonacci);
}

} // namespace
