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

// Returns the elements in a text. Elements within other elements are only part of their content.
std::vector<Element> Elements(std::string_view a_text);
// Returns the first element in a text, or an empty element if there is none.
Element First(std::string_view a_text);
// Returns the content of the first element with this name, at any depth. Returns an empty string if
// there is none.
std::string_view Content(std::string_view a_text, std::string_view a_name);
// Returns true if the text contains the start tag <a_name>.
bool Has(std::string_view a_text, std::string_view a_name);

// Returns an element with this content, which isn't escaped.
std::string Tag(std::string_view a_name, std::string_view a_content);
template <std::integral Number>
std::string Tag(std::string_view a_name, Number a_number)
{
    return Tag(a_name, std::to_string(a_number));
}
// Like Tag, but wraps the content in CDATA. For file names and texts that may contain any
// character.
std::string TagText(std::string_view a_name, std::string_view a_text);
