// No scanner sorts yet: there are no features, and so no rules.

#include "db/sorting/db_cdbsorter.h"

#include "os/base/os_coslog.h"

EOSSTS CDbSorter::Set(int, EDB_SORTER_DATATYPE, const char*) { return OS_STS_SUCCESS; }
EOSSTS CDbSorter::LoadSorterDbConfig() { return OS_STS_SUCCESS; }
EOSSTS CDbSorter::Clear(int) { return OS_STS_SUCCESS; }
EOSSTS CDbSorter::SaveProfile() { return OS_STS_SUCCESS; }
bool CDbSorter::IsProfileModified() const { return false; }
bool CDbSorter::FeatureExists(EDB_SORTER_FEATURE) const { return false; }

const char* CDbSorter::GetFeatureName(EDB_SORTER_FEATURE a_feature)
{
    static constexpr const char* names[] = {"barcode", "multifeed", "patch", "size"};
    if (a_feature < DB_SORTER_FEATURE_BARCODE || a_feature > DB_SORTER_FEATURE_SIZE) {
        OS_LOG_ERROR("Unrecognized Sorter Feature...%d", a_feature);
        return nullptr;
    }
    return names[a_feature - DB_SORTER_FEATURE_BARCODE];
}

std::string CDbSorter::Get(EDB_SORTER_FEATURE, EDB_SORTER_DATATYPE, bool) const { return {}; }
std::string CDbSorter::GetAll(EDB_SORTER_DATATYPE, bool) const { return {}; }
std::string CDbSorter::ReconstructXML(EDB_SORTER_FEATURE, bool) const { return {}; }
EOSSTS CDbSorter::UpdateReportInquiry(COsXmlTask*) const { return OS_STS_SUCCESS; }
