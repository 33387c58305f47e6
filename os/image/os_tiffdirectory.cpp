// Lays out the directories of TIFF pages.

#include "os/image/os_tiffdirectory.h"

#include "os/base/os_bytes.h"

template <std::unsigned_integral T>
static void Append(std::string* a_bytes, std::type_identity_t<T> a_number)
{
    const size_t place = a_bytes->size();
    a_bytes->resize(place + sizeof(T));
    OsWriteNumber<T>(a_bytes->data() + place, a_number);
}

void OsTiffDirectory::Add(EOSTIFFTAG a_tag, EOSTIFFTYPE a_type,
                          const std::vector<uint32_t>& a_numbers)
{
    const size_t count = a_numbers.size() / (a_type == OS_TIFFTYPE_RATIONAL ? 2 : 1);
    Field field = {a_tag, a_type, static_cast<uint32_t>(count), {}};
    for (const uint32_t number : a_numbers) {
        if (a_type == OS_TIFFTYPE_SHORT) {
            Append<uint16_t>(&field.bytes, static_cast<uint16_t>(number));
        } else {
            Append<uint32_t>(&field.bytes, number);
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
    constexpr size_t fieldBytes = 12;
    constexpr size_t inlineBytes = 4; // longer values stand behind the directory
    const size_t behindPlace = a_place + sizeof(uint16_t) + m_fields.size() * fieldBytes + 4;
    std::string directory;
    std::string behind;
    size_t strip = 0;
    Append<uint16_t>(&directory, static_cast<uint16_t>(m_fields.size()));
    for (const Field& field : m_fields) {
        Append<uint16_t>(&directory, field.tag);
        Append<uint16_t>(&directory, field.type);
        Append<uint32_t>(&directory, field.count);
        if (field.tag == OS_TIFFTAG_STRIPOFFSETS) {
            strip = directory.size();
        }
        if (field.bytes.size() > inlineBytes) {
            Append<uint32_t>(&directory, static_cast<uint32_t>(behindPlace + behind.size()));
            behind += field.bytes;
        } else {
            directory += field.bytes;
            directory.append(inlineBytes - field.bytes.size(), '\0');
        }
    }
    Append<uint32_t>(&directory, 0); // no further page
    directory += behind;
    // A colour profile, which stands last, may have any length.
    while (m_fields.back().type == OS_TIFFTYPE_UNDEFINED && (a_place + directory.size()) % 4 != 0) {
        directory += '\0';
    }
    OsWriteNumber<uint32_t>(&directory[strip], static_cast<uint32_t>(a_place + directory.size()));
    return directory;
}
