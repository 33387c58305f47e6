// The shapes of letters as straight lines, so that pages can be drawn without a font.

#pragma once

#include <vector>

// Letters are drawn on a grid, in which a capital letter is 6 steps high. y is 0 at the top of a
// capital letter and grows downwards.
inline constexpr int LetterHeight = 6;

struct LetterStroke {
    int fromX, fromY, toX, toY;
};

// Returns the lines of which a letter consists. A space and unknown characters have no lines.
std::vector<LetterStroke> GetLetterStrokes(char a_letter);
