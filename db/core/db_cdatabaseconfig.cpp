// What the model supports, for callers of any thread.

#include <functional>

#include "db/core/db_cdatabase.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_strgive.h"

template <class Operation, class... Args>
static auto Ask(CDbConfig& a_config, Operation a_operation, Args... a_args)
{
    const OsGuard guard(g_dbLock);
    return std::invoke(a_operation, a_config, a_args...);
}

void CDatabase::ConfigAdd(const char* a_key, EDBCONFIGTARGET a_target)
{
    Ask(*m_config, &CDbConfig::Add, OsStrOr(a_key), a_target);
}
void CDatabase::ConfigDelete(const char* a_key, EDBCONFIGTARGET a_target)
{
    Ask(*m_config, &CDbConfig::Delete, OsStrOr(a_key), a_target);
}
bool CDatabase::ConfigExists(const char* a_key, EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::Exists, OsStrOr(a_key), a_target);
}
const char* CDatabase::ConfigGetString(const char* a_key, EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::GetString, OsStrOr(a_key), a_target);
}
uint64_t CDatabase::ConfigGetNumber(const char* a_key, EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::GetNumber, OsStrOr(a_key), a_target);
}
void CDatabase::ConfigSetString(const char* a_key, const char* a_text, EDBCONFIGTARGET a_target)
{
    Ask(*m_config, &CDbConfig::SetString, OsStrOr(a_key), OsStrOr(a_text), a_target);
}
void CDatabase::ConfigSetNumber(const char* a_key, uint64_t a_value, EDBCONFIGTARGET a_target)
{
    Ask(*m_config, &CDbConfig::SetNumber, OsStrOr(a_key), a_value, a_target);
}

void CDatabase::ConfigEnumAdd(const char* a_key, const char* a_member, EDBCONFIGTARGET a_target)
{
    Ask(*m_config, &CDbConfig::EnumAdd, OsStrOr(a_key), OsStrOr(a_member), a_target);
}
void CDatabase::ConfigEnumDelete(const char* a_key, const char* a_member, EDBCONFIGTARGET a_target)
{
    Ask(*m_config, &CDbConfig::EnumDelete, OsStrOr(a_key), OsStrOr(a_member), a_target);
}
bool CDatabase::ConfigEnumExists(const char* a_key, const char* a_member, EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::EnumExists, OsStrOr(a_key), OsStrOr(a_member), a_target);
}
const char* CDatabase::ConfigEnumGetFirst(const char* a_key, EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::EnumGetFirst, OsStrOr(a_key), a_target);
}
const char* CDatabase::ConfigEnumGetNext(const char* a_key, const char* a_previous,
                                         EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::EnumGetNext, OsStrOr(a_key), OsStrOr(a_previous), a_target);
}

uint64_t CDatabase::ConfigRangeGetMin(const char* a_key, EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::RangeGetMin, OsStrOr(a_key), a_target);
}
uint64_t CDatabase::ConfigRangeGetMax(const char* a_key, EDBCONFIGTARGET a_target)
{
    return Ask(*m_config, &CDbConfig::RangeGetMax, OsStrOr(a_key), a_target);
}
void CDatabase::ConfigRangeSetMax(const char* a_key, uint64_t a_value, EDBCONFIGTARGET a_target)
{
    Ask(*m_config, &CDbConfig::RangeSetMax, OsStrOr(a_key), a_value, a_target);
}

const char* CDatabase::ConfigUseLanguage(bool a_isForDeviceLibrary, EDBID_FIRMWARE a_part)
{
    const auto language = static_cast<EOSLANGUAGE>(DbAt(DB_ID_LANGUAGE).Number());
    return Ask(*m_config, &CDbConfig::UseLanguage, g_poslocale->GetLanguageLexicon(language),
               a_isForDeviceLibrary, a_part);
}

bool CDatabase::ConfigLoadReportInquiry(std::string_view a_report, bool a_isFromOpening,
                                        bool a_isFromImaging, EDBID_FIRMWARE a_part)
{
    return Ask(*m_config, &CDbConfig::LoadReportInquiry, a_report, a_isFromOpening, a_isFromImaging,
               a_part);
}
bool CDatabase::ConfigProcessReportInquiryXml(const char* a_prefix, const char* a_text,
                                              EDBID_FIRMWARE a_part)
{
    return Ask(*m_config, &CDbConfig::ProcessReportInquiryXml, OsStrOr(a_prefix), OsStrOr(a_text),
               a_part);
}
