// The implementation of OsFileCompressor. After the header of a compressed file, each piece
// consists of its compressed size (u32) and a stream of OsChunkCoder. Files with fewer than two
// bytes aren't compressed: the piece size in the header is 0, and the only piece contains the
// original data.

#include "os/file/package/os_filecompressor.h"

#include <algorithm>
#include <cstring>

#include "os/base/os_bytes.h"
#include "os/base/os_fileactions.h"
#include "os/base/text/os_strlower.h"

namespace {

constexpr std::string_view s_magic = "TAVSPL01";
// The header: s_magic, u32 size of this header, u32 s_lengthSize, u64 size of the original file,
// u32 s_pieceSize.
constexpr uint32_t s_headerSize = 28;
constexpr uint32_t s_lengthSize = 4;               // bytes of the number in front of each piece
constexpr uint32_t s_pieceSize = 32 * 1024 * 1024; // bytes of the original data in a piece

// Returns true if the file begins with printable ASCII characters and tabs, or if it has fewer than
// 32 bytes. This check is necessary because some log files contain binary data.
bool BeginsWithText(COsFile& a_file)
{
    // The check for text ignores the first three bytes, because they may be a byte order mark.
    constexpr size_t mark = 3;
    char start[32];
    size_t count = 0;
    const bool isRead = a_file.Read(start, sizeof(start), &count) == OS_STS_SUCCESS &&
                        a_file.SetFilePointer64(OS_FILEPOINTER_START, 0) == OS_STS_SUCCESS;
    return !isRead || count < sizeof(start) ||
           std::all_of(start + mark, std::end(start),
                       [](char c) { return c == '\t' || (c >= ' ' && c <= '~'); });
}

// Returns OS_FILECOMPRESSION_TEXT for text files of up to 128 MiB, and OS_FILECOMPRESSION_RUNS for
// other files. Text files are recognized by their extension.
//
// Exception: log files whose path contains "trace_" or "dsp" can be binary. For these files, the
// result depends on how their content begins, and not on their size.
EOSFILECOMPRESSION ChooseCompressionMethod(COsFile& a_file, uint64_t a_fileSize)
{
    constexpr std::string_view texts[] = {".hst", ".idp",     ".inf", ".ini", ".list",
                                          ".log", ".profile", ".txt", ".xml"};
    constexpr uint64_t mostText = 128 * 1024 * 1024;
    const std::string path = OsToLower(a_file.GetName());
    const size_t dot = path.rfind('.');
    const std::string_view ending =
        dot == std::string::npos ? "" : std::string_view(path).substr(dot);
    if (std::find(std::begin(texts), std::end(texts), ending) == std::end(texts)) {
        return OS_FILECOMPRESSION_RUNS;
    }
    const bool mayBeTrace = ending == ".log" && (path.find("trace_") != std::string::npos ||
                                                 path.find("dsp") != std::string::npos);
    const bool isText = mayBeTrace ? BeginsWithText(a_file) : a_fileSize <= mostText;
    return isText ? OS_FILECOMPRESSION_TEXT : OS_FILECOMPRESSION_RUNS;
}

} // namespace

// The header of a compressed file.
struct OsFileCompressor::Header {
    uint64_t size = 0;                  // size of the original file in bytes
    uint32_t lengthSize = s_lengthSize; // size of the number in front of each piece

    bool IsTooSmallToCompress() const { return size < 2; }
    void Write(uint8_t* a_bytes) const;
    EOSSTS Read(COsFile& a_input);
};

// A file that is being compressed or decompressed.
struct OsFileCompressor::Job {
    COsFile& output;
    COsFile& input;
    OsFileProgress& progress;
    EOSFILECOMPRESSION method = OS_FILECOMPRESSION_AUTOMATIC;
    Header header = {};
    uint64_t done = 0;    // bytes of the original file that were processed
    uint64_t written = 0; // bytes written to output

    EOSSTS Write(const uint8_t* a_bytes, size_t a_count);
};

EOSSTS OsFileCompressor::Job::Write(const uint8_t* a_bytes, size_t a_count)
{
    const EOSSTS status = output.Write(a_bytes, a_count, nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", output.GetName().c_str());
        return status;
    }
    written += a_count;
    return OS_STS_SUCCESS;
}

void OsFileCompressor::Header::Write(uint8_t* a_bytes) const
{
    std::copy(s_magic.begin(), s_magic.end(), a_bytes);
    OsWriteLittleEndian<uint32_t>(a_bytes + 8, s_headerSize);
    OsWriteLittleEndian<uint32_t>(a_bytes + 12, lengthSize);
    OsWriteLittleEndian<uint64_t>(a_bytes + 16, size);
    OsWriteLittleEndian<uint32_t>(a_bytes + 24, IsTooSmallToCompress() ? 0 : s_pieceSize);
}

// Later versions may have added fields at the end of the header. They are skipped.
EOSSTS OsFileCompressor::Header::Read(COsFile& a_input)
{
    uint8_t bytes[s_headerSize] = {};
    const EOSSTS status = a_input.Read(bytes, sizeof(bytes), nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Read failed...");
        return status;
    }
    const uint32_t headerSize = OsReadLittleEndian<uint32_t>(bytes + 8);
    lengthSize = std::min(OsReadLittleEndian<uint32_t>(bytes + 12), s_lengthSize);
    size = OsReadLittleEndian<uint64_t>(bytes + 16);
    const uint32_t pieceSize = OsReadLittleEndian<uint32_t>(bytes + 24);
    if (!std::equal(s_magic.begin(), s_magic.end(), bytes) || headerSize < s_headerSize ||
        pieceSize > s_pieceSize || (pieceSize == 0) != IsTooSmallToCompress()) {
        OS_LOG_ERROR("Not a split file...");
        return OS_STS_FAILED;
    }
    return a_input.SetFilePointer64(OS_FILEPOINTER_CURRENT, headerSize - s_headerSize);
}

// Ensures that m_packed is large enough for a compressed piece of a file with a_fileSize bytes.
bool OsFileCompressor::EnsureBufferSize(uint64_t a_fileSize)
{
    constexpr uint64_t least = 256 * 1024; // so that the buffer rarely has to grow
    const size_t piece = static_cast<size_t>(std::clamp<uint64_t>(a_fileSize, least, s_pieceSize));
    const size_t room = s_headerSize + s_lengthSize + OsChunkCoder::GetMaxStreamSize(piece);
    if (m_packed.GetElementCount() >= room || m_packed.Alloc(room, OS_SOURCE, __LINE__)) {
        return true;
    }
    OS_LOG_ERROR("OsMemAlloc failed...");
    return false;
}

// Compresses and writes the next piece. The first piece is written together with the header. If
// another process has truncated the file, corrects header.size.
EOSSTS OsFileCompressor::CompressPiece(Job* a_job)
{
    const bool isFirst = a_job->done == 0;
    const uint64_t end = a_job->done + s_pieceSize;
    const auto source = [&](uint8_t* a_to, size_t a_maxSize, size_t* a_count) {
        const size_t wanted = static_cast<size_t>(
            std::min<uint64_t>(a_maxSize, std::min(end, a_job->header.size) - a_job->done));
        const EOSSTS status = a_job->input.Read(a_to, wanted, a_count);
        m_hasReadError = status != OS_STS_SUCCESS;
        a_job->done += *a_count;
        if (*a_count < wanted) {
            a_job->header.size = a_job->done;
        }
        return status;
    };
    uint8_t* const length = m_packed.Get() + (isFirst ? s_headerSize : 0);
    uint8_t* const stream = length + s_lengthSize;
    size_t packed = 0;
    EOSSTS status = m_coder.CompressChunk(stream, &packed, source, a_job->method, a_job->progress);
    if (status == OS_STS_NOTHING ||
        (status == OS_STS_SUCCESS && a_job->header.IsTooSmallToCompress())) {
        return OS_STS_SUCCESS;
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Compress failed...<%s>", a_job->input.GetName().c_str());
        return status;
    }
    if (isFirst) {
        a_job->header.Write(m_packed.Get());
    }
    OsWriteLittleEndian<uint32_t>(length, static_cast<uint32_t>(packed));
    return a_job->Write(m_packed.Get(), static_cast<size_t>(stream - m_packed.Get()) + packed);
}

// Writes the header and the unchanged data of an original file that has no more than one byte.
EOSSTS OsFileCompressor::WriteSmallFile(Job* a_job)
{
    uint8_t bytes[s_headerSize + s_lengthSize + 1];
    uint8_t* const length = bytes + s_headerSize;
    size_t count = 0;
    EOSSTS status = a_job->input.SetFilePointer64(OS_FILEPOINTER_START, 0);
    if (status == OS_STS_SUCCESS) {
        status = a_job->input.Read(length + s_lengthSize, a_job->header.size, &count);
    }
    m_hasReadError = status != OS_STS_SUCCESS;
    if (m_hasReadError) {
        OS_LOG_ERROR("Read failed...<%s>", a_job->input.GetName().c_str());
        return status;
    }
    a_job->header.size = count;
    a_job->header.Write(bytes);
    OsWriteLittleEndian<uint32_t>(length, static_cast<uint32_t>(count));
    return a_job->Write(bytes, s_headerSize + s_lengthSize + count);
}

// Writes the header again, because the size of the original file has changed since the header was
// written with the first piece.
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
    m_hasReadError = false;
    Job job = {a_output, a_input, a_progress, a_method};
    EOSSTS status = a_input.Size64(&job.header.size);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Size64 failed...<%s>", a_input.GetName().c_str());
        return status;
    }
    const uint64_t size = job.header.size;
    if (!EnsureBufferSize(size)) {
        return OS_STS_FAILED;
    }
    if (a_method == OS_FILECOMPRESSION_AUTOMATIC) {
        job.method = ChooseCompressionMethod(a_input, size);
    }
    while (status == OS_STS_SUCCESS && !job.header.IsTooSmallToCompress() &&
           job.done < job.header.size) {
        status = CompressPiece(&job);
    }
    if (status == OS_STS_SUCCESS && job.header.IsTooSmallToCompress()) {
        status = WriteSmallFile(&job);
    } else if (status == OS_STS_SUCCESS && job.header.size != size) {
        status = RewriteHeader(&job);
    }
    *a_written = job.written;
    return status == OS_STS_SUCCESS ? a_progress.EndFile() : status;
}

EOSSTS OsFileCompressor::DecompressPiece(Job* a_job)
{
    const Header& header = a_job->header;
    uint8_t lengthBytes[s_lengthSize] = {};
    size_t count = 0;
    const EOSSTS read = a_job->input.Read(lengthBytes, header.lengthSize, &count);
    const size_t length = OsReadLittleEndian<uint32_t>(lengthBytes);
    if (read != OS_STS_SUCCESS || count != header.lengthSize ||
        length > m_packed.GetElementCount() ||
        (header.IsTooSmallToCompress() && length != header.size) ||
        a_job->input.Read(m_packed.Get(), length, &count) != OS_STS_SUCCESS || count != length) {
        OS_LOG_ERROR("Error reading chunk...");
        return OS_STS_FAILED;
    }
    const auto target = [&](const uint8_t* a_from, size_t a_count) {
        a_job->done += a_count;
        if (a_job->done > header.size) {
            OS_LOG_ERROR("Decompressed size doesn't match original size (%llu != %llu)...",
                         static_cast<unsigned long long>(a_job->done),
                         static_cast<unsigned long long>(header.size));
            return OS_STS_FAILED;
        }
        const EOSSTS status = a_job->Write(a_from, a_count);
        return status == OS_STS_SUCCESS ? a_job->progress.AddBytes(a_count) : status;
    };
    if (header.IsTooSmallToCompress()) {
        return target(m_packed.Get(), length);
    }
    const EOSSTS status = m_coder.Decompress(target, m_packed.Get(), length);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Decompress failed...");
    }
    return status;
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
    if (!EnsureBufferSize(job.header.size)) {
        return OS_STS_FAILED;
    }
    status = output.Open(a_output, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_output);
        return status;
    }
    a_progress.SetFileSize(job.header.size);
    do {
        status = DecompressPiece(&job);
    } while (status == OS_STS_SUCCESS && job.done < job.header.size);
    if (output.Close() != OS_STS_SUCCESS && status == OS_STS_SUCCESS) {
        status = OS_STS_FAILED;
    }
    if (status == OS_STS_SUCCESS) {
        status = a_progress.EndFile();
    }
    if (status != OS_STS_SUCCESS) {
        OsUnlink(a_output);
        return status;
    }
    *a_written = job.written;
    return OS_STS_SUCCESS;
}
