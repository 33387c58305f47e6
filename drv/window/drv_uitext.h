// Elements of replies to the settings window.

#pragma once

#include <string>
#include <string_view>

#include "os/document/os_xmlelement.h"

// One with a value, to stand in another. Texts of people are wrapped, others where they need it.
inline std::string DrvUiLine(std::string_view a_name, std::string_view a_value,
                             bool a_isWrapped = false)
{
    return "\t\t" + OsXmlMake(a_name, a_value, a_isWrapped) + "\n";
}

inline std::string DrvUiElement(const std::string& a_name, const std::string& a_lines)
{
    return "\t<" + a_name + ">\n" + a_lines + "\t</" + a_name + ">\n";
}
