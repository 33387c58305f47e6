// DbSortReader: reads XML texts that contain sorting rules or changes to them.

#pragma once

#include <optional>

#include "db/sorting/db_sortrules.h"
#include "os/document/os_cosxmldocument.h"

// Whether DbSortReader::Read has applied an XML text to the sorting rules.
enum class DbSortReadResult {
    APPLIED,
    PARTLY_APPLIED, // a value was invalid, and the setting keeps its old value
    FAILED,         // the text has an error; the rules are incomplete and must be dropped
};

// What DbSortReader::Read does with the rules in an XML text. For RESTORE and REPLACE, pass Read a
// DbSortRule object that doesn't contain any rules yet.
enum class DbSortReadMode {
    RESTORE, // add all rules; set numbers outside their limits to the nearest limit
    REPLACE, // add all rules
    ADD,     // add the innermost rule in the text
    CHANGE,  // change existing rules
};

class DbSortReader {
public:
    DbSortReader(const CDbSortChoices& a_supportedValues, const OsXmlDocument& a_document,
                 DbSortReadMode a_mode)
        : m_supportedValues(a_supportedValues), m_document(a_document), m_mode(a_mode)
    {
    }

    // Reads the settings and rules in a_element into a_rules (see DbSortReadMode).
    DbSortReadResult Read(const OsXmlAtom& a_element, DbSortRule& a_rules);

    // Returns the first element with this name in the document, at any depth, or null.
    static const OsXmlAtom* Find(const OsXmlDocument& a_document, std::string_view a_name);
    // Returns the first child element with this name, or null.
    static const OsXmlAtom* FindChild(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                                      std::string_view a_name);
    // Returns the index of the rule that an element refers to with <sortmgrid>. Returns no value if
    // the element doesn't contain an index, and SIZE_MAX if the index is invalid.
    static std::optional<size_t> ReadRuleIndex(const OsXmlDocument& a_document,
                                               const OsXmlAtom& a_element);
    // Returns the rule in a_rules.rules whose index is in a_element, and selects this rule. If
    // a_element contains no index, returns the selected rule. Logs an error and returns null if the
    // rule doesn't exist.
    static DbSortRule* Select(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                              DbSortRule& a_rules);

private:
    DbSortReadResult ReadContentOfRule(const OsXmlAtom& a_ruleElement, DbSortRule& a_rule);
    DbSortReadResult ReadChildRule(const OsXmlAtom& a_element, DbSortRule& a_parentRule);
    DbSortRule* Add(DbSortRule& a_rules) const;
    DbSortReadResult SetValue(std::string_view a_text, DbSortRule& a_rule,
                              size_t a_settingIndex) const;
    bool SetStringIfValid(const std::string& a_text, const DbSortSetting& a_setting,
                          DbSortValue* a_value) const;
    bool SetNumber(std::string_view a_text, const DbSortSetting& a_setting,
                   DbSortValue* a_value) const;

    const CDbSortChoices& m_supportedValues;
    const OsXmlDocument& m_document;
    const DbSortReadMode m_mode;
    const DbSortRule* m_rules = nullptr; // all rules of the feature
};
