// The driver's commands, the states in which each is allowed, and the way from state to state.

#include "drv/drv_cdrvcommandfsm.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "drv/drv_cdrvgui.h"
#include "drv/drv_entry.h"
#include "os/base/os_coslog.h"

static constexpr const char* s_states[] = {
    "*",         "Closed",     "Opened",   "Initialized", "Scan",
    "Calibrate", "Diagnostic", "Download", "Ecdocustom",  "UI",
};
static_assert(std::size(s_states) == DRV_STATE_LAST);

// Sets of states, a bit for each.
static constexpr unsigned In(EDRVSTATE a_state) { return 1U << a_state; }
static constexpr unsigned s_opened = In(DRV_STATE_OPENED);
static constexpr unsigned s_ready = In(DRV_STATE_INITIALIZED);
static constexpr unsigned s_scan = In(DRV_STATE_SCAN);
static constexpr unsigned s_calibrate = In(DRV_STATE_CALIBRATE);
static constexpr unsigned s_diagnostic = In(DRV_STATE_DIAGNOSTIC);
static constexpr unsigned s_download = In(DRV_STATE_DOWNLOAD);
static constexpr unsigned s_ecdo = In(DRV_STATE_ECDOCUSTOM);
static constexpr unsigned s_ui = In(DRV_STATE_UI);
static constexpr unsigned s_session =
    s_ready | s_scan | s_calibrate | s_diagnostic | s_download | s_ecdo | s_ui;

// Where a command leads. What begins something leads there only when it has succeeded; what ends
// something always does.
namespace {
struct Lead {
    EDRVSTATE state = {}; // none: it stays
    bool isAlways = false;
};
} // namespace
static constexpr Lead s_stays;
static constexpr Lead Begins(EDRVSTATE a_state) { return {a_state, false}; }
static constexpr Lead Ends(EDRVSTATE a_state) { return {a_state, true}; }

struct DrvCommand {
    std::string_view name;
    unsigned states; // in which it is allowed
    Lead lead = s_stays;
    int logState = 0; // which log lines then show as the state of the data source; 0: as before
};

// A task is taken for the first command that it contains: <setmany> is full of <set>.
// clang-format off
static constexpr DrvCommand s_commands[] = {
    {"appinput",                     s_ready | s_scan},
    {"autocolorlearn",               s_ready},
    {"calibratebegin",               s_ready,                          Begins(DRV_STATE_CALIBRATE)},
    {"calibrateend",                 s_calibrate,                      Ends(DRV_STATE_INITIALIZED)},
    {"calibratereset",               s_ready},
    {"calibraterun",                 s_calibrate},
    {"calibratestatus",              s_calibrate},
    {"create",                       s_ready},
    {"destroy",                      s_ready},
    {"diagnosticbegin",              s_ready,                          Begins(DRV_STATE_DIAGNOSTIC)},
    {"diagnosticend",                s_ready | s_diagnostic,           Ends(DRV_STATE_INITIALIZED)},
    {"diagnosticrun",                s_diagnostic},
    {"downloadbegin",                s_ready,                          Begins(DRV_STATE_DOWNLOAD)},
    {"downloadend",                  s_download,                       Ends(DRV_STATE_INITIALIZED)},
    {"downloadrun",                  s_download},
    {"ecdocustombegin",              s_ready,                          Begins(DRV_STATE_ECDOCUSTOM)},
    {"ecdocustomdelete",             s_ecdo},
    {"ecdocustomend",                s_ready | s_ecdo,                 Ends(DRV_STATE_INITIALIZED)},
    {"ecdocustomexport",             s_ecdo},
    {"ecdocustomimport",             s_ecdo},
    {"ecdocustomnew",                s_ecdo},
    {"ecdocustomrename",             s_ecdo},
    {"ecdocustomreset",              s_ecdo},
    {"ecdocustomsave",               s_ecdo},
    {"ecdocustomsettingsmultiple",   s_ecdo},
    {"ecdocustomsettingssingle",     s_ecdo},
    {"export",                       s_ready},
    {"get",                          s_session},
    {"getecdocustom",                s_ecdo},
    {"getoutput",                    s_scan,                           s_stays,                       6},
    {"imageend",                     s_ready | s_scan},
    {"import",                       s_ready},
    {"interfaceclose",               ~0U,                              Ends(DRV_STATE_CLOSED),        1},
    {"interfaceopen",                In(DRV_STATE_CLOSED),             Begins(DRV_STATE_OPENED),      3},
    {"notifydevicestatus",           s_ready},
    {"reset",                        s_ready},
    {"resourcebegin",                s_ready},
    {"resourceend",                  s_ready},
    {"scanbegin",                    s_ready | s_scan | s_ui,          Begins(DRV_STATE_SCAN),        5},
    {"scanend",                      s_ready | s_scan,                 Ends(DRV_STATE_INITIALIZED),   4},
    {"scanrequeststop",              s_scan},
    {"sessionbegin",                 s_opened,                         Begins(DRV_STATE_INITIALIZED), 4},
    {"sessionbounce",                s_opened | s_session,             Ends(DRV_STATE_OPENED)},
    {"sessionend",                   s_opened | s_session,             Ends(DRV_STATE_OPENED),        3},
    {"set",                          s_ready},
    {"setocpbuttons",                s_ready},
    {"setupbegin",                   s_ready},
    {"setupend",                     s_ready},
    {"sortappconfig",                s_ready},
    {"sortmgrsend",                  s_ready},
    {"stampgraphicadd",              s_ready},
    {"stampgraphicdelete",           s_ready},
    {"twaindirect",                  s_ready},
    {"uibegin",                      s_ready,                          Begins(DRV_STATE_UI),          5},
    {"uiend",                        s_ready | s_scan | s_ui,          Ends(DRV_STATE_INITIALIZED),   4},
};
// clang-format on

CDrvCommandFsm::CDrvCommandFsm(CDrvGui& a_gui) : m_gui(a_gui)
{
    if (g_poslog != nullptr) {
        g_poslog->SetDsState(1);
    }
}

bool CDrvCommandFsm::CheckValidState(std::string_view a_task)
{
    m_pending = nullptr;
    const auto* const command = std::ranges::find_if(s_commands, [&](const DrvCommand& a_command) {
        return DrvHasElement(a_task, a_command.name);
    });
    if (command == std::end(s_commands)) {
        OS_LOG_ERROR("drvstate>>> CDrvCommandFsm::CheckValidState: The Xml command argument passed "
                     "does not contain a recognized Driver DLL command: %.*s",
                     static_cast<int>(a_task.size()), a_task.data());
        return true;
    }
    if ((command->states & In(m_state)) == 0) {
        OS_LOG_ERROR("drvstate>>> CDrvCommandFsm::CheckValidState: The Xml command <%.*s> is not "
                     "valid in the %s command state.",
                     static_cast<int>(command->name.size()), command->name.data(),
                     s_states[m_state]);
        return false;
    }
    m_pending = command;
    return true;
}

void CDrvCommandFsm::ChangeState(EOSSTS a_result)
{
    const DrvCommand* const command = std::exchange(m_pending, nullptr);
    if (command == nullptr) {
        return;
    }
    const std::string_view name = command->name;
    if (name == "uibegin") {
        m_isUi = true; // the window may be there although it said that it failed
    } else if (name == "uiend" || name == "sessionend" || name == "interfaceclose") {
        m_isUi = false;
    }

    const bool isPassed = a_result == OS_STS_SUCCESS;
    const EDRVSTATE before = m_state;
    if (command->lead.isAlways || (isPassed && command->lead.state != 0)) {
        m_state = command->lead.state;
    }
    const EDRVSTATE next = m_state;
    if (m_isUi && m_state == DRV_STATE_INITIALIZED) {
        m_state = DRV_STATE_UI;
    }
    OS_LOG_DEBUG("drvstate>>> %s-%d%s %s(%d) --> %s(%d)", isPassed ? "pass" : "fail", next,
                 next == m_state ? ":" : "!", s_states[before], before, s_states[m_state], m_state);
    ShowInLog(*command, isPassed);
    if (name == "uiend") {
        m_gui.Bounce();
    }
}

void CDrvCommandFsm::ShowInLog(const DrvCommand& a_command, bool a_isPassed) const
{
    const bool isBeginning = a_command.lead.state != 0 && !a_command.lead.isAlways;
    if (a_command.logState == 0 || (isBeginning && !a_isPassed) || g_poslog == nullptr) {
        return;
    }
    const bool isWithWindow = a_command.name == "scanend" && m_gui.Is(DRV_GUIACTION_GETUIVISIBLE);
    g_poslog->SetDsState(isWithWindow ? 5 : a_command.logState);
}
