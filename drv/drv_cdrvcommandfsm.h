// CDrvCommandFsm: the state machine of the driver. It determines which commands are allowed.

#pragma once

#include "drv/drv_command.h"

class CDrvGui;

// Keeps the state of the driver, which determines the allowed commands. Callers must hold the
// driver's task lock.
class CDrvCommandFsm {
public:
    explicit CDrvCommandFsm(CDrvGui& a_gui);

    EDRVSTATE GetCurrentState() const { return m_state; }
    static const char* GetName(int a_state);
    // Returns true if the command is allowed in the current state. Otherwise logs an error.
    bool IsAllowed(const DrvCommand& a_command) const;
    // Returns true if a_command ends the operation of a_state, such as a scan.
    //
    // <sessionend> can end two operations at once: a scan (DRV_STATE_SCAN) and the settings window
    // (DRV_STATE_UI), which can stay open during a scan.
    bool DoesCommandEndState(EDRVSTATE a_state, const DrvCommand& a_command) const;
    // Moves to the state that follows a_command. a_result is the result of the command.
    void ChangeState(const DrvCommand& a_command, EOSSTS a_result);
    // Moves to DRV_STATE_SCAN. Call this when a scan has started from the settings window, that is,
    // without <scanbegin>.
    void EnterScanState();

private:
    void UpdateTwainStateInLog(const DrvCommand& a_command, bool a_hasSucceeded) const;

    CDrvGui& m_gui;
    EDRVSTATE m_state = DRV_STATE_CLOSED;
    bool m_isSettingsWindowOpen = false; // the front end has opened the settings window
};
