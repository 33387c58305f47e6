// CDbIa: the rules for image addresses, which number and name documents.

#pragma once

#include <string>

#include "db/values/db_cdbdatum.h"

// The rules of the settings for image addresses, indexing, batches and patch sheets. The database
// has an object of this class only if the model can index documents.
//
// An image address, such as A.1.12, has up to four fields. A field contains fixed text or the
// counter of a level. Each field has a template, which defines its content and length: "FFF" stands
// for three characters of text, and "22" for two digits of the counter of level 2.
class CDbIa {
public:
    // Adapts the default, the list of values and the limits of a_setting to the model.
    void FixDefault(CDbDatum& a_setting);
    // Updates the access of a_setting.
    void FixAccess(CDbDatum& a_setting);
    // Does the work of CDbDatum::ReactToChange for a_setting.
    void ReactToChange(CDbDatum& a_setting, const CDbDatum& a_changed);
    // Does the work of CDbDatum::MakeXml for a_setting.
    void MakeXml(CDbDatum& a_setting, int a_value, EDBDEVICEDATA a_devices);

    // Remembers the current value of the setting IMAGEADDRESS as the scanner's last known address.
    // Call this after a scan, before the new address is read from the scanner.
    void RecordCurrentAddress();
    // Returns true if a_scannerAddress, which the scanner has reported, should replace the image
    // address in the database. Returns false if a user has set an address that the scanner hasn't
    // adopted yet.
    bool AcceptsScannerAddress(const char* a_scannerAddress);

    // ---- Defined in db_cdbiavalidate.cpp

    // Returns an error if a_setting can't have this value now.
    EDBSTS Validate(CDbDatum& a_setting, EDBID_WINDOW a_window, int a_value);
    EDBSTS Validate(CDbDatum& a_setting, EDBID_WINDOW a_window, const char* a_text);

    // ---- Defined in db_cdbia.cpp

    // Returns true if a_id is one of the four fields of the image address.
    static bool IsField(int a_id)
    {
        return a_id >= DB_ID_IMAGEADDRESS_A && a_id <= DB_ID_IMAGEADDRESS_D;
    }
    static bool UsesImageAddresses();        // whether documents are indexed by image addresses
    static bool IsLevelCounted(int a_level); // whether a field contains the counter of this level
    // Returns true if values are accepted without a check. While a profile is being loaded, its
    // values may not fit together yet. The configuration can also turn off the checks for commands
    // and for the settings window.
    static bool IsValidationOff();

private:
    std::string m_lastScannerAddress; // the last known address of the scanner
};
