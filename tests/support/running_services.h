// RunningServices: starts the OS services in a temporary root folder, as in a driver.

#pragma once

#include "os/start/os_services.h"
#include "tests/support/installed_tree.h"

// The OS services run while this object exists. To pass arguments to them, set g_szOsXml before
// creating the object.
class RunningServices {
public:
    explicit RunningServices(const char* a_callerTable = nullptr)
    {
        OsServicesStart(a_callerTable);
    }
    ~RunningServices() { OsServicesStop(); }
    RunningServices(const RunningServices&) = delete;
    RunningServices& operator=(const RunningServices&) = delete;

    const TemporaryRoot& Tree() const { return m_tree; }

private:
    TemporaryRoot m_tree;
};
