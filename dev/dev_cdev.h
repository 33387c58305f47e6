// CDev: the device session, through which the driver uses the scanner.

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
class DevScannerSettings;
class DevDiagnostics;
class DevLogPackage;
class DevMessages;
struct DeviceLog;
struct DevSessionParts;

// Callbacks with which the device session calls the driver. Each may be empty. They are never
// called on a library thread.
struct DevDriverCallbacks {
    // Continues a scan on the flatbed, after the scan has found the feeder empty.
    std::function<void()> continueOnFlatbed = {};
    // Called when devices have been connected or disconnected. a_list is an XML text that contains
    // a <pnpchange> element with these devices.
    std::function<void(const std::string& a_list)> notifyPnpChange = {};
    // Called for each image or message that the scan thread creates. If the callback returns true,
    // CDevScan::GetOutput doesn't return this image or message. For the parameters, see `status`,
    // `text` and `deviceReport` in DevScanRecord.
    std::function<bool(EDEVSTS a_status, const char* a_text, const char* a_deviceText)>
        processRecord = {};
    // Waits for a_milliseconds. If a command of the settings window calls this function, other
    // tasks can use the driver during the wait. Returns false if the command should end, because
    // the window's program has ended.
    std::function<bool(int a_milliseconds)> sleepAllowingTasks = {};
    // Shows a message to the user and returns immediately. a_text is null, except for messages
    // without a fixed text. a_value is 0, except for messages that show a time (see EDEVMSG).
    std::function<void(EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text, int a_value)>
        showMessage = {};
};

// The output of CDevScan::GetOutput: an image if GetOutput returns DEV_STS_SUCCESS, or the user's
// answer to a question of the scanner if it returns DEV_STS_USERINPUT.
struct DevScanOutput {
    std::string text; // the content of the image's <reportimage> element, or the user's answer
    // The numbering of images and sheets usually continues from one scan to the next
    // (DevImageNumbers).
    int imageCount = 0;      // number of the image
    int sheetCount = 0;      // number of its sheet
    int sheetImageCount = 0; // number of the image on its sheet
};

// The device session: opens the scanner's device libraries and imaging components, sends them
// tasks, and runs scans.
//
// Functions such as Scan() and Events() only return a part of the device session. The parts exist
// as long as the CDev object.
//
// Callers must hold the driver's task lock. Exceptions: the functions that only return a part, and
// the long calls GetLog, ClearLog, DownloadBegin, DownloadRun and DownloadEnd. The functions of the
// parts also require the task lock, unless the comment on their class says otherwise.
class CDev {
public:
    // a_driver may be omitted if no driver is open, for example to create log packages.
    explicit CDev(CDatabase* a_database, DevDriverCallbacks a_driver = {});
    // Ends a running scan and closes the device.
    ~CDev();
    CDev(const CDev&) = delete;
    CDev& operator=(const CDev&) = delete;

    // ---- Defined in dev_cdevopen.cpp

    // Starts loading the imaging component in the background. Optional: this saves time if the
    // caller has other work to do before it calls InterfaceOpen.
    void StartLoadingMirel();
    // Loads and opens the device libraries and imaging components, and creates the named event that
    // the front end waits for.
    EDEVSTS InterfaceOpen(EDEVDRIVER a_interface);
    void InterfaceClose();

    CDevScan& Scan() { return *m_scan; }
    CDevEvents& Events() { return *m_events; }
    DevMessages& Messages() { return *m_messages; }
    DevCalibration& Calibration() { return *m_calibration; }
    DevDiagnostics& Diagnostics() { return *m_diagnostics; }
    DevLogPackage& GetLogPackage() { return *m_logPackage; }
    CDevData* GetScannerDataStore() { return m_data.get(); }
    CDatabase& Database() { return m_database; }

    // Updates the database with the changes that device libraries have reported since the last
    // call, such as a lost connection. The driver calls this at the start of each task. It also
    // calls this when the front end fetches events, unless another task is being processed.
    void ApplyChangesFromDeviceLibraries();

    // Starts a session with the scanner. The session also starts if the feeder or the flatbed is
    // offline, but no scan is possible until DEV_EVENT_OPENCOMPLETE is queued.
    //
    // Returns DEV_STS_NOTCOMPLETE if the feeder is offline. If the feeder is online, an offline
    // flatbed isn't an error.
    EDEVSTS SessionBegin();
    // Ends the session and releases the scanner lock. The device libraries keep their own sessions
    // until the next call of SessionBegin or InterfaceClose.
    void SessionEnd();
    // Unlocks the scanner, then sends the command <sessionbounce> to the feeder. The effect of this
    // command depends on the model.
    void SessionBounce();

    // ---- Defined in dev_cdevresource.cpp

    // Locks the scanner. Call ResourceUnlock once for each successful call.
    EDEVSTS ResourceLock();
    // Undoes one call of ResourceLock. The scanner stays locked until all calls are undone.
    void ResourceUnlock();
    // Locks the scanner and the imaging components for a complete scan, until ResourceEnd is
    // called. If a_isKeptWhenDisconnected is true, the scanner stays locked when the connection is
    // lost.
    EDEVSTS ResourceBegin(bool a_isKeptWhenDisconnected);
    // Unlocks the scanner and the imaging components after a scan.
    void ResourceEnd();
    // Notifies the device libraries that the computer goes to sleep (false) or has woken up (true).
    void NotifyDeviceStatusDeviceOnline(bool a_isComputerAwake);

    // ---- Defined in dev_cdevsetup.cpp

    // Sends the settings to the scanner, which is required before each scan. If
    // a_sendsOnlyMachineSettings is true, sends only machine settings. If a_isFlatbed is true, sets
    // up the flatbed, regardless of the paper source in the settings.
    EDEVSTS SetAttributes(bool a_sendsOnlyMachineSettings, bool a_isFlatbed);

    // ---- Defined in dev_cdev.cpp

    // Reads the document and sheet counters from the scanner. CDevScan::End calls this.
    void ReadSheetCounters();

    // ---- Defined in dev_cdevservice.cpp: single tasks for device libraries and imaging
    // components. Input parameters named a_xml are XML elements that are sent unchanged.

    // Sends any task to the device library of a_device and returns the reply. The reply is empty if
    // the library isn't loaded or doesn't reply.
    std::string ScannerEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task);
    // Sends any task to the imaging component of a_device and returns the reply. The status of the
    // reply is "fail" if the component doesn't reply, and "success" if the device has no component.
    std::string MirEntry(EDBID_FIRMWARE a_device, COsXmlTask* a_task);
    // Sends a task with a_xml as its content to an imaging component, and returns the reply. The
    // setting DB_ID_FIRMWARE selects the device whose component gets the task.
    std::string PassThroughMirel(const char* a_xml);
    // Reads the setting a_id from the device into the database.
    EDEVSTS GetConfig(EDBID_FIRMWARE a_device, EDBID a_id);
    // Asks the device which ink cartridges are in place, and stores the reply in the setting
    // DB_ID_CARTRIDGEDETECTED.
    EDEVSTS GetCartridgeDetected();
    // Carries out the command <setupbegin>, after which the front end itself sends settings to the
    // devices. If the front end only sends machine settings, a_isForScan is false.
    EDEVSTS SetupBegin(bool a_isForScan);
    // Carries out the command <setupend>. a_isCancelled is true if the front end has cancelled the
    // setup.
    void SetupEnd(bool a_isCancelled);
    // Sends the front end's rules for sorting sheets to the scanner.
    EDEVSTS Sortappconfig(const char* a_xml);
    // Sends the scanner the front end's decision about a sheet that waits in the scanner.
    EDEVSTS Appinput(const char* a_xml);
    // Sets the names of the buttons on the scanner's operator panel.
    EDEVSTS SetOcpButtons(const char* a_xml);
    // Returns the number of the button that was pressed on the operator panel. Returns 0 if no
    // button was pressed, or if the scanner can't be queried.
    int GetOcpButton();
    // Returns the meters of consumables in a_xml, which stays empty if the scanner reports none.
    EDEVSTS GetConsumableMeters(std::string* a_xml);
    EDEVSTS SetConsumableMeter(const char* a_xml);
    EDEVSTS ResetConsumableMeter(const char* a_xml);
    // Reads the meter a_id from the device into the database.
    EDEVSTS GetMeter(EDBID_FIRMWARE a_device, EDBID a_id);
    EDEVSTS SetMeter(EDBID_FIRMWARE a_device, EDBID a_id);
    EDEVSTS ClearMeters();
    // Sets whether the driver's copy of the scanner's meters is out of date and must be read again.
    // Returns the previous value.
    bool SetUpdateMeters(bool a_isUpdateNeeded);
    // Prepares the scanner for new firmware, which consists of a_size bytes of a_file, starting at
    // a_offset. Then call DownloadRun and DownloadEnd.
    EDEVSTS DownloadBegin(const char* a_file, unsigned a_size, unsigned a_offset);
    // Loads the firmware that was passed to DownloadBegin into the scanner.
    EDEVSTS DownloadRun();
    // Ends the download of firmware. Call this after each successful DownloadBegin, even if
    // DownloadRun has failed.
    EDEVSTS DownloadEnd();

    // ---- Defined in dev_cdevlog.cpp

    // Gets the log that a_log->kind and a_log->part select. If a_isWrittenToFile is true, a log
    // that the driver generates is also written to a file.
    EDEVSTS GetLog(DeviceLog* a_log, bool a_isWrittenToFile);
    // Generates a log about the scanner and its software, even if the scanner is offline.
    // a_log->kind must be DB_ID_LOG_ENUM_ABOUT, _INFO, _EOL or _GENERAL_XML. If a_isWrittenToFile
    // is true, also writes the log to a file.
    EDEVSTS GetVersionInfo(DeviceLog* a_log, bool a_isWrittenToFile);
    // Clears the log with the keyword a_type, such as "activity". The debug logs of the driver, the
    // device library and the imaging component are cleared together.
    EDEVSTS ClearLog(const std::string& a_type);

    // ---- Defined in dev_cdevreset.cpp

    // Saves the scanner's logs in a file, then resets the scanner. If the scanner doesn't support a
    // reset, clears its log and meters instead. On failure, Messages().GetLastError() returns a
    // text for the user.
    EDEVSTS ResetScanner();

    // ---- Defined in dev_cdevecdo.cpp

    // Prepares the settings for a scan from which the scanner learns a custom color.
    void EcdoCustomBegin();
    // Applies the current profile again after a custom color was learned. Changes of settings that
    // weren't saved in this profile are lost.
    void EcdoCustomEnd();

    // ---- Defined in dev_cdev.cpp

    // Returns the keyword for a_status in replies to the front end.
    static const char* GetLexiconStatus(EDEVSTS a_status);
    // Returns the status of the last attempt to read a setting such as the serial number from the
    // device, or to send it to the device. See DevScannerSettings::GetStatus.
    EDEVSTS GetDeviceStatusCallback();

private:
    DevSessionParts GetSessionParts();
    bool SelectMainDeviceToOpen();
    EDEVSTS OpenDevice(EDBID_FIRMWARE a_device);
    void CloseDevice(EDBID_FIRMWARE a_device);
    void CloseAndDisableFlatbed();
    void ReopenDisabledFlatbed();
    EDEVSTS OpenMirel(EDBID_FIRMWARE a_device);
    void OpenFlatbedMirel();
    EDEVSTS OpenMirels();
    EDEVSTS LockScannerForSession();
    EDEVSTS BeginDeviceSessions();
    EDEVSTS CompleteOpen();
    EDEVSTS RegisterDeviceCallbacks();
    void RelayMessagesToAndFromMirel(EDBID_FIRMWARE a_device, bool a_hasMirel);
    void SelectInitialProfile();
    void SendInitialSettings();
    EDEVSTS AddToListOfUsedScanners(); // dev_cdevregister.cpp

    void StopThreads();
    static void GetDriverLogPathAndSize(DeviceLog* a_log);
    EDEVSTS ClearDebugLogs(EDBID_FIRMWARE a_device);
    std::string GetScannerLogText(int a_logKind);
    EOSSTS SaveLogsBeforeReset();

    EDEVSTS SelectScanSource();
    EDBID_FIRMWARE GetDeviceForScanSetup();
    EDEVSTS SendScanSetup(bool a_sendsOnlyMachineSettings, bool a_isFlatbed);
    EOSSTS SendSetupToDevice();
    EOSSTS SendSetupToMirel();

    CDatabase& m_database;
    const DevDriverCallbacks m_driverCallbacks;
    const OsPtr<DevMessages> m_messages;
    OsPtr<CDevEvents> m_events;
    OsPtr<CDevDevice> m_device;
    const OsPtr<CDevMirel> m_mirel;
    const OsPtr<CDevData> m_data;
    OsPtr<CDevScan> m_scan;
    const OsPtr<DevScannerSettings> m_scannerSettings;
    const OsPtr<DevCalibration> m_calibration;
    const OsPtr<DevDiagnostics> m_diagnostics;
    const OsPtr<DevLogPackage> m_logPackage;

    EDEVDRIVER m_interface = DEV_DRIVER_CALLER;
    EDBID_FIRMWARE m_mainDevice = DB_ID_FIRMWARE_ENUM_ADF; // the device that every session needs
    // The model folder of a flatbed that was disabled after a failure. The next session tries to
    // open the flatbed again.
    std::string m_disabledFlatbedFolder;
    // True if the device is a flatbed that a driver of the operating system controls. SessionBegin
    // then doesn't open the device, but only adds it to the device list (m_deviceListEntry).
    bool m_isOnlyInDeviceList = false;
    // Keeps the device in the device list (pnp.list) until the pointer is reset.
    OsPtr<COsUsb> m_deviceListEntry;
    bool m_isSessionIncomplete = false; // the session has begun, but a device isn't online yet
};
