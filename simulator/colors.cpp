#include "simulator/colors.h"

#include <algorithm>

#include "simulator/xml.h"

struct Colors::Row {
    std::string_view task;
    Reply (Colors::*work)(std::string_view a_content);
};

bool Colors::Do(std::string_view a_task, std::string_view a_content, Reply* a_reply)
{
    static constexpr Row rows[] = {
        {"getecdo", &Colors::Get},
        {"getecdocustom", &Colors::GetCustom},
        {"ecdocustomnew", &Colors::New},
        {"ecdocustomrename", &Colors::Rename},
        {"ecdocustomdelete", &Colors::Delete},
    };
    const Row* const row = std::ranges::find(rows, a_task, &Row::task);
    if (row == std::end(rows)) {
        return false;
    }
    *a_reply = (this->*row->work)(a_content);
    return true;
}

// Returns an element with the name of a color. If the name contains markup characters, such as "R&D
// red", it is put into a CDATA section.
static std::string Named(std::string_view a_name, const std::string& a_text)
{
    return a_text.find_first_of("&<") == a_text.npos ? Tag(a_name, a_text)
                                                     : TagText(a_name, a_text);
}

std::string Colors::List(bool a_isWithOwn, bool a_isWithLearnt) const
{
    std::string list;
    for (const Color& color : m_colors) {
        if (color.algorithm == "discovery" ? a_isWithLearnt : a_isWithOwn) {
            list += Named("ecdo", color.name) + Named("text", color.text) +
                    Tag("algorithm", color.algorithm);
        }
    }
    return list;
}

Reply Colors::Get(std::string_view a_content)
{
    return {"success", Tag("reportecdo", List(true, Content(a_content, "ecdotype") == "all"))};
}

Reply Colors::GetCustom(std::string_view)
{
    return {"success", Tag("reportecdocustom", List(false, true))};
}

std::vector<Colors::Color>::iterator Colors::Find(std::string_view a_name)
{
    return std::ranges::find_if(m_colors, [&](const Color& a_color) {
        return a_color.name == a_name && a_color.algorithm == "discovery";
    });
}

Reply Colors::New(std::string_view a_content)
{
    const std::string name(Content(a_content, "ecdo"));
    if (name.empty() || Find(name) != m_colors.end()) {
        return {"fail", {}};
    }
    m_colors.push_back({name, name});
    return {};
}

Reply Colors::Rename(std::string_view a_content)
{
    const auto color = Find(Content(a_content, "ecdo"));
    if (color == m_colors.end()) {
        return {"fail", {}};
    }
    color->name = color->text = Content(a_content, "newecdo");
    return {};
}

Reply Colors::Delete(std::string_view a_content)
{
    const auto color = Find(Content(a_content, "ecdo"));
    if (color == m_colors.end()) {
        return {"fail", {}};
    }
    m_colors.erase(color);
    return {};
}
