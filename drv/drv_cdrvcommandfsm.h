// CDrvCommandFsm: the state of the driver, which commands it obeys now, and where they lead it.

#pragma once

#include "drv/drv_command.h"

class CDrvGui;

// Whoever calls it holds the driver's task lock.
class CDrvCommandFsm {
public:
    explicit CDrvCommandFsm(CDrvGui& a_gui);

    EDRVSTATE GetCurrentState() const { return m_state; }
    static const char* GetName(int a_state);
    bool IsAllowed(const DrvCommand& a_command) const; // now
    // Whether it ends what goes on in a state. The settings window stays open beside a scan.
    bool IsLeaving(EDRVSTATE a_state, const DrvCommand& a_for) const;
    void ChangeState(const DrvCommand& a_command, EOSSTS a_result);
    void ScanFromWindow(); // the settings window needs no command for it

private:
    void ShowInLog(const DrvCommand& a_command, bool a_isPassed) const;

    CDrvGui& m_gui;
    EDRVSTATE m_state = DRV_STATE_CLOSED;
    bool m_isUi = false; // <uibegin> came, and nothing that ends it
};
