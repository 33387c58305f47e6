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

// A list of keys that describe the scanner. The value of a key is a string or a number. A key
// without a value stands for a feature that the scanner has. Lists are stored as one key for each
// member.
//
// Any thread may use this class. Returned strings are valid as long as this object exists, but
// members of lists only until they are deleted.
class CDbConfig {
public:
    // Loads the keys that all models have in common.
    CDbConfig();
    // Selects the constructor that creates a list without keys.
    struct Empty {};
    explicit CDbConfig(Empty) {}

    // Adds a key without a value. a_device is the device that the key describes.
    void Add(std::string_view a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    void Delete(std::string_view a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    bool Exists(std::string_view a_key, EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Return the value of a key, or null or 0 if the value has the other type. If the key may be
    // missing, call Exists first: a missing key is logged as an error, and GetNumber returns
    // UINT64_MAX.
    const char* GetString(std::string_view a_key,
                          EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    uint64_t GetNumber(std::string_view a_key,
                       EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Adds a key, or changes its value. If a_text begins with a number, GetNumber returns it.
    void SetString(std::string_view a_key, std::string_view a_text,
                   EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    void SetNumber(std::string_view a_key, uint64_t a_value,
                   EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);

    // Add a_member to the list a_listName, delete it, or check whether the list contains it. For
    // example, the list "imageformat" contains the supported image formats.
    void EnumAdd(std::string_view a_listName, std::string_view a_member,
                 EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    void EnumDelete(std::string_view a_listName, std::string_view a_member,
                    EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    bool EnumExists(std::string_view a_listName, std::string_view a_member,
                    EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    // Enumerate the members of the list a_listName, such as "imageformat", in alphabetical order.
    // Null is returned after the last member.
    const char* EnumGetFirst(std::string_view a_listName,
                             EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    const char* EnumGetNext(std::string_view a_listName, std::string_view a_previous,
                            EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;

    // Returns false if neither the model nor the front end excludes values of a setting (see
    // CDbEnum::FixDefault). a_settingKeyword is the setting's keyword in commands. The result can
    // also be true because of another setting whose keyword begins with a_settingKeyword.
    bool MightExcludeValuesOf(std::string_view a_settingKeyword) const;

    // Return or set a limit of a range. a_rangeName is the name of the range. If a limit isn't set,
    // an error is logged, and the result is 0.
    uint64_t RangeGetMin(std::string_view a_rangeName,
                         EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    uint64_t RangeGetMax(std::string_view a_rangeName,
                         EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON) const;
    void RangeSetMin(std::string_view a_rangeName, uint64_t a_value,
                     EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);
    void RangeSetMax(std::string_view a_rangeName, uint64_t a_value,
                     EDBCONFIGTARGET a_device = DB_CONFIGTARGET_COMMON);

    // Returns a_language if the device library supports this language, otherwise English
    // ("en_usa"). If a_isForDeviceLibrary is false, checks the imaging component instead.
    const char* UseLanguage(const char* a_language, bool a_isForDeviceLibrary,
                            EDBID_FIRMWARE a_device) const;
    void Dump() const;

    // Stores the inquiry of a device. ProcessReportInquiry later merges it into this list of keys.
    // a_inquiryXml is a <reportinquiry> element, or its content. Returns false if an inquiry with
    // the same origin is already stored.
    //
    // a_isFromOpening is true if the inquiry was in the reply to <interfaceopen>. Only then,
    // a_isFromImaging matters: it is true if the imaging component has sent the reply.
    bool LoadReportInquiry(std::string_view a_inquiryXml, bool a_isFromOpening,
                           bool a_isFromImaging, EDBID_FIRMWARE a_device);
    // Merges the description of the model (data/models) and all stored inquiries into this list.
    // Once this function has succeeded, later calls only discard the stored inquiries.
    //
    // If a_model is null, this list must already contain the model's name (the key "model"). If
    // a_isDeviceOnline is false, the inquiries of a flatbed with its own device library are
    // ignored. a_sorterReceiver receives the inquiry of the feeder, and may be empty.
    bool ProcessReportInquiry(const char* a_model, bool a_isDeviceOnline,
                              const DbInquiryReceiver& a_sorterReceiver);
    // Adds the content of the <reportinquiry> element in a_xml to this list of keys. If a_prefix
    // isn't empty, the keys of new ranges, lists and strings begin with a_prefix and '_'.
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
