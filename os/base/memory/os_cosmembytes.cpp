// The functions of COsMem for bytes and bits: checksums, searching, and copying and setting bits.

#include <algorithm>
#include <cinttypes>
#include <cstring>
#include <string>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"

namespace {

constexpr size_t s_lineSize = 1024; // maximum length of a line that DisplayBits logs, with the NUL

bool IsRangeValid(const void* a_buffer, uint64_t a_size, uint64_t a_bit, uint64_t a_count)
{
    const uint64_t bits = a_size * 8;
    return a_buffer != nullptr && a_size != 0 && a_count != 0 && a_count <= bits &&
           a_bit <= bits - a_count;
}

// In this file, bit 0 of a buffer is the most significant bit of its first byte.

// Returns the a_count bits from position a_bit on, at most eight, in the upper bits of a byte.
// Reads the following byte of the buffer only if it contains some of these bits.
unsigned ReadBits(const unsigned char* a_buffer, uint64_t a_bit, unsigned a_count)
{
    const unsigned char* byte = a_buffer + a_bit / 8;
    const unsigned shift = a_bit % 8;
    const unsigned next = shift + a_count > 8 ? byte[1] : 0;
    const unsigned mask = 0xFF00 >> a_count & 0xFF;
    return (byte[0] << 8 | next) << shift >> 8 & mask;
}

// Replaces the a_count bits from position a_bit on by the upper bits of the byte a_value. All of
// these bits must be in a single byte of the buffer.
void WriteBits(unsigned char* a_buffer, uint64_t a_bit, unsigned a_count, unsigned a_value)
{
    unsigned char* byte = a_buffer + a_bit / 8;
    const unsigned mask = (0xFF00 >> a_count & 0xFF) >> a_bit % 8;
    *byte = static_cast<unsigned char>((*byte & ~mask) | (a_value >> a_bit % 8 & mask));
}

// Divides a range of bits at the byte boundaries. Calls a_callback with the position of each piece,
// relative to a_bit, and its length. For example, if a_bit is 6 and a_count is 4, calls
// a_callback(0, 2) and a_callback(2, 2).
template <class Callback>
void ForEachBytePiece(uint64_t a_bit, uint64_t a_count, Callback a_callback)
{
    for (uint64_t done = 0; done < a_count;) {
        const uint64_t count = std::min(8 - (a_bit + done) % 8, a_count - done);
        a_callback(done, static_cast<unsigned>(count));
        done += count;
    }
}

// Logs one character for each bit, and a space after every eighth character.
template <class Character>
void LogBitLine(uint64_t a_count, Character a_character)
{
    std::string line = "dspbits>>> ";
    for (uint64_t i = 0; i < a_count && line.size() + 2 < s_lineSize; ++i) {
        line += a_character(i);
        if (i % 8 == 7) {
            line += ' ';
        }
    }
    OS_LOG_ERROR("%s", line.c_str());
}

} // namespace

void COsMem::Swab(unsigned char* a_destination, const unsigned char* a_source, int a_count)
{
    for (int i = 0; i + 1 < a_count; i += 2) {
        const unsigned char first = a_source[i];
        a_destination[i] = a_source[i + 1];
        a_destination[i + 1] = first;
    }
}

uint32_t COsMem::Checksum32(const unsigned char* a_data, unsigned a_length, int* a_sum)
{
    auto sum = static_cast<uint32_t>(*a_sum);
    for (unsigned i = 0; i < a_length; ++i) {
        sum += a_data[i];
    }
    *a_sum = static_cast<int>(sum);
    const uint32_t folded = (sum & 0xFFFF) + (sum >> 16);
    return (folded & 0xFFFF) + (folded >> 16);
}

uint16_t COsMem::ChecksumInternet(const void* a_data, int a_length)
{
    if (a_data == nullptr || a_length < 1) {
        return 0;
    }
    const auto* data = static_cast<const unsigned char*>(a_data);
    uint64_t sum = a_length % 2 == 0 ? 0 : data[a_length - 1];
    for (int i = 0; i + 1 < a_length; i += 2) {
        uint16_t word = 0;
        std::memcpy(&word, data + i, sizeof(word));
        sum += word;
    }
    while (sum > 0xFFFF) {
        sum = (sum & 0xFFFF) + (sum >> 16);
    }
    return static_cast<uint16_t>(~sum);
}

int64_t COsMem::Find(const unsigned char* a_haystack, int64_t a_start, int64_t a_end,
                     const unsigned char* a_needle, int64_t a_needleLength)
{
    if (a_haystack == nullptr || a_needle == nullptr || a_start < 0 || a_start >= a_end ||
        a_needleLength <= 0 || a_needleLength > a_end - a_start) {
        return -1;
    }
    const void* found = memmem(a_haystack + a_start, static_cast<size_t>(a_end - a_start), a_needle,
                               static_cast<size_t>(a_needleLength));
    return found == nullptr ? -1 : static_cast<const unsigned char*>(found) - a_haystack;
}

int COsMem::CpyBits(unsigned char* a_destination, uint64_t a_destinationSize,
                    uint64_t a_destinationBit, const unsigned char* a_source, uint64_t a_sourceSize,
                    uint64_t a_sourceBit, uint64_t a_count)
{
    if (!IsRangeValid(a_destination, a_destinationSize, a_destinationBit, a_count) ||
        !IsRangeValid(a_source, a_sourceSize, a_sourceBit, a_count)) {
        OS_LOG_SEVERE("OsMemCpyBits failed...%p %" PRIu64 " %" PRIu64 " %p %" PRIu64 " %" PRIu64
                      " %" PRIu64,
                      a_destination, a_destinationSize, a_destinationBit, a_source, a_sourceSize,
                      a_sourceBit, a_count);
        return OS_STS_FAILED;
    }
    if ((a_destinationBit | a_sourceBit | a_count) % 8 == 0) {
        std::memmove(a_destination + a_destinationBit / 8, a_source + a_sourceBit / 8, a_count / 8);
        return OS_STS_SUCCESS;
    }
    ForEachBytePiece(a_destinationBit, a_count, [&](uint64_t a_done, unsigned a_bits) {
        WriteBits(a_destination, a_destinationBit + a_done, a_bits,
                  ReadBits(a_source, a_sourceBit + a_done, a_bits));
    });
    return OS_STS_SUCCESS;
}

int COsMem::SetBits(unsigned char* a_buffer, uint64_t a_size, uint64_t a_bit, uint64_t a_count,
                    bool a_value)
{
    if (!IsRangeValid(a_buffer, a_size, a_bit, a_count)) {
        OS_LOG_SEVERE("OsMemCpyBits failed...%p %" PRIu64 " %" PRIu64 " %" PRIu64 " %d", a_buffer,
                      a_size, a_bit, a_count, a_value);
        return OS_STS_FAILED;
    }
    ForEachBytePiece(a_bit, a_count, [&](uint64_t a_done, unsigned a_bits) {
        WriteBits(a_buffer, a_bit + a_done, a_bits, a_value ? 0xFF : 0);
    });
    return OS_STS_SUCCESS;
}

int COsMem::DisplayBits(const unsigned char* a_buffer, uint64_t a_size, uint64_t a_bit,
                        uint64_t a_count, bool a_ruler)
{
    const uint64_t count = a_count == 0 ? a_size * 8 : a_count;
    if (!IsRangeValid(a_buffer, a_size, a_bit, count)) {
        OS_LOG_SEVERE("OsMemCpyBits failed...%p %" PRIu64 " %" PRIu64 " %" PRIu64 " %s", a_buffer,
                      a_size, a_bit, a_count, a_ruler ? "true" : "false");
        return OS_STS_FAILED;
    }
    if (a_ruler) {
        for (const int unit : {100, 10, 1}) {
            if (unit == 1 || count >= static_cast<uint64_t>(unit)) {
                LogBitLine(count, [&](uint64_t i) { return "0123456789"[i / unit % 10]; });
            }
        }
        LogBitLine(count, [](uint64_t) { return '~'; });
    }
    LogBitLine(count,
               [&](uint64_t i) { return ReadBits(a_buffer, a_bit + i, 1) == 0 ? '0' : '1'; });
    return OS_STS_SUCCESS;
}

int COsMem::GetFreeContiguousList(OsMemList* a_list)
{
    if (a_list == nullptr) {
        OS_LOG_SEVERE("mem>>> a_posmemlist is null...");
        return OS_STS_FAILED;
    }
    // On this platform, the function doesn't search for free memory. It always reports a single
    // area of 1 GB.
    *a_list = {.count = 1, .entries = {0x40000000}};
    return OS_STS_SUCCESS;
}
