// The scanner's lock, and its sleep.

#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmltask.h"

EDEVSTS CDev::ResourceLock() { return m_device->ResourceLock(); }
void CDev::ResourceUnlock() { m_device->ResourceUnlock(); }

// The scanner stays locked between the tasks of a scan.
EDEVSTS CDev::ResourceBegin(bool a_isKeptWhenDisconnected)
{
    const EDEVSTS status = m_device->ResourceBegin(a_isKeptWhenDisconnected);
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("ResourceBegin(devman) failed...%d", status);
        return status;
    }
    m_device->SetAllowResourceLock(false);
    return status;
}

void CDev::ResourceEnd()
{
    m_device->SetAllowResourceLock(true);
    m_device->ResourceEnd();
}

void CDev::NotifyDeviceStatusDeviceOnline(bool a_isOnline)
{
    for (const EDBID_FIRMWARE part : {DB_ID_FIRMWARE_ENUM_FLATBED, DB_ID_FIRMWARE_ENUM_ADF}) {
        if (m_device->IsLoaded(part)) {
            m_device->NotifyOnline(part, a_isOnline);
        }
    }
}
