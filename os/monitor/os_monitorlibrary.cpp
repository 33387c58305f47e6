#include "os/monitor/os_monitorlibrary.h"

#include <cxxabi.h>

#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

bool OsMonitorLibrary::Load(const std::string& a_path, const char* a_entry)
{
    const OsGuard guard(m_lock);
    if (m_isLoaded || m_file.SharedLibraryLoad(a_path.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: Device LoadLibrary "
                     "<%s>, could not find or load DLL file...",
                     a_path.c_str());
        return false;
    }
    m_entry = reinterpret_cast<decltype(m_entry)>(m_file.SharedLibraryGetProc(a_entry));
    if (m_entry == nullptr) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: Unabled to load the "
                     "%s for the library",
                     a_entry);
        m_file.SharedLibraryFree();
        return false;
    }
    m_isLoaded = true;
    return true;
}

void OsMonitorLibrary::Unload()
{
    const OsGuard guard(m_lock);
    if (m_isLoaded && !m_isHanging) {
        m_isLoaded = false;
        m_entry = nullptr;
        m_file.SharedLibraryFree();
    }
}

std::string OsMonitorLibrary::Send(const std::string& a_task)
{
    const char* const failure = COsXmlTask::ReportStatusFail();
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<OSVUS2DRV>%s</OSVUS2DRV>", a_task.c_str());
    std::string reply = failure;
    const OsGuard guard(m_lock);
    if (m_entry == nullptr || m_isHanging) {
        OS_LOG_ERROR("scannerentry is null...");
        return reply;
    }
    m_isHanging = true; // until it has come back
    try {
        const OsMayCancel foreign;
        reply = OsStrOr(m_entry(a_task.c_str()), failure);
    } catch (...) {
        if (abi::__cxa_current_exception_type() == nullptr) {
            throw; // no error, but the end of this thread
        }
        OS_LOG_SEVERE("scannerentry crashed...");
    }
    m_isHanging = false;
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2OSVUS>%s</DRV2OSVUS>", reply.c_str());
    return reply;
}

std::string OsMonitorLibrary::DeviceEntry(std::string_view a_content, int a_attempts, int a_pause)
{
    constexpr size_t envelope = 0x1000;
    COsXmlTask task(nullptr, a_content.size() + envelope);
    task.StartTask(++m_taskId, 0, nullptr);
    task.AddPassThrough(a_content.data(), a_content.size(), 0);
    task.FinalizeTask();
    for (int attempt = 1;; ++attempt) {
        std::string reply = Send(task.GetTaskBuffer());
        if (attempt >= a_attempts || OsXmlReply(reply).status != "busy") {
            return reply;
        }
        COsTime::Sleep(a_pause, OS_SOURCE, __LINE__);
    }
}
