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
class COsUsb;
class COsXmlTask;
class DevCalibration;
class DevCapabilities;
class DevDiagnostics;
class DevLogPackage;
class DevMessages;
struct DeviceLog;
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
    // Between two looks at the scanner: others work with the driver meanwhile. False: whoever began
    // what waits has gone.
    std::function<bool(int a_milliseconds)> rest = {};
    // Tells people something; the text may be null. It returns at once.
    std::function<void(EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text, int a_value)>
        showMessage = {};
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
    // Without a driver, log packages still work.
    explicit CDev(CDatabase* a_database, DevDriver a_driver = {});
    ~CDev(); // ends what still runs
    CDev(const CDev&) = delete;
    CDev& operator=(const CDev&) = delete;

    // dev_cdevopen.cpp: opening. The front end's event has its name once it has succeeded. Who has
    // other things to do before lets begin what takes time.
    void BeginInterfaceOpen();
    EDEVSTS InterfaceOpen(EDEVDRIVER a_kind);
    void InterfaceClose();

    // Its parts, each with operations of its own.
    CDevScan& Scan() { return *m_scan; }
    CDevEvents& Events() { return *m_events; } // what happens by itself
    DevMessages& Messages() { return *m_messages; }
    DevCalibration& Calibration() { return *m_calibration; }
    DevDiagnostics& Diagnostics() { return *m_diagnostics; }
    DevLogPackage& LogPackage() { return *m_logPackage; }
    CDevData* GetDevData() { return m_data.get(); }
    CDatabase& Database() { return m_database; }

    // Each task of the driver begins with this, and so does its event-list query while no other
    // task runs: what threads of a device library reported meanwhile reaches the database.
    void ApplyNews();

    // A session. DEV_STS_NOTCOMPLETE: the device comes online later; a DEV_EVENT_OPENCOMPLETE
    // tells.
    EDEVSTS SessionBegin();
    void SessionEnd(); // the device library keeps its own until the next one begins
    void SessionBounce();

    // dev_cdevresource.cpp: the scanner's lock, for one command, or for all that a scan takes.
    EDEVSTS ResourceLock();
    void ResourceUnlock();
    EDEVSTS ResourceBegin(bool a_isKeptWhenDisconnected);
    void ResourceEnd();
    void NotifyDeviceStatusDeviceOnline(bool a_isOnline); // the computer sleeps or wakes

    // dev_cdevsetup.cpp: all settings for a scan, which each scan wants first, or only the
    // configuration.
    EDEVSTS SetAttributes(bool a_isConfigOnly, bool a_isFlatbed);
    void ReadCounters(); // how far the scanner has counted, once it has scanned

    // dev_cdevservice.cpp: single tasks of the device library. What they call XML are elements of
    // the device's own, which go there as they are.
    std::string ScannerEntry(EDBID_FIRMWARE a_part, COsXmlTask* a_task); // any; gives the reply
    std::string MirEntry(EDBID_FIRMWARE a_part, COsXmlTask* a_task);     // to the imaging component
    std::string PassThroughMirel(const char* a_xml);      // the same, of the current device
    EDEVSTS GetConfig(EDBID_FIRMWARE a_part, EDBID a_id); // into the database
    EDEVSTS GetCartridgeDetected();                       // the same
    EDEVSTS SetupBegin(bool a_isForScan);
    void SetupEnd(bool a_isCancelled);
    EDEVSTS Sortappconfig(const char* a_xml);
    EDEVSTS Appinput(const char* a_xml);
    EDEVSTS SetOcpButtons(const char* a_xml);
    int GetOcpButton();                              // the one that was pressed, or 0
    EDEVSTS GetConsumableMeters(std::string* a_xml); // empty when there are none
    EDEVSTS SetConsumableMeter(const char* a_xml);
    EDEVSTS ResetConsumableMeter(const char* a_xml);
    EDEVSTS GetMeter(EDBID_FIRMWARE a_part, EDBID a_id); // into the database
    EDEVSTS SetMeter(EDBID_FIRMWARE a_part, EDBID a_id);
    EDEVSTS ClearMeters();
    bool SetUpdateMeters(bool a_isWanted); // to have them read again; gives what it was
    EDEVSTS DownloadBegin(const char* a_file, unsigned a_size, unsigned a_offset); // firmware
    EDEVSTS DownloadRun();
    EDEVSTS DownloadEnd();

    // dev_cdevlog.cpp: one of its logs, of the kind and the device that the record says. With
    // a_isFile those that the driver writes itself become files, too.
    EDEVSTS GetLog(DeviceLog* a_log, bool a_isFile);
    EDEVSTS GetVersionInfo(DeviceLog* a_log, bool a_isFile);
    EDEVSTS ClearLog(const std::string& a_type);
    EDEVSTS ResetScanner(); // dev_cdevreset.cpp: as it was delivered. After a failure there is text

    // dev_cdevecdo.cpp: around a scan from which a color is learned that can drop out.
    void EcdoCustomBegin();
    void EcdoCustomEnd();

    static const char* GetLexiconStatus(EDEVSTS a_status);
    EDEVSTS GetDeviceStatusCallback(); // of the last capability that the device was told

private:
    DevParts Parts();
    bool ChooseDevice();
    EDEVSTS OpenPart(EDBID_FIRMWARE a_part);
    void ClosePart(EDBID_FIRMWARE a_part);
    void DropFlatbed();
    void RetryFlatbed();
    EDEVSTS OpenMirel(EDBID_FIRMWARE a_part);
    void OpenFlatbedsMirel();
    EDEVSTS OpenMirels();
    EDEVSTS LockForSession();
    EDEVSTS BeginSessions();
    EDEVSTS CompleteOpen();
    EDEVSTS RegisterCallbacks();
    void RelayMessages(EDBID_FIRMWARE a_part, bool a_hasMirel);
    void SelectProfile();
    void UpdateScanner();
    EDEVSTS Register(); // dev_cdevregister.cpp

    void StopThreads();
    static void FindDriverLog(DeviceLog* a_log);
    EDEVSTS ClearDebugLogs(EDBID_FIRMWARE a_part);
    std::string TextOfLog(int a_kind);
    EOSSTS WriteRecord();

    EDEVSTS ChooseSource();
    EDBID_FIRMWARE SetupPart();
    EDEVSTS SendAttributes(bool a_isConfigOnly, bool a_isFlatbed);
    EOSSTS SendToDevice();
    EOSSTS SendToMirel();

    CDatabase& m_database;
    const DevDriver m_driver;
    const OsPtr<DevMessages> m_messages;
    OsPtr<CDevEvents> m_events;
    OsPtr<CDevDevice> m_device;
    const OsPtr<CDevMirel> m_mirel;
    const OsPtr<CDevData> m_data;
    OsPtr<CDevScan> m_scan;
    const OsPtr<DevCapabilities> m_capabilities;
    const OsPtr<DevCalibration> m_calibration;
    const OsPtr<DevDiagnostics> m_diagnostics;
    const OsPtr<DevLogPackage> m_logPackage;

    EDEVDRIVER m_kind = DEV_DRIVER_CALLER;
    EDBID_FIRMWARE m_main = DB_ID_FIRMWARE_ENUM_ADF; // the device that a session needs
    std::string m_droppedFlatbed;                    // its folder; the next session tries again
    bool m_isOnlyRegistered = false;                 // another driver of the system scans
    OsPtr<COsUsb> m_registration;                    // for that one
    bool m_isIncomplete = false;                     // the session waits for its device
};
