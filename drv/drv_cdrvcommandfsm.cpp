// CDrvCommandFsm: the transitions between the states of the driver.

#include "drv/drv_cdrvcommandfsm.h"

#include <iterator>

#include "drv/window/drv_cdrvgui.h"
#include "os/base/os_coslog.h"

const char* CDrvCommandFsm::GetName(int a_state)
{
    static constexpr const char* s_states[] = {
        "*",         "Closed",     "Opened",   "Initialized", "Scan",
        "Calibrate", "Diagnostic", "Download", "Ecdocustom",  "UI",
    };
    static_assert(std::size(s_states) == DRV_STATE_LAST);
    return s_states[a_state];
}

CDrvCommandFsm::CDrvCommandFsm(CDrvGui& a_gui) : m_gui(a_gui)
{
    if (g_poslog != nullptr) {
        g_poslog->SetDsState(1);
    }
}

bool CDrvCommandFsm::IsAllowed(const DrvCommand& a_command) const
{
    if ((a_command.states & (1U << m_state)) != 0) {
        return true;
    }
    OS_LOG_ERROR("drvstate>>> CDrvCommandFsm::CheckValidState: The Xml command <%.*s> is not "
                 "valid in the %s command state.",
                 static_cast<int>(a_command.name.size()), a_command.name.data(), GetName(m_state));
    return false;
}

static bool IsSessionOver(const DrvCommand& a_command)
{
    return a_command.leadsAlwaysTo == DRV_STATE_OPENED ||
           a_command.leadsAlwaysTo == DRV_STATE_CLOSED;
}

bool CDrvCommandFsm::IsLeaving(EDRVSTATE a_state, const DrvCommand& a_for) const
{
    return (a_for.leadsAlwaysTo != 0 && a_state == m_state) ||
           (IsSessionOver(a_for) && m_isUi && a_state == DRV_STATE_UI);
}

void CDrvCommandFsm::ChangeState(const DrvCommand& a_command, EOSSTS a_result)
{
    const std::string_view name = a_command.name;
    const bool isPassed = a_result == OS_STS_SUCCESS;
    if (name == "uibegin") {
        m_isUi = m_isUi || isPassed;
    } else if (name == "uiend" || IsSessionOver(a_command)) {
        m_isUi = false;
    }

    const EDRVSTATE before = m_state;
    // While the driver is closed, only <interfaceopen> changes the state. This command uses
    // `leadsTo`.
    if (a_command.leadsAlwaysTo != 0 && before != DRV_STATE_CLOSED) {
        m_state = a_command.leadsAlwaysTo;
    } else if (a_command.leadsTo != 0 && isPassed) {
        m_state = a_command.leadsTo;
    }
    const EDRVSTATE next = m_state;
    if (m_isUi && m_state == DRV_STATE_INITIALIZED) {
        m_state = DRV_STATE_UI;
    }
    OS_LOG_DEBUG("drvstate>>> %s-%d%s %s(%d) --> %s(%d)", isPassed ? "pass" : "fail", next,
                 next == m_state ? ":" : "!", GetName(before), before, GetName(m_state), m_state);
    ShowInLog(a_command, isPassed);
    if (name == "uiend") {
        m_gui.Bounce();
    }
}

void CDrvCommandFsm::ScanFromWindow()
{
    if (m_state == DRV_STATE_UI) {
        ChangeState({.name = "scanbegin", .leadsTo = DRV_STATE_SCAN, .logState = 5},
                    OS_STS_SUCCESS);
    }
}

void CDrvCommandFsm::ShowInLog(const DrvCommand& a_command, bool a_isPassed) const
{
    if (a_command.logState == 0 || (a_command.leadsTo != 0 && !a_isPassed) || g_poslog == nullptr) {
        return;
    }
    const bool isWithWindow = a_command.name == "scanend" && m_gui.IsVisible();
    g_poslog->SetDsState(isWithWindow ? 5 : a_command.logState);
}
