// The class OsFileCompressor, which compresses and decompresses complete files. A compressed file
// consists of a header and one or more pieces. Each piece contains up to 32 MiB of the original
// file.

#pragma once

#include "os/base/memory/os_cosmem.h"
#include "os/file/package/os_chunkcoder.h"

// Compresses and decompresses files. Use the same object for many files, because it reuses its
// buffer.
class OsFileCompressor {
public:
    // Compresses the file a_input, whose position must be 0, and writes the result to the current
    // position of a_output. *a_written receives the size of the result. Other processes may append
    // data to a_input or truncate it at the same time.
    EOSSTS Compress(COsFile& a_output, uint64_t* a_written, COsFile& a_input,
                    EOSFILECOMPRESSION a_method, OsFileProgress& a_progress);
    // Returns true if the last call of Compress failed because a_input could not be read.
    bool HasReadError() const { return m_hasReadError; }

    // Decompresses the data at the current position of a_input and writes it to the new file
    // a_output. *a_written receives the size of this file. Afterwards, the position of a_input is
    // the end of the compressed data. After an error, no incomplete file remains.
    EOSSTS Decompress(const char* a_output, uint64_t* a_written, COsFile& a_input,
                      OsFileProgress& a_progress);

private:
    struct Header;
    struct Job;

    bool EnsureBufferSize(uint64_t a_fileSize);
    EOSSTS CompressPiece(Job* a_job);
    EOSSTS WriteSmallFile(Job* a_job);
    EOSSTS RewriteHeader(Job* a_job);
    EOSSTS DecompressPiece(Job* a_job);

    OsChunkCoder m_coder;
    OsBuffer<uint8_t> m_packed; // a compressed piece
    bool m_hasReadError = false;
};
