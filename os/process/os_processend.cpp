// Calls the exit function of the library when the process exits or unloads the library.

#include "os/process/os_processend.h"

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <iterator>
#include <pthread.h>
#include <thread>

#include "os/base/os_threadid.h"

namespace {

enum class Process { RUNS, EXITS, UNLOADS };
std::atomic<Process> s_processPhase = Process::RUNS;

std::atomic<void (*)()> s_exitFunction = nullptr;
// How many more times OsRegisterExitHandler may register RunExitHandler. Other libraries may have
// registered exit handlers since the last time, and RunExitHandler must run before them.
std::atomic<int> s_registrationsLeft = 1;

// Removes the exit function in a forked child, which must not close what its parent process has
// opened.
[[maybe_unused]] const int s_forks =
    pthread_atfork(nullptr, nullptr, [] { s_exitFunction = nullptr; });

std::atomic<time_t> s_exitBegin = 0;

time_t GetSeconds()
{
    timespec now = {};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec;
}

// Ignores the signal for a few seconds. After that, the signal ends the process, because a device
// library may hang, and exit() would then never return. During a firmware update, the signal is
// always ignored, because the scanner could become unusable.
void IgnoreForAShortTime(int a_signal)
{
    constexpr time_t limit = 10;
    if (GetSeconds() - s_exitBegin >= limit && !g_osMustFinishBeforeExit) {
        signal(a_signal, SIG_DFL);
        raise(a_signal);
    }
}

// As long as this object exists, IgnoreForAShortTime replaces the host process's handlers for the
// signals in g_osEndingSignals. Signals without a handler still end the process.
//
// Signal handlers often call exit(). While exit() is already running, such a call could end the
// process before the driver has closed the scanner.
class ReplaceSignalHandlersScope {
public:
    ReplaceSignalHandlersScope()
    {
        s_exitBegin = GetSeconds();
        struct sigaction ignore = {};
        ignore.sa_handler = IgnoreForAShortTime;
        ignore.sa_flags = SA_RESTART | SA_ONSTACK;
        sigset_t replaced;
        sigemptyset(&replaced);
        for (size_t i = 0; i < std::size(m_before); ++i) {
            sigaction(g_osEndingSignals[i], nullptr, &m_before[i]);
            if (m_before[i].sa_handler != SIG_DFL && m_before[i].sa_handler != SIG_IGN) {
                sigaction(g_osEndingSignals[i], &ignore, nullptr);
                sigaddset(&replaced, g_osEndingSignals[i]);
            }
        }
        // If a signal handler has called exit(), this thread still blocks the signal.
        pthread_sigmask(SIG_UNBLOCK, &replaced, &m_blockedBefore);
    }
    ~ReplaceSignalHandlersScope()
    {
        pthread_sigmask(SIG_SETMASK, &m_blockedBefore, nullptr);
        for (size_t i = 0; i < std::size(m_before); ++i) {
            sigaction(g_osEndingSignals[i], &m_before[i], nullptr);
        }
    }
    ReplaceSignalHandlersScope(const ReplaceSignalHandlersScope&) = delete;
    ReplaceSignalHandlersScope& operator=(const ReplaceSignalHandlersScope&) = delete;

private:
    struct sigaction m_before[std::size(g_osEndingSignals)] = {};
    sigset_t m_blockedBefore = {};
};

void CallExitFunctionOnce(Process a_newPhase)
{
    void (*const end)() = s_exitFunction;
    if (end != nullptr &&
        s_processPhase.exchange(a_newPhase) == Process::RUNS) { // only the first time
        end();
    }
}

void RunExitHandler()
{
    // Do nothing if there is nothing to close. For example, dlclose also calls this function, after
    // Unload. The host process then continues to run, and needs its signals.
    if (s_exitFunction != nullptr && s_processPhase == Process::RUNS) {
        const ReplaceSignalHandlersScope signals;
        CallExitFunctionOnce(Process::EXITS);
    }
}

// Calls the exit function when this library is unloaded. The system also calls Unload when the
// process exits. Then Unload does nothing, because RunExitHandler has already called the exit
// function.
[[gnu::destructor]] void Unload() { CallExitFunctionOnce(Process::UNLOADS); }

} // namespace

OsBlockEndingSignalsScope::OsBlockEndingSignalsScope()
{
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : g_osEndingSignals) {
        sigaddset(&signals, signal);
    }
    pthread_sigmask(SIG_BLOCK, &signals, &m_before);
}

OsBlockEndingSignalsScope::~OsBlockEndingSignalsScope()
{
    pthread_sigmask(SIG_SETMASK, &m_before, nullptr);
}

void OsRegisterExitHandler(void (*a_exitFunction)())
{
    s_exitFunction = a_exitFunction;
    // Without this limit, each task of the host process would add another exit handler.
    if (s_registrationsLeft > 0) {
        --s_registrationsLeft;
        std::atexit(RunExitHandler);
    }
}

void OsMoveExitHandlerToFront()
{
    constexpr int next = 5; // the other library may create more static objects a little later
    s_registrationsLeft = next;
    std::atexit(RunExitHandler);
}

// a_work calls device libraries, which may need their thread-local objects. exit() has already
// destroyed these objects in the calling thread. So a_work runs in a new thread, which has its own.
//
// In three cases, a_work runs in the calling thread:
// - No new thread can be started.
// - This library is being unloaded. During this time, the calling thread holds the lock of the
//   dynamic loader, so another thread couldn't unload a device library.
// - The calling thread is a COsThread. a_work may wait until all other COsThreads have ended. In a
//   new thread, it would also wait for the calling thread, which waits for a_work.
void OsRunExitWorkInNewThread(const std::function<void()>& a_work)
{
    std::thread worker;
    if (s_processPhase != Process::UNLOADS && !g_isCOsThread) {
        // The new thread also blocks these signals, which could interrupt the device library.
        const OsBlockEndingSignalsScope signals;
        try {
            worker = std::thread(a_work);
        } catch (const std::exception&) { // a_work then runs in this thread
        }
    }
    worker.joinable() ? worker.join() : a_work();
}
