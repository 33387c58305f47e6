// CDrvGui: controls the settings window, a separate program that also shows messages and questions
// to the user. The program is started when it is first needed.

#pragma once

#include <memory>
#include <optional>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvGuiImpl;
struct DrvUiMessage;

// Controls the settings window, and shows messages to the user.
//
// Any thread may call TryShowUserMessage, and functions such as IsVisible, which only return a
// state. Callers of the other functions must hold the driver's task lock, unless their comments say
// otherwise.
class CDrvGui {
public:
    CDrvGui(CDatabase& a_database, CDev& a_device, CDriver& a_driver);
    ~CDrvGui();

    // Allows the other functions to start the settings window's program when they need it. Call
    // this when a session begins.
    void AllowProgramStart();
    // Starts the settings window's program if it hasn't been started yet. Does nothing if there is
    // no such program. TryShowUserMessage and ShowScanProgress start the program themselves if
    // necessary.
    void Start();
    // Ends the settings window's program. It isn't started again before the next call of
    // AllowProgramStart.
    void Stop() { EndProgram(false); }
    // Call this when the settings window has been closed. Ends the window's program if the
    // configuration value DB_CFGTAG_FORCE_GUI_BOUNCE is 1. The program is started again when it is
    // needed.
    void Bounce();

    // Starts the settings window's program if it isn't running, and waits up to 5 seconds until it
    // is ready. Returns true if the program is running, even if it isn't ready yet.
    //
    // Returns false if the program has exited, for example because it found no display. Returns an
    // empty value if it wasn't started, for example because it isn't installed.
    std::optional<bool> StartProgramAndWaitUntilReady();
    // Opens the settings window. a_windowMode is one of the values DEV_MSG_UI...
    void OpenSettingsWindow(EDEVMSG a_windowMode, bool a_isModal);
    void CloseSettingsWindow();
    // Sends changed settings to the settings window if it is visible.
    void SendChangedSettingsToWindow();
    bool IsVisible();
    // Returns true if the front end has opened the settings window, even if the window isn't
    // visible yet.
    bool IsSettingsWindowRequested();

    // Shows a message to the user and returns immediately. A message with buttons is a question:
    // use IsQuestionOpen to find out when the user has answered.
    //
    // Returns false if the settings window's program wasn't started, for example because it isn't
    // installed. Also returns false if the message is a question that can't be shown, for example
    // because another question is open.
    bool TryShowUserMessage(const DrvUiMessage& a_message);
    // Closes a dialog that TryShowUserMessage or ShowScanProgress has opened.
    void CloseDialog(EDEVDLG a_dialog);
    // Returns true while a question is waiting for the user's answer.
    bool IsQuestionOpen();
    // Waits until the user has answered the open question, if there is one.
    void WaitForUserAnswer();

    // Call this before a scan is started. Shows the progress of the scan, if the user wants to see
    // it.
    void ShowScanProgress();
    // Call this if the scan can't be started. Closes the message that ShowScanProgress has opened.
    void HideScanProgress();
    // Call this when a scan has ended. IsScanCanceled and MarkErrorShownAndGetPrevious then return
    // false again.
    void ResetCancelAndErrorFlags();
    // Returns true if the scan has been canceled.
    bool IsScanCanceled();
    // Returns false for the first call during a scan, then true. Use this to show only the first
    // error message of a scan. Always returns false before the settings window's program has been
    // started.
    bool MarkErrorShownAndGetPrevious();
    // Scans sheets from which the scanner learns a custom color. Returns false if the scanner
    // hasn't learned the color.
    bool ScanAndLearnCustomColor();
    // Returns true while the scanner learns a custom color that the user has requested in the
    // settings window.
    bool IsLearningCustomColor();

    // Cancels operations of the settings window, such as a preview or a question, and waits for
    // their end. Call this before a task of the front end that these operations would delay.
    // Callers must not hold the task lock.
    //
    // Also waits for operations that can't be canceled, such as a firmware download. Returns false
    // if an operation is still running after half an hour.
    bool CancelWindowOperationsAndWait();
    // Returns true if the settings window's program has been started. Otherwise,
    // CancelWindowOperationsAndWait isn't needed.
    bool HasStartedProgram();
    // Returns true while a command of the settings window is being executed. Such a command
    // releases the task lock while it waits, so the result can be true even if the caller holds the
    // lock.
    bool IsCommandFromWindowRunning();
    // Waits for a_durationMs milliseconds. If a command of the settings window calls this function,
    // the task lock is released in the meantime. The result is false if this command should end,
    // because the window's program has exited.
    bool SleepAllowingTasks(int a_durationMs);

private:
    std::shared_ptr<CDrvGuiImpl> Find();
    std::shared_ptr<CDrvGuiImpl> GetOrStartProgram();
    std::shared_ptr<CDrvGuiImpl> StartProgramIfAllowed(bool a_isForMessage);
    void EndProgram(bool a_isRestartAllowed);

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;

    OsMutex m_lock;
    // Null if the settings window's program hasn't been started. Other threads may still use the
    // object for a short time after this pointer has been reset.
    std::shared_ptr<CDrvGuiImpl> m_gui OS_GUARDED_BY(m_lock);
    // True if the settings window's program is started when it is needed.
    bool m_isProgramStartAllowed OS_GUARDED_BY(m_lock) = false;
    // True if the settings window's program was only started to show a message.
    bool m_wasStartedForMessage OS_GUARDED_BY(m_lock) = false;
};
