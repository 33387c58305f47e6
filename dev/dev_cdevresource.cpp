// Locks the scanner, and notifies its devices when the computer goes to sleep or wakes up.

#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevmirel.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"

static constexpr EDBID_FIRMWARE s_devices[] = {DB_ID_FIRMWARE_ENUM_FLATBED,
                                               DB_ID_FIRMWARE_ENUM_ADF};

EDEVSTS CDev::ResourceLock() { return m_device->ResourceLock(); }
void CDev::ResourceUnlock() { m_device->ResourceUnlock(); }

// Locks the scanner and the imaging components. If an imaging component fails, unlocks the scanner.
// Exception: if the scanner was already locked for a scan before this call, it stays locked,
// because this scan may be running.
EDEVSTS CDev::ResourceBegin(bool a_isKeptWhenDisconnected)
{
    const bool wasHeld = m_device->IsLockedForScan();
    const EDEVSTS status = m_device->ResourceBegin(a_isKeptWhenDisconnected);
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("ResourceBegin(devman) failed...%d", status);
        return status;
    }
    for (const EDBID_FIRMWARE part : s_devices) {
        const EDEVSTS mirel =
            m_device->IsLibraryLoaded(part) ? m_mirel->ResourceBegin(part) : DEV_STS_SUCCESS;
        if (mirel != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("ResourceBegin(mirel,%d) failed...%d", part, mirel);
            if (!wasHeld) {
                ResourceEnd();
            }
            return mirel;
        }
    }
    m_device->SetAllowResourceLock(false);
    return status;
}

void CDev::ResourceEnd()
{
    m_device->SetAllowResourceLock(true);
    m_device->ResourceEnd();
    for (const EDBID_FIRMWARE part : s_devices) {
        m_mirel->ScanEnd(part, false);
        m_mirel->ResourceEnd(part);
    }
}

void CDev::NotifyDeviceStatusDeviceOnline(bool a_isComputerAwake)
{
    for (const EDBID_FIRMWARE part : s_devices) {
        if (m_device->IsLibraryLoaded(part)) {
            m_device->NotifyDeviceOfComputerSleep(part, a_isComputerAwake);
        }
    }
}
