// SHA-256. The steps and the names of the variables are those of FIPS 180-4.

#include "os/base/text/os_sha256.h"

#include <bit>
#include <cstring>

namespace {

// Computes a SHA-256 digest in one call. OsCalculateSha256 feeds all full blocks of the data to
// AddBlockToHash, then one or two padded blocks with the rest, and finally writes out the state,
// which carries the result from block to block.
constexpr size_t s_blockSize = 64;
constexpr size_t s_lengthSize = 8; // bytes at the end of the last block, for the data length

// The first 32 bits of the fractional parts of the cube roots of the first 64 primes.
constexpr uint32_t s_k[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

using State = std::array<uint32_t, 8>;

uint32_t ReadBigEndian(const uint8_t* a_bytes)
{
    // The first byte is widened to unsigned, since shifting a byte of 0x80 or more by 24 would
    // overflow an int.
    return uint32_t{a_bytes[0]} << 24 | a_bytes[1] << 16 | a_bytes[2] << 8 | a_bytes[3];
}

void WriteBigEndian(uint8_t* a_bytes, uint64_t a_value, size_t a_size)
{
    // Fills the bytes from last to first, taking the lowest byte of the value each time: 0x0102 in
    // four bytes becomes 00 00 01 02.
    for (size_t i = a_size; i-- > 0; a_value >>= 8) {
        a_bytes[i] = static_cast<uint8_t>(a_value);
    }
}

void AddBlockToHash(State& a_state, const uint8_t* a_block)
{
    uint32_t w[64];
    for (int t = 0; t < 16; ++t) {
        w[t] = ReadBigEndian(a_block + 4 * t);
    }
    // Must run upwards, because each word depends on earlier ones, down to the one just two places
    // before.
    for (int t = 16; t < 64; ++t) {
        const uint32_t s0 = std::rotr(w[t - 15], 7) ^ std::rotr(w[t - 15], 18) ^ w[t - 15] >> 3;
        const uint32_t s1 = std::rotr(w[t - 2], 17) ^ std::rotr(w[t - 2], 19) ^ w[t - 2] >> 10;
        w[t] = w[t - 16] + s0 + w[t - 7] + s1;
    }
    // These are copies, so a_state keeps its old value for the addition after the rounds.
    auto [a, b, c, d, e, f, g, h] = a_state;
    for (int t = 0; t < 64; ++t) {
        const uint32_t sum1 = std::rotr(e, 6) ^ std::rotr(e, 11) ^ std::rotr(e, 25);
        const uint32_t t1 = h + sum1 + ((e & f) ^ (~e & g)) + s_k[t] + w[t];
        const uint32_t sum0 = std::rotr(a, 2) ^ std::rotr(a, 13) ^ std::rotr(a, 22);
        const uint32_t t2 = sum0 + ((a & b) ^ (a & c) ^ (b & c));
        // The shift runs from h to a so that each variable takes its neighbour's old value. Both
        // sums are computed before it for the same reason.
        h = g;
        g = f;
        f = e;
        e = d + t1;
        d = c;
        c = b;
        b = a;
        a = t1 + t2;
    }
    const State add = {a, b, c, d, e, f, g, h};
    for (size_t i = 0; i < add.size(); ++i) {
        a_state[i] += add[i];
    }
}

} // namespace

OsSha256Digest OsCalculateSha256(const void* a_data, size_t a_length)
{
    State state = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                   0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};
    const auto* data = static_cast<const uint8_t*>(a_data);
    size_t left = a_length;
    for (; left >= s_blockSize; left -= s_blockSize, data += s_blockSize) {
        AddBlockToHash(state, data);
    }

    uint8_t last[2 * s_blockSize] = {};
    // Data of length 0 may come with a null pointer, which memcpy must not receive.
    if (left != 0) {
        std::memcpy(last, data, left);
    }
    last[left] = 0x80;
    // The rest, the byte 0x80 and the length must fit: 55 bytes fill one block exactly (55 + 1 + 8
    // = 64), while 56 need a second one.
    const size_t size = left + 1 + s_lengthSize <= s_blockSize ? s_blockSize : sizeof(last);
    // The length is in bits and covers the whole data, not just the rest. The bytes between 0x80
    // and the length stay zero from the initialization.
    WriteBigEndian(last + size - s_lengthSize, uint64_t{a_length} * 8, s_lengthSize);
    for (size_t at = 0; at < size; at += s_blockSize) {
        AddBlockToHash(state, last + at);
    }

    OsSha256Digest digest{};
    for (size_t i = 0; i < state.size(); ++i) {
        WriteBigEndian(digest.data() + 4 * i, state[i], 4);
    }
    return digest;
}
