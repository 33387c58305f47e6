// Finds and loads imaging components, and sends tasks to them.

#include "dev/dev_cdevmirel.h"

#include "db/core/db_cdatabase.h"
#include "os/base/os_coslog.h"
#include "os/base/os_leavebehind.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfile.h"

static constexpr EDBID_FIRMWARE s_parts[] = {DB_ID_FIRMWARE_ENUM_FLATBED, DB_ID_FIRMWARE_ENUM_ADF};

CDevMirel::CDevMirel(CDatabase& a_database) : m_database(a_database) {}

CDevMirel::~CDevMirel()
{
    for (const EDBID_FIRMWARE part : s_parts) {
        Unload(part);
    }
}

// ---- Finding components

std::string CDevMirel::Folder(EDBID_FIRMWARE a_part)
{
    const std::string folder = a_part == DB_ID_FIRMWARE_ENUM_FLATBED
                                   ? DevTextOf(m_database, "modeldirectoryflatbed")
                                   : COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    return folder.empty()
               ? ""
               : std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" + folder + "/lib/";
}

void CDevMirel::Find(EDBID_FIRMWARE a_part, const char* a_name)
{
    Component& component = m_components[a_part];
    const std::string folder = Folder(a_part);
    component.library = folder + "mirel";
    component.isPresent =
        !folder.empty() && COsFile::SharedLibraryExists(component.library.c_str());
    OS_LOG_DEBUG(component.isPresent ? "Have %s mirel" : "***No %s mirel found", a_name);
}

void CDevMirel::CheckForMirelInterfaceOpen()
{
    for (Component& component : m_components) {
        component.isPresent = false;
    }
    if (OsIsScannerService()) {
        OS_LOG_DEBUG("***we're running inside of vuscannerservice...");
    } else if (COsCfg::GetLong(OS_CFGTAG_FORCE_MIREL_OFF, 0) != 0) {
        OS_LOG_DEBUG("***ForceMirelOff is set");
    } else if (DevMirelLibrary::HasOneHung()) {
        OS_LOG_ERROR("***A mirel still hangs in this process, so we go on without");
    } else {
        Find(DB_ID_FIRMWARE_ENUM_ADF, "ADF");
        Find(DB_ID_FIRMWARE_ENUM_FLATBED, "Flatbed");
    }
}

void CDevMirel::CheckForMirelSetupScan(EDBID_FIRMWARE a_part, bool a_isConfigOnly)
{
    m_isUsedToScan = false;
    if (a_isConfigOnly) {
        OS_LOG_DEBUG("downloadonly, so no mirel");
    } else if (DbAt(DB_ID_COUNTONLYMODE).Number() == DB_ID_COUNTONLYMODE_ENUM_TRUE) {
        OS_LOG_DEBUG("countonlymode, so no mirel");
    } else {
        m_isUsedToScan = m_components[a_part].isPresent.load();
    }
}

// ---- Loading

// The values of OS_CFGTAG_FORCE_MIREL_CALL, which specifies where imaging components run. With
// INPROCESS, they are loaded into this process. With all other values, they run in a separate
// program if it is installed.
enum Call { USUAL = 0, INPROCESS = 1, HOSTED = 2, HOSTEDTOO = 3 };

static long WantedCall() { return COsCfg::GetLong(OS_CFGTAG_FORCE_MIREL_CALL, USUAL); }

void CDevMirel::BeginLoad()
{
    constexpr EDBID_FIRMWARE feeder = DB_ID_FIRMWARE_ENUM_ADF;
    CheckForMirelInterfaceOpen();
    const std::string program = Folder(feeder) + "ravexe";
    if (HaveAdf() && WantedCall() != INPROCESS && OsIsThere(program)) {
        m_begun = DevRavexe::Begin(program, m_components[feeder].library);
    }
}

EDEVSTS CDevMirel::Load(EDBID_FIRMWARE a_part)
{
    Component& component = m_components[a_part];
    if (!component.isPresent) {
        return DEV_STS_SUCCESS;
    }
    if (Road(a_part) != nullptr) {
        OS_LOG_SEVERE("The library is already in use...");
        return DEV_STS_SUCCESS;
    }
    const long call = WantedCall();
    if (call < USUAL || call > HOSTEDTOO) {
        OS_LOG_SEVERE("unrecognized edevmirelcall...%ld", call);
        return DEV_STS_FAIL;
    }
    component.leaving.reset();
    const std::string program = Folder(a_part) + "ravexe";
    const bool isHosted = call != INPROCESS && OsIsThere(program);
    if (call != INPROCESS && !isHosted) {
        OS_LOG_DEBUG("Ravexe not found, running in-process... <%s>", program.c_str());
        OS_LOG_DEBUG("(depending on the mirel version and OS we may abort soon)");
    }
    if (!isHosted && !m_log) {
        m_log.emplace();
    }
    OsPtr<DevRavexe> begun = a_part == DB_ID_FIRMWARE_ENUM_ADF ? std::move(m_begun) : nullptr;
    SetRoad(a_part, isHosted ? DevRavexe::Open(program, component.library, std::move(begun))
                             : DevMirelLibrary::Open(component.library));
    return Road(a_part) == nullptr ? DEV_STS_FAIL : DEV_STS_SUCCESS;
}

void CDevMirel::Unload(EDBID_FIRMWARE a_part)
{
    Component& component = m_components[a_part];
    if (Road(a_part) == nullptr) {
        return;
    }
    SessionEnd(a_part);
    if (std::exchange(component.isOpen, false)) {
        std::ignore = Do(a_part, "interfaceclose"); // the component is unloaded in any case
    }
    if (std::shared_ptr<DevMirelRoad> road = SetRoad(a_part, nullptr); road->Leave()) {
        component.leaving = std::move(road);
    }
}

std::shared_ptr<DevMirelRoad> CDevMirel::Road(EDBID_FIRMWARE a_part)
{
    const OsGuard guard(m_components[a_part].lock);
    return m_components[a_part].road;
}

std::shared_ptr<DevMirelRoad> CDevMirel::SetRoad(EDBID_FIRMWARE a_part,
                                                 std::shared_ptr<DevMirelRoad> a_road)
{
    const OsGuard guard(m_components[a_part].lock);
    return std::exchange(m_components[a_part].road, std::move(a_road));
}

bool CDevMirel::IsLost(EDBID_FIRMWARE a_part)
{
    const std::shared_ptr<DevMirelRoad> road = Road(a_part);
    return m_components[a_part].isPresent && (road == nullptr || road->IsLost());
}

// If a_stopped is still running, each component that is processing a task is ended. Otherwise, such
// a component may be working for another thread, so only components that no longer reply are ended.
void CDevMirel::EndHanging(const COsThread& a_stopped)
{
    const bool isStuck = a_stopped.GetState() == OS_THREADSTATE_RUNNING;
    for (const EDBID_FIRMWARE part : s_parts) {
        const std::shared_ptr<DevMirelRoad> road = Road(part);
        const bool hangs = road != nullptr && (isStuck ? !road->IsReady() : road->IsLost());
        if (!hangs || road->Kill()) {
            continue;
        }
        OS_LOG_SEVERE("mirel hangs, so we go on without...%d", part);
        m_components[part].isPresent = false;
        // A thread may still be in the component, so the connection must not be destroyed.
        OsLeaveBehind(std::make_unique<std::shared_ptr<DevMirelRoad>>(SetRoad(part, nullptr)));
    }
}

// ---- Tasks

std::string CDevMirel::MirEntry(EDBID_FIRMWARE a_part, COsXmlTask* a_task,
                                std::chrono::seconds a_patience)
{
    if (a_part != DB_ID_FIRMWARE_ENUM_ADF && a_part != DB_ID_FIRMWARE_ENUM_FLATBED) {
        OS_LOG_ERROR("Unrecognize a_edbidfirmware %d...", a_part);
        return COsXmlTask::ReportStatusFail();
    }
    Component& component = m_components[a_part];
    if (!component.isPresent) {
        return COsXmlTask::ReportStatusSuccess();
    }
    const char* const beside = a_part == DB_ID_FIRMWARE_ENUM_FLATBED ? "FLATBED" : "";
    a_task->SetId(++m_taskId);
    const char* const task = a_task->GetTaskBuffer();
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2MIR%s>%s</DRV2MIR%s>", beside, task, beside);
    std::string reply;
    if (const std::shared_ptr<DevMirelRoad> road = Road(a_part)) {
        const OsGuard guard(road->lock);
        if (!road->IsReady()) {
            OS_LOG_SEVERE("ravexe is gone...");
        } else if (!road->Ask(task, a_patience, &reply)) {
            OS_LOG_ERROR("MIREL problem...firmware=%d task=<%s>", a_part, task);
            reply.clear();
        }
    }
    if (reply.empty()) {
        DevDoubt::Note();
        reply = COsXmlTask::ReportStatusFail();
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<MIR%s2DRV>%s</MIR%s2DRV>", beside, reply.c_str(), beside);
    return reply;
}

std::string CDevMirel::MirPassThrough(EDBID_FIRMWARE a_part, std::string_view a_xml)
{
    COsXmlTask task(nullptr, a_xml.size());
    task.StartTask(0, 0, nullptr);
    task.AddPassThrough(a_xml.data(), a_xml.size(), 0);
    task.FinalizeTask();
    return MirEntry(a_part, &task, ms_forImages);
}
