// The OS services, running in an installed tree of their own as they do in a driver.

#pragma once

#include "os/start/os_services.h"
#include "tests/support/installed_tree.h"

// Everything that works through g_poslog, g_posmem, g_poscfg... can be tested while one lives:
// as a member of a fixture, or as its base class. Arguments of its own go into g_szOsXml before.
class RunningServices {
public:
    explicit RunningServices(const char* a_callerTable = nullptr)
    {
        OsServicesStart(a_callerTable);
    }
    ~RunningServices() { OsServicesStop(); }
    RunningServices(const RunningServices&) = delete;
    RunningServices& operator=(const RunningServices&) = delete;

    const InstalledTree& Tree() const { return m_tree; }

private:
    InstalledTree m_tree;
};
