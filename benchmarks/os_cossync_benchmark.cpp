// Benchmark of waking another process and being woken by it: with named events, compared with
// eventfd.

#include <benchmark/benchmark.h>
#include <csignal>
#include <sys/eventfd.h>
#include <sys/wait.h>
#include <unistd.h>

#include "os/process/os_cossync.h"
#include "tests/support/installed_tree.h"
#include "tests/support/meeting_place.h"

namespace {

// Calls a function in a forked process, which the destructor kills.
template <class Work>
class ForkedProcess {
public:
    // The child runs a_work inside this constructor and leaves through _exit, so it never returns
    // into the benchmark code or runs the parent's exit handlers. Only the parent gets a
    // constructed object, with the child's ID in m_pid.
    explicit ForkedProcess(Work a_work) : m_pid(fork())
    {
        if (m_pid == 0) {
            a_work();
            _exit(0);
        }
    }
    ~ForkedProcess()
    {
        kill(m_pid, SIGKILL);
        // Collects the killed child, which would otherwise remain as a zombie.
        waitpid(m_pid, nullptr, 0);
    }

private:
    pid_t m_pid;
};

void EventFdRoundTrip(benchmark::State& a_state)
{
    const int ping = eventfd(0, 0);
    const int pong = eventfd(0, 0);
    uint64_t count = 0;
    const ForkedProcess peer([ping, pong] {
        uint64_t one = 1;
        // The read blocks while the counter is 0, then stores it in one and resets it. A ping of 1
        // is therefore answered with a pong of 1.
        while (read(ping, &one, sizeof(one)) > 0 && write(pong, &one, sizeof(one)) > 0) {
        }
    });
    for (auto _ : a_state) {
        count = 1;
        if (write(ping, &count, sizeof(count)) < 0 || read(pong, &count, sizeof(count)) < 0) {
            a_state.SkipWithError("no eventfd");
        }
    }
    close(ping);
    close(pong);
}
BENCHMARK(EventFdRoundTrip)->UseRealTime();

void NamedEventRoundTrip(benchmark::State& a_state)
{
    const TemporaryRoot tree;
    const SharedObjectFolder place(tree.RootPath());
    COsSync ping;
    COsSync pong;
    // Both events must exist before the fork, because the peer opens them by name.
    if (ping.EventCreate("ping") != OS_STS_SUCCESS || pong.EventCreate("pong") != OS_STS_SUCCESS) {
        return a_state.SkipWithError("no events");
    }
    const ForkedProcess peer([] {
        COsSync remotePing;
        COsSync remotePong;
        if (remotePing.EventOpen("ping") != OS_STS_SUCCESS ||
            remotePong.EventOpen("pong") != OS_STS_SUCCESS) {
            return;
        }
        while (remotePing.EventWait(COsSync::ms_forever) == OS_STS_SUCCESS &&
               remotePong.EventSet() == OS_STS_SUCCESS) {
        }
    });
    for (auto _ : a_state) {
        // The limited wait ends in an error if the peer left early, for instance because it
        // couldn't open an event.
        if (ping.EventSet() != OS_STS_SUCCESS || pong.EventWait(10'000) != OS_STS_SUCCESS) {
            a_state.SkipWithError("no answer");
        }
    }
}
BENCHMARK(NamedEventRoundTrip)->UseRealTime();

} // namespace
