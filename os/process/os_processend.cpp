// When a process ends what it leaves open, and on which thread.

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
std::atomic<int> s_tasksToCome = 1; // behind which it is registered anew

// What a forked child finds open is its parent's.
[[maybe_unused]] const int s_forks = pthread_atfork(nullptr, nullptr, [] { s_end = nullptr; });

void End(Process a_how)
{
    void (*const end)() = s_end;
    if (end != nullptr && s_process.exchange(a_how) == Process::RUNS) { // once
        end();
    }
}

void Exit() { End(Process::EXITS); }

// Comes before all that was registered when this library is unloaded, and last when the process
// ends.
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
    constexpr int next = 5; // the library may still be at it, on threads of its own
    s_tasksToCome = next;
    std::atexit(Exit);
}

// What libraries keep for the thread that calls exit(), such as their last reply to it, has already
// ended; another one has that anew. But none could unload a library while this one is unloaded, nor
// end a thread of ours that waits here: where one crashes, a host's handler may call exit().
void OsEndElsewhere(const std::function<void()>& a_end)
{
    try {
        s_process == Process::UNLOADS || g_isOwnThread ? a_end() : std::thread(a_end).join();
    } catch (const std::exception&) { // there is no thread to be had
        a_end();
    }
}
