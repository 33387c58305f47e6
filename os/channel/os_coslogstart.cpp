// The log's part in collecting the lines of other processes.

#include "os/base/os_coslogimpl.h"
#include "os/channel/os_coslogcollector.h"

// Only one process of all collects; the others are told so, and go on without.
void COsLogImpl::StartCollector(const std::string& a_path)
{
    if (m_collector != nullptr) {
        return;
    }
    OsPtr<COsLogCollector> collector = OS_NEW(COsLogCollector, a_path.c_str());
    if (collector != nullptr && collector->Start() == OS_STS_SUCCESS) {
        m_collector = std::move(collector);
    }
}
