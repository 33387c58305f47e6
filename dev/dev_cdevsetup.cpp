// Sends the settings for a scan to the device and to the imaging component.

#include "db/core/db_cdatabase.h"
#include "dev/dev_capabilities.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"

namespace {

// While an object of this class exists, the database is in the state DB_STATE_SETUP. If
// a_sendsOnlyMachineSettings is true, it is also in the state DB_STATE_CONFIGONLY.
class SetupStateScope {
public:
    explicit SetupStateScope(bool a_sendsOnlyMachineSettings)
    {
        CDatabase::SetDbState(DB_STATE_SETUP);
        if (a_sendsOnlyMachineSettings) {
            CDatabase::SetDbState(DB_STATE_CONFIGONLY);
        }
    }
    ~SetupStateScope()
    {
        CDatabase::ClearDbState(DB_STATE_CONFIGONLY);
        CDatabase::ClearDbState(DB_STATE_SETUP);
    }
    SetupStateScope(const SetupStateScope&) = delete;
    SetupStateScope& operator=(const SetupStateScope&) = delete;
};

void SetFlatbedScanState(bool a_isFlatbedScan)
{
    if (a_isFlatbedScan) {
        CDatabase::SetDbState(DB_STATE_FLATBEDSCAN);
    } else {
        CDatabase::ClearDbState(DB_STATE_FLATBEDSCAN);
    }
}

} // namespace

EDEVSTS CDev::SetAttributes(bool a_sendsOnlyMachineSettings, bool a_isFlatbed)
{
    m_scannerSettings->RetryReadSheetCounters();
    const SetupStateScope states(a_sendsOnlyMachineSettings);
    if (!m_events->IsOnline()) {
        OS_LOG_ERROR("Device offline...");
        return DEV_STS_DISCONNECTED;
    }
    const EDEVSTS status = SelectScanSource();
    return status == DEV_STS_SUCCESS ? SendScanSetup(a_sendsOnlyMachineSettings, a_isFlatbed)
                                     : status;
}

// Chooses between the feeder and the flatbed. If the settings allow both, this usually depends on
// whether the feeder contains paper.
EDEVSTS CDev::SelectScanSource()
{
    if (CDatabase::TestDbState(DB_STATE_COLORLEARNING)) {
        SetFlatbedScanState(false);
        return DEV_STS_SUCCESS;
    }
    if (CDatabase::TestDbState(DB_STATE_ECDOLEARNING)) {
        return DEV_STS_SUCCESS;
    }
    if (!CDatabase::CanScanFromFlatbed()) {
        SetFlatbedScanState(false);
        return DEV_STS_SUCCESS;
    }
    const int source = DbGetSetting(DB_ID_PAPERSOURCE).GetNumber();
    if (source < DB_ID_PAPERSOURCE_ENUM_ADFFLATBED ||
        source > DB_ID_PAPERSOURCE_ENUM_ELEVATOR750FLATBED) {
        OS_LOG_ERROR("Unknown papersource...%d", source);
        return DEV_STS_FAIL;
    }
    if (source == DB_ID_PAPERSOURCE_ENUM_FLATBED || m_database.IsPapersourceADFSpecific()) {
        SetFlatbedScanState(source == DB_ID_PAPERSOURCE_ENUM_FLATBED);
        return DEV_STS_SUCCESS;
    }
    const bool isPreview =
        DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    const bool isOneDevice = m_database.Config().Exists("inquiryflatbed");
    SetFlatbedScanState(!isOneDevice &&
                        m_scan->IsFeederLoaded(isPreview) != DB_ID_FEEDERLOADED_ENUM_TRUE);
    return DEV_STS_SUCCESS;
}

EDEVSTS CDev::SendScanSetup(bool a_sendsOnlyMachineSettings, bool a_isFlatbed)
{
    if (a_isFlatbed) {
        SetFlatbedScanState(true);
    }
    const EDBID_FIRMWARE part = a_isFlatbed ? DB_ID_FIRMWARE_ENUM_FLATBED : GetDeviceForScanSetup();
    m_mirel->CheckForMirelSetupScan(part, a_sendsOnlyMachineSettings);
    const bool isWithMirel = m_mirel->IsUsedToScan();
    const EDEVSTS status = m_device->SetupBegin(part, !a_sendsOnlyMachineSettings);
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    // Don't return after a failure from here on, because SetupEnd must be called.
    const EDEVSTS mirel = isWithMirel ? m_mirel->SetupBegin(part, true) : DEV_STS_SUCCESS;
    CDatabase::TaskSender sendToMirel;
    if (isWithMirel) {
        sendToMirel = [this] { return SendSetupToMirel(); };
    }
    std::vector<std::string> lastWindows;
    const EOSSTS result =
        mirel == DEV_STS_SUCCESS
            ? m_database.MakeXmlAll(
                  sendToMirel, [this] { return SendSetupToDevice(); }, &lastWindows)
            : OS_STS_FAILED;
    if (!a_sendsOnlyMachineSettings) {
        m_scan->SetLastWindowsOfSheet(std::move(lastWindows));
    }
    const bool isCancelled = result != OS_STS_SUCCESS;
    const EDEVSTS end = m_device->SetupEnd(part, isCancelled);
    const EDEVSTS mirelEnd = isWithMirel ? m_mirel->SetupEnd(part, isCancelled) : DEV_STS_SUCCESS;
    if (isCancelled) {
        return result == OS_STS_OFFLINE   ? DEV_STS_DISCONNECTED
               : mirel != DEV_STS_SUCCESS ? mirel
                                          : DEV_STS_FAIL;
    }
    return end == DEV_STS_SUCCESS ? mirelEnd : end;
}

EDBID_FIRMWARE CDev::GetDeviceForScanSetup()
{
    return m_database.NeedScanFromFlatbed(false) ? DB_ID_FIRMWARE_ENUM_FLATBED
                                                 : DB_ID_FIRMWARE_ENUM_ADF;
}

// Sends the task that the database has just written (CDatabase::GetDbMakeXml). The database calls
// this function for each task of the scan setup.
EOSSTS CDev::SendSetupToDevice()
{
    const EDBID_FIRMWARE part = GetDeviceForScanSetup();
    const std::string reply = m_device->ScannerEntry(part, m_database.GetDbMakeXml());
    switch (m_device->Dispatch(part, reply)) {
    case DEV_STS_SUCCESS:
        return OS_STS_SUCCESS;
    case DEV_STS_DISCONNECTED:
        return OS_STS_DISCONNECTED;
    default:
        return OS_STS_FAILED;
    }
}

EOSSTS CDev::SendSetupToMirel()
{
    const EDBID_FIRMWARE part = GetDeviceForScanSetup();
    const std::string reply = m_mirel->MirEntry(part, m_database.GetDbMakeXml());
    return m_device->Dispatch(part, reply) == DEV_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAILED;
}
