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

static bool DoesCommandEndSession(const DrvCommand& a_command)
{
    return a_command.stateInAnyCase == DRV_STATE_OPENED ||
           a_command.stateInAnyCase == DRV_STATE_CLOSED;
}

bool CDrvCommandFsm::DoesCommandEndState(EDRVSTATE a_state, const DrvCommand& a_command) const
{
    return (a_command.stateInAnyCase != 0 && a_state == m_state) ||
           (DoesCommandEndSession(a_command) && m_isSettingsWindowOpen && a_state == DRV_STATE_UI);
}

void CDrvCommandFsm::ChangeState(const DrvCommand& a_command, EOSSTS a_result)
{
    const std::string_view name = a_command.name;
    const bool isPassed = a_result == OS_STS_SUCCESS;
    if (name == "uibegin") {
        m_isSettingsWindowOpen = m_isSettingsWindowOpen || isPassed;
    } else if (name == "uiend" || DoesCommandEndSession(a_command)) {
        m_isSettingsWindowOpen = false;
    }

    const EDRVSTATE before = m_state;
    // `stateInAnyCase` has no effect while the driver is closed. Otherwise, <sessionend>, which is
    // allowed in all states, would change the state to DRV_STATE_OPENED.
    if (a_command.stateInAnyCase != 0 && before != DRV_STATE_CLOSED) {
        m_state = a_command.stateInAnyCase;
    } else if (a_command.stateAfterSuccess != 0 && isPassed) {
        m_state = a_command.stateAfterSuccess;
    }
    const EDRVSTATE next = m_state;
    if (m_isSettingsWindowOpen && m_state == DRV_STATE_INITIALIZED) {
        m_state = DRV_STATE_UI;
    }
    OS_LOG_DEBUG("drvstate>>> %s-%d%s %s(%d) --> %s(%d)", isPassed ? "pass" : "fail", next,
                 next == m_state ? ":" : "!", GetName(before), before, GetName(m_state), m_state);
    UpdateTwainStateInLog(a_command, isPassed);
    if (name == "uiend") {
        m_gui.Bounce();
    }
}

void CDrvCommandFsm::EnterScanState()
{
    if (m_state == DRV_STATE_UI) {
        ChangeState({.name = "scanbegin", .stateAfterSuccess = DRV_STATE_SCAN, .logState = 5},
                    OS_STS_SUCCESS);
    }
}

void CDrvCommandFsm::UpdateTwainStateInLog(const DrvCommand& a_command, bool a_hasSucceeded) const
{
    if (a_command.logState == 0 || (a_command.stateAfterSuccess != 0 && !a_hasSucceeded) ||
        g_poslog == nullptr) {
        return;
    }
    const bool isWithWindow = a_command.name == "scanend" && m_gui.IsVisible();
    g_poslog->SetDsState(isWithWindow ? 5 : a_command.logState);
}
