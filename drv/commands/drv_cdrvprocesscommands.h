// CDrvProcessCommands: the base class for the driver's commands. Each group of commands is a
// derived class in a separate file, drv_cdrvprocesscommands_*.cpp.

#pragma once

#include <functional>
#include <span>
#include <string>

#include "db/model/db_types.h"
#include "dev/dev_types.h"
#include "drv/drv_command.h"
#include "os/base/os_object.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvGui;
class CDrvReports;
class COsXmlTask;

// The parts of the driver that the handlers of commands use.
struct DrvParts {
    CDriver& driver;
    CDatabase& database;
    CDev& device;
    CDrvGui& gui;
};

// The base class for groups of commands. Most handlers write their reply with a function such as
// WriteReply, and return its result. Any status except "success" ends the task.
class CDrvProcessCommands {
public:
    explicit CDrvProcessCommands(const DrvParts& a_parts)
        : m_driver(a_parts.driver), m_database(a_parts.database), m_device(a_parts.device),
          m_gui(a_parts.gui)
    {
    }
    virtual ~CDrvProcessCommands() = default;
    CDrvProcessCommands(const CDrvProcessCommands&) = delete;
    CDrvProcessCommands& operator=(const CDrvProcessCommands&) = delete;

    static const char* GetLexiconStatusFromEdbsts(EDBSTS a_status);
    // Returns the current name of a setting. a_name may be an obsolete name, which older front ends
    // use.
    static std::string ReplaceObsoleteSettingName(std::string_view a_name)
    {
        constexpr std::string_view word = "edgefillallsides";
        return std::string(a_name == "edgefillallsize" ? word : a_name);
    }

protected:
    // Writes a reply that only contains a status. If a command writes several replies, the front
    // end gets the last one. Returns OS_STS_SUCCESS if the status is "success".
    EOSSTS WriteReply(const char* a_status);
    EOSSTS WriteReply(EDEVSTS a_status); // writes the keyword of a_status
    EOSSTS WriteReply(EDBSTS a_status) { return WriteReply(GetLexiconStatusFromEdbsts(a_status)); }
    // Writes a reply with the status "success" and an element with the name a_reportName. The
    // function a_addContent adds the content of this element.
    EOSSTS WriteReply(const char* a_reportName,
                      const std::function<void(COsXmlTask&)>& a_addContent);
    // Writes a reply with the status a_status and the XML text a_reportsXml, which may contain
    // several elements.
    EOSSTS WriteXmlReply(const char* a_status, std::string_view a_reportsXml);
    // Writes a reply with the status a_status and a report with rules for sorting sheets. For the
    // other parameters, see DrvCreateSheetSortingReport.
    EOSSTS WriteSheetSortingReply(const char* a_status, std::string_view a_reportType,
                                  std::string_view a_rulesXml);
    // Writes a reply with the status a_status and the reports that a_addReports adds. If
    // a_addReports returns false, the reply only contains the status a_failStatus.
    EOSSTS WriteReportsReply(const char* a_status,
                             const std::function<bool(CDrvReports&)>& a_addReports,
                             const char* a_failStatus = "badvalue");

    CDriver& m_driver;
    CDatabase& m_database;
    CDev& m_device;
    CDrvGui& m_gui;
};

// A group of commands: the table of the commands, and a function that creates the object with their
// handlers.
struct DrvCommandGroup {
    std::span<const DrvCommand> commands;
    OsPtr<CDrvProcessCommands> (*createObject)(const DrvParts& a_parts);
};
// Returns a group with the commands t_commands. An object of the class T executes these commands.
template <class T, const auto& t_commands>
constexpr DrvCommandGroup DrvCreateCommandGroup()
{
    static_assert(std::ranges::all_of(t_commands, DrvIsValidCommandRow),
                  "a command lacks its name or its states, or leads to two of them");
    return {t_commands, [](const DrvParts& a_parts) -> OsPtr<CDrvProcessCommands> {
                return OS_NEED(T, a_parts);
            }};
}

// ---- All groups of commands. When you add a group, also add it to CDrvDispatch::GetCommandGroups.

extern const DrvCommandGroup g_drvOpenCommands;
extern const DrvCommandGroup g_drvSessionCommands;
extern const DrvCommandGroup g_drvScanCommands;
extern const DrvCommandGroup g_drvGetCommands;
extern const DrvCommandGroup g_drvSetCommands;
extern const DrvCommandGroup g_drvObjectCommands;
extern const DrvCommandGroup g_drvSortingCommands;
extern const DrvCommandGroup g_drvExportCommands;
extern const DrvCommandGroup g_drvMaintenanceCommands;
extern const DrvCommandGroup g_drvEcdoCustomCommands;
extern const DrvCommandGroup g_drvTwaindirectCommands;
extern const DrvCommandGroup g_drvDeviceCommands;
extern const DrvCommandGroup g_drvServiceCommands;
extern const DrvCommandGroup g_drvColorCommands;
extern const DrvCommandGroup g_drvUiCommands;
