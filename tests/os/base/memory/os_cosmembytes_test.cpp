#include "os/base/memory/os_cosmem.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

const unsigned char* ToBytes(const char* a_text)
{
    return reinterpret_cast<const unsigned char*>(a_text);
}

std::string ToString(const unsigned char* a_data, int a_length)
{
    return {reinterpret_cast<const char*>(a_data), static_cast<size_t>(a_length)};
}

TEST(Base64, ReadsAndWritesTheStandardVectors)
{
    const struct {
        const char* plain;
        const char* encoded;
    } cases[] = {{"", ""},
                 {"f", "Zg=="},
                 {"fo", "Zm8="},
                 {"foo", "Zm9v"},
                 {"foob", "Zm9vYg=="},
                 {"fooba", "Zm9vYmE="},
                 {"foobar", "Zm9vYmFy"}};
    for (const auto& row : cases) {
        const int plainLength = static_cast<int>(std::strlen(row.plain));
        const int length = static_cast<int>(std::strlen(row.encoded));
        for (const bool urlSafe : {false, true}) {
            Bytes out(length + 1, 'x');
            int count = -1;
            ASSERT_EQ(0, COsMem::ConvertToBase64(out.data(), length + 1, &count, ToBytes(row.plain),
                                                 plainLength, urlSafe));
            EXPECT_EQ(row.encoded, ToString(out.data(), count));
            EXPECT_EQ(0, out[length]);
            if (length != 0) {
                EXPECT_EQ(1, COsMem::ConvertToBase64(out.data(), length, &count, ToBytes(row.plain),
                                                     plainLength, urlSafe));
            }
        }
        Bytes back(plainLength + 1);
        int count = -1;
        ASSERT_EQ(0, COsMem::ConvertFromBase64(back.data(), plainLength + 1, &count,
                                               ToBytes(row.encoded), length));
        EXPECT_EQ(row.plain, ToString(back.data(), count));
        if (plainLength > 1) {
            EXPECT_EQ(1, COsMem::ConvertFromBase64(back.data(), plainLength - 1, &count,
                                                   ToBytes(row.encoded), length));
        }
    }
}

TEST(Base64, AcceptsBothAlphabetsAndRefusesOtherCharacters)
{
    unsigned char out[8];
    int count = 0;
    const unsigned char special[] = {0xFB, 0xFF, 0xFE};
    ASSERT_EQ(0, COsMem::ConvertToBase64(out, 8, &count, special, 3, true));
    EXPECT_EQ("-__-", ToString(out, count));
    for (const char* text : {"+//+", "-__-", "+_/-"}) {
        ASSERT_EQ(0, COsMem::ConvertFromBase64(out, 8, &count, ToBytes(text), 4));
        EXPECT_EQ(ToString(special, 3), ToString(out, count));
    }
    EXPECT_EQ(1, COsMem::ConvertFromBase64(out, 8, &count, ToBytes("Zm9v\nZg="), 8));
    EXPECT_EQ(1, COsMem::ConvertFromBase64(out, 8, &count, ToBytes("Zm9"), 3));
}

TEST(Uri, EscapesAllButLettersAndDigits)
{
    unsigned char out[32];
    int count = 0;
    ASSERT_EQ(0, COsMem::ConvertToUri(out, 22, &count, ToBytes("aZ9-._~"), 7));
    EXPECT_EQ("aZ9%2D%2E%5F%7E", ToString(out, count));
    EXPECT_EQ(2, COsMem::ConvertToUri(out, 21, &count, ToBytes("aZ9-._~"), 7));

    const struct {
        const char* text;
        const char* plain;
    } cases[] = {{"a%2d%C3%BC+", "a-\xC3\xBC+"},
                 {"100%", "100%"},
                 {"%4", "%4"},
                 {"%4x1", "%4x1"},
                 {"%41", "A"},
                 {"%%41", "%A"}};
    for (const auto& row : cases) {
        const int length = static_cast<int>(std::strlen(row.text));
        ASSERT_EQ(0, COsMem::ConvertFromUri(out, 32, &count, ToBytes(row.text), length));
        EXPECT_EQ(row.plain, ToString(out, count)) << row.text;
    }
    EXPECT_EQ(2, COsMem::ConvertFromUri(out, 2, &count, ToBytes("abc"), 3));
}

TEST(Bits, AreCopiedWithoutChangingOthers)
{
    // Compares the result bit by bit with the source, for all start positions and many lengths.
    const Bytes source = {0x5A, 0xC3, 0x0F, 0x99, 0x71};
    const auto bit = [](const Bytes& a_bytes, size_t a_at) {
        return a_bytes[a_at / 8] >> (7 - a_at % 8) & 1;
    };
    for (size_t to = 0; to < 16; ++to) {
        for (size_t from = 0; from < 16; ++from) {
            for (size_t count = 1; count <= 24; ++count) {
                Bytes target(5, 0xA5);
                const Bytes before = target;
                ASSERT_EQ(0, COsMem::CpyBits(target.data(), 5, to, source.data(), 5, from, count));
                for (size_t i = 0; i < 40; ++i) {
                    const bool inside = i >= to && i < to + count;
                    ASSERT_EQ(inside ? bit(source, i - to + from) : bit(before, i), bit(target, i))
                        << to << " " << from << " " << count << " " << i;
                }
            }
        }
    }
    Bytes target(2);
    EXPECT_EQ(1, COsMem::CpyBits(target.data(), 2, 14, source.data(), 5, 0, 3));
    EXPECT_EQ(1, COsMem::CpyBits(target.data(), 2, 0, source.data(), 1, UINT64_MAX, 2));
    EXPECT_EQ(1, COsMem::CpyBits(target.data(), 2, 0, source.data(), 5, 0, 0));
    EXPECT_EQ(0, COsMem::SetBits(target.data(), 2, 5, 6, true));
    EXPECT_EQ((Bytes{0x07, 0xE0}), target);
    EXPECT_EQ(0, COsMem::SetBits(target.data(), 2, 6, 10, false));
    EXPECT_EQ((Bytes{0x04, 0x00}), target);
}

TEST(Checksum, FollowsTheStandard)
{
    // The example of RFC 1071.
    const unsigned char words[] = {0x00, 0x01, 0xF2, 0x03, 0xF4, 0xF5, 0xF6, 0xF7};
    const uint16_t sum = COsMem::ChecksumInternet(words, 8);
    EXPECT_EQ(0x22, sum & 0xFF);
    EXPECT_EQ(0x0D, sum >> 8);
    const unsigned char odd[] = {1, 0, 5};
    EXPECT_EQ(static_cast<uint16_t>(~6), COsMem::ChecksumInternet(odd, 3));
    EXPECT_EQ(0, COsMem::ChecksumInternet(nullptr, 3));
    EXPECT_EQ(0, COsMem::ChecksumInternet(odd, 0));
    // The sum of so many words doesn't fit into 32 bits.
    EXPECT_EQ(0, COsMem::ChecksumInternet(Bytes(1 << 20, 0xFF).data(), 1 << 20));

    int running = 0x1FFF0;
    EXPECT_EQ(0x11u, COsMem::Checksum32(ToBytes("\x1f"), 1, &running));
    EXPECT_EQ(0x2000F, running);
}

TEST(Bytes, AreFoundAndSwapped)
{
    const unsigned char* text = ToBytes("aabab");
    EXPECT_EQ(1, COsMem::Find(text, 0, 5, ToBytes("ab"), 2));
    EXPECT_EQ(3, COsMem::Find(text, 2, 5, ToBytes("ab"), 2));
    EXPECT_EQ(-1, COsMem::Find(text, 2, 4, ToBytes("ab"), 2));
    EXPECT_EQ(-1, COsMem::Find(text, 3, 3, ToBytes("ab"), 2));
    EXPECT_EQ(-1, COsMem::Find(text, 0, 5, ToBytes("ab"), 0));

    unsigned char odd[] = {1, 2, 3, 4, 5};
    COsMem::Swab(odd, odd, 5);
    EXPECT_EQ((Bytes{2, 1, 4, 3, 5}), Bytes(odd, odd + 5));
}

TEST(Scramble, CanBeConvertedBack)
{
    const std::string plain = "user:P\xC3\xA4ss w~rd!\t" + std::string(200, 'a');
    std::string text = plain;
    COsMem::HashString(text.data());
    EXPECT_EQ(plain.size(), std::strlen(text.c_str()));
    EXPECT_EQ(std::string::npos, text.find("user"));
    COsMem::UnhashString(text.data());
    EXPECT_EQ(plain, text);
}

} // namespace
