#include "os/device/os_cosmonitoronline.h"

#include <unistd.h>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/device/os_deviceconfig.h"
#include "os/file/os_tidy.h"
#include "os/process/os_costhread.h"

static std::string MarkerPath() { return OsServiceFile("lists", "online"); }

bool COsMonitorOnline::SetOnline()
{
    constexpr int patience = 3000; // milliseconds
    const OsGuard guard(m_lock);
    if (m_marker != nullptr) {
        OS_LOG_ERROR("We're already online...");
        return true;
    }
    m_marker = OS_NEW(COsFile);
    if (m_marker == nullptr || OsLockMark(*m_marker, MarkerPath(), patience) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("OsMemNew failed...<%s>", MarkerPath().c_str());
        m_marker.reset();
        return false;
    }
    const std::string process = std::to_string(getpid()); // for those who watch the file
    std::ignore = m_marker->Write(process.data(), process.size(), nullptr); // a full disk
    return true;
}

// Deleted while it is ours: a service that starts now makes its own.
void COsMonitorOnline::SetOffline()
{
    const OsGuard guard(m_lock);
    if (m_marker != nullptr) {
        OsDropFile(MarkerPath());
        m_marker.reset();
    }
}

bool COsMonitorOnline::IsOnline()
{
    const OsGuard guard(m_lock);
    return m_marker != nullptr;
}

// By the name of its program, or by that under which the system starts it.
static bool IsServiceAlive()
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

// Only reads: two clients that ask at once don't take each other for the service.
EOSSTS COsMonitorOnline::TestMarker()
{
    COsFile marker;
    const EOSSTS status = marker.Open(MarkerPath().c_str(), OS_FILEOPEN_EXISTING,
                                      OS_FILEACCESS_READ, OS_FILESHARE_READWRITE);
    return status == OS_STS_SUCCESS ? marker.TestLock(0, 1) : OS_STS_FILENOTFOUND;
}

template <class Condition>
static bool WaitUntil(const Condition& a_condition)
{
    constexpr int patience = 5000; // milliseconds, as the next
    constexpr int pause = 100;
    for (int waited = 0; !a_condition(); waited += pause) {
        if (waited >= patience) {
            return false;
        }
        COsTime::Sleep(pause, OS_SOURCE, __LINE__);
    }
    return true;
}

bool COsMonitorOnline::IsServiceOnline()
{
    if (OsIsScannerService()) {
        return true; // we are a part of it
    }
    const std::string path = MarkerPath();
    const auto isOffline = [&path](const char* a_why) {
        OS_LOG_ERROR("vuscannerservice is offline...(%s) <%s>", a_why, path.c_str());
        return false;
    };
    // On some computers nobody sees the processes of others, but their locks.
    if (!IsServiceAlive() && TestMarker() != OS_STS_BUSY) {
        return isOffline((COsCfg::UseUsersFolder() & 1) != 0 ? "no desktop" : "no service");
    }
    if (!WaitUntil([&path] { return OsIsThere(path); })) {
        return isOffline("file not found");
    }
    if (!WaitUntil([] { return TestMarker() == OS_STS_BUSY; })) {
        return isOffline(TestMarker() == OS_STS_SUCCESS ? "not locked, stale file"
                                                        : "unable to open");
    }
    return true;
}
