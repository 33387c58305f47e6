#include "os/file/os_cosfilemonitor.h"

#include <utility>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/file/os_cosfileimpl.h"

COsFileMonitor::Info COsFileMonitor::GetWatchInfo()
{
    const OsGuard guard(m_lock);
    return m_info;
}

std::shared_ptr<OsFileWatch> COsFileMonitor::GetWatch()
{
    const OsGuard guard(m_lock);
    return m_watch;
}

bool COsFileMonitor::IsCalledOnMonitorThread() const
{
    return m_thread.GetState() == OS_THREADSTATE_RUNNING &&
           m_thread.GetId() == COsThread::GetThreadId();
}

// Returns the status for Start if a watch is already running. Watching the same path again
// succeeds, because callers do this to ensure that the watch is running.
static EOSSTS CheckIsSameWatch(const std::string& a_newPath, const std::string& a_watchedPath)
{
    if (a_newPath == a_watchedPath) {
        OS_LOG_DEBUG("Object is already in use (but this is okay in this instance)...<%s>",
                     a_newPath.c_str());
        return OS_STS_SUCCESS;
    }
    OS_LOG_ERROR("Object is already in use...<%s> <%s>", a_newPath.c_str(), a_watchedPath.c_str());
    return OS_STS_FAILED;
}

EOSSTS COsFileMonitor::Start(const std::string& a_name, const char* a_patterns, const Info& a_info)
{
    const std::string& path = a_info.path;
    const bool isFolder = a_patterns != nullptr;
    if (GetWatch() != nullptr) {
        return CheckIsSameWatch(path, GetWatchInfo().path);
    }
    if (!OsPathExists(path)) {
        OS_LOG_ERROR("%s not found...<%s>", isFolder ? "Folder" : "File", path.c_str());
        return OS_STS_FILENOTFOUND;
    }
    Stop(); // the thread of an earlier watch may still be running the callback
    const auto watch =
        isFolder ? OsFileWatch::WatchFolder(path, a_patterns) : OsFileWatch::WatchFile(path);
    if (watch == nullptr || !SetWatchUnlessStopping(watch, a_info)) {
        return OS_STS_FAILED;
    }
    if (GetWatch() != watch) {
        return OS_STS_SUCCESS; // the callback has stopped the watch or deleted the COsFile
    }
    if (IsCalledOnMonitorThread()) {
        return OS_STS_SUCCESS; // called by the callback: its thread continues with the new watch
    }
    const std::string threadName =
        isFolder ? "monitorfolder-" + a_name : "monitorfile-" + path.substr(path.rfind('/') + 1);
    const EOSSTS status =
        m_thread.Start(threadName.c_str(), OsThreadMethod<&COsFileMonitor::Run>, this);
    if (status != OS_STS_SUCCESS) {
        Stop();
    }
    return status;
}

// Stores a_watch as the current watch, and calls the callback for the first time. If another thread
// is in Stop, does nothing and returns false.
bool COsFileMonitor::SetWatchUnlessStopping(const std::shared_ptr<OsFileWatch>& a_watch,
                                            const Info& a_info)
{
    {
        const OsGuard guard(m_lock);
        if (m_stoppingThreads > 0) {
            // Another thread has called Stop, and is waiting until the monitor's thread ends. A new
            // watch would keep the monitor's thread running.
            return false;
        }
        m_watch = a_watch;
        m_info = a_info;
        m_info.isInitial = true;
    }
    if (a_info.callback != nullptr) {
        std::ignore = a_info.callback(m_file); // the return value of callbacks isn't used
    }
    const OsGuard guard(m_lock);
    m_info.isInitial = false;
    return true;
}

void COsFileMonitor::Stop()
{
    const bool isOwnThread = IsCalledOnMonitorThread();
    std::shared_ptr<OsFileWatch> watch;
    {
        const OsGuard guard(m_lock);
        m_stoppingThreads += !isOwnThread;
        watch = std::exchange(m_watch, nullptr);
    }
    if (watch != nullptr) {
        OS_LOG_DEBUG("file>>> COsFileImpl::MonitorStop: <%s>", GetWatchInfo().path.c_str());
        watch->Stop();
    }
    if (isOwnThread) {
        return; // the thread ends when the callback returns
    }
    constexpr int limit = 70'000; // milliseconds
    m_thread.End(limit);
    const OsGuard guard(m_lock);
    --m_stoppingThreads;
}

void COsFileMonitor::Run()
{
    // Keeps this object alive if the callback deletes the COsFile that owns it.
    const std::shared_ptr<COsFileMonitor> keep = shared_from_this();
    while (const std::shared_ptr<OsFileWatch> watch = GetWatch()) {
        const OsFileWatch::Event event = watch->WaitForChange();
        if (event != OsFileWatch::Event::STOPPED) {
            NotifyCallback(watch, event);
            watch->ForgetDeletedFiles();
        }
    }
}

void COsFileMonitor::NotifyCallback(const std::shared_ptr<OsFileWatch>& a_watch,
                                    OsFileWatch::Event a_event)
{
    EOSSTS (*callback)(void*) = nullptr;
    {
        const OsGuard guard(m_lock);
        if (m_watch != a_watch) {
            return; // the watch was stopped or replaced
        }
        if (a_event == OsFileWatch::Event::FAILED) {
            m_info.status = OS_STS_FILENOTFOUND;
            m_watch = nullptr; // so that the callback can start a new watch
        }
        callback = m_info.callback;
    }
    if (callback != nullptr) {
        std::ignore = callback(m_file);
    }
}

EOSSTS COsFileImpl::MonitorStart(COsFile* a_file, const char* a_name, const char* a_path,
                                 const char* a_patterns, EOSSTS (*a_callback)(void*),
                                 void* a_argument)
{
    if (a_path == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    if (m_monitor == nullptr) {
        m_monitor = std::make_shared<COsFileMonitor>(a_file);
    }
    const auto keep = m_monitor; // the callback may delete this object
    return keep->Start(OsStrOrDefault(a_name), a_patterns, {a_path, a_callback, a_argument});
}

void COsFileImpl::MonitorStop()
{
    if (m_monitor != nullptr) {
        m_monitor->Stop();
    }
}

EOSSTS COsFileImpl::MonitorGetInfo(bool* a_isInitial, char* a_path, unsigned a_size,
                                   EOSSTS* a_status, EOSSTS (**a_callback)(void*),
                                   void** a_argument)
{
    const auto info = m_monitor == nullptr ? COsFileMonitor::Info() : m_monitor->GetWatchInfo();
    if (a_isInitial != nullptr) {
        *a_isInitial = info.isInitial;
    }
    EOSSTS status = OS_STS_SUCCESS;
    if (a_path != nullptr && a_size > 0) {
        status = OsStrCopyToBuffer(a_path, a_size, info.path);
    }
    if (a_status != nullptr) {
        *a_status = info.status;
    }
    if (a_callback != nullptr) {
        *a_callback = info.callback;
    }
    if (a_argument != nullptr) {
        *a_argument = info.argument;
    }
    return status;
}

bool COsFileImpl::SnapshotCompare(OsFileSnapshot** a_list)
{
    const auto watch = m_monitor == nullptr ? nullptr : m_monitor->GetWatch();
    return watch != nullptr && (!watch->IsWatchingFolder() || watch->Compare(a_list));
}

void COsFileImpl::SnapshotClean(OsFileSnapshot** a_list)
{
    if (a_list != nullptr) {
        OsFileWatch::Free(a_list);
    }
    if (const auto watch = m_monitor == nullptr ? nullptr : m_monitor->GetWatch()) {
        watch->ForgetDeletedFiles();
    }
}

EOSSTS COsFile::MonitorStart(const char* a_name, const char* a_folder, const char* a_patterns,
                             EOSSTS (*a_callback)(void*), void* a_argument)
{
    return OsCallImpl(m_impl, &COsFileImpl::MonitorStart, this, a_name, a_folder,
                      OsStrOrDefault(a_patterns), a_callback, a_argument);
}

EOSSTS COsFile::MonitorStart(const char* a_name, const char* a_file, EOSSTS (*a_callback)(void*),
                             void* a_argument)
{
    return OsCallImpl(m_impl, &COsFileImpl::MonitorStart, this, a_name, a_file, nullptr, a_callback,
                      a_argument);
}

void COsFile::MonitorStop() { OsCallImpl(m_impl, &COsFileImpl::MonitorStop); }

EOSSTS COsFile::MonitorGetInfo(bool* a_isInitial, char* a_path, unsigned a_size, EOSSTS* a_status,
                               EOSSTS (**a_callback)(void*), void** a_argument)
{
    return OsCallImpl(m_impl, &COsFileImpl::MonitorGetInfo, a_isInitial, a_path, a_size, a_status,
                      a_callback, a_argument);
}

void* OsGetMonitorCallbackArgument(void* a_file)
{
    bool isInitial = false;
    void* owner = nullptr;
    std::ignore = static_cast<COsFile*>(a_file)->MonitorGetInfo(&isInitial, nullptr, 0, nullptr,
                                                                nullptr, &owner);
    return isInitial ? nullptr : owner;
}

bool COsFile::SnapshotCompare(OsFileSnapshot** a_list)
{
    return OsCallImpl(m_impl, &COsFileImpl::SnapshotCompare, a_list);
}

void COsFile::SnapshotClean(OsFileSnapshot** a_list)
{
    OsCallImpl(m_impl, &COsFileImpl::SnapshotClean, a_list);
}
