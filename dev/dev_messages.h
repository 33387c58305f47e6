// DevMessages: shows messages of the device session to the user, and stores the last error.

#pragma once

#include <string>

#include "dev/dev_cdev.h"
#include "os/base/os_mutex.h"

// Shows messages to the user, and stores the text of the last error. Any thread may call these
// functions.
class DevMessages {
public:
    explicit DevMessages(const DevDriverCallbacks& a_driver) : m_driver(a_driver) {}
    // Shows a message to the user and returns immediately. See DevDriverCallbacks::showMessage.
    void Show(EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text = nullptr,
              int a_value = 0) const
    {
        if (m_driver.showMessage) {
            m_driver.showMessage(a_dialog, a_message, a_text, a_value);
        }
    }

    // Stores a text that explains to the user why an operation has failed.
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
    const DevDriverCallbacks& m_driver;
    OsMutex m_lock;
    std::string m_lastError OS_GUARDED_BY(m_lock);
};
