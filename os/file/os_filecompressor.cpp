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
    a_file.SetFilePointer64(OS_FILEPOINTER_START, 0);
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

    void Write(uint8_t* a_bytes) const;
    EOSSTS Read(COsFile& a_input);
};

struct OsFileCompressor::Job {
    COsFile& output;
    COsFile& input;
    OsFileProgress& progress;
    EOSFILECOMPRESSION method = OS_FILECOMPRESSION_AUTOMATIC;
    Header header = {};
    uint64_t done = 0;    // of the file
    uint64_t written = 0; // of the compressed one
};

void OsFileCompressor::Header::Write(uint8_t* a_bytes) const
{
    std::copy(s_magic.begin(), s_magic.end(), a_bytes);
    OsWriteNumber<uint32_t>(a_bytes + 8, s_headerSize);
    OsWriteNumber<uint32_t>(a_bytes + 12, lengthSize);
    OsWriteNumber<uint64_t>(a_bytes + 16, size);
    OsWriteNumber<uint32_t>(a_bytes + 24, pieceSize);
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
         m_packed.Alloc(s_headerSize + s_lengthSize + OsChunkCoder::GetRoom(room), OS_SOURCE,
                        __LINE__))) {
        return true;
    }
    OS_LOG_ERROR("OsMemAlloc failed...");
    m_plain.Free();
    return false;
}

// Reads the next piece into m_plain. Somebody may have cut the file meanwhile.
EOSSTS OsFileCompressor::ReadPlain(Job* a_job, size_t* a_length)
{
    const size_t wanted =
        static_cast<size_t>(std::min<uint64_t>(a_job->header.size - a_job->done, s_pieceSize));
    const EOSSTS status = a_job->input.Read(m_plain.Get(), wanted, a_length);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Read failed...<%s>", a_job->input.GetName().c_str());
    }
    if (*a_length < wanted) {
        a_job->header.size = a_job->done + *a_length;
    }
    return status;
}

// Writes what m_plain holds, the first piece with the header in front of it.
EOSSTS OsFileCompressor::WritePiece(Job* a_job, size_t a_length)
{
    uint8_t* out = m_packed.Get();
    if (a_job->done == 0) {
        a_job->header.pieceSize = a_job->header.size > 1 ? s_pieceSize : 0;
        a_job->header.Write(out);
        out += s_headerSize;
    }
    size_t packed = a_length;
    EOSSTS status = OS_STS_SUCCESS;
    if (a_job->header.pieceSize == 0) {
        std::copy_n(m_plain.Get(), a_length, out + s_lengthSize);
    } else {
        status = m_coder.CompressChunk(out + s_lengthSize, &packed, m_plain.Get(), a_length,
                                       a_job->method, a_job->progress);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Compress failed...<%s>", a_job->input.GetName().c_str());
        return status;
    }
    OsWriteNumber<uint32_t>(out, static_cast<uint32_t>(packed));
    out += s_lengthSize + packed;
    const size_t written = static_cast<size_t>(out - m_packed.Get());
    status = a_job->output.Write(m_packed.Get(), written, nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", a_job->input.GetName().c_str());
    }
    a_job->done += a_length;
    a_job->written += written;
    return status;
}

// Corrects the size in a header that is written already.
EOSSTS OsFileCompressor::RewriteHeader(Job* a_job)
{
    uint8_t bytes[s_headerSize];
    a_job->header.Write(bytes);
    EOSSTS status = a_job->output.SetFilePointer64(OS_FILEPOINTER_CURRENT, -a_job->written);
    if (status == OS_STS_SUCCESS) {
        status = a_job->output.Write(bytes, sizeof(bytes), nullptr);
    }
    if (status == OS_STS_SUCCESS) {
        status =
            a_job->output.SetFilePointer64(OS_FILEPOINTER_CURRENT, a_job->written - sizeof(bytes));
    }
    return status;
}

EOSSTS OsFileCompressor::Compress(COsFile& a_output, uint64_t* a_written, COsFile& a_input,
                                  EOSFILECOMPRESSION a_method, OsFileProgress& a_progress)
{
    *a_written = 0;
    Job job = {a_output, a_input, a_progress, a_method};
    EOSSTS status = a_input.Size64(&job.header.size);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Size64 failed...<%s>", a_input.GetName().c_str());
        return status;
    }
    const uint64_t size = job.header.size;
    if (!Reserve(size)) {
        return OS_STS_FAILED;
    }
    if (a_method == OS_FILECOMPRESSION_AUTOMATIC) {
        job.method = ChooseMethod(a_input, size);
    }
    do {
        size_t length = 0;
        status = ReadPlain(&job, &length);
        if (status == OS_STS_SUCCESS && (length > 0 || job.done == 0)) {
            status = WritePiece(&job, length);
        }
    } while (status == OS_STS_SUCCESS && job.done < job.header.size);
    if (status == OS_STS_SUCCESS && job.header.size != size) {
        status = RewriteHeader(&job);
    }
    *a_written = job.written;
    return status == OS_STS_SUCCESS ? a_progress.EndFile() : status;
}

// Decompresses the next piece into m_plain.
EOSSTS OsFileCompressor::ReadPacked(Job* a_job, size_t* a_length)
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
        static_cast<size_t>(std::min<uint64_t>(header.size - a_job->done, s_pieceSize));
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
        EOSSTS status = ReadPacked(a_job, &length);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
        status = a_job->output.Write(m_plain.Get(), length, nullptr);
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Write failed...");
            return status;
        }
        a_job->done += length;
        status = a_job->progress.AddBytes(length);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    } while (a_job->done < size);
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
    *a_written = job.done;
    return OS_STS_SUCCESS;
}
