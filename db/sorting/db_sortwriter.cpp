// Writes sorting rules as XML: in one form for the scanner, and in another one for the user
// interface.

#include "db/sorting/db_sortwriter.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "os/document/os_xmlelement.h"

namespace {

class Text {
public:
    void Open(int a_tabs, std::string_view a_name) { Line(a_tabs, "<", a_name, ">"); }
    void Close(int a_tabs, std::string_view a_name) { Line(a_tabs, "</", a_name, ">"); }
    void Add(int a_tabs, std::string_view a_name, std::string_view a_value,
             bool a_isWrapped = false)
    {
        Line(a_tabs, "", OsXmlMake(a_name, a_value, a_isWrapped), "");
    }
    void Add(int a_tabs, std::string_view a_name, int a_value)
    {
        Add(a_tabs, a_name, std::to_string(a_value));
    }
    void Add(int a_tabs, std::string_view a_name, EDBACCESS a_access)
    {
        Add(a_tabs, a_name, CDatabase::GetAccessTag(a_access));
    }

    std::string Take() { return std::move(m_text); }

private:
    void Line(int a_tabs, const char* a_before, std::string_view a_text, const char* a_after)
    {
        m_text.append(a_tabs, '\t').append(a_before).append(a_text).append(a_after).append("\n");
    }

    std::string m_text;
};

// Starts and ends the elements that contain settings (g_dbSortAround), depending on the depth of
// the next setting.
class Around {
public:
    Around(Text& a_text, int a_tabs) : m_text(a_text), m_tabs(a_tabs) {}
    ~Around() { GoTo(0); }
    void GoTo(size_t a_depth)
    {
        while (m_depth > a_depth) {
            --m_depth;
            m_text.Close(m_tabs + static_cast<int>(m_depth), g_dbSortAround[m_depth]);
        }
        while (m_depth < a_depth) {
            m_text.Open(m_tabs + static_cast<int>(m_depth), g_dbSortAround[m_depth]);
            ++m_depth;
        }
    }

private:
    Text& m_text;
    const int m_tabs;
    size_t m_depth = 0;
};

void WriteForScanner(Text& a_text, const DbSortRule& a_rule, int a_level)
{
    const DbSortKind& kind = *a_rule.kind;
    a_text.Open(a_level, kind.element);
    {
        Around around(a_text, a_level + 1);
        for (size_t i = 0; i < a_rule.values.size(); ++i) {
            const DbSortSetting& setting = kind.settings[i];
            const DbSortValue& value = a_rule.values[i];
            if (setting.isLeftOut && value.access == DB_ACCESS_HIDDEN) {
                continue;
            }
            around.GoTo(setting.depth);
            const int tabs = a_level + 1 + static_cast<int>(setting.depth);
            setting.as == DbSortAs::NUMBER ? a_text.Add(tabs, setting.element, value.number)
                                           : a_text.Add(tabs, setting.element, value.text);
        }
    }
    for (const DbSortRule& rule : a_rule.rules) {
        WriteForScanner(a_text, rule, a_level + 1);
    }
    a_text.Close(a_level, kind.element);
}

class ForPeople {
public:
    ForPeople(const CDbSortOffer& a_offer, const DbSortView& a_view, bool a_isOn)
        : m_offer(a_offer), m_view(a_view), m_isOn(a_isOn)
    {
    }
    void Write(const DbSortRule& a_rule, int a_level, const DbSortRule* a_list, size_t a_index,
               const DbSortRule* a_before);
    std::string Take() { return m_text.Take(); }

private:
    void WriteAccess(const DbSortRule& a_list, size_t a_index);
    void WriteListAccess(const DbSortRule& a_list, int a_level);
    void WriteSettings(const DbSortRule& a_rule, int a_level, const DbSortAround& a_around,
                       const DbSortRule* a_before);
    void WriteWords(const DbSortRule& a_rule, size_t a_setting, const DbSortAround& a_around);
    void WriteSetting(const DbSortRule& a_rule, size_t a_setting, const DbSortAround& a_around);

    const CDbSortOffer& m_offer;
    const DbSortView& m_view;
    const bool m_isOn;
    Text m_text;
};

void ForPeople::Write(const DbSortRule& a_rule, int a_level, const DbSortRule* a_list,
                      size_t a_index, const DbSortRule* a_before)
{
    const DbSortKind& kind = *a_rule.kind;
    m_text.Open(a_level, kind.element);
    if (a_list != nullptr) {
        m_text.Add(2, "sortmgrid", static_cast<int>(a_index));
        WriteAccess(*a_list, a_index);
    }
    if (kind.rules != nullptr) {
        WriteListAccess(a_rule, a_level + 1);
    }
    if (a_list != nullptr || kind.rules == nullptr || m_view.isWithSettings) {
        const std::span<const DbSortRule> others =
            a_list == nullptr ? std::span<const DbSortRule>() : a_list->rules;
        WriteSettings(a_rule, a_level, {m_offer, others, m_isOn}, a_before);
    }
    for (size_t i = 0; i < a_rule.rules.size(); ++i) {
        if (a_level >= m_view.selectedLevels || i == a_rule.selected) {
            Write(a_rule.rules[i], a_level + 1, &a_rule, i,
                  a_before == nullptr ? nullptr : &a_before->rules[i]);
        }
    }
    m_text.Close(a_level, kind.element);
}

// Writes which commands are available for a rule.
void ForPeople::WriteAccess(const DbSortRule& a_list, size_t a_index)
{
    const DbSortKind& kind = *a_list.kind->rules;
    const EDBACCESS unmoved = kind.isGrouped ? DB_ACCESS_DISABLED : DB_ACCESS_HIDDEN;
    const auto move = [&](bool a_isPossible) {
        return kind.isMovable && m_isOn && a_isPossible ? DB_ACCESS_ENABLED : unmoved;
    };
    m_text.Open(2, "sortmgraccessitem");
    m_text.Add(3, "sortmgraccesschange", DB_ACCESS_ENABLED);
    m_text.Add(3, "sortmgraccessdelete", DB_ACCESS_ENABLED);
    m_text.Add(3, "sortmgraccessmoveup", move(a_index > 0));
    m_text.Add(3, "sortmgraccessmovedown", move(a_index + 1 < a_list.rules.size()));
    m_text.Close(2, "sortmgraccessitem");
}

// Writes which commands are available for a list of rules.
void ForPeople::WriteListAccess(const DbSortRule& a_list, int a_level)
{
    const DbSortKind& kind = *a_list.kind->rules;
    const size_t count = a_list.rules.size();
    // A rule that is being added is already in the list, but it must not make the list appear full.
    const bool hasRoom = count < static_cast<size_t>(m_offer.Limits(kind.most).max) ||
                         std::ranges::any_of(a_list.rules, &DbSortRule::isNew);
    const auto allow = [this](bool a_isPossible) {
        return m_isOn && a_isPossible ? DB_ACCESS_ENABLED : DB_ACCESS_DISABLED;
    };
    m_text.Open(a_level, "sortmgraccessitemlist");
    m_text.Add(a_level + 1, "sortmgridselected", static_cast<int>(a_list.selected));
    m_text.Add(a_level + 1, "sortmgraccesslist", allow(count > 0 || kind.isGrouped));
    m_text.Add(a_level + 1, "sortmgraccessadd", allow(hasRoom));
    m_text.Add(a_level + 1, "sortmgraccessmove",
               kind.isMovable ? allow(count > 1) : DB_ACCESS_HIDDEN);
    m_text.Close(a_level, "sortmgraccessitemlist");
}

void ForPeople::WriteSettings(const DbSortRule& a_rule, int a_level, const DbSortAround& a_around,
                              const DbSortRule* a_before)
{
    Around around(m_text, a_level + 1);
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        around.GoTo(a_rule.kind->settings[i].depth);
        if (a_before == nullptr || a_rule.values[i] != a_before->values[i]) {
            WriteSetting(a_rule, i, a_around);
        }
    }
}

void ForPeople::WriteSetting(const DbSortRule& a_rule, size_t a_setting,
                             const DbSortAround& a_around)
{
    const DbSortSetting& setting = a_rule.kind->settings[a_setting];
    const DbSortValue& value = a_rule.values[a_setting];
    const bool isNumber = setting.as == DbSortAs::NUMBER;
    const bool isText = setting.as == DbSortAs::DIGITS || setting.as == DbSortAs::TEXT;
    const char* const report = isNumber ? "reportrange" : isText ? "reportstring" : "reportenum";
    m_text.Open(1, report);
    m_text.Add(2, "id", setting.element);
    m_text.Add(2, "access", value.access);
    m_text.Add(2, "valuecurrent", isNumber ? std::to_string(value.number) : value.text, isText);
    if (isNumber) {
        const DbLimits& limits = value.limits;
        m_text.Open(2, "range");
        m_text.Add(3, "rangemin", limits.min);
        m_text.Add(3, "rangemax", limits.max);
        m_text.Add(3, "rangestep", limits.min == limits.max ? 0 : limits.step);
        m_text.Close(2, "range");
    } else if (!isText) {
        WriteWords(a_rule, a_setting, a_around);
    }
    m_text.Close(1, report);
}

void ForPeople::WriteWords(const DbSortRule& a_rule, size_t a_setting, const DbSortAround& a_around)
{
    const DbSortSetting& setting = a_rule.kind->settings[a_setting];
    std::vector<std::string> words = m_offer.Words(setting);
    if (!setting.words.empty()) {
        const auto place = [&](const std::string& a_word) {
            return std::ranges::find(setting.words, a_word) - setting.words.begin();
        };
        std::erase_if(words, [&](const std::string& a_word) {
            return place(a_word) == std::ssize(setting.words);
        });
        std::ranges::sort(words, {}, place);
    }
    m_text.Open(2, "enumitemlist");
    for (const std::string& word : words) {
        if (m_view.isEditing && setting.isOnce && a_around.IsTaken(a_rule, a_setting, word)) {
            continue;
        }
        m_text.Open(3, "enumitem");
        m_text.Add(4, "value", word);
        m_text.Add(4, "text", m_offer.Label(setting, word), true);
        m_text.Close(3, "enumitem");
    }
    m_text.Close(2, "enumitemlist");
}

} // namespace

std::string DbSortWrite(const DbSortRule& a_rules)
{
    Text text;
    WriteForScanner(text, a_rules, 0);
    return text.Take();
}

std::string DbSortWrite(const DbSortRule& a_rules, const CDbSortOffer& a_offer,
                        const DbSortView& a_view)
{
    ForPeople people(a_offer, a_view, DbSortIsOn(a_rules));
    people.Write(a_rules, 0, nullptr, 0, a_view.before);
    return people.Take();
}
