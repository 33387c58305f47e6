#include "os/file/package/os_chunkcoder.h"

#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <string>

namespace {

using namespace std::string_literals;

class CodeChunks : public testing::Test {
protected:
    std::string Compress(const std::string& a_text, EOSFILECOMPRESSION a_method,
                         EOSSTS a_expected = OS_STS_SUCCESS)
    {
        std::string out(OsChunkCoder::GetMaxStreamSize(a_text.size()), '?');
        size_t length = 0;
        size_t done = 0;
        const auto source = [&](uint8_t* a_to, size_t a_maxSize, size_t* a_count) {
            *a_count = a_text.copy(reinterpret_cast<char*>(a_to), a_maxSize, done);
            done += *a_count;
            return OS_STS_SUCCESS;
        };
        EXPECT_EQ(a_expected,
                  m_coder->CompressChunk(ToBytes(out), &length, source, a_method, m_progress));
        out.resize(length);
        return out;
    }
    EOSSTS Decompress(const std::string& a_stream, std::string* a_text)
    {
        a_text->clear();
        const auto target = [&](const uint8_t* a_from, size_t a_count) {
            a_text->append(reinterpret_cast<const char*>(a_from), a_count);
            return OS_STS_SUCCESS;
        };
        return m_coder->Decompress(target, ToBytes(a_stream), a_stream.size());
    }
    static uint8_t* ToBytes(const std::string& a_text)
    {
        return reinterpret_cast<uint8_t*>(const_cast<char*>(a_text.data()));
    }
    static std::string EncodeNumber(size_t a_value)
    {
        return {static_cast<char>(a_value), static_cast<char>(a_value >> 8),
                static_cast<char>(a_value >> 16), static_cast<char>(a_value >> 24)};
    }
    static std::string Header(size_t a_length)
    {
        return "TAVCMP01" + EncodeNumber(24) + EncodeNumber(16) + EncodeNumber(a_length) +
               EncodeNumber(0);
    }
    static std::string CreateBlock(int a_method, int a_row, size_t a_length,
                                   const std::string& a_packed)
    {
        return EncodeNumber(a_method) + EncodeNumber(a_row) + EncodeNumber(a_length) +
               EncodeNumber(a_packed.size()) + a_packed;
    }

    std::unique_ptr<OsChunkCoder> m_coder = std::make_unique<OsChunkCoder>();
    OsFilePackageProgress m_record;
    OsFileProgress m_progress{nullptr, &m_record};
};

TEST_F(CodeChunks, WritesTheDefinedFormat)
{
    const struct {
        int method;
        std::string text;
        int row;
        std::string packed;
    } cases[] = {
        {2, "banana", 3, "\x06\x6E\x00\x63\x63\x00\x00"s},
        {2, "abab", 0, "\x04\x62\x00\x62\x00"s},
        {2, "x", 1, "\x01x"},
        {3, "abc", 0,
         "\x03"
         "abc"},
        {3, "aaab", 0,
         "\x82"
         "a\x02"
         "ab"},
        {3, "xxx", 0, "\x82x\x01x"},
        {3, std::string(130, 'z'), 0, "\xFFz\x82z\x01z"},
        {3, std::string(300, 'a'), 0,
         "\xFF"
         "a\xFF"
         "a\xAD"
         "a\x01"
         "a"},
    };
    for (const auto& [method, text, row, packed] : cases) {
        const std::string stream =
            Header(text.size()) + CreateBlock(method, row, text.size(), packed);
        EXPECT_EQ(stream, Compress(text, static_cast<EOSFILECOMPRESSION>(method))) << text;
        std::string back;
        EXPECT_EQ(OS_STS_SUCCESS, Decompress(stream, &back));
        EXPECT_EQ(text, back);
    }
}

// Groups of three equal bytes are the worst case for the compression. A text of 65,537 bytes ends
// with a block of one byte.
TEST_F(CodeChunks, DecompressionRestoresTheData)
{
    std::mt19937 random(7);
    std::string texts[4];
    while (texts[0].size() < 200'000) {
        texts[0] += "image " + std::to_string(random() % 1000) + " of the batch\r\n";
        texts[1] += std::string(3, static_cast<char>(random()));
        texts[2] += static_cast<char>(random());
    }
    texts[3] = texts[0].substr(0, 65'537);
    for (const std::string& text : texts) {
        for (const auto method : {OS_FILECOMPRESSION_TEXT, OS_FILECOMPRESSION_RUNS}) {
            std::string back;
            EXPECT_EQ(OS_STS_SUCCESS, Decompress(Compress(text, method), &back));
            EXPECT_TRUE(text == back);
        }
    }
}

TEST_F(CodeChunks, ReadsStoredBlocksAndEmptyStreams)
{
    std::string text;
    EXPECT_EQ(
        OS_STS_SUCCESS,
        Decompress(Header(4) + CreateBlock(0, 0, 99, "ab") + CreateBlock(0, 0, 0, "cd"), &text));
    EXPECT_EQ("abcd", text);
    const std::string large(100'000, 'x');
    EXPECT_EQ(OS_STS_SUCCESS,
              Decompress(Header(large.size()) + CreateBlock(0, 0, 0, large), &text));
    EXPECT_TRUE(large == text);
    EXPECT_EQ(OS_STS_SUCCESS, Decompress(Header(0) + "whatever", &text));
    EXPECT_EQ("", text);
}

TEST_F(CodeChunks, RefusesDamagedStreams)
{
    const std::string header = Header(4);
    const std::string cases[] = {
        "",
        "TAVCMP01",
        "TAVCMP02" + header.substr(8) + CreateBlock(0, 0, 0, "abcd"),
        "TAVCMP01" + EncodeNumber(24) + EncodeNumber(0) + EncodeNumber(4) + EncodeNumber(0) +
            CreateBlock(0, 0, 0, "abcd"),
        header + CreateBlock(0, 0, 0, "abcd").substr(0, 19),
        header + CreateBlock(1, 0, 4,
                             "\x04"
                             "abcd"), // unknown method
        header + CreateBlock(3, 0, 4,
                             "\x03"
                             "abc"), // too little data
        header + CreateBlock(3, 0, 4,
                             "\x84"
                             "a\x01"
                             "b"), // too much data
        header + CreateBlock(3, 0, 4,
                             "\x04"
                             "abc"),
        header + CreateBlock(2, 4, 4,
                             "\x04"
                             "abcd"), // invalid row number
        header + CreateBlock(3, 0, 0xFFFFFFFF,
                             "\x04"
                             "abcd"),
    };
    for (const std::string& stream : cases) {
        std::string text;
        EXPECT_EQ(OS_STS_FAILED, Decompress(stream, &text)) << stream;
    }
    Compress("", OS_FILECOMPRESSION_TEXT, OS_STS_NOTHING);
    Compress("text", OS_FILECOMPRESSION_AUTOMATIC, OS_STS_FAILED);
}

// Decompressing a changed stream may fail, but must not access memory outside the buffers. The
// sanitizers check this.
TEST_F(CodeChunks, SurvivesRandomlyChangedStreams)
{
    std::string text;
    while (text.size() < 3000) {
        text += "line " + std::to_string(text.size() * text.size()) + "\n";
    }
    std::mt19937 random(11);
    int refused = 0;
    for (const auto method : {OS_FILECOMPRESSION_TEXT, OS_FILECOMPRESSION_RUNS}) {
        const std::string stream = Compress(text, method);
        for (int round = 0; round < 5000; ++round) {
            std::string changed = stream;
            for (size_t changes = 1 + random() % 3; changes > 0; --changes) {
                const size_t place = random() % (random() % 2 == 0 ? 40 : changed.size());
                changed[place] = static_cast<char>(random());
            }
            std::string back;
            refused += Decompress(changed, &back) != OS_STS_SUCCESS;
        }
    }
    EXPECT_LT(1000, refused);
}

TEST_F(CodeChunks, CanBeCancelledAfterABlock)
{
    m_progress = {[](OsFilePackageProgress* a_record) {
                      return a_record->bytesDone > 65'536 ? OS_STS_CANCELLED : OS_STS_SUCCESS;
                  },
                  &m_record};
    m_progress.SetFileSize(100'000);
    const std::string text(200'000, 'a');
    const std::string stream = Compress(text, OS_FILECOMPRESSION_RUNS, OS_STS_CANCELLED);
    // The reported progress never exceeds the expected number of bytes.
    EXPECT_EQ(100'000u, m_record.bytesDone);
    std::string back;
    EXPECT_EQ(OS_STS_SUCCESS, Decompress(stream, &back));
    EXPECT_EQ(text.substr(0, 65'536), back);
}

} // namespace
