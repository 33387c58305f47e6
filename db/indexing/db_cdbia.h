// CDbIa: the rules of image addresses, by which documents are counted and named.

#pragma once

#include <string>

#include "db/values/db_cdbdatum.h"

// Exists on models that can index documents. The capabilities of indexing, batches and patch sheets
// hand their own rules on to it.
//
// An address has up to four fields. The template of a field has one character for each of the
// field's: F for a fixed text, or 1, 2 or 3 for the counter of that level.
class CDbIa {
public:
    void FixDefault(CDbDatum& a_datum);
    void FixAccess(CDbDatum& a_datum);
    void React(CDbDatum& a_datum, const CDbDatum& a_changed);
    void MakeXml(CDbDatum& a_datum, int a_value, EDBDEVICEDATA a_mask);

    // The scanner counts its address on by itself: what it tells after a scan, or first in a
    // session, takes the place of ours.
    void ExpectAddress();
    bool IsNewAddress(const char* a_text); // that it tells; else a caller's own one stays

    // db_cdbiavalidate.cpp
    EDBSTS Validate(CDbDatum& a_datum, EDBID_WINDOW a_window, int a_value);
    EDBSTS Validate(CDbDatum& a_datum, EDBID_WINDOW a_window, const char* a_text);

    static bool IsField(int a_id)
    {
        return a_id >= DB_ID_IMAGEADDRESS_A && a_id <= DB_ID_IMAGEADDRESS_D;
    }
    static bool IsAddressing();        // whether addresses are what documents are indexed by
    static bool HasLevel(int a_level); // whether a field counts it
    static bool IsRelaxed();           // while values come that belong together

private:
    std::string m_address; // where the scanner stands, as far as it is known
};
