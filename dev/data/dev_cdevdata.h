// CDevData: what is kept of each scanner beyond a session: its counts and the history of its scans.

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
    // the next one. True ends that front end's session. Some tasks work with the device of the
    // driver, if one is open.
    bool DataEntry(const char* a_task, const char** a_reply, CDev* a_driver = nullptr);

    // While a scanner is open, a file says so to programs that watch it from outside.
    void CreateOnlineFile(EDBID_FIRMWARE a_part, CDatabase& a_database);
    void DestroyOnlineFile(EDBID_FIRMWARE a_part);

    // What is remembered of a scanner, for those who ask when it isn't there: its description with
    // its meters. While it doesn't answer that stays as it is.
    void UpdateDeviceXml(EDBID_FIRMWARE a_part, CDatabase& a_database, CDev& a_device) const;
    // What there is to say of the scanner that the log names, and of its software.
    bool GetLog(EGLI_TYPE a_layout, DeviceLog* a_log, CDatabase& a_database, CDev& a_device) const;

    static std::string GetIsisName() { return DevIsisName(); }
    static std::string GetFileSetScanIni() { return DevIsisForeignLog(); }

    // At the end of each scan: its counts, and its record in the scanner's history.
    void KeepScan(EDBID_FIRMWARE a_part, CDatabase& a_database, const DevScanOutcome& a_scan) const;

private:
    // Each of what was opened last; the model may have had other scanners before.
    std::array<std::string, 3> m_serialNumbers; // by EDBID_FIRMWARE
    std::array<OsPtr<COsFile>, 3> m_online;     // by EDBID_FIRMWARE; each is open while it counts
    CDevDataXml m_tasks;
};
