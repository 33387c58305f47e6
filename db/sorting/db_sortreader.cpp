// Applies the elements of an XML text to sorting rules.

#include "db/sorting/db_sortreader.h"

#include <algorithm>
#include <charconv>
#include <climits>

#include "os/base/text/os_cosstring.h"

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

const OsXmlAtom* DbSortReader::FindIn(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                                      std::string_view a_name)
{
    const OsXmlAtom* child = a_element.FirstChild();
    while (child != nullptr && a_document.Name(*child) != a_name) {
        child = child->Sibling();
    }
    return child;
}

std::optional<size_t> DbSortReader::IndexOf(const OsXmlDocument& a_document,
                                            const OsXmlAtom& a_element)
{
    const OsXmlAtom* const id = FindIn(a_document, a_element, "sortmgrid");
    const std::string_view text = id == nullptr ? "" : a_document.Data(*id);
    if (text.empty()) {
        return {};
    }
    size_t index = 0;
    const char* const end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, index);
    return rest == end && error == std::errc() ? index : SIZE_MAX;
}

DbSortTaken DbSortReader::Read(const OsXmlAtom& a_element, DbSortRule& a_rules)
{
    m_rules = &a_rules;
    return ReadElements(a_element, a_rules);
}

DbSortTaken DbSortReader::ReadElements(const OsXmlAtom& a_element, DbSortRule& a_rule)
{
    const DbSortKind& kind = *a_rule.kind;
    DbSortTaken taken = DbSortTaken::ALL;
    for (const OsXmlAtom* child = a_element.FirstChild();
         child != nullptr && taken != DbSortTaken::NOT; child = child->Sibling()) {
        const std::string_view name = m_document.Name(*child);
        const auto setting = std::ranges::find(kind.settings, name, &DbSortSetting::element);
        if (setting != kind.settings.end()) {
            taken = std::max(taken,
                             Put(m_document.Data(*child), a_rule, setting - kind.settings.begin()));
        } else if (kind.rules != nullptr && name == kind.rules->element) {
            taken = std::max(taken, ReadRule(*child, a_rule));
        } else if (std::ranges::count(g_dbSortAround, name) != 0) {
            taken = std::max(taken, ReadElements(*child, a_rule));
        }
    }
    return taken;
}

DbSortTaken DbSortReader::ReadRule(const OsXmlAtom& a_element, DbSortRule& a_rules)
{
    const DbSortKind& kind = *a_rules.kind->rules;
    const bool isInner =
        kind.rules != nullptr && FindIn(m_document, a_element, kind.rules->element) != nullptr;
    const bool isMade = m_text == DbSortText::STORED || m_text == DbSortText::WHOLE ||
                        (m_text == DbSortText::NEW && !isInner);
    DbSortRule* const found = isMade ? Add(a_rules) : Select(m_document, a_element, a_rules);
    if (found == nullptr) {
        return DbSortTaken::NOT;
    }
    DbSortRule& rule = *found;
    const DbSortAround around = {m_offer, a_rules.rules, DbSortIsOn(*m_rules)};
    DbSortSettle(rule, around);
    DbSortMoveIntoLimits(rule);
    const DbSortTaken taken = ReadElements(a_element, rule);
    if (m_text == DbSortText::NEW || m_text == DbSortText::EDITED) {
        DbSortMakeUnique(rule, around);
    }
    DbSortSettle(rule, around);
    DbSortMoveIntoLimits(rule);
    return taken;
}

DbSortRule* DbSortReader::Add(DbSortRule& a_rules) const
{
    const DbSortKind& kind = *a_rules.kind->rules;
    std::vector<DbSortRule>& rules = a_rules.rules;
    if (rules.size() >= static_cast<size_t>(m_offer.Limits(kind.most).max)) {
        OS_LOG_AT(kind.source, __LINE__, OS_LOGFLAG_SEVERE, "Too many %s. We already have <%d>...",
                  kind.plural, static_cast<int>(rules.size()));
        return nullptr;
    }
    rules.emplace_back(kind, m_offer).isNew = m_text == DbSortText::NEW;
    a_rules.selected = rules.size() - 1;
    DbSortMakeUnique(rules.back(), {m_offer, rules, DbSortIsOn(*m_rules)});
    return &rules.back();
}

DbSortRule* DbSortReader::Select(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                                 DbSortRule& a_rules)
{
    const DbSortKind& kind = *a_rules.kind->rules;
    const size_t index = IndexOf(a_document, a_element).value_or(a_rules.selected);
    if (index >= a_rules.rules.size()) {
        OS_LOG_AT(kind.source, __LINE__, OS_LOGFLAG_ERROR, "Couldn't find %s <%d> of %d %s...",
                  kind.name, static_cast<int>(index), static_cast<int>(a_rules.rules.size()),
                  kind.plural);
        return nullptr;
    }
    a_rules.selected = index;
    return &a_rules.rules[index];
}

DbSortTaken DbSortReader::Put(std::string_view a_text, DbSortRule& a_rule, size_t a_setting) const
{
    const DbSortKind& kind = *a_rule.kind;
    const DbSortSetting& setting = kind.settings[a_setting];
    DbSortValue& value = a_rule.values[a_setting];
    const std::string text(a_text);
    const bool isNumber = setting.as == DbSortAs::NUMBER;
    value.isNamed = true;
    if (isNumber ? PutNumber(text, setting, &value) : PutText(text, setting, &value)) {
        return DbSortTaken::ALL;
    }
    OS_LOG_AT(kind.source, __LINE__, OS_LOGFLAG_ERROR, "Invalid Value for '%s'...<%s>",
              setting.element.data(), text.c_str());
    // An empty string may mean that the user is about to type a new one. The command fails then,
    // because a reply with the old string would put it back into the input field.
    const bool isBeginning = text.empty() && !isNumber;
    return setting.misfit == DbSortMisfit::IS_TOLD && !isBeginning ? DbSortTaken::PARTLY
                                                                   : DbSortTaken::NOT;
}

static bool IsDigits(std::string_view a_text)
{
    return a_text.find_first_not_of("0123456789") == a_text.npos;
}

bool DbSortReader::PutText(const std::string& a_text, const DbSortSetting& a_setting,
                           DbSortValue* a_value) const
{
    const int length = a_setting.longest == 0 ? 0 : COsString::SUtf8Len(a_text.c_str());
    const bool isFitting = a_setting.longest == 0 || (length > 0 && length <= a_setting.longest);
    if (!isFitting || (a_setting.as == DbSortAs::WORD && !m_offer.Has(a_setting, a_text)) ||
        (a_setting.as == DbSortAs::DIGITS && !IsDigits(a_text)) ||
        a_text.find(g_osCdataClose) != a_text.npos) { // XML can't contain this string
        return false;
    }
    a_value->text = a_text;
    return true;
}

// Applies a number. An empty string means 0.
bool DbSortReader::PutNumber(std::string_view a_text, const DbSortSetting& a_setting,
                             DbSortValue* a_value) const
{
    if (!IsDigits(a_text)) {
        return false;
    }
    int number = 0;
    const char* const end = a_text.data() + a_text.size();
    if (std::from_chars(a_text.data(), end, number).ec == std::errc::result_out_of_range) {
        number = INT_MAX;
    }
    const DbLimits& limits = a_value->limits;
    const bool isMoved = a_setting.misfit == DbSortMisfit::IS_MOVED || m_text == DbSortText::STORED;
    if (!isMoved && (number < limits.min || number > limits.max)) {
        return false;
    }
    a_value->number = number;
    return true;
}
