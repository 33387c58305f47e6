// Writes and reads the directories of TIFF pages.

#include "os/image/os_tiffdirectory.h"

#include <algorithm>

#include "os/base/os_bytes.h"

void OsTiffDirectory::Add(EOSTIFFTAG a_tag, EOSTIFFTYPE a_type,
                          const std::vector<uint32_t>& a_numbers)
{
    const size_t count = a_numbers.size() / (a_type == OS_TIFFTYPE_RATIONAL ? 2 : 1);
    Field field = {a_tag, a_type, static_cast<uint32_t>(count), {}};
    for (const uint32_t number : a_numbers) {
        if (a_type == OS_TIFFTYPE_SHORT) {
            OsAppendNumber<uint16_t>(&field.bytes, static_cast<uint16_t>(number));
        } else {
            OsAppendNumber<uint32_t>(&field.bytes, number);
        }
    }
    m_fields.push_back(std::move(field));
}

void OsTiffDirectory::AddBytes(EOSTIFFTAG a_tag, std::string_view a_bytes)
{
    m_fields.push_back({a_tag, OS_TIFFTYPE_UNDEFINED, static_cast<uint32_t>(a_bytes.size()),
                        std::string(a_bytes)});
}

std::string OsTiffDirectory::ToBytes(uint32_t a_place) const
{
    constexpr size_t inlineBytes = 4; // longer values are written after the directory
    const size_t behindPlace = a_place + LinkPlace(m_fields.size()) + sizeof(uint32_t);
    std::string directory;
    std::string behind;
    size_t strip = 0;
    OsAppendNumber<uint16_t>(&directory, static_cast<uint16_t>(m_fields.size()));
    for (const Field& field : m_fields) {
        OsAppendNumber<uint16_t>(&directory, field.tag);
        OsAppendNumber<uint16_t>(&directory, field.type);
        OsAppendNumber<uint32_t>(&directory, field.count);
        if (field.tag == OS_TIFFTAG_STRIPOFFSETS) {
            strip = directory.size();
        }
        if (field.bytes.size() > inlineBytes) {
            OsAppendNumber<uint32_t>(&directory,
                                     static_cast<uint32_t>(behindPlace + behind.size()));
            behind += field.bytes;
        } else {
            directory += field.bytes;
            directory.append(inlineBytes - field.bytes.size(), '\0');
        }
    }
    OsAppendNumber<uint32_t>(&directory, 0); // offset of the next page; 0: none
    directory += behind;
    // The last field may be a color profile of any length. Fill up with zeros, so that the image
    // data begin at a multiple of 4.
    while (m_fields.back().type == OS_TIFFTYPE_UNDEFINED && (a_place + directory.size()) % 4 != 0) {
        directory += '\0';
    }
    OsWriteNumber<uint32_t>(&directory[strip], static_cast<uint32_t>(a_place + directory.size()));
    return directory;
}

// Reads a number at a position in a file. Returns 0 if the position is outside of the file.
template <std::unsigned_integral T>
static T ReadAt(std::string_view a_file, uint64_t a_place)
{
    return a_place + sizeof(T) > a_file.size() ? 0 : OsReadNumber<T>(a_file.data() + a_place);
}

uint32_t OsTiffNumber(std::string_view a_file, EOSTIFFTAG a_tag)
{
    const uint64_t directory = ReadAt<uint32_t>(a_file, sizeof(uint32_t));
    const uint16_t fields = ReadAt<uint16_t>(a_file, directory);
    for (uint16_t i = 0; i < fields; ++i) {
        const uint64_t field = directory + OsTiffDirectory::LinkPlace(i);
        if (ReadAt<uint16_t>(a_file, field) != a_tag) {
            continue;
        }
        const uint16_t type = ReadAt<uint16_t>(a_file, field + 2);
        const uint64_t count = ReadAt<uint32_t>(a_file, field + 4);
        const uint32_t value = ReadAt<uint32_t>(a_file, field + 8); // the value, or its offset
        switch (type) {
        case OS_TIFFTYPE_SHORT:
            return count > 2 ? ReadAt<uint16_t>(a_file, value) : value & UINT16_MAX;
        case OS_TIFFTYPE_LONG:
            return count > 1 ? ReadAt<uint32_t>(a_file, value) : value;
        case OS_TIFFTYPE_RATIONAL:
            return ReadAt<uint32_t>(a_file, value) /
                   std::max(ReadAt<uint32_t>(a_file, uint64_t{value} + 4), 1U);
        default:
            return 0;
        }
    }
    return 0;
}
