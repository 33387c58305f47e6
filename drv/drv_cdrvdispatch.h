// CDrvDispatch: executes the commands of a task.

#pragma once

#include <memory>
#include <span>
#include <vector>

#include "drv/commands/drv_cdrvprocesscommands.h"
#include "os/document/os_cosxml.h"

class CDrvCommandFsm;

// The deleter of DrvScannerHold, which releases the scanner lock when it is destroyed.
struct DrvScannerUnlock {
    void operator()(CDev* a_device) const;
};
using DrvScannerHold = std::unique_ptr<CDev, DrvScannerUnlock>;

class CDrvDispatch {
public:
    CDrvDispatch(const DrvParts& a_parts, CDrvCommandFsm& a_fsm);

    // Executes the commands of a task one after the other, until one fails. The reply is written to
    // CDatabase::GetXmlTask. Returns true if the driver must be destroyed afterwards.
    //
    // a_first is the name of the first command. If a_task isn't valid XML, no command is executed,
    // but the function still returns true if a_first is "interfaceclose".
    bool Process(const char* a_task, std::string_view a_first);

    // Returns true if one of the task's commands has DrvCommand::isInterrupting set. Thread-safe.
    // a_first is the name of the first command.
    bool IsInterrupting(const char* a_task, std::string_view a_first) const;

    // Returns the tables of all commands.
    static std::span<const DrvCommandGroup* const> Groups();

private:
    // A command, and the object that handles it.
    struct Place {
        const DrvCommand* command;
        CDrvProcessCommands* group;
    };

    OS_XML_HANDLER(CDrvDispatch, EnterTask);
    OS_XML_HANDLER(CDrvDispatch, DoCommand);

    void Skip(std::string_view a_command);
    Place Find(std::string_view a_name) const;
    void LeaveState(const Place& a_for);
    static EOSSTS Run(const Place& a_place, const DrvCall& a_call);
    EOSSTS Finish(const Place& a_place, EOSSTS a_result, bool a_isShort);

    CDriver& m_driver;
    CDatabase& m_database;
    CDrvCommandFsm& m_fsm;
    std::vector<OsPtr<CDrvProcessCommands>> m_groups;
    std::vector<Place> m_commands;
    COsXml m_xml;
    bool m_hasBegun = false; // the task contains a known command
    bool m_isLast = false;
};
