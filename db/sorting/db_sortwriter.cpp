// Writes sorting rules as XML: in one form for the scanner, and in another one for the user
// interface.

#include "db/sorting/db_sortwriter.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "os/document/os_xmlelement.h"

namespace {

class XmlText {
public:
    void Open(int a_tabs, std::string_view a_name) { Line(a_tabs, "<", a_name, ">"); }
    void Close(int a_tabs, std::string_view a_name) { Line(a_tabs, "</", a_name, ">"); }
    void Add(int a_tabs, std::string_view a_name, std::string_view a_value,
             bool a_isWrapped = false)
    {
        Line(a_tabs, "", OsXmlCreateElement(a_name, a_value, a_isWrapped), "");
    }
    void Add(int a_tabs, std::string_view a_name, int a_value)
    {
        Add(a_tabs, a_name, std::to_string(a_value));
    }
    void Add(int a_tabs, std::string_view a_name, EDBACCESS a_access)
    {
        Add(a_tabs, a_name, CDatabase::GetAccessTag(a_access));
    }

    std::string ExtractText() { return std::move(m_text); }

private:
    void Line(int a_tabs, const char* a_before, std::string_view a_text, const char* a_after)
    {
        m_text.append(a_tabs, '\t').append(a_before).append(a_text).append(a_after).append("\n");
    }

    std::string m_text;
};

// Writes the tags <barcode> and <region>, which enclose some of the settings. Before you write a
// setting, call ChangeDepth with the setting's `depth`.
class ParentElements {
public:
    ParentElements(XmlText& a_text, int a_tabs) : m_text(a_text), m_tabs(a_tabs) {}
    ~ParentElements() { ChangeDepth(0); }
    void ChangeDepth(size_t a_depth)
    {
        while (m_depth > a_depth) {
            --m_depth;
            m_text.Close(m_tabs + static_cast<int>(m_depth), g_dbSortParentElements[m_depth]);
        }
        while (m_depth < a_depth) {
            m_text.Open(m_tabs + static_cast<int>(m_depth), g_dbSortParentElements[m_depth]);
            ++m_depth;
        }
    }

private:
    XmlText& m_text;
    const int m_tabs;
    size_t m_depth = 0;
};

void WriteRuleForScanner(XmlText& a_text, const DbSortRule& a_rule, int a_level)
{
    const DbSortRuleKind& kind = *a_rule.kind;
    a_text.Open(a_level, kind.element);
    {
        ParentElements around(a_text, a_level + 1);
        for (size_t i = 0; i < a_rule.values.size(); ++i) {
            const DbSortSetting& setting = kind.settings[i];
            const DbSortValue& value = a_rule.values[i];
            if (setting.isOmittedIfHidden && value.access == DB_ACCESS_HIDDEN) {
                continue;
            }
            around.ChangeDepth(setting.depth);
            const int tabs = a_level + 1 + static_cast<int>(setting.depth);
            setting.valueType == DbSortValueType::NUMBER
                ? a_text.Add(tabs, setting.element, value.number)
                : a_text.Add(tabs, setting.element, value.text);
        }
    }
    for (const DbSortRule& rule : a_rule.rules) {
        WriteRuleForScanner(a_text, rule, a_level + 1);
    }
    a_text.Close(a_level, kind.element);
}

class UserInterfaceWriter {
public:
    UserInterfaceWriter(const CDbSortChoices& a_supportedValues, const DbSortView& a_view,
                        bool a_isFeatureOn)
        : m_supportedValues(a_supportedValues), m_view(a_view), m_isFeatureOn(a_isFeatureOn)
    {
    }
    void Write(const DbSortRule& a_rule, int a_level, const DbSortRule* a_list, size_t a_index,
               const DbSortRule* a_comparedRule);
    std::string ExtractText() { return m_text.ExtractText(); }

private:
    void WriteCommandAccess(const DbSortRule& a_list, size_t a_ruleIndex);
    void WriteListCommandAccess(const DbSortRule& a_list, int a_level);
    void WriteSettings(const DbSortRule& a_rule, int a_level, const DbSortContext& a_context,
                       const DbSortRule* a_comparedRule);
    void WriteKeywords(const DbSortRule& a_rule, size_t a_settingIndex,
                       const DbSortContext& a_context);
    void WriteSetting(const DbSortRule& a_rule, size_t a_settingIndex,
                      const DbSortContext& a_context);

    const CDbSortChoices& m_supportedValues;
    const DbSortView& m_view;
    const bool m_isFeatureOn;
    XmlText m_text;
};

void UserInterfaceWriter::Write(const DbSortRule& a_rule, int a_level, const DbSortRule* a_list,
                                size_t a_index, const DbSortRule* a_comparedRule)
{
    const DbSortRuleKind& kind = *a_rule.kind;
    m_text.Open(a_level, kind.element);
    if (a_list != nullptr) {
        m_text.Add(2, "sortmgrid", static_cast<int>(a_index));
        WriteCommandAccess(*a_list, a_index);
    }
    if (kind.childKind != nullptr) {
        WriteListCommandAccess(a_rule, a_level + 1);
    }
    if (a_list != nullptr || kind.childKind == nullptr || m_view.hasFeatureSettings) {
        const std::span<const DbSortRule> others =
            a_list == nullptr ? std::span<const DbSortRule>() : a_list->rules;
        WriteSettings(a_rule, a_level, {m_supportedValues, others, m_isFeatureOn}, a_comparedRule);
    }
    for (size_t i = 0; i < a_rule.rules.size(); ++i) {
        if (a_level >= m_view.selectedLevels || i == a_rule.selectedIndex) {
            Write(a_rule.rules[i], a_level + 1, &a_rule, i,
                  a_comparedRule == nullptr ? nullptr : &a_comparedRule->rules[i]);
        }
    }
    m_text.Close(a_level, kind.element);
}

// Writes which commands are available for a rule.
void UserInterfaceWriter::WriteCommandAccess(const DbSortRule& a_list, size_t a_ruleIndex)
{
    const DbSortRuleKind& kind = *a_list.kind->childKind;
    const EDBACCESS unmoved = kind.showsDisabled ? DB_ACCESS_DISABLED : DB_ACCESS_HIDDEN;
    const auto move = [&](bool a_isPossible) {
        return kind.isMovable && m_isFeatureOn && a_isPossible ? DB_ACCESS_ENABLED : unmoved;
    };
    m_text.Open(2, "sortmgraccessitem");
    m_text.Add(3, "sortmgraccesschange", DB_ACCESS_ENABLED);
    m_text.Add(3, "sortmgraccessdelete", DB_ACCESS_ENABLED);
    m_text.Add(3, "sortmgraccessmoveup", move(a_ruleIndex > 0));
    m_text.Add(3, "sortmgraccessmovedown", move(a_ruleIndex + 1 < a_list.rules.size()));
    m_text.Close(2, "sortmgraccessitem");
}

// Writes whether the user can add rules to a list, and whether the user can move them.
void UserInterfaceWriter::WriteListCommandAccess(const DbSortRule& a_list, int a_level)
{
    const DbSortRuleKind& kind = *a_list.kind->childKind;
    const size_t count = a_list.rules.size();
    // A rule that is being added is already in the list, but it must not make the list appear full.
    const bool hasRoom =
        count < static_cast<size_t>(m_supportedValues.GetSupportedLimits(kind.maxCountKey).max) ||
        std::ranges::any_of(a_list.rules, &DbSortRule::isNew);
    const auto allow = [this](bool a_isPossible) {
        return m_isFeatureOn && a_isPossible ? DB_ACCESS_ENABLED : DB_ACCESS_DISABLED;
    };
    m_text.Open(a_level, "sortmgraccessitemlist");
    m_text.Add(a_level + 1, "sortmgridselected", static_cast<int>(a_list.selectedIndex));
    m_text.Add(a_level + 1, "sortmgraccesslist", allow(count > 0 || kind.showsDisabled));
    m_text.Add(a_level + 1, "sortmgraccessadd", allow(hasRoom));
    m_text.Add(a_level + 1, "sortmgraccessmove",
               kind.isMovable ? allow(count > 1) : DB_ACCESS_HIDDEN);
    m_text.Close(a_level, "sortmgraccessitemlist");
}

void UserInterfaceWriter::WriteSettings(const DbSortRule& a_rule, int a_level,
                                        const DbSortContext& a_context,
                                        const DbSortRule* a_comparedRule)
{
    ParentElements around(m_text, a_level + 1);
    for (size_t i = 0; i < a_rule.values.size(); ++i) {
        around.ChangeDepth(a_rule.kind->settings[i].depth);
        if (a_comparedRule == nullptr || a_rule.values[i] != a_comparedRule->values[i]) {
            WriteSetting(a_rule, i, a_context);
        }
    }
}

void UserInterfaceWriter::WriteSetting(const DbSortRule& a_rule, size_t a_settingIndex,
                                       const DbSortContext& a_context)
{
    const DbSortSetting& setting = a_rule.kind->settings[a_settingIndex];
    const DbSortValue& value = a_rule.values[a_settingIndex];
    const bool isNumber = setting.valueType == DbSortValueType::NUMBER;
    const bool isText =
        setting.valueType == DbSortValueType::DIGITS || setting.valueType == DbSortValueType::TEXT;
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
        WriteKeywords(a_rule, a_settingIndex, a_context);
    }
    m_text.Close(1, report);
}

void UserInterfaceWriter::WriteKeywords(const DbSortRule& a_rule, size_t a_settingIndex,
                                        const DbSortContext& a_context)
{
    const DbSortSetting& setting = a_rule.kind->settings[a_settingIndex];
    std::vector<std::string> words = m_supportedValues.GetSupportedKeywords(setting);
    if (!setting.keywords.empty()) {
        const auto place = [&](const std::string& a_word) {
            return std::ranges::find(setting.keywords, a_word) - setting.keywords.begin();
        };
        std::erase_if(words, [&](const std::string& a_word) {
            return place(a_word) == std::ssize(setting.keywords);
        });
        std::ranges::sort(words, {}, place);
    }
    m_text.Open(2, "enumitemlist");
    for (const std::string& word : words) {
        if (m_view.isEditing && setting.isUnique &&
            a_context.IsValueUsedByOtherRule(a_rule, a_settingIndex, word)) {
            continue;
        }
        m_text.Open(3, "enumitem");
        m_text.Add(4, "value", word);
        m_text.Add(4, "text", m_supportedValues.GetLabel(setting, word), true);
        m_text.Close(3, "enumitem");
    }
    m_text.Close(2, "enumitemlist");
}

} // namespace

std::string DbSortCreateXmlForScanner(const DbSortRule& a_rules)
{
    XmlText text;
    WriteRuleForScanner(text, a_rules, 0);
    return text.ExtractText();
}

std::string DbSortCreateXmlForUser(const DbSortRule& a_rules,
                                   const CDbSortChoices& a_supportedValues,
                                   const DbSortView& a_view)
{
    UserInterfaceWriter people(a_supportedValues, a_view, DbSortIsFeatureOn(a_rules));
    people.Write(a_rules, 0, nullptr, 0, a_view.comparedRules);
    return people.ExtractText();
}
