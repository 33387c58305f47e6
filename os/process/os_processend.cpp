// Calls the exit function of the library when the process exits or unloads the library.

#include "os/process/os_processend.h"

#include <atomic>
#include <cstdlib>
#include <pthread.h>
#include <thread>

#include "os/base/os_threadid.h"

namespace {

enum class Process { RUNS, EXITS, UNLOADS };
std::atomic<Process> s_process = Process::RUNS;

std::atomic<void (*)()> s_end = nullptr;
// This many of the next calls of OsExpectEnd register the exit handler again.
std::atomic<int> s_tasksToCome = 1;

// Removes the exit function in a forked child, which must not close what its parent process has
// opened.
[[maybe_unused]] const int s_forks = pthread_atfork(nullptr, nullptr, [] { s_end = nullptr; });

void End(Process a_how)
{
    void (*const end)() = s_end;
    if (end != nullptr && s_process.exchange(a_how) == Process::RUNS) { // only the first time
        end();
    }
}

void Exit() { End(Process::EXITS); }

// Runs when this library is unloaded, before its registered exit handlers. When the process exits,
// this function runs last and does nothing, because Exit has run before.
[[gnu::destructor]] void Unload() { End(Process::UNLOADS); }

} // namespace

void OsExpectEnd(void (*a_end)())
{
    s_end = a_end;
    if (s_tasksToCome > 0) {
        --s_tasksToCome;
        std::atexit(Exit);
    }
}

void OsNoteNewObjects()
{
    // Another library may register exit handlers later, in its own threads. So let the next calls
    // of OsExpectEnd register the handler of this library again.
    constexpr int next = 5;
    s_tasksToCome = next;
    std::atexit(Exit);
}

// exit() first destroys the thread-local objects of the calling thread, even those of other
// libraries. A device library may need such objects, so a_end runs in a new thread, which has its
// own objects. If no thread can be started, a_end runs in the calling thread.
//
// There are two other exceptions. While this library is being unloaded, another thread couldn't
// unload a device library. And if a library thread has called exit(), for example in a crash
// handler of the host process, a new thread would wait for the end of that thread, which itself
// waits here.
void OsEndElsewhere(const std::function<void()>& a_end)
{
    try {
        s_process == Process::UNLOADS || g_isOwnThread ? a_end() : std::thread(a_end).join();
    } catch (const std::exception&) {
        a_end();
    }
}
