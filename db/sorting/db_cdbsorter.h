// CDbSorter: the rules by which the scanner sorts documents into its trays.

#pragma once

#include <cstdint>
#include <string>

#include "os/base/os_status.h"

class COsXmlTask;

enum EDB_SORTER_FEATURE : int {
    DB_SORTER_FEATURE_BARCODE = 1,
    DB_SORTER_FEATURE_MULTIFEED = 2,
    DB_SORTER_FEATURE_PATCH = 3,
    DB_SORTER_FEATURE_SIZE = 4,
};

enum EDB_SORTER_DATATYPE : int {
    DB_SORTER_DATATYPE_INQUIRY = 1, // what the scanner can do
    DB_SORTER_DATATYPE_DEFAULT = 2,
    DB_SORTER_DATATYPE_CURRENT = 3,
    DB_SORTER_DATATYPE_PROFILE = 4,
};

// Whose rules an operation is about: a group of profiles, which may be limited to barcodes.
inline constexpr int g_dbSorterBarcode = 0x10000000;
inline constexpr int g_dbSorterAll = 0x30000000;

class CDbSorter {
public:
    // OS_STS_NOTAVAILABLE: the text says nothing about sorting.
    EOSSTS Set(int a_scope, EDB_SORTER_DATATYPE a_type, const char* a_xml);
    EOSSTS LoadSorterDbConfig();
    EOSSTS Clear(int a_scope);
    EOSSTS SaveProfile();
    bool IsProfileModified() const;

    bool FeatureExists(EDB_SORTER_FEATURE a_feature) const;
    static const char* GetFeatureName(EDB_SORTER_FEATURE a_feature); // or null
    // The rules, for the device or with all that the user interface shows; only the current ones
    // can be had. Empty where there are none.
    std::string Get(EDB_SORTER_FEATURE a_feature, EDB_SORTER_DATATYPE a_type, bool a_forUser) const;
    std::string GetAll(EDB_SORTER_DATATYPE a_type, bool a_forUser) const;
    std::string ReconstructXML(EDB_SORTER_FEATURE a_feature, bool a_forUser) const;
    EOSSTS UpdateReportInquiry(COsXmlTask* a_task) const;
};
