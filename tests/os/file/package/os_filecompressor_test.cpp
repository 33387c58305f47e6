/*
 * Compresses files of a temporary tree into streams and turns them back, checking the bytes, the
 * file positions, the progress and the behavior on failure. Compress puts the stream behind other
 * data and Decompress puts other data behind it, because a stream has to work in the middle of a
 * larger file. Both report to the same progress record, whose callback runs the function in
 * m_onProgress. A test replaces this function to change the input or to cancel while the
 * compressor is working.
 */
#include "os/file/package/os_filecompressor.h"

#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <string>

#include "tests/support/installed_tree.h"

namespace {

using namespace std::string_literals;
namespace fs = std::filesystem;

// The content of a file is split into pieces of this size, 33,554,432 bytes, and each is
// compressed separately.
constexpr size_t s_piece = 32 * 1024 * 1024;

class CompressFiles : public testing::Test {
protected:
    // The progress callback is static and finds its way back to the fixture through this pointer.
    CompressFiles() { m_record.argument = this; }

    // Compresses the file a_name and returns the compressed stream.
    std::string Compress(const std::string& a_name, EOSSTS a_expected = OS_STS_SUCCESS,
                         EOSFILECOMPRESSION a_method = OS_FILECOMPRESSION_AUTOMATIC)
    {
        COsFile input;
        COsFile output;
        uint64_t written = 0;
        uint64_t position = 0;
        EXPECT_EQ(OS_STS_SUCCESS, input.Open(m_tree.Path(a_name).c_str(), OS_FILEOPEN_EXISTING,
                                             OS_FILEACCESS_READ, OS_FILESHARE_READWRITE));
        EXPECT_EQ(OS_STS_SUCCESS, output.Open(m_packed.c_str(), OS_FILEOPEN_CREATE,
                                              OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE));
        // The compressor must start at the current position and count just its own bytes. An empty
        // file gives a stream of 32 bytes, so the position is then 37.
        EXPECT_EQ(OS_STS_SUCCESS, output.Write("front", 5, nullptr));
        EXPECT_EQ(a_expected, m_compressor.Compress(output, &written, input, a_method, m_progress));
        EXPECT_EQ(OS_STS_SUCCESS, output.GetFilePointer64(&position));
        EXPECT_EQ(OS_STS_SUCCESS, output.Close());
        const std::string packed = TemporaryRoot::Read(m_packed);
        // After a failure the output may be incomplete, so its size is not compared.
        if (a_expected == OS_STS_SUCCESS) {
            EXPECT_EQ(5 + written, position);
            EXPECT_EQ(packed.size(), position);
        }
        return packed.substr(5);
    }

    // Decompresses a_stream to the file m_back.
    EOSSTS Decompress(const std::string& a_stream)
    {
        // The extra bytes show that decompression stops exactly at the end of the stream and
        // leaves the file pointer there, ready for whatever follows.
        TemporaryRoot::Write(m_packed, a_stream + "behind");
        COsFile input;
        uint64_t written = 0;
        uint64_t position = 0;
        EXPECT_EQ(OS_STS_SUCCESS, input.Open(m_packed.c_str(), OS_FILEOPEN_EXISTING,
                                             OS_FILEACCESS_READ, OS_FILESHARE_READWRITE));
        const EOSSTS status = m_compressor.Decompress(m_back.c_str(), &written, input, m_progress);
        if (status == OS_STS_SUCCESS) {
            EXPECT_EQ(OS_STS_SUCCESS, input.GetFilePointer64(&position));
            EXPECT_EQ(a_stream.size(), position);
            EXPECT_EQ(fs::file_size(m_back), written);
        }
        return status;
    }

    static EOSSTS OnProgress(OsFilePackageProgress* a_record)
    {
        return static_cast<CompressFiles*>(a_record->argument)->m_onProgress();
    }

    TemporaryRoot m_tree;
    const std::string m_packed = m_tree.Path("packed");
    const std::string m_back = m_tree.Path("back");
    OsFileCompressor m_compressor;
    OsFilePackageProgress m_record;
    std::function<EOSSTS()> m_onProgress = [] { return OS_STS_SUCCESS; };
    OsFileProgress m_progress{OnProgress, &m_record};
};

TEST_F(CompressFiles, StoresSmallFilesUncompressed)
{
    // The suffix s keeps the zero bytes. Without it, the text would end at the first one.
    const std::string header = "TAVSPL01\x1C\0\0\0\x04\0\0\0"s;
    const std::string empty = header + std::string(12 + 4, '\0');
    const std::string single = header + "\x01"s + std::string(11, '\0') + "\x01\0\0\0x"s;
    TemporaryRoot::Write(m_tree.Path("empty"), "");
    TemporaryRoot::Write(m_tree.Path("single"), "x");
    EXPECT_EQ(empty, Compress("empty"));
    EXPECT_EQ(single, Compress("single"));
    EXPECT_EQ(OS_STS_SUCCESS, Decompress(empty));
    EXPECT_EQ("", TemporaryRoot::Read(m_back));
    EXPECT_EQ(OS_STS_SUCCESS, Decompress(single));
    EXPECT_EQ("x", TemporaryRoot::Read(m_back));
}

TEST_F(CompressFiles, LargeFilesAreCompressedInPieces)
{
    // One byte more than a piece: b is the last byte of the first piece, and c is alone in the
    // second.
    const std::string content = std::string(s_piece - 1, 'a') + "bc";
    TemporaryRoot::Write(m_tree.Path("large"), content);
    m_progress.SetFileSize(content.size() + 7); // the file was longer when it was listed
    const std::string stream = Compress("large");
    EXPECT_EQ(1u, m_record.filesDone);
    // The progress reaches the announced size although 7 bytes were missing, so that a total
    // calculated beforehand is still met.
    EXPECT_EQ(content.size() + 7, m_record.bytesDone);
    // The literal is split because \x01c would be read as a single hexadecimal number.
    const std::string lastPiece = "\x01\0\0\0\x02\0\0\0\x01"
                                  "c"s; // one block with one byte
    EXPECT_EQ(lastPiece, stream.substr(stream.size() - lastPiece.size()));
    EXPECT_EQ(OS_STS_SUCCESS, Decompress(stream));
    EXPECT_TRUE(content == TemporaryRoot::Read(m_back));
    EXPECT_EQ(2u, m_record.filesDone);
    // Decompression adds the real size to the same record: the size plus 7 from before, plus the
    // size once more.
    EXPECT_EQ(2 * content.size() + 7, m_record.bytesDone);
}

TEST_F(CompressFiles, TheMethodDependsOnNameAndContent)
{
    const std::string text(40, 't');
    // Begins like a UTF-8 text, but has a zero byte after 13 bytes.
    const std::string binary = "\xEF\xBB\xBF" + std::string(10, 't') + '\0' + text;
    // Only the last ending counts, in any case. The content matters for .log files whose name
    // begins with trace_ or dsp, or that lie in a folder such as Dsp. The six bytes of dsp1.log
    // are too few for the zero byte to matter.
    const struct {
        const char* name;
        std::string content;
        char method;
    } cases[] = {
        {"Setup.INI", text, 2},   {"data.bin", text, 3},      {"noending", text, 3},
        {"a.log.bak", text, 3},   {"a.log", binary, 2},       {"trace_a.log", binary, 3},
        {"Trace_b.Log", text, 2}, {"trace_a.txt", binary, 2}, {"dsp1.log", "short\0"s, 2},
        {"dsp2.log", binary, 3},  {"Dsp/a.log", binary, 3},
    };
    // Position of the byte that holds the method, 56 bytes into the stream.
    constexpr size_t firstBlock = 28 + 4 + 24;
    for (const auto& [name, content, method] : cases) {
        TemporaryRoot::Write(m_tree.Path(name), content);
        EXPECT_EQ(method, Compress(name)[firstBlock]) << name;
    }
    TemporaryRoot::Write(m_tree.Path("large.txt"), "");
    // One byte more than four pieces. The size decides here, because a small .txt file gets method
    // 2 even with zero bytes in it.
    fs::resize_file(m_tree.Path("large.txt"), 4 * s_piece + 1);
    EXPECT_EQ(3, Compress("large.txt")[firstBlock]);
    Compress("noending", OS_STS_FAILED, OS_FILECOMPRESSION_STORED);
}

// Another program may change a log while the log is being compressed.
TEST_F(CompressFiles, FilesCanChangeWhileTheyAreCompressed)
{
    const std::string content(s_piece + 100, 'a');
    const std::string name = m_tree.Path("log");
    // The file grows, loses part of its second piece, or shrinks to 10 bytes within the first.
    for (const size_t size : {s_piece + 200, s_piece + 50, size_t{10}}) {
        TemporaryRoot::Write(name, content);
        m_onProgress = [&] {
            fs::resize_file(name, size);
            return OS_STS_SUCCESS;
        };
        const std::string stream = Compress("log");
        // The function above refers to the size of this round, so it must not outlive the round.
        m_onProgress = [] { return OS_STS_SUCCESS; };
        EXPECT_EQ(OS_STS_SUCCESS, Decompress(stream)) << size;
        // The decompressed file contains at least one complete block of 65,536 bytes.
        const size_t expected = std::clamp(size, size_t{65536}, content.size());
        // Growth is ignored: for s_piece + 200 the expected size is the old s_piece + 100. For 10
        // it is 65,536, and s_piece + 50 stays as it is.
        EXPECT_TRUE(content.substr(0, expected) == TemporaryRoot::Read(m_back)) << size;
    }
}

TEST_F(CompressFiles, DeletesIncompleteFilesAfterAFailure)
{
    TemporaryRoot::Write(m_tree.Path("text.txt"), "a text that is long enough");
    const std::string stream = Compress("text.txt");
    std::string hugePiece = stream;
    // Overwrites the size of the first piece with the largest 32-bit value, which must be refused.
    hugePiece.replace(28, 4, "\xFF\xFF\xFF\xFF");
    // The other two streams have a wrong first byte or end within the first 28 bytes.
    for (const std::string& damaged : {"X" + stream.substr(1), stream.substr(0, 20), hugePiece}) {
        EXPECT_EQ(OS_STS_FAILED, Decompress(damaged));
        EXPECT_FALSE(fs::exists(m_back));
    }
    // The status of the callback is passed on unchanged, and the file begun so far is deleted.
    m_onProgress = [] { return OS_STS_CANCELLED; };
    EXPECT_EQ(OS_STS_CANCELLED, Decompress(stream));
    EXPECT_FALSE(fs::exists(m_back));
    Compress("text.txt", OS_STS_CANCELLED);
}

} // namespace
