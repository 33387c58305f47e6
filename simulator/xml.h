// What the simulator reads of a task and writes into a reply.

#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <vector>

struct Element {
    std::string_view name;
    std::string_view content; // without a CDATA wrapper
};

// The elements that stand in a text, one after the other; what stands in them is their content.
std::vector<Element> Elements(std::string_view a_text);
// The first of them, or an empty one.
Element First(std::string_view a_text);
// The content of the first element of that name, however deep it stands; empty without one.
std::string_view Content(std::string_view a_text, std::string_view a_name);
bool Has(std::string_view a_text, std::string_view a_name);

std::string Tag(std::string_view a_name, std::string_view a_content);
template <std::integral Number>
std::string Tag(std::string_view a_name, Number a_number)
{
    return Tag(a_name, std::to_string(a_number));
}
// For file names and free texts.
std::string TagText(std::string_view a_name, std::string_view a_text);
