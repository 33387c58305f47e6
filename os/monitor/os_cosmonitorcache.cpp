#include "os/monitor/os_cosmonitorcache.h"

#include <algorithm>

#include "os/config/os_coscfg.h"
#include "os/device/os_monitorbuttonfile.h"

bool COsMonitorCache::CleanupButtonMonitoring(const OsUsbFind& a_device)
{
    const bool isMeant = OsIsSameDevice(m_device.record, a_device, OsSame::MODEL);
    if (isMeant) {
        m_thread.SetEvent(1);
    }
    return isMeant;
}

void COsMonitorCache::ReconnectionStart()
{
    const OsGuard guard(m_threadLock);
    if (m_isClosed || COsCfg::GetLong(OS_CFGTAG_FORCE_RECONENCTION_START, 0) == 0) {
        return;
    }
    if (m_thread.GetState() == OS_THREADSTATE_RUNNING) {
        m_thread.SetEvent(1);
    } else if (m_thread.Start("reconnectionthread",
                              OsThreadMethod<&COsMonitorCache::ReconnectionThread>,
                              this) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Start failed...");
    }
}

void COsMonitorCache::Close()
{
    constexpr int timeout = 70'000; // milliseconds
    {
        const OsGuard guard(m_threadLock);
        m_isClosed = true;
    }
    m_thread.End(timeout);
    m_buttons.CleanupButtonMonitoring();
}

void COsMonitorCache::ReconnectionThread()
{
    while (m_thread.GetCommand() == OS_THREADCMD_RUN) {
        if (m_isChosenForModel) {
            MonitorUntilReplaced();
            continue;
        }
        m_thread.Rest(-1);
        if (!m_isChosenForModel) {
            // The scanner was disconnected, or another button monitor was chosen for this model.
            m_buttons.CleanupButtonMonitoring();
        }
    }
}

bool COsMonitorCache::ShouldBeOpen() const
{
    return m_isChosenForModel && m_thread.GetCommand() == OS_THREADCMD_RUN;
}

// Waits until the thread is woken, but at most for a_milliseconds. Returns false if this scanner
// should no longer be open.
bool COsMonitorCache::WaitUntilWoken(int a_milliseconds)
{
    // Don't wait if the scanner should be closed: the thread may already have been woken for this,
    // and wouldn't be woken again.
    if (ShouldBeOpen()) {
        m_thread.Rest(a_milliseconds);
    }
    return ShouldBeOpen();
}

static int GetConfigInt(EOSCFGTAG a_tag) { return static_cast<int>(COsCfg::GetLong(a_tag, 0)); }

// Monitors the buttons until another scanner of this model is chosen, or the thread must end. Keeps
// the scanner open while the model has a .buttons file, which assigns programs to the buttons.
// Opens the scanner again after a lost connection.
void COsMonitorCache::MonitorUntilReplaced()
{
    constexpr int watch = 10'000; // milliseconds between two checks for the .buttons file
    const std::string file = OsButtonFilePath(m_device.folder);
    bool hasButtons = OsPathExists(file); // the result of the last check
    int failures = 0;
    if (!WaitUntilWoken(GetConfigInt(OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_CHANGING_WIRES))) {
        return;
    }
    for (;;) {
        const int pause = Open(&hasButtons, &failures);
        bool isWoken = false;
        do {
            isWoken = m_thread.WaitForEvent(pause + watch, OS_SOURCE, __LINE__) == OS_STS_SUCCESS;
        } while (!isWoken && ShouldBeOpen() && OsPathExists(file) == hasButtons);
        hasButtons = OsPathExists(file);
        OS_LOG_DEBUG("event>>> ReconnectionThread waking up...<%d>", hasButtons);
        m_buttons.CleanupButtonMonitoring();
        if (!WaitUntilWoken(GetConfigInt(OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_MONITORING_DELAY))) {
            return;
        }
    }
}

// Tries to open the scanner if the model has a .buttons file, or while a user sets up a scanner.
// Returns by how many milliseconds the next check for the .buttons file should be delayed.
int COsMonitorCache::Open(bool* a_hasButtonFile, int* a_failures)
{
    constexpr int noButtons = 10'000; // milliseconds to wait if there is no .buttons file
    constexpr int blocked = 1000;     // milliseconds to wait if another model is being set up
    if (!*a_hasButtonFile && !OsIsScannerSetupRunning()) {
        return noButtons;
    }
    const OsMonitorButtons::Result result = m_buttons.InitializeButtonMonitoring();
    if (result != OsMonitorButtons::Result::BUSY) {
        *a_failures = 0;
    }
    if (result == OsMonitorButtons::Result::DONE) {
        return 0;
    }
    *a_hasButtonFile = false; // makes MonitorUntilReplaced try again
    if (result == OsMonitorButtons::Result::SETUP_RUNNING) {
        return blocked;
    }
    const bool isLimit =
        ++*a_failures > GetConfigInt(OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_MONITORING_RETRIES);
    OS_LOG_ERROR(isLimit ? "event>>> COsMonitorCache::ReconnectionThread: failed on "
                           "InitializeButtonMonitoring, we hit our retry limit..."
                         : "event>>> COsMonitorCache::ReconnectionThread: failed on "
                           "InitializeButtonMonitoring, we'll try again soon...");
    return isLimit ? 0 : GetConfigInt(OS_CFGTAG_FORCE_NET_INITIALIZE_BUTTON_MONITORING_DELAY);
}

// ---- The manager

COsMonitorCacheMgr::~COsMonitorCacheMgr()
{
    for (const OsButtonMonitorPtr& cache : GetAll()) {
        cache->m_isChosenForModel = false; // so that Delete doesn't open another scanner instead
    }
    for (const OsButtonMonitorPtr& cache : GetAll()) {
        Delete(cache);
    }
}

OsButtonMonitorPtr COsMonitorCacheMgr::New(bool a_runsButtonPrograms, bool a_opensScannerNow,
                                           const std::string& a_deviceXml)
{
    OsGuard guard(m_lock);
    const OsButtonMonitorPtr cache =
        OS_NEW(COsMonitorCache, a_runsButtonPrograms, a_deviceXml, m_user);
    if (cache == nullptr) {
        return nullptr;
    }
    m_buttonMonitors.push_back(cache);
    const OsButtonMonitorPtr chosen = a_opensScannerNow ? ChooseScannerToOpen(cache) : nullptr;
    guard.Unlock();
    if (chosen != nullptr) {
        chosen->ReconnectionStart();
    }
    return cache;
}

// Only one scanner of each model is kept open: the one with the best connection. Chooses this
// scanner after a_newMonitor was added, and closes the others of the same model.
//
// Returns the chosen scanner, which the caller must open. Returns null if this scanner was already
// chosen before.
OsButtonMonitorPtr COsMonitorCacheMgr::ChooseScannerToOpen(const OsButtonMonitorPtr& a_newMonitor)
{
    OsButtonMonitorPtr best = a_newMonitor;
    const OsUsbFind& device = a_newMonitor->GetDevice().record;
    for (const OsButtonMonitorPtr& cache : m_buttonMonitors) {
        const OsUsbFind& other = cache->GetDevice().record;
        if (OsIsSameDevice(other, device, OsSame::MODEL) &&
            OsIsBetterConnection(other.eosusbwire, best->GetDevice().record.eosusbwire)) {
            best = cache;
        }
    }
    for (const OsButtonMonitorPtr& cache : m_buttonMonitors) {
        if (cache != best && OsIsSameDevice(cache->GetDevice().record, device, OsSame::MODEL) &&
            cache->m_isChosenForModel.exchange(false)) {
            cache->m_thread.SetEvent(1);
        }
    }
    return best->m_isChosenForModel.exchange(true) ? nullptr : best;
}

// Chooses the scanner to open after a_removedMonitor was removed: the same scanner on another
// connection, or any scanner of the same model on USB. Returns null if there is none.
OsButtonMonitorPtr
COsMonitorCacheMgr::ChooseNextScannerToOpen(const COsMonitorCache& a_removedMonitor)
{
    OsButtonMonitorPtr best;
    for (const OsButtonMonitorPtr& cache : m_buttonMonitors) {
        const OsUsbFind& device = cache->GetDevice().record;
        const OsSame how = device.eosusbwire == OS_USBWIRE_USB ? OsSame::MODEL : OsSame::SCANNER;
        if (OsIsSameDevice(device, a_removedMonitor.GetDevice().record, how) &&
            (best == nullptr ||
             OsIsBetterConnection(device.eosusbwire, best->GetDevice().record.eosusbwire))) {
            best = cache;
        }
    }
    if (best != nullptr) {
        best->m_isChosenForModel = true;
    }
    return best;
}

void COsMonitorCacheMgr::Delete(const OsButtonMonitorPtr& a_buttonMonitor)
{
    if (a_buttonMonitor == nullptr) {
        return;
    }
    OsGuard guard(m_lock);
    if (std::erase(m_buttonMonitors, a_buttonMonitor) == 0) {
        return; // already removed
    }
    const bool wasReconnecting = a_buttonMonitor->m_isChosenForModel.exchange(false);
    const OsButtonMonitorPtr next =
        wasReconnecting ? ChooseNextScannerToOpen(*a_buttonMonitor) : nullptr;
    guard.Unlock();

    a_buttonMonitor->Close();
    if (a_buttonMonitor->m_buttons.IsLibraryHanging()) {
        a_buttonMonitor->m_selfWhileHanging = a_buttonMonitor;
    }
    if (next != nullptr) {
        next->ReconnectionStart();
    }
}

std::vector<OsButtonMonitorPtr> COsMonitorCacheMgr::GetAll() const
{
    const OsGuard guard(m_lock);
    return m_buttonMonitors;
}

OsButtonMonitorPtr COsMonitorCacheMgr::Find(const std::string& a_deviceXml) const
{
    const OsUsbFind device = OsMonitorDevice(a_deviceXml).record;
    const std::vector<OsButtonMonitorPtr> caches = GetAll();
    const auto found =
        std::find_if(caches.begin(), caches.end(), [&](const OsButtonMonitorPtr& a_cache) {
            return OsIsSameDevice(a_cache->GetDevice().record, device, OsSame::CONNECTION);
        });
    return found == caches.end() ? nullptr : *found;
}

void COsMonitorCacheMgr::MonitorUserChanged(const OsMonitorUser& a_user)
{
    {
        const OsGuard guard(m_lock);
        m_user = a_user;
    }
    for (const OsButtonMonitorPtr& cache : GetAll()) {
        cache->m_buttons.MonitorUserChanged(a_user);
    }
}
