// Functions that create XML elements for the settings window.

#pragma once

#include <string>
#include <string_view>

#include "os/document/os_xmlelement.h"

// Returns an element on a separate line, for use inside another element. If a_isWrapped is true,
// the value is always put into a CDATA section, otherwise only if it contains markup.
inline std::string DrvUiCreateLeafElement(std::string_view a_name, std::string_view a_value,
                                          bool a_isWrapped = false)
{
    return "\t\t" + OsXmlCreateElement(a_name, a_value, a_isWrapped) + "\n";
}

// Returns the element a_name, which contains a_lines. Create each line with DrvUiCreateLeafElement.
inline std::string DrvUiCreateParentElement(const std::string& a_name, const std::string& a_lines)
{
    return "\t<" + a_name + ">\n" + a_lines + "\t</" + a_name + ">\n";
}
