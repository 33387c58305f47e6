// GetXmlValues: returns the contents of all elements with a given name, in their order.

#pragma once

#include <string>
#include <vector>

inline std::vector<std::string> GetXmlValues(const std::string& a_xml, const char* a_elementName)
{
    const std::string open = "<" + std::string(a_elementName) + ">";
    std::vector<std::string> values;
    for (size_t at = a_xml.find(open); at != std::string::npos; at = a_xml.find(open, at)) {
        at += open.size();
        values.push_back(a_xml.substr(at, a_xml.find('<', at) - at));
    }
    return values;
}
