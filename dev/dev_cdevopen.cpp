// Opens and closes the devices of a scanner, and begins and ends sessions.

#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/profile/db_cdbprofilelist.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_capabilities.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_ecdo.h"
#include "dev/dev_messages.h"
#include "dev/dev_reportinquiry.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

static constexpr EDBID_FIRMWARE s_feeder = DB_ID_FIRMWARE_ENUM_ADF;
static constexpr EDBID_FIRMWARE s_flatbed = DB_ID_FIRMWARE_ENUM_FLATBED;
static constexpr const char* s_flatbedFolderKey = "modeldirectoryflatbed";

// ---- Libraries

// Sets m_mainDevice to the device that must be opened. Returns false if there is none, because the
// scanner is a flatbed that a driver of the operating system controls.
bool CDev::SelectMainDeviceToOpen()
{
    m_mainDevice = s_feeder;
    m_isOnlyInDeviceList = false;
    if (m_interface == DEV_DRIVER_CALLER) {
        return true;
    }
    const char* const folder = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY);
    const std::string library = std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                                folder + "/oslib/" + DbGetSetting(DB_ID_DEVICEDLL).GetString();
    const bool isFlatbed =
        DbGetSetting(DB_ID_FIRMWARE).GetNumber(DbValueKind::DEFAULT) == s_flatbed;
    if (COsFile::SharedLibraryExists(library.c_str())) {
        m_isOnlyInDeviceList = isFlatbed;
    } else if (isFlatbed) {
        m_database.Config().SetString(s_flatbedFolderKey, folder);
        m_mainDevice = s_flatbed;
    }
    return !m_isOnlyInDeviceList;
}

EDEVSTS CDev::OpenDevice(EDBID_FIRMWARE a_device)
{
    EDEVSTS status = m_device->Load(a_device);
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to load library %d...%d", a_device, status);
        return status;
    }
    status = m_device->InterfaceOpen(a_device, m_mainDevice == s_flatbed);
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to open interface %d...%d", a_device, status);
        CloseDevice(a_device);
    }
    return status;
}

void CDev::CloseDevice(EDBID_FIRMWARE a_device)
{
    m_mirel->Unload(a_device);
    m_data->DestroyOnlineFile(a_device);
    m_device->Unload(a_device);
}

// Closes the flatbed and deletes its configuration key, because other code assumes that a flatbed
// with this key works.
void CDev::CloseAndDisableFlatbed()
{
    OS_LOG_ERROR("***Running without flatbed...");
    CloseDevice(s_flatbed);
    m_disabledFlatbedFolder = OsStrOrDefault(m_database.Config().GetString(s_flatbedFolderKey));
    m_database.Config().Delete(s_flatbedFolderKey);
}

// Tries again to open a flatbed that CloseAndDisableFlatbed has closed. Another program may have
// been using the flatbed at that time.
void CDev::ReopenDisabledFlatbed()
{
    const std::string folder = std::exchange(m_disabledFlatbedFolder, {});
    if (folder.empty()) {
        return;
    }
    m_database.Config().SetString(s_flatbedFolderKey, folder);
    if (OpenDevice(s_flatbed) == DEV_STS_SUCCESS) {
        OpenFlatbedMirel();
    } else {
        CloseAndDisableFlatbed();
    }
}

void CDev::StartLoadingMirel() { m_mirel->StartLoading(); }

EDEVSTS CDev::InterfaceOpen(EDEVDRIVER a_interface)
{
    m_interface = a_interface;
    if (!SelectMainDeviceToOpen()) {
        OS_LOG_DEBUG("Skip loading firmware");
        return DEV_STS_SUCCESS;
    }
    const EDEVSTS status = OpenDevice(m_mainDevice);
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    if (m_mainDevice == s_feeder && m_device->HasFlatbed() &&
        OpenDevice(s_flatbed) != DEV_STS_SUCCESS) {
        CloseAndDisableFlatbed();
    }
    if (const EDEVSTS result = OpenMirels(); result != DEV_STS_SUCCESS) {
        return result;
    }
    return m_events->Open() == OS_STS_SUCCESS ? DEV_STS_SUCCESS : DEV_STS_FAIL;
}

EDEVSTS CDev::OpenMirel(EDBID_FIRMWARE a_device)
{
    const EDEVSTS status = m_mirel->Load(a_device);
    return status == DEV_STS_SUCCESS ? m_mirel->InterfaceOpen(a_device) : status;
}

// Opens the imaging component of the flatbed. If this fails, disables the flatbed. The next session
// doesn't try to open the flatbed again, because a broken component may take long to fail.
void CDev::OpenFlatbedMirel()
{
    if (OpenMirel(s_flatbed) != DEV_STS_SUCCESS) {
        CloseAndDisableFlatbed();
        m_disabledFlatbedFolder.clear();
    }
}

// Opens the imaging components. If only the component of the flatbed fails, the feeder is used
// alone.
EDEVSTS CDev::OpenMirels()
{
    m_mirel->CheckForMirelInterfaceOpen();
    if (const EDEVSTS status = OpenMirel(m_mainDevice); status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to open mirel %d...%d", m_mainDevice, status);
        InterfaceClose();
        return status;
    }
    if (m_mainDevice == s_feeder && m_device->IsLibraryLoaded(s_flatbed)) {
        OpenFlatbedMirel();
    }
    return DEV_STS_SUCCESS;
}

void CDev::InterfaceClose()
{
    m_isSessionIncomplete = false;
    // Forget a disabled flatbed. When the feeder is opened the next time, its library reports the
    // flatbed again.
    m_disabledFlatbedFolder.clear();
    StopThreads();
    ResourceEnd();
    CloseDevice(s_flatbed);
    CloseDevice(s_feeder);
}

// ---- Sessions

// Locks the scanner. If another program is using it, tries again as often as configured.
EDEVSTS CDev::LockScannerForSession()
{
    long retries = COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_OPEN_TIMEOUT, 0);
    EDEVSTS status = m_device->ResourceLock();
    while (status == DEV_STS_BUSY && retries-- > 0) {
        status = m_device->ResourceLock();
    }
    if (status == DEV_STS_DISCONNECTED && m_mainDevice == s_feeder &&
        m_device->IsLibraryLoaded(s_flatbed)) {
        CloseAndDisableFlatbed(); // it may have been disconnected since the last session
        status = m_device->ResourceLock();
    }
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_DEBUG("ResourceLock failed (busy, or probably no device)...%d", status);
    }
    return status == DEV_STS_SUCCESS || status == DEV_STS_BUSY ? status : DEV_STS_FAIL;
}

// Begins the sessions of the flatbed and the feeder. If the flatbed fails, the feeder is used
// alone. The flatbed is first, because the feeder's inquiry depends on whether a flatbed is
// connected.
EDEVSTS CDev::BeginDeviceSessions()
{
    const auto hasBegun = [](EDEVSTS a_status) {
        return a_status == DEV_STS_SUCCESS || a_status == DEV_STS_NOTCOMPLETE;
    };
    const auto begin = [&](EDBID_FIRMWARE a_part) {
        const EDEVSTS status = m_device->SessionBegin(a_part);
        const EDEVSTS mirel = hasBegun(status) ? m_mirel->SessionBegin(a_part) : DEV_STS_SUCCESS;
        return mirel == DEV_STS_SUCCESS ? status : mirel;
    };
    if (m_mainDevice == s_feeder && m_device->IsLibraryLoaded(s_flatbed)) {
        const EDEVSTS status = begin(s_flatbed);
        if (!hasBegun(status)) {
            OS_LOG_ERROR("SessionBegin failed for the flatbed...%d", status);
            CloseAndDisableFlatbed();
        }
    }
    const EDEVSTS status = begin(m_mainDevice);
    if (!hasBegun(status)) {
        OS_LOG_ERROR("Failed to begin session %d...%d", m_mainDevice, status);
    }
    return status;
}

// If an earlier failure has closed the device, opens it again first.
EDEVSTS CDev::SessionBegin()
{
    if (m_isOnlyInDeviceList) {
        return AddToListOfUsedScanners();
    }
    if (!m_device->IsLibraryLoaded(m_mainDevice)) {
        if (const EDEVSTS status = InterfaceOpen(m_interface); status != DEV_STS_SUCCESS) {
            return status;
        }
    } else {
        ReopenDisabledFlatbed();
    }
    m_device->SetAllowResourceLock(true);
    EDEVSTS status = LockScannerForSession();
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    m_device->SetAllowResourceLock(false);
    status = BeginDeviceSessions();
    m_isSessionIncomplete =
        status == DEV_STS_NOTCOMPLETE || (status == DEV_STS_SUCCESS && !m_events->IsOnline());
    if (status == DEV_STS_SUCCESS && !m_isSessionIncomplete) {
        status = CompleteOpen();
    }
    m_device->SetAllowResourceLock(true);
    if (status != DEV_STS_SUCCESS && !m_isSessionIncomplete) {
        m_device->ReleaseAllScannerLocks();
    }
    ApplyChangesFromDeviceLibraries();
    return status;
}

void CDev::SessionEnd()
{
    m_isSessionIncomplete = false;
    StopThreads();
    ResourceEnd();
    m_device->SetAllowResourceLock(true);
    m_device->ReleaseAllScannerLocks();
}

void CDev::SessionBounce()
{
    // <sessionbounce> can end the session in the scanner, and the scanner lock with it. Release the
    // lock first, so that the driver doesn't assume that it still holds the lock.
    ResourceEnd();
    const DbSetting part = DbGetSetting(DB_ID_FIRMWARE);
    if (part && part.ListContains(s_feeder)) {
        part.SetIfSupported(s_feeder);
        std::ignore =
            m_device->SendCommand(s_feeder, "sessionbounce"); // the next task detects a failure
    }
}

void CDev::ApplyChangesFromDeviceLibraries()
{
    if (!m_device->IsAnyLibraryLoaded()) {
        return; // the database may still be empty
    }
    const DevReportedChanges changes = m_events->PopChangesFromDeviceLibraries();
    if (!changes.wire.empty()) {
        m_database.SetWire(s_feeder, changes.wire.c_str());
    }
    const bool isOnline = m_events->IsOnline();
    // The device has come online, so do the steps of SessionBegin that weren't possible before. If
    // this fails, the next task tries again.
    if (m_isSessionIncomplete && isOnline) {
        const auto isComplete = [&](EDBID_FIRMWARE a_part) {
            return !m_device->IsLibraryLoaded(a_part) ||
                   m_device->CompleteOpen(a_part) == DEV_STS_SUCCESS;
        };
        m_isSessionIncomplete =
            !isComplete(s_flatbed) || !isComplete(s_feeder) || CompleteOpen() != DEV_STS_SUCCESS;
        if (!m_isSessionIncomplete) {
            m_events->Set(DEV_EVENT_OPENCOMPLETE);
        }
    }
    const int state = isOnline && !m_isSessionIncomplete ? DB_ID_DEVICEONLINE_ENUM_TRUE
                                                         : DB_ID_DEVICEONLINE_ENUM_FALSE;
    if (DbGetSetting(DB_ID_DEVICEONLINE).GetNumber() != state) {
        DbGetSetting(DB_ID_DEVICEONLINE).SetFromScanner(state);
    }
    if (const int button = changes.hasFlatbedButton && isOnline ? GetOcpButton() : 0; button != 0) {
        m_events->Set(DEV_EVENT_DEVICEBUTTON, std::to_string(button));
    }
    for (const std::string& list : changes.lists) {
        if (m_driverCallbacks.notifyPnpChange) {
            m_driverCallbacks.notifyPnpChange(list);
        }
    }
}

// ---- Completing a session

EDEVSTS CDev::RegisterDeviceCallbacks()
{
    for (const auto& [part, onButton] : {std::pair(s_feeder, &CDevEvents::OnAdfButton),
                                         std::pair(s_flatbed, &CDevEvents::OnFlatbedButton)}) {
        if (!m_device->IsLibraryLoaded(part)) {
            continue;
        }
        EDEVSTS status = m_device->RegisterCallback(part, "imageavailable",
                                                    CDevEvents::OnImageAvailable, m_events.get());
        if (status == DEV_STS_SUCCESS) {
            status = m_device->RegisterCallback(part, "buttonevent", onButton, m_events.get());
        }
        if (status != DEV_STS_SUCCESS) {
            OS_LOG_SEVERE("RegisterCallback failed...%d", status);
            return status;
        }
    }
    return DEV_STS_SUCCESS;
}

// Passes the messages of the device library to the imaging component and vice versa, until neither
// has any more messages.
void CDev::RelayMessagesToAndFromMirel(EDBID_FIRMWARE a_device, bool a_hasMirel)
{
    constexpr int maxRounds = 100; // maximum number of rounds, in case the messages never end
    if (!a_hasMirel) {
        OS_LOG_DEBUG("Skip message relay - no mirel %d", a_device);
        return;
    }
    EDEVSTS device = DEV_STS_SUCCESS;
    EDEVSTS mirel = DEV_STS_SUCCESS;
    const auto relay = [&](EDEVSTS* a_side, bool a_isFromMirel, const auto& a_tell) {
        const std::string messages = m_database.GetData(a_isFromMirel);
        if (*a_side == DEV_STS_SUCCESS || !messages.empty()) {
            m_database.SetData(nullptr, a_isFromMirel);
            *a_side = a_tell(messages);
        }
        if (*a_side == DEV_STS_SUCCESS && m_database.GetData(!a_isFromMirel).empty()) {
            *a_side = DEV_STS_ENDOFMESSAGES;
        }
    };
    for (int round = 0; round < maxRounds; ++round) {
        relay(&device, true, [&](const std::string& a_messages) {
            return m_device->MessageRelay(a_device, a_messages);
        });
        relay(&mirel, false, [&](const std::string& a_messages) {
            return m_mirel->MessageRelay(a_device, a_messages);
        });
        if (device != DEV_STS_SUCCESS && mirel != DEV_STS_SUCCESS &&
            m_database.GetData(true).empty() && m_database.GetData(false).empty()) {
            return;
        }
    }
    OS_LOG_ERROR("messagerelay never ended...%d", a_device);
}

// Selects the profile that the front end has chosen, or else the profile "Default". If both fail,
// applies the current profile again.
void CDev::SelectInitialProfile()
{
    const std::string wanted = m_database.Config().Exists("profileitem")
                                   ? OsStrOrDefault(m_database.Config().GetString("profileitem"))
                                   : "";
    for (const char* const name : {wanted.c_str(), "Default", static_cast<const char*>(nullptr)}) {
        if (name != nullptr && *name == '\0') {
            continue;
        }
        if (m_database.GetProfiles().SetCurrent(name) == DB_STS_SUCCESS) {
            return;
        }
        OS_LOG_ERROR("profile: ProfileSetCurrent(%s) failed...", OsStrOrDefault(name, "0"));
    }
    if (m_database.GetProfiles().Reset(true) != DB_STS_SUCCESS) {
        OS_LOG_ERROR("profile: ProfileReset failed...");
    }
}

EDEVSTS CDev::CompleteOpen()
{
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDevImpl::CompleteOpen()");
    if (const EDEVSTS status = RegisterDeviceCallbacks(); status != DEV_STS_SUCCESS) {
        return status;
    }
    DevReadEcdoColorsFromDevices(GetSessionParts());
    m_mirel->GetVersion();
    RelayMessagesToAndFromMirel(s_feeder, m_mirel->HaveAdf());
    RelayMessagesToAndFromMirel(s_flatbed, m_mirel->HaveFlatbed());
    {
        // Don't send the changed settings to the scanner now, because the next scan sends them.
        const DpFromScannerScope exchange;
        if (m_interface == DEV_DRIVER_STI) {
            // The first call of SetCurrent fails if it passes a name. So pass null here, before
            // SelectInitialProfile passes a name.
            std::ignore = m_database.GetProfiles().SetCurrent(nullptr);
        } else {
            m_database.FixDefaultAll(); // also applies the current profile
            m_scannerSettings->RegisterSettingCallbacks();
        }
        SelectInitialProfile();
    }
    m_scannerSettings->ReadSheetCounters();
    m_events->SetInquiry(DevCreateInquiryReport(m_database));
    for (const EDBID_FIRMWARE part : {s_feeder, s_flatbed}) {
        if (m_device->IsLibraryLoaded(part)) {
            m_data->CreateOnlineFile(part, m_database);
            m_data->UpdateDeviceXml(part, m_database, *this);
        }
    }
    m_device->SetAllowResourceLock(true);
    SendInitialSettings();
    // Release two locks: the lock of LockScannerForSession, and a lock that the device library has
    // acquired when its session began.
    if (!m_database.Config().Exists("skipresourceunlock")) {
        m_device->ResourceUnlock();
        m_device->ResourceUnlock();
    }
    return DEV_STS_SUCCESS;
}

// Sends the settings to the scanner before the first scan, if this is configured.
void CDev::SendInitialSettings()
{
    const long configured =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_UPDATE_SCANNER_ON_OPEN, 0);
    if ((configured & 1) == 0 || m_device->ResourceLock() != DEV_STS_SUCCESS) {
        return;
    }
    // Failures are logged, and the next scan sends the settings again.
    std::ignore = SetAttributes(true, false);
    if (m_device->HasFlatbed()) {
        std::ignore = SetAttributes(true, true);
    }
    m_device->ResourceUnlock();
}
