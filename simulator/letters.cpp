#include "simulator/letters.h"

#include <algorithm>
#include <iterator>
#include <string_view>

// A letter that consists of strokes, which are separated by spaces in `points`. A stroke connects
// points, or is a dot if it has only one point. Each pair of digits is a point: x and y. y is 0 at
// the lowest point of a "g" and grows upwards.
struct Letter {
    char letter;
    std::string_view points;
};

static constexpr Letter s_letters[] = {
    {'A', "022842 1535"},
    {'B', "02083847463505 3544433202"},
    {'C', "4738180703123243"},
    {'D', "02083847433202"},
    {'E', "48080242 0535"},
    {'F', "480802 0535"},
    {'G', "47381807031232434525"},
    {'H', "0802 4842 0545"},
    {'I', "1838 2822 1232"},
    {'J', "4843321203"},
    {'K', "0802 4804 1542"},
    {'L', "080242"},
    {'M', "0208254842"},
    {'N', "02084248"},
    {'O', "183847433212030718"},
    {'P', "02083847463505"},
    {'Q', "183847433212030718 2442"},
    {'R', "02083847463505 2542"},
    {'S', "473818070615354443321203"},
    {'T', "0848 2822"},
    {'U', "080312324348"},
    {'V', "082248"},
    {'W', "0812253248"},
    {'X', "0842 0248"},
    {'Y', "082548 2522"},
    {'Z', "08480242"},
    {'a', "4642 4536160503123243"},
    {'b', "0802 0516364543321203"},
    {'c', "4536160503123243"},
    {'d', "4842 4536160503123243"},
    {'e', "04444536160503123243"},
    {'f', "47382722 0636"},
    {'g', "4641301001 4536160503123243"},
    {'h', "0802 0516364542"},
    {'i', "162622 1232 28"},
    {'j', "26211000 28"},
    {'k', "0802 4604 2542"},
    {'l', "182822 1232"},
    {'m', "0602 05162522 25364542"},
    {'n', "0602 0516364542"},
    {'o', "163645433212030516"},
    {'p', "0600 0516364543321203"},
    {'q', "4640 4536160503123243"},
    {'r', "0602 05163645"},
    {'s', "45361605143443321203"},
    {'t', "18133243 0636"},
    {'u', "0603123243 4642"},
    {'v', "062246"},
    {'w', "0612243246"},
    {'x', "0642 0246"},
    {'y', "0623 4610"},
    {'z', "06460242"},
    {'0', "183847433212030718 0347"},
    {'1', "172822 1232"},
    {'2', "07183847460242"},
    {'3', "07183847463515 354443321203"},
    {'4', "32380444"},
    {'5', "480805354443321203"},
    {'6', "47381807031232434435 3505"},
    {'7', "084812"},
    {'8', "183847463515060718 1504031232434435"},
    {'9', "0312324347381807061545"},
    {'.', "22"},
    {',', "2211"},
    {':', "22 25"},
    {'-', "1535"},
    {'_', "0242"},
    {'/', "0248"},
    {'%', "0248 07 43"},
    {'(', "38272332"},
    {')', "18272312"},
    {'\'', "2827"},
    {'!', "2824 22"},
    {'?', "071838474625 2524 22"},
    {'+', "0545 2723"},
    {'=', "0646 0444"},
};

static std::vector<LetterStroke> Read(std::string_view a_points)
{
    constexpr int top = 8;
    std::vector<LetterStroke> strokes;
    for (size_t at = 0; at + 1 < a_points.size(); at += 2) {
        if (a_points[at] == ' ') {
            ++at;
        }
        const bool isFirst = at == 0 || a_points[at - 1] == ' ';
        const bool isLast = at + 2 >= a_points.size() || a_points[at + 2] == ' ';
        const int x = a_points[at] - '0';
        const int y = top - (a_points[at + 1] - '0');
        if (!isFirst) {
            strokes.back().toX = x;
            strokes.back().toY = y;
        }
        if (!isLast || isFirst) {
            strokes.push_back({x, y, x, y});
        }
    }
    return strokes;
}

std::vector<LetterStroke> GetLetterStrokes(char a_letter)
{
    const auto* const found = std::ranges::find(s_letters, a_letter, &Letter::letter);
    return found == std::end(s_letters) ? std::vector<LetterStroke>() : Read(found->points);
}
