// DrvCommand: describes a command of the driver. The commands are listed in tables at the end of
// the files drv_cdrvprocesscommands_*.cpp.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <type_traits>

#include "os/base/os_status.h"
#include "os/document/os_xmlnode.h"

class CDrvProcessCommands;

// The state of the driver. It determines which commands are allowed.
enum EDRVSTATE : int {
    DRV_STATE_CLOSED = 1,
    DRV_STATE_OPENED = 2,
    DRV_STATE_INITIALIZED = 3, // a session has begun, but no other operation
    DRV_STATE_SCAN = 4,
    DRV_STATE_CALIBRATE = 5,
    DRV_STATE_DIAGNOSTIC = 6,
    DRV_STATE_DOWNLOAD = 7,
    DRV_STATE_ECDOCUSTOM = 8,
    DRV_STATE_UI = 9, // the settings window is open
    DRV_STATE_LAST = 10,
};

// Sets of driver states, such as the states in which a command is allowed. Each state is one bit.
enum EDRVSTATEMASK : unsigned {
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

// Who locks the scanner for a command.
enum class DrvScannerLocking {
    // The driver makes sure that the scanner is locked before it executes the command. If the
    // scanner isn't available, the driver refuses the command.
    BY_DRIVER,
    // The driver executes the command without locking the scanner. If the command needs the lock,
    // it acquires the lock itself.
    BY_COMMAND,
};

// Whether the driver is destroyed after a command.
enum class DrvCloseDriver { NEVER, AFTER_FAILURE, ALWAYS };

// A command in a task.
struct DrvRequest {
    std::string_view name;
    const char* content; // the XML text between the tags of the command
    OsXmlNode element = {};

    // Returns the first child element with this name. Calls can be chained:
    // a_command["datafile"]["filename"].Text()
    OsXmlNode operator[](std::string_view a_element) const { return element[a_element]; }
    // Returns the text of the last child element with this name, or "" if there is none.
    std::string GetElementText(std::string_view a_element) const
    {
        return element.GetLastChild(a_element).Text();
    }
    bool IsElementTrue(std::string_view a_element) const
    {
        return GetElementText(a_element) == "true";
    }
};

// A function that handles a command by calling a member function of a_group.
template <class Result>
using DrvHandler = Result (*)(CDrvProcessCommands& a_group, const DrvRequest& a_command);
template <class Result, class T, class... Call>
T DrvMemberClass(Result (T::*)(Call...));
// Converts a member function of a command group into a DrvHandler:
// DrvCallHandler<&Group::Function>. The member function may have a DrvRequest parameter.
template <auto t_member>
auto DrvCallHandler(CDrvProcessCommands& a_group, const DrvRequest& a_command)
{
    using Group = decltype(DrvMemberClass(t_member));
    Group& group = static_cast<Group&>(a_group);
    if constexpr (std::is_invocable_v<decltype(t_member), Group&>) {
        return (group.*t_member)();
    } else {
        return (group.*t_member)(a_command);
    }
}

// A command of the driver: a row in a table of commands.
struct DrvCommand {
    std::string_view name;
    unsigned states = 0; // the states in which the command is allowed (EDRVSTATEMASK)
    // The state of the driver after the command. Set one of the next two members, or none if the
    // state doesn't change. For exceptions, see CDrvCommandFsm::ChangeState.
    EDRVSTATE stateAfterSuccess = {}; // if the command succeeds
    EDRVSTATE stateInAnyCase = {};    // even if the command fails
    DrvScannerLocking scanner = DrvScannerLocking::BY_DRIVER;
    DrvCloseDriver closesDriver = DrvCloseDriver::NEVER;
    // True if the front end can't repeat the command. Its reply is then returned even if memory was
    // short while the command ran. Other commands fail in this case.
    bool isUnrepeatable = false;
    // True if the driver first cancels operations of the settings window that could delay the
    // command, such as a preview, a calibration or a question to the user.
    bool interruptsSettingsWindow = false;
    // The TWAIN state (1 to 7) that the log shows after the command, such as 5 after <scanbegin>.
    // If this is 0, the state in the log doesn't change.
    int logState = 0;

    // `enter` and then `exit` execute the command. Most commands have only one of these functions.
    // A command that has neither isn't implemented.
    DrvHandler<EOSSTS> enter = nullptr;
    DrvHandler<EOSSTS> exit = nullptr; // only called if `enter` has succeeded or is null
    DrvHandler<void> undo = nullptr;   // called if the command has failed, to undo its effects
    // Ends the operation that this command has started. For example, this function of <scanbegin>
    // ends a running scan before <sessionend> is executed (CDrvDispatch::EndConflictingOperations).
    DrvHandler<void> endOperation = nullptr;

    // The following members are for the list of commands in docs/commands.md, and for the test that
    // runs the examples in this list.

    const char* about = nullptr; // what the command does
    const char* example = "";    // the text between the tags of the command
    // What a test of this command must do before it sends `example`. "stampgraphic=on" stands for
    // changing this setting, and "<create>" for running the example of the command <create>.
    const char* prerequisite = "";
};

// Returns false if a row in a table of commands has a mistake, such as a missing name, or no state
// in which the command is allowed.
constexpr bool DrvIsValidCommandRow(const DrvCommand& a_row)
{
    return !a_row.name.empty() &&
           std::ranges::all_of(a_row.name, [](char a_c) { return a_c >= 'a' && a_c <= 'z'; }) &&
           a_row.states != 0 && (a_row.stateAfterSuccess == 0 || a_row.stateInAnyCase == 0) &&
           (a_row.stateAfterSuccess != 0 || a_row.endOperation == nullptr);
}
