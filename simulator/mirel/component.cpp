#include "simulator/mirel/component.h"

#include <unistd.h>

#include "simulator/script.h"

std::string Component::State() const { return "images=" + std::to_string(files.size()) + " "; }

void Component::DropImages()
{
    for (const std::string& file : files) {
        unlink(file.c_str());
    }
    files.clear();
    outputs.clear();
    front = {};
}

// ---- Lines of scripts

bool Component::DoLine(std::string_view a_word, std::string_view a_rest)
{
    const std::optional<int> number = Number(a_rest);
    if (a_word == "split") {
        split = number.value_or(0);
        return split > 0;
    }
    if (a_word == "blank") {
        blank = number.value_or(0);
        return number.has_value();
    }
    if (a_word == "merge") {
        isMerging = true;
        return true;
    }
    if (a_word == "pass") {
        isPassing = true;
        return true;
    }
    if (a_word == "die") { // ends the complete process that has loaded the component
        _exit(1);
    }
    return false;
}
