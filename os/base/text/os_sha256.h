// The hash function SHA-256 (FIPS 180-4).

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

using OsSha256Digest = std::array<uint8_t, 32>;

OsSha256Digest OsCalculateSha256(const void* a_data, size_t a_length);
