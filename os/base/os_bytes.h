// Reads and writes unsigned integers in little-endian byte order. The address needn't be aligned.
// Name the type explicitly: OsWriteLittleEndian<uint32_t>(buffer, value).

#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>

// Reads a little-endian number of sizeof(T) bytes.
template <std::unsigned_integral T>
T OsReadLittleEndian(const void* a_bytes)
{
    const auto* bytes = static_cast<const uint8_t*>(a_bytes);
    T value = 0;
    for (size_t i = 0; i < sizeof(T); ++i) {
        value = static_cast<T>(value | static_cast<T>(bytes[i]) << 8 * i);
    }
    return value;
}

// Writes a little-endian number of sizeof(T) bytes.
template <std::unsigned_integral T>
void OsWriteLittleEndian(void* a_bytes, std::type_identity_t<T> a_value)
{
    auto* bytes = static_cast<uint8_t*>(a_bytes);
    for (size_t i = 0; i < sizeof(T); ++i) {
        bytes[i] = static_cast<uint8_t>(a_value >> 8 * i);
    }
}

// Appends a little-endian number of sizeof(T) bytes to a_bytes.
template <std::unsigned_integral T>
void OsAppendLittleEndian(std::string* a_bytes, std::type_identity_t<T> a_value)
{
    char bytes[sizeof(T)];
    OsWriteLittleEndian<T>(bytes, a_value);
    a_bytes->append(bytes, sizeof(bytes));
}
