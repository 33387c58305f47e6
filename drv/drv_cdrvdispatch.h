// CDrvDispatch: does the commands of a task.

#pragma once

#include <memory>
#include <span>
#include <vector>

#include "drv/commands/drv_cdrvprocesscommands.h"
#include "os/document/os_cosxml.h"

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

    // Whether one of its commands is. Any thread may ask.
    bool IsInterrupting(const char* a_task, std::string_view a_first) const;

    static std::span<const DrvCommandGroup* const> Groups();

private:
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
    bool m_hasBegun = false; // a command of this task
    bool m_isLast = false;
};
