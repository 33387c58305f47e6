// Takes over what an XML text says of rules.

#pragma once

#include <optional>

#include "db/sorting/db_sortrules.h"
#include "os/document/os_cosxmldocument.h"

enum class DbSortTaken {
    ALL,
    PARTLY, // a value was refused, and the old one stays
    NOT,    // the rules are half done
};

// What a text is there for.
enum class DbSortText {
    STORED, // all rules, as they were kept: limits may have changed since
    WHOLE,  // all rules, as somebody wants them
    NEW,    // the last rule that it names is to be made
    EDITED, // the rules are there already
};

class DbSortReader {
public:
    DbSortReader(const CDbSortOffer& a_offer, const OsXmlDocument& a_document, DbSortText a_text)
        : m_offer(a_offer), m_document(a_document), m_text(a_text)
    {
    }

    DbSortTaken Read(const OsXmlAtom& a_element, DbSortRule& a_rules);

    // The first element of that name, wherever it stands; or null.
    static const OsXmlAtom* Find(const OsXmlDocument& a_document, std::string_view a_name);
    // The first element in another one; or null.
    static const OsXmlAtom* FindIn(const OsXmlDocument& a_document, const OsXmlAtom& a_element,
                                   std::string_view a_name);
    // The place of the rule that an element names, if it names one.
    static std::optional<size_t> IndexOf(const OsXmlDocument& a_document,
                                         const OsXmlAtom& a_element);
    // Makes it the selected one, which is also meant by an element that names none. Null, with a
    // line in the log, when there is none.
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
    const DbSortRule* m_rules = nullptr; // all of them
};
