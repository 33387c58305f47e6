// CDriver: the driver behind DriverEntry. It exists from <interfaceopen> to <interfaceclose>.

#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_devicelog.h"
#include "drv/drv_cdriverfbafteradf.h"
#include "drv/drv_cdrvcommandfsm.h"
#include "drv/drv_cdrvdispatch.h"
#include "drv/drv_pnpfilter.h"
#include "drv/window/drv_cdrvassistant.h"
#include "drv/window/drv_cdrvgui.h"
#include "os/base/os_mutex.h"
#include "os/document/os_cosxmltask.h"

// The purpose of a scan.
enum EDRVSCANTYPE : int {
    DRV_SCANTYPE_SCAN = 1,
    DRV_SCANTYPE_PREVIEW = 2,    // requested in the settings window
    DRV_SCANTYPE_COLORLEARN = 3, // to learn which sheets count as color pages
};

class CDriver {
public:
    CDriver();
    ~CDriver() { Close(); }
    CDriver(const CDriver&) = delete;
    CDriver& operator=(const CDriver&) = delete;

    // Processes a task and sets *a_reply, which is valid until the thread's next task.
    // a_firstCommand is the name of the task's first command. Returns true if the driver must be
    // destroyed afterwards.
    //
    // Thread-safe. Tasks wait for each other, except for queries for events.
    bool DriverEntry(const char* a_task, std::string_view a_firstCommand, const char** a_reply);
    CDev& GetDevice() { return m_device; }

    // The following functions are for commands and for the settings window. Callers must hold the
    // task lock, except for functions that are marked as thread-safe.

    OsRecursiveMutex& TaskLock() OS_LOCK_CHECK(lock_returned(m_taskLock)) { return m_taskLock; }
    // Ends all operations, and closes the scanner and its device libraries.
    void Close();
    // Locks the scanner if a_command requires it. *a_lock then owns the lock. Returns null, or the
    // status for the reply if the command is refused, such as "busy".
    const char* LockScannerOrGetRefusal(const DrvCommand& a_command, DrvScannerLock* a_lock);
    // Returns an object that releases the scanner lock when it is destroyed, or null if the front
    // end has locked the scanner with <resourcelock>.
    //
    // Call this when a scan ends or the settings window is closed, because <scanbegin> and
    // <uibegin> leave the scanner locked.
    DrvScannerLock GetScannerLockToRelease()
    {
        return DrvScannerLock(m_isLockedByFrontEnd ? nullptr : &m_device);
    }
    // Returns the result of the front end's latest query for a log (<get>). This can be a log of
    // the scanner or of the driver.
    DeviceLog& GetDeviceLog() { return m_deviceLog; }
    // Locks the scanner for the front end (<resourcelock>), and returns the status for the reply.
    // After a success, the driver doesn't lock the scanner again for each command in this session.
    const char* LockScannerForFrontEnd();
    void EndSession();

    // Starts a scan. If that fails, the function writes the status into the reply.
    //
    // a_isFlatbedAfterFeeder is true if a scan on the flatbed continues a scan from the feeder. The
    // encrypted PDF files with the images from the feeder are then kept.
    EOSSTS ScanBegin(EDRVSCANTYPE a_scanType, bool a_isFlatbedAfterFeeder = false);
    // Starts a scan that the user has requested in the settings window. The front end fetches the
    // images of this scan.
    EOSSTS StartScanFromSettingsWindow();
    // Returns the next image of the scan in *a_output, or the reason why there is none. Returns
    // DEV_STS_NOIMAGEAVAILABLE instead of waiting for the scanner or the user.
    EDEVSTS GetOutput(DevScanOutput* a_output);
    bool IsAskingUser() { return m_gui.IsQuestionOpen(); }
    // Ends the scan, but keeps the scanner locked.
    void ScanEnd();
    // Ends the scan. Then releases the scanner lock, unless the settings window has locked the
    // scanner as well.
    void EndScanAndReleaseScanner();
    // Releases the scanner lock after a scan, unless the settings window has locked the scanner as
    // well.
    void ReleaseScannerAfterScan();
    // Sets whether the settings window has locked the scanner. Returns the previous value.
    bool ExchangeIsLockedByWindow(bool a_isLocked)
    {
        return std::exchange(m_isLockedBySettingsWindow, a_isLocked);
    }
    // Call this when the user cancels a scan, so that the end of a scan without images isn't
    // reported as missing paper. Thread-safe.
    void SetGotImage() { m_hasReturnedImage = true; }
    // Returns true if a scan that has found the feeder empty should continue on the flatbed.
    bool NeedRescanFromFlatbed();

    // Learns from scanned sheets how much color a color page contains, and stores the result in the
    // settings. After the scan, CDev::Messages().GetLastError() returns a text for the user: the
    // learned values, or the reason for a failure.
    EDEVSTS AutoColorLearn();
    // Scans sheets from which the scanner learns a custom color. Call CDev::EcdoCustomBegin before
    // and CDev::EcdoCustomEnd afterwards.
    EDEVSTS EcdoCustomLearn();

private:
    bool IsScannerOffline() const;
    void PnpChange(const std::string& a_deviceListXml);
    void ReplyWithEvents(const char* a_task, const char** a_reply);
    bool ExecuteTaskAndCheckIfClosing(const char* a_task, std::string_view a_firstCommand)
        OS_REQUIRES(m_taskLock);
    void WriteStatusReply(const char* a_status)
    {
        m_database.CreateTaskReportStatus(a_status, nullptr, true);
    }

    bool DeleteEncryptedImagesOfLastScan();
    EDEVSTS SendSettingsAndStartScan(bool a_isFlatbedAfterFeeder);
    bool AreUserMessagesEnabled();
    EDEVSTS ShowMessageToUser(EDEVSTS a_statusAfterMessage, EDEVMSG a_message,
                              const char* a_labelName = nullptr);
    EDEVSTS ShowMessageToUserOncePerScan(EDEVSTS a_statusAfterMessage, const char* a_errorText,
                                         const char* a_labelName);
    EDEVSTS ReturnImageToFrontEnd(DevScanOutput* a_output);
    EDEVSTS WriteEncryptedCopy(const DevScanOutput& a_image,
                               const std::string& a_encryptionProfile);
    EDEVSTS HandleEmptyFeeder(EDEVSTS a_feederStatus);
    EDEVSTS
    FetchAllImages(const std::function<void(const DevScanOutput& a_image)>& a_processImage = {});

    OsRecursiveMutex m_taskLock; // held while a task is processed, except for queries for events
    COsXmlTask m_eventReply{"ReportEventReply", 0x10000};

    CDatabase m_database;
    DrvPnpFilter m_pnpFilter;
    CDev m_device;
    CDrvGui m_gui;
    CDrvAssistant m_assistant;
    CDrvFbAfterAdf m_flatbedContinuation;
    CDrvCommandFsm m_fsm;
    CDrvDispatch m_dispatch;

    DeviceLog m_deviceLog;

    // True after the task that closes the driver. Later tasks are refused.
    bool m_hasProcessedLastTask OS_GUARDED_BY(m_taskLock) = false;
    bool m_isLockedByFrontEnd = false;
    bool m_isLockedBySettingsWindow = false;
    std::atomic<bool> m_hasReturnedImage = false; // the scan has returned an image
    // The status that GetOutput returns after the user has closed the open message.
    std::optional<EDEVSTS> m_statusAfterMessage;
    int m_encryptedCopyCount = 0; // number of encrypted files of this scan
    // An image whose encrypted copy couldn't be written yet. The next call of GetOutput tries
    // again.
    std::optional<DevScanOutput> m_pendingImage;
};
