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

    bool Start(const std::string& a_program); // returns at once
    void Stop();                              // ends all waits, and joins the threads

    // From any thread; nobody waits.
    void Reply(int64_t a_to, std::string a_elements) { m_link.Reply(a_to, std::move(a_elements)); }
    void Tell(std::string a_elements) { m_link.Tell(std::move(a_elements)); }
    bool IsRunning() const { return m_link.IsRunning(); }
    bool IsEnding() const { return m_link.IsEnding(); }

    CDrvUiMessages& Messages() { return m_messages; }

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
    std::atomic<bool> hasTold = false; // a fault that many images of a scan may have

private:
    struct Place {
        const DrvUiCommand* command;
        CDrvUiCommands* group;
    };

    bool DoAtOnce(const DrvLinkTask& a_task) override;
    void Do(const DrvLinkTask& a_task) override; // with the driver's task lock
    void Ended() override;
    std::string GetNews() override;
    unsigned GetNewsPause() override;

    Place Find(std::string_view a_name) const;

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;
    CDrvUiReports m_reports;
    CDrvUiPreview m_preview;
    CStamp m_stamps;
    CDrvUiMessages m_messages;
    std::vector<OsPtr<CDrvUiCommands>> m_groups;
    std::vector<Place> m_commands;
    CDrvLink m_link; // its threads use all above
};
