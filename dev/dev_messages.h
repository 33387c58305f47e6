// What the device session tells people.

#pragma once

#include <atomic>
#include <string>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

class DevMessages {
public:
    void Register(DevMessageProc a_procedure) { m_procedure = a_procedure; }
    void Show(EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text = nullptr, int a_value = 0,
              EDEVBUTTONS a_buttons = DEV_BUTTONS_NONE) const
    {
        if (const DevMessageProc procedure = m_procedure) {
            procedure(a_dialog, a_message, a_text, a_value, a_buttons);
        }
    }

    // For callers that ask what went wrong.
    void SetLastError(const char* a_text)
    {
        const OsGuard guard(m_lock);
        m_lastError = a_text;
    }
    std::string GetLastError()
    {
        const OsGuard guard(m_lock);
        return m_lastError;
    }

private:
    std::atomic<DevMessageProc> m_procedure = nullptr;
    OsMutex m_lock;
    std::string m_lastError OS_GUARDED_BY(m_lock);
};
