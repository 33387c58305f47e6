#include "os/device/os_cosmonitoronline.h"

#include <unistd.h>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/device/os_deviceconfig.h"
#include "os/file/os_tidy.h"
#include "os/process/os_costhread.h"

static std::string GetLockFilePath() { return OsScannerServiceFilePath("lists", "online"); }

bool COsMonitorOnline::SetOnline()
{
    constexpr int timeout = 3000; // milliseconds
    const OsGuard guard(m_lock);
    if (m_lockFile != nullptr) {
        OS_LOG_ERROR("We're already online...");
        return true;
    }
    m_lockFile = OS_NEW(COsFile);
    if (m_lockFile == nullptr ||
        OsAcquireLockFile(*m_lockFile, GetLockFilePath(), timeout) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsMemNew failed...<%s>", GetLockFilePath().c_str());
        m_lockFile.reset();
        return false;
    }
    const std::string process = std::to_string(getpid());
    // Writing to the lock file notifies the clients that monitor it. A failure doesn't matter,
    // because the lock already shows that the service is running.
    std::ignore = m_lockFile->Write(process.data(), process.size(), nullptr);
    return true;
}

// Deletes the lock file before unlocking it. Otherwise a service that starts at this moment could
// lock the old file just before it is deleted.
void COsMonitorOnline::SetOffline()
{
    const OsGuard guard(m_lock);
    if (m_lockFile != nullptr) {
        OsDeleteFile(GetLockFilePath());
        m_lockFile.reset();
    }
}

bool COsMonitorOnline::IsOnline()
{
    const OsGuard guard(m_lock);
    return m_lockFile != nullptr;
}

// Returns true if the service's program is running, or if a test tool replaces the service.
static bool IsServiceProcessRunning()
{
    if (IsRavTstAsVuScannerService()) {
        return true;
    }
    const std::string names = std::string("vuscannerservice|") +
                              COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_SERVICE_NAME);
    const char* const user =
        (COsCfg::UseUsersFolder() & 1) != 0 ? COsCfg::GetText(OS_CFGTAG_USERNAME) : nullptr;
    return COsThread::FindProcessByName(names.c_str(), 0, nullptr, 0, user) == OS_STS_SUCCESS;
}

// Opens the lock file only for reading, so that TestLock acquires a shared lock. With exclusive
// locks, two clients that test the file at the same time could mistake each other for the service.
EOSSTS COsMonitorOnline::TestServiceLock()
{
    COsFile marker;
    const EOSSTS status = marker.Open(GetLockFilePath().c_str(), OS_FILEOPEN_EXISTING,
                                      OS_FILEACCESS_READ, OS_FILESHARE_READWRITE);
    return status == OS_STS_SUCCESS ? marker.TestLock(0, 1) : OS_STS_FILENOTFOUND;
}

template <class Condition>
static bool WaitUntil(const Condition& a_condition)
{
    constexpr int timeout = 5000; // milliseconds
    constexpr int pause = 100;    // milliseconds
    for (int waited = 0; !a_condition(); waited += pause) {
        if (waited >= timeout) {
            return false;
        }
        COsTime::Sleep(pause, OS_SOURCE, __LINE__);
    }
    return true;
}

bool COsMonitorOnline::IsServiceRunning()
{
    if (OsIsRunningInScannerService()) {
        return true; // this process is the service
    }
    const std::string path = GetLockFilePath();
    const auto isOffline = [&path](const char* a_why) {
        OS_LOG_ERROR("vuscannerservice is offline...(%s) <%s>", a_why, path.c_str());
        return false;
    };
    // Some computers hide the processes of other users. In that case only the lock shows that the
    // service is running.
    if (!IsServiceProcessRunning() && TestServiceLock() != OS_STS_BUSY) {
        return isOffline((COsCfg::UseUsersFolder() & 1) != 0 ? "no desktop" : "no service");
    }
    if (!WaitUntil([&path] { return OsPathExists(path); })) {
        return isOffline("file not found");
    }
    if (!WaitUntil([] { return TestServiceLock() == OS_STS_BUSY; })) {
        return isOffline(TestServiceLock() == OS_STS_SUCCESS ? "not locked, stale file"
                                                             : "unable to open");
    }
    return true;
}
