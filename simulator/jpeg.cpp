#include "simulator/jpeg.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <vector>

#include "simulator/bitwriter.h"

// The quantization table for quality 50, row by row. The table is meant for brightness, but this
// encoder also uses it for colors.
static constexpr uint8_t s_steps[64] = {
    16, 11, 10, 16, 24,  40,  51,  61,  12, 12, 14, 19, 26,  58,  60,  55,
    14, 13, 16, 24, 40,  57,  69,  56,  14, 17, 22, 29, 51,  87,  80,  62,
    18, 22, 37, 56, 68,  109, 103, 77,  24, 35, 55, 64, 81,  104, 113, 92,
    49, 64, 78, 87, 103, 121, 120, 101, 72, 92, 95, 98, 112, 100, 103, 99};
static constexpr uint8_t s_zigzag[64] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  12, 19, 26, 33, 40, 48,
    41, 34, 27, 20, 13, 6,  7,  14, 21, 28, 35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23,
    30, 37, 44, 51, 58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// A Huffman table in the format of the file: the number of codes of each length, and the values of
// the codes.
struct CodeTable {
    std::string_view counts;
    std::string_view values;
};
using namespace std::literals;
static constexpr CodeTable s_firsts = {"\0\1\5\1\1\1\1\1\1\0\0\0\0\0\0\0"sv,
                                       "\0\1\2\3\4\5\6\7\x8\x9\xA\xB"sv};
static constexpr CodeTable s_others = {
    "\0\2\1\3\3\2\4\3\5\5\4\4\0\0\1\x7D"sv,
    "\x01\x02\x03\x00\x04\x11\x05\x12\x21\x31\x41\x06\x13\x51\x61\x07\x22\x71\x14\x32\x81\x91\xA1"
    "\x08\x23\x42\xB1\xC1\x15\x52\xD1\xF0\x24\x33\x62\x72\x82\x09\x0A\x16\x17\x18\x19\x1A\x25\x26"
    "\x27\x28\x29\x2A\x34\x35\x36\x37\x38\x39\x3A\x43\x44\x45\x46\x47\x48\x49\x4A\x53\x54\x55\x56"
    "\x57\x58\x59\x5A\x63\x64\x65\x66\x67\x68\x69\x6A\x73\x74\x75\x76\x77\x78\x79\x7A\x83\x84\x85"
    "\x86\x87\x88\x89\x8A\x92\x93\x94\x95\x96\x97\x98\x99\x9A\xA2\xA3\xA4\xA5\xA6\xA7\xA8\xA9\xAA"
    "\xB2\xB3\xB4\xB5\xB6\xB7\xB8\xB9\xBA\xC2\xC3\xC4\xC5\xC6\xC7\xC8\xC9\xCA\xD2\xD3\xD4\xD5\xD6"
    "\xD7\xD8\xD9\xDA\xE1\xE2\xE3\xE4\xE5\xE6\xE7\xE8\xE9\xEA\xF1\xF2\xF3\xF4\xF5\xF6\xF7\xF8\xF9"
    "\xFA"sv};

static constexpr std::array<BitCode, 256> CreateHuffmanCodes(const CodeTable& a_table)
{
    std::array<BitCode, 256> codes;
    uint32_t next = 0;
    size_t value = 0;
    for (int length = 1; length <= 16; ++length) {
        for (char count = a_table.counts[static_cast<size_t>(length - 1)]; count > 0; --count) {
            codes[static_cast<uint8_t>(a_table.values[value++])] = {next++, length};
        }
        next <<= 1;
    }
    return codes;
}
static constexpr std::array<BitCode, 256> s_firstCodes = CreateHuffmanCodes(s_firsts);
static constexpr std::array<BitCode, 256> s_otherCodes = CreateHuffmanCodes(s_others);
static constexpr uint8_t s_endOfBlock = 0x00;
static constexpr uint8_t s_sixteenZeros = 0xF0;

// Returns the factor by which Transform multiplies the coefficient of a frequency.
static double GetTransformScale(int a_frequency)
{
    return a_frequency == 0 ? 1 : std::cos(a_frequency * M_PI / 16) * M_SQRT2;
}

JpegEncoder::JpegEncoder(int a_width, int a_height, int a_dpi, bool a_isColor, int a_quality)
    : m_width(a_width), m_height(a_height), m_dpi(a_dpi), m_componentCount(a_isColor ? 3 : 1)
{
    const int quality = std::clamp(a_quality, 1, 100);
    const int percent = quality < 50 ? 5000 / quality : 200 - 2 * quality;
    for (int index = 0; index < 64; ++index) {
        const int step = std::clamp((s_steps[index] * percent + 50) / 100, 1, 255);
        m_quantization[index] = static_cast<uint8_t>(step);
        m_factors[index] = static_cast<float>(
            1 / (8 * step * GetTransformScale(index / 8) * GetTransformScale(index % 8)));
    }
}

static std::string ToBigEndian16(int a_number)
{
    return {static_cast<char>(a_number >> 8), static_cast<char>(a_number)};
}

static std::string CreateSegment(char a_marker, const std::string& a_content)
{
    return std::string("\xFF") + a_marker + ToBigEndian16(static_cast<int>(a_content.size()) + 2) +
           a_content;
}

static std::string CreateCodeTableSegment(char a_tableId, const CodeTable& a_table)
{
    return CreateSegment('\xC4',
                         a_tableId + std::string(a_table.counts) + std::string(a_table.values));
}

std::string JpegEncoder::Header() const
{
    const bool isColor = m_componentCount == 3;
    std::string steps(1, '\0');
    for (const uint8_t index : s_zigzag) {
        steps += static_cast<char>(m_quantization[index]);
    }
    std::string frame = "\x08" + ToBigEndian16(m_height) + ToBigEndian16(m_width) +
                        static_cast<char>(m_componentCount);
    std::string scan(1, static_cast<char>(m_componentCount));
    for (int part = 1; part <= m_componentCount; ++part) {
        // The brightness (part 1) has twice as many rows and columns as the two color components.
        frame += {static_cast<char>(part), isColor && part == 1 ? '\x22' : '\x11', '\0'};
        scan += {static_cast<char>(part), '\0'};
    }
    const int unit = isColor ? 16 : 8;
    return "\xFF\xD8" +
           CreateSegment('\xE0',
                         "JFIF\0\1\1\1"s + ToBigEndian16(m_dpi) + ToBigEndian16(m_dpi) + "\0\0"s) +
           CreateSegment('\xDB', steps) + CreateSegment('\xC0', frame) +
           CreateCodeTableSegment('\x00', s_firsts) + CreateCodeTableSegment('\x10', s_others) +
           CreateSegment('\xDD', ToBigEndian16((m_width + unit - 1) / unit)) +
           CreateSegment('\xDA', scan + "\0\x3F\0"s);
}

// The brightness of the pixels in one row of blocks and, for color images, two color components.
// Four pixels share the values of the color components.
struct JpegEncoder::Planes {
    int width; // the width of the first component; the others have half the width and height
    std::vector<float> parts[3];
};

JpegEncoder::Planes JpegEncoder::SplitComponents(const char* a_rows, int a_count) const
{
    const int unit = m_componentCount == 3 ? 16 : 8;
    const int width = (m_width + unit - 1) / unit * unit;
    const auto size = static_cast<size_t>(width * unit);
    Planes planes = {width, {std::vector<float>(size), {}, {}}};
    if (m_componentCount == 3) {
        planes.parts[1].resize(size / 4);
        planes.parts[2].resize(size / 4);
    }
    for (int y = 0; y < unit; ++y) {
        // Pixels beyond the edges of the image repeat the last pixel.
        const char* row = a_rows + static_cast<size_t>(std::min(y, a_count - 1)) *
                                       static_cast<size_t>(m_width * m_componentCount);
        float* bright = &planes.parts[0][static_cast<size_t>(y * width)];
        for (int x = 0; x < width; ++x) {
            const char* pixel = row + std::min(x, m_width - 1) * m_componentCount;
            const auto value = [pixel](int part) {
                return static_cast<float>(static_cast<uint8_t>(pixel[part]));
            };
            if (m_componentCount == 1) {
                bright[x] = value(0) - 128;
                continue;
            }
            const float red = value(0);
            const float green = value(1);
            const float blue = value(2);
            const auto color = static_cast<size_t>(y / 2 * (width / 2) + x / 2);
            bright[x] = 0.299F * red + 0.587F * green + 0.114F * blue - 128;
            planes.parts[1][color] += (-0.1687F * red - 0.3313F * green + 0.5F * blue) / 4;
            planes.parts[2][color] += (0.5F * red - 0.4187F * green - 0.0813F * blue) / 4;
        }
    }
    return planes;
}

// Transforms eight values to the coefficients of eight frequencies (fast DCT by Arai, Agui and
// Nakajima). The coefficients must be multiplied by m_factors.
static void Transform(float* a_values, int a_step)
{
    float sum[4];
    float difference[4];
    for (int i = 0; i < 4; ++i) {
        sum[i] = a_values[i * a_step] + a_values[(7 - i) * a_step];
        difference[i] = a_values[i * a_step] - a_values[(7 - i) * a_step];
    }
    const float outer = sum[0] + sum[3];
    const float inner = sum[1] + sum[2];
    const float slope = sum[0] - sum[3];
    const float turned = (sum[1] - sum[2] + slope) * 0.707106781F;
    a_values[0] = outer + inner;
    a_values[4 * a_step] = outer - inner;
    a_values[2 * a_step] = slope + turned;
    a_values[6 * a_step] = slope - turned;

    const float low = difference[3] + difference[2];
    const float middle = (difference[2] + difference[1]) * 0.707106781F;
    const float high = difference[1] + difference[0];
    const float shared = (low - high) * 0.382683433F;
    const float lowTurned = 0.541196100F * low + shared;
    const float highTurned = 1.306562965F * high + shared;
    const float plus = difference[0] + middle;
    const float minus = difference[0] - middle;
    a_values[5 * a_step] = minus + lowTurned;
    a_values[3 * a_step] = minus - lowTurned;
    a_values[1 * a_step] = plus + highTurned;
    a_values[7 * a_step] = plus - highTurned;
}

// Writes a number that follows a_zeroCount zeros: first a code for a_zeroCount and the number of
// bits, then the bits. A negative number is written as the lowest bits of a_value - 1.
static void WriteCoefficient(BitWriter* a_bits, const std::array<BitCode, 256>& a_codes,
                             int a_zeroCount, int a_value)
{
    const int length = std::bit_width(static_cast<uint32_t>(std::abs(a_value)));
    const int bits = a_value < 0 ? a_value + (1 << length) - 1 : a_value;
    a_bits->AppendCode(a_codes[static_cast<size_t>(a_zeroCount << 4 | length)]);
    a_bits->AppendCode({static_cast<uint32_t>(bits), length});
}

static void WriteBlock(BitWriter* a_bits, const std::array<int, 64>& a_block, int a_previousFirst)
{
    WriteCoefficient(a_bits, s_firstCodes, 0, a_block[0] - a_previousFirst);
    int zeros = 0;
    for (size_t index = 1; index < 64; ++index) {
        const int value = a_block[s_zigzag[index]];
        if (value == 0) {
            ++zeros;
            continue;
        }
        for (; zeros >= 16; zeros -= 16) {
            a_bits->AppendCode(s_otherCodes[s_sixteenZeros]);
        }
        WriteCoefficient(a_bits, s_otherCodes, zeros, value);
        zeros = 0;
    }
    if (zeros > 0) {
        a_bits->AppendCode(s_otherCodes[s_endOfBlock]);
    }
}

std::string JpegEncoder::CompressBlockRow(const Planes& a_planes) const
{
    BitWriter bits;
    int before[3] = {};
    const auto put = [&](int part, int x, int y) {
        const int width = part == 0 ? a_planes.width : a_planes.width / 2;
        std::array<float, 64> block;
        for (int row = 0; row < 8; ++row) {
            const float* from = &a_planes.parts[part][static_cast<size_t>((y + row) * width + x)];
            std::copy(from, from + 8, &block[static_cast<size_t>(row * 8)]);
            Transform(&block[static_cast<size_t>(row * 8)], 1);
        }
        for (size_t column = 0; column < 8; ++column) {
            Transform(&block[column], 8);
        }
        std::array<int, 64> told;
        for (size_t index = 0; index < 64; ++index) {
            told[index] = static_cast<int>(std::lround(block[index] * m_factors[index]));
        }
        WriteBlock(&bits, told, before[part]);
        before[part] = told[0];
    };
    for (int x = 0; x < a_planes.width; x += m_componentCount == 3 ? 16 : 8) {
        put(0, x, 0);
        if (m_componentCount == 3) {
            put(0, x + 8, 0);
            put(0, x, 8);
            put(0, x + 8, 8);
            put(1, x / 2, 0);
            put(2, x / 2, 0);
        }
    }
    bits.CompleteByte(true);
    return bits.TakeBytes();
}

std::string JpegEncoder::CompressRows(const std::string& a_rows, int a_first) const
{
    const int unit = m_componentCount == 3 ? 16 : 8;
    const auto bytes = static_cast<size_t>(m_width * m_componentCount);
    const int count = static_cast<int>(a_rows.size() / bytes);
    std::string result;
    for (int row = 0; row < count; row += unit) {
        const int index = (a_first + row) / unit;
        // Begin with a restart marker, so that these rows don't depend on earlier ones.
        if (index > 0) {
            result += '\xFF';
            result += static_cast<char>(0xD0 + (index - 1) % 8);
        }
        const char* rows = a_rows.data() + static_cast<size_t>(row) * bytes;
        for (const char byte :
             CompressBlockRow(SplitComponents(rows, std::min(unit, count - row)))) {
            result += byte;
            if (byte == '\xFF') {
                result += '\0'; // otherwise, the byte 0xFF would begin a marker
            }
        }
    }
    return result;
}
