#include "simulator/simulator.h"

#include <algorithm>
#include <dlfcn.h>
#include <filesystem>
#include <unistd.h>
#include <utility>

#include "os/base/memory/os_mappedfile.h"
#include "os/file/resource/os_resourcedirectory.h"
#include "simulator/script.h"
#include "simulator/studio.h"
#include "simulator/tasks.h"

using namespace std::chrono_literals;
namespace fs = std::filesystem;

// The model is the name of the folder above the library's folder. The description of the model is a
// resource that is appended to the library's file.
Simulator::Simulator()
{
    Dl_info info = {};
    dladdr(reinterpret_cast<void*>(&ExecuteDeviceCommand), &info);
    const fs::path file = fs::absolute(info.dli_fname);
    m_device.name = m_device.model = file.parent_path().parent_path().filename();
    m_device.config = {{"model", m_device.model},
                       {"wire", "usb"},
                       {"serialnumber", "SIM00001"},
                       {"meterfirstscan", "2026/01/31 09:05:00.000"}};

    const OsMappedFile library(OsFd{open(file.c_str(), O_RDONLY | O_CLOEXEC)});
    OsResourceDirectory resources;
    if (resources.Read(library.GetContent()) == OS_STS_SUCCESS) {
        if (const OsResource* inquiry = resources.Find("INQUIRY")) {
            m_device.inquiry = inquiry->data;
        }
    }
}

Simulator::~Simulator()
{
    if (getpid() != m_process) { // this is a forked child, and everything belongs to its parent
        new (&m_thread) std::jthread;
        new (&m_afterCloseThread) std::jthread;
        new (&m_changed) OsCondition; // its destructor would wait for the parent's threads
        return;
    }
    {
        const OsGuard guard(m_lock);
        m_hasEnded = true;
    }
    try {
        Close();
    } catch (const std::bad_alloc&) { // the image files then remain
    }
    const OsGuard guard(m_lock);
    if (m_device.log >= 0) {
        close(m_device.log);
    }
}

void Simulator::Close()
{
    OsGuard guard(m_lock);
    std::jthread thread = std::move(m_thread);
    const std::string folder = std::exchange(m_device.folder, {});
    thread.request_stop();
    m_changed.NotifyAll();
    guard.Unlock();

    if (thread.joinable()) {
        thread.join();
    }
    std::error_code ignored; // the folder may have been deleted already
    fs::remove_all(folder, ignored);
}

bool Simulator::QueueImageCallback()
{
    if (std::chrono::steady_clock::now() >= m_device.onlineAgainTime) {
        ExecuteScriptLines(&m_device, "online");
    }
    if (m_device.scan.ShouldCallWaitingDriver(!m_device.isOnline)) {
        m_device.QueueCallbackToDriver("imageavailable", {});
    }
    return !m_device.pendingCalls.empty();
}

void Simulator::Run(const std::stop_token& a_stop)
{
    OsGuard guard(m_lock);
    ImageFactory studio(m_device.model, m_device.folder);
    while (!a_stop.stop_requested()) {
        ImageRequest request;
        if (QueueImageCallback()) {
            const PendingCall call = std::move(m_device.pendingCalls.front());
            m_device.pendingCalls.pop_front();
            guard.Unlock();
            std::string text = call.text;
            call.callback.procedure(text.data(), nullptr);
            guard.Relock();
        } else if (m_device.isOnline && m_device.scan.Next(&m_device.feeder, &request)) {
            guard.Unlock();
            Output image = studio.CreateImage(request);
            guard.Relock();
            m_device.scan.Add(request, std::move(image));
        } else if (!QueueImageCallback()) { // scan.Next() may have added a status for the driver
            m_changed.WaitUntil(
                m_lock, std::min(m_device.scan.GetNextSheetTime(), m_device.onlineAgainTime));
        }
    }
}

Reply Simulator::ExecuteCommand(std::string_view a_command, std::string_view a_content)
{
    return ExecuteDeviceCommand(&m_device, a_command, a_content);
}

void Simulator::OnStateChanged(OsGuard<OsMutex>* a_guard)
{
    m_process = getpid();
    const bool hasWork = m_device.scan.IsFeeding() || !m_device.pendingCalls.empty() ||
                         m_device.onlineAgainTime != std::chrono::steady_clock::time_point::max();
    if (hasWork && m_device.isOpen && !m_hasEnded && !m_thread.joinable()) {
        m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
    }
    m_changed.NotifyAll();
    if (!m_device.isOpen && !m_device.pendingCalls.empty()) {
        m_afterCloseThread =
            std::jthread([calls = std::exchange(m_device.pendingCalls, {})]() mutable {
                std::this_thread::sleep_for(20ms);
                for (PendingCall& call : calls) {
                    call.callback.procedure(call.text.data(), nullptr);
                }
            });
    }
    if (!m_device.isOpen && !m_device.folder.empty()) {
        a_guard->Unlock();
        Close();
        a_guard->Relock();
    }
}
