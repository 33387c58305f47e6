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

// Sets whether the current thread can be cancelled. The destructor restores the previous state. The
// driver may cancel a thread that seems to hang, but not while the thread changes data.
class CancelStateScope {
public:
    explicit CancelStateScope(int a_cancelState)
    {
        pthread_setcancelstate(a_cancelState, &m_previousState);
    }
    ~CancelStateScope() { pthread_setcancelstate(m_previousState, nullptr); }
    CancelStateScope(const CancelStateScope&) = delete;
    CancelStateScope& operator=(const CancelStateScope&) = delete;

private:
    int m_previousState = 0;
};

static void Pause(std::chrono::milliseconds a_time)
{
    if (a_time.count() > 0) {
        const CancelStateScope mayCancel(PTHREAD_CANCEL_ENABLE);
        std::this_thread::sleep_for(a_time);
    }
}

Library::~Library() = default;

std::string Library::CreateReplyXml(std::string_view a_taskXml, const Reply& a_reply)
{
    const size_t id = a_taskXml.find(" id='");
    const unsigned long long asked =
        id == a_taskXml.npos ? 0 : strtoull(&a_taskXml[id + 5], nullptr, 10);
    const std::string body =
        CreateElement("reportstatus", CreateElement("status", a_reply.status)) + a_reply.reports;
    constexpr const char* format = "<task bytes='%020zu' id='%020llu' reply='%020llu'>";
    char start[128];
    const int length = snprintf(start, sizeof start, format, size_t{0}, 0ULL, 0ULL);
    constexpr std::string_view end = "</task>";
    snprintf(start, sizeof start, format, static_cast<size_t>(length) + body.size() + end.size(),
             static_cast<unsigned long long>(++m_replyCount), asked);
    return start + body + std::string(end);
}

const char* Library::ProcessTask(const char* a_task)
{
    const CancelStateScope noCancel(PTHREAD_CANCEL_DISABLE);
    const std::string_view text = a_task == nullptr ? "" : a_task;
    const Element task = ParseFirstElement(ParseFirstElement(text).content);

    OsGuard guard(m_lock);
    ComponentState& part = GetComponentState();
    m_reply.reset();
    const ScriptEffects effects = ExecuteScriptLinesForCommand(&part, task.name);
    if (effects.isHanging || effects.delay.count() > 0) {
        part.Log(std::string(task.name) + " waits");
        OnStateChanged(&guard); // starts callbacks that the script lines have requested
    }
    guard.Unlock();
    Pause(effects.delay);
    while (effects.isHanging && !part.isReleased) {
        std::this_thread::sleep_for(10ms);
    }
    guard.Relock();
    Reply reply = {effects.status, {}};
    if (!IsCommandAllowed(part, task.name)) {
        reply.status = "invalidstate";
    } else if (effects.status.empty() && effects.reply.empty()) {
        reply = ExecuteCommand(task.name, task.content);
    }
    UpdateStartedStates(&part, task.name, reply.status);
    part.Log(part.DescribeState() + std::string(task.name) + " " + reply.status + " " +
             std::string(task.content));
    OnStateChanged(&guard);
    if (effects.isWithoutReply) {
        return nullptr;
    }
    m_reply = std::make_unique<std::string>(effects.reply.empty() ? CreateReplyXml(text, reply)
                                                                  : effects.reply);
    if (effects.faultSeed != 0) {
        std::minstd_rand random(static_cast<unsigned>(effects.faultSeed + m_replyCount));
        *m_reply = DamageText(*m_reply, random);
    }
    return m_reply->c_str();
}

const char* Library::ExecuteScript(const char* a_lines)
{
    OsGuard guard(m_lock);
    m_scriptError =
        std::make_unique<std::string>(ExecuteScriptLines(&GetComponentState(), a_lines));
    OnStateChanged(&guard);
    return m_scriptError->c_str();
}
