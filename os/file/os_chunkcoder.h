// The compressed stream that a piece of a file becomes: a header and, one after the other, blocks
// of at most 64 KiB, each coded on its own.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/file/os_blocktransform.h"
#include "os/file/os_fileprogress.h"

// Keeps its tables from one piece to the next.
class OsChunkCoder {
public:
    // The most room that the stream of so many bytes can take.
    static size_t GetRoom(size_t a_length);

    // Tells a_progress of every block; a_written leaves out the one at which it was told to stop.
    EOSSTS CompressChunk(uint8_t* a_out, size_t* a_written, const uint8_t* a_in, size_t a_length,
                         EOSFILECOMPRESSION a_method, OsFileProgress& a_progress);

    // Fails when the stream is damaged, whatever it holds, or gives more than a_room.
    EOSSTS Decompress(uint8_t* a_out, size_t a_room, size_t* a_written, const uint8_t* a_stream,
                      size_t a_length);

private:
    static constexpr size_t ms_blockSize = 65536;
    struct Block;

    EOSSTS CompressBlock(uint8_t* a_out, Block* a_block, const uint8_t* a_in);
    EOSSTS DecompressBlock(uint8_t* a_out, const Block& a_block, const uint8_t* a_in);

    OsBlockTransform m_transform;
    uint8_t m_work[ms_blockSize];
};
