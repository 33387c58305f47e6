// CDrvDispatch: executes the commands of a task.

#pragma once

#include <memory>
#include <span>
#include <vector>

#include "drv/commands/drv_cdrvprocesscommands.h"
#include "os/document/os_cosxml.h"

class CDrvCommandFsm;

// Releases the scanner lock when a DrvScannerLock is destroyed.
struct DrvScannerUnlock {
    void operator()(CDev* a_device) const;
};
using DrvScannerLock = std::unique_ptr<CDev, DrvScannerUnlock>;

class CDrvDispatch {
public:
    CDrvDispatch(const DrvParts& a_parts, CDrvCommandFsm& a_fsm);

    // Executes the commands of a task one after the other, until one fails. The reply is written to
    // CDatabase::GetXmlTask. Returns true if the driver must be destroyed afterwards.
    //
    // a_firstCommand is the name of the first command. If a_task isn't valid XML, this name decides
    // whether the driver must be destroyed.
    bool Process(const char* a_task, std::string_view a_firstCommand);

    // Returns true if one of the task's commands has DrvCommand::interruptsSettingsWindow set.
    // Thread-safe. a_firstCommand is the name of the first command, which is checked even if a_task
    // isn't valid XML.
    bool DoesTaskInterruptSettingsWindow(const char* a_task, std::string_view a_firstCommand) const;

    // Returns all groups of commands.
    static std::span<const DrvCommandGroup* const> GetCommandGroups();

private:
    // A command, and the object that handles it.
    struct CommandEntry {
        const DrvCommand* command;
        CDrvProcessCommands* group;
    };

    OS_XML_HANDLER(CDrvDispatch, EnterTask);
    OS_XML_HANDLER(CDrvDispatch, DoCommand);

    void HandleUnknownCommand(std::string_view a_command);
    CommandEntry Find(std::string_view a_name) const;
    void EndConflictingOperations(const CommandEntry& a_entry);
    static EOSSTS Run(const CommandEntry& a_entry, const DrvRequest& a_command);
    EOSSTS FinishReplyAndChangeState(const CommandEntry& a_entry, EOSSTS a_result,
                                     bool a_hasRunOutOfMemory);

    CDriver& m_driver;
    CDatabase& m_database;
    CDrvCommandFsm& m_fsm;
    std::vector<OsPtr<CDrvProcessCommands>> m_groups;
    std::vector<CommandEntry> m_commands;
    COsXml m_xml;
    bool m_hasKnownCommand = false; // the task contains a known command
    bool m_isDriverClosing = false;
};
