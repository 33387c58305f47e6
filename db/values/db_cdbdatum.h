// CDbDatum, the setting object: the value and access of one setting for one camera and window, or
// for the whole scanner.

#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <optional>
#include <string>
#include <vector>

#include "db/model/db_cdblookup.h"
#include "db/model/db_lock.h"
#include "os/base/os_object.h"

class CDatabase;
class CDbDatum;

// A callback for a setting. Most callbacks read the value of the setting from the device, or send
// it there. CDbDatum::RegisterCallback registers an object for an occasion, such as a change of the
// value (EDBCALLBACK).
class DbDeviceCallback {
public:
    // Exchanges data of a_setting with the device. For example, reads its value from the device, or
    // sends the value to the device. Called without the database lock, when the event occurs for
    // which this object is registered.
    //
    // A value that the device doesn't accept remains in the database.
    virtual void Exchange(CDbDatum& a_setting) = 0;

protected:
    ~DbDeviceCallback() = default;
};

// The purposes for which the values of settings are remembered. TASK: to restore them if a task
// that sets several values fails. WINDOW: to restore them if the user cancels the settings window.
enum class DbSnapshotKind : size_t { TASK, WINDOW, LAST };
// One remembered value for each purpose in DbSnapshotKind.
template <class T>
class DbSnapshots {
public:
    T& operator[](DbSnapshotKind a_for) { return m_values[static_cast<size_t>(a_for)]; }
    void SetAll(const T& a_value) { m_values.fill(a_value); }

private:
    std::array<T, static_cast<size_t>(DbSnapshotKind::LAST)> m_values = {};
};

// The values that a CDbString stores, such as the current value and the default.
struct DbStringValues {
    std::string current;                // the current value
    std::string defaultValue;           // the default value
    DbSnapshots<std::string> restore;   // see CDbDatum::Remember
    std::string previous;               // the value before the last change
    std::string profile;                // the value in the current profile
    size_t maxLength = ms_maxBytes + 1; // in characters

    static constexpr size_t ms_maxBytes = 1023; // in bytes; profiles and replies can't contain more
};

// Returns the length of a_text in characters, or in bytes if a_text isn't valid UTF-8. Some
// programs send such strings.
int DbCountCharacters(const std::string& a_text);

// The groups of settings that profiles contain, as bits of EDBGROUP.
inline constexpr unsigned g_dbProfileGroups = 0x7021FFFF;

// The setting objects that react to changes of one setting for one camera.
struct DbReactingSettings {
    std::vector<CDbDatum*> all;
    // The objects in `all` that also react if only the access of the setting changes.
    std::vector<CDbDatum*> reactingToAccess;
};
// For each setting and camera, the setting objects that react when this setting changes.
using DbReactionTable = std::array<std::array<DbReactingSettings, DB_BIN_LAST>, DB_ID_LAST>;

// A setting object: one setting for one camera and window, or for the whole scanner.
//
// Rules and the database use this class directly, while they hold the database lock. In other code,
// use DbSetting (db_setting.h).
//
// Windows 1 to 10 have their own objects for settings that can differ between windows. These
// objects only contain values. The access, lists of values, limits and rules are those of the
// object in the base window (GetBaseWindowObject).
class CDbDatum {
public:
    // Creates the setting object for one of the windows 1 to 10, and enters it into the table of
    // all setting objects. a_baseWindowObject is the object for the same setting and camera in the
    // base window.
    CDbDatum(EDBID_WINDOW a_window, CDbDatum& a_baseWindowObject);
    virtual ~CDbDatum() = default;
    CDbDatum(const CDbDatum&) = delete;
    CDbDatum& operator=(const CDbDatum&) = delete;
    // Enters this object into the table of all setting objects, as the object for the setting a_id
    // and the camera a_bin. a_name must exist as long as the object.
    void RegisterInSettingTable(EDBID a_id, EDBBIN a_bin, const char* a_name);
    void SetLookupRecord(DbLookup2* a_record) { m_lookup = a_record; }

    EDBID_WINDOW GetWindow() const { return m_window; }
    EDBID GetId() const { return m_id; }
    EDBBIN GetBin() const { return m_bin; }
    const char* GetName() const { return m_name; } // such as PAPERSOURCE
    EDBDATATYPE GetDataType() const;
    EDBCONTAINERTYPE GetContainerType() const { return m_baseWindowObject->m_container; }
    EDBDEVICEDATA GetDeviceData() const { return m_baseWindowObject->m_deviceData; }
    DbLookup2* GetLookupRecord() const { return m_lookup; }
    // Returns the object for the same setting and camera in the base window. Objects of the base
    // window return themselves.
    CDbDatum& GetBaseWindowObject() const { return *m_baseWindowObject; }

    // Returns the object of a setting in a_window. If there is none, returns the object in the base
    // window, or null.
    static CDbDatum* DbDatumFind(int a_window, int a_id, int a_bin);
    // Returns the object of a setting in a_window. If there is none, returns a dummy for which
    // IsSupported() is false.
    static CDbDatum& DbDatumFindQuick(int a_window, int a_id, int a_bin);
    // Returns the first object in the base window whose setting the model supports, or null. The
    // objects are ordered by setting, then by camera.
    static CDbDatum* DbDatumFindFirst();
    // Returns the next setting object after a_setting in the base window, or null. Skips settings
    // that the model doesn't support.
    static CDbDatum* DbDatumFindNext(const CDbDatum* a_setting);

    // Returns the access. In objects of windows 1 to 10, m_access is 0, and the access in the base
    // window applies.
    EDBACCESS GetAccess() const { return m_access == 0 ? m_baseWindowObject->m_access : m_access; }
    EDBACCESS SetAccess(EDBACCESS a_access) // returns the previous access
    {
        return a_access == m_access || m_id == DB_ID_UNDEFINED ? m_access
                                                               : ReplaceAccessAndGetOld(a_access);
    }
    bool IsSupported() const { return GetAccess() != DB_ACCESS_UNDEFINED; } // by the model
    // Returns true if the value can be set now. While a profile is being loaded, the values of
    // read-only and disabled settings can be set, too. Only call this for objects of the base
    // window.
    bool IsModifiable() const;

    // ---- Settings whose value is a number

    // Returns the current value. For some settings, first reads the value from the device. The
    // database lock is then released for a moment.
    int GetCurrentLong();
    // Returns the current value without querying the device.
    int GetCurrentLongNoCallback() const { return m_current; }
    int GetDefaultLong() const { return m_baseWindowObject->m_default; }
    int GetPreviousLong() const { return m_previous; } // before the last change
    int GetProfileLong() const { return m_profile; }   // in the current profile
    void SetDefaultLong(int a_value) { m_default = a_value; }
    void SetProfilesLong(int a_value) { m_profile = a_value; }
    // Stores a value without checking it, and marks the setting as changed. Other settings don't
    // react. If a DbDeviceCallback is registered for changes, runs this callback without the
    // database lock.
    //
    // Does nothing if the setting already has this value, except during commands (DB_STATE_COMMAND,
    // DB_STATE_UI).
    void StoreValue(int a_value);
    // Like StoreValue, but marks the setting as changed even if it already has this value.
    void ForceCurrentLong(int a_value);
    // Stores a value without marking the setting as changed. Runs no DbDeviceCallback.
    void CopyCurrentLong(int a_value);
    // Stores a value and runs the callback for changes, but doesn't mark the setting as changed.
    void FixDefaultResetLong(int a_value);

    // ---- Settings whose value is a string

    // Returns the current string, or null if the value is a number. The string is valid until the
    // value changes. Can query the device, like GetCurrentLong.
    const char* GetCurrentString();
    // Like GetCurrentString, but never queries the device.
    const char* GetCurrentStringNoCallback() const
    {
        return GetStringMember(&DbStringValues::current);
    }
    const char* GetDefaultString() const { return GetStringMember(&DbStringValues::defaultValue); }
    const char* GetPreviousString() const { return GetStringMember(&DbStringValues::previous); }
    const char* GetProfilesString() const { return GetStringMember(&DbStringValues::profile); }
    // Like StoreValue, but for strings. Returns DB_STS_BADVALUE if the string is too long.
    EDBSTS SetCurrentString(const char* a_text);
    // Like SetCurrentString, but also stores the string if the setting already has it.
    EDBSTS ForceCurrentString(const char* a_text);
    // Stores the default string. Returns DB_STS_BADVALUE if the string is too long.
    EDBSTS SetDefaultString(const char* a_text);
    // Stores a string without checking its length. Doesn't mark the setting as changed, and runs no
    // callback.
    void CopyCurrentString(const char* a_text);
    size_t GetSizetMaxString() const { return m_strings == nullptr ? 0 : m_strings->maxLength; }
    void SetSizetMaxString(size_t a_characters); // in characters

    // ---- All settings

    // Remembers that the current profile contains the current value. Doesn't change the profile's
    // file.
    void RememberAsProfileValue();

    // Remembers the value, the access, the list of values and the limits, so that Restore can
    // restore them.
    virtual void Remember(DbSnapshotKind a_purpose);
    // Restores the value, the access, the list of values and the limits that Remember has stored
    // for a_purpose.
    virtual void Restore(DbSnapshotKind a_purpose);

    // Registers a_callback, which this object then calls on a_occasion. Null removes the callback.
    // a_callback must exist until it is removed.
    void RegisterCallback(EDBCALLBACK a_occasion, DbDeviceCallback* a_callback);
    // Reads from the device which values this setting can have. Does nothing if there is no
    // callback for DB_CALLBACK_LOAD.
    void Load();

    // ---- The rules of the setting, which the classes in db/capability override

    // Adapts the default value, the list of values and the limits to the connected model. If the
    // model doesn't support the setting, its access becomes DB_ACCESS_UNDEFINED.
    virtual void FixDefault() { SetUnsupportedIfCameraIsMissing(); }
    // Determines from the other settings whether this setting can be changed now.
    virtual void FixAccess() {}
    // Called after a change of a setting that GetTriggerSettings() names. The argument is the
    // changed setting, which may be this one.
    virtual void ReactToChange(const CDbDatum&) {}
    // Resets the value, the list of values and the limits to their defaults.
    virtual void Reset();
    // Like Reset, but doesn't mark the setting as changed. FixDefault calls this function after it
    // has changed the defaults.
    virtual void FixDefaultReset() {}
    // Returns true if two values of this setting count as different when cameras are compared. For
    // example, the compressions JPEG (color) and Group 4 (bitonal) count as equal.
    virtual bool Compare(int, int) const { return false; }
    // Stores a value that is copied from another camera.
    virtual void Copy(int a_value) { CopyCurrentLong(a_value); }
    // Checks whether a value can be set in a window.
    virtual EDBSTS Validate(EDBID_WINDOW, int) { return DB_STS_BADCONTAINER; }
    // Adds this setting to the current task of the scan setup. The arguments are the value to send
    // and the devices that get the task.
    virtual void MakeXml(int, EDBDEVICEDATA) {}

    // Returns the settings to whose changes this setting reacts. DB_ID_UNDEFINED stands for all
    // settings.
    virtual std::vector<EDBID> GetTriggerSettings() const { return {}; }
    // Returns true if this setting reacts when the given setting changes for the given camera. Only
    // called for settings that GetTriggerSettings() names.
    virtual bool ReactsToSettingOfCamera(EDBID, EDBBIN) const { return true; }
    // Returns true if FixAccess can depend on the access of other settings, and not only on their
    // values.
    bool ReactsToAccessOfOtherSettings() const { return m_reactsToAccessChanges; }

    // While settings react to a change on this thread, returns the changed setting. At other times,
    // returns null.
    static CDbDatum* GetModified();
    bool WasModified() const { return GetModified() == this; }

    // ---- States

    // Sets a state, which shows that an operation is in progress. States of the scanner, such as a
    // scan from the flatbed, apply to all threads. All other states only apply to the calling
    // thread.
    static void SetDbState(EDBSTATE a_state);
    // Clears a state. Call this when the operation for which the state was set, such as a scan from
    // the flatbed, has ended.
    static void ClearDbState(EDBSTATE a_state);
    // Returns true if a_state is set for the calling thread or for all threads.
    static bool TestDbState(EDBSTATE a_state)
    {
        return ((g_dbLock.GetThreadState().states |
                 ms_scannerStates.load(std::memory_order_relaxed)) >>
                    a_state &
                1) != 0;
    }

protected:
    explicit CDbDatum(EDBCONTAINERTYPE a_container) : m_container(a_container) {}

    // Sets the access to DB_ACCESS_UNDEFINED if the model doesn't have the camera of this object.
    void SetUnsupportedIfCameraIsMissing();
    // Returns true if one of the devices in a_devices uses this setting.
    bool IsUsedByAnyDevice(EDBDEVICEDATA a_devices) const;
    // Adds an element with a_text to the current task of the scan setup, if one of the devices in
    // a_devices uses this setting. a_elementName is the element's name, by default the keyword of
    // the setting.
    void AddElementToSetupTask(const char* a_text, EDBDEVICEDATA a_devices,
                               const char* a_elementName = nullptr);
    // Records in CDbNotify that this setting has changed, or removes the record if a_isMarked is
    // false. a_changes are bits of EDBNOTIFY.
    void SetChangeMarks(unsigned a_changes, bool a_isMarked = true);
    // Updates the mark DB_NOTIFY_PROFILES: the value differs from the one in the profile. Does
    // nothing for settings that profiles don't contain, such as WINDOWSIZE.
    void MarkIfProfileDiffers();
    // Sets the access and the devices that use this setting. a_value becomes the value and the
    // default.
    void Init(EDBACCESS a_access, EDBDEVICEDATA a_devices, int a_value);

    DbStringValues* m_strings = nullptr; // only set for a CDbString
    bool m_reactsToAccessChanges = true; // see ReactsToAccessOfOtherSettings

private:
    // The active states of the scanner, as bits 1 << EDBSTATE.
    static inline std::atomic<unsigned> ms_scannerStates = 0;

    EDBACCESS ReplaceAccessAndGetOld(EDBACCESS a_newAccess);
    void ExchangeValueWithDevice(EDBCALLBACK a_occasion) OS_REQUIRES(g_dbLock);
    void MarkIfCamerasDiffer();
    void MarkAllSettingsIfCamerasDiffer() const;
    bool IsValueDifferentFrom(const CDbDatum* a_otherCamera) const;
    EDBSTS ValidateString(const char* a_text, const char* a_argumentName) const;
    const char* GetStringMember(std::string DbStringValues::*a_member) const;

    // The members that rules read most often come first, so that they share a cache line.
    EDBID m_id = {};
    EDBBIN m_bin = {};
    EDBACCESS m_access = {};
    int m_current = 0;
    int m_previous = 0;
    EDBID_WINDOW m_window = {};
    CDbDatum* m_baseWindowObject = this;

    DbLookup2* m_lookup = nullptr;
    int m_default = 0;
    int m_profile = 0;
    EDBCONTAINERTYPE m_container;
    EDBDEVICEDATA m_deviceData = {};
    const char* m_name = "";
    DbSnapshots<int> m_valueSnapshots;
    DbSnapshots<EDBACCESS> m_accessSnapshots;
    std::array<DbDeviceCallback*, DB_CALLBACK_LAST> m_callbacks = {};
};

// Sets a state of the database while this object exists. The destructor clears the state, unless it
// was already set before.
class CDbStateScope {
public:
    explicit CDbStateScope(EDBSTATE a_state)
        : m_state(a_state), m_wasSet(CDbDatum::TestDbState(a_state))
    {
        CDbDatum::SetDbState(m_state);
    }
    ~CDbStateScope()
    {
        if (!m_wasSet) {
            CDbDatum::ClearDbState(m_state);
        }
    }
    CDbStateScope(const CDbStateScope&) = delete;
    CDbStateScope& operator=(const CDbStateScope&) = delete;

private:
    const EDBSTATE m_state;
    const bool m_wasSet;
};

// Exists while settings react to a change. A reaction can change further settings, but no setting
// reacts to these further changes.
class CDbReactionPass {
public:
    // a_changed is the setting that has changed. If a_updatesDependents is false,
    // AddDependentsToPending and UpdateAccessOfPending do nothing.
    explicit CDbReactionPass(CDbDatum& a_changed, bool a_updatesDependents = false);
    ~CDbReactionPass();
    CDbReactionPass(const CDbReactionPass&) = delete;
    CDbReactionPass& operator=(const CDbReactionPass&) = delete;

    // Removes a_setting from the settings whose access UpdateAccessOfPending will update.
    void RemoveFromPending(const CDbDatum& a_setting)
    {
        if (m_pending) {
            m_pending->reset(GetSettingIndex(a_setting));
            m_lastRecorded = 0;
        }
    }
    // Called when a_changed changes while this object exists. Records the settings that depend on
    // a_changed, for UpdateAccessOfPending. If a_hasOnlyAccessChanged is true, only the access of
    // a_changed has changed.
    void AddDependentsToPending(const CDbDatum& a_changed, bool a_hasOnlyAccessChanged = false);
    // Determines the access of all settings that AddDependentsToPending has recorded.
    void UpdateAccessOfPending();

    CDbDatum& changed; // the setting to whose change others react

private:
    static constexpr size_t ms_bins = DB_BIN_LAST;
    using SettingSet = std::bitset<DB_ID_LAST * ms_bins>; // one bit for each setting and camera
    static size_t GetSettingIndex(const CDbDatum& a_setting)
    {
        return a_setting.GetId() * ms_bins + a_setting.GetBin();
    }

    std::optional<SettingSet> m_pending; // the recorded settings, if they are recorded at all
    bool m_hasPending = false;           // whether a setting was ever recorded
    size_t m_lastRecorded = 0;           // the last change whose dependents were recorded; 0: none
    CDbReactionPass* const m_outerPass;  // the pass that this one interrupts
};

inline CDbDatum* CDbDatum::GetModified()
{
    const CDbReactionPass* const pass = g_dbLock.GetThreadState().reactionPass;
    return pass == nullptr ? nullptr : &pass->changed;
}
