// Colors: the colors that the scanner can remove from images, and the commands for them. Depending
// on the model, the driver sends these commands to the device library or to the imaging component.

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "simulator/part.h"

class Colors {
public:
    // Executes the command with the name a_command and the content a_content. Returns false if this
    // class doesn't support the command.
    bool ExecuteIfColorCommand(std::string_view a_command, std::string_view a_content,
                               Reply* a_reply);

private:
    struct Color {
        std::string name;
        std::string text;
        std::string algorithm = "discovery"; // "discovery": taught by a user
    };
    struct Row;

    std::string CreateColorList(bool a_includesBuiltIn, bool a_includesLearned) const;
    std::vector<Color>::iterator Find(std::string_view a_name);

    Reply Get(std::string_view a_content);
    Reply GetCustomColors(std::string_view);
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
