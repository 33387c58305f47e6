// CDrvDispatch: does the commands of a task.

#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "drv/commands/drv_cdrvprocesscommands.h"

class CDrvCommandFsm;

// Lets go of the scanner at its end.
struct DrvScannerUnlock {
    void operator()(CDev* a_device) const;
};
using DrvScannerHold = std::unique_ptr<CDev, DrvScannerUnlock>;

class CDrvDispatch {
public:
    CDrvDispatch(const DrvParts& a_parts, CDrvCommandFsm& a_fsm);

    // One after the other, until one fails. True when the driver has to go. a_first is the name of
    // the first, be the task no XML.
    bool Process(const char* a_task, std::string_view a_first);

    // Any thread may ask.
    bool IsInterrupting(std::string_view a_command) const
    {
        return Find(a_command).command->isInterrupting;
    }

    static std::span<const DrvCommandGroup* const> Groups();

private:
    struct Place {
        const DrvCommand* command;
        CDrvProcessCommands* group;
    };
    struct Running {
        const DrvCommand& command;
        CDrvProcessCommands& group;
        DrvCall call;
        DrvScannerHold scanner;
        OsShortage shortage = {};
    };

    OS_XML_HANDLER(CDrvDispatch, EnterTask);
    OS_XML_HANDLER(CDrvDispatch, EnterCommand);
    OS_XML_HANDLER(CDrvDispatch, ExitCommand);
    OS_XML_HANDLER(CDrvDispatch, UnknownElement);

    void Skip(std::string_view a_command);
    Place Find(std::string_view a_name) const;
    void LeaveState(const Place& a_for);
    EOSSTS Finish(EOSSTS a_result); // the command that runs

    CDriver& m_driver;
    CDatabase& m_database;
    CDrvCommandFsm& m_fsm;
    std::vector<OsPtr<CDrvProcessCommands>> m_groups;
    std::vector<Place> m_commands;
    COsXml m_xml;
    std::optional<Running> m_running;
    bool m_hasBegun = false; // a command of this task
    bool m_isLast = false;
};
