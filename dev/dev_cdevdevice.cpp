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

static constexpr EDBID_FIRMWARE s_parts[] = {DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED};

// ---- The end of the process

static std::atomic<bool> s_isShut = false;
static std::atomic<int> s_visitors = 0; // number of threads in a device library

namespace {

// While an object of this class exists, its thread is counted as being in a device library. After
// ShutDoors was called, the constructor blocks the thread forever.
class Visit {
public:
    Visit()
    {
        ++s_visitors;
        if (s_isShut) {
            --s_visitors;
            for (;;) {
                pause(); // until the process has ended
            }
        }
    }
    ~Visit() { --s_visitors; }
    Visit(const Visit&) = delete;
    Visit& operator=(const Visit&) = delete;
};

} // namespace

void CDevDevice::ShutDoors()
{
    constexpr int patience = 3000; // milliseconds
    s_isShut = true;
    for (int waited = 0; s_visitors > 0 && waited < patience; ++waited) {
        COsTime::Sleep(1, OS_SOURCE, __LINE__);
    }
}

CDevDevice::~CDevDevice()
{
    for (const EDBID_FIRMWARE part : s_parts) {
        Unload(part);
    }
}

bool CDevDevice::IsAnyLoaded() const
{
    return IsLoaded(DB_ID_FIRMWARE_ENUM_ADF) || IsLoaded(DB_ID_FIRMWARE_ENUM_FLATBED);
}

bool CDevDevice::HasFlatbed() const { return m_database.Config().Exists("modeldirectoryflatbed"); }

bool CDevDevice::IsAskedByType() const
{
    return m_database.Config().Exists("usedevicetypecommandset");
}

EDEVSTS CDevDevice::Load(EDBID_FIRMWARE a_part)
{
    const bool isFlatbed = a_part == DB_ID_FIRMWARE_ENUM_FLATBED;
    const std::string folder = isFlatbed
                                   ? OsStrOr(m_database.Config().GetString("modeldirectoryflatbed"))
                                   : COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    if (folder.empty()) {
        OS_LOG_DEBUG("No firmware flatbed to load");
        return DEV_STS_FAIL;
    }
    if (IsLoaded(a_part)) {
        OS_LOG_SEVERE("The library is already in use...");
        return DEV_STS_SUCCESS;
    }
    if (ms_isLost[a_part]) {
        OS_LOG_ERROR("the library hangs since an earlier scan...<%s>", folder.c_str());
        return DEV_STS_DISCONNECTED;
    }
    const EDEVSTS status = LoadFile(&m_libraries[a_part], folder, isFlatbed);
    m_events.SetLoaded(a_part, status == DEV_STS_SUCCESS);
    return status;
}

// Loads the library of a device. If a_isOursAlone is true, and another driver in this process
// already uses the library, returns DEV_STS_BUSY. The two drivers would otherwise share one
// instance of the library, which can only control one device.
//
// A library that is already loaded isn't necessarily in use, because many libraries are never
// unloaded. So each driver sets an environment variable while it uses a library.
EDEVSTS CDevDevice::LoadFile(Library* a_library, const std::string& a_folder, bool a_isOursAlone)
{
    const std::string path = std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                             a_folder + "/lib/" + DbAt(DB_ID_DEVICEDLL).Text();
    const OsGuard guard(a_library->lock);
    OsTaskLibrary& tasks = a_library->tasks;
    if (tasks.Load(path) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("LoadLibrary <%s>, could not find or load DLL file...", path.c_str());
        const std::string other = path + "wia";
        if (tasks.Load(other) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("WIA LoadLibrary <%s>, could not find or load DLL file...", other.c_str());
            OS_LOG_ERROR("the scanner's library can't be loaded...<%s.so>", path.c_str());
            return DEV_STS_FAIL;
        }
    }
    if (!tasks.Bind("ScannerEntry")) {
        OS_LOG_ERROR("Unabled to load the scannerentry for the <%s> library", path.c_str());
        return DEV_STS_FAIL;
    }
    const std::string mark = "TAV_INUSE_" + tasks.Place();
    // The value is the process id, because child processes inherit the variable.
    const std::string process = std::to_string(getpid());
    if (a_isOursAlone && OsStrOr(getenv(mark.c_str())) == process) {
        OS_LOG_ERROR("Flatbed library has already been loaded into this process...<%s>",
                     path.c_str());
        tasks.Unload();
        return DEV_STS_BUSY;
    }
    a_library->mark = mark;
    std::ignore = COsCfg::SetEnv(mark.c_str(), process.c_str()); // failures are logged
    a_library->isLoaded = true;
    return DEV_STS_SUCCESS;
}

void CDevDevice::Unload(EDBID_FIRMWARE a_part)
{
    Library& library = m_libraries[a_part];
    if (!library.isLoaded) {
        return;
    }
    if (ms_isLost[a_part]) { // a library can't be closed or unloaded while a thread hangs in it
        library.isLoaded = false;
        m_events.SetLoaded(a_part, false);
        return;
    }
    SessionEnd(a_part);
    if (library.isOpen.exchange(false)) {
        std::ignore = Do(a_part, "interfaceclose"); // the library is unloaded in any case
    }
    const OsGuard guard(library.lock);
    library.isLoaded = false;
    library.tasks.Unload();
    std::ignore = COsCfg::SetEnv(library.mark.c_str(), nullptr); // failures are logged
    m_events.SetLoaded(a_part, false);
}

std::string CDevDevice::Call(EDBID_FIRMWARE a_part, Library* a_library, const char* a_task)
{
    std::string reply;
    try {
        // `visit` must exist until the reply is copied. The library owns the reply, and frees it
        // when the process ends.
        const Visit visit;
        std::ignore = a_library->tasks.Ask(a_task, &reply); // reply stays empty after an exception
    } catch (const abi::__forced_unwind&) {
        if (a_library->tasks.IsInside()) {
            ms_isLost[a_part] = true;
        }
        throw;
    }
    // If the library was given up during this call, the thread ends here, because the objects that
    // it would use next may be destroyed.
    OsCancelPoint();
    return reply;
}

void CDevDevice::EndThread(COsThread* a_thread, int a_milliseconds)
{
    a_thread->End(a_milliseconds);
    const bool isRunning = a_thread->GetState() == OS_THREADSTATE_RUNNING;
    for (const EDBID_FIRMWARE part : s_parts) {
        if (isRunning && m_libraries[part].tasks.IsInside()) {
            OS_LOG_SEVERE("the library of device %d hangs, and is left alone from now on...", part);
            ms_isLost[part] = true;
        }
        if (ms_isLost[part]) {
            m_events.SetConnected(part, false);
        }
    }
}

// Returns a reply with a_status, for a task that isn't sent to the library.
static std::string ReplyOfNone(const std::string& a_status)
{
    return "<task bytes='0' id='0' reply='0'><reportstatus><status>" + a_status +
           "</status></reportstatus></task>";
}

std::string CDevDevice::ScannerEntry(EDBID_FIRMWARE a_part, COsXmlTask* a_task)
{
    constexpr std::chrono::seconds patience(30); // maximum wait for tasks of other threads
    const bool isOneLibrary = m_database.Config().Exists("inquiryflatbed");
    const EDBID_FIRMWARE part = isOneLibrary ? DB_ID_FIRMWARE_ENUM_ADF : a_part;
    const char* const beside = part == DB_ID_FIRMWARE_ENUM_FLATBED ? "FLATBED" : "";
    Library& library = m_libraries[part];
    if (!library.isLoaded) {
        return {};
    }
    if (ms_isLost[part]) {
        return ReplyOfNone("disconnected");
    }
    a_task->SetId(++m_taskId);
    const char* const task = a_task->GetTaskBuffer();
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2DEV%s>%s</DRV2DEV%s>", beside, task, beside);
    std::string reply;
    {
        const OsTimedGuard guard(library.lock, patience);
        if (!guard.IsHeld()) {
            OS_LOG_ERROR("the library of device %d is still at work...", part);
            reply = ReplyOfNone("busy");
        } else if (ms_isLost[part]) { // the library was given up during the wait
            reply = ReplyOfNone("disconnected");
        } else if (library.tasks.IsBound()) {
            reply = Call(part, &library, task);
        }
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DEV%s2DRV>%s</DEV%s2DRV>", beside, reply.c_str(), beside);
    return reply;
}

EDEVSTS CDevDevice::Dispatch(EDBID_FIRMWARE a_part, const std::string& a_reply, bool a_isOpening,
                             DeviceLog* a_log)
{
    if (a_reply.empty()) {
        OS_LOG_ERROR("device %d doesn't answer...", a_part);
        DevDoubt::Note();
        return DEV_STS_FAIL;
    }
    return CDispatch(m_database, a_part, a_isOpening, a_log).Process(a_reply);
}

EDEVSTS CDevDevice::Do(EDBID_FIRMWARE a_part, const char* a_command, const Elements& a_elements,
                       DeviceLog* a_log)
{
    constexpr size_t size = 0x10000;
    OS_LOG(OS_LOGFLAG_TRACE, ">>> CDevDevice::%s(%d)", a_command, a_part);
    COsXmlTask task(nullptr, size);
    DevWriteTask(&task, a_command, a_elements);
    if (task.IsError(true)) {
        OS_LOG_ERROR("<%s> can't be written...", a_command);
        return DEV_STS_FAIL;
    }
    return Dispatch(a_part, ScannerEntry(a_part, &task),
                    std::string_view(a_command) == "interfaceopen", a_log);
}

CDevDevice::Elements CDevDevice::With(const char* a_element, const std::string& a_value)
{
    return [=](COsXmlTask& a_task) { a_task.AddArgumentCheck(a_element, a_value.c_str()); };
}

EDEVSTS CDevDevice::Begin(EDBID_FIRMWARE a_part, const Task& a_begin, const Task& a_end)
{
    const DevDoubt doubt;
    const EDEVSTS status = Do(a_part, a_begin.command, a_begin.elements);
    if (status != DEV_STS_SUCCESS && doubt.HasBeen()) {
        // The result is ignored, because the earlier error is returned.
        std::ignore = Do(a_part, a_end.command, a_end.elements);
    }
    return status;
}

EDEVSTS CDevDevice::DoXml(EDBID_FIRMWARE a_part, const std::string& a_xml)
{
    constexpr size_t envelope = 0x1000;
    COsXmlTask task(nullptr, a_xml.size() + envelope);
    task.StartTask(0, 0, nullptr);
    task.AddPassThrough(a_xml.c_str(), a_xml.size(), 0);
    task.FinalizeTask();
    return Dispatch(a_part, ScannerEntry(a_part, &task));
}

CDevDevice::Elements CDevDevice::Xml(const char* a_xml)
{
    return [text = std::string(OsStrOr(a_xml))](COsXmlTask& a_task) {
        a_task.AddPassThrough(text.c_str(), text.size(), 0);
    };
}

EDEVSTS CDevDevice::PassThrough(EDBID_FIRMWARE a_part, const char* a_command,
                                const Elements& a_elements)
{
    return Do(a_part, "passthroughtesselin", [&](COsXmlTask& a_task) {
        a_task.StartCommand(a_command, 2);
        a_elements(a_task);
        a_task.FinalizeCommand(a_command);
    });
}

// ---- Scanner lock

// Starts an operation in all loaded devices, the feeder first. If the flatbed fails, ends the
// operation in the feeder.
EDEVSTS CDevDevice::BeginAll(const Task& a_begin, const Task& a_end)
{
    const bool hasFeeder = IsLoaded(DB_ID_FIRMWARE_ENUM_ADF);
    EDEVSTS status = hasFeeder ? Begin(DB_ID_FIRMWARE_ENUM_ADF, a_begin, a_end) : DEV_STS_SUCCESS;
    if (status == DEV_STS_SUCCESS && IsLoaded(DB_ID_FIRMWARE_ENUM_FLATBED)) {
        status = Begin(DB_ID_FIRMWARE_ENUM_FLATBED, a_begin, a_end);
        if (status != DEV_STS_SUCCESS && hasFeeder) {
            // The result is ignored, because the earlier error is returned.
            std::ignore = Do(DB_ID_FIRMWARE_ENUM_ADF, a_end.command, a_end.elements);
        }
    }
    return status;
}

// Sends a command to all loaded devices, the flatbed first. Returns false if a device may not have
// processed the command, because it was busy or memory was insufficient.
bool CDevDevice::ToAllBackwards(const char* a_command)
{
    const OsShortage shortage;
    bool isTold = true;
    for (const EDBID_FIRMWARE part : {DB_ID_FIRMWARE_ENUM_FLATBED, DB_ID_FIRMWARE_ENUM_ADF}) {
        if (IsLoaded(part)) {
            // Errors other than "busy" don't matter, because a disconnected device holds no locks.
            const EDEVSTS status = OsCatch([&] { return Do(part, a_command); }, DEV_STS_FAIL);
            isTold = isTold && status != DEV_STS_BUSY;
        }
    }
    return isTold && !shortage.HasBeen();
}

EDEVSTS CDevDevice::ResourceLock()
{
    OS_LOG_DEBUG("ResourceLock...allow=%d", m_isLockAllowed.load());
    if (!m_isLockAllowed) {
        return DEV_STS_SUCCESS;
    }
    const EDEVSTS status = BeginAll({"resourcelock"}, {"resourceunlock"});
    m_locks += status == DEV_STS_SUCCESS ? 1 : 0;
    return status;
}

// Sends <resourceunlock> even if m_locks is 0, because a library may have locked the scanner itself
// when its session began.
void CDevDevice::ResourceUnlock()
{
    OS_LOG_DEBUG("ResourceUnlock...allow=%d", m_isLockAllowed.load());
    if (m_isLockAllowed) {
        const bool isDone = ToAllBackwards("resourceunlock");
        // If the command has failed, ResourceUnlockAll tries again when the session ends.
        m_locks -= isDone && m_locks > 0 ? 1 : 0;
    }
}

void CDevDevice::ResourceUnlockAll()
{
    for (int locks = m_locks; locks > 0; --locks) {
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
    if (m_resource == DevHeld::YES) {
        return DEV_STS_SUCCESS;
    }
    ResourceEnd();
    const auto addElements = [&](COsXmlTask& a_task) {
        if (a_isKeptWhenDisconnected) {
            a_task.AddArgument("disconnectwontunlock", "true");
        }
    };
    const DevDoubt doubt;
    m_resource = DevHeld::UNSURE;
    const EDEVSTS status = BeginAll({"resourcebegin", addElements}, {"resourceend"});
    m_resource = DevIsHeld(status, doubt);
    return status;
}

void CDevDevice::ResourceEnd()
{
    OS_LOG_DEBUG("ResourceEnd...");
    if (m_resource != DevHeld::NO) {
        for (const EDBID_FIRMWARE part : s_parts) {
            if (!m_libraries[part].isWatching) {
                // Ends a scan that is still open in the device because an earlier <scanend> has
                // failed. Does nothing if there is no such scan.
                std::ignore = ScanEnd(part);
            }
        }
        const DevDoubt doubt;
        std::ignore = ToAllBackwards("resourceend");
        m_resource = doubt.HasBeen() ? DevHeld::UNSURE : DevHeld::NO;
    }
}
