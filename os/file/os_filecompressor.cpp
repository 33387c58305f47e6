// Behind the header come the pieces, each a length as a u32 and a compressed stream. A file of one
// byte or none is too small for a stream: its piece size is 0, and its only piece is what it holds.

#define OS_SOURCE "os_cosfile"
#include "os/file/os_filecompressor.h"

#include <algorithm>
#include <cstring>

#include "os/base/os_bytes.h"
#include "os/base/os_strlower.h"

namespace {

constexpr std::string_view s_magic = "TAVSPL01";
constexpr uint32_t s_headerSize = 28; // the magic, u32 this size, u32 that of the lengths, u64 the
                                      // file's size, u32 the piece size
constexpr uint32_t s_lengthSize = 4;
constexpr uint32_t s_pieceSize = 32 * 1024 * 1024;

// Some logs hold binary traces, which only their beginning shows.
bool BeginsWithText(COsFile& a_file)
{
    constexpr size_t mark = 3; // may be anything
    char start[32];
    size_t count = 0;
    a_file.Read(start, sizeof(start), &count);
    return count < sizeof(start) || std::all_of(start + mark, std::end(start), [](char c) {
               return c == '\t' || (c >= ' ' && c <= '~');
           });
}

EOSFILECOMPRESSION ChooseMethod(COsFile& a_file, uint64_t a_size)
{
    constexpr std::string_view texts[] = {".hst", ".idp",     ".inf", ".ini", ".list",
                                          ".log", ".profile", ".txt", ".xml"};
    constexpr uint64_t mostText = 128 * 1024 * 1024;
    const std::string path = OsStrLower(a_file.GetName());
    const size_t dot = path.rfind('.');
    const std::string_view ending =
        dot == std::string::npos ? "" : std::string_view(path).substr(dot);
    if (std::find(std::begin(texts), std::end(texts), ending) == std::end(texts)) {
        return OS_FILECOMPRESSION_RUNS;
    }
    const bool mayBeTrace = ending == ".log" && (path.find("trace_") != std::string::npos ||
                                                 path.find("dsp") != std::string::npos);
    const bool isText = mayBeTrace ? BeginsWithText(a_file) : a_size <= mostText;
    return isText ? OS_FILECOMPRESSION_TEXT : OS_FILECOMPRESSION_RUNS;
}

} // namespace

struct OsFileCompressor::Header {
    uint64_t size = 0; // of the file
    uint32_t pieceSize = 0;
    uint32_t lengthSize = s_lengthSize;

    EOSSTS Write(COsFile& a_output) const;
    EOSSTS Read(COsFile& a_input);
};

struct OsFileCompressor::Job {
    COsFile& output;
    COsFile& input;
    OsFileProgress& progress;
    EOSFILECOMPRESSION method = OS_FILECOMPRESSION_AUTOMATIC;
    Header header = {};
    uint64_t written = 0;
};

EOSSTS OsFileCompressor::Header::Write(COsFile& a_output) const
{
    uint8_t bytes[s_headerSize];
    std::copy(s_magic.begin(), s_magic.end(), bytes);
    OsWriteNumber<uint32_t>(bytes + 8, s_headerSize);
    OsWriteNumber<uint32_t>(bytes + 12, lengthSize);
    OsWriteNumber<uint64_t>(bytes + 16, size);
    OsWriteNumber<uint32_t>(bytes + 24, pieceSize);
    return a_output.Write(bytes, sizeof(bytes), nullptr);
}

// Headers may have grown fields behind those that we know.
EOSSTS OsFileCompressor::Header::Read(COsFile& a_input)
{
    uint8_t bytes[s_headerSize] = {};
    const EOSSTS status = a_input.Read(bytes, sizeof(bytes), nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Read failed...");
        return status;
    }
    const uint32_t headerSize = OsReadNumber<uint32_t>(bytes + 8);
    lengthSize = std::min(OsReadNumber<uint32_t>(bytes + 12), s_lengthSize);
    size = OsReadNumber<uint64_t>(bytes + 16);
    pieceSize = OsReadNumber<uint32_t>(bytes + 24);
    if (!std::equal(s_magic.begin(), s_magic.end(), bytes) || headerSize < s_headerSize ||
        pieceSize > s_pieceSize || (pieceSize > 0) != (size > 1)) {
        OS_LOG_ERROR("Not a split file...");
        return OS_STS_FAILED;
    }
    return a_input.SetFilePointer64(OS_FILEPOINTER_CURRENT, headerSize - s_headerSize);
}

// Makes the buffers large enough for the pieces of a file of that size.
bool OsFileCompressor::Reserve(uint64_t a_size)
{
    constexpr uint64_t least = 256 * 1024; // so that they seldom grow
    const size_t room = static_cast<size_t>(std::clamp<uint64_t>(a_size, least, s_pieceSize));
    if (m_plain.Count() >= room ||
        (m_plain.Alloc(room, OS_SOURCE, __LINE__) &&
         m_packed.Alloc(s_lengthSize + OsChunkCoder::GetRoom(room), OS_SOURCE, __LINE__))) {
        return true;
    }
    OS_LOG_ERROR("OsMemAlloc failed...");
    m_plain.Free();
    return false;
}

// Writes what m_plain holds.
EOSSTS OsFileCompressor::WritePiece(Job* a_job, size_t a_length)
{
    uint8_t* const stream = m_packed.Get() + s_lengthSize;
    size_t length = a_length;
    EOSSTS status = OS_STS_SUCCESS;
    if (a_job->header.pieceSize == 0) {
        std::copy_n(m_plain.Get(), a_length, stream);
    } else {
        status = m_coder.CompressChunk(stream, &length, m_plain.Get(), a_length, a_job->method,
                                       a_job->progress);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Compress failed...<%s>", a_job->input.GetName().c_str());
        return status;
    }
    OsWriteNumber<uint32_t>(m_packed.Get(), static_cast<uint32_t>(length));
    status = a_job->output.Write(m_packed.Get(), s_lengthSize + length, nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", a_job->input.GetName().c_str());
        return status;
    }
    a_job->header.size += a_length;
    a_job->written += s_lengthSize + length;
    return OS_STS_SUCCESS;
}

// Ends early when the file does: somebody has cut it meanwhile.
EOSSTS OsFileCompressor::CompressPieces(Job* a_job, uint64_t a_size)
{
    const uint64_t& done = a_job->header.size;
    size_t wanted = 0;
    size_t length = 0;
    do {
        const bool isFirst = done == 0;
        wanted = static_cast<size_t>(std::min<uint64_t>(a_size - done, s_pieceSize));
        EOSSTS status = a_job->input.Read(m_plain.Get(), wanted, &length);
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Read failed...<%s>", a_job->input.GetName().c_str());
            return status;
        }
        if (isFirst && length > 1) {
            a_job->header.pieceSize = s_pieceSize;
        }
        if (isFirst || length > 0) {
            status = WritePiece(a_job, length);
        }
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    } while (length == wanted && done < a_size);
    return OS_STS_SUCCESS;
}

EOSSTS OsFileCompressor::Compress(COsFile& a_output, uint64_t* a_written, COsFile& a_input,
                                  EOSFILECOMPRESSION a_method, OsFileProgress& a_progress)
{
    *a_written = 0;
    uint64_t size = 0;
    uint64_t start = 0;
    EOSSTS status = a_input.Size64(&size);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Size64 failed...<%s>", a_input.GetName().c_str());
        return status;
    }
    if (!Reserve(size)) {
        return OS_STS_FAILED;
    }
    if (a_method == OS_FILECOMPRESSION_AUTOMATIC) {
        a_method = ChooseMethod(a_input, size);
    }
    Job job = {a_output, a_input, a_progress, a_method};
    // The header comes last: only then is it known how much there was.
    if (a_input.SetFilePointer64(OS_FILEPOINTER_START, 0) != OS_STS_SUCCESS ||
        a_output.GetFilePointer64(&start) != OS_STS_SUCCESS ||
        a_output.SetFilePointer64(OS_FILEPOINTER_CURRENT, s_headerSize) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("SetFilePointer64 failed...<%s>", a_input.GetName().c_str());
        return OS_STS_FAILED;
    }
    status = CompressPieces(&job, size);
    *a_written = s_headerSize + job.written;
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    if (a_output.SetFilePointer64(OS_FILEPOINTER_START, start) != OS_STS_SUCCESS ||
        job.header.Write(a_output) != OS_STS_SUCCESS ||
        a_output.SetFilePointer64(OS_FILEPOINTER_START, start + *a_written) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", a_input.GetName().c_str());
        return OS_STS_FAILED;
    }
    return a_progress.EndFile();
}

// Reads the next piece into m_plain.
EOSSTS OsFileCompressor::ReadPiece(Job* a_job, size_t* a_length)
{
    const Header& header = a_job->header;
    uint8_t lengthBytes[s_lengthSize] = {};
    size_t count = 0;
    a_job->input.Read(lengthBytes, header.lengthSize, &count);
    const size_t length = OsReadNumber<uint32_t>(lengthBytes);
    if (count != header.lengthSize || length > m_packed.Count() ||
        a_job->input.Read(m_packed.Get(), length, &count) != OS_STS_SUCCESS || count != length) {
        OS_LOG_ERROR("Error reading chunk...");
        return OS_STS_FAILED;
    }
    const size_t room =
        static_cast<size_t>(std::min<uint64_t>(header.size - a_job->written, s_pieceSize));
    EOSSTS status = OS_STS_SUCCESS;
    if (header.pieceSize == 0) {
        std::copy_n(m_packed.Get(), room, m_plain.Get());
        *a_length = room;
        status = length == room ? OS_STS_SUCCESS : OS_STS_FAILED;
    } else {
        status = m_coder.Decompress(m_plain.Get(), room, a_length, m_packed.Get(), length);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Decompress failed...");
    }
    return status;
}

EOSSTS OsFileCompressor::DecompressPieces(Job* a_job)
{
    const uint64_t size = a_job->header.size;
    a_job->progress.Expect(size);
    do {
        size_t length = 0;
        EOSSTS status = ReadPiece(a_job, &length);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
        status = a_job->output.Write(m_plain.Get(), length, nullptr);
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Write failed...");
            return status;
        }
        a_job->written += length;
        status = a_job->progress.AddBytes(length);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    } while (a_job->written < size);
    return a_job->progress.EndFile();
}

EOSSTS OsFileCompressor::Decompress(const char* a_output, uint64_t* a_written, COsFile& a_input,
                                    OsFileProgress& a_progress)
{
    *a_written = 0;
    COsFile output;
    Job job = {output, a_input, a_progress};
    EOSSTS status = job.header.Read(a_input);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    if (!Reserve(job.header.size)) {
        return OS_STS_FAILED;
    }
    status = output.Open(a_output, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_output);
        return status;
    }
    status = DecompressPieces(&job);
    if (output.Close() != OS_STS_SUCCESS && status == OS_STS_SUCCESS) {
        status = OS_STS_FAILED;
    }
    if (status != OS_STS_SUCCESS) {
        COsFile::Delete(a_output, OS_FILETYPE_FILE);
        return status;
    }
    *a_written = job.written;
    return OS_STS_SUCCESS;
}
