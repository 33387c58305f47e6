// CDbString: a setting whose value is a string.

#pragma once

#include "db/values/db_cdbdatum.h"

class CDbString : public CDbDatum {
public:
    CDbString() : CDbDatum(DB_CONTAINERTYPE_STRING) { m_strings = &m_ownStrings; }
    void InitString(EDBACCESS a_access, EDBDEVICEDATA a_devices, size_t a_maxLength,
                    const char* a_text);

    void Reset() override;
    void FixDefaultReset() override;
    using CDbDatum::Copy;
    using CDbDatum::MakeXml;
    using CDbDatum::Validate;
    virtual void Copy(const char* a_text) { CopyCurrentString(a_text); }
    // Returns the string that is checked and stored when a_text is set. Derived classes can correct
    // a_text, for example shorten it.
    virtual std::string NormalizeValue(const std::string& a_text) const { return a_text; }
    // Like CDbDatum::Validate, but for a string.
    virtual EDBSTS Validate(EDBID_WINDOW a_window, const char* a_text);
    // Like CDbDatum::MakeXml, but for a string.
    virtual void MakeXml(const char* a_text, EDBDEVICEDATA a_devices);

private:
    DbStringValues m_ownStrings;
};
