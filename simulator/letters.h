// Letters of straight strokes: pages need no font.

#pragma once

#include <span>

// Steps of the grid: a capital is six high. Down is positive, 0 is the top of a capital.
inline constexpr int LetterHeight = 6;

struct LetterStroke {
    int fromX, fromY, toX, toY;
};

// None for a blank, and for what there is no letter for.
std::span<const LetterStroke> LetterStrokes(char a_letter);
