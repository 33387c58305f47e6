// CDriver: the driver behind DriverEntry, from its opening task to its last.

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

enum EDRVSCANTYPE : int {
    DRV_SCANTYPE_SCAN = 1,
    DRV_SCANTYPE_PREVIEW = 2,    // that the settings window asks for
    DRV_SCANTYPE_COLORLEARN = 3, // which colors count
};

class CDriver {
public:
    CDriver();
    ~CDriver() { Close(); }
    CDriver(const CDriver&) = delete;
    CDriver& operator=(const CDriver&) = delete;

    // Does a task, one after the other; only the driver's events can be asked for at any time. True
    // when it was the driver's last. The reply holds until the thread's next task. a_command is the
    // task's first.
    bool DriverEntry(const char* a_task, std::string_view a_command, const char** a_reply);
    CDev& GetDevice() { return m_device; }

    // ---- For commands and the settings window, which hold the task lock.
    OsRecursiveMutex& TaskLock() OS_LOCK_CHECK(lock_returned(m_taskLock)) { return m_taskLock; }
    void Close(); // the scanner, and all that still runs
    // The scanner for one command. Gives the answer to one that can't have it, and null to others.
    const char* TakeScanner(const DrvCommand& a_command, DrvScannerHold* a_hold);
    // The lock that <scanbegin> or <uibegin> has left: it goes with what this returns.
    DrvScannerHold AdoptLock() { return DrvScannerHold(m_isLockedByCaller ? nullptr : &m_device); }
    DeviceLog& GetDeviceLog() { return m_deviceLog; } // the last one that somebody looked at
    // <resourcelock> came: once it has the scanner, the caller locks by itself, up to the end of
    // the session. Gives the answer.
    const char* LockForCaller();
    void EndSession();

    // drv_cdriverscan.cpp. After a failure the reply says what it was.
    EOSSTS ScanBegin(EDRVSCANTYPE a_kind, bool a_isFlatbedRestart = false);
    EOSSTS ScanFromWindow(); // which the front end then fetches
    EDEVSTS GetOutput(DevOutput* a_output);
    bool IsAskingUser() { return m_gui.IsAsking(); }
    void ScanEnd();
    void FinishScan();     // also lets go of the scanner
    void LetGoOfScanner(); // but it stays the settings window's
    // The settings window has taken it, or gives it back. Gives what was before.
    bool SetWindowHasScanner(bool a_hasIt) { return std::exchange(m_windowHasScanner, a_hasIt); }
    void SetGotImage() { m_hasImage = true; } // from any thread: nobody misses one any more
    bool NeedRescanFromFlatbed();

    // drv_cdriverlearn.cpp: scans from which the scanner learns. The first is one of pages with
    // little color, and says how many it takes; the last error's text is for people. The other
    // stands between the begin and the end of learning.
    EDEVSTS AutoColorLearn();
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

    OsRecursiveMutex m_taskLock; // around every task but the query for events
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

    bool m_isOver OS_GUARDED_BY(m_taskLock) = false; // the last task was done
    bool m_isLockedByCaller = false;
    bool m_windowHasScanner = false;
    std::atomic<bool> m_hasImage = false; // this scan has brought one
    std::optional<EDEVSTS> m_untold;      // it waits until the user has read why
    int m_encryptedPages = 0;             // of this scan
    std::optional<DevOutput> m_kept;      // an image whose encrypted copy couldn't be written yet
};
