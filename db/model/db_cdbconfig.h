// CDbConfig: the features that the scanner supports, as a list of keys.

#pragma once

#include <cstdint>
#include <cstring>
#include <endian.h>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "db/model/db_lock.h"
#include "db_def.h"

// The device that a key in CDbConfig describes. The feeder and the flatbed have their own values
// for some keys. All other keys are common to both.
enum EDBCONFIGTARGET : int {
    DB_CONFIGTARGET_UNDEFINED = 0,
    DB_CONFIGTARGET_COMMON = 1,
    DB_CONFIGTARGET_ADF = 2,
    DB_CONFIGTARGET_FLATBED = 3,
    DB_CONFIGTARGET_LAST = 4,
};

// A function that receives the inquiry of a device. Returns false if the inquiry can't be used.
using DbInquiryReceiver = std::function<bool(const char* a_report)>;

// Describes the scanner with keys. The value of a key is a string or a number. A key without a
// value stands for a feature that the scanner has. The class also contains lists and ranges, such
// as the supported image formats.
//
// Any thread may use this class. The strings that GetString returns are valid as long as this
// object exists. A string that EnumGetFirst or EnumGetNext returns is valid until EnumDelete
// removes this string from the list.
class CDbConfig {
public:
    // Creates an object with the keys that all models have in common, which are read from the
    // library's resource.
    CDbConfig();
    // Selects the constructor that creates an empty object.
    struct Empty {};
    explicit CDbConfig(Empty) {}

    // Adds the key for a feature that the scanner has, such as "duplex".
    void Add(std::string_view a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    // Deletes a key and its value.
    void Delete(std::string_view a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    // Returns true if there is a key with this name, with or without a value.
    bool Exists(std::string_view a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Returns the string that is the value of a key, or null if the value is a number. A missing
    // key is logged as an error, so call Exists first if the key may be missing.
    const char* GetString(std::string_view a_key,
                          EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Returns the value of a key as a number, or 0 if the value isn't a number. If the key is
    // missing, logs an error and returns UINT64_MAX.
    uint64_t GetNumber(std::string_view a_key,
                       EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Adds a key with a string as its value, or changes the value of an existing key. If a_text
    // begins with a number, GetNumber returns this number.
    void SetString(std::string_view a_key, std::string_view a_text,
                   EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    // Adds a key with a number as its value, or changes the value of an existing key.
    void SetNumber(std::string_view a_key, uint64_t a_value,
                   EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);

    // Adds a_member to the list a_listName. For example, the list "imageformat" contains the
    // supported image formats.
    void EnumAdd(std::string_view a_listName, std::string_view a_member,
                 EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    // Removes a_member from the list a_listName.
    void EnumDelete(std::string_view a_listName, std::string_view a_member,
                    EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    // Returns true if the list a_listName contains a_member.
    bool EnumExists(std::string_view a_listName, std::string_view a_member,
                    EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Returns the first member of the list a_listName in alphabetical order, or null if the list is
    // empty.
    const char* EnumGetFirst(std::string_view a_listName,
                             EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Returns the member that follows a_previous in the list a_listName, or null after the last
    // member.
    const char* EnumGetNext(std::string_view a_listName, std::string_view a_previous,
                            EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;

    // Returns true if the model or the front end may exclude values of a setting (see
    // CDbEnum::FixDefault). a_settingKeyword is the setting's keyword in commands. The result can
    // be wrongly true if the keyword of another setting begins with a_settingKeyword.
    bool MightExcludeValuesOf(std::string_view a_settingKeyword) const;

    // Returns the minimum of the range a_rangeName. If no minimum is set, logs an error and returns
    // 0.
    uint64_t RangeGetMin(std::string_view a_rangeName,
                         EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Returns the maximum of the range a_rangeName. If no maximum is set, logs an error and returns
    // 0.
    uint64_t RangeGetMax(std::string_view a_rangeName,
                         EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Sets the minimum of the range a_rangeName.
    void RangeSetMin(std::string_view a_rangeName, uint64_t a_value,
                     EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    // Sets the maximum of the range a_rangeName.
    void RangeSetMax(std::string_view a_rangeName, uint64_t a_value,
                     EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);

    // Returns a_language if the device library supports this language, otherwise English
    // ("en_usa"). If a_isForDeviceLibrary is false, checks the imaging component instead.
    const char* UseLanguage(const char* a_language, bool a_isForDeviceLibrary,
                            EDBID_FIRMWARE a_device) const;
    void Dump() const; // writes all keys and their values to the log

    // Stores an inquiry until ProcessReportInquiry adds its content to this object. a_inquiryXml is
    // a <reportinquiry> element, or its content.
    //
    // Each device can have three inquiries:
    // - in the device library's reply to <interfaceopen> (only a_isFromOpening is true)
    // - in the imaging component's reply to <interfaceopen> (both arguments are true)
    // - in a later reply of the device library (both arguments are false)
    //
    // Returns false if this inquiry of the device is already stored.
    bool LoadReportInquiry(std::string_view a_inquiryXml, bool a_isFromOpening,
                           bool a_isFromImaging, EDBID_FIRMWARE a_device);
    // Adds the keys from the description of the model (data/models) and from all stored inquiries
    // to this object. Once this function has succeeded, later calls only discard the stored
    // inquiries.
    //
    // If a_model is null, this object must already contain the model's name (the key "model").
    //
    // Pass false as a_isDeviceOnline if the feeder or the flatbed is offline. This function then
    // ignores the inquiries of the flatbed, because the flatbed may be the device that is offline.
    //
    // Calls a_sorterReceiver with the inquiry of the feeder. a_sorterReceiver may be empty.
    bool ProcessReportInquiry(const char* a_model, bool a_isDeviceOnline,
                              const DbInquiryReceiver& a_sorterReceiver);
    // Adds the content of the <reportinquiry> element in a_xml to this object. The names of ranges,
    // lists and strings get the prefix a_prefix, which may be empty. For example, with the prefix
    // "mirel", the list "barcodetype" is called "mirel_barcodetype".
    bool ProcessReportInquiryXml(std::string_view a_prefix, std::string_view a_xml,
                                 EDBID_FIRMWARE a_device);

private:
    class Key;
    struct Entry {
        const char* text = nullptr;
        uint64_t number = 0;
    };
    // Sorts keys alphabetically. Most keys differ in their first eight letters, so these are
    // compared as one number.
    struct KeyOrder {
        using is_transparent = void;
        static uint64_t GetFirstBytes(std::string_view a_key)
        {
            uint64_t head = 0;
            std::memcpy(&head, a_key.data(), sizeof head);
            return be64toh(head);
        }
        bool operator()(std::string_view a_key, std::string_view a_other) const
        {
            if (a_key.size() >= sizeof(uint64_t) && a_other.size() >= sizeof(uint64_t) &&
                GetFirstBytes(a_key) != GetFirstBytes(a_other)) {
                return GetFirstBytes(a_key) < GetFirstBytes(a_other);
            }
            return a_key < a_other;
        }
    };
    using Entries = std::map<std::string, Entry, KeyOrder>;
    // The stored inquiries of the feeder or the flatbed. They are empty until they are received.
    struct StoredInquiries {
        std::string opening; // from the device library, when it was opened
        std::string imaging; // from the imaging component
        std::string device;  // from the device library, later
    };

    Entry* FindOrAddEntry(const Key& a_key) OS_REQUIRES(g_dbLock);
    void DeleteEntry(const Key& a_key) OS_REQUIRES(g_dbLock);
    bool CanSearchFor(const Key& a_key) const OS_REQUIRES(g_dbLock);
    bool ContainsKey(const Key& a_key) const OS_REQUIRES(g_dbLock);
    const Entry* Read(const char* a_logPrefix, const Key& a_key) const OS_REQUIRES(g_dbLock);
    const char* GetListMemberName(Entries::const_iterator a_position, const Key& a_listKey) const
        OS_REQUIRES(g_dbLock);

    bool MergeModelDescription(const std::string& a_modelName) OS_REQUIRES(g_dbLock);
    bool MergeDescriptionOfConnectedModel(const char* a_modelIfKnown) OS_REQUIRES(g_dbLock);
    bool MergeStoredInquiries(bool a_isDeviceOnline) OS_REQUIRES(g_dbLock);
    bool SetMaxFromBothDevices(const std::string& a_rangeName);
    void AddDerivedKeys();

    Entries m_entries OS_GUARDED_BY(g_dbLock);
    // All strings that were ever stored, since callers may still use them.
    std::set<std::string, std::less<>> m_storedStrings OS_GUARDED_BY(g_dbLock);
    StoredInquiries m_feederInquiries OS_GUARDED_BY(g_dbLock);
    StoredInquiries m_flatbedInquiries OS_GUARDED_BY(g_dbLock);
    bool m_areInquiriesMerged OS_GUARDED_BY(g_dbLock) = false;
};
