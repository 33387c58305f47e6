// DbSetting: a setting of the scanner, for whoever reads or changes it.

#pragma once

#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "db/values/db_cdbrange.h"

// Which of its values is meant.
enum class DbOf {
    NOW,  // the scanner is asked where it knows better
    KEPT, // the same, but nobody is asked
    DEFAULT,
};

// What DbAt finds. It is empty when the model has no such setting: then it reads as 0, "" and no
// list, and refuses what it is set to.
//
// Any thread may use it: each operation takes the database's lock, and lets go of it while it calls
// the device. What -> leads to is for reading what never changes, and for rules, which hold the
// lock: they store values with ->Put(), which checks nothing, and to which nobody reacts.
class DbSetting {
public:
    DbSetting() = default;
    DbSetting(CDbDatum* a_datum);
    explicit operator bool() const { return m_datum != nullptr; }
    bool operator==(const DbSetting&) const = default;
    CDbDatum& operator*() const; // one without access when it is empty
    CDbDatum* operator->() const { return &**this; }
    CDbDatum* Datum() const { return m_datum; } // null when it is empty

    EDBACCESS Access() const; // what may be done with it now
    int Number(DbOf a_which = DbOf::NOW) const;
    std::string Text(DbOf a_which = DbOf::NOW) const;
    // What can be chosen. It holds until the lock is let go, which reading a value NOW may do, too.
    // Replies to a change need no memory for it.
    std::span<const int> List(DbOf a_which = DbOf::NOW) const OS_REQUIRES(g_dbLock);
    bool Offers(int a_value, DbOf a_which = DbOf::NOW) const;
    bool IsSelection() const; // its list is what was selected, and its value says but one of it
    DbLimits Limits(DbOf a_which = DbOf::NOW) const;
    // Its values in tasks and for people; null for what it can't be.
    const DbLookupEnum* Word(int a_value) const;
    const DbLookupEnum* Word(const std::string& a_word) const;

    // As a user may: checked, and all others react to it. A text that can't be changed stays, which
    // is no failure.
    EDBSTS Set(int a_value) const;
    EDBSTS Set(const std::string& a_text) const;
    // The same where it is well when the model lacks the setting, or offers other values.
    template <class Value>
    void Try(const Value& a_value) const
    {
        std::ignore = Set(a_value);
    }
    EDBSTS SetList(const std::vector<int>& a_values) const;
    EDBSTS SetLimits(int a_value, const DbLimits& a_limits) const;
    EDBSTS Reset() const;
    // As the scanner reports it, although nobody may change it.
    void Force(int a_value) const;
    EDBSTS Force(const std::string& a_text) const; // unless it is too long

private:
    CDbDatum* m_datum = nullptr;
};

// The one way to a setting: the machine's, or else that of a camera, in a window.
inline constexpr int g_dbCurrent = -1;
DbSetting DbAt(int a_id, int a_bin = g_dbCurrent, int a_window = g_dbCurrent);
