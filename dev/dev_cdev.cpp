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

CDev::CDev(CDatabase* a_database, DevDriverCallbacks a_driver)
    : m_database(*a_database), m_driverCallbacks(std::move(a_driver)),
      m_messages(OS_NEED(DevMessages, m_driverCallbacks)),
      m_events(OS_NEED(
          CDevEvents, [this] { m_scan->WakeThread(); }, m_driverCallbacks.continueOnFlatbed)),
      m_device(OS_NEED(CDevDevice, m_database, *m_events)), m_mirel(OS_NEED(CDevMirel, m_database)),
      m_data(OS_NEED(CDevData)), m_scan(OS_NEED(CDevScan, GetSessionParts())),
      m_scannerSettings(OS_NEED(DevScannerSettings, GetSessionParts(), *m_scan)),
      m_calibration(OS_NEED(DevCalibration, GetSessionParts(), *m_scan)),
      m_diagnostics(OS_NEED(DevDiagnostics, GetSessionParts())),
      m_logPackage(OS_NEED(DevLogPackage, *this, GetSessionParts()))
{
}

DevSessionParts CDev::GetSessionParts()
{
    return {*this,     m_database, m_driverCallbacks, *m_messages,
            *m_events, *m_device,  *m_mirel,          *m_data};
}

// Closes the device libraries first. This ends their threads, which could otherwise call objects
// that are already destroyed.
CDev::~CDev()
{
    OsCatchExceptions([this] { m_scan->End(); }, 0);
    OsCatchExceptions([this] { InterfaceClose(); }, 0);
    // A thread that hangs in a library may still return, and the library may still call callbacks.
    // So the objects that the thread and the callbacks use are never destroyed.
    if (CDevDevice::HasAbandonedLibrary()) {
        m_events->Close();
        OsLeakOnPurpose(std::move(m_scan));
        OsLeakOnPurpose(std::move(m_device));
        OsLeakOnPurpose(std::move(m_events));
    }
}

const char* CDev::GetLexiconStatus(EDEVSTS a_status)
{
    for (const DevStatusKeyword& word : g_devStatusKeywords) {
        if (word.Matches(a_status)) {
            return word.word;
        }
    }
    return "fail";
}

// Stops the threads of calibrations, diagnostics and log packages, which may call a device library.
// Call this before the session ends and before the libraries are unloaded. The scan thread
// continues to run.
void CDev::StopThreads()
{
    m_calibration->Stop();
    m_diagnostics->Stop();
    m_logPackage->Stop();
}

EDEVSTS CDev::GetDeviceStatusCallback() { return m_scannerSettings->GetStatus(); }
void CDev::ReadSheetCounters() { m_scannerSettings->ReadSheetCounters(); }
