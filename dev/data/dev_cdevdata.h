// CDevData: what is kept of each scanner beyond a session: its counts and the history of its scans.

#pragma once

#include <array>
#include <string>

#include "db/model/db_types.h"
#include "dev/data/dev_cdevdataxml.h"
#include "dev/dev_types.h"
#include "os/base/os_costime.h"
#include "os/base/os_object.h"
#include "os/file/os_cosfile.h"

class CDatabase;
class CDev;
struct DeviceLog;

// How a log tells of the scanner and its software.
enum EGLI_TYPE : int {
    GLI_TYPE_TEXT = 0, // also the log's package texts
    GLI_TYPE_COLUMNS = 1,
    GLI_TYPE_XML = 2,
};

// What has become of a scan.
struct DevScanOutcome {
    EDEVSTS status = DEV_STS_SUCCESS;
    OsTimeRecord start = {}; // UTC
    unsigned images = 0;
    unsigned sheets = 0;
    unsigned multifeeds = 0;
    bool isPaperJam = false;
    bool isOtherError = false;
};

// Any thread may call it. Threads and processes that work on one model's scanners wait for each
// other (DevDataFolder).
class CDevData {
public:
    // Does a task of the front end that keeps scanners' data, one at a time. The reply holds until
    // the next one. True ends that front end's session.
    bool DataEntry(const char* a_task, const char** a_reply);

    // While a scanner is open, a file says so to programs that watch it from outside.
    void CreateOnlineFile(EDBID_FIRMWARE a_part, CDatabase& a_database);
    void DestroyOnlineFile(EDBID_FIRMWARE a_part);
    void UpdateDeviceXml(EDBID_FIRMWARE, CDatabase*, CDev*) {} // nothing is described yet
    bool GetLog(EGLI_TYPE, DeviceLog*, EDBID_FIRMWARE, CDatabase*, CDev*) { return false; }

    // Of the system's older interface: its driver, and the file of its settings. Empty: none.
    std::string GetIsisName() { return {}; }
    std::string GetFileSetScanIni() { return {}; }

    // At the end of each scan: its counts, and its record in the scanner's history.
    void KeepScan(EDBID_FIRMWARE a_part, CDatabase& a_database, const DevScanOutcome& a_scan) const;

private:
    // Each of what was opened last; the model may have had other scanners before.
    std::array<std::string, 3> m_serialNumbers; // by EDBID_FIRMWARE
    std::array<OsPtr<COsFile>, 3> m_online;     // by EDBID_FIRMWARE; each is open while it counts
    CDevDataXml m_tasks;
};
