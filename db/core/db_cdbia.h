// CDbIa: the rules of image addresses, by which documents are counted and named.

#pragma once

#include "db/core/db_cdbdatum.h"

// Exists on models that can index documents. Capabilities that it governs hand their own rules on.
class CDbIa {
public:
    void FixDefault(CDbDatum& a_datum);
    void FixAccess(CDbDatum& a_datum);
    void React(CDbDatum& a_datum, const CDbDatum& a_changed);
    EDBSTS Validate(CDbDatum& a_datum, EDBID_WINDOW a_window, int a_value);
    EDBSTS Validate(CDbDatum& a_datum, EDBID_WINDOW a_window, const char* a_text);
    void MakeXml(CDbDatum& a_datum, int a_value, EDBDEVICEDATA a_mask);
};
