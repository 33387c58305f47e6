// DrvUiCommand: describes a command that the settings window sends to the driver. The commands are
// listed in tables at the end of the files drv_ui*.cpp.

#pragma once

#include <span>
#include <string>
#include <string_view>

#include "db/model/db_types.h"
#include "dev/dev_types.h"
#include "drv/window/drv_uireports.h"
#include "os/base/os_object.h"
#include "os/document/os_xmlnode.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvGuiImpl;
class CDrvUiPreview;
class CStamp;

// The status in replies to the settings window.
enum EDRVSTS : int {
    DRV_STS_SUCCESS = 0,
    DRV_STS_FAIL = 1, // any error without a keyword of its own
    DRV_STS_BADVALUE = 7,
    DRV_STS_BADCMD = 22,
};
// Returns the <reportstatus> element for a reply.
std::string DrvUiCreateStatusReport(EDRVSTS a_status);

// Returns a message for the settings window that says whether the scanner is online. a_entries
// contains further information, in elements that DrvUiCreateDeviceStatusEntry has created.
std::string DrvUiCreateDeviceStatus(bool a_isOnline, const std::string& a_entries = {});
// Returns an entry of the message that DrvUiCreateDeviceStatus creates, such as the source of the
// scan. a_value is the value itself, such as "adf", and a_userText describes it to the user.
std::string DrvUiCreateDeviceStatusEntry(const char* a_entryName, const std::string& a_value,
                                         const std::string& a_userText);

// A command from the settings window.
struct DrvUiRequest {
    int64_t id; // ID of the task, which the reply contains
    OsXmlNode command;
    OsXmlNode task; // the complete task, which may contain other commands
};

// The parts of the driver that the handlers of commands use. Handlers that don't hold the driver's
// task lock (see DrvUiCommand) may only call functions that are marked as thread-safe.
struct DrvUiParts {
    CDriver& driver;
    CDatabase& database;
    CDev& device;
    CDrvGuiImpl& gui;
    CDrvUiReports& reports;
    CDrvUiPreview& preview;
    CStamp& stamps; // the texts of stamps before the user edited them
};

// The base class for commands of the settings window. Each group of commands is a derived class.
class CDrvUiCommands {
public:
    explicit CDrvUiCommands(const DrvUiParts& a_parts)
        : m_driver(a_parts.driver), m_database(a_parts.database), m_device(a_parts.device),
          m_gui(a_parts.gui), m_reports(a_parts.reports), m_preview(a_parts.preview),
          m_stamps(a_parts.stamps)
    {
    }
    virtual ~CDrvUiCommands() = default;
    CDrvUiCommands(const CDrvUiCommands&) = delete;
    CDrvUiCommands& operator=(const CDrvUiCommands&) = delete;

    // Ends the operations that this object has started for the settings window. Called when the
    // driver closes the window, or ends the window's program.
    virtual void EndOperationsStartedByWindow() {}
    // Refuses the command a_request if the settings window has been closed. Returns true if the
    // command has been refused.
    //
    // If a_needsScanner is true, also refuses the command while a scan is running. Exception: if
    // the running scan is for a preview that the window already shows, the function ends this scan
    // and returns false.
    bool RefuseIfWindowClosedOrScanning(const DrvUiRequest& a_request, bool a_needsScanner);

protected:
    // Replies to a command. a_reports contains further XML elements for the reply.
    void SendStatusReply(const DrvUiRequest& a_request, EDRVSTS a_status,
                         const std::string& a_reports = {});
    void SendStatusReply(const DrvUiRequest& a_request, bool a_isDone,
                         const std::string& a_reports = {})
    {
        SendStatusReply(a_request, a_isDone ? DRV_STS_SUCCESS : DRV_STS_FAIL, a_reports);
    }
    // Replies with a report about all settings that the settings window needs (CreateFullReport).
    void SendAllSettings(const DrvUiRequest& a_request)
    {
        SendStatusReply(a_request, DRV_STS_SUCCESS, m_reports.CreateFullReport());
    }

    CDriver& m_driver;
    CDatabase& m_database;
    CDev& m_device;
    CDrvGuiImpl& m_gui;
    CDrvUiReports& m_reports;
    CDrvUiPreview& m_preview;
    CStamp& m_stamps;
};

// A function that handles a command by calling a member function of a_group.
using DrvUiHandler = void (*)(CDrvUiCommands& a_group, const DrvUiRequest& a_request);
template <class T>
T DrvUiDeduceClassOfMember(void (T::*)(const DrvUiRequest&));
// Converts a member function of a command group into a DrvUiHandler.
template <auto t_member>
void DrvUiCallHandler(CDrvUiCommands& a_group, const DrvUiRequest& a_request)
{
    (static_cast<decltype(DrvUiDeduceClassOfMember(t_member))&>(a_group).*t_member)(a_request);
}

// Like DrvUiCallHandler, but refuses the command if the settings window is no longer open. Use this
// for commands that start an operation.
template <auto t_member, bool t_needsScanner = false>
void DrvUiCallIfWindowOpen(CDrvUiCommands& a_group, const DrvUiRequest& a_request)
{
    if (!a_group.RefuseIfWindowClosedOrScanning(a_request, t_needsScanner)) {
        DrvUiCallHandler<t_member>(a_group, a_request);
    }
}
// Like DrvUiCallIfWindowOpen, but also refuses the command while a scan is running. Use this for
// commands that would make the scan fail.
template <auto t_member>
void DrvUiCallIfScannerFree(CDrvUiCommands& a_group, const DrvUiRequest& a_request)
{
    DrvUiCallIfWindowOpen<t_member, true>(a_group, a_request);
}

// A command that the settings window can send: a row in a table of commands.
struct DrvUiCommand {
    std::string_view name;
    DrvUiHandler run;
    // True if the command can be executed as soon as it arrives, even while another command is
    // running. Its handler must not wait, nor acquire the driver's task lock.
    bool isExecutedImmediately = false;
    // Called as soon as the command arrives, before earlier commands have ended, for example to
    // cancel them. This handler must not wait, nor acquire the driver's task lock.
    DrvUiHandler onArrival = nullptr;
};

// A group of commands: the table of the commands, and a function that creates the object with their
// handlers.
struct DrvUiCommandGroup {
    std::span<const DrvUiCommand> commands;
    OsPtr<CDrvUiCommands> (*createObject)(const DrvUiParts& a_parts);
};
template <class T, const auto& t_commands>
constexpr DrvUiCommandGroup DrvUiCreateCommandGroup()
{
    return {t_commands,
            [](const DrvUiParts& a_parts) -> OsPtr<CDrvUiCommands> { return OS_NEED(T, a_parts); }};
}

// ---- All groups of commands. When you add a group, also add it to GetCommandGroups() in
// drv_cdrvguiimpl.cpp.

extern const DrvUiCommandGroup g_drvUiReadyCommands;       // drv_uiready.cpp
extern const DrvUiCommandGroup g_drvUiScanCommands;        // drv_uiscan.cpp
extern const DrvUiCommandGroup g_drvUiGetCommands;         // drv_uiget.cpp
extern const DrvUiCommandGroup g_drvUiSetCommands;         // drv_uiset.cpp
extern const DrvUiCommandGroup g_drvUiWindowCommands;      // drv_uiwindow.cpp
extern const DrvUiCommandGroup g_drvUiProfileCommands;     // drv_uiprofile.cpp
extern const DrvUiCommandGroup g_drvUiStampCommands;       // drv_uistamp.cpp
extern const DrvUiCommandGroup g_drvUiServiceCommands;     // drv_uiservice.cpp
extern const DrvUiCommandGroup g_drvUiColorCommands;       // drv_uicolor.cpp
extern const DrvUiCommandGroup g_drvUiInformationCommands; // drv_uiinformation.cpp
