// COverride: reads an XML file in which a front end specifies a document type and a dropout color
// for the next scans. These values are used instead of the settings.

#pragma once

#include <string>

#include "os/document/os_cosxml.h"

class CDatabase;

class COverride {
public:
    // Reads a_text, the content of the front end's XML file, and stores the document type and the
    // dropout color in the database (CDatabase::GetOverride). If one of the values is unknown, the
    // function fails, but the values before it are stored.
    static EOSSTS Process(const std::string& a_text, CDatabase* a_database);

private:
    explicit COverride(CDatabase* a_database) : m_database(*a_database) {}

    OS_XML_HANDLER(COverride, EnterOverride);
    OS_XML_HANDLER(COverride, EnterDocumenttype);
    OS_XML_HANDLER(COverride, EnterEcdo);

    CDatabase& m_database;
};
