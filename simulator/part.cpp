#include "simulator/part.h"

#include <cstdio>
#include <ctime>
#include <unistd.h>

// Several libraries may log to the same file, so each line is written with a single system call.
void ComponentState::Log(std::string_view a_line) const
{
    if (log < 0) {
        return;
    }
    timespec now = {};
    tm local = {};
    clock_gettime(CLOCK_REALTIME, &now);
    localtime_r(&now.tv_sec, &local);
    char start[64];
    const int length = snprintf(start, sizeof start, "%02d:%02d:%02d.%06ld %d ", local.tm_hour,
                                local.tm_min, local.tm_sec, now.tv_nsec / 1000, gettid());
    std::string line(start, static_cast<size_t>(length));
    line.append(name).append(" ");
    for (const char each : a_line) {
        if (each != '\n' && each != '\r' && each != '\t') {
            line += each;
        }
    }
    line += '\n';
    if (write(log, line.data(), line.size()) < 0) {
        perror("simulator: log");
    }
}
