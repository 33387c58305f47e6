// Puts codes of any length one behind the other, the first bit highest.

#pragma once

#include <cstdint>
#include <string>

struct BitCode {
    uint32_t bits = 0;
    int length = 0; // 0: there is no such code
};

class BitWriter {
public:
    void Put(BitCode a_code)
    {
        m_pending = m_pending << a_code.length | a_code.bits;
        for (m_length += a_code.length; m_length >= 8; m_length -= 8) {
            m_bytes += static_cast<char>(m_pending >> (m_length - 8));
        }
    }
    // Fills the last byte up.
    void Align(bool a_withOnes)
    {
        const int rest = (8 - m_length) % 8;
        Put({a_withOnes ? (1U << rest) - 1 : 0, rest});
    }
    std::string Take() { return std::move(m_bytes); }

private:
    uint64_t m_pending = 0;
    int m_length = 0;
    std::string m_bytes;
};
