// The class OsChunkCoder, which compresses and decompresses parts of files. A compressed stream
// consists of a header and a sequence of blocks, which are compressed separately.

#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "os/file/package/os_blocktransform.h"
#include "os/file/package/os_fileprogress.h"

// Compresses data into a stream, and decompresses such streams. Use the same object for many
// streams, because it reuses its memory.
class OsChunkCoder {
public:
    // Provides the data to compress. Copies up to a_maxSize bytes to a_to and stores their number
    // in *a_count, which is 0 at the end of the data.
    using Source = std::function<EOSSTS(uint8_t* a_to, size_t a_maxSize, size_t* a_count)>;
    // Receives decompressed data.
    using Target = std::function<EOSSTS(const uint8_t* a_from, size_t a_count)>;

    // Returns the maximum size of the compressed stream for a_length bytes of data.
    static size_t GetMaxStreamSize(size_t a_length);

    // Compresses all data that a_source provides, and reports each block to a_progress. a_out must
    // have the size that GetMaxStreamSize returns. *a_written receives the size of the stream.
    // Returns OS_STS_NOTHING if a_source provides no data.
    EOSSTS CompressChunk(uint8_t* a_out, size_t* a_written, const Source& a_source,
                         EOSFILECOMPRESSION a_method, OsFileProgress& a_progress);

    // Decompresses a stream and passes the data to a_target. The stream may come from an untrusted
    // source. Damage is detected only if it makes the structure of the stream invalid, because
    // there is no checksum.
    EOSSTS Decompress(const Target& a_target, const uint8_t* a_stream, size_t a_length);

private:
    static constexpr size_t ms_blockSize = 65536;
    struct BlockHeader;

    EOSSTS CompressBlock(uint8_t* a_out, BlockHeader* a_block);
    EOSSTS DecompressBlock(const BlockHeader& a_block, const uint8_t* a_in);

    OsBlockTransform m_transform;
    uint8_t m_plain[ms_blockSize];
    uint8_t m_work[ms_blockSize];
};
