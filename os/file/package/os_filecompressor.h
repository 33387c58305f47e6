// Whole files as packages hold them: compressed in pieces of 32 MiB, behind a small header.

#pragma once

#include "os/base/memory/os_cosmem.h"
#include "os/file/package/os_chunkcoder.h"

// Keeps its buffer from one file to the next.
class OsFileCompressor {
public:
    // Writes a_input, which is at its beginning, where a_output is. Others may write to it
    // meanwhile: what comes back is what it held, up to the size that it had at first.
    EOSSTS Compress(COsFile& a_output, uint64_t* a_written, COsFile& a_input,
                    EOSFILECOMPRESSION a_method, OsFileProgress& a_progress);
    // The last Compress failed because a_input can't be read.
    bool HasBadInput() const { return m_hasBadInput; }

    // Makes the file a_output, which is gone again when this fails, and leaves a_input behind what
    // it read.
    EOSSTS Decompress(const char* a_output, uint64_t* a_written, COsFile& a_input,
                      OsFileProgress& a_progress);

private:
    struct Header;
    struct Job;

    bool Reserve(uint64_t a_size);
    EOSSTS CompressPiece(Job* a_job);
    EOSSTS WriteSmallFile(Job* a_job);
    EOSSTS RewriteHeader(Job* a_job);
    EOSSTS DecompressPiece(Job* a_job);

    OsChunkCoder m_coder;
    OsBuffer<uint8_t> m_packed; // a piece
    bool m_hasBadInput = false;
};
