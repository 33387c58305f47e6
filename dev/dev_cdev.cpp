// Creates and destroys the parts of a device session.

#include "dev/dev_cdev.h"

#include "db/core/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_calibration.h"
#include "dev/dev_capabilities.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_diagnostics.h"
#include "dev/dev_logpackage.h"
#include "dev/dev_messages.h"
#include "dev/dev_parts.h"
#include "dev/dev_statuswords.h"
#include "os/base/os_leavebehind.h"
#include "os/usb/os_cosusb.h"

CDev::CDev(CDatabase* a_database, DevDriver a_driver)
    : m_database(*a_database), m_driver(std::move(a_driver)),
      m_messages(OS_NEED(DevMessages, m_driver)),
      m_events(OS_NEED(
          CDevEvents, [this] { m_scan->Wake(); }, m_driver.scanFromFlatbed)),
      m_device(OS_NEED(CDevDevice, m_database, *m_events)), m_mirel(OS_NEED(CDevMirel, m_database)),
      m_data(OS_NEED(CDevData)), m_scan(OS_NEED(CDevScan, Parts())),
      m_capabilities(OS_NEED(DevCapabilities, Parts(), *m_scan)),
      m_calibration(OS_NEED(DevCalibration, Parts(), *m_scan)),
      m_diagnostics(OS_NEED(DevDiagnostics, Parts())),
      m_logPackage(OS_NEED(DevLogPackage, *this, Parts()))
{
}

DevParts CDev::Parts()
{
    return {*this, m_database, m_driver, *m_messages, *m_events, *m_device, *m_mirel, *m_data};
}

// Closes the device libraries first. This ends their threads, which could otherwise call objects
// that are already destroyed.
CDev::~CDev()
{
    OsCatch([this] { m_scan->End(); }, 0);
    OsCatch([this] { InterfaceClose(); }, 0);
    // A thread that hangs in a library may still return, and the library may still call callbacks.
    // So the objects that the thread and the callbacks use are never destroyed.
    if (CDevDevice::HasGivenUp()) {
        m_events->Close();
        OsLeaveBehind(std::move(m_scan));
        OsLeaveBehind(std::move(m_device));
        OsLeaveBehind(std::move(m_events));
    }
}

const char* CDev::GetLexiconStatus(EDEVSTS a_status)
{
    for (const DevStatusWord& word : g_devStatusWords) {
        if (word.IsOf(a_status)) {
            return word.word;
        }
    }
    return "fail";
}

// Stops the threads of calibrations, diagnostics and log packages, which may call a device library.
// Call this before the session ends and before the libraries are unloaded. Doesn't stop the scan
// thread: callers end the scan first.
void CDev::StopThreads()
{
    m_calibration->Stop();
    m_diagnostics->Stop();
    m_logPackage->Stop();
}

EDEVSTS CDev::GetDeviceStatusCallback() { return m_capabilities->GetStatus(); }
void CDev::ReadCounters() { m_capabilities->ReadCounters(); }
