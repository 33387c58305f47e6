/*
 * Compresses bitonal images with the Group 4 fax method, which describes each row by its
 * differences from the row above. EncodeGroup4 turns each row into a list of color changes with
 * FindColorChanges, and CompressRow compares this list with the previous one and appends codes to
 * a BitWriter. The code tables are written as text and parsed at compile time. Since the rows
 * depend on each other, they must be encoded from top to bottom.
 */
#include "simulator/group4.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <string_view>
#include <vector>

#include "simulator/bitwriter.h"

// The codes for runs of 0 to 63 pixels, followed by those for 64, 128, ... 1728 pixels.
static constexpr std::string_view s_white =
    "00110101 000111 0111 1000 1011 1100 1110 1111 10011 10100 00111 01000 001000 000011 "
    "110100 110101 101010 101011 0100111 0001100 0001000 0010111 0000011 0000100 0101000 "
    "0101011 0010011 0100100 0011000 00000010 00000011 00011010 00011011 00010010 00010011 "
    "00010100 00010101 00010110 00010111 00101000 00101001 00101010 00101011 00101100 "
    "00101101 00000100 00000101 00001010 00001011 01010010 01010011 01010100 01010101 "
    "00100100 00100101 01011000 01011001 01011010 01011011 01001010 01001011 00110010 "
    "00110011 00110100 11011 10010 010111 0110111 00110110 00110111 01100100 01100101 "
    "01101000 01100111 011001100 011001101 011010010 011010011 011010100 011010101 011010110 "
    "011010111 011011000 011011001 011011010 011011011 010011000 010011001 010011010 011000 "
    "010011011";
// Must have the same order as s_white, because WriteRun uses the same index for both colors.
static constexpr std::string_view s_black =
    "0000110111 010 11 10 011 0011 0010 00011 000101 000100 0000100 0000101 0000111 00000100 "
    "00000111 000011000 0000010111 0000011000 0000001000 00001100111 00001101000 00001101100 "
    "00000110111 00000101000 00000010111 00000011000 000011001010 000011001011 000011001100 "
    "000011001101 000001101000 000001101001 000001101010 000001101011 000011010010 "
    "000011010011 000011010100 000011010101 000011010110 000011010111 000001101100 "
    "000001101101 000011011010 000011011011 000001010100 000001010101 000001010110 "
    "000001010111 000001100100 000001100101 000001010010 000001010011 000000100100 "
    "000000110111 000000111000 000000100111 000000101000 000001011000 000001011001 "
    "000000101011 000000101100 000001011010 000001100110 000001100111 0000001111 000011001000 "
    "000011001001 000001011011 000000110011 000000110100 000000110101 0000001101100 "
    "0000001101101 0000001001010 0000001001011 0000001001100 0000001001101 0000001110010 "
    "0000001110011 0000001110100 0000001110101 0000001110110 0000001110111 0000001010010 "
    "0000001010011 0000001010100 0000001010101 0000001011010 0000001011011 0000001100100 "
    "0000001100101";
// The codes for runs of 1792 to 2560 pixels of either color.
static constexpr std::string_view s_long =
    "00000001000 00000001100 00000001101 000000010010 000000010011 000000010100 000000010101 "
    "000000010110 000000010111 000000011100 000000011101 000000011110 000000011111";

// Leading zeros count only in the length: "0001" becomes the bits 1 with the length 4.
static constexpr BitCode ParseCode(std::string_view a_bits)
{
    BitCode code;
    for (const char bit : a_bits) {
        code = {code.bits << 1 | (bit == '1'), code.length + 1};
    }
    return code;
}

static constexpr int s_maxRunLength = 2560;
using RunCodes = std::array<BitCode, 64 + s_maxRunLength / 64>;

// Puts s_long after the codes of the color, which continues the steps of 64. A code too many would
// stop the compilation, but a missing one would leave an entry with the length 0.
static constexpr RunCodes ParseRunCodes(std::string_view a_color)
{
    RunCodes codes;
    size_t index = 0;
    for (std::string_view rest : {a_color, s_long}) {
        while (!rest.empty()) {
            const size_t end = std::min(rest.find(' '), rest.size());
            codes[index++] = ParseCode(rest.substr(0, end));
            // The last code has no space after it, so the length to remove is limited.
            rest.remove_prefix(std::min(end + 1, rest.size()));
        }
    }
    return codes;
}
static constexpr RunCodes s_codes[] = {ParseRunCodes(s_white), ParseRunCodes(s_black)};

static constexpr BitCode s_pass = ParseCode("0001");
static constexpr BitCode s_horizontal = ParseCode("001");
// The index is the distance from the change above plus 3: index 0 is three pixels to the left, and
// index 3 is the same position.
static constexpr BitCode s_vertical[] = {
    ParseCode("0000010"), ParseCode("000010"), ParseCode("010"),    ParseCode("1"),
    ParseCode("011"),     ParseCode("000011"), ParseCode("0000011")};
static constexpr BitCode s_endOfLine = ParseCode("000000000001");

// Writes multiples of 64 first and then the remainder, which is needed even if it is 0, because it
// ends the run. For 5000 pixels these are the codes for 2560, 2432 and 8.
static void WriteRun(BitWriter* a_bits, int a_length, bool a_isBlack)
{
    const RunCodes& codes = s_codes[a_isBlack ? 1 : 0];
    // Up to 2623 pixels, one multiple of 64 and a remainder are enough.
    for (; a_length > s_maxRunLength + 63; a_length -= s_maxRunLength) {
        a_bits->AppendCode(codes.back());
    }
    if (a_length >= 64) {
        a_bits->AppendCode(codes[static_cast<size_t>(63 + a_length / 64)]);
    }
    a_bits->AppendCode(codes[static_cast<size_t>(a_length % 64)]);
}

// Finds the positions at which the color changes in a row, and adds four elements with the value
// a_width for CompressRow. For example, 2 white, 3 black and 3 white pixels result in 2, 5, 8, 8,
// 8, 8.
static void FindColorChanges(std::string_view a_row, int a_width, std::vector<int>* a_positions)
{
    a_positions->clear();
    // A row starts as if a white pixel preceded it, so a black first pixel is a change at position
    // 0.
    uint8_t last = 0;
    for (size_t index = 0; index < a_row.size(); ++index) {
        const auto black = static_cast<uint8_t>(~a_row[index]);
        // A bit is 1 if the pixel differs from its left neighbor; `last` supplies the neighbor
        // from the previous byte. For the byte 11000111, `black` is 00111000 and `changes` is
        // 00100100, which gives the positions 2 and 5.
        auto changes = static_cast<uint8_t>(black ^ (black >> 1 | last << 7));
        last = black & 1;
        while (changes != 0) {
            const int bit = std::countl_zero(changes);
            a_positions->push_back(static_cast<int>(index) * 8 + bit);
            changes &= static_cast<uint8_t>(~(0x80 >> bit));
        }
    }
    // Removes changes in the unused bits at the end of the row.
    while (!a_positions->empty() && a_positions->back() >= a_width) {
        a_positions->pop_back();
    }
    // CompressRow reads next + 1 and above + 1 without checking the size, and can get as far as
    // the third of these elements.
    a_positions->insert(a_positions->end(), 4, a_width);
}

// Compresses a row by writing how its changes of color differ from those in the row above.
static void CompressRow(BitWriter* a_bits, const std::vector<int>& a_changesAbove,
                        const std::vector<int>& a_changes, int a_width)
{
    // The position up to which the row has been compressed. -1 means that nothing has been written
    // yet.
    int from = -1;
    // The index of the next change in a_changes. An odd index is a change from black to white.
    size_t next = 0;
    // The color change `next` is compared with the color change at this index in a_changesAbove.
    size_t above = 0;
    while (from < a_width) {
        const bool isBlack = next % 2 == 1;
        // Keeps `above` even or odd like `next`, so that changes in the same direction are
        // compared. It also steps back: if the change above at index 2 is at 5 and the last change
        // was at 3, index 1 at 4 may still be ahead.
        above = (above > 1 ? above - 2 : 0) / 2 * 2 + next % 2;
        while (a_changesAbove[above] <= from && a_changesAbove[above] < a_width) {
            above += 2;
        }
        const int distance = a_changes[next] - a_changesAbove[above];
        // Must be tested before the distance. If the changes above are at 4 and 5 and the next one
        // is at 6, the distance is only 2, but the run above has already ended. `next` stays,
        // since the color doesn't change.
        if (a_changesAbove[above + 1] < a_changes[next]) {
            a_bits->AppendCode(s_pass);
            from = a_changesAbove[above + 1];
        } else if (std::abs(distance) <= 3) {
            a_bits->AppendCode(s_vertical[distance + 3]);
            from = a_changes[next++];
        } else {
            // Writes two runs. If 2 white, 3 black and 3 white pixels are below a white row, the
            // distance is 2 - 8 = -6, so the runs 2 and 3 are written and `from` becomes 5. The
            // change at 8 then has the distance 0.
            a_bits->AppendCode(s_horizontal);
            WriteRun(a_bits, a_changes[next] - (from < 0 ? 0 : from), isBlack);
            WriteRun(a_bits, a_changes[next + 1] - a_changes[next], !isBlack);
            from = a_changes[next + 1];
            next += 2;
        }
    }
}

// a_rows must consist of complete rows of (a_width + 7) / 8 bytes, in which 1 is white, and
// a_width must be positive.
std::string EncodeGroup4(const std::string& a_rows, int a_width)
{
    const auto bytes = static_cast<size_t>((a_width + 7) / 8);
    BitWriter bits;
    // The first row is compared with an imaginary white row.
    std::vector<int> above(4, a_width);
    std::vector<int> row;
    for (size_t at = 0; at < a_rows.size(); at += bytes) {
        FindColorChanges(std::string_view(a_rows).substr(at, bytes), a_width, &row);
        CompressRow(&bits, above, row, a_width);
        // The current row becomes the one above. The old list is cleared by FindColorChanges, and
        // its memory is used again.
        above.swap(row);
    }
    // Two of these codes mark the end of the image, so even an image without rows results in three
    // bytes.
    bits.AppendCode(s_endOfLine);
    bits.AppendCode(s_endOfLine);
    bits.CompleteByte(false);
    return bits.TakeBytes();
}
