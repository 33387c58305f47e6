// CDrvProcessCommands: what the driver's commands have in common. Each group of them is one file.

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

// What commands work with.
struct DrvParts {
    CDriver& driver;
    CDatabase& database;
    CDev& device;
    CDrvGui& gui;
};

// A handler returns what it has answered. Whatever isn't "success" is a failure: it ends the task.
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
    // A setting's word, for callers that know an older one.
    static std::string WordOf(std::string_view a_id)
    {
        constexpr std::string_view word = "edgefillallsides";
        return std::string(a_id == "edgefillallsize" ? word : a_id);
    }

protected:
    // The reply to the task; the last one that is written counts.
    EOSSTS Answer(const char* a_status);
    EOSSTS Answer(EDEVSTS a_status); // by its word
    EOSSTS Answer(EDBSTS a_status) { return Answer(GetLexiconStatusFromEdbsts(a_status)); }
    // What a_fill writes stands in an element of that name, behind the status.
    EOSSTS Answer(const char* a_report, const std::function<void(COsXmlTask&)>& a_fill);
    // With ready XML behind the status.
    EOSSTS AnswerXml(const char* a_status, std::string_view a_xml);
    // With sorting rules, and how they are to be merged into those that the caller shows.
    EOSSTS AnswerSorting(const char* a_status, std::string_view a_type, std::string_view a_rules);
    // What a_fill writes stands behind the status; when it gives false, the answer is a_otherwise.
    EOSSTS AnswerReports(const char* a_status, const std::function<bool(CDrvReports&)>& a_fill,
                         const char* a_otherwise = "badvalue");

    CDriver& m_driver;
    CDatabase& m_database;
    CDev& m_device;
    CDrvGui& m_gui;
};

// Commands that belong together: their rows, and the class whose members handle them.
struct DrvCommandGroup {
    std::span<const DrvCommand> commands;
    OsPtr<CDrvProcessCommands> (*make)(const DrvParts& a_parts);
};
template <class T, const auto& t_commands>
constexpr DrvCommandGroup DrvMakeGroup()
{
    static_assert(std::ranges::all_of(t_commands, DrvIsWhole),
                  "a command lacks its name or its states, or leads to two of them");
    return {t_commands, [](const DrvParts& a_parts) -> OsPtr<CDrvProcessCommands> {
                return OS_NEED(T, a_parts);
            }};
}

// A new group also stands in CDrvDispatch::Groups.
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
