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
    // a_text is null for the defaults, or one of these texts:
    // - <ip>..</ip><port>..</port>: the address and port to which processes send their log data. By
    //   default, they use port 41114 of this computer.
    // - The path of a log file: the process that collects the data creates its lock file in the
    //   folder of this log file. By default, it uses the configured log folder.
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
