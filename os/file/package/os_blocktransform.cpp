// Sorts the rotations of a block in a time that grows with its length alone, whatever it holds.
//
// A rotation is known by where it starts. It is low when it comes before the rotation that starts
// one later, and high otherwise; a low one that follows a high one is a valley. When the valleys
// are in order, two sweeps give all others their places: upwards, each high rotation is placed by
// the one that starts one later, which is smaller and stands there already; then downwards the low
// ones in the same way. The same sweeps, begun with the valleys in the order of their first symbols
// only, sort them by their text up to the next valley. Numbered in this order they make a text of
// half the length at most, and the order of its rotations is that of the valleys.

#include "os/file/package/os_blocktransform.h"

#include <algorithm>
#include <cstring>
#include <numeric>

// The tables for one text; the text of its valleys has the next ones.
struct OsRotationLevel {
    // Rotations by their first symbols. Behind the high ones of each symbol, and before its low
    // ones, there is a spare place: what doesn't belong there is written all the same, to be
    // written over, which costs less than a branch that nobody can foresee.
    std::vector<uint32_t> highs, highBegin, highEnd;
    std::vector<uint32_t> lows, lowBegin, lowEnd;

    std::vector<uint32_t> valleys;   // in the order of the text, from the last to the first
    std::vector<uint32_t> sorted;    // the same by their text, behind a spare place
    std::vector<uint32_t> sortedEnd; // of those with each first symbol
    std::vector<uint32_t> lengths;   // up to the next valley, by half their start
    std::vector<uint32_t> numbers;   // by half the start, too
    std::vector<uint32_t> text;      // of the numbers
};

namespace {

// No two of its rotations are equal. The symbols stand there twice, so that each rotation can be
// read straight on.
template <class Symbol>
struct Text {
    const Symbol* symbols;
    uint32_t length;
    uint32_t alphabet;
};

template <class Symbol>
void FindValleys(const Text<Symbol>& a_text, OsRotationLevel& a_level)
{
    const Symbol* const symbols = a_text.symbols;
    const uint32_t length = a_text.length;
    a_level.highEnd.assign(a_text.alphabet, 0);
    a_level.lowEnd.assign(a_text.alphabet, 0);
    a_level.valleys.resize(length / 2 + 1);

    uint32_t first = 0; // a rotation that is high for certain
    while (symbols[first] <= symbols[first + 1]) {
        ++first;
    }
    uint32_t valleys = 0;
    uint32_t isNextLow = 0;
    for (uint32_t start = first + length; start-- > first;) {
        const uint32_t isLow = symbols[start] < symbols[start + 1] + isNextLow;
        a_level.valleys[valleys] = start + 1 < length ? start + 1 : start + 1 - length;
        valleys += isNextLow & ~isLow;
        a_level.lowEnd[symbols[start]] += isLow;
        ++a_level.highEnd[symbols[start]]; // of all, for the moment
        isNextLow = isLow;
    }
    a_level.valleys.resize(valleys);
}

// From the counts of high and low rotations: where those of each symbol begin and end.
void LayOut(OsRotationLevel& a_level)
{
    const size_t alphabet = a_level.highEnd.size();
    a_level.highBegin.resize(alphabet);
    a_level.lowBegin.resize(alphabet);
    uint32_t high = 0;
    uint32_t low = 0;
    for (size_t symbol = 0; symbol < alphabet; ++symbol) {
        const uint32_t lows = a_level.lowEnd[symbol];
        a_level.highBegin[symbol] = high;
        high += a_level.highEnd[symbol] - lows + 1;
        low += lows + 1;
        a_level.lowEnd[symbol] = low;
    }
    a_level.highs.resize(high);
    a_level.lows.resize(low);
}

// Needs the valleys in a_level.sorted. Calls a_take(start, the symbol before it, whether it is a
// valley) for every rotation, from the last to the first.
template <class Symbol, class Take>
void Sweep(const Text<Symbol>& a_text, OsRotationLevel& a_level, const Take& a_take)
{
    const Symbol* const symbols = a_text.symbols;
    const auto previous = [last = a_text.length - 1](uint32_t a_start) {
        return a_start == 0 ? last : a_start - 1;
    };
    a_level.highEnd = a_level.highBegin;
    a_level.lowBegin = a_level.lowEnd;
    uint32_t* const highs = a_level.highs.data();
    uint32_t* const highEnd = a_level.highEnd.data();
    const uint32_t* valley = a_level.sorted.data() + 1;
    for (uint32_t symbol = 0; symbol < a_text.alphabet; ++symbol) {
        for (uint32_t i = a_level.highBegin[symbol]; i < highEnd[symbol]; ++i) {
            const uint32_t start = previous(highs[i]);
            const uint32_t before = symbols[start];
            highs[highEnd[before]] = start;
            highEnd[before] += before >= symbol;
        }
        for (; valley <= a_level.sorted.data() + a_level.sortedEnd[symbol]; ++valley) {
            const uint32_t start = previous(*valley);
            highs[highEnd[symbols[start]]++] = start;
        }
    }
    uint32_t* const lows = a_level.lows.data();
    uint32_t* const lowBegin = a_level.lowBegin.data();
    for (uint32_t symbol = a_text.alphabet; symbol-- > 0;) {
        for (uint32_t i = a_level.lowEnd[symbol]; i-- > lowBegin[symbol];) {
            const uint32_t start = previous(lows[i]);
            const uint32_t before = symbols[start];
            a_take(lows[i], before, before > symbol);
            lows[lowBegin[before] - 1] = start;
            lowBegin[before] -= before <= symbol;
        }
        for (uint32_t i = highEnd[symbol]; i-- > a_level.highBegin[symbol];) {
            const uint32_t start = previous(highs[i]);
            const uint32_t before = symbols[start];
            a_take(highs[i], before, false);
            lows[lowBegin[before] - 1] = start;
            lowBegin[before] -= before < symbol;
        }
    }
}

// Puts the valleys in the order of their first symbols.
template <class Symbol>
void SortByFirstSymbol(const Text<Symbol>& a_text, OsRotationLevel& a_level)
{
    std::vector<uint32_t>& end = a_level.sortedEnd;
    end.assign(a_text.alphabet + 1, 0);
    for (const uint32_t valley : a_level.valleys) {
        ++end[a_text.symbols[valley] + 1];
    }
    std::partial_sum(end.begin(), end.end(), end.begin());
    a_level.sorted.resize(a_level.valleys.size() + 1);
    for (const uint32_t valley : a_level.valleys) {
        a_level.sorted[++end[a_text.symbols[valley]]] = valley;
    }
}

// Numbers the sorted valleys, those with the same text up to the next valley alike. Gives how many
// numbers there are.
template <class Symbol>
uint32_t Number(const Text<Symbol>& a_text, OsRotationLevel& a_level)
{
    a_level.lengths.resize(a_text.length / 2 + 1);
    a_level.numbers.resize(a_text.length / 2 + 1);
    uint32_t next = a_level.valleys.back();
    for (const uint32_t valley : a_level.valleys) {
        a_level.lengths[valley / 2] = next > valley ? next - valley : next + a_text.length - valley;
        next = valley;
    }
    uint32_t number = 0;
    uint32_t last = a_level.sorted[1];
    for (size_t row = 1; row < a_level.sorted.size(); ++row) {
        const uint32_t valley = a_level.sorted[row];
        const uint32_t length = a_level.lengths[valley / 2];
        const Symbol* const text = a_text.symbols + valley;
        number += length != a_level.lengths[last / 2] ||
                  !std::equal(text, text + length + 1, a_text.symbols + last);
        a_level.numbers[valley / 2] = number;
        last = valley;
    }
    return number + 1;
}

using Levels = std::vector<std::unique_ptr<OsRotationLevel>>;

// Makes the tables for a text ready for its last sweep.
template <class Symbol>
OsRotationLevel& SortValleys(const Text<Symbol>& a_text, Levels& a_levels, size_t a_depth)
{
    if (a_levels.size() == a_depth) {
        a_levels.push_back(std::make_unique<OsRotationLevel>());
    }
    OsRotationLevel& level = *a_levels[a_depth];
    FindValleys(a_text, level);
    LayOut(level);
    SortByFirstSymbol(a_text, level);
    const uint32_t count = static_cast<uint32_t>(level.valleys.size());
    uint32_t row = count; // the sweep has read them all before it gives the first
    Sweep(a_text, level, [&](uint32_t a_start, uint32_t, bool a_isValley) {
        level.sorted[row] = a_start;
        row -= a_isValley;
    });

    const uint32_t numbers = Number(a_text, level);
    if (numbers == count) {
        return level;
    }
    level.text.resize(2 * size_t{count});
    for (uint32_t i = 0; i < count; ++i) {
        level.text[i] = level.text[i + count] = level.numbers[level.valleys[count - 1 - i] / 2];
    }
    const Text<uint32_t> text = {level.text.data(), count, numbers};
    row = count;
    Sweep(text, SortValleys(text, a_levels, a_depth + 1), [&](uint32_t a_index, uint32_t, bool) {
        level.sorted[row--] = level.valleys[count - 1 - a_index];
    });
    return level;
}

// The shortest text whose repetition is the whole block.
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
        return 1; // as it has always been written
    }
    // Equal rotations stand side by side, so each byte comes as often as the text repeats.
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
    Sweep(text, SortValleys(text, m_levels, 0), [&](uint32_t a_start, uint32_t a_before, bool) {
        out -= repeats;
        std::memset(out, static_cast<int>(a_before), repeats);
        primary = a_start == 0 ? static_cast<uint32_t>(out - a_out) : primary;
    });
    return primary;
}

// Row by row, the sorted rotations start with the same bytes, sorted, that they end with: the nth
// of its kind in one column is the nth of its kind in the other.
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
    m_next.resize(a_length);
    for (uint32_t i = 0; i < a_length; ++i) {
        m_next[places[a_bytes[i]]++] = i;
    }
    uint32_t row = isSingle ? 0 : a_row;
    for (uint32_t i = 0; i < a_length; ++i) {
        row = m_next[row];
        a_out[i] = a_bytes[row];
    }
    return true;
}
