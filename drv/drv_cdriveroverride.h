// COverride: reads an XML file with which a front end overrides two settings for the next scans:
// the document type, and the color that is removed from images.

#pragma once

#include <string>

#include "os/document/os_cosxml.h"

class CDatabase;

class COverride {
public:
    // Reads the document type and the color from a_text, an XML text with an <override> element,
    // and stores them in the database (CDatabase::GetOverride). If the document type or the color
    // is unknown, the function fails, but may have stored the other value.
    static EOSSTS Process(const std::string& a_text, CDatabase* a_database);

private:
    explicit COverride(CDatabase* a_database) : m_database(*a_database) {}

    OS_XML_HANDLER(COverride, EnterOverride);
    OS_XML_HANDLER(COverride, EnterDocumenttype);
    OS_XML_HANDLER(COverride, EnterEcdo);

    CDatabase& m_database;
};
