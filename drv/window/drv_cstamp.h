// CStamp: remembers the texts of digital stamps, so that they can be restored after the user has
// edited them.

#pragma once

#include <map>
#include <string>

#include "db/model/db_types.h"

// Remembers and restores the texts of digital stamps, which are added to images. Callers must hold
// the driver's task lock.
class CStamp {
public:
    // Stores the current texts of the stamps.
    void RememberText();
    // Restores texts that have changed since RememberText was called. Without that call, the
    // function does nothing.
    void RestoreText();
    // Returns true if a text has changed since RememberText was called.
    bool CheckIfValuesChanged() const;

private:
    std::map<EDBID, std::string> m_values; // numbers as digits; only settings that the model has
};
