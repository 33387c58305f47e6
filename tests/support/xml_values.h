// XmlValues: returns the contents of all elements with a given name, in their order.

#pragma once

#include <string>
#include <vector>

inline std::vector<std::string> XmlValues(const std::string& a_document, const char* a_element)
{
    const std::string open = "<" + std::string(a_element) + ">";
    std::vector<std::string> values;
    for (size_t at = a_document.find(open); at != std::string::npos;
         at = a_document.find(open, at)) {
        at += open.size();
        values.push_back(a_document.substr(at, a_document.find('<', at) - at));
    }
    return values;
}
