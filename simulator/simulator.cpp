#include "simulator/simulator.h"

#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <filesystem>
#include <pthread.h>
#include <unistd.h>
#include <utility>

#include "os/file/resource/os_resourcedirectory.h"
#include "simulator/script.h"
#include "simulator/studio.h"
#include "simulator/xml.h"

namespace fs = std::filesystem;

// The driver may cancel a thread that seems to hang in here. It then ends where the script lets it
// wait, never in the middle of something.
class CancelGuard {
public:
    explicit CancelGuard(int a_state) { pthread_setcancelstate(a_state, &m_before); }
    ~CancelGuard() { pthread_setcancelstate(m_before, nullptr); }
    CancelGuard(const CancelGuard&) = delete;
    CancelGuard& operator=(const CancelGuard&) = delete;

private:
    int m_before = 0;
};

static void Pause(std::chrono::milliseconds a_time)
{
    if (a_time.count() > 0) {
        const CancelGuard mayCancel(PTHREAD_CANCEL_ENABLE);
        std::this_thread::sleep_for(a_time);
    }
}

// The library learns its model from the folder that it lies in, and what the model can do from the
// resources behind its own bytes.
Simulator::Simulator()
{
    Dl_info info = {};
    dladdr(reinterpret_cast<void*>(&DoTask), &info);
    const fs::path file = fs::absolute(info.dli_fname);
    m_device.model = file.parent_path().parent_path().filename();
    m_device.config = {{"model", m_device.model},
                       {"wire", "usb"},
                       {"serialnumber", "SIM00001"},
                       {"meterfirstscan", "2026/01/31 09:05:00.000"}};

    std::string library;
    OsResourceDirectory resources;
    if (ReadFile(file, &library) && resources.Read(library) == OS_STS_SUCCESS) {
        if (const OsResource* inquiry = resources.Find("INQUIRY")) {
            m_device.inquiry = inquiry->data;
        }
    }
}

Simulator::~Simulator()
{
    {
        const OsGuard guard(m_lock);
        m_hasEnded = true;
    }
    try {
        Close();
    } catch (const std::bad_alloc&) { // the images stay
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
    std::error_code ignored; // perhaps somebody has cleaned up
    fs::remove_all(folder, ignored);
}

// True when there is something to tell.
bool Simulator::CallForImages()
{
    if (m_device.scan.ShallCall(!m_device.isOnline)) {
        m_device.Notify("imageavailable", {});
    }
    return !m_device.calls.empty();
}

void Simulator::Run(const std::stop_token& a_stop)
{
    OsGuard guard(m_lock);
    Studio studio(m_device.model, m_device.folder);
    while (!a_stop.stop_requested()) {
        Shot shot;
        if (CallForImages()) {
            const Call call = std::move(m_device.calls.front());
            m_device.calls.pop_front();
            guard.Unlock();
            std::string text = call.text;
            call.callback.procedure(text.data(), nullptr);
            guard.Relock();
        } else if (m_device.isOnline && m_device.scan.Next(&m_device.feeder, &shot)) {
            guard.Unlock();
            Output image = studio.Make(shot);
            guard.Relock();
            m_device.scan.Add(shot, std::move(image));
        } else if (!CallForImages()) { // the end of the paper is news, too
            m_changed.WaitUntil(m_lock, m_device.scan.Due());
        }
    }
}

std::string Simulator::Envelope(std::string_view a_task, const Reply& a_reply)
{
    const size_t id = a_task.find(" id='");
    const unsigned long long asked = id == a_task.npos ? 0 : strtoull(&a_task[id + 5], nullptr, 10);
    const std::string body = Tag("reportstatus", Tag("status", a_reply.status)) + a_reply.reports;
    constexpr const char* format = "<task bytes='%020zu' id='%020llu' reply='%020llu'>";
    char start[128];
    const int length = snprintf(start, sizeof start, format, size_t{0}, 0ULL, 0ULL);
    constexpr std::string_view end = "</task>";
    snprintf(start, sizeof start, format, static_cast<size_t>(length) + body.size() + end.size(),
             static_cast<unsigned long long>(++m_replies), asked);
    return start + body + std::string(end);
}

const char* Simulator::Do(const char* a_task)
{
    const CancelGuard noCancel(PTHREAD_CANCEL_DISABLE);
    const std::string_view text = a_task == nullptr ? "" : a_task;
    const Element task = First(First(text).content);

    OsGuard guard(m_lock);
    m_reply.reset();
    const Wish wish = DoTaskLines(&m_device, task.name);
    guard.Unlock();
    Pause(wish.delay);
    guard.Relock();
    Reply reply = {wish.status, {}};
    if (wish.status.empty() && wish.reply.empty()) {
        reply = DoTask(&m_device, task.name, task.content);
    }
    m_device.Log("locks=" + std::to_string(m_device.locks) + " " + std::string(task.name) + " " +
                 reply.status + " " + std::string(task.content));

    if (m_device.isOpen && !m_hasEnded && !m_thread.joinable()) {
        m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
    }
    m_changed.NotifyAll();
    if (!m_device.isOpen && m_thread.joinable()) {
        guard.Unlock();
        Close();
        guard.Relock();
    }
    m_reply =
        std::make_unique<std::string>(wish.reply.empty() ? Envelope(text, reply) : wish.reply);
    return m_reply->c_str();
}

const char* Simulator::Control(const char* a_lines)
{
    const OsGuard guard(m_lock);
    m_fault = std::make_unique<std::string>(DoLines(&m_device, a_lines));
    m_changed.NotifyAll();
    return m_fault->c_str();
}
