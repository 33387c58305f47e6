// What the driver does for the settings window: each command is one row. A group of them is one
// file, drv_ui*.cpp, with its rows at the end, behind their handlers.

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

enum EDRVSTS : int {
    DRV_STS_SUCCESS = 0,
    DRV_STS_FAIL = 1, // as all that has no word of its own
    DRV_STS_BADVALUE = 7,
    DRV_STS_BADCMD = 22,
};
// As elements of a reply: its status.
std::string DrvUiStatus(EDRVSTS a_status);

// How the scanner is, for a program that hears nothing else: entries may say more of it.
std::string DrvUiDeviceNews(bool a_isOnline, const std::string& a_entries = {});
std::string DrvUiEntry(const char* a_id, const std::string& a_value, const std::string& a_text);

// A command as it came.
struct DrvUiCall {
    int64_t id; // of its task: replies name it. 0 answers nothing
    OsXmlNode command;
    OsXmlNode task; // with all that stands beside the command
};

// What commands work with. All of it is used under the driver's task lock, but where it says that
// any thread may.
struct DrvUiParts {
    CDriver& driver;
    CDatabase& database;
    CDev& device;
    CDrvGuiImpl& gui;
    CDrvUiReports& reports;
    CDrvUiPreview& preview;
    CStamp& stamps; // their texts, as they were remembered
};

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

    // The window closes, or its program has gone, be it in the middle of something.
    virtual void Leave() {}
    // Whether the window has closed, or a scan has the scanner: then it is answered. A preview that
    // is shown gives the scanner up.
    bool IsRefused(const DrvUiCall& a_call, bool a_needsScanner);

protected:
    // A reply: its status, and what else it reports.
    void Answer(const DrvUiCall& a_call, EDRVSTS a_status, const std::string& a_reports = {});
    void Answer(const DrvUiCall& a_call, bool a_isDone, const std::string& a_reports = {})
    {
        Answer(a_call, a_isDone ? DRV_STS_SUCCESS : DRV_STS_FAIL, a_reports);
    }
    void AnswerAll(const DrvUiCall& a_call) // with all settings that the window shows
    {
        Answer(a_call, DRV_STS_SUCCESS, m_reports.All());
    }

    CDriver& m_driver;
    CDatabase& m_database;
    CDev& m_device;
    CDrvGuiImpl& m_gui;
    CDrvUiReports& m_reports;
    CDrvUiPreview& m_preview;
    CStamp& m_stamps;
};

// A member of the group's class.
using DrvUiHandler = void (*)(CDrvUiCommands& a_group, const DrvUiCall& a_call);
template <class T>
T DrvUiClassOf(void (T::*)(const DrvUiCall&));
template <auto t_member>
void DrvUiDo(CDrvUiCommands& a_group, const DrvUiCall& a_call)
{
    (static_cast<decltype(DrvUiClassOf(t_member))&>(a_group).*t_member)(a_call);
}

// For what would go on without the window: people may have asked for it just before it closed.
template <auto t_member, bool t_needsScanner = false>
void DrvUiBegin(CDrvUiCommands& a_group, const DrvUiCall& a_call)
{
    if (!a_group.IsRefused(a_call, t_needsScanner)) {
        DrvUiDo<t_member>(a_group, a_call);
    }
}
// The same for what a scan would fail at, be it still waiting for paper.
template <auto t_member>
void DrvUiTakeScanner(CDrvUiCommands& a_group, const DrvUiCall& a_call)
{
    DrvUiBegin<t_member, true>(a_group, a_call);
}

struct DrvUiCommand {
    std::string_view name;
    DrvUiHandler run;
    // As soon as it has come, while other commands run: it takes no task lock, and never waits.
    bool isAtOnce = false;
    // For one that waits for its turn: what it can say before, in the same way.
    DrvUiHandler early = nullptr;
};

struct DrvUiGroup {
    std::span<const DrvUiCommand> commands;
    OsPtr<CDrvUiCommands> (*make)(const DrvUiParts& a_parts);
};
template <class T, const auto& t_commands>
constexpr DrvUiGroup DrvUiMakeGroup()
{
    return {t_commands,
            [](const DrvUiParts& a_parts) -> OsPtr<CDrvUiCommands> { return OS_NEED(T, a_parts); }};
}

// A new group also stands in CDrvGuiImpl's list.
extern const DrvUiGroup g_drvUiReadyCommands;       // drv_uiready.cpp
extern const DrvUiGroup g_drvUiScanCommands;        // drv_uiscan.cpp
extern const DrvUiGroup g_drvUiGetCommands;         // drv_uiget.cpp
extern const DrvUiGroup g_drvUiSetCommands;         // drv_uiset.cpp
extern const DrvUiGroup g_drvUiWindowCommands;      // drv_uiwindow.cpp
extern const DrvUiGroup g_drvUiProfileCommands;     // drv_uiprofile.cpp
extern const DrvUiGroup g_drvUiStampCommands;       // drv_uistamp.cpp
extern const DrvUiGroup g_drvUiServiceCommands;     // drv_uiservice.cpp
extern const DrvUiGroup g_drvUiColorCommands;       // drv_uicolor.cpp
extern const DrvUiGroup g_drvUiInformationCommands; // drv_uiinformation.cpp
