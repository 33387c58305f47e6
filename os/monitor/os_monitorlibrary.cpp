#include "os/monitor/os_monitorlibrary.h"

#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

bool OsMonitorLibrary::Load(const std::string& a_path, const char* a_entry)
{
    const OsGuard guard(m_lock);
    if (m_isLoaded || m_library.Load(a_path) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: Device LoadLibrary "
                     "<%s>, could not find or load DLL file...",
                     a_path.c_str());
        return false;
    }
    if (!m_library.FindTaskFunction(a_entry)) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: Unabled to load the "
                     "%s for the library",
                     a_entry);
        return false;
    }
    m_isLoaded = true;
    return true;
}

void OsMonitorLibrary::Unload()
{
    const OsGuard guard(m_lock);
    if (m_isLoaded && !IsTaskRunning()) {
        m_isLoaded = false;
        m_library.Unload();
    }
}

std::string OsMonitorLibrary::Send(const std::string& a_task)
{
    const char* const failure = COsXmlTask::ReportStatusFail();
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<OSVUS2DRV>%s</OSVUS2DRV>", a_task.c_str());
    const OsGuard guard(m_lock);
    if (!m_isLoaded || IsTaskRunning()) {
        OS_LOG_ERROR("scannerentry is null...");
        return failure;
    }
    std::string reply;
    if (!m_library.SendTask(a_task.c_str(), &reply)) {
        OS_LOG_SEVERE("scannerentry crashed...");
    }
    if (reply.empty()) {
        reply = failure;
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2OSVUS>%s</DRV2OSVUS>", reply.c_str());
    return reply;
}

std::string OsMonitorLibrary::DeviceEntry(std::string_view a_content, int a_maxAttempts,
                                          int a_pauseMs)
{
    constexpr size_t envelope = 0x1000;
    COsXmlTask task(nullptr, a_content.size() + envelope);
    task.StartTask(++m_taskId, 0, nullptr);
    task.AddPassThrough(a_content.data(), a_content.size(), 0);
    task.FinalizeTask();
    for (int attempt = 1;; ++attempt) {
        std::string reply = Send(task.GetTaskBuffer());
        if (attempt >= a_maxAttempts || OsXmlReply(reply).status != "busy") {
            return reply;
        }
        COsTime::Sleep(a_pauseMs, OS_SOURCE, __LINE__);
    }
}
