// OsTiffDirectory: the directory of a TIFF page. Its fields describe the image.

#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

enum EOSTIFFTAG : uint16_t {
    OS_TIFFTAG_NEWSUBFILETYPE = 254,
    OS_TIFFTAG_SUBFILETYPE = 255,
    OS_TIFFTAG_WIDTH = 256,
    OS_TIFFTAG_HEIGHT = 257,
    OS_TIFFTAG_BITSPERSAMPLE = 258,
    OS_TIFFTAG_COMPRESSION = 259,
    OS_TIFFTAG_PHOTOMETRIC = 262,
    OS_TIFFTAG_FILLORDER = 266,
    OS_TIFFTAG_STRIPOFFSETS = 273,
    OS_TIFFTAG_SAMPLESPERPIXEL = 277,
    OS_TIFFTAG_ROWSPERSTRIP = 278,
    OS_TIFFTAG_STRIPBYTECOUNTS = 279,
    OS_TIFFTAG_XRESOLUTION = 282,
    OS_TIFFTAG_YRESOLUTION = 283,
    OS_TIFFTAG_T4OPTIONS = 292,
    OS_TIFFTAG_T6OPTIONS = 293,
    OS_TIFFTAG_RESOLUTIONUNIT = 296,
    OS_TIFFTAG_JPEGPROC = 512,
    OS_TIFFTAG_YCBCRSUBSAMPLING = 530,
    OS_TIFFTAG_REFERENCEBLACKWHITE = 532,
    OS_TIFFTAG_ICCPROFILE = 34675,
};
enum EOSTIFFTYPE : uint16_t {
    OS_TIFFTYPE_SHORT = 3,
    OS_TIFFTYPE_LONG = 4,
    OS_TIFFTYPE_RATIONAL = 5, // fraction: numerator, then denominator
    OS_TIFFTYPE_UNDEFINED = 7,
};
enum EOSTIFFCOMPRESSION : uint16_t {
    OS_TIFFCOMPRESSION_NONE = 1,
    OS_TIFFCOMPRESSION_GROUP4 = 4,
    OS_TIFFCOMPRESSION_OLDJPEG = 6,
    OS_TIFFCOMPRESSION_JPEG = 7,
};

// The first bytes of a TIFF file. The directory of the first page follows immediately. All numbers
// in the file are little-endian, and all offsets have 32 bits.
inline constexpr std::string_view g_osTiffFileHeader("II\x2A\0\x08\0\0\0", 8);

class OsTiffDirectory {
public:
    // Adds a field. The fields must be added in ascending order of their tags.
    void Add(EOSTIFFTAG a_tag, EOSTIFFTYPE a_type, const std::vector<uint32_t>& a_numbers);
    void AddBytes(EOSTIFFTAG a_tag, std::string_view a_bytes);

    // Returns the position in a directory at which the offset of the next directory is stored.
    // a_fieldCount is the number of fields.
    static constexpr size_t GetNextPageLinkOffset(size_t a_fieldCount)
    {
        return sizeof(uint16_t) + a_fieldCount * ms_fieldBytes;
    }

    // Returns the directory, followed by the data that its fields refer to. a_fileOffset is the
    // offset in the file at which the result will be written. The image data must follow
    // immediately.
    std::string ToBytes(uint32_t a_fileOffset) const;

private:
    static constexpr size_t ms_fieldBytes = 12;

    struct Field {
        EOSTIFFTAG tag;
        EOSTIFFTYPE type;
        uint32_t count;
        std::string bytes;
    };
    std::vector<Field> m_fields;
};

// Returns the first number of a field in the first directory of a TIFF file, or 0 if there is no
// such field. The decimal places of fractions are cut off.
uint32_t OsReadTiffNumber(std::string_view a_fileContent, EOSTIFFTAG a_tag);
