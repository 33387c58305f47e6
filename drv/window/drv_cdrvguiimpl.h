// CDrvGuiImpl: the connection to the program of the settings window, from the start of the program
// to its end.

#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "drv/window/drv_cdrvlink.h"
#include "drv/window/drv_cstamp.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uimessages.h"
#include "drv/window/drv_uipreview.h"
#include "drv/window/drv_uireports.h"

class CDrvGuiImpl : private DrvLinkOwner {
public:
    CDrvGuiImpl(CDatabase& a_database, CDev& a_device, CDriver& a_driver);
    ~CDrvGuiImpl() override;

    // Starts the settings window's program in the background. a_program is its path. Returns false
    // if no thread can be created.
    bool Start(const std::string& a_program) { return m_link.Start({a_program, {}, {}}); }
    // Ends the settings window's program, and waits until the threads of this object have ended.
    void Stop();

    // Replies to the task a_taskId of the settings window's program. Returns immediately.
    // Thread-safe.
    void SendReplyToProgram(int64_t a_taskId, std::string a_messageXml)
    {
        m_link.QueueReply(a_taskId, std::move(a_messageXml));
    }
    // Sends XML elements to the settings window's program. Returns immediately. Thread-safe.
    void SendToProgram(std::string a_messageXml)
    {
        m_link.QueueMessageToProgram(std::move(a_messageXml));
    }
    bool IsProgramRunning() const { return m_link.IsProgramRunning(); }
    // Ends operations that the user has started in the settings window, such as a calibration.
    // Callers must hold the driver's task lock.
    void EndWindowOperations();

    CDrvUiMessages& Messages() { return m_messages; }
    CDrvUiReports& Reports() { return m_reports; } // callers must hold the task lock
    CDrvUiPreview& Preview() { return m_preview; }

    // Releases the driver's task lock until this object is destroyed, so that other tasks can use
    // the driver while a command of the settings window waits. Has no effect on threads that don't
    // execute such a command.
    class TaskLockPause {
    public:
        explicit TaskLockPause(CDrvGuiImpl& a_gui);
        ~TaskLockPause();
        TaskLockPause(const TaskLockPause&) = delete;
        TaskLockPause& operator=(const TaskLockPause&) = delete;

    private:
        CDrvGuiImpl& m_gui;
        const bool m_hasReleasedLock;
    };

    // What the user has requested in the settings window. Thread-safe.
    struct UserRequests {
        std::atomic<bool> isScan = false;
        std::atomic<bool> isOk = false;
        std::atomic<bool> isCancel = false;
        std::atomic<bool> isColorLearn = false;
        std::atomic<bool> isEcdoCustomLearn = false;
    };
    UserRequests userRequests;
    std::atomic<bool> isProgramReady = false;      // the program can show messages
    std::atomic<bool> isVisible = false;           // the settings window is visible
    std::atomic<bool> isScanProgressShown = false; // the progress of a scan is shown
    // True if the front end has opened the settings window.
    std::atomic<bool> isSettingsWindowRequested = false;
    std::atomic<bool> isModal = false;
    // A command of the settings window is being executed.
    std::atomic<bool> isCommandFromWindowRunning = false;
    std::atomic<bool> isQueryingSensors = false; // the scanner's sensors are being queried
    std::atomic<bool> wasErrorShown = false;     // see CDrvGui::MarkErrorShownAndGetPrevious

private:
    struct WindowCommandEntry {
        const DrvUiCommand* command;
        CDrvUiCommands* group;
    };

    bool IsModelKnown() override;
    void AddProgramArguments(DrvLinkProgram* a_program) override;
    bool TryExecuteImmediately(const DrvLinkTask& a_task) override;
    // Acquires the task lock for each command.
    void ExecuteQueuedTask(const DrvLinkTask& a_task) override;
    void OnProgramEnded() override;
    std::string GetPeriodicMessageToProgram() override;
    unsigned GetPeriodicMessageIntervalMs() override;

    void AcquireTaskLock();
    bool ReleaseTaskLockIfHeld();
    WindowCommandEntry Find(std::string_view a_name) const;
    void Run(const DrvLinkTask& a_task, const OsXmlNode& a_command);
    std::string CreateScanProgressXml();
    std::string CreateSensorStatesXml();

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;
    CDrvUiReports m_reports;
    CDrvUiPreview m_preview;
    CStamp m_stamps;
    CDrvUiMessages m_messages;
    std::vector<OsPtr<CDrvUiCommands>> m_groups;
    std::vector<WindowCommandEntry> m_commands;
    std::atomic<bool> m_isStopping = false;
    // True if the thread that calls ExecuteQueuedTask holds the task lock. Only used by this
    // thread.
    bool m_hasTaskLock = false;
    // The seconds that a countdown in the settings window shows while the paper source is detected.
    // Only used by the writer.
    int m_detectionSecondsLeft = 0;
    CDrvLink m_link; // declared last: its threads use the other members
};
