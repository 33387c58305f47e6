// BitWriter: appends codes of different lengths to a sequence of bits.

#pragma once

#include <cstdint>
#include <string>

struct BitCode {
    uint32_t bits = 0;
    int length = 0; // in bits; 0: the table has no code for this value
};

// Packs codes of different lengths, such as Huffman codes, into bytes. The highest bit of each code
// comes first, and each byte is filled from its highest bit.
class BitWriter {
public:
    void AppendCode(BitCode a_code)
    {
        m_pending = m_pending << a_code.length | a_code.bits;
        for (m_length += a_code.length; m_length >= 8; m_length -= 8) {
            m_bytes += static_cast<char>(m_pending >> (m_length - 8));
        }
    }
    // Completes the last byte with zeros, or with ones if a_withOnes is true.
    void CompleteByte(bool a_withOnes)
    {
        const int rest = (8 - m_length) % 8;
        AppendCode({a_withOnes ? (1U << rest) - 1 : 0, rest});
    }
    // Returns the complete bytes. Call CompleteByte first.
    std::string TakeBytes() { return std::move(m_bytes); }

private:
    uint64_t m_pending = 0;
    int m_length = 0;
    std::string m_bytes;
};
