// DbSortReader: applies an XML text to sorting rules.

#pragma once

#include <optional>

#include "db/sorting/db_sortrules.h"
#include "os/document/os_cosxmldocument.h"

// The result of applying an XML text to sorting rules.
enum class DbSortTaken {
    ALL,
    PARTLY, // a value was invalid, and the setting keeps its old value
    NOT,    // the text has an error; the rules are incomplete and must be dropped
};

// How the rules in a text are applied.
enum class DbSortText {
    STORED, // replace all rules by saved ones; numbers are moved into the scanner's limits
    WHOLE,  // replace all rules by those that a front end has set
    NEW,    // add the innermost rule in the text
    EDITED, // change existing rules
};

class DbSortReader {
public:
    DbSortReader(const CDbSortOffer& a_offer, const OsXmlDocument& a_document, DbSortText a_text)
        : m_offer(a_offer), m_document(a_document), m_text(a_text)
    {
    }

    // Applies the child elements of a_element to a_rules.
    DbSortTaken Read(const OsXmlAtom& a_element, DbSortRule& a_rules);

    // Returns the first element with this name in the document, at any depth, or null.
    static const OsXmlAtom* Find(const OsXmlDocument& a_document, std::string_view a_name);
    // Returns the first child element with this name, or null.
    static const OsXmlAtom* FindIn(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                                   std::string_view a_name);
    // Returns the index of the rule that an element refers to with <sortmgrid>. Returns no value if
    // the element doesn't contain an index, and SIZE_MAX if the index is invalid.
    static std::optional<size_t> IndexOf(const OsXmlDocument& a_document,
                                         const OsXmlAtom& a_element);
    // Returns the rule in a_rules that an element refers to, and makes it the selected rule. If the
    // element doesn't contain an index, this is the rule that was selected before. Logs an error
    // and returns null if the rule doesn't exist.
    static DbSortRule* Select(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                              DbSortRule& a_rules);

private:
    DbSortTaken ReadElements(const OsXmlAtom& a_element, DbSortRule& a_rule);
    DbSortTaken ReadRule(const OsXmlAtom& a_element, DbSortRule& a_rules);
    DbSortRule* Add(DbSortRule& a_rules) const;
    DbSortTaken Put(std::string_view a_text, DbSortRule& a_rule, size_t a_setting) const;
    bool PutText(const std::string& a_text, const DbSortSetting& a_setting,
                 DbSortValue* a_value) const;
    bool PutNumber(std::string_view a_text, const DbSortSetting& a_setting,
                   DbSortValue* a_value) const;

    const CDbSortOffer& m_offer;
    const OsXmlDocument& m_document;
    const DbSortText m_text;
    const DbSortRule* m_rules = nullptr; // all rules of the feature
};
