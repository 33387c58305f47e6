// The implementation of OsChunkCoder. With OS_FILECOMPRESSION_RUNS, sequences of equal bytes are
// shortened. With OS_FILECOMPRESSION_TEXT, there are two steps before that:
// - The Burrows-Wheeler transform rearranges the bytes, so that equal bytes are often adjacent.
// - Each byte is replaced by the number of different bytes that have occurred since its last
//   occurrence. This results in many zeros.

#include "os/file/package/os_chunkcoder.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <span>

#include "os/base/os_bytes.h"

namespace {

constexpr char s_magic[] = "TAVCMP01";
constexpr size_t s_magicSize = 8;
// The header of a stream: s_magic, u32 size of this header, u32 size of a block's header, u64 size
// of the original data.
constexpr uint32_t s_headerSize = 24;
// The header of a block: u32 method, u32 row (the result of OsBlockTransform::BWTTransform), u32
// original size, u32 compressed size.
constexpr uint32_t s_blockHeaderSize = 16;

constexpr uint8_t s_maxGroupSize = 127; // see PackBits
constexpr uint8_t s_runMark = 128;

// All 256 byte values in the order of their last occurrence, starting with the most recent one.
class RecentBytes {
public:
    RecentBytes() { std::iota(m_bytes, m_bytes + 256, uint8_t{0}); }

    // Returns the position of a byte value. The most recent one has the position 0.
    uint8_t GetRank(uint8_t a_byte) const
    {
        if (a_byte == m_bytes[0]) {
            return 0;
        }
        const void* const found = std::memchr(m_bytes, a_byte, sizeof(m_bytes));
        return static_cast<uint8_t>(static_cast<const uint8_t*>(found) - m_bytes);
    }

    // Moves the byte value at the position a_rank to the front and returns it.
    uint8_t MoveRankToFront(uint8_t a_rank)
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

// Replaces each byte by its position in RecentBytes.
void MoveToFront(uint8_t* a_bytes, size_t a_length)
{
    RecentBytes recent;
    for (uint8_t& byte : std::span(a_bytes, a_length)) {
        const uint8_t rank = recent.GetRank(byte);
        recent.MoveRankToFront(rank);
        byte = rank;
    }
}

// Reverses MoveToFront.
void UnmoveToFront(uint8_t* a_bytes, size_t a_length)
{
    RecentBytes recent;
    for (uint8_t& byte : std::span(a_bytes, a_length)) {
        byte = recent.MoveRankToFront(byte);
    }
}

// Shortens sequences of equal bytes, and returns the size of the result. The result consists of
// groups that begin with a control byte. A control byte from 1 to 127 is followed by this number of
// unchanged bytes. A control byte above 128 is followed by a single byte, which is repeated
// (control byte - 128) times.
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
            if (++*control == s_maxGroupSize) {
                open();
            }
            continue;
        }
        if (*control != 0) {
            open();
        }
        // The file format requires that "aaaab" is split into "aaa" and "ab", not into "aaaa" and
        // "b".
        const uint8_t* const first = a_in++;
        while (end - a_in > 1 && a_in[0] == a_in[1] && a_in - first < s_maxGroupSize) {
            ++a_in;
        }
        *control = static_cast<uint8_t>(s_runMark + (a_in - first));
        *out++ = *first;
        open();
    }
    return static_cast<uint32_t>((*control == 0 ? control : out) - a_out);
}

// Reverses PackBits. Returns false if the result doesn't have exactly a_length bytes.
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

// The header of a block.
struct OsChunkCoder::BlockHeader {
    uint32_t method;
    uint32_t row; // from OsBlockTransform
    uint32_t length;
    uint32_t packedLength;
};

// In the worst case, PackBits replaces three bytes with four, so a block can grow by a third. To be
// safe, half the size of a block is reserved for this growth.
size_t OsChunkCoder::GetMaxStreamSize(size_t a_length)
{
    return s_headerSize +
           (a_length / ms_blockSize + 1) * (s_blockHeaderSize + ms_blockSize * 3 / 2);
}

EOSSTS OsChunkCoder::CompressBlock(uint8_t* a_out, BlockHeader* a_block)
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
        BlockHeader block = {a_method, 0, static_cast<uint32_t>(count), 0};
        uint8_t* const out = a_out + *a_written;
        status = CompressBlock(out + s_blockHeaderSize, &block);
        if (status == OS_STS_SUCCESS) {
            status = a_progress.AddBytes(count);
        }
        if (status != OS_STS_SUCCESS) {
            break;
        }
        OsWriteLittleEndian<uint32_t>(out, block.method);
        OsWriteLittleEndian<uint32_t>(out + 4, block.row);
        OsWriteLittleEndian<uint32_t>(out + 8, block.length);
        OsWriteLittleEndian<uint32_t>(out + 12, block.packedLength);
        *a_written += s_blockHeaderSize + block.packedLength;
        length += count;
        status = a_source(m_plain, ms_blockSize, &count);
    }
    std::memcpy(a_out, s_magic, s_magicSize);
    OsWriteLittleEndian<uint32_t>(a_out + 8, s_headerSize);
    OsWriteLittleEndian<uint32_t>(a_out + 12, s_blockHeaderSize);
    OsWriteLittleEndian<uint64_t>(a_out + 16, length);
    return status == OS_STS_SUCCESS && length == 0 ? OS_STS_NOTHING : status;
}

// Decompresses a block into m_plain.
EOSSTS OsChunkCoder::DecompressBlock(const BlockHeader& a_block, const uint8_t* a_in)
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
    // Later versions may have added fields at the end of the headers.
    const size_t headerSize = OsReadLittleEndian<uint32_t>(a_stream + 8);
    const size_t blockHeaderSize = OsReadLittleEndian<uint32_t>(a_stream + 12);
    if (OsReadLittleEndian<uint64_t>(a_stream + 16) == 0) {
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
        const BlockHeader block = {
            OsReadLittleEndian<uint32_t>(in), OsReadLittleEndian<uint32_t>(in + 4),
            OsReadLittleEndian<uint32_t>(in + 8), OsReadLittleEndian<uint32_t>(in + 12)};
        in += blockHeaderSize;
        if (block.packedLength > left - blockHeaderSize) {
            OS_LOG_ERROR("PackBits failed...");
            return OS_STS_FAILED;
        }
        // A stored block isn't compressed. It is passed on directly, because it may be larger than
        // m_plain.
        if (block.method == OS_FILECOMPRESSION_STORED) {
            status = a_target(in, block.packedLength);
        } else if ((status = DecompressBlock(block, in)) == OS_STS_SUCCESS) {
            status = a_target(m_plain, block.length);
        }
        in += block.packedLength;
    }
    return status;
}
