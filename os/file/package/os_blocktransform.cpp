// Sorts the rotations of a block by induced sorting, which is fast for any content.
//
// A rotation is identified by its start, which is a position in the block. The previous rotation is
// the one that starts one position earlier, and the next rotation starts one position later. A
// rotation is called low if it is smaller than the next rotation, otherwise high. A low rotation is
// called a valley if the previous rotation is high. So a valley is smaller than both the previous
// and the next rotation.
//
// If the valleys are already sorted, a sweep sorts all other rotations in two passes:
// - The first pass visits the rotations from the smallest to the largest. If the previous rotation
//   of a visited one is high, the pass adds that previous rotation to the sorted list.
// - The second pass visits the rotations from the largest to the smallest, and adds the low
//   rotations in the same way.
//
// The valleys are sorted as follows:
// - Sort them by their first symbol only, and run a sweep. The result is sorted by the text from
//   each valley to the next one.
// - Number the valleys in this order. Valleys with the same text up to the next valley get the same
//   number.
// - If some numbers are equal, write the numbers in the order of the block. This text has at most
//   half the length of the block. Sort its rotations recursively, which results in the order of the
//   valleys.

#include "os/file/package/os_blocktransform.h"

#include <algorithm>
#include <cstring>
#include <numeric>

// The tables for sorting the rotations of one text. Each level of the recursion has its own tables.
// The start of this file explains the terms.
struct OsRotationTables {
    // highs contains each rotation that is larger than the rotation that starts one position later.
    // lows contains the others. Both are grouped by the first symbol. Each group has room
    // for one more element, because SortRotationsFromValleys may write one too many.
    std::vector<uint32_t> highs, highBegin, highEnd;
    std::vector<uint32_t> lows, lowBegin, lowEnd;

    // The start of each valley. A valley is a rotation that is smaller than the previous and the
    // next rotation. The starts are in descending order, but 0, if present, comes first.
    std::vector<uint32_t> valleys;
    // The starts of the valleys, in the alphabetical order of the valleys. sorted[0] is unused.
    std::vector<uint32_t> sorted;
    // sortedEnd[s] is the index in `sorted` of the last valley that begins with the symbol s or a
    // smaller one.
    std::vector<uint32_t> sortedEnd;
    // For a valley that starts at p, lengths[p / 2] is the distance to the next valley, and
    // numbers[p / 2] is the number of the valley. Two valleys never start side by side.
    std::vector<uint32_t> lengths;
    std::vector<uint32_t> numbers;
    // The text for the next level of the recursion. It consists of the numbers of the valleys.
    std::vector<uint32_t> text;
};

namespace {

// A text whose rotations are all different. symbols contains the text twice in succession, so that
// each rotation can be read without a jump back to the start.
template <class Symbol>
struct Text {
    const Symbol* symbols;
    uint32_t length;
    uint32_t alphabet; // every symbol is less than this
};

// Finds the valleys of a text. The start of this file explains what a valley is. Also counts the
// rotations that begin with each symbol.
template <class Symbol>
void FindValleys(const Text<Symbol>& a_text, OsRotationTables& a_tables)
{
    const Symbol* const symbols = a_text.symbols;
    const uint32_t length = a_text.length;
    a_tables.highEnd.assign(a_text.alphabet, 0);
    a_tables.lowEnd.assign(a_text.alphabet, 0);
    a_tables.valleys.resize(length / 2 + 1);

    uint32_t first = 0; // the start of a rotation that is certainly high
    while (symbols[first] <= symbols[first + 1]) {
        ++first;
    }
    uint32_t valleys = 0;
    uint32_t isNextLow = 0;
    for (uint32_t start = first + length; start-- > first;) {
        const uint32_t isLow = symbols[start] < symbols[start + 1] + isNextLow;
        a_tables.valleys[valleys] = start + 1 < length ? start + 1 : start + 1 - length;
        valleys += isNextLow & ~isLow;
        a_tables.lowEnd[symbols[start]] += isLow;
        // At this stage, highEnd contains how many rotations begin with each symbol.
        // ComputeGroupBounds needs these numbers.
        ++a_tables.highEnd[symbols[start]];
        isNextLow = isLow;
    }
    a_tables.valleys.resize(valleys);
}

// Divides a_tables.highs and a_tables.lows into one group for each symbol. Call FindValleys first.
void ComputeGroupBounds(OsRotationTables& a_tables)
{
    const size_t alphabet = a_tables.highEnd.size();
    a_tables.highBegin.resize(alphabet);
    a_tables.lowBegin.resize(alphabet);
    uint32_t high = 0;
    uint32_t low = 0;
    for (size_t symbol = 0; symbol < alphabet; ++symbol) {
        const uint32_t lows = a_tables.lowEnd[symbol];
        a_tables.highBegin[symbol] = high;
        high += a_tables.highEnd[symbol] - lows + 1;
        low += lows + 1;
        a_tables.lowEnd[symbol] = low;
    }
    a_tables.highs.resize(high);
    a_tables.lows.resize(low);
}

// Uses the order of the valleys in a_tables.sorted to sort all rotations. The start of this file
// explains this sweep.
//
// Calls a_visit for each rotation, from the largest to the smallest, with three arguments: the
// start of the rotation, the symbol before this start, and whether the rotation is a valley.
template <class Symbol, class Take>
void SortRotationsFromValleys(const Text<Symbol>& a_text, OsRotationTables& a_tables,
                              const Take& a_visit)
{
    const Symbol* const symbols = a_text.symbols;
    const auto previous = [last = a_text.length - 1](uint32_t a_start) {
        return a_start == 0 ? last : a_start - 1;
    };
    a_tables.highEnd = a_tables.highBegin;
    a_tables.lowBegin = a_tables.lowEnd;
    uint32_t* const highs = a_tables.highs.data();
    uint32_t* const highEnd = a_tables.highEnd.data();
    const uint32_t* valley = a_tables.sorted.data() + 1;
    for (uint32_t symbol = 0; symbol < a_text.alphabet; ++symbol) {
        for (uint32_t i = a_tables.highBegin[symbol]; i < highEnd[symbol]; ++i) {
            const uint32_t start = previous(highs[i]);
            const uint32_t before = symbols[start];
            highs[highEnd[before]] = start;
            highEnd[before] += before >= symbol;
        }
        for (; valley <= a_tables.sorted.data() + a_tables.sortedEnd[symbol]; ++valley) {
            const uint32_t start = previous(*valley);
            highs[highEnd[symbols[start]]++] = start;
        }
    }
    uint32_t* const lows = a_tables.lows.data();
    uint32_t* const lowBegin = a_tables.lowBegin.data();
    for (uint32_t symbol = a_text.alphabet; symbol-- > 0;) {
        for (uint32_t i = a_tables.lowEnd[symbol]; i-- > lowBegin[symbol];) {
            const uint32_t start = previous(lows[i]);
            const uint32_t before = symbols[start];
            a_visit(lows[i], before, before > symbol);
            lows[lowBegin[before] - 1] = start;
            lowBegin[before] -= before <= symbol;
        }
        for (uint32_t i = highEnd[symbol]; i-- > a_tables.highBegin[symbol];) {
            const uint32_t start = previous(highs[i]);
            const uint32_t before = symbols[start];
            a_visit(highs[i], before, false);
            lows[lowBegin[before] - 1] = start;
            lowBegin[before] -= before < symbol;
        }
    }
}

template <class Symbol>
void SortValleysByFirstSymbol(const Text<Symbol>& a_text, OsRotationTables& a_tables)
{
    std::vector<uint32_t>& end = a_tables.sortedEnd;
    end.assign(a_text.alphabet + 1, 0);
    for (const uint32_t valley : a_tables.valleys) {
        ++end[a_text.symbols[valley] + 1];
    }
    std::partial_sum(end.begin(), end.end(), end.begin());
    a_tables.sorted.resize(a_tables.valleys.size() + 1);
    for (const uint32_t valley : a_tables.valleys) {
        a_tables.sorted[++end[a_text.symbols[valley]]] = valley;
    }
}

// Numbers the valleys in sorted order. Valleys with the same text up to the next valley get the
// same number. Returns how many different numbers there are.
template <class Symbol>
uint32_t NumberValleys(const Text<Symbol>& a_text, OsRotationTables& a_tables)
{
    a_tables.lengths.resize(a_text.length / 2 + 1);
    a_tables.numbers.resize(a_text.length / 2 + 1);
    uint32_t next = a_tables.valleys.back();
    for (const uint32_t valley : a_tables.valleys) {
        a_tables.lengths[valley / 2] =
            next > valley ? next - valley : next + a_text.length - valley;
        next = valley;
    }
    uint32_t number = 0;
    uint32_t last = a_tables.sorted[1];
    for (size_t row = 1; row < a_tables.sorted.size(); ++row) {
        const uint32_t valley = a_tables.sorted[row];
        const uint32_t length = a_tables.lengths[valley / 2];
        const Symbol* const text = a_text.symbols + valley;
        number += length != a_tables.lengths[last / 2] ||
                  !std::equal(text, text + length + 1, a_text.symbols + last);
        a_tables.numbers[valley / 2] = number;
        last = valley;
    }
    return number + 1;
}

using Levels = std::vector<std::unique_ptr<OsRotationTables>>;

// Sorts the valleys of a text. Pass the result to SortRotationsFromValleys. a_depth is 0, except in
// recursive calls.
template <class Symbol>
OsRotationTables& SortValleys(const Text<Symbol>& a_text, Levels& a_levels, size_t a_depth)
{
    if (a_levels.size() == a_depth) {
        a_levels.push_back(std::make_unique<OsRotationTables>());
    }
    OsRotationTables& level = *a_levels[a_depth];
    FindValleys(a_text, level);
    ComputeGroupBounds(level);
    SortValleysByFirstSymbol(a_text, level);
    const uint32_t count = static_cast<uint32_t>(level.valleys.size());
    // SortRotationsFromValleys reads level.sorted completely before it calls the lambda. So the
    // lambda may overwrite level.sorted.
    uint32_t row = count;
    SortRotationsFromValleys(a_text, level, [&](uint32_t a_start, uint32_t, bool a_isValley) {
        level.sorted[row] = a_start;
        row -= a_isValley;
    });

    const uint32_t numbers = NumberValleys(a_text, level);
    if (numbers == count) {
        return level;
    }
    level.text.resize(2 * size_t{count});
    for (uint32_t i = 0; i < count; ++i) {
        level.text[i] = level.text[i + count] = level.numbers[level.valleys[count - 1 - i] / 2];
    }
    const Text<uint32_t> text = {level.text.data(), count, numbers};
    row = count;
    SortRotationsFromValleys(text, SortValleys(text, a_levels, a_depth + 1),
                             [&](uint32_t a_index, uint32_t, bool) {
                                 level.sorted[row--] = level.valleys[count - 1 - a_index];
                             });
    return level;
}

// Returns the length of the shortest text that forms the complete block when it is repeated.
uint32_t FindPeriod(const uint8_t* a_block, uint32_t a_length)
{
    uint32_t period = a_length;
    uint32_t rest = a_length;
    for (uint32_t factor = 2; rest > 1; ++factor) {
        if (factor * factor > rest) {
            factor = rest;
        }
        for (; rest % factor == 0; rest /= factor) {
            const uint32_t shift = period / factor;
            if (std::memcmp(a_block, a_block + shift, a_length - shift) == 0) {
                period = shift;
            }
        }
    }
    return period;
}

} // namespace

OsBlockTransform::OsBlockTransform() = default;
OsBlockTransform::~OsBlockTransform() = default;

uint32_t OsBlockTransform::BWTTransform(uint8_t* a_out, const uint8_t* a_block, uint32_t a_length)
{
    if (a_length == 1) {
        *a_out = *a_block;
        return 1; // the file format requires this row for a single byte
    }
    // If the block consists of copies of a shorter text, only the rotations of this text are
    // sorted. The result for each rotation is then written once for each copy.
    const uint32_t period = FindPeriod(a_block, a_length);
    const uint32_t repeats = a_length / period;
    if (period == 1) {
        std::memset(a_out, *a_block, a_length);
        return 0;
    }
    m_text.assign(a_block, a_block + period);
    m_text.insert(m_text.end(), a_block, a_block + period);
    uint32_t primary = 0;
    uint8_t* out = a_out + a_length;
    const Text<uint8_t> text = {m_text.data(), period, 256};
    SortRotationsFromValleys(
        text, SortValleys(text, m_levels, 0), [&](uint32_t a_start, uint32_t a_before, bool) {
            out -= repeats;
            std::memset(out, static_cast<int>(a_before), repeats);
            primary = a_start == 0 ? static_cast<uint32_t>(out - a_out) : primary;
        });
    return primary;
}

// Restores the original block from the transformed block a_bytes.
//
// Example: the original block is "ban". Its sorted rotations are "anb", "ban" and "nba". a_bytes
// contains their last bytes, "bna". a_row is 1, the index of "ban".
//
// The last loop visits the rotations "anb", "nba" and "ban", in this order. Their last bytes are
// the original block.
bool OsBlockTransform::BWTUntransform(uint8_t* a_out, const uint8_t* a_bytes, uint32_t a_length,
                                      uint32_t a_row)
{
    const bool isSingle = a_length == 1 && a_row == 1;
    if (a_row >= a_length && !isSingle) {
        return a_length == 0;
    }
    uint32_t places[256 + 1] = {};
    for (uint32_t i = 0; i < a_length; ++i) {
        ++places[a_bytes[i] + 1];
    }
    std::partial_sum(places, places + 256, places);
    m_nextRows.resize(a_length);
    for (uint32_t i = 0; i < a_length; ++i) {
        m_nextRows[places[a_bytes[i]]++] = i;
    }
    uint32_t row = isSingle ? 0 : a_row;
    for (uint32_t i = 0; i < a_length; ++i) {
        row = m_nextRows[row];
        a_out[i] = a_bytes[row];
    }
    return true;
}
