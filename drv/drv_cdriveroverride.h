// COverride: a caller's file that says, for the scans to come, what kind of documents these are and
// which color drops out, whatever the settings have.

#pragma once

#include <string>

#include "os/document/os_cosxml.h"

class CDatabase;

class COverride {
public:
    // Fills the database's record. Of a document with a fault, what stands before it counts.
    static EOSSTS Process(const std::string& a_text, CDatabase* a_database);

private:
    explicit COverride(CDatabase* a_database) : m_database(*a_database) {}

    OS_XML_HANDLER(COverride, EnterOverride);
    OS_XML_HANDLER(COverride, EnterDocumenttype);
    OS_XML_HANDLER(COverride, EnterEcdo);

    CDatabase& m_database;
};
