// Functions that write the parts that all resources have in common.

#include "drv/compiler/drv_dbctext.h"

#include <algorithm>
#include <cstdio>

std::string DbcFormatHex(int a_value, int a_minDigits)
{
    char text[16];
    snprintf(text, sizeof(text), "%0*x", a_minDigits, static_cast<unsigned>(a_value));
    return text;
}

std::string DbcCreateElement(std::string_view a_name, std::string_view a_content)
{
    std::string element;
    element.append("<").append(a_name).append(">").append(a_content);
    return element.append("</").append(a_name).append(">");
}

void DbcResourceContent::AddRootElement(std::string_view a_rootName)
{
    constexpr int digits = 6;
    const std::string name(a_rootName);
    // The counts in the header are one lower than the real ones, because programs that read the
    // resource add one.
    const std::string counts = "' records='" + DbcFormatHex(std::max(records, 1) - 1, digits) +
                               "' enums='" + DbcFormatHex(std::max(enums, 1) - 1, digits) + "'>";
    const std::string start = "<" + name + " bytes='";
    const std::string end = "</" + name + ">";
    const size_t bytes = start.size() + digits + counts.size() + text.size() + end.size();
    text = start + DbcFormatHex(static_cast<int>(bytes), digits) + counts + text + end;
}
