// CDbSorter: the sorting rules, by which the scanner sorts sheets into its trays.

#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>

#include "os/base/os_object.h"
#include "os/base/os_status.h"

class CDatabase;
class CDbSortChoices;
class COsXmlTask;
struct DbSortFeature;
struct DbSortRuleKind;

// The features of a sheet by which scanners can sort. Each feature has its own sorting rules.
enum EDB_SORTER_FEATURE : int {
    DB_SORTER_FEATURE_BARCODE = 1,
    DB_SORTER_FEATURE_MULTIFEED = 2,
    DB_SORTER_FEATURE_PATCH = 3,
    DB_SORTER_FEATURE_SIZE = 4,
};
inline constexpr EDB_SORTER_FEATURE g_dbSorterFeatures[] = {
    DB_SORTER_FEATURE_BARCODE,
    DB_SORTER_FEATURE_MULTIFEED,
    DB_SORTER_FEATURE_PATCH,
    DB_SORTER_FEATURE_SIZE,
};

// The types of XML texts that CDbSorter::Get can return.
enum EDB_SORTER_DATATYPE : int {
    DB_SORTER_DATATYPE_INQUIRY = 1, // what the scanner supports
    DB_SORTER_DATATYPE_DEFAULT = 2, // the rules before any change
    DB_SORTER_DATATYPE_CURRENT = 3, // the rules that are used now
    DB_SORTER_DATATYPE_PROFILE = 4, // the rules in the current profile; empty if it has none
};

// Values for parameters named a_features: only the sorting rules for barcodes, or all
// sorting rules.
inline constexpr int g_dbSorterBarcode = 0x10000000;
inline constexpr int g_dbSorterAll = 0x30000000;

inline constexpr size_t g_dbSorterMaxBytes = 0x60000; // the longest text of all rules, in bytes

// The reply to a command from the user interface. The user interface is the settings window or a
// window of the front end.
struct DbSorterReply {
    bool isSuccessful = false; // the command has been executed
    bool isBadValue = false;   // a value was invalid and hasn't been set
    // A keyword that tells the user interface how to merge `rules` with the rules that it shows.
    const char* kind = "undefined";
    std::string rules = {}; // the rules to show, as XML
};

// The rules by which the scanner sorts sheets into its trays. Each feature of the sheets, such as
// barcodes or the size, has its own rules. The rules are exchanged as XML, with one element for
// each feature. Any thread may call these functions. They acquire the database lock.
class CDbSorter {
public:
    explicit CDbSorter(CDatabase& a_database);
    ~CDbSorter();

    // Reads a_xml, which contains the scanner's inquiry, the current rules or the rules of the
    // profile, depending on a_type. The inquiry determines which features the scanner supports. If
    // a_features is g_dbSorterBarcode, only reads the part of a_xml for barcodes.
    //
    // If a_type is DB_SORTER_DATATYPE_CURRENT, the values are checked. If a rule of a feature
    // contains an invalid value, the feature keeps its old rules, and the function returns
    // OS_STS_FAILED. Numbers outside the scanner's limits aren't errors: they are set to the
    // nearest limit.
    EOSSTS Set(int a_features, EDB_SORTER_DATATYPE a_type, const char* a_xml);
    // Loads the values and limits that the scanner supports in sorting rules. First pass the
    // scanner's inquiry to CDbSorter::Set and to the model's configuration (CDbConfig).
    EOSSTS LoadSorterDbConfig();

    // Resets the sorting rules to the defaults, as for a profile without sorting rules. If
    // a_features is g_dbSorterBarcode, only resets the rules for barcodes.
    void Clear(int a_features);
    // Marks the current sorting rules as saved, so that IsProfileModified returns false. Doesn't
    // write a file.
    void SaveProfile();
    // Returns true if the current rules differ from those of the profile.
    bool IsProfileModified() const;

    static const char* GetFeatureName(EDB_SORTER_FEATURE a_feature); // null for an unknown feature
    // Returns an XML text about sorting by a_feature, such as barcodes. a_type selects the text,
    // such as the current sorting rules. Returns an empty string if the scanner can't sort by this
    // feature.
    std::string Get(EDB_SORTER_FEATURE a_feature, EDB_SORTER_DATATYPE a_type) const;
    // Returns the current sorting rules for one feature of the sheets, such as barcodes, as XML. If
    // a_forUser is true, the text also contains what the user interface shows, such as the labels
    // and limits of values.
    std::string ReconstructXML(EDB_SORTER_FEATURE a_feature, bool a_forUser) const;
    // Returns the current sorting rules for all features of the sheets as XML, or only those for
    // barcodes if a_features is g_dbSorterBarcode. For a_forUser, see ReconstructXML.
    std::string GetAll(bool a_forUser, int a_features = g_dbSorterAll) const;
    // Adds a description of the scanner's sorting features to the <reportinquiry> in a_task.
    EOSSTS UpdateReportInquiry(COsXmlTask* a_task) const;
    // Returns the dictionary with which COsXml::Pack compresses the sorting rules before they are
    // added to the scan history. Each word ends with a NUL character, and the last word is empty.
    static const char* GetStringList();

    // ---- Defined in db_sortcommands.cpp

    // Executes a command with which the settings window or a front end edits sorting rules, such as
    // <sortmgraddbegin>.
    DbSorterReply ProcessSortmgrSend(std::string_view a_xml);
    // Ends all additions and changes of rules that the user has begun but not finished. The rules
    // stay as they are now.
    void EndEdits();

private:
    static const DbSortRuleKind& GetRuleKind(EDB_SORTER_FEATURE a_feature);
    EOSSTS SetCurrent(int a_features, std::string_view a_xml);
    EOSSTS SetProfileRules(int a_features, std::string_view a_xml);
    // Returns null if the scanner doesn't support the feature.
    DbSortFeature* Find(EDB_SORTER_FEATURE a_feature) const;

    CDatabase& m_database;
    const OsPtr<CDbSortChoices> m_supportedValues;
    std::array<std::unique_ptr<DbSortFeature>, std::size(g_dbSorterFeatures)> m_features;
};
