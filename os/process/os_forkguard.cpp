// Replaces file descriptors by /dev/null in forked child processes.

#include "os/process/os_forkguard.h"

#include <array>
#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

namespace {

constexpr int s_freeEntry = 0; // marks a free entry of s_descriptors
std::array<std::atomic<int>, 256> s_descriptors;

// Runs in the forked child process. Replaces the descriptors in s_descriptors by /dev/null instead
// of closing them. Otherwise new files could get the same numbers, and inherited objects could
// close these files by mistake.
void ReplaceGuardedDescriptors()
{
    const int empty = open("/dev/null", O_RDWR | O_CLOEXEC);
    for (const int descriptor : s_descriptors) {
        if (descriptor != s_freeEntry && dup3(empty, descriptor, O_CLOEXEC) < 0) {
            close(descriptor);
        }
    }
    close(empty);
}

// Locked during each fork() and as long as an OsBlockForkScope exists, so that no thread can fork
// then. The child process unlocks its own copy.
pthread_mutex_t s_forks = PTHREAD_MUTEX_INITIALIZER;

void RegisterForkHandlers()
{
    [[maybe_unused]] static const int s_watches =
        pthread_atfork([] { pthread_mutex_lock(&s_forks); }, [] { pthread_mutex_unlock(&s_forks); },
                       [] {
                           pthread_mutex_unlock(&s_forks);
                           ReplaceGuardedDescriptors();
                       });
}

} // namespace

OsBlockForkScope::OsBlockForkScope()
{
    RegisterForkHandlers();
    pthread_mutex_lock(&s_forks);
}

OsBlockForkScope::~OsBlockForkScope() { pthread_mutex_unlock(&s_forks); }

OsForkGuard::OsForkGuard(int a_fd)
{
    RegisterForkHandlers();
    for (std::atomic<int>& place : s_descriptors) {
        int expected = s_freeEntry;
        if (place.compare_exchange_strong(expected, a_fd)) {
            m_guardedEntry = &place;
            return;
        }
    }
}

OsForkGuard::~OsForkGuard()
{
    if (m_guardedEntry != nullptr) {
        *m_guardedEntry = s_freeEntry;
    }
}
