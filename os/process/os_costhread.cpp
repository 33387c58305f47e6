// Starts and stops threads, and sends them commands.

#include "os/process/os_costhread.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <cxxabi.h>
#include <memory>
#include <optional>
#include <pthread.h>
#include <string>
#include <system_error>
#include <thread>
#include <tuple>

#include "os/base/os_costime.h"
#include "os/base/os_mutex.h"
#include "os/base/os_threadid.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/process/os_cosprocess.h"
#include "os/process/os_cosspawn.h"
#include "os/process/os_cossync.h"
#include "os/process/os_processend.h"

using namespace std::chrono_literals;
using Milliseconds = std::chrono::milliseconds;

namespace {

constexpr Milliseconds s_startLimit = 5s;
constexpr Milliseconds s_cancelLimit = 2s; // time for a cancelled thread to end
constexpr int s_stopMilliseconds = 30'000;
constexpr int s_joinMilliseconds = 70'000;

// The data that a thread shares with its COsThread object. Both own the record. So a thread that
// can't be ended can still use the record after the COsThread object has been deleted.
struct ThreadRecord {
    ThreadRecord()
    {
        std::ignore = event.EventCreate(nullptr); // COsThreadImpl::Start detects a failure
    }
    // Waits until a_isMet returns true. Returns false if that takes longer than a_limit.
    template <class Condition>
    bool WaitUntil(Milliseconds a_limit, Condition a_isMet)
    {
        const auto end = std::chrono::steady_clock::now() + a_limit;
        const OsGuard guard(mutex);
        while (!a_isMet()) {
            if (!changed.WaitUntil(mutex, end)) {
                return a_isMet();
            }
        }
        return true;
    }

    std::string name;
    OsThreadProc procedure = nullptr;
    void* arg = nullptr;
    COsSync event;
    std::atomic<EOSTHREADCMD> command{OS_THREADCMD_RUN};
    std::atomic<EOSTHREADSTATE> state{OS_THREADSTATE_ENDED};
    std::atomic<uint64_t> id{0}; // the system's id of the current or previous thread
    std::atomic<int> userStatus{0};
    std::atomic<bool> isStuck{false}; // the thread can't be ended; Stop no longer waits for it

    OsMutex mutex; // locked to change a value for which a thread may be waiting
    OsCondition changed;
    // The status that the thread has passed to ReportReady.
    std::atomic<std::optional<EOSSTS>> report;
};

// Returns the name of a thread for the log: the time of its start, and a_name.
std::string CreateLogName(const char* a_name)
{
    const OsTimeRecord now = OsLocalTime();
    char time[32];
    COsString::SStrPrintf(time, sizeof(time), "%02d-%02d:%02d:%02d.%03d-", now.day, now.hour,
                          now.minute, now.second, now.milliseconds);
    return std::string(time) + OsStrOrDefault(a_name, "(noname)");
}

// Marks the thread as ended when this object is destroyed. The object is also destroyed if the
// thread calls Exit or is cancelled.
class ThreadEndMarker {
public:
    explicit ThreadEndMarker(ThreadRecord& a_record) : m_record(a_record) {}
    ~ThreadEndMarker()
    {
        const OsGuard guard(m_record.mutex);
        m_record.state = OS_THREADSTATE_ENDED;
        m_record.changed.NotifyAll();
    }

private:
    ThreadRecord& m_record;
};

// Calls the procedure of the thread. If it throws an exception, only the thread ends, not the
// process.
void CallProcedure(const ThreadRecord& a_record, COsThread* a_thread)
{
    try {
        a_record.procedure(a_thread);
    } catch (...) {
        if (abi::__cxa_current_exception_type() == nullptr) {
            // The C library has thrown this exception to end the thread, after a call of Exit or a
            // cancellation. It must be rethrown.
            throw;
        }
        OS_LOG_SEVERE("thr>>> thread crash detected...<%s>", a_record.name.c_str());
    }
}

void RunThread(const std::shared_ptr<ThreadRecord>& a_record, COsThread* a_thread)
{
    // From now on, the thread can be cancelled only while it has an OsAllowCancelScope.
    pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
    g_isCOsThread = true;
    ThreadRecord& record = *a_record;
    const ThreadEndMarker end(record);
    OsApplyCpuAffinityToThisThread();
    {
        const OsGuard guard(record.mutex);
        record.id = COsThread::GetThreadId();
        record.changed.NotifyAll();
    }
    OS_LOG_DEBUG("thr>>> new thread starting...");
    CallProcedure(record, a_thread);
}

} // namespace

class COsThreadImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posthreadimpl is null...";

    ~COsThreadImpl();

    EOSSTS Start(COsThread* a_thread, const char* a_name, OsThreadProc a_procedure, void* a_arg);
    EOSSTS StartAndWait(COsThread* a_thread, const char* a_name, OsThreadProc a_procedure,
                        void* a_arg, int a_startTimeoutMs);
    EOSSTS Stop(bool a_ignoreSelf, int a_milliseconds); // always returns OS_STS_SUCCESS
    EOSSTS ThreadWait(int a_milliseconds);
    void Exit();
    void ReportReady(EOSSTS a_startStatus);
    EOSSTS SetCommand(EOSTHREADCMD a_command, bool a_signal);
    void SetEvent(int a_set);
    EOSSTS WaitForEvent(int a_milliseconds, const char* a_file, int a_line);

    void* GetArg() const { return m_record->arg; }
    EOSTHREADCMD GetCommand() const { return m_record->command; }
    EOSTHREADSTATE GetState() const { return m_record->state; }
    int GetStatus() const { return IsRunning() && COsThread::IsThreadRunning(GetId()) ? 2 : 1; }
    uint64_t GetId() const { return m_record->id; }
    int GetUserStatus() const { return m_record->userStatus; }
    void SetUserStatus(int a_value) { m_record->userStatus = a_value; }

private:
    bool IsRunning() const { return GetState() == OS_THREADSTATE_RUNNING; }
    bool IsCallingThread() const { return IsRunning() && GetId() == COsThread::GetThreadId(); }
    bool WaitForEnd(Milliseconds a_limit);
    void Cancel();
    void Join();

    const std::shared_ptr<ThreadRecord> m_record = std::make_shared<ThreadRecord>();
    OsMutex m_threadMutex;
    std::thread m_thread OS_GUARDED_BY(m_threadMutex);
};

COsThreadImpl::~COsThreadImpl()
{
    std::ignore = Stop(true, s_stopMilliseconds);
    const OsGuard guard(m_threadMutex);
    if (m_thread.joinable()) {
        m_thread.detach();
    }
}

EOSSTS COsThreadImpl::Start(COsThread* a_thread, const char* a_name, OsThreadProc a_procedure,
                            void* a_arg)
{
    const std::string name = CreateLogName(a_name);
    if (a_procedure == nullptr) {
        OS_LOG_ERROR("thr>>> a_osthreadproc is NULL...<%s>", name.c_str());
        return OS_STS_BADARGUMENT;
    }
    if (IsRunning()) {
        OS_LOG_SEVERE("thr>>> you're already running this thread...<%s>", name.c_str());
        return OS_STS_FAILED;
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "thr>>> starting <%s>", name.c_str());
    Join(); // releases a previous thread that has ended by itself
    ThreadRecord& record = *m_record;
    if (record.event.EventReset() != OS_STS_SUCCESS) {
        OS_LOG_ERROR("thr>>> EventCreate failed...");
        return OS_STS_FAILED;
    }
    record.name = name;
    record.procedure = a_procedure;
    record.arg = a_arg;
    record.command = OS_THREADCMD_RUN;
    record.report = std::nullopt;
    record.id = 0;
    record.isStuck = false;
    record.state = OS_THREADSTATE_RUNNING;
    try {
        const OsGuard guard(m_threadMutex);
        const OsBlockEndingSignalsScope signals;
        m_thread = std::thread(RunThread, m_record, a_thread);
    } catch (const std::exception& error) { // too many threads, or no memory
        const auto* const refusal = dynamic_cast<const std::system_error*>(&error);
        OS_LOG_ERROR("thr>>> pthread_create failed...%d",
                     refusal == nullptr ? ENOMEM : refusal->code().value());
        record.state = OS_THREADSTATE_ENDED;
        return OS_STS_FAILED;
    }

    if (!record.WaitUntil(s_startLimit, [&record] { return record.id != 0; })) {
        OS_LOG_ERROR("thr>>> pthread_create failed...%d %d", 0,
                     static_cast<int>(s_startLimit.count()));
        std::ignore = Stop(true, s_joinMilliseconds);
        return OS_STS_FAILED;
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "thr>>> id:%llu name:<%s>",
           static_cast<unsigned long long>(GetId()), name.c_str());
    return OS_STS_SUCCESS;
}

EOSSTS COsThreadImpl::StartAndWait(COsThread* a_thread, const char* a_name,
                                   OsThreadProc a_procedure, void* a_arg, int a_startTimeoutMs)
{
    if (const EOSSTS status = Start(a_thread, a_name, a_procedure, a_arg);
        status != OS_STS_SUCCESS) {
        return status;
    }
    ThreadRecord& record = *m_record;
    const bool isDecided = record.WaitUntil(Milliseconds(a_startTimeoutMs), [this, &record] {
        return record.report.load().has_value() || !IsRunning();
    });
    const EOSSTS status = isDecided ? record.report.load().value_or(OS_STS_FAILED) : OS_STS_TIMEOUT;
    if (status != OS_STS_SUCCESS) {
        std::ignore = Stop(true, s_stopMilliseconds);
    }
    return status;
}

void COsThreadImpl::ReportReady(EOSSTS a_startStatus)
{
    const OsGuard guard(m_record->mutex);
    m_record->report = a_startStatus;
    m_record->changed.NotifyAll();
}

bool COsThreadImpl::WaitForEnd(Milliseconds a_limit)
{
    return m_record->WaitUntil(a_limit, [this] { return !IsRunning(); });
}

// Releases the resources of a thread that has ended.
void COsThreadImpl::Join()
{
    std::thread thread;
    {
        const OsGuard guard(m_threadMutex);
        thread.swap(m_thread);
    }
    if (thread.joinable()) {
        thread.join();
    }
}

void COsThreadImpl::Cancel()
{
    const OsGuard guard(m_threadMutex);
    if (m_thread.joinable()) {
        pthread_cancel(m_thread.native_handle());
    }
}

EOSSTS COsThreadImpl::Stop(bool a_ignoreSelf, int a_milliseconds)
{
    ThreadRecord& record = *m_record;
    if (IsCallingThread()) {
        if (a_ignoreSelf) {
            OS_LOG_DEBUG("thr>>> ignoring request to stop ourselves (this is okay)...<%s>",
                         record.name.c_str());
            return OS_STS_SUCCESS;
        }
        OS_LOG_SEVERE("thr>>> stop called from thread it's stopping (bad programmer)...<%s>",
                      record.name.c_str());
        Exit();
    }
    if (IsRunning() && record.isStuck) {
        return OS_STS_SUCCESS;
    }
    if (IsRunning()) {
        OS_LOG_DEBUG("thr>>> stopping...<%s>", record.name.c_str());
        record.command = OS_THREADCMD_HALT;
        std::ignore = record.event.EventSet(); // if this fails, the thread is cancelled below
        if (!WaitForEnd(Milliseconds(a_milliseconds))) {
            OS_LOG_ERROR("thr>>> something is wrong, a thread we asked to stop isn't terminating, "
                         "so we're terminating it...<%s> %d %d",
                         record.name.c_str(), record.state.load(), 0);
            Cancel();
            if (!WaitForEnd(s_cancelLimit)) {
                OS_LOG_SEVERE("thr>>> it can't be terminated either...<%s>", record.name.c_str());
                record.isStuck = true;
                return OS_STS_SUCCESS;
            }
        }
    }
    Join();
    record.command = OS_THREADCMD_RUN;
    return OS_STS_SUCCESS;
}

EOSSTS COsThreadImpl::ThreadWait(int a_milliseconds)
{
    constexpr Milliseconds forever(999'999'999);
    if (a_milliseconds == 0 ||
        !WaitForEnd(a_milliseconds < 0 ? forever : Milliseconds(a_milliseconds))) {
        return OS_STS_TIMEOUT;
    }
    return Stop(false, s_joinMilliseconds);
}

void COsThreadImpl::Exit()
{
    if (!IsCallingThread()) {
        OS_LOG_SEVERE("thr>>> bad exit attempt...<%s> %llu %llu", m_record->name.c_str(),
                      static_cast<unsigned long long>(COsThread::GetThreadId()),
                      static_cast<unsigned long long>(GetId()));
        return;
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "thr>>> Exiting...<%s>", m_record->name.c_str());
    pthread_exit(nullptr);
}

EOSSTS COsThreadImpl::SetCommand(EOSTHREADCMD a_command, bool a_signal)
{
    if (!a_signal) {
        m_record->command = a_command;
        return OS_STS_SUCCESS;
    }
    if (!IsRunning()) {
        return OS_STS_FAILED;
    }
    EOSTHREADCMD expected = OS_THREADCMD_RUN;
    if (!m_record->command.compare_exchange_strong(expected, a_command)) {
        return OS_STS_BUSY; // the thread has already received another command
    }
    SetEvent(1);
    return OS_STS_SUCCESS;
}

void COsThreadImpl::SetEvent(int a_set)
{
    OS_LOG_DEBUG("thr>>> setevent %d <%s>", a_set, m_record->name.c_str());
    if (!IsRunning()) {
        return;
    }
    COsSync& event = m_record->event;
    std::ignore = a_set != 0 ? event.EventSet() : event.EventReset(); // COsSync logs errors
}

EOSSTS COsThreadImpl::WaitForEvent(int a_milliseconds, const char* a_file, int a_line)
{
    // If a_milliseconds is -1, the cast turns it into COsSync::ms_forever.
    const EOSSTS status = IsRunning()
                              ? m_record->event.EventWait(static_cast<unsigned>(a_milliseconds))
                              : OS_STS_FAILED;
    if (status == OS_STS_SUCCESS || status == OS_STS_TIMEOUT) {
        return status;
    }
    OS_LOG_AT(a_file == nullptr ? OS_SOURCE : a_file, a_line, OS_LOGFLAG_ERROR,
              "thr>>> unexpected status, assuming the thread is dead...%d <%s>", status,
              m_record->name.c_str());
    return OS_STS_FAILED;
}

COsThread::COsThread() : m_impl(OS_NEW(COsThreadImpl)), m_child(OS_NEW(COsSpawnImpl)) {}
COsThread::~COsThread() = default;

EOSSTS COsThread::Start(const char* a_name, OsThreadProc a_procedure, void* a_arg)
{
    return OsCallImpl(m_impl, &COsThreadImpl::Start, this, a_name, a_procedure, a_arg);
}
EOSSTS COsThread::StartAndWait(const char* a_name, OsThreadProc a_procedure, void* a_arg,
                               int a_startTimeoutMs)
{
    return OsCallImpl(m_impl, &COsThreadImpl::StartAndWait, this, a_name, a_procedure, a_arg,
                      a_startTimeoutMs);
}
EOSSTS COsThread::Stop(bool a_ignoreSelf, int a_milliseconds)
{
    return OsCallImpl(m_impl, &COsThreadImpl::Stop, a_ignoreSelf, a_milliseconds);
}
void COsThread::End(int a_milliseconds) { std::ignore = Stop(true, a_milliseconds); }
void COsThread::Halt() { std::ignore = SetCommand(OS_THREADCMD_HALT, true); }
EOSSTS COsThread::ThreadWait(int a_milliseconds)
{
    return OsCallImpl(m_impl, &COsThreadImpl::ThreadWait, a_milliseconds);
}
void* COsThread::GetArg() const { return OsCallImpl(m_impl, &COsThreadImpl::GetArg); }
EOSTHREADCMD COsThread::GetCommand() const
{
    return OsCallImplOr(OS_THREADCMD_RUN, m_impl, &COsThreadImpl::GetCommand);
}
EOSSTS COsThread::WaitForEvent(int a_milliseconds, const char* a_file, int a_line)
{
    return OsCallImpl(m_impl, &COsThreadImpl::WaitForEvent, a_milliseconds, a_file, a_line);
}
void COsThread::Rest(int a_milliseconds) { std::ignore = WaitForEvent(a_milliseconds); }
void COsThread::Exit() { OsCallImpl(m_impl, &COsThreadImpl::Exit); }
void COsThread::ReportReady(EOSSTS a_startStatus)
{
    OsCallImpl(m_impl, &COsThreadImpl::ReportReady, a_startStatus);
}
EOSSTS COsThread::SetCommand(EOSTHREADCMD a_command, bool a_signal)
{
    return OsCallImpl(m_impl, &COsThreadImpl::SetCommand, a_command, a_signal);
}
void COsThread::SetEvent(int a_set) { OsCallImpl(m_impl, &COsThreadImpl::SetEvent, a_set); }
EOSTHREADSTATE COsThread::GetState() const
{
    return OsCallImplOr(OS_THREADSTATE_ENDED, m_impl, &COsThreadImpl::GetState);
}
int COsThread::GetStatus() const { return OsCallImplOr(1, m_impl, &COsThreadImpl::GetStatus); }
uint64_t COsThread::GetId() const { return OsCallImpl(m_impl, &COsThreadImpl::GetId); }
int COsThread::GetUserStatus() const { return OsCallImpl(m_impl, &COsThreadImpl::GetUserStatus); }
void COsThread::SetUserStatus(int a_value)
{
    OsCallImpl(m_impl, &COsThreadImpl::SetUserStatus, a_value);
}

void OsThreadCleanupStatic() {}
