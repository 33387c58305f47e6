// DbSetting: finds, reads and changes a setting of the scanner.

#pragma once

#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "db/values/db_cdbrange.h"

// Selects which value of a setting is read.
enum class DbValueKind {
    CURRENT, // current value; read from the device if the device stores it
    STORED,  // current value in the database, without a call to the device
    DEFAULT,
};

// A setting for one camera and window, or for the whole scanner, as found by DbGetSetting. It is
// empty if the model doesn't support the setting. An empty DbSetting is read as 0, "" or an empty
// list, and its value can't be set.
//
// Most functions acquire the database lock, and release it while they call the device.
//
// The operators * and -> return the setting object. Without the database lock, only use it to read
// properties that never change, such as the name.
class DbSetting {
public:
    DbSetting() = default;
    DbSetting(CDbDatum* a_setting);
    explicit operator bool() const { return m_object != nullptr; }
    bool operator==(const DbSetting&) const = default;
    CDbDatum& operator*() const; // an unsupported setting if this is empty
    CDbDatum* operator->() const { return &**this; }
    CDbDatum* GetSettingObject() const { return m_object; } // null if this is empty

    EDBACCESS GetAccess() const; // whether the setting can be changed now
    int GetNumber(DbValueKind a_kind = DbValueKind::CURRENT) const;
    std::string GetString(DbValueKind a_kind = DbValueKind::CURRENT) const;
    // Returns the values that can be selected. The list is valid until the database lock is
    // released. GetNumber() and GetString() can release the lock, so don't call them while you use
    // the list.
    std::span<const int> GetValueList(DbValueKind a_kind = DbValueKind::CURRENT) const
        OS_REQUIRES(g_dbLock);
    bool ListContains(int a_value, DbValueKind a_kind = DbValueKind::CURRENT) const;
    // Returns true if users can select several values of the setting at the same time.
    // GetValueList() then returns the selected values, and GetNumber() only one of them.
    bool IsSelectionList() const;
    // Returns the limits of a numeric setting, or zeros if the setting has no limits.
    DbLimits GetLimits(DbValueKind a_kind = DbValueKind::CURRENT) const;
    // Returns the record of a value, which contains its keyword and its label for users. Returns
    // null if the setting has no such value.
    const DbValueNames* FindValueNames(int a_value) const;
    const DbValueNames* FindValueNames(const std::string& a_keyword) const;

    // Checks a value, stores it, and lets other settings react. Returns an error if the value isn't
    // allowed.
    EDBSTS Set(int a_value) const;
    // Like Set above, but if the setting can't be changed now, keeps the old string and returns
    // DB_STS_SUCCESS.
    EDBSTS Set(const std::string& a_text) const;
    // Like Set, but ignores errors. Use this if a model may lack the setting or the value.
    template <class Value>
    void SetIfSupported(const Value& a_value) const
    {
        std::ignore = Set(a_value);
    }
    // Replaces the list of values that can be selected. The current value remains, even if the new
    // list doesn't contain it. Other settings don't react.
    EDBSTS SetList(const std::vector<int>& a_values) const;
    // Sets a number and its limits, and lets other settings react.
    EDBSTS SetValueAndLimits(int a_value, const DbLimits& a_limits) const;
    EDBSTS Reset() const; // to the default
    // Stores a value, for example one that the scanner has reported. If users can't change the
    // setting now, the value isn't checked. Otherwise, a value that isn't allowed is ignored.
    void SetFromScanner(int a_value) const;
    EDBSTS SetFromScanner(const std::string& a_text) const; // fails if the string is too long

private:
    CDbDatum* m_object = nullptr;
};

// For DbGetSetting: the current camera, or the current window.
inline constexpr int g_dbCurrentCameraOrWindow = -1;
// Finds a setting. a_bin and a_window are ignored for machine settings.
DbSetting DbGetSetting(int a_id, int a_bin = g_dbCurrentCameraOrWindow,
                       int a_window = g_dbCurrentCameraOrWindow);
