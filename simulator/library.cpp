#include "simulator/library.h"

#include <cstdio>
#include <cstdlib>
#include <pthread.h>
#include <thread>
#include <unistd.h>

#include "simulator/order.h"
#include "simulator/script.h"
#include "simulator/xml.h"
#include "tests/support/damage.h"

using namespace std::chrono_literals;

// Sets whether the current thread can be canceled, and restores the previous state at the end. The
// driver may cancel a thread that seems to hang in this library. Such a thread may only end during
// a delay that the script has requested, but not while it changes data.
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

Library::~Library() = default;

std::string Library::Envelope(std::string_view a_task, const Reply& a_reply)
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

const char* Library::Do(const char* a_task)
{
    const CancelGuard noCancel(PTHREAD_CANCEL_DISABLE);
    const std::string_view text = a_task == nullptr ? "" : a_task;
    const Element task = First(First(text).content);

    OsGuard guard(m_lock);
    Part& part = ThePart();
    m_reply.reset();
    const Wish wish = DoTaskLines(&part, task.name);
    if (wish.isHanging || wish.delay.count() > 0) {
        part.Log(std::string(task.name) + " waits");
        Settle(&guard); // starts callbacks that the script lines have requested
    }
    guard.Unlock();
    Pause(wish.delay);
    while (wish.isHanging && !part.isReleased) {
        std::this_thread::sleep_for(10ms);
    }
    guard.Relock();
    Reply reply = {wish.status, {}};
    if (!IsInOrder(part, task.name)) {
        reply.status = "invalidstate";
    } else if (wish.status.empty() && wish.reply.empty()) {
        reply = Work(task.name, task.content);
    }
    NoteTask(&part, task.name, reply.status);
    part.Log(part.State() + std::string(task.name) + " " + reply.status + " " +
             std::string(task.content));
    Settle(&guard);
    if (wish.isMute) {
        return nullptr;
    }
    m_reply =
        std::make_unique<std::string>(wish.reply.empty() ? Envelope(text, reply) : wish.reply);
    if (wish.faults != 0) {
        std::minstd_rand random(static_cast<unsigned>(wish.faults + m_replies));
        *m_reply = Damage(*m_reply, random);
    }
    return m_reply->c_str();
}

const char* Library::Control(const char* a_lines)
{
    OsGuard guard(m_lock);
    m_fault = std::make_unique<std::string>(DoLines(&ThePart(), a_lines));
    Settle(&guard);
    return m_fault->c_str();
}
