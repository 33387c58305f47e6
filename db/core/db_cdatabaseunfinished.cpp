// UNFINISHED: stands in until db_cdatabaseconfig.cpp, ...default.cpp, ...device.cpp and
// ...label.cpp are here. Whoever brings them deletes this file.

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbenum.h"
#include "db/core/db_cdblabel.h"
#include "os/base/os_coslog.h"

void CDatabase::UpdateLabels()
{
    if (m_labels->Open() == OS_STS_SUCCESS) {
        m_labels->Attach(*m_lookup);
    }
}

bool CDatabase::ConfigExists(const char* a_key, EDBCONFIGTARGET a_target)
{
    return m_config->Exists(a_key, a_target);
}

bool CDatabase::ConfigEnumExists(const char* a_key, const char* a_member, EDBCONFIGTARGET a_target)
{
    return m_config->EnumExists(a_key, a_member, a_target);
}

const char* CDatabase::ConfigEnumGetFirst(const char* a_key, EDBCONFIGTARGET a_target)
{
    return m_config->EnumGetFirst(a_key, a_target);
}

const char* CDatabase::ConfigEnumGetNext(const char* a_key, const char* a_previous,
                                         EDBCONFIGTARGET a_target)
{
    return m_config->EnumGetNext(a_key, a_previous, a_target);
}

uint64_t CDatabase::ConfigRangeGetMin(const char* a_key, EDBCONFIGTARGET a_target)
{
    return m_config->RangeGetMin(a_key, a_target);
}

uint64_t CDatabase::ConfigRangeGetMax(const char* a_key, EDBCONFIGTARGET a_target)
{
    return m_config->RangeGetMax(a_key, a_target);
}

void CDatabase::FixDefaultEnumFromDbConfig(CDbDatum*, EDBCONFIGTARGET, const char*)
{
    OS_LOG_SEVERE("lists aren't cut to the model yet...");
}

EDBSTS CDatabase::BuildOrderedListFromDbConfig(CDbDatum*, int, int, const char*, EDBCONFIGTARGET)
{
    OS_LOG_SEVERE("lists aren't cut to the model yet...");
    return DB_STS_FAILED;
}

bool CDatabase::NeedScanFromFlatbed(bool)
{
    OS_LOG_SEVERE("the flatbed isn't known yet...");
    return false;
}

bool CDatabase::ConfigLoadReportInquiry(std::string_view a_report, bool a_isFromOpening,
                                        bool a_isFromImaging, EDBID_FIRMWARE a_part)
{
    return m_config->LoadReportInquiry(a_report, a_isFromOpening, a_isFromImaging, a_part);
}

bool CDatabase::ConfigProcessReportInquiry(const char* a_model, bool a_isDeviceOnline)
{
    return m_config->ProcessReportInquiry(a_model, a_isDeviceOnline, m_sorter.get());
}
