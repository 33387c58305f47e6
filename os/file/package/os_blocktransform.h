// The Burrows-Wheeler transform, which rearranges the bytes of a block so that equal bytes are
// often adjacent. This makes the block easier to compress.
//
// The transform sorts all rotations of the block. The transformed block consists of the last byte
// of each rotation, in this order. To restore the original block, its row is also needed: the index
// of the original block among the sorted rotations.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

struct OsRotationTables;

// Transforms blocks of bytes with the Burrows-Wheeler transform, and restores them. Use the same
// object for many blocks, because it reuses the memory for its tables.
class OsBlockTransform {
public:
    OsBlockTransform();
    ~OsBlockTransform();

    // Writes the transformed block to a_out, which must have a_length bytes. Returns the row, a
    // number that is necessary to restore the block. a_length must be greater than 0.
    uint32_t BWTTransform(uint8_t* a_out, const uint8_t* a_block, uint32_t a_length);
    // Restores the original block from the transformed block a_bytes and the row that BWTTransform
    // has returned for it. Returns false if a_row is invalid.
    bool BWTUntransform(uint8_t* a_out, const uint8_t* a_bytes, uint32_t a_length, uint32_t a_row);

private:
    std::vector<uint8_t> m_text; // the text that BWTTransform sorts, twice in succession
    std::vector<std::unique_ptr<OsRotationTables>> m_levels; // the tables of BWTTransform
    std::vector<uint32_t> m_nextRows;                        // the table of BWTUntransform
};
