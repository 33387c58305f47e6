// COsLogCollector: collects the log data of several processes. One process receives the data
// through a local TCP connection and writes the log files.

#pragma once

#include <cstddef>

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

class COsLogCollectorImpl;

class OS_EXPORT COsLogCollector {
public:
    // By default, processes send their log data to port 41114 of this computer. The process that
    // collects the data keeps a file in the configured log folder locked, to show that it is
    // running.
    //
    // a_text may be null, or change one of these defaults:
    // - If a_text is <ip>..</ip><port>..</port>, it sets another address and port.
    // - If a_text is the path of a log file, the locked file is in the folder of this log file.
    explicit COsLogCollector(const char* a_text);
    ~COsLogCollector();

    EOSSTS Start(); // returns OS_STS_BUSY if another process collects log data
    void Stop();
    bool LockTest(); // returns true if another process collects log data
    // Sends data to the process that collects log data, which appends the data to the file
    // a_logFile.
    EOSSTS Send(const char* a_logFile, const void* a_data, size_t a_size);
    // Returns "success" if this object collects log data, "notowner" if another process does, or
    // "notavailable" if no process does. If a_print is true, also prints a message about this to
    // the console.
    const char* Show(bool a_print);

private:
    OsPtr<COsLogCollectorImpl> m_impl;
};
