// CStamp: the texts of stamps as they were before somebody began to edit them.

#pragma once

#include <map>
#include <string>

#include "db/model/db_types.h"

// The driver's task lock is held.
class CStamp {
public:
    void RememberText();
    // What has changed since then gets its old value. Nothing does while nothing was remembered.
    void RestoreText();
    bool CheckIfValuesChanged() const;

private:
    std::map<EDBID, std::string> m_values; // numbers as digits; only what the model has
};
