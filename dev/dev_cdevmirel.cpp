// Finds and loads imaging components, and sends tasks to them.

#include "dev/dev_cdevmirel.h"

#include "db/core/db_cdatabase.h"
#include "os/base/os_coslog.h"
#include "os/base/os_leavebehind.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfile.h"

static constexpr EDBID_FIRMWARE s_devices[] = {DB_ID_FIRMWARE_ENUM_FLATBED,
                                               DB_ID_FIRMWARE_ENUM_ADF};

CDevMirel::CDevMirel(CDatabase& a_database) : m_database(a_database) {}

CDevMirel::~CDevMirel()
{
    for (const EDBID_FIRMWARE part : s_devices) {
        Unload(part);
    }
}

// ---- Finding components

std::string CDevMirel::GetComponentFolder(EDBID_FIRMWARE a_device)
{
    const std::string folder = a_device == DB_ID_FIRMWARE_ENUM_FLATBED
                                   ? DevGetModelConfigString(m_database, "modeldirectoryflatbed")
                                   : COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    return folder.empty()
               ? ""
               : std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" + folder + "/lib/";
}

void CDevMirel::Find(EDBID_FIRMWARE a_device, const char* a_deviceName)
{
    Component& component = m_components[a_device];
    const std::string folder = GetComponentFolder(a_device);
    component.library = folder + "mirel";
    component.isPresent =
        !folder.empty() && COsFile::SharedLibraryExists(component.library.c_str());
    OS_LOG_DEBUG(component.isPresent ? "Have %s mirel" : "***No %s mirel found", a_deviceName);
}

void CDevMirel::CheckForMirelInterfaceOpen()
{
    for (Component& component : m_components) {
        component.isPresent = false;
    }
    if (OsIsRunningInScannerService()) {
        OS_LOG_DEBUG("***we're running inside of vuscannerservice...");
    } else if (COsCfg::GetLong(OS_CFGTAG_FORCE_MIREL_OFF, 0) != 0) {
        OS_LOG_DEBUG("***ForceMirelOff is set");
    } else if (DevMirelLibrary::HasComponentHung()) {
        OS_LOG_ERROR("***A mirel still hangs in this process, so we go on without");
    } else {
        Find(DB_ID_FIRMWARE_ENUM_ADF, "ADF");
        Find(DB_ID_FIRMWARE_ENUM_FLATBED, "Flatbed");
    }
}

void CDevMirel::CheckForMirelSetupScan(EDBID_FIRMWARE a_device, bool a_isConfigOnly)
{
    m_isUsedToScan = false;
    if (a_isConfigOnly) {
        OS_LOG_DEBUG("downloadonly, so no mirel");
    } else if (DbGetSetting(DB_ID_COUNTONLYMODE).GetNumber() == DB_ID_COUNTONLYMODE_ENUM_TRUE) {
        OS_LOG_DEBUG("countonlymode, so no mirel");
    } else {
        m_isUsedToScan = m_components[a_device].isPresent.load();
    }
}

// ---- Loading

// The values of OS_CFGTAG_FORCE_MIREL_CALL, which specifies where imaging components run. With
// INPROCESS, they are loaded into this process. With all other values, they run in a separate
// program if it is installed.
enum MirelCallMode { USUAL = 0, INPROCESS = 1, HOSTED = 2, HOSTEDTOO = 3 };

static long GetMirelCallMode() { return COsCfg::GetLong(OS_CFGTAG_FORCE_MIREL_CALL, USUAL); }

void CDevMirel::StartLoading()
{
    constexpr EDBID_FIRMWARE feeder = DB_ID_FIRMWARE_ENUM_ADF;
    CheckForMirelInterfaceOpen();
    const std::string program = GetComponentFolder(feeder) + "ravexe";
    if (HaveAdf() && GetMirelCallMode() != INPROCESS && OsPathExists(program)) {
        m_startedProgram = DevMirelProcess::StartProgram(program, m_components[feeder].library);
    }
}

EDEVSTS CDevMirel::Load(EDBID_FIRMWARE a_device)
{
    Component& component = m_components[a_device];
    if (!component.isPresent) {
        return DEV_STS_SUCCESS;
    }
    if (GetConnection(a_device) != nullptr) {
        OS_LOG_SEVERE("The library is already in use...");
        return DEV_STS_SUCCESS;
    }
    const long call = GetMirelCallMode();
    if (call < USUAL || call > HOSTEDTOO) {
        OS_LOG_SEVERE("unrecognized edevmirelcall...%ld", call);
        return DEV_STS_FAIL;
    }
    component.endingConnection.reset();
    const std::string program = GetComponentFolder(a_device) + "ravexe";
    const bool isHosted = call != INPROCESS && OsPathExists(program);
    if (call != INPROCESS && !isHosted) {
        OS_LOG_DEBUG("Ravexe not found, running in-process... <%s>", program.c_str());
        OS_LOG_DEBUG("(depending on the mirel version and OS we may abort soon)");
    }
    if (!isHosted && !m_logScope) {
        m_logScope.emplace();
    }
    OsPtr<DevMirelProcess> begun =
        a_device == DB_ID_FIRMWARE_ENUM_ADF ? std::move(m_startedProgram) : nullptr;
    ReplaceConnection(a_device,
                      isHosted ? DevMirelProcess::Open(program, component.library, std::move(begun))
                               : DevMirelLibrary::Open(component.library));
    return GetConnection(a_device) == nullptr ? DEV_STS_FAIL : DEV_STS_SUCCESS;
}

void CDevMirel::Unload(EDBID_FIRMWARE a_device)
{
    Component& component = m_components[a_device];
    if (GetConnection(a_device) == nullptr) {
        return;
    }
    SessionEnd(a_device);
    if (std::exchange(component.isOpen, false)) {
        std::ignore =
            SendCommand(a_device, "interfaceclose"); // the component is unloaded in any case
    }
    if (std::shared_ptr<DevMirelConnection> connection = ReplaceConnection(a_device, nullptr);
        connection->BeginClose()) {
        component.endingConnection = std::move(connection);
    }
}

std::shared_ptr<DevMirelConnection> CDevMirel::GetConnection(EDBID_FIRMWARE a_device)
{
    const OsGuard guard(m_components[a_device].lock);
    return m_components[a_device].connection;
}

std::shared_ptr<DevMirelConnection>
CDevMirel::ReplaceConnection(EDBID_FIRMWARE a_device,
                             std::shared_ptr<DevMirelConnection> a_connection)
{
    const OsGuard guard(m_components[a_device].lock);
    return std::exchange(m_components[a_device].connection, std::move(a_connection));
}

bool CDevMirel::HasComponentFailed(EDBID_FIRMWARE a_device)
{
    const std::shared_ptr<DevMirelConnection> connection = GetConnection(a_device);
    return m_components[a_device].isPresent &&
           (connection == nullptr || connection->HasComponentFailed());
}

// If a_stoppedThread hasn't ended, it probably hangs in an imaging component, so all busy
// components are ended. Otherwise, a busy component may be working for another thread, so only
// components that no longer reply are ended.
void CDevMirel::EndHangingComponents(const COsThread& a_stoppedThread)
{
    const bool isStuck = a_stoppedThread.GetState() == OS_THREADSTATE_RUNNING;
    for (const EDBID_FIRMWARE part : s_devices) {
        const std::shared_ptr<DevMirelConnection> connection = GetConnection(part);
        const bool hangs = connection != nullptr && (isStuck ? !connection->IsReadyForTask()
                                                             : connection->HasComponentFailed());
        if (!hangs || connection->TryKillComponent()) {
            continue;
        }
        OS_LOG_SEVERE("mirel hangs, so we go on without...%d", part);
        m_components[part].isPresent = false;
        // A thread may still be in the imaging component, so the connection must not be destroyed.
        OsLeakOnPurpose(std::make_unique<std::shared_ptr<DevMirelConnection>>(
            ReplaceConnection(part, nullptr)));
    }
}

// ---- Tasks

std::string CDevMirel::MirEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task,
                                std::chrono::seconds a_timeout)
{
    if (a_device != DB_ID_FIRMWARE_ENUM_ADF && a_device != DB_ID_FIRMWARE_ENUM_FLATBED) {
        OS_LOG_ERROR("Unrecognize a_edbidfirmware %d...", a_device);
        return COsXmlTask::ReportStatusFail();
    }
    Component& component = m_components[a_device];
    if (!component.isPresent) {
        return COsXmlTask::ReportStatusSuccess();
    }
    const char* const beside = a_device == DB_ID_FIRMWARE_ENUM_FLATBED ? "FLATBED" : "";
    a_task->SetId(++m_taskId);
    const char* const task = a_task->GetTaskBuffer();
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2MIR%s>%s</DRV2MIR%s>", beside, task, beside);
    std::string reply;
    if (const std::shared_ptr<DevMirelConnection> connection = GetConnection(a_device)) {
        const OsGuard guard(connection->lock);
        if (!connection->IsReadyForTask()) {
            OS_LOG_SEVERE("ravexe is gone...");
        } else if (!connection->SendTask(task, a_timeout, &reply)) {
            OS_LOG_ERROR("MIREL problem...firmware=%d task=<%s>", a_device, task);
            reply.clear();
        }
    }
    if (reply.empty()) {
        DevUncertainResultDetector::RecordUncertainTaskResult();
        reply = COsXmlTask::ReportStatusFail();
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<MIR%s2DRV>%s</MIR%s2DRV>", beside, reply.c_str(), beside);
    return reply;
}

std::string CDevMirel::MirPassThrough(EDBID_FIRMWARE a_device, std::string_view a_xml)
{
    COsXmlTask task(nullptr, a_xml.size());
    task.StartTask(0, 0, nullptr);
    task.AddPassThrough(a_xml.data(), a_xml.size(), 0);
    task.FinalizeTask();
    return MirEntry(a_device, &task, ms_longTimeout);
}
