// CDbConfig: what the scanner supports, as keys with a text, a number, or nothing: then the key
// itself is the answer.

#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>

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

// Lists are keys too, one for each member, which come out in the order of the alphabet. Texts that
// are handed out stay valid as long as the store, members until they are deleted.
class CDbConfig {
public:
    CDbConfig(); // knows what all models have in common

    void Add(std::string_view a_id, EDBCONFIGTARGET a_target);
    void Delete(std::string_view a_id, EDBCONFIGTARGET a_target);
    bool Exists(std::string_view a_id, EDBCONFIGTARGET a_target) const;
    const char* GetString(std::string_view a_id, EDBCONFIGTARGET a_target) const; // or null
    uint64_t GetNumber(std::string_view a_id, EDBCONFIGTARGET a_target) const;    // or all ones
    // A text that begins with a digit is a number, too.
    void SetString(std::string_view a_id, std::string_view a_text, EDBCONFIGTARGET a_target);
    void SetNumber(std::string_view a_id, uint64_t a_value, EDBCONFIGTARGET a_target);

    void EnumAdd(std::string_view a_id, std::string_view a_member, EDBCONFIGTARGET a_target);
    void EnumDelete(std::string_view a_id, std::string_view a_member, EDBCONFIGTARGET a_target);
    bool EnumExists(std::string_view a_id, std::string_view a_member,
                    EDBCONFIGTARGET a_target) const;
    // Null behind the last member.
    const char* EnumGetFirst(std::string_view a_id, EDBCONFIGTARGET a_target) const;
    const char* EnumGetNext(std::string_view a_id, std::string_view a_previous,
                            EDBCONFIGTARGET a_target) const;

    // 0 where there is no such limit.
    uint64_t RangeGetMin(std::string_view a_id, EDBCONFIGTARGET a_target) const;
    uint64_t RangeGetMax(std::string_view a_id, EDBCONFIGTARGET a_target) const;
    void RangeSetMin(std::string_view a_id, uint64_t a_value, EDBCONFIGTARGET a_target);
    void RangeSetMax(std::string_view a_id, uint64_t a_value, EDBCONFIGTARGET a_target);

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
    // The reports of the feeder or the flatbed; empty until they come.
    struct Reports {
        std::string opening; // of the device library
        std::string imaging;
        std::string device; // outside the opening
    };

    Entry* Insert(const Key& a_key);
    void Erase(const Key& a_key);
    bool CanAsk(const Key& a_key) const;
    bool IsKnown(const Key& a_key) const;
    const Entry* Read(const char* a_what, const Key& a_key) const;
    const char* MemberAt(std::map<std::string, Entry, std::less<>>::const_iterator a_at,
                         const Key& a_list) const;

    bool MergeModel(const std::string& a_name);
    bool MergeModelOf(const char* a_model);
    bool MergeReports(bool a_isDeviceOnline);
    bool MergeSheetSize(const std::string& a_id);
    void Derive();

    std::map<std::string, Entry, std::less<>> m_entries;
    std::set<std::string, std::less<>> m_texts; // all that there ever were
    Reports m_feeder;
    Reports m_flatbed;
    bool m_isProcessed = false;
};
