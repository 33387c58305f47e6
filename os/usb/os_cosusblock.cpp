// COsUsbImpl: locks the scanner, so that only one process at a time uses it. The processes of this
// computer use a lock file for this. Some scanners also have their own lock.

#include <algorithm>

#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/file/os_tidy.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/os_usbcable.h"

std::string COsUsbImpl::GetLockFilePath() const
{
    return COsCfg::GetText(OS_CFGTAG_DEVICE_DIRECTORY_LEGACY) + ("/" + m_lockFileName);
}

EOSSTS COsUsbImpl::Lock(int a_timeoutMs)
{
    EOSSTS status;
    {
        const OsGuard guard(m_lock);
        status = DeviceLock(a_timeoutMs);
    }
    if (status == OS_STS_DISCONNECTED && m_isConnectionLost) {
        OnConnectionLost(nullptr);
    }
    return status;
}

EOSSTS COsUsbImpl::Unlock()
{
    const OsGuard guard(m_lock);
    m_locksAfterReconnect = false;
    return DeviceUnlock(false);
}

int COsUsbImpl::IsLocked()
{
    const int count = m_lockCount;
    OS_LOG_DEBUG("ResourceUnlock: device lock test (ref=%d)...", count);
    return count;
}

// Locks the lock file. Waits up to a_timeoutMs with m_lock released, but only while the scanner
// is connected.
EOSSTS COsUsbImpl::AcquireLockFile(int a_timeoutMs)
{
    if (!m_lockFile.IsOpen()) {
        const std::string path = GetLockFilePath();
        OsCreateFolderIfMissing(COsCfg::GetText(OS_CFGTAG_DEVICE_DIRECTORY_LEGACY));
        const EOSSTS status = m_lockFile.Open(path.c_str(), OS_FILEOPEN_ALWAYS,
                                              OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR(
                "usb>>> COsUsbImpl::DeviceLock: device lock deviceLock failed to open Lock "
                "file...%s %d",
                path.c_str(), status);
            m_isLockDisabled = true;
            return OS_STS_FAILED;
        }
        m_lockFile.KeepFromForks();
    }
    const int interval =
        std::max(static_cast<int>(COsCfg::GetLong(OS_CFGTAG_FORCE_DEVICE_LOCK_INTERVAL, 250)), 10);
    // Don't wait for a scanner that is disconnected.
    const int timeout = m_isConnected ? a_timeoutMs : 0;
    EOSSTS status = m_lockFile.Lock(0, 1, 0, "devicelock.timed", true, false);
    for (int waited = 0; status == OS_STS_BUSY && (timeout < 0 || waited < timeout);
         waited += interval) {
        Sleep(interval);
        if (m_lockCount > 0) {
            return OS_STS_SUCCESS; // another thread of this process has the lock now
        }
        if (m_isClosing || m_isConnectionLost || !m_isConnected) {
            return OS_STS_FAILED;
        }
        status = m_lockFile.Lock(0, 1, 0, "devicelock.timed", true, false);
    }
    return status;
}

// If TAV_DEBUGUSB is 1, creates a file in the log folder. The file is deleted when the scanner is
// unlocked.
void COsUsbImpl::CreateDebugLockFile()
{
    if (COsCfg::GetEnvLong("TAV_DEBUGUSB", 0) != 1) {
        return;
    }
    std::string folder = COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY);
    if (folder.find("device") != std::string::npos) {
        folder += "/..";
    }
    std::ignore =
        m_debugLockFile.Open((folder + "/" + m_lockFileName).c_str(), OS_FILEOPEN_TEMPORARY,
                             OS_FILEACCESS_WRITE, OS_FILESHARE_NONE);
}

EOSSTS COsUsbImpl::DeviceLock(int a_timeoutMs)
{
    if (!m_hasScanner || m_isLockDisabled) {
        OS_LOG_DEBUG("usb>>> COsUsbImpl::DeviceLock: %s...",
                     m_hasScanner ? "device lock has been disabled"
                                  : "device lock called with no device (this is okay)");
        return OS_STS_SUCCESS;
    }
    EOSSTS status = m_lockCount > 0 ? OS_STS_SUCCESS : AcquireLockFile(a_timeoutMs);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("usb>>> COsUsbImpl::DeviceLock: device lock failed...%d", status);
        return status;
    }
    m_lockCount++;
    OS_LOG_DEBUG("usb>>> COsUsbImpl::DeviceLock: device locked (ref=%d)...%s", m_lockCount.load(),
                 m_lockFileName.c_str());
    if (m_lockCount == 1) {
        CreateDebugLockFile();
    }
    const std::shared_ptr<OsUsbPort> port = GetPort();
    if (port == nullptr) {
        return OS_STS_SUCCESS; // LockAndOpenPort claims the scanner after opening the port
    }
    status = ReserveScanner(*port);
    if (status != OS_STS_SUCCESS) {
        std::ignore = DeviceUnlock(m_lockCount == 1);
    }
    return status;
}

// Reserves the scanner for this process, and also requests the scanner's own lock. For a network
// scanner, OsUsbPort::Claim does both. For a USB scanner, this function requests the lock if the
// scanner has pipes for it.
EOSSTS COsUsbImpl::ReserveScanner(OsUsbPort& a_port)
{
    m_isClaiming = true;
    EOSSTS status = a_port.Claim();
    if (status == OS_STS_SUCCESS && !m_hasScannerLock && !IsNetworkScanner() &&
        a_port.HasPipe(OS_USBPIPE_LOCKIN)) {
        status = m_scannerLock.Acquire(a_port, m_scannerInfo.device);
        m_hasScannerLock = status == OS_STS_SUCCESS;
    }
    m_isClaiming = false;
    return status;
}

// Returns true for a USB scanner that this process hasn't locked. Waits while another thread claims
// the interface.
bool COsUsbImpl::IsUsbScannerNotLockedByUs()
{
    if (m_isNetworkScanner) {
        return false;
    }
    const OsGuard guard(m_lock);
    return m_lockCount == 0;
}

// Returns true if events of a USB scanner can be read now. If another process has locked the lock
// file, releases the interface, for which that process is waiting.
bool COsUsbImpl::CanReadEvents()
{
    const OsGuard guard(m_lock);
    const std::shared_ptr<OsUsbPort> port = GetPort();
    if (port == nullptr || m_lockCount > 0) {
        return true;
    }
    const bool asksOthers = !m_openRequest.nolock && !m_isLockDisabled;
    const bool isWanted = asksOthers && OsIsLockFileHeld(GetLockFilePath());
    if (!isWanted && static_cast<OsUsbCable&>(*port).TryClaim() == OPENUSB_SUCCESS) {
        return true;
    }
    if (isWanted) {
        std::ignore = port->Release(); // logs failures
    }
    Sleep(ms_lockCheckIntervalMs);
    return false;
}

// Locks a network scanner before a transfer, unless it is already locked or was opened without a
// lock. This is necessary because the pipes of a network scanner are only connected while it is
// locked.
EOSSTS COsUsbImpl::LockScannerForRequest()
{
    const OsGuard guard(m_lock);
    return m_lockCount > 0 || m_openRequest.nolock ? OS_STS_SUCCESS : DeviceLock(0);
}

EOSSTS COsUsbImpl::DeviceUnlock(bool a_isForced)
{
    OS_LOG_DEBUG("usb>>> COsUsbImpl::DeviceUnlock: device unlocked (ref=%d, force=%d)...",
                 m_lockCount.load(), a_isForced);
    if (!a_isForced && m_lockCount != 1) {
        m_lockCount -= m_lockCount > 1 ? 1 : 0;
        return OS_STS_SUCCESS;
    }
    m_lockCount = 0;
    EOSSTS status = OS_STS_SUCCESS;
    const std::shared_ptr<OsUsbPort> port = GetPort(); // null if the scanner is disconnected
    if (port != nullptr) {
        ForgetUnreadData();
        if (m_hasScannerLock) {
            status = m_scannerLock.Release(*port, m_scannerInfo.device.eosusbwire);
        }
        const EOSSTS released = port->Release();
        status = status == OS_STS_SUCCESS ? released : status;
    }
    m_hasScannerLock = false;
    if (m_lockFile.IsOpen()) {
        const EOSSTS unlocked = m_lockFile.Unlock(0, 1);
        status = status == OS_STS_SUCCESS ? unlocked : status;
        std::ignore = m_lockFile.Close(); // the next scanner may have another lock file
    }
    if (m_debugLockFile.IsOpen()) {
        std::ignore = m_debugLockFile.Close();
    }
    return status;
}
