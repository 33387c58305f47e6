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

    // Processes a task and sets *a_reply, which is valid until the thread's next task. a_command is
    // the name of the task's first command. Returns true if the driver must be destroyed
    // afterwards. Thread-safe: tasks wait for each other, except for queries for events (<get> with
    // "eventlist").
    bool DriverEntry(const char* a_task, std::string_view a_command, const char** a_reply);
    CDev& GetDevice() { return m_device; }

    // The following functions are for commands and for the settings window. Callers must hold the
    // task lock.

    OsRecursiveMutex& TaskLock() OS_LOCK_CHECK(lock_returned(m_taskLock)) { return m_taskLock; }
    // Ends all operations, and closes the scanner and its device libraries.
    void Close();
    // Locks the scanner for a_command if the command requires it. *a_hold then releases the lock
    // when it is destroyed. Returns null if the command may run, otherwise the status for the
    // reply, such as "busy".
    const char* TakeScanner(const DrvCommand& a_command, DrvScannerHold* a_hold);
    // Returns an object that releases the scanner lock when it is destroyed. Call this when a scan
    // ends or the settings window is closed, because <scanbegin> and <uibegin> leave the scanner
    // locked.
    DrvScannerHold AdoptLock() { return DrvScannerHold(m_isLockedByCaller ? nullptr : &m_device); }
    // Returns the log that the front end has queried last with <get>: a log of the scanner or of
    // the driver.
    DeviceLog& GetDeviceLog() { return m_deviceLog; }
    // Carries out <resourcelock>: locks the scanner for the front end and returns the status for
    // the reply. From then on until the end of the session, the driver no longer locks the scanner
    // for each command.
    const char* LockForCaller();
    void EndSession();

    // Starts a scan. If that fails, the function writes the status into the reply.
    // a_isFlatbedRestart is true if a scan that began in the feeder continues on the flatbed. The
    // counters of that scan are then kept.
    EOSSTS ScanBegin(EDRVSCANTYPE a_kind, bool a_isFlatbedRestart = false);
    // Starts a scan that the user has requested in the settings window. The front end fetches its
    // images.
    EOSSTS ScanFromWindow();
    // Returns the next image of the scan in *a_output, or the reason why there is none. Returns
    // DEV_STS_NOIMAGEAVAILABLE instead of waiting for the scanner or the user.
    EDEVSTS GetOutput(DevOutput* a_output);
    bool IsAskingUser() { return m_gui.IsAsking(); }
    // Ends the scan, but keeps the scanner locked.
    void ScanEnd();
    // Ends the scan. Then releases the scanner lock, unless the settings window has locked the
    // scanner as well.
    void FinishScan();
    // Releases the scanner lock after a scan, unless the settings window has locked the scanner as
    // well.
    void LetGoOfScanner();
    // Sets whether the settings window has locked the scanner. Returns the previous value.
    bool SetWindowHasScanner(bool a_hasIt) { return std::exchange(m_windowHasScanner, a_hasIt); }
    // Call this when the user cancels a scan, so that its end isn't reported as missing paper.
    // Thread-safe.
    void SetGotImage() { m_hasImage = true; }
    // Returns true if a scan that has found the feeder empty should continue on the flatbed.
    bool NeedRescanFromFlatbed();

    // Scans sheets, and learns from them how much color a sheet must contain to count as a color
    // page. Stores the result in the settings. After the scan, Messages().GetLastError() of the
    // device session returns a text for the user: the learned values, or the reason for a failure.
    EDEVSTS AutoColorLearn();
    // Scans sheets from which the scanner learns a dropout color. Call CDev::EcdoCustomBegin before
    // and CDev::EcdoCustomEnd afterwards.
    EDEVSTS EcdoCustomLearn();

private:
    bool IsScannerLost() const;
    void PnpChange(const std::string& a_list);
    void AnswerEvents(const char* a_task, const char** a_reply);
    bool Do(const char* a_task, std::string_view a_command) OS_REQUIRES(m_taskLock);
    void Answer(const char* a_status)
    {
        m_database.CreateTaskReportStatus(a_status, nullptr, true);
    }

    bool DeleteOldPages();
    EDEVSTS StartScan(bool a_isFlatbedRestart);
    bool IsTellingUser();
    EDEVSTS TellUser(EDEVSTS a_status, EDEVMSG a_message, const char* a_label = nullptr);
    EDEVSTS TellUserOnce(EDEVSTS a_status, const char* a_error, const char* a_label);
    EDEVSTS HandOut(DevOutput* a_output);
    EDEVSTS WriteEncrypted(const DevOutput& a_image, const std::string& a_profile);
    EDEVSTS EndOfPaper(EDEVSTS a_status);
    EDEVSTS TakeImages(const std::function<void(const DevOutput& a_image)>& a_look = {});

    OsRecursiveMutex m_taskLock; // held while a task is processed, except for queries for events
    COsXmlTask m_events{"ReportEventReply", 0x10000};

    CDatabase m_database;
    DrvPnpFilter m_pnpFilter;
    CDev m_device;
    CDrvGui m_gui;
    CDrvAssistant m_assistant;
    CDrvFbAfterAdf m_flatbed;
    CDrvCommandFsm m_fsm;
    CDrvDispatch m_dispatch;

    DeviceLog m_deviceLog;

    bool m_isOver OS_GUARDED_BY(m_taskLock) = false; // the last task has been processed
    bool m_isLockedByCaller = false;
    bool m_windowHasScanner = false;
    std::atomic<bool> m_hasImage = false; // the scan has returned an image
    std::optional<EDEVSTS> m_untold;      // to be returned after the user has closed the message
    int m_encryptedPages = 0;             // number of encrypted files of this scan
    std::optional<DevOutput> m_kept; // the next image, if its encrypted copy couldn't be written
};
