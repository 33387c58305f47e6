// CDev: the scanner, as the driver sees it.

#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "db/model/db_types.h"
#include "dev/dev_types.h"
#include "os/base/os_object.h"

class CDatabase;
class CDevData;
class CDevDevice;
class CDevEvents;
class CDevMirel;
class CDevScan;
class COsXmlTask;
class DevCapabilities;
class DevMessages;
struct DevParts;

// What the session asks of the driver above it. Threads of ours call it, those of a device library
// never do. Each may be missing.
struct DevDriver {
    // A scan from feeder and flatbed found the feeder empty: it goes on on the flatbed.
    std::function<void()> scanFromFlatbed = {};
    // Devices came or went: a <pnpchange> list.
    std::function<void(const std::string& a_list)> pnpChange = {};
    // Each record that a scan brings, before the caller sees it. True takes it away.
    std::function<bool(EDEVSTS a_status, const char* a_text, const char* a_deviceText)>
        offerRecord = {};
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

    // dev_cdevopen.cpp: opening. The front end's event has its name once it has succeeded.
    EDEVSTS InterfaceOpen(EDEVDRIVER a_kind);
    void InterfaceClose();
    CDevData* GetDevData() { return m_data; }

    // Each task of the driver begins with this, and so does its event-list query while no other
    // task runs: what threads of a device library reported meanwhile reaches the database.
    void ApplyNews();

    // A session. DEV_STS_NOTCOMPLETE: the device comes online later; a DEV_EVENT_OPENCOMPLETE
    // tells.
    EDEVSTS SessionBegin(DevMessageProc a_messages);
    void SessionEnd(); // the device library keeps its own until the next one begins
    void SessionBounce();
    std::string GetReportInquiry(); // what the scanner can do

    // dev_cdevresource.cpp: the scanner's lock, for one command, or for all that a scan takes.
    EDEVSTS ResourceLock();
    void ResourceUnlock();
    EDEVSTS ResourceBegin(bool a_isKeptWhenDisconnected);
    void ResourceEnd();
    void NotifyDeviceStatusDeviceOnline(bool a_isOnline); // the computer sleeps or wakes
    bool IsOnline();

    // dev_cdevsetup.cpp: all settings for a scan, which each scan wants first, or only the
    // configuration.
    EDEVSTS SetAttributes(bool a_isConfigOnly, bool a_isFlatbed);

    // A scan. GetOutput never waits long: DEV_STS_NOIMAGEAVAILABLE means ask again.
    EDEVSTS ScanBegin();
    EDEVSTS GetOutput(DevOutput* a_output);
    EDEVSTS ImageEnd(std::string_view a_image); // a file's name, or a text with <imagefilename>
    EDEVSTS ScanRequestStop(EDEVSTOPACTION a_action);
    void ScanEnd();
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

    // What happens by itself. GetDriverEvent fills a whole reply.
    void SetDriverEvent(EDEVEVENT a_event, const char* a_text = nullptr);
    void GetDriverEvent(COsXmlTask* a_reply);
    std::string GetDriverEventName();
    void SkipSendingEvent(bool a_isSkipping); // all but buttons, offline and online
    void AllowNotifyImageAvailable(bool a_isAllowed);

    // dev_cdevservice.cpp: single tasks of the device library. What they call XML are elements of
    // the device's own, which go there as they are.
    std::string ScannerEntry(EDBID_FIRMWARE a_part, COsXmlTask* a_task); // any; gives the reply
    EDEVSTS GetConfig(EDBID_FIRMWARE a_part, EDBID a_id);                // into the database
    EDEVSTS GetCartridgeDetected();                                      // the same
    EDEVSTS SetupBegin(bool a_isForScan);
    void SetupEnd(bool a_isCancelled);
    EDEVSTS Sortappconfig(const char* a_xml);
    EDEVSTS Appinput(const char* a_xml);
    EDEVSTS SetSortingFeature(const char* a_xml);
    EDEVSTS SetOcpButtons(const char* a_xml);
    int GetOcpButton();                // the one that was pressed, or 0
    std::string GetConsumableMeters(); // XML; empty when there are none
    EDEVSTS SetConsumableMeter(const char* a_xml);
    EDEVSTS ResetConsumableMeter(const char* a_xml);
    EDEVSTS GetMeter(EDBID_FIRMWARE a_part, EDBID a_id); // into the database
    EDEVSTS SetMeter(EDBID_FIRMWARE a_part, EDBID a_id);
    void ClearMeters();
    bool SetUpdateMeters(bool a_isWanted); // they were changed; gives what it was
    EDEVSTS DownloadBegin(const char* a_file, unsigned a_size); // firmware
    EDEVSTS DownloadRun();
    EDEVSTS DownloadEnd();

    // Words and texts for people.
    static const char* GetLexiconStatus(EDEVSTS a_status);
    std::string GetLastErrorText();
    void SetLastErrorText(const char* a_text);
    EDEVSTS GetDeviceStatusCallback(); // of the last capability that the device was told
    void MessageProc(EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text = nullptr,
                     int a_value = 0, EDEVBUTTONS a_buttons = DEV_BUTTONS_NONE);

private:
    DevParts Parts() const;
    bool ChooseDevice();
    EDEVSTS OpenPart(EDBID_FIRMWARE a_part);
    void ClosePart(EDBID_FIRMWARE a_part);
    void DropFlatbed();
    EDEVSTS LockForSession();
    EDEVSTS BeginSessions();
    EDEVSTS CompleteOpen();
    EDEVSTS RegisterCallbacks();
    void SelectProfile();
    void UpdateScanner();

    EDEVSTS ChooseSource();
    EDEVSTS SendAttributes(bool a_isConfigOnly, bool a_isFlatbed);
    static EOSSTS SendToDevice(void* a_device);

    CDatabase& m_database;
    const DevDriver m_driver;
    const OsPtr<DevMessages> m_messages;
    const OsPtr<CDevEvents> m_events;
    const OsPtr<CDevDevice> m_device;
    const OsPtr<CDevMirel> m_mirel;
    const OsPtr<CDevData> m_ownData;
    CDevData* const m_data;
    const OsPtr<CDevScan> m_scan;
    const OsPtr<DevCapabilities> m_capabilities;

    EDEVDRIVER m_kind = DEV_DRIVER_CALLER;
    EDBID_FIRMWARE m_main = DB_ID_FIRMWARE_ENUM_ADF; // the device that a session needs
    bool m_isOnlyRegistered = false;                 // another driver of the system scans
    bool m_isIncomplete = false;                     // the session waits for its device
    bool m_isUpdatingMeters = false;                 // for whoever keeps them next
};
