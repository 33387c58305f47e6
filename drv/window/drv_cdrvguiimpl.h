// CDrvGuiImpl: the settings window and the messages to people, from the start of their program to
// its end.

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

    // Returns at once.
    bool Start(const std::string& a_program) { return m_link.Start({a_program, {}, {}}); }
    void Stop(); // ends all waits, and joins its threads

    // From any thread; nobody waits.
    void Reply(int64_t a_to, std::string a_elements) { m_link.Reply(a_to, std::move(a_elements)); }
    void Tell(std::string a_elements) { m_link.Tell(std::move(a_elements)); }
    bool IsRunning() const { return m_link.IsRunning(); }
    void Leave(); // the settings: whatever people did there is over. With the task lock

    CDrvUiMessages& Messages() { return m_messages; }
    CDrvUiReports& Reports() { return m_reports; } // for whoever holds the task lock
    CDrvUiPreview& Preview() { return m_preview; }

    // While it lives other tasks run: for a command of the window that waits for a person, or for
    // pages. On other threads than that of these commands it does nothing.
    class Pause {
    public:
        explicit Pause(CDrvGuiImpl& a_gui);
        ~Pause();
        Pause(const Pause&) = delete;
        Pause& operator=(const Pause&) = delete;

    private:
        CDrvGuiImpl& m_gui;
        const bool m_isOurs;
    };

    // What people have asked for, until the scan ends. Any thread sets and reads it.
    struct Wishes {
        std::atomic<bool> isScan = false;
        std::atomic<bool> isOk = false;
        std::atomic<bool> isCancel = false;
        std::atomic<bool> isColorLearn = false;
        std::atomic<bool> isEcdoCustomLearn = false;
    };
    Wishes wishes;
    std::atomic<bool> isReady = false;      // the program shows what it is told
    std::atomic<bool> isVisible = false;    // the settings can be seen
    std::atomic<bool> isScanning = false;   // people see that a scan goes on
    std::atomic<bool> isShowWanted = false; // the front end wants people to see what happens
    std::atomic<bool> isModal = false;
    std::atomic<bool> isDoing = false;             // a command of the window
    std::atomic<bool> isAskingDiagnostics = false; // how the scanner's sensors are
    std::atomic<bool> hasTold = false;             // a fault that many images of a scan may have

private:
    struct Place {
        const DrvUiCommand* command;
        CDrvUiCommands* group;
    };

    bool IsScannerKnown() override;
    void Equip(DrvLinkProgram* a_program) override;
    bool DoAtOnce(const DrvLinkTask& a_task) override;
    void Do(const DrvLinkTask& a_task) override; // with the driver's task lock
    void Ended() override;
    std::string GetNews() override;
    unsigned GetNewsPause() override;

    void TakeTurn();
    bool LetTurnGo();
    Place Find(std::string_view a_name) const;
    void Run(const DrvLinkTask& a_task, const OsXmlNode& a_command);
    std::string GetScanNews();
    std::string GetDiagnosticNews();

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;
    CDrvUiReports m_reports;
    CDrvUiPreview m_preview;
    CStamp m_stamps;
    CDrvUiMessages m_messages;
    std::vector<OsPtr<CDrvUiCommands>> m_groups;
    std::vector<Place> m_commands;
    std::atomic<bool> m_isStopping = false;
    bool m_hasTurn = false; // the thread of Do has the driver's task lock; its own
    int m_detecting = 0;    // seconds left to find the scan's source; the writer's own
    CDrvLink m_link;        // its threads use all above
};
