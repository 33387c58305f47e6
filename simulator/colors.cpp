/*
 * Answers the commands that list, add, rename and delete colors. ExecuteIfColorCommand finds the
 * method for a command in a table, and the methods share the list m_colors. Built-in and learned
 * colors are in the same list and differ only in their algorithm, where "discovery" marks a
 * learned one. Changes go through Find, which ignores built-in colors, so these can't be renamed
 * or deleted.
 */
#include "simulator/colors.h"

#include <algorithm>

#include "simulator/xml.h"

struct Colors::Row {
    std::string_view task;
    Reply (Colors::*work)(std::string_view a_content);
};

// Leaves *a_reply unchanged if it returns false, so the caller can try other handlers. A command
// that is known but fails still returns true, with "fail" in the reply.
bool Colors::ExecuteIfColorCommand(std::string_view a_command, std::string_view a_content,
                                   Reply* a_reply)
{
    static constexpr Row rows[] = {
        {"getecdo", &Colors::Get},
        {"getecdocustom", &Colors::GetCustomColors},
        {"ecdocustomnew", &Colors::New},
        {"ecdocustomrename", &Colors::Rename},
        {"ecdocustomdelete", &Colors::Delete},
    };
    const Row* const row = std::ranges::find(rows, a_command, &Row::task);
    if (row == std::end(rows)) {
        return false;
    }
    *a_reply = (this->*row->work)(a_content);
    return true;
}

// Returns an element with the name of a color. If the name contains markup characters, such as "R&D
// red", it is put into a CDATA section.
static std::string CreateNameElement(std::string_view a_element, const std::string& a_colorName)
{
    return a_colorName.find_first_of("&<") == a_colorName.npos
               ? CreateElement(a_element, a_colorName)
               : CreateCdataElement(a_element, a_colorName);
}

std::string Colors::CreateColorList(bool a_includesBuiltIn, bool a_includesLearned) const
{
    std::string list;
    for (const Color& color : m_colors) {
        // The algorithm decides which of the two flags applies to this color.
        if (color.algorithm == "discovery" ? a_includesLearned : a_includesBuiltIn) {
            list += CreateNameElement("ecdo", color.name) + CreateNameElement("text", color.text) +
                    CreateElement("algorithm", color.algorithm);
        }
    }
    return list;
}

// Learned colors are included only if <ecdotype> is "all". With the initial list, the reply has
// seven colors then, and five otherwise.
Reply Colors::Get(std::string_view a_content)
{
    return {
        "success",
        CreateElement("reportecdo",
                      CreateColorList(true, FindElementContent(a_content, "ecdotype") == "all"))};
}

Reply Colors::GetCustomColors(std::string_view)
{
    return {"success", CreateElement("reportecdocustom", CreateColorList(false, true))};
}

// The iterator becomes invalid when a color is added or erased, so use it at once.
std::vector<Colors::Color>::iterator Colors::Find(std::string_view a_name)
{
    return std::ranges::find_if(m_colors, [&](const Color& a_color) {
        return a_color.name == a_name && a_color.algorithm == "discovery";
    });
}

Reply Colors::New(std::string_view a_content)
{
    const std::string name(FindElementContent(a_content, "ecdo"));
    // Only learned colors count as duplicates, so a new color may have the name of a built-in one.
    if (name.empty() || Find(name) != m_colors.end()) {
        return {"fail", {}};
    }
    m_colors.push_back({name, name});
    return {};
}

Reply Colors::Rename(std::string_view a_content)
{
    const auto color = Find(FindElementContent(a_content, "ecdo"));
    if (color == m_colors.end()) {
        return {"fail", {}};
    }
    color->name = color->text = FindElementContent(a_content, "newecdo");
    return {};
}

Reply Colors::Delete(std::string_view a_content)
{
    const auto color = Find(FindElementContent(a_content, "ecdo"));
    if (color == m_colors.end()) {
        return {"fail", {}};
    }
    m_colors.erase(color);
    return {};
}
