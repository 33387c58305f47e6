// CDevData: what is kept of each scanner beyond a session: its record, its counts and the history
// of its scans. Nothing is kept yet; the store will stand here.

#pragma once

#include <string>

#include "db/model/db_types.h"
#include "dev/dev_types.h"
#include "os/base/os_costime.h"
#include "os/document/os_cosxmltask.h"

class CDatabase;
class CDev;
struct DeviceLog;

// How a log tells of the scanner and its software.
enum EGLI_TYPE : int {
    GLI_TYPE_TEXT = 0, // also the log's package texts
    GLI_TYPE_COLUMNS = 1,
    GLI_TYPE_XML = 2,
};

class CDevData {
public:
    CDevData(CDatabase*, CDev*) {}

    // True ends the session of the front end that keeps scanners' data.
    bool DataEntry(const char*, const char** a_reply)
    {
        *a_reply = COsXmlTask::ReportStatusFail();
        return true;
    }

    // While a scanner is open, a file says so to other programs.
    void CreateOnlineFile(EDBID_FIRMWARE, CDatabase*) {}
    void DestroyOnlineFile(EDBID_FIRMWARE) {}
    void UpdateDeviceXml(EDBID_FIRMWARE, CDatabase*, CDev*) {}

    bool GetLog(EGLI_TYPE, DeviceLog*, EDBID_FIRMWARE, CDatabase*, CDev*) { return false; }

    // Of the system's older interface: its driver, and the file of its settings. Empty: none.
    std::string GetIsisName() { return {}; }
    std::string GetFileSetScanIni() { return {}; }

    void IncrementAccumulators(EDBID_FIRMWARE, unsigned /*multifeeds*/, unsigned /*paperJams*/,
                               unsigned /*otherErrors*/, CDatabase*)
    {
    }
    void CreateScanHistory(EDBID_FIRMWARE, CDatabase*, EDEVSTS, const OsTimeRecord& /*start*/,
                           unsigned /*multifeeds*/, unsigned /*images*/, unsigned /*sheets*/)
    {
    }
};
