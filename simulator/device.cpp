#include "simulator/device.h"

#include <cstdio>
#include <ctime>
#include <unistd.h>

#include "simulator/xml.h"

void Device::Notify(std::string_view a_name, std::string_view a_elements)
{
    const auto callback = callbacks.find(a_name);
    if (callback != callbacks.end()) {
        calls.push_back({callback->second, Tag("callbackname", a_name) +
                                               Tag("userargumentptr", callback->second.argument) +
                                               std::string(a_elements)});
    }
}

// The scanner and its flatbed may write into the same file: a line is one write.
void Device::Log(std::string_view a_line) const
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
    line.append(model).append(" ");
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
