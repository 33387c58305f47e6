// A block of text is transformed so that like bytes stand side by side, each byte is replaced by
// how many others came since it was last seen, and the many runs that this gives are shortened.
// Blocks of other files only have their runs shortened.

#include "os/file/package/os_chunkcoder.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <span>

#include "os/base/os_bytes.h"

namespace {

constexpr char s_magic[] = "TAVCMP01";
constexpr size_t s_magicSize = 8;
constexpr uint32_t s_headerSize = 24; // the magic, u32 this size, u32 that of a block's header,
                                      // u64 the decoded length
constexpr uint32_t s_blockHeaderSize = 16; // of u32: method, row, decoded and packed length

constexpr uint8_t s_mostInGroup = 127;
constexpr uint8_t s_runMark = 128;

// The table of recently seen bytes, the last one first.
class RecentBytes {
public:
    RecentBytes() { std::iota(m_bytes, m_bytes + 256, uint8_t{0}); }

    uint8_t GetRank(uint8_t a_byte) const
    {
        if (a_byte == m_bytes[0]) {
            return 0;
        }
        const void* const found = std::memchr(m_bytes, a_byte, sizeof(m_bytes));
        return static_cast<uint8_t>(static_cast<const uint8_t*>(found) - m_bytes);
    }

    // Moves the byte of that rank to the front.
    uint8_t Take(uint8_t a_rank)
    {
        const uint8_t byte = m_bytes[a_rank];
        if (a_rank > 0) {
            std::memmove(m_bytes + 1, m_bytes, a_rank);
            m_bytes[0] = byte;
        }
        return byte;
    }

private:
    uint8_t m_bytes[256];
};

void MoveToFront(uint8_t* a_bytes, size_t a_length)
{
    RecentBytes recent;
    for (uint8_t& byte : std::span(a_bytes, a_length)) {
        const uint8_t rank = recent.GetRank(byte);
        recent.Take(rank);
        byte = rank;
    }
}

void UnmoveToFront(uint8_t* a_bytes, size_t a_length)
{
    RecentBytes recent;
    for (uint8_t& byte : std::span(a_bytes, a_length)) {
        byte = recent.Take(byte);
    }
}

// Groups of a control byte and what it stands for: up to 127 that many bytes as they are, from 129
// one byte that comes as often as it is above 128.
uint32_t PackBits(uint8_t* a_out, const uint8_t* a_in, size_t a_length)
{
    uint8_t* control = a_out;
    uint8_t* out = a_out + 1;
    *control = 0;
    const auto open = [&] {
        control = out++;
        *control = 0;
    };
    const uint8_t* const end = a_in + a_length;
    while (a_in < end) {
        if (end - a_in < 3 || a_in[0] != a_in[1] || a_in[0] != a_in[2]) {
            *out++ = *a_in++;
            if (++*control == s_mostInGroup) {
                open();
            }
            continue;
        }
        if (*control != 0) {
            open();
        }
        // The last of the like bytes goes to the next group. So it is written, and stays.
        const uint8_t* const first = a_in++;
        while (end - a_in > 1 && a_in[0] == a_in[1] && a_in - first < s_mostInGroup) {
            ++a_in;
        }
        *control = static_cast<uint8_t>(s_runMark + (a_in - first));
        *out++ = *first;
        open();
    }
    return static_cast<uint32_t>((*control == 0 ? control : out) - a_out);
}

// False when it doesn't give exactly a_length bytes.
bool UnpackBits(uint8_t* a_out, size_t a_length, const uint8_t* a_in, size_t a_packedLength)
{
    const uint8_t* const end = a_in + a_packedLength;
    while (end - a_in > 1) {
        const uint8_t control = *a_in++;
        const size_t count = control % s_runMark;
        const bool isRun = control >= s_runMark;
        if (count > a_length || (!isRun && count > static_cast<size_t>(end - a_in))) {
            return false;
        }
        if (isRun) {
            std::memset(a_out, *a_in, count);
        } else {
            std::memcpy(a_out, a_in, count);
        }
        a_in += isRun ? 1 : count;
        a_out += count;
        a_length -= count;
    }
    return a_length == 0;
}

} // namespace

struct OsChunkCoder::Block {
    uint32_t method;
    uint32_t row;
    uint32_t length;
    uint32_t packedLength;
};

// Three like bytes in a row can become four, so a block can grow by a third.
size_t OsChunkCoder::GetRoom(size_t a_length)
{
    return s_headerSize +
           (a_length / ms_blockSize + 1) * (s_blockHeaderSize + ms_blockSize * 3 / 2);
}

EOSSTS OsChunkCoder::CompressBlock(uint8_t* a_out, Block* a_block)
{
    switch (a_block->method) {
    case OS_FILECOMPRESSION_TEXT:
        a_block->row = m_transform.BWTTransform(m_work, m_plain, a_block->length);
        MoveToFront(m_work, a_block->length);
        a_block->packedLength = PackBits(a_out, m_work, a_block->length);
        return OS_STS_SUCCESS;
    case OS_FILECOMPRESSION_RUNS:
        a_block->packedLength = PackBits(a_out, m_plain, a_block->length);
        return OS_STS_SUCCESS;
    default:
        OS_LOG_SEVERE("Looks like we need to add a new compression handler...");
        return OS_STS_FAILED;
    }
}

EOSSTS OsChunkCoder::CompressChunk(uint8_t* a_out, size_t* a_written, const Source& a_source,
                                   EOSFILECOMPRESSION a_method, OsFileProgress& a_progress)
{
    uint64_t length = 0;
    size_t count = 0;
    *a_written = s_headerSize;
    EOSSTS status = a_source(m_plain, ms_blockSize, &count);
    while (status == OS_STS_SUCCESS && count > 0) {
        Block block = {a_method, 0, static_cast<uint32_t>(count), 0};
        uint8_t* const out = a_out + *a_written;
        status = CompressBlock(out + s_blockHeaderSize, &block);
        if (status == OS_STS_SUCCESS) {
            status = a_progress.AddBytes(count);
        }
        if (status != OS_STS_SUCCESS) {
            break;
        }
        OsWriteNumber<uint32_t>(out, block.method);
        OsWriteNumber<uint32_t>(out + 4, block.row);
        OsWriteNumber<uint32_t>(out + 8, block.length);
        OsWriteNumber<uint32_t>(out + 12, block.packedLength);
        *a_written += s_blockHeaderSize + block.packedLength;
        length += count;
        status = a_source(m_plain, ms_blockSize, &count);
    }
    std::memcpy(a_out, s_magic, s_magicSize);
    OsWriteNumber<uint32_t>(a_out + 8, s_headerSize);
    OsWriteNumber<uint32_t>(a_out + 12, s_blockHeaderSize);
    OsWriteNumber<uint64_t>(a_out + 16, length);
    return status == OS_STS_SUCCESS && length == 0 ? OS_STS_NOTHING : status;
}

// Into m_plain.
EOSSTS OsChunkCoder::DecompressBlock(const Block& a_block, const uint8_t* a_in)
{
    if (a_block.length > ms_blockSize) {
        OS_LOG_ERROR("PackBits failed...");
        return OS_STS_FAILED;
    }
    switch (a_block.method) {
    case OS_FILECOMPRESSION_TEXT:
        if (!UnpackBits(m_work, a_block.length, a_in, a_block.packedLength)) {
            break;
        }
        UnmoveToFront(m_work, a_block.length);
        if (!m_transform.BWTUntransform(m_plain, m_work, a_block.length, a_block.row)) {
            OS_LOG_ERROR("BWTUntransform failed...");
            return OS_STS_FAILED;
        }
        return OS_STS_SUCCESS;
    case OS_FILECOMPRESSION_RUNS:
        if (!UnpackBits(m_plain, a_block.length, a_in, a_block.packedLength)) {
            break;
        }
        return OS_STS_SUCCESS;
    default:
        OS_LOG_SEVERE("Looks like we need to add a new decompression handler...%d",
                      static_cast<int>(a_block.method));
        return OS_STS_FAILED;
    }
    OS_LOG_ERROR("PackBits failed: error unpacking...");
    return OS_STS_FAILED;
}

EOSSTS OsChunkCoder::Decompress(const Target& a_target, const uint8_t* a_stream, size_t a_length)
{
    if (a_length < s_headerSize || std::memcmp(a_stream, s_magic, s_magicSize) != 0) {
        OS_LOG_ERROR("Not a compression file...");
        return OS_STS_FAILED;
    }
    // Headers may have grown fields behind those that we know.
    const size_t headerSize = OsReadNumber<uint32_t>(a_stream + 8);
    const size_t blockHeaderSize = OsReadNumber<uint32_t>(a_stream + 12);
    if (OsReadNumber<uint64_t>(a_stream + 16) == 0) {
        return OS_STS_SUCCESS;
    }
    const uint8_t* const end = a_stream + a_length;
    const uint8_t* in = a_stream + std::min(headerSize, a_length);
    EOSSTS status = OS_STS_SUCCESS;
    while (in < end && status == OS_STS_SUCCESS) {
        const size_t left = static_cast<size_t>(end - in);
        if (blockHeaderSize < s_blockHeaderSize || blockHeaderSize > left) {
            OS_LOG_ERROR("Not a compression file...");
            return OS_STS_FAILED;
        }
        const Block block = {OsReadNumber<uint32_t>(in), OsReadNumber<uint32_t>(in + 4),
                             OsReadNumber<uint32_t>(in + 8), OsReadNumber<uint32_t>(in + 12)};
        in += blockHeaderSize;
        if (block.packedLength > left - blockHeaderSize) {
            OS_LOG_ERROR("PackBits failed...");
            return OS_STS_FAILED;
        }
        if (block.method == OS_FILECOMPRESSION_STORED) { // of any length
            status = a_target(in, block.packedLength);
        } else if ((status = DecompressBlock(block, in)) == OS_STS_SUCCESS) {
            status = a_target(m_plain, block.length);
        }
        in += block.packedLength;
    }
    return status;
}
