// Defines COsLogImpl::StartLogCollector. The other functions of COsLogImpl are in os/base, but
// files in that folder must not include the header of the log collector.

#include "os/base/os_coslogimpl.h"
#include "os/channel/os_coslogcollector.h"

// Only one process at a time collects log data. If another process already does, this process
// continues without a log collector.
void COsLogImpl::StartLogCollector(const std::string& a_logPath)
{
    if (m_collector != nullptr) {
        return;
    }
    OsPtr<COsLogCollector> collector = OS_NEW(COsLogCollector, a_logPath.c_str());
    if (collector != nullptr && collector->Start() == OS_STS_SUCCESS) {
        m_collector = std::move(collector);
    }
}
