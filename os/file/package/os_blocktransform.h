// The Burrows-Wheeler transform of one block, and its way back.
//
// Imagine the block turned by every number of bytes, and these rotations sorted: the last bytes
// of them all, one after the other, hold the block's bytes with like ones side by side.

#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

struct OsRotationLevel;

// Keeps its tables from one block to the next.
class OsBlockTransform {
public:
    OsBlockTransform();
    ~OsBlockTransform();

    // Gives the row of the block itself, by which it is found again. Of rotations that are equal
    // the block itself comes first, and the others from the last to the first.
    uint32_t BWTTransform(uint8_t* a_out, const uint8_t* a_block, uint32_t a_length);
    // False when there is no such row.
    bool BWTUntransform(uint8_t* a_out, const uint8_t* a_bytes, uint32_t a_length, uint32_t a_row);

private:
    std::vector<uint8_t> m_text;
    std::vector<std::unique_ptr<OsRotationLevel>> m_levels;
    std::vector<uint32_t> m_next;
};
