// Functions to read tasks and to write replies.

#pragma once

#include <concepts>
#include <string>
#include <string_view>
#include <vector>

struct Element {
    std::string_view name;
    std::string_view content; // without the CDATA tags
};

// Returns the outermost elements in a text, but not the elements inside them.
std::vector<Element> ParseElements(std::string_view a_text);
// Returns the first element in a text, or an empty element if there is none.
Element ParseFirstElement(std::string_view a_text);
// Returns the content of the first element with this name, at any depth. Returns an empty string if
// there is none.
std::string_view FindElementContent(std::string_view a_text, std::string_view a_name);
// Returns true if the text contains the start tag <a_name>.
bool HasElement(std::string_view a_text, std::string_view a_name);

// Returns an element with this name and content. Doesn't escape special characters.
std::string CreateElement(std::string_view a_name, std::string_view a_content);
template <std::integral Number>
std::string CreateElement(std::string_view a_name, Number a_number)
{
    return CreateElement(a_name, std::to_string(a_number));
}
// Like CreateElement, but wraps the content in CDATA. Use this for file names and other texts that
// may contain any character.
std::string CreateCdataElement(std::string_view a_name, std::string_view a_content);
