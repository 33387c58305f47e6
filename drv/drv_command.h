// What the driver knows of a command: one row. The rows of each group of commands stand at the end
// of its file, drv_cdrvprocesscommands_*.cpp, behind their handlers.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <type_traits>

#include "os/base/os_status.h"
#include "os/document/os_xmlnode.h"

class CDrvProcessCommands;

enum EDRVSTATE : int {
    DRV_STATE_CLOSED = 1,
    DRV_STATE_OPENED = 2,
    DRV_STATE_INITIALIZED = 3, // a session has begun
    DRV_STATE_SCAN = 4,
    DRV_STATE_CALIBRATE = 5,
    DRV_STATE_DIAGNOSTIC = 6,
    DRV_STATE_DOWNLOAD = 7,
    DRV_STATE_ECDOCUSTOM = 8,
    DRV_STATE_UI = 9, // the settings window has the driver
    DRV_STATE_LAST = 10,
};

// Sets of states, a bit for each.
enum EDRVIN : unsigned {
    DRV_IN_CLOSED = 1U << DRV_STATE_CLOSED,
    DRV_IN_OPENED = 1U << DRV_STATE_OPENED,
    DRV_IN_INITIALIZED = 1U << DRV_STATE_INITIALIZED,
    DRV_IN_SCAN = 1U << DRV_STATE_SCAN,
    DRV_IN_CALIBRATE = 1U << DRV_STATE_CALIBRATE,
    DRV_IN_DIAGNOSTIC = 1U << DRV_STATE_DIAGNOSTIC,
    DRV_IN_DOWNLOAD = 1U << DRV_STATE_DOWNLOAD,
    DRV_IN_ECDOCUSTOM = 1U << DRV_STATE_ECDOCUSTOM,
    DRV_IN_UI = 1U << DRV_STATE_UI,
    DRV_IN_SESSION = DRV_IN_INITIALIZED | DRV_IN_SCAN | DRV_IN_CALIBRATE | DRV_IN_DIAGNOSTIC |
                     DRV_IN_DOWNLOAD | DRV_IN_ECDOCUSTOM | DRV_IN_UI,
    DRV_IN_ALL = DRV_IN_CLOSED | DRV_IN_OPENED | DRV_IN_SESSION,
};

enum class DrvScanner {
    LOCKED, // by the driver, for as long as the command takes. It has to be online
    OWN,    // the command takes it where it has to (CDriver::TakeScanner), or needs none
};

// Whether the driver goes after the command.
enum class DrvEnd { NEVER, AFTER_FAILURE, ALWAYS };

// A command as it came.
struct DrvCall {
    std::string_view name;
    const char* content; // what stands between its tags
    OsXmlNode element = {};

    // What stands in it, by name: call["datafile"]["filename"].Text()
    OsXmlNode operator[](std::string_view a_element) const { return element[a_element]; }
    std::string Text(std::string_view a_element) const // of several the last, of none ""
    {
        return element.Last(a_element).Text();
    }
    bool IsTrue(std::string_view a_element) const { return Text(a_element) == "true"; }
};

// A member of the group's class, which may take the call.
template <class Result>
using DrvHandler = Result (*)(CDrvProcessCommands& a_group, const DrvCall& a_call);
template <class Result, class T, class... Call>
T DrvClassOf(Result (T::*)(Call...));
template <auto t_member>
auto DrvDo(CDrvProcessCommands& a_group, const DrvCall& a_call)
{
    using Group = decltype(DrvClassOf(t_member));
    Group& group = static_cast<Group&>(a_group);
    if constexpr (std::is_invocable_v<decltype(t_member), Group&>) {
        return (group.*t_member)();
    } else {
        return (group.*t_member)(a_call);
    }
}

struct DrvCommand {
    std::string_view name;
    unsigned states = 0; // in which it is allowed
    // To another state: once it has succeeded, or in any case. Without one of them it stays.
    EDRVSTATE leadsTo = {};
    EDRVSTATE leadsAlwaysTo = {};
    DrvScanner scanner = DrvScanner::LOCKED;
    DrvEnd driverEnd = DrvEnd::NEVER;
    bool isOnce = false; // what it has done stays done, be memory short: its reply holds
    // The preview, what is learned for the settings window, and what people are being asked end
    // before its turn comes: they are of no use any more, and could keep it waiting.
    bool isInterrupting = false;
    int logState = 0; // which log lines then show as the state of the data source; 0: as before

    // Without enter and exit it isn't written yet.
    DrvHandler<EOSSTS> enter = nullptr;
    DrvHandler<EOSSTS> exit = nullptr; // when that has succeeded
    DrvHandler<void> undo = nullptr;   // when it has failed, so that nothing stays half done
    DrvHandler<void> leave = nullptr;  // when the session ends in the state to which it led

    // For docs/commands.md, whose examples a test runs: what it does, what may stand in it, and
    // what has to come before it: the example of another command, "<create>", or a setting,
    // "stampgraphic=on".
    const char* about = nullptr;
    const char* example = "";
    const char* after = "";
};

constexpr bool DrvIsWhole(const DrvCommand& a_command)
{
    return !a_command.name.empty() &&
           std::ranges::all_of(a_command.name, [](char a_c) { return a_c >= 'a' && a_c <= 'z'; }) &&
           a_command.states != 0 && (a_command.leadsTo == 0 || a_command.leadsAlwaysTo == 0) &&
           (a_command.leadsTo != 0 || a_command.leave == nullptr);
}
