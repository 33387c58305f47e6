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
            OsAppendLittleEndian<uint16_t>(&field.bytes, static_cast<uint16_t>(number));
        } else {
            OsAppendLittleEndian<uint32_t>(&field.bytes, number);
        }
    }
    m_fields.push_back(std::move(field));
}

void OsTiffDirectory::AddBytes(EOSTIFFTAG a_tag, std::string_view a_bytes)
{
    m_fields.push_back({a_tag, OS_TIFFTYPE_UNDEFINED, static_cast<uint32_t>(a_bytes.size()),
                        std::string(a_bytes)});
}

std::string OsTiffDirectory::ToBytes(uint32_t a_fileOffset) const
{
    constexpr size_t inlineBytes = 4; // longer values are written after the directory
    const size_t behindPlace =
        a_fileOffset + GetNextPageLinkOffset(m_fields.size()) + sizeof(uint32_t);
    std::string directory;
    std::string behind;
    size_t strip = 0;
    OsAppendLittleEndian<uint16_t>(&directory, static_cast<uint16_t>(m_fields.size()));
    for (const Field& field : m_fields) {
        OsAppendLittleEndian<uint16_t>(&directory, field.tag);
        OsAppendLittleEndian<uint16_t>(&directory, field.type);
        OsAppendLittleEndian<uint32_t>(&directory, field.count);
        if (field.tag == OS_TIFFTAG_STRIPOFFSETS) {
            strip = directory.size();
        }
        if (field.bytes.size() > inlineBytes) {
            OsAppendLittleEndian<uint32_t>(&directory,
                                           static_cast<uint32_t>(behindPlace + behind.size()));
            behind += field.bytes;
        } else {
            directory += field.bytes;
            directory.append(inlineBytes - field.bytes.size(), '\0');
        }
    }
    OsAppendLittleEndian<uint32_t>(&directory, 0); // offset of the next page; 0: none
    directory += behind;
    // The last field may be a color profile of any length. Fill up with zeros, so that the image
    // data begin at a multiple of 4.
    while (m_fields.back().type == OS_TIFFTYPE_UNDEFINED &&
           (a_fileOffset + directory.size()) % 4 != 0) {
        directory += '\0';
    }
    OsWriteLittleEndian<uint32_t>(&directory[strip],
                                  static_cast<uint32_t>(a_fileOffset + directory.size()));
    return directory;
}

// Reads a number at a position in a file. Returns 0 if the position is outside of the file.
template <std::unsigned_integral T>
static T ReadNumberAt(std::string_view a_fileContent, uint64_t a_offset)
{
    return a_offset + sizeof(T) > a_fileContent.size()
               ? 0
               : OsReadLittleEndian<T>(a_fileContent.data() + a_offset);
}

uint32_t OsReadTiffNumber(std::string_view a_fileContent, EOSTIFFTAG a_tag)
{
    const uint64_t directory = ReadNumberAt<uint32_t>(a_fileContent, sizeof(uint32_t));
    const uint16_t fields = ReadNumberAt<uint16_t>(a_fileContent, directory);
    for (uint16_t i = 0; i < fields; ++i) {
        const uint64_t field = directory + OsTiffDirectory::GetNextPageLinkOffset(i);
        if (ReadNumberAt<uint16_t>(a_fileContent, field) != a_tag) {
            continue;
        }
        const uint16_t type = ReadNumberAt<uint16_t>(a_fileContent, field + 2);
        const uint64_t count = ReadNumberAt<uint32_t>(a_fileContent, field + 4);
        const uint32_t value =
            ReadNumberAt<uint32_t>(a_fileContent, field + 8); // the value, or its offset
        switch (type) {
        case OS_TIFFTYPE_SHORT:
            return count > 2 ? ReadNumberAt<uint16_t>(a_fileContent, value) : value & UINT16_MAX;
        case OS_TIFFTYPE_LONG:
            return count > 1 ? ReadNumberAt<uint32_t>(a_fileContent, value) : value;
        case OS_TIFFTYPE_RATIONAL:
            return ReadNumberAt<uint32_t>(a_fileContent, value) /
                   std::max(ReadNumberAt<uint32_t>(a_fileContent, uint64_t{value} + 4), 1U);
        default:
            return 0;
        }
    }
    return 0;
}
