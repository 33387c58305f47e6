// What the simulated imaging component is and has. The library has one; whoever holds its lock may
// use it.

#pragma once

#include <deque>
#include <set>
#include <string>
#include <string_view>

#include "simulator/colors.h"
#include "simulator/part.h"

// An image on its way: what the scanner reported of it, and where its bytes are.
struct Picked {
    std::string report; // the elements in <reportimage>
    std::string file;
};

struct Component : Part {
    std::string folder; // for its images, while it is open
    int images = 0;
    int split = 1;          // into how many parts an image goes, one below the other
    bool isMerging = false; // both sides of a sheet into one image
    bool isPassing = false; // on the scanner's own files
    int blank = 0;          // so many images come out blank
    Picked front;           // that waits for its rear

    Colors colors;
    std::deque<std::string> outputs; // reports
    std::set<std::string> files;     // that the driver hasn't released

    bool DoLine(std::string_view a_word, std::string_view a_rest) override;
    std::string State() const override;
    void DropImages();
};
