// Colors that can be left out, and those that users teach. On some models the scanner knows them,
// on others the imaging component.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "simulator/part.h"

class Colors {
public:
    // False when the task is about something else.
    bool Do(std::string_view a_task, std::string_view a_content, Reply* a_reply);

private:
    struct Color {
        std::string name;
        std::string text;
        std::string algorithm = "discovery"; // somebody has taught it
    };
    struct Row;

    std::string List(bool a_isWithOwn, bool a_isWithLearnt) const;
    std::vector<Color>::iterator Find(std::string_view a_name);

    Reply Get(std::string_view a_content);
    Reply GetCustom(std::string_view a_content);
    Reply New(std::string_view a_content);
    Reply Rename(std::string_view a_content);
    Reply Delete(std::string_view a_content);

    std::vector<Color> m_colors = {{"red", "Red", "normal"},
                                   {"green", "Green", "normal"},
                                   {"blue", "Blue", "normal"},
                                   {"blueform", "Blue Form", "normalformdata"},
                                   {"redgreen", "Red And Green", "mmcdo"},
                                   {"violet stamp", "Violet Stamp"},
                                   {"delivery note", "Delivery Note"}};
};
