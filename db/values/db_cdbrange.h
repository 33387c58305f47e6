// CDbRange: a setting whose value is a number within limits.

#pragma once

#include "db/values/db_cdbdatum.h"

// Valid values are min, min + step, min + 2 * step and so on, and always max.
struct DbLimits {
    int min = 0;
    int max = 0;
    int step = 0;
    bool operator==(const DbLimits&) const = default;
};

class CDbRange : public CDbDatum {
public:
    CDbRange() : CDbDatum(DB_CONTAINERTYPE_RANGE) {}
    void InitRangeLong(EDBACCESS a_access, EDBDEVICEDATA a_devices, int a_value,
                       const DbLimits& a_limits);

    const DbLimits& GetLimits() const { return m_limits; }
    const DbLimits& GetDefaultLimits() const { return m_defaultLimits; }
    int GetMin() const { return m_limits.min; }
    int GetMax() const { return m_limits.max; }
    // Sets the current value and its limits. Returns DB_STS_BADARGUMENT if they are invalid, for
    // example if the limits aren't within the default limits.
    //
    // To set the value in one of the windows 1 to 10, pass the object of this window as
    // a_windowObject. The limits apply to all windows.
    EDBSTS SetCurrent(int a_value, int a_min, int a_max, int a_step,
                      CDbDatum* a_windowObject = nullptr);
    // Sets the default value and the default limits. FixDefaultReset copies them to the current
    // value and limits. If the arguments are invalid, logs an error and changes nothing.
    void SetDefault(int a_value, int a_min, int a_max, int a_step);

    void Remember(DbSnapshotKind a_purpose) override;
    void Restore(DbSnapshotKind a_purpose) override;
    void Reset() override;
    void FixDefaultReset() override;
    bool Compare(int a_value, int a_other) const override { return a_value != a_other; }
    EDBSTS Validate(EDBID_WINDOW a_window, int a_value) override;
    void MakeXml(int a_value, EDBDEVICEDATA a_devices) override;

private:
    DbLimits m_limits;
    DbLimits m_defaultLimits;
    DbSnapshots<DbLimits> m_limitsSnapshots;
};
