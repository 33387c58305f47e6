// CDevData: data about scanners that is kept between sessions, such as the history of their scans.

#pragma once

#include <array>
#include <string>

#include "db/model/db_types.h"
#include "dev/data/dev_cdevdataisis.h"
#include "dev/data/dev_cdevdatalog.h"
#include "dev/data/dev_cdevdataxml.h"
#include "dev/dev_types.h"
#include "os/base/os_costime.h"
#include "os/base/os_object.h"
#include "os/file/os_cosfile.h"

class CDatabase;
class CDev;
struct DeviceLog;

// The result of a scan.
struct DevScanResult {
    EDEVSTS status = DEV_STS_SUCCESS;
    OsTimeRecord start = {}; // UTC
    unsigned images = 0;
    unsigned sheets = 0;
    unsigned multifeeds = 0;
    bool isPaperJam = false;
    bool isOtherError = false;
};

// Stores and reports data about scanners. Threads and processes that access the data of the same
// model wait for each other (DevDataFolderLock).
//
// Only one thread at a time may call DataEntry. During CreateOnlineFile, other threads must not
// call any function of this class except DataEntry.
class CDevData {
public:
    // Processes a task of the exported function DataEntry. a_reply receives the reply, which is
    // valid until the next call. a_driverSession is the device session of the open driver, or null
    // if no driver is open.
    //
    // Returns true if the next task must be <interfaceopen>, for example after <interfaceclose>.
    bool DataEntry(const char* a_task, const char** a_reply, CDev* a_driverSession = nullptr);

    // Call this when a device has been opened. Stores the device's serial number, which the
    // functions below need. For some front ends, also creates the file `online`, which shows other
    // programs that the scanner is open.
    void CreateOnlineFile(EDBID_FIRMWARE a_device, CDatabase& a_database);
    // Deletes the file `online` if there is one. Call this when the device is closed.
    void DestroyOnlineFile(EDBID_FIRMWARE a_device);

    // Updates the stored description of the scanner, which includes its meters. Programs can read
    // this description while the scanner is disconnected. If the scanner doesn't reply, the stored
    // description isn't changed.
    void UpdateDeviceXml(EDBID_FIRMWARE a_device, CDatabase& a_database, CDev& a_session) const;
    // Writes a log about the device a_log->part and its software to a_log->text. Returns false if
    // the scanner's data folder can't be locked.
    bool GetLog(EGLI_TYPE a_layout, DeviceLog* a_log, CDatabase& a_database, CDev& a_session) const;

    static std::string GetIsisName() { return DevGetIsisDriverName(); }
    static std::string GetFileSetScanIni() { return DevIsisLogPathOutsideModelFolder(); }

    // Adds a scan to the history of the scanner's scans, and the scan's failures to the scanner's
    // counts (DevFailureCounts). Call this at the end of each scan.
    void SaveScanResult(EDBID_FIRMWARE a_device, CDatabase& a_database,
                        const DevScanResult& a_result) const;

private:
    // The serial numbers of the devices that were opened last, indexed by EDBID_FIRMWARE.
    std::array<std::string, 3> m_serialNumbers;
    std::array<OsPtr<COsFile>, 3> m_onlineFiles; // the open `online` files, indexed in the same way
    CDevDataXml m_taskProcessor;
};
