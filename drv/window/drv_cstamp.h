// CStamp: remembers the texts of digital stamps, so that they can be restored after the user has
// edited them.

#pragma once

#include <map>
#include <string>

#include "db/model/db_types.h"

// Remembers the texts of digital stamps, which are added to images. The settings window can restore
// these texts, for example if the user cancels a change.
//
// Callers must hold the driver's task lock.
class CStamp {
public:
    // Remembers the current texts of the digital stamps, so that RestoreText can restore them.
    void RememberText();
    // Restores the texts of digital stamps that have changed since RememberText was called. Does
    // nothing if RememberText hasn't been called.
    void RestoreText();
    // Returns true if the text of a digital stamp has changed since RememberText was called.
    bool CheckIfValuesChanged() const;

private:
    std::map<EDBID, std::string> m_values; // numbers as digits; only settings that the model has
};
