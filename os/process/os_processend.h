// Functions that end the library's work when the process exits, if the host process hasn't done so.
//
// exit() calls exit handlers in the reverse order of their registration. The handler of this
// library still needs other libraries, such as device libraries, so it must run before their
// handlers. Other libraries may register handlers at any time. Therefore this library registers its
// own handler again afterwards.

#pragma once

#include <atomic>
#include <csignal>
#include <functional>

// The signals that usually end a program. Many host processes have a handler for them that calls
// exit().
inline constexpr int g_osEndingSignals[] = {SIGHUP, SIGINT, SIGQUIT, SIGTERM};

// Blocks the signals in g_osEndingSignals in the calling thread as long as this object exists. A
// thread that is created in this time inherits the blocked signals, and so do the threads that it
// creates.
//
// Otherwise a signal handler of the host process could call exit() in one of these threads. exit()
// could then hang, because the exit handler of this library waits until these threads have ended.
class OsBlockEndingSignalsScope {
public:
    OsBlockEndingSignalsScope();
    ~OsBlockEndingSignalsScope();
    OsBlockEndingSignalsScope(const OsBlockEndingSignalsScope&) = delete;
    OsBlockEndingSignalsScope& operator=(const OsBlockEndingSignalsScope&) = delete;

private:
    sigset_t m_before;
};

// While this is true, a process that is already exiting ignores the signals for which it has a
// handler, however long the exit takes. Otherwise, these signals end the process after a few
// seconds. Set this for work that must be completed, such as a firmware update.
inline std::atomic<bool> g_osMustFinishBeforeExit = false;

// Makes the process call a_exitFunction once, when the process exits or unloads this library. A
// forked child process calls a_exitFunction only if the child itself has called
// OsRegisterExitHandler.
//
// Call OsRegisterExitHandler again after each task of the host process. Other libraries may have
// registered exit handlers during the task, and a_exitFunction must run before these handlers.
void OsRegisterExitHandler(void (*a_exitFunction)());
// Registers the exit handler of this library again, so that it runs before the exit handlers of
// other libraries. Call this function when another library may have registered exit handlers or
// created static objects, for example after the first command of a device library.
void OsMoveExitHandlerToFront();

// Runs a_work, the part of the exit handler that calls other libraries, and waits until it returns.
// Uses a new thread if possible, because exit() has already destroyed the thread-local objects of
// the calling thread. Other libraries may need such objects.
void OsRunExitWorkInNewThread(const std::function<void()>& a_work);
