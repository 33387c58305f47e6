// CDbSorter: the rules by which the scanner sorts documents into its trays.

#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>

#include "os/base/os_object.h"
#include "os/base/os_status.h"

class CDatabase;
class CDbSortOffer;
class COsXmlTask;
struct DbSortFeature;
struct DbSortKind;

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

enum EDB_SORTER_DATATYPE : int {
    DB_SORTER_DATATYPE_INQUIRY = 1, // what the scanner can do
    DB_SORTER_DATATYPE_DEFAULT = 2,
    DB_SORTER_DATATYPE_CURRENT = 3,
    DB_SORTER_DATATYPE_PROFILE = 4, // as they were last saved or loaded
};

// Whose rules an operation is about: a group of profiles, which may be limited to barcodes.
inline constexpr int g_dbSorterBarcode = 0x10000000;
inline constexpr int g_dbSorterAll = 0x30000000;

inline constexpr size_t g_dbSorterLongest = 0x60000; // of all rules together, in bytes

// What a command of the user interface gets back.
struct DbSorterReply {
    bool isDone = false;
    bool isBadValue = false;        // a value was refused: the old one stays, and is in the rules
    const char* kind = "undefined"; // how the interface merges the rules into those that it shows
    std::string rules = {};
};

// A scanner has some of the features, or none. Texts hold a block of rules for each, and are empty
// where there are none. Any thread may call it: each operation takes the database's lock.
class CDbSorter {
public:
    explicit CDbSorter(CDatabase& a_database);
    ~CDbSorter();

    // The device's report tells which features there are. Then the model's configuration knows what
    // they offer.
    EOSSTS Set(int a_scope, EDB_SORTER_DATATYPE a_type, const char* a_xml);
    EOSSTS LoadSorterDbConfig();

    // For profiles. Rules that don't fit the scanner leave those of their feature as they were, and
    // give a failure; numbers are moved into their limits.
    void Clear(int a_scope); // also what was saved
    void SaveProfile();
    bool IsProfileModified() const;

    static const char* GetFeatureName(EDB_SORTER_FEATURE a_feature); // or null
    // The text of each type, as the scanner gets it.
    std::string Get(EDB_SORTER_FEATURE a_feature, EDB_SORTER_DATATYPE a_type) const;
    // The current rules, for the scanner or with all that people see of them.
    std::string ReconstructXML(EDB_SORTER_FEATURE a_feature, bool a_forUser) const;
    std::string GetAll(bool a_forUser, int a_scope = g_dbSorterAll) const;
    EOSSTS UpdateReportInquiry(COsXmlTask* a_task) const;
    // The words by which the scan history packs rules (COsXml::Pack), each ended by a NUL, the last
    // one empty.
    static const char* GetStringList();

    // db_sortcommands.cpp: does one command of the user interface, such as <sortmgraddbegin>.
    DbSorterReply ProcessSortmgrSend(std::string_view a_xml);

private:
    static const DbSortKind& KindOf(EDB_SORTER_FEATURE a_feature);
    EOSSTS SetCurrent(int a_scope, std::string_view a_xml);
    EOSSTS SetSaved(int a_scope, std::string_view a_xml);
    DbSortFeature* Find(EDB_SORTER_FEATURE a_feature) const; // null when the scanner hasn't got it

    CDatabase& m_database;
    const OsPtr<CDbSortOffer> m_offer;
    std::array<std::unique_ptr<DbSortFeature>, std::size(g_dbSorterFeatures)> m_features;
};
