// CDev: the scanner, as the driver sees it.

#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "db/core/db_types.h"
#include "dev/dev_types.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

class CDatabase;
class CDevData;
class CDevImpl;
class COsXmlTask;

// What the session asks of the driver above it. Threads of ours call it, those of a device library
// never do. Each may be missing.
struct DevDriver {
    // A scan from feeder and flatbed found the feeder empty: it goes on on the flatbed.
    std::function<void()> scanFromFlatbed;
    // Devices came or went: a <pnpchange> list.
    std::function<void(const std::string& a_list)> pnpChange;
    // Each record that a scan brings, before the caller sees it. True takes it away.
    std::function<bool(EDEVSTS a_status, const char* a_text, const char* a_deviceText)> offerRecord;
};

// A record of a scan: an image (DEV_STS_SUCCESS), or what the user answered (DEV_STS_USERINPUT).
struct DevOutput {
    std::string text; // what stands in <reportimage>
    int imageCount = 0;
    int sheetCount = 0;
    int sheetImageCount = 0;
};

// The driver calls it from one thread at a time, holding the lock of its task. Only the driver's
// events may be set and asked for at any time.
class CDev {
public:
    // Without a driver, log packages and histories still work; a_data then stays the caller's.
    explicit CDev(CDatabase* a_database, DevDriver a_driver = {}, CDevData* a_data = nullptr);
    ~CDev(); // ends what still runs
    CDev(const CDev&) = delete;
    CDev& operator=(const CDev&) = delete;

    // Opening. A name for GetDriverEventName exists once it has succeeded.
    EDEVSTS InterfaceOpen(EDEVDRIVER a_kind);
    void InterfaceClose();
    CDevData* GetDevData(); // null until it is open

    // The driver's tasks begin with this: what a device library's threads reported meanwhile
    // (online or not, devices that came and went, an opening to be completed) reaches the database.
    void ApplyNews();

    // A session. DEV_STS_NOTCOMPLETE: the device comes online later; a DEV_EVENT_OPENCOMPLETE
    // tells.
    EDEVSTS SessionBegin(DevMessageProc a_messages);
    void SessionEnd();
    void SessionBounce();
    std::string GetReportInquiry(); // what the scanner can do
    EDBID_FIRMWARE GetParts();      // 1 the feeder, 2 the flatbed, 3 both, 0 none

    // The scanner's lock: for one command, or for all that a scan takes.
    EDEVSTS ResourceLock();
    void ResourceUnlock();
    EDEVSTS ResourceBegin(bool a_isKeptWhenDisconnected);
    void ResourceEnd();
    void NotifyDeviceStatusDeviceOnline(bool a_isOnline); // the computer sleeps or wakes
    bool IsOnline();

    // Settings: all for a scan, or only the configuration. Each scan wants them first.
    EDEVSTS SetAttributes(bool a_isConfigOnly, bool a_isFlatbed);

    // A scan. GetOutput never waits long: DEV_STS_NOIMAGEAVAILABLE means ask again.
    EDEVSTS ScanBegin();
    EDEVSTS GetOutput(DevOutput* a_output);
    EDEVSTS ImageEnd(std::string_view a_image); // a file's name, or a text with <imagefilename>
    EDEVSTS ScanRequestStop(EDEVSTOPACTION a_action);
    void ScanEnd();
    bool ScanIsScanning();
    bool IsDiscardBlankImage();    // it has thrown away a blank one
    int ScanImageCountRemaining(); // -1 when nobody knows
    int GetOutputImageCount();     // of the next scan; 0 without a limit, -1 when nobody knows
    void ScanStatisticsReset();
    std::string ScanStatisticsGetSheetCount(); // "Sheet 3 : Front"
    std::string ScanStatisticsGetPageCount();
    int ScanStatisticsGetImageCountFromZero();
    void RegisterFirstImageCallback(std::function<void()> a_callback); // for each image, in truth

    // Answers of the user and other records for the scan thread (false), or for the caller (true).
    EDEVSTS UserInput(const char* a_text);
    EDEVSTS ImageQueuePush(bool a_isForCaller, EDEVSTS a_status, const char* a_text);

    // What happens by itself. GetDriverEvent fills a whole reply and may be called at any time.
    void SetDriverEvent(EDEVEVENT a_event, const char* a_text = nullptr);
    void GetDriverEvent(COsXmlTask* a_reply);
    std::string GetDriverEventName();
    void SkipSendingEvent(bool a_isSkipping); // all but buttons, offline and online
    void AllowNotifyImageAvailable(bool a_isAllowed);

    // Single tasks of the device library.
    EDEVSTS GetConfig(EDBID_FIRMWARE a_part, EDBID a_id); // into the database
    EDEVSTS GetCartridgeDetected();

    // Words and texts for people.
    static const char* GetLexiconStatus(EDEVSTS a_status);
    std::string GetLastErrorText();
    void SetLastErrorText(const char* a_text);
    EDEVSTS GetDeviceStatusCallback(); // of the last capability that was sent to the device
    void MessageProc(EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text = nullptr,
                     int a_value = 0, EDEVBUTTONS a_buttons = DEV_BUTTONS_NONE);
    bool SetUpdateMeters(bool a_isWanted); // gives what it was

private:
    const OsPtr<CDevImpl> m_impl;
};
