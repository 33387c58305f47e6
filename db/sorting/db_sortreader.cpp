// Applies the elements of an XML text to sorting rules.

#include "db/sorting/db_sortreader.h"

#include <algorithm>
#include <charconv>
#include <climits>

#include "os/base/text/os_cosstring.h"

// Walks the elements of an XML text and writes their values into a tree of DbSortRule objects.
// Read stores the root in m_rules, which the private methods need to find out whether the feature
// is on, and starts ReadContentOfRule. That method passes settings to SetValue and nested rules to
// ReadChildRule, which adds or selects a rule, depending on the mode, and then calls
// ReadContentOfRule for it. The worst result travels back up, and a failure ends the reading.
const OsXmlAtom* DbSortReader::Find(const OsXmlDocument& a_document, std::string_view a_name)
{
    const OsXmlAtoms& atoms = a_document.Atoms();
    for (uint32_t i = 0; i < atoms.Count(); ++i) {
        if (atoms[i].type == OS_XML_TYPE_TAG && a_document.Name(atoms[i]) == a_name) {
            return &atoms[i];
        }
    }
    return nullptr;
}

const OsXmlAtom* DbSortReader::FindChild(const OsXmlDocument& a_document,
                                         const OsXmlAtom& a_element, std::string_view a_name)
{
    const OsXmlAtom* child = a_element.FirstChild();
    while (child != nullptr && a_document.Name(*child) != a_name) {
        child = child->NextSibling();
    }
    return child;
}

std::optional<size_t> DbSortReader::ReadRuleIndex(const OsXmlDocument& a_document,
                                                  const OsXmlAtom& a_element)
{
    const OsXmlAtom* const id = FindChild(a_document, a_element, "sortmgrid");
    const std::string_view text = id == nullptr ? "" : a_document.Data(*id);
    if (text.empty()) {
        return {};
    }
    size_t index = 0;
    const char* const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, index);
    // "3" gives 3. "3a" leaves a rest and "-1" is an error for an unsigned type, so both give
    // SIZE_MAX. The error check is also needed for a number that is too large, because then all
    // digits are consumed.
    return rest == end && error == std::errc() ? index : SIZE_MAX;
}

DbSortReadResult DbSortReader::Read(const OsXmlAtom& a_element, DbSortRule& a_rules)
{
    m_rules = &a_rules;
    return ReadContentOfRule(a_element, a_rules);
}

DbSortReadResult DbSortReader::ReadContentOfRule(const OsXmlAtom& a_ruleElement, DbSortRule& a_rule)
{
    const DbSortRuleKind& kind = *a_rule.kind;
    DbSortReadResult taken = DbSortReadResult::APPLIED;
    for (const OsXmlAtom* child = a_ruleElement.FirstChild();
         child != nullptr && taken != DbSortReadResult::FAILED; child = child->NextSibling()) {
        const std::string_view name = m_document.Name(*child);
        const auto setting = std::ranges::find(kind.settings, name, &DbSortSetting::element);
        if (setting != kind.settings.end()) {
            // The enumerators are ordered from best to worst, so the maximum keeps PARTLY_APPLIED
            // even if later values are applied.
            taken = std::max(
                taken, SetValue(m_document.Data(*child), a_rule, setting - kind.settings.begin()));
        } else if (kind.childKind != nullptr && name == kind.childKind->element) {
            taken = std::max(taken, ReadChildRule(*child, a_rule));
        } else if (std::ranges::count(g_dbSortParentElements, name) != 0) {
            // These elements only group settings, so their content belongs to the same rule.
            // Elements with other names are ignored.
            taken = std::max(taken, ReadContentOfRule(*child, a_rule));
        }
    }
    return taken;
}

DbSortReadResult DbSortReader::ReadChildRule(const OsXmlAtom& a_element, DbSortRule& a_parentRule)
{
    const DbSortRuleKind& kind = *a_parentRule.kind->childKind;
    // In the mode ADD, a group that contains a rule is only selected, and the rule in it is added.
    // A group without a rule is added itself.
    const bool isInner = kind.childKind != nullptr &&
                         FindChild(m_document, a_element, kind.childKind->element) != nullptr;
    const bool isMade = m_mode == DbSortReadMode::RESTORE || m_mode == DbSortReadMode::REPLACE ||
                        (m_mode == DbSortReadMode::ADD && !isInner);
    DbSortRule* const found =
        isMade ? Add(a_parentRule) : Select(m_document, a_element, a_parentRule);
    if (found == nullptr) {
        return DbSortReadResult::FAILED;
    }
    DbSortRule& rule = *found;
    // Created after Add, because a growing list can move its rules and would leave the span
    // dangling.
    const DbSortContext around = {m_supportedValues, a_parentRule.rules,
                                  DbSortIsFeatureOn(*m_rules)};
    // SetNumber compares numbers with these limits, so they must be up to date before reading.
    // Clamping also brings defaults that the text doesn't mention into range.
    DbSortUpdateAccessAndLimits(rule, around);
    DbSortClampNumbers(rule);
    const DbSortReadResult taken = ReadContentOfRule(a_element, rule);
    if (m_mode == DbSortReadMode::ADD || m_mode == DbSortReadMode::CHANGE) {
        DbSortMakeValuesUnique(rule, around);
    }
    // The new values can change the limits, for example if a size rule gets another destination,
    // so both steps are repeated.
    DbSortUpdateAccessAndLimits(rule, around);
    DbSortClampNumbers(rule);
    return taken;
}

DbSortRule* DbSortReader::Add(DbSortRule& a_rules) const
{
    const DbSortRuleKind& kind = *a_rules.kind->childKind;
    std::vector<DbSortRule>& rules = a_rules.rules;
    if (rules.size() >=
        static_cast<size_t>(m_supportedValues.GetSupportedLimits(kind.maxCountKey).max)) {
        OS_LOG_AT(kind.source, __LINE__, OS_LOGFLAG_SEVERE, "Too many %s. We already have <%d>...",
                  kind.plural, static_cast<int>(rules.size()));
        return nullptr;
    }
    rules.emplace_back(kind, m_supportedValues).isNew = m_mode == DbSortReadMode::ADD;
    a_rules.selectedIndex = rules.size() - 1;
    // A new rule starts with the defaults, which another rule may already use. If the first size
    // rule has "lessthan", for example, the second one gets "between" if the scanner supports it.
    DbSortMakeValuesUnique(rules.back(), {m_supportedValues, rules, DbSortIsFeatureOn(*m_rules)});
    return &rules.back();
}

DbSortRule* DbSortReader::Select(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                                 DbSortRule& a_rules)
{
    const DbSortRuleKind& kind = *a_rules.kind->childKind;
    // An invalid index is SIZE_MAX and thus fails the check below, as does any index in an empty
    // list.
    const size_t index = ReadRuleIndex(a_document, a_element).value_or(a_rules.selectedIndex);
    if (index >= a_rules.rules.size()) {
        OS_LOG_AT(kind.source, __LINE__, OS_LOGFLAG_ERROR, "Couldn't find %s <%d> of %d %s...",
                  kind.name, static_cast<int>(index), static_cast<int>(a_rules.rules.size()),
                  kind.plural);
        return nullptr;
    }
    a_rules.selectedIndex = index;
    return &a_rules.rules[index];
}

DbSortReadResult DbSortReader::SetValue(std::string_view a_text, DbSortRule& a_rule,
                                        size_t a_settingIndex) const
{
    const DbSortRuleKind& kind = *a_rule.kind;
    const DbSortSetting& setting = kind.settings[a_settingIndex];
    DbSortValue& value = a_rule.values[a_settingIndex];
    const std::string text(a_text);
    const bool isNumber = setting.valueType == DbSortValueType::NUMBER;
    value.isSetByCommand = true;
    if (isNumber ? SetNumber(text, setting, &value) : SetStringIfValid(text, setting, &value)) {
        return DbSortReadResult::APPLIED;
    }
    OS_LOG_AT(kind.source, __LINE__, OS_LOGFLAG_ERROR, "Invalid Value for '%s'...<%s>",
              setting.element.data(), text.c_str());
    // The user may have emptied the input field to type a new text. Let the command fail, so that
    // the old text doesn't reappear in the field.
    const bool isBeginning = text.empty() && !isNumber;
    // An empty number counts as 0 and not as a beginning, so if 0 is outside the limits,
    // IS_REPORTED still applies.
    return setting.invalidValue == DbSortInvalidValue::IS_REPORTED && !isBeginning
               ? DbSortReadResult::PARTLY_APPLIED
               : DbSortReadResult::FAILED;
}

static bool HasOnlyDigits(std::string_view a_text)
{
    // Also true for an empty string, which SetNumber relies on.
    return a_text.find_first_not_of("0123456789") == a_text.npos;
}

bool DbSortReader::SetStringIfValid(const std::string& a_text, const DbSortSetting& a_setting,
                                    DbSortValue* a_value) const
{
    // If there is a maximum length, an empty text is rejected, too.
    const int length = a_setting.maxCharacters == 0 ? 0 : COsString::SUtf8Len(a_text.c_str());
    const bool isFitting =
        a_setting.maxCharacters == 0 || (length > 0 && length <= a_setting.maxCharacters);
    if (!isFitting ||
        (a_setting.valueType == DbSortValueType::WORD &&
         !m_supportedValues.SupportsKeyword(a_setting, a_text)) ||
        (a_setting.valueType == DbSortValueType::DIGITS && !HasOnlyDigits(a_text)) ||
        a_text.find(g_osCdataClose) != a_text.npos) { // XML can't contain this string
        return false;
    }
    a_value->text = a_text;
    return true;
}

// Stores the number a_text in a_value. Returns false if the number is invalid. An empty string
// means 0.
bool DbSortReader::SetNumber(std::string_view a_text, const DbSortSetting& a_setting,
                             DbSortValue* a_value) const
{
    if (!HasOnlyDigits(a_text)) {
        return false;
    }
    int number = 0;
    const char* const end = a_text.data() + a_text.size();
    // On overflow, from_chars leaves the number at 0, so it's set to INT_MAX here to count as too
    // large. An empty text is a different error and keeps 0.
    if (std::from_chars(a_text.data(), end, number).ec == std::errc::result_out_of_range) {
        number = INT_MAX;
    }
    const DbLimits& limits = a_value->limits;
    // Numbers that may be moved are stored as they are, and ReadChildRule clamps them after the
    // whole rule was read. This way, they meet the final limits, whatever the order of the
    // elements.
    const bool isMoved = a_setting.invalidValue == DbSortInvalidValue::IS_CLAMPED ||
                         m_mode == DbSortReadMode::RESTORE;
    if (!isMoved && (number < limits.min || number > limits.max)) {
        return false;
    }
    a_value->number = number;
    return true;
}
