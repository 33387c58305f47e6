// The lines that open a log file: when it was begun, by which program, on what machine.

#define OS_SOURCE "os_coslog"

#include <cstdio>
#include <mutex>

#include "os/base/os_coslogimpl.h"

namespace {

constexpr const char* g_builtInVersion = "12.29.0.0";

} // namespace

// Asks other classes, and the caller may hold their locks: nothing here may take one.
std::vector<std::string> COsLogImpl::Information(const OsLogSlot& a_slot) const
{
    std::vector<std::string> lines;
    char text[512];
    const OsTimeRecord& time = a_slot.time;
    std::snprintf(text, sizeof(text), "### (%04d/%02d/%02d %02d:%02d:%02d.%03d) Debug=%ld ",
                  time.year, time.month, time.day, time.hour, time.minute, time.second,
                  time.milliseconds, static_cast<long>(m_givenLevel));
    lines.push_back(text + ("DebugFilter=<" + m_settings.load()->filter) + "> Version=~" +
                    g_builtInVersion);
    return lines;
}

// Several threads may come here at once with a new file: the first one opens it, and no line is
// written before that.
void COsLogImpl::WriteInformation(int a_fd, const OsLogSlot& a_slot)
{
    const std::vector<std::string> lines = Information(a_slot);
    std::string block;
    for (size_t i = 0; i < lines.size(); i++) {
        char header[256];
        FormatHeader(a_slot, static_cast<long>(i), header, sizeof(header));
        block += header + lines[i] + "\r\n";
    }

    std::lock_guard guard(m_textLock);
    if (!m_wantsInformation) {
        return;
    }
    if (!m_isPreserve && ftruncate(a_fd, 0) != 0) {
        return;
    }
    OsWriteAll(a_fd, block.data(), block.size());
    m_sequence = static_cast<long>(lines.size()) - 1;
    m_wantsInformation = false;
}
