/*
 * Deletes the component's files, describes its state, and turns script lines into settings that
 * ProcessImage reads for later images.
 */
#include "simulator/mirel/component.h"

#include <unistd.h>

#include "simulator/script.h"

std::string Component::DescribeState() const
{
    return "images=" + std::to_string(files.size()) + " ";
}

void Component::DeleteImages()
{
    for (const std::string& file : files) {
        unlink(file.c_str());
    }
    files.clear();
    outputs.clear();
    // Otherwise the next rear image could be merged with a front image whose file is gone.
    front = {};
}

// ---- Lines of scripts

bool Component::ExecuteScriptLineIfKnown(std::string_view a_keyword, std::string_view a_arguments)
{
    const std::optional<int> number = ParseUnsigned(a_arguments);
    if (a_keyword == "split") {
        // Without a number the line fails and leaves 0, which ProcessImage treats like 1.
        partCount = number.value_or(0);
        return partCount > 0;
    }
    if (a_keyword == "blank") {
        blankCount = number.value_or(0);
        return number.has_value();
    }
    if (a_keyword == "merge") {
        isMerging = true;
        return true;
    }
    if (a_keyword == "pass") {
        isPassing = true;
        return true;
    }
    if (a_keyword == "die") { // ends the complete process that has loaded the component
        _exit(1);
    }
    return false;
}
