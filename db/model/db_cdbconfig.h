// CDbConfig: what the scanner supports, as keys with a text, a number, or nothing: then the key
// itself is the answer.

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

// Whose key it is: the feeder and the flatbed each say some things for themselves.
enum EDBCONFIGTARGET : int {
    DB_CONFIGTARGET_UNDEFINED = 0,
    DB_CONFIGTARGET_COMMON = 1,
    DB_CONFIGTARGET_ADF = 2,
    DB_CONFIGTARGET_FLATBED = 3,
    DB_CONFIGTARGET_LAST = 4,
};

// Gets a device's report; false refuses it.
using DbTell = std::function<bool(const char* a_report)>;

// Any thread may ask. Lists are keys too, one for each member, which come out in the order of the
// alphabet. Texts that are handed out stay valid as long as the store, members until they are
// deleted.
class CDbConfig {
public:
    CDbConfig(); // knows what all models have in common
    struct Empty {};
    explicit CDbConfig(Empty) {}

    void Add(std::string_view a_id, EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    void Delete(std::string_view a_id, EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    bool Exists(std::string_view a_id, EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const;
    const char* GetString(std::string_view a_id,
                          EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const; // or null
    uint64_t GetNumber(std::string_view a_id,
                       EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const; // or all ones
    // A text that begins with a digit is a number, too.
    void SetString(std::string_view a_id, std::string_view a_text,
                   EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    void SetNumber(std::string_view a_id, uint64_t a_value,
                   EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);

    void EnumAdd(std::string_view a_id, std::string_view a_member,
                 EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    void EnumDelete(std::string_view a_id, std::string_view a_member,
                    EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    bool EnumExists(std::string_view a_id, std::string_view a_member,
                    EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const;
    // Null behind the last member.
    const char* EnumGetFirst(std::string_view a_id,
                             EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const;
    const char* EnumGetNext(std::string_view a_id, std::string_view a_previous,
                            EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const;

    // Whether the model or the caller says which values of a capability count, in one search: most
    // have no such rules.
    bool HasRules(std::string_view a_id) const;

    // 0 where there is no such limit.
    uint64_t RangeGetMin(std::string_view a_id,
                         EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const;
    uint64_t RangeGetMax(std::string_view a_id,
                         EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON) const;
    void RangeSetMin(std::string_view a_id, uint64_t a_value,
                     EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);
    void RangeSetMax(std::string_view a_id, uint64_t a_value,
                     EDBCONFIGTARGET a_target = DB_CONFIGTARGET_COMMON);

    // The language, of those that the device library or the imaging component speaks.
    const char* UseLanguage(const char* a_language, bool a_forDeviceLibrary,
                            EDBID_FIRMWARE a_part) const;
    void Dump() const;

    // What devices report is kept until all have spoken, and then merged in one order. A report
    // is <reportinquiry>, or what belongs into one.
    bool LoadReportInquiry(std::string_view a_report, bool a_isFromOpening, bool a_isFromImaging,
                           EDBID_FIRMWARE a_part);
    // Without a model's name the device has reported it. The sorter, which may be missing, learns
    // from the same reports. Later sessions keep what the first one found out.
    bool ProcessReportInquiry(const char* a_model, bool a_isDeviceOnline,
                              const DbTell& a_tellSorter);
    // Merges the report within a text at once; its keys begin with the prefix, unless it is empty.
    bool ProcessReportInquiryXml(std::string_view a_prefix, std::string_view a_text,
                                 EDBID_FIRMWARE a_part);

private:
    class Key;
    struct Entry {
        const char* text = nullptr;
        uint64_t number = 0;
    };
    // In the order of the alphabet. Most keys differ in their first letters, which are compared as
    // one number.
    struct Before {
        using is_transparent = void;
        static uint64_t Head(std::string_view a_key)
        {
            uint64_t head = 0;
            std::memcpy(&head, a_key.data(), sizeof head);
            return be64toh(head);
        }
        bool operator()(std::string_view a_key, std::string_view a_other) const
        {
            if (a_key.size() >= sizeof(uint64_t) && a_other.size() >= sizeof(uint64_t) &&
                Head(a_key) != Head(a_other)) {
                return Head(a_key) < Head(a_other);
            }
            return a_key < a_other;
        }
    };
    using Entries = std::map<std::string, Entry, Before>;
    // The reports of the feeder or the flatbed; empty until they come.
    struct Reports {
        std::string opening; // of the device library
        std::string imaging;
        std::string device; // outside the opening
    };

    Entry* Insert(const Key& a_key) OS_REQUIRES(g_dbLock);
    void Erase(const Key& a_key) OS_REQUIRES(g_dbLock);
    bool CanAsk(const Key& a_key) const OS_REQUIRES(g_dbLock);
    bool IsKnown(const Key& a_key) const OS_REQUIRES(g_dbLock);
    const Entry* Read(const char* a_what, const Key& a_key) const OS_REQUIRES(g_dbLock);
    const char* MemberAt(Entries::const_iterator a_at, const Key& a_list) const
        OS_REQUIRES(g_dbLock);

    bool MergeModel(const std::string& a_name) OS_REQUIRES(g_dbLock);
    bool MergeModelOf(const char* a_model) OS_REQUIRES(g_dbLock);
    bool MergeReports(bool a_isDeviceOnline) OS_REQUIRES(g_dbLock);
    bool MergeSheetSize(const std::string& a_id);
    void Derive();

    Entries m_entries OS_GUARDED_BY(g_dbLock);
    std::set<std::string, std::less<>> m_texts OS_GUARDED_BY(g_dbLock); // all that there ever were
    Reports m_feeder OS_GUARDED_BY(g_dbLock);
    Reports m_flatbed OS_GUARDED_BY(g_dbLock);
    bool m_isProcessed OS_GUARDED_BY(g_dbLock) = false;
};
