// CDatabase: functions for the feeder and the flatbed.

#include <chrono>

#include "db/core/db_cdatabase.h"
#include "db/values/db_values.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_strgive.h"

static constexpr size_t s_longestName = 31;

// Returns the index of a device in m_deviceNames. If a_device stands for both devices, the feeder
// is used.
static size_t GetDeviceIndex(EDBID_FIRMWARE a_device)
{
    return a_device == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_ID_FIRMWARE_ENUM_FLATBED
                                                   : DB_ID_FIRMWARE_ENUM_ADF;
}

std::string CDatabase::GetModelName(EDBID_FIRMWARE a_device) const
{
    const OsGuard guard(g_dbLock);
    return m_deviceNames[GetDeviceIndex(a_device)].model;
}

void CDatabase::SetModelName(EDBID_FIRMWARE a_device, const char* a_name)
{
    const OsGuard guard(g_dbLock);
    m_deviceNames[GetDeviceIndex(a_device)].model =
        std::string(OsStrOrDefault(a_name), 0, s_longestName);
}

std::string CDatabase::GetWire(EDBID_FIRMWARE a_device) const
{
    const OsGuard guard(g_dbLock);
    return m_deviceNames[GetDeviceIndex(a_device)].wire;
}

void CDatabase::SetWire(EDBID_FIRMWARE a_device, const char* a_wire)
{
    const OsGuard guard(g_dbLock);
    m_deviceNames[GetDeviceIndex(a_device)].wire =
        std::string(OsStrOrDefault(a_wire), 0, s_longestName);
}

EDBID_FIRMWARE CDatabase::GetEdbidFirmwareForceDownload() const
{
    const OsGuard guard(g_dbLock);
    return m_setupDevice;
}

void CDatabase::SetEdbidFirmwareForceDownload(EDBID_FIRMWARE a_device)
{
    const OsGuard guard(g_dbLock);
    m_setupDevice = a_device;
}

EDBID_FIRMWARE CDatabase::GetFirmware()
{
    constexpr int both = 3;
    const int part = DbGetSetting(DB_ID_FIRMWARE).GetNumber();
    if (part < DB_ID_FIRMWARE_ENUM_ADF || part > both) {
        OS_LOG_ERROR("Unrecognized firmware...%d", part);
    }
    return static_cast<EDBID_FIRMWARE>(part);
}

std::string CDatabase::GetCurrentDeviceType()
{
    if (GetFirmware() == DB_ID_FIRMWARE_ENUM_ADF) {
        return "adf";
    }
    if (Config().Exists("inquiryflatbed")) {
        return "flatbedviaadf";
    }
    if (Config().Exists("devicetypeflatbed")) {
        return OsStrOrDefault(Config().GetString("devicetypeflatbed"));
    }
    OS_LOG_DEBUG("Unrecognized devicetype");
    return {};
}

const char* CDatabase::UseLanguage(bool a_isForDeviceLibrary, EDBID_FIRMWARE a_device)
{
    const auto language = static_cast<EOSLANGUAGE>(DbGetSetting(DB_ID_LANGUAGE).GetNumber());
    return Config().UseLanguage(g_poslocale->GetLanguageLexicon(language), a_isForDeviceLibrary,
                                a_device);
}

bool CDatabase::NeedScanFromFlatbed(bool a_isAnyFlatbed)
{
    const OsGuard guard(g_dbLock);
    if (m_setupDevice != 0) {
        return m_setupDevice == DB_ID_FIRMWARE_ENUM_FLATBED;
    }
    if (TestDbState(DB_STATE_COLORLEARNING) ||
        (!a_isAnyFlatbed && !Config().Exists("modeldirectoryflatbed"))) {
        return false;
    }
    if (DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE) {
        const bool isAcquired = DbGetSetting(DB_ID_PREVIEWIMAGEACQUIRE).GetNumber() ==
                                DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE;
        if (!isAcquired && DbIsRearBin(DbGetBin(GetWindowBin()))) {
            return false; // a flatbed has no rear camera
        }
        if (isAcquired || TestDbState(DB_STATE_PREVIEWRESCAN)) {
            return m_scanSource == DB_SCANSOURCE_FLATBED;
        }
    }
    if (DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR) {
        return false;
    }
    return TestDbState(DB_STATE_FLATBEDSCAN) ||
           DbGetSetting(DB_ID_PAPERSOURCE).GetNumber() == DB_ID_PAPERSOURCE_ENUM_FLATBED;
}

bool CDatabase::CanScanFromFlatbed()
{
    const OsGuard guard(g_dbLock);
    return DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber() != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR &&
           (DbIsCameraOnInAnyWindow(DB_BIN_BITONAL_FRONT) ||
            DbIsCameraOnInAnyWindow(DB_BIN_COLOR_FRONT));
}

bool CDatabase::IsPapersourceADFSpecific()
{
    switch (DbGetSetting(DB_ID_PAPERSOURCE).GetNumber()) {
    case DB_ID_PAPERSOURCE_ENUM_ADF:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR100:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR250:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR300:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR500:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR750:
        return true;
    case DB_ID_PAPERSOURCE_ENUM_ADFFLATBED:
    case DB_ID_PAPERSOURCE_ENUM_FLATBED:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR100FLATBED:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR250FLATBED:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR300FLATBED:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR500FLATBED:
    case DB_ID_PAPERSOURCE_ENUM_ELEVATOR750FLATBED:
        return false;
    default:
        OS_LOG_SEVERE("Unknown papersource...");
        return false;
    }
}

std::string CDatabase::GetEncryptionProfile() const
{
    const OsGuard guard(g_dbLock);
    return m_encryptionProfile;
}

// The text can contain passwords, so it must not be logged.
void CDatabase::SetEncryptionProfile(const char* a_text)
{
    const OsGuard guard(g_dbLock);
    m_encryptionProfile = OsStrOrDefault(a_text);
}

static EDBCONFIGTARGET GetConfigTarget(EDBID_FIRMWARE a_device)
{
    return a_device == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
}

// A device that doesn't list its meters or calibrations is assumed to have all of them. However, a
// flatbed doesn't have those that only a feeder can have.
void CDatabase::SetAccessMetersAndCals(CDbDatum& a_setting, const char* a_keyword,
                                       bool a_isFeederOnly, const char* a_key,
                                       const char* a_listName)
{
    const EDBCONFIGTARGET target = GetConfigTarget(GetFirmware());
    const bool isThere = Config().Exists(a_key, target)
                             ? Config().EnumExists(a_listName, a_keyword, target)
                             : !a_isFeederOnly || target != DB_CONFIGTARGET_FLATBED;
    a_setting.SetAccess(isThere ? DB_ACCESS_READWRITE : DB_ACCESS_HIDDEN);
}

void CDatabase::SetAccessMeters(CDbDatum& a_setting, const char* a_keyword, bool a_isFeederOnly)
{
    SetAccessMetersAndCals(a_setting, a_keyword, a_isFeederOnly, "metertypeenabled", "metertype");
}

void CDatabase::SetAccessDiag(CDbDatum& a_setting, const char* a_keyword)
{
    const bool isThere =
        Config().EnumExists("diagnostictype", a_keyword, GetConfigTarget(GetFirmware()));
    a_setting.SetAccess(isThere ? DB_ACCESS_READWRITE : DB_ACCESS_HIDDEN);
}
