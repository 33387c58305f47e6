/*
 * Turns a text into a Code 128 barcode with the text below it. GetSymbolValues translates the
 * characters into a list of values, framed by a start value in front and a checksum and a stop
 * value at the end. DrawBarcode uses each value as an index into s_widths and moves from left to
 * right, filling the bars and skipping the gaps.
 */
#include "simulator/barcode.h"

#include <vector>

#include "simulator/canvas.h"

// The widths of the bars and gaps for each value of Code 128, in units of the narrowest bar.
static constexpr std::string_view s_widths[] = {
    "212222", "222122", "222221", "121223", "121322", "131222", "122213", "122312", "132212",
    "221213", "221312", "231212", "112232", "122132", "122231", "113222", "123122", "123221",
    "223211", "221132", "221231", "213212", "223112", "312131", "311222", "321122", "321221",
    "312212", "322112", "322211", "212123", "212321", "232121", "111323", "131123", "131321",
    "112313", "132113", "132311", "211313", "231113", "231311", "112133", "112331", "132131",
    "113123", "113321", "133121", "313121", "211331", "231131", "213113", "213311", "213131",
    "311123", "311321", "331121", "312113", "312311", "332111", "314111", "221411", "431111",
    "111224", "111422", "121124", "121421", "141122", "141221", "112214", "112412", "122114",
    "122411", "142112", "142211", "241211", "221114", "413111", "241112", "134111", "111242",
    "121142", "121241", "114212", "124112", "124211", "411212", "421112", "421211", "212141",
    "214121", "412121", "111143", "111341", "131141", "114113", "114311", "411113", "411311",
    "113141", "114131", "311141", "411131", "211412", "211214", "211232", "2331112"};
static constexpr size_t s_startB = 104;
static constexpr size_t s_stop = 106;
static constexpr size_t s_checkModulus = 103;

static std::vector<size_t> GetSymbolValues(std::string_view a_text)
{
    std::vector<size_t> values = {s_startB};
    size_t sum = s_startB;
    for (const char letter : a_text) {
        if (letter >= ' ' && letter <= '~') {
            const auto value = static_cast<size_t>(letter - ' ');
            // The weight of a character is its position, counted from 1. The size of the list
            // gives it, because the start value is already in there, so the sum must be updated
            // before push_back. For "AB", the sum is 104 + 33 * 1 + 34 * 2 = 205, and the checksum
            // is 205 % 103 = 102.
            sum += value * values.size();
            values.push_back(value);
        }
    }
    values.push_back(sum % s_checkModulus);
    values.push_back(s_stop);
    return values;
}

void DrawBarcode(Canvas* a_canvas, int a_x, int a_y, std::string_view a_text)
{
    // The width of the narrowest bar in 1/1200 inch. At 200 dpi, it is four pixels.
    constexpr int module = 24;
    int x = a_x;
    for (const size_t value : GetSymbolValues(a_text)) {
        // Each symbol starts with a bar. Six widths end with a gap, which separates the symbol
        // from the next one; the stop symbol has a seventh width, so the barcode ends with a bar.
        bool isBar = true;
        for (const char width : s_widths[value]) {
            const int units = (width - '0') * module;
            if (isBar) {
                a_canvas->FillRectangle(x, a_y, units, 400, Black);
            }
            x += units;
            isBar = !isBar;
        }
    }
    a_canvas->DrawText(a_x, a_y + 460, 100, a_text, Black);
}
