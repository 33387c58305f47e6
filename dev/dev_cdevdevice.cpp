// Loads device libraries, and sends tasks to them.

#include "dev/dev_cdevdevice.h"

#include <cstdlib>
#include <cxxabi.h>
#include <unistd.h>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevevents.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/process/os_costhread.h"

static constexpr EDBID_FIRMWARE s_devices[] = {DB_ID_FIRMWARE_ENUM_ADF,
                                               DB_ID_FIRMWARE_ENUM_FLATBED};

// ---- The end of the process

static std::atomic<bool> s_areCallsBlocked = false;
static std::atomic<int> s_activeCalls = 0; // number of threads in a device library

namespace {

// While an object of this class exists, its thread is counted as being in a device library. After
// BlockLibraryCallsForever was called, the constructor blocks the thread forever.
class LibraryCallCounter {
public:
    LibraryCallCounter()
    {
        ++s_activeCalls;
        if (s_areCallsBlocked) {
            --s_activeCalls;
            for (;;) {
                pause(); // until the process has ended
            }
        }
    }
    ~LibraryCallCounter() { --s_activeCalls; }
    LibraryCallCounter(const LibraryCallCounter&) = delete;
    LibraryCallCounter& operator=(const LibraryCallCounter&) = delete;
};

} // namespace

void CDevDevice::BlockLibraryCallsForever()
{
    constexpr int timeout = 3000; // milliseconds
    s_areCallsBlocked = true;
    for (int waited = 0; s_activeCalls > 0 && waited < timeout; ++waited) {
        COsTime::Sleep(1, OS_SOURCE, __LINE__);
    }
}

CDevDevice::~CDevDevice()
{
    for (const EDBID_FIRMWARE part : s_devices) {
        Unload(part);
    }
}

bool CDevDevice::IsAnyLibraryLoaded() const
{
    return IsLibraryLoaded(DB_ID_FIRMWARE_ENUM_ADF) || IsLibraryLoaded(DB_ID_FIRMWARE_ENUM_FLATBED);
}

bool CDevDevice::HasFlatbed() const { return m_database.Config().Exists("modeldirectoryflatbed"); }

bool CDevDevice::IsDeviceTypeRequiredInTasks() const
{
    return m_database.Config().Exists("usedevicetypecommandset");
}

EDEVSTS CDevDevice::Load(EDBID_FIRMWARE a_device)
{
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    const std::string folder =
        isFlatbed ? OsStrOrDefault(m_database.Config().GetString("modeldirectoryflatbed"))
                  : COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    if (folder.empty()) {
        OS_LOG_DEBUG("No firmware flatbed to load");
        return DEV_STS_FAIL;
    }
    if (IsLibraryLoaded(a_device)) {
        OS_LOG_SEVERE("The library is already in use...");
        return DEV_STS_SUCCESS;
    }
    if (ms_isAbandoned[a_device]) {
        OS_LOG_ERROR("the library hangs since an earlier scan...<%s>", folder.c_str());
        return DEV_STS_DISCONNECTED;
    }
    const EDEVSTS status = LoadFile(&m_libraries[a_device], folder, isFlatbed);
    m_events.SetLibraryLoaded(a_device, status == DEV_STS_SUCCESS);
    return status;
}

// Loads the library of a device. If a_isExclusive is true, and another driver in this process
// already uses the library, returns DEV_STS_BUSY, because the library can only control one device.
//
// Each driver sets an environment variable while it uses a library. A loaded library isn't
// necessarily in use, because many libraries are never unloaded.
EDEVSTS CDevDevice::LoadFile(Library* a_library, const std::string& a_modelFolder,
                             bool a_isExclusive)
{
    const std::string path = std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                             a_modelFolder + "/lib/" + DbGetSetting(DB_ID_DEVICEDLL).GetString();
    const OsGuard guard(a_library->lock);
    OsTaskLibrary& tasks = a_library->taskLibrary;
    if (tasks.Load(path) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("LoadLibrary <%s>, could not find or load DLL file...", path.c_str());
        const std::string other = path + "wia";
        if (tasks.Load(other) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("WIA LoadLibrary <%s>, could not find or load DLL file...", other.c_str());
            OS_LOG_ERROR("the scanner's library can't be loaded...<%s.so>", path.c_str());
            return DEV_STS_FAIL;
        }
    }
    if (!tasks.FindTaskFunction("ScannerEntry")) {
        OS_LOG_ERROR("Unabled to load the scannerentry for the <%s> library", path.c_str());
        return DEV_STS_FAIL;
    }
    const std::string mark = "TAV_INUSE_" + tasks.GetFunctionAddress();
    // Compare process ids, because child processes inherit the environment variable.
    const std::string process = std::to_string(getpid());
    if (a_isExclusive && OsStrOrDefault(getenv(mark.c_str())) == process) {
        OS_LOG_ERROR("Flatbed library has already been loaded into this process...<%s>",
                     path.c_str());
        tasks.Unload();
        return DEV_STS_BUSY;
    }
    a_library->usageVariable = mark;
    std::ignore = COsCfg::SetEnv(mark.c_str(), process.c_str()); // failures are logged
    a_library->isLoaded = true;
    return DEV_STS_SUCCESS;
}

void CDevDevice::Unload(EDBID_FIRMWARE a_device)
{
    Library& library = m_libraries[a_device];
    if (!library.isLoaded) {
        return;
    }
    if (ms_isAbandoned[a_device]) {
        // A thread may still hang in the library. So the library stays in memory, and is only
        // marked as unloaded.
        library.isLoaded = false;
        m_events.SetLibraryLoaded(a_device, false);
        return;
    }
    SessionEnd(a_device);
    if (library.isOpen.exchange(false)) {
        std::ignore =
            SendCommand(a_device, "interfaceclose"); // the library is unloaded in any case
    }
    const OsGuard guard(library.lock);
    library.isLoaded = false;
    library.taskLibrary.Unload();
    std::ignore = COsCfg::SetEnv(library.usageVariable.c_str(), nullptr); // failures are logged
    m_events.SetLibraryLoaded(a_device, false);
}

std::string CDevDevice::CallLibrary(EDBID_FIRMWARE a_device, Library* a_library, const char* a_task)
{
    std::string reply;
    try {
        // The library frees the reply when the process ends. BlockLibraryCallsForever delays the
        // end of the process while `visit` exists, so `visit` must exist until the reply is copied.
        const LibraryCallCounter visit;
        std::ignore =
            a_library->taskLibrary.SendTask(a_task, &reply); // reply stays empty after an exception
    } catch (const abi::__forced_unwind&) {
        if (a_library->taskLibrary.IsTaskRunning()) {
            ms_isAbandoned[a_device] = true;
        }
        throw;
    }
    // If the library took too long, another thread may have cancelled this thread and destroyed the
    // objects that are used next. In this case, end this thread.
    OsExitThreadIfCancelled();
    return reply;
}

void CDevDevice::EndThreadOrAbandonLibrary(COsThread* a_thread, int a_timeoutMs)
{
    a_thread->End(a_timeoutMs);
    const bool isRunning = a_thread->GetState() == OS_THREADSTATE_RUNNING;
    for (const EDBID_FIRMWARE part : s_devices) {
        if (isRunning && m_libraries[part].taskLibrary.IsTaskRunning()) {
            OS_LOG_SEVERE("the library of device %d hangs, and is left alone from now on...", part);
            ms_isAbandoned[part] = true;
        }
        if (ms_isAbandoned[part]) {
            m_events.SetDeviceConnected(part, false);
        }
    }
}

// Returns a reply with a_status, for a task that isn't sent to the library.
static std::string CreateStatusReply(const std::string& a_status)
{
    return "<task bytes='0' id='0' reply='0'><reportstatus><status>" + a_status +
           "</status></reportstatus></task>";
}

std::string CDevDevice::ScannerEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task)
{
    constexpr std::chrono::seconds timeout(30); // maximum wait for tasks of other threads
    const bool isOneLibrary = m_database.Config().Exists("inquiryflatbed");
    const EDBID_FIRMWARE part = isOneLibrary ? DB_ID_FIRMWARE_ENUM_ADF : a_device;
    const char* const beside = part == DB_ID_FIRMWARE_ENUM_FLATBED ? "FLATBED" : "";
    Library& library = m_libraries[part];
    if (!library.isLoaded) {
        return {};
    }
    if (ms_isAbandoned[part]) {
        return CreateStatusReply("disconnected");
    }
    a_task->SetId(++m_taskId);
    const char* const task = a_task->GetTaskBuffer();
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2DEV%s>%s</DRV2DEV%s>", beside, task, beside);
    std::string reply;
    {
        const OsTimedGuard guard(library.lock, timeout);
        if (!guard.IsHeld()) {
            OS_LOG_ERROR("the library of device %d is still at work...", part);
            reply = CreateStatusReply("busy");
        } else if (ms_isAbandoned[part]) { // the library was abandoned during the wait
            reply = CreateStatusReply("disconnected");
        } else if (library.taskLibrary.HasTaskFunction()) {
            reply = CallLibrary(part, &library, task);
        }
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DEV%s2DRV>%s</DEV%s2DRV>", beside, reply.c_str(), beside);
    return reply;
}

EDEVSTS CDevDevice::Dispatch(EDBID_FIRMWARE a_device, const std::string& a_reply,
                             bool a_isInterfaceOpenReply, DeviceLog* a_log)
{
    if (a_reply.empty()) {
        OS_LOG_ERROR("device %d doesn't answer...", a_device);
        DevUncertainResultDetector::RecordUncertainTaskResult();
        return DEV_STS_FAIL;
    }
    return CDispatch(m_database, a_device, a_isInterfaceOpenReply, a_log).Process(a_reply);
}

EDEVSTS CDevDevice::SendCommand(EDBID_FIRMWARE a_device, const char* a_command,
                                const ElementWriter& a_writeElements, DeviceLog* a_log)
{
    constexpr size_t size = 0x10000;
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDevDevice::%s(%d)", a_command, a_device);
    COsXmlTask task(nullptr, size);
    DevWriteTask(&task, a_command, a_writeElements);
    if (task.IsError(true)) {
        OS_LOG_ERROR("<%s> can't be written...", a_command);
        return DEV_STS_FAIL;
    }
    return Dispatch(a_device, ScannerEntry(a_device, &task),
                    std::string_view(a_command) == "interfaceopen", a_log);
}

CDevDevice::ElementWriter CDevDevice::CreateElementWriter(const char* a_element,
                                                          const std::string& a_value)
{
    return [=](COsXmlTask& a_task) { a_task.AddArgumentCheck(a_element, a_value.c_str()); };
}

EDEVSTS CDevDevice::BeginOperation(EDBID_FIRMWARE a_device, const Task& a_beginTask,
                                   const Task& a_undoTask)
{
    const DevUncertainResultDetector doubt;
    const EDEVSTS status = SendCommand(a_device, a_beginTask.command, a_beginTask.writeElements);
    if (status != DEV_STS_SUCCESS && doubt.HasOccurred()) {
        // The result is ignored, because the earlier error is returned.
        std::ignore = SendCommand(a_device, a_undoTask.command, a_undoTask.writeElements);
    }
    return status;
}

EDEVSTS CDevDevice::SendTaskWithContent(EDBID_FIRMWARE a_device, const std::string& a_contentXml)
{
    constexpr size_t envelope = 0x1000;
    COsXmlTask task(nullptr, a_contentXml.size() + envelope);
    task.StartTask(0, 0, nullptr);
    task.AddPassThrough(a_contentXml.c_str(), a_contentXml.size(), 0);
    task.FinalizeTask();
    return Dispatch(a_device, ScannerEntry(a_device, &task));
}

CDevDevice::ElementWriter CDevDevice::CreateXmlWriter(const char* a_xml)
{
    return [text = std::string(OsStrOrDefault(a_xml))](COsXmlTask& a_task) {
        a_task.AddPassThrough(text.c_str(), text.size(), 0);
    };
}

EDEVSTS CDevDevice::SendPassThroughCommand(EDBID_FIRMWARE a_device, const char* a_command,
                                           const ElementWriter& a_writeElements)
{
    return SendCommand(a_device, "passthroughtesselin", [&](COsXmlTask& a_task) {
        a_task.StartCommand(a_command, 2);
        a_writeElements(a_task);
        a_task.FinalizeCommand(a_command);
    });
}

// ---- Scanner lock

// Starts an operation in all devices whose libraries are loaded, the feeder first. If the flatbed
// fails, ends the operation in the feeder.
EDEVSTS CDevDevice::BeginOperationInAllDevices(const Task& a_beginTask, const Task& a_undoTask)
{
    const bool hasFeeder = IsLibraryLoaded(DB_ID_FIRMWARE_ENUM_ADF);
    EDEVSTS status = hasFeeder ? BeginOperation(DB_ID_FIRMWARE_ENUM_ADF, a_beginTask, a_undoTask)
                               : DEV_STS_SUCCESS;
    if (status == DEV_STS_SUCCESS && IsLibraryLoaded(DB_ID_FIRMWARE_ENUM_FLATBED)) {
        status = BeginOperation(DB_ID_FIRMWARE_ENUM_FLATBED, a_beginTask, a_undoTask);
        if (status != DEV_STS_SUCCESS && hasFeeder) {
            // The result is ignored, because the earlier error is returned.
            std::ignore =
                SendCommand(DB_ID_FIRMWARE_ENUM_ADF, a_undoTask.command, a_undoTask.writeElements);
        }
    }
    return status;
}

// Sends all devices a command that releases a lock, starting with the flatbed. Skips devices whose
// library isn't loaded. Returns false if a device may not have processed the command, because it
// was busy or memory was insufficient.
bool CDevDevice::SendReleaseCommandToAll(const char* a_command)
{
    const OsMemoryShortageDetector shortage;
    bool isTold = true;
    for (const EDBID_FIRMWARE part : {DB_ID_FIRMWARE_ENUM_FLATBED, DB_ID_FIRMWARE_ENUM_ADF}) {
        if (IsLibraryLoaded(part)) {
            // Ignore errors other than "busy". After such an error, the device is assumed to be
            // disconnected and to hold no lock.
            const EDEVSTS status =
                OsCatchExceptions([&] { return SendCommand(part, a_command); }, DEV_STS_FAIL);
            isTold = isTold && status != DEV_STS_BUSY;
        }
    }
    return isTold && !shortage.HasOccurred();
}

EDEVSTS CDevDevice::ResourceLock()
{
    OS_LOG_DEBUG("ResourceLock...allow=%d", m_isLockAllowed.load());
    if (!m_isLockAllowed) {
        return DEV_STS_SUCCESS;
    }
    const EDEVSTS status = BeginOperationInAllDevices({"resourcelock"}, {"resourceunlock"});
    m_lockCount += status == DEV_STS_SUCCESS ? 1 : 0;
    return status;
}

// Sends <resourceunlock> even if m_lockCount is 0, because a library may have locked the scanner
// itself when its session began.
void CDevDevice::ResourceUnlock()
{
    OS_LOG_DEBUG("ResourceUnlock...allow=%d", m_isLockAllowed.load());
    if (m_isLockAllowed) {
        const bool isDone = SendReleaseCommandToAll("resourceunlock");
        // If unlocking has failed, keep the count, so that ReleaseAllScannerLocks tries again.
        m_lockCount -= isDone && m_lockCount > 0 ? 1 : 0;
    }
}

void CDevDevice::ReleaseAllScannerLocks()
{
    for (int locks = m_lockCount; locks > 0; --locks) {
        ResourceUnlock();
    }
}

void CDevDevice::SetAllowResourceLock(bool a_isAllowed)
{
    OS_LOG_DEBUG(a_isAllowed ? "ResourceEnd (SetAllowResourceLock)..."
                             : "ResourceBegin (SetAllowResourceLock)...");
    m_isLockAllowed = a_isAllowed;
}

EDEVSTS CDevDevice::ResourceBegin(bool a_isKeptWhenDisconnected)
{
    OS_LOG_DEBUG("ResourceBegin...");
    if (m_scanLockState == DevStartedState::YES) {
        return DEV_STS_SUCCESS;
    }
    ResourceEnd();
    const auto addElements = [&](COsXmlTask& a_task) {
        if (a_isKeptWhenDisconnected) {
            a_task.AddArgument("disconnectwontunlock", "true");
        }
    };
    const DevUncertainResultDetector doubt;
    m_scanLockState = DevStartedState::UNSURE;
    const EDEVSTS status =
        BeginOperationInAllDevices({"resourcebegin", addElements}, {"resourceend"});
    m_scanLockState = DevCheckIfOperationStarted(status, doubt);
    return status;
}

void CDevDevice::ResourceEnd()
{
    OS_LOG_DEBUG("ResourceEnd...");
    if (m_scanLockState != DevStartedState::NO) {
        for (const EDBID_FIRMWARE part : s_devices) {
            if (!m_libraries[part].isScanAnnounced) {
                // Ends a scan that may still be open in the device after an earlier failure.
                std::ignore = ScanEnd(part);
            }
        }
        const DevUncertainResultDetector doubt;
        std::ignore = SendReleaseCommandToAll("resourceend");
        m_scanLockState = doubt.HasOccurred() ? DevStartedState::UNSURE : DevStartedState::NO;
    }
}
