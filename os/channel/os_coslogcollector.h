// COsLogCollector: one process gathers the log data of the others over a local TCP service.

#pragma once

#include <cstddef>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

class COsLogCollectorImpl;

class OS_EXPORT COsLogCollector {
public:
    // The path of the log file, or null for the configured log folder. Or another address for the
    // service: <ip>..</ip><port>..</port>
    explicit COsLogCollector(const char* a_text);
    ~COsLogCollector();

    EOSSTS Start(); // OS_STS_BUSY: another process collects
    void Stop();
    bool LockTest();
    EOSSTS Send(const char* a_logFile, const void* a_data, size_t a_size);
    const char* Show(bool a_print); // the status word

private:
    OsPtr<COsLogCollectorImpl> m_impl;
};
