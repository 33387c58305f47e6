// CDrvCommandFsm: which commands the driver obeys now, and where each of them leads it.

#pragma once

#include <string_view>

#include "os/base/os_status.h"

class CDrvGui;

enum EDRVSTATE : int {
    DRV_STATE_CLOSED = 1,
    DRV_STATE_OPENED = 2,
    DRV_STATE_INITIALIZED = 3, // a session has begun
    DRV_STATE_SCAN = 4,
    DRV_STATE_CALIBRATE = 5,
    DRV_STATE_DIAGNOSTIC = 6,
    DRV_STATE_DOWNLOAD = 7,
    DRV_STATE_ECDOCUSTOM = 8,
    DRV_STATE_UI = 9, // the settings window has the driver
    DRV_STATE_LAST = 10,
};

struct DrvCommand; // a row of the table of commands

// Whoever calls it holds the driver's task lock.
class CDrvCommandFsm {
public:
    explicit CDrvCommandFsm(CDrvGui& a_gui);

    EDRVSTATE GetCurrentState() const { return m_state; }
    // False for a command that isn't allowed now. One that the table doesn't have is, and leads
    // nowhere.
    bool CheckValidState(std::string_view a_task);
    // After the command that was checked last.
    void ChangeState(EOSSTS a_result);

private:
    void ShowInLog(const DrvCommand& a_command, bool a_isPassed) const;

    CDrvGui& m_gui;
    EDRVSTATE m_state = DRV_STATE_CLOSED;
    bool m_isUi = false;                   // <uibegin> came, and nothing that ends it
    const DrvCommand* m_pending = nullptr; // checked, and not yet done
};
