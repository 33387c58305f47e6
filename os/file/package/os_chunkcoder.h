// The compressed stream that a piece of a file becomes: a header and, one after the other, blocks
// of at most 64 KiB, each coded on its own.

#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>

#include "os/file/package/os_blocktransform.h"
#include "os/file/package/os_fileprogress.h"

// Keeps its tables from one piece to the next.
class OsChunkCoder {
public:
    // Gives the next bytes, up to a_most; none at the end.
    using Source = std::function<EOSSTS(uint8_t* a_to, size_t a_most, size_t* a_count)>;
    using Target = std::function<EOSSTS(const uint8_t* a_from, size_t a_count)>;

    // The most room that the stream of so many bytes can take.
    static size_t GetRoom(size_t a_length);

    // Tells a_progress of every block; a_written leaves out the one at which it was told to stop.
    // OS_STS_NOTHING: the source has nothing, and there are no empty streams.
    EOSSTS CompressChunk(uint8_t* a_out, size_t* a_written, const Source& a_source,
                         EOSFILECOMPRESSION a_method, OsFileProgress& a_progress);

    // Fails when the stream is damaged, whatever it holds.
    EOSSTS Decompress(const Target& a_target, const uint8_t* a_stream, size_t a_length);

private:
    static constexpr size_t ms_blockSize = 65536;
    struct Block;

    EOSSTS CompressBlock(uint8_t* a_out, Block* a_block);
    EOSSTS DecompressBlock(const Block& a_block, const uint8_t* a_in);

    OsBlockTransform m_transform;
    uint8_t m_plain[ms_blockSize];
    uint8_t m_work[ms_blockSize];
};
