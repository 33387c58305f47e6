// Implements COsFile::WaitForFile, which waits until the length of a file fulfills a condition, or
// until the file is empty or deleted.

#include "os/file/os_cosfile.h"

#include <chrono>
#include <strings.h>

#include "os/base/memory/os_cosmem.h"
#include "os/process/os_costhread.h"

namespace {

constexpr const char* s_emptyOrNotFound = "empty-or-notfound";

struct Comparison {
    const char* word;
    bool (*isMet)(uint32_t a_length, uint32_t a_value);
};
constexpr Comparison s_comparisons[] = {
    {"<=", [](uint32_t a_length, uint32_t a_value) { return a_length <= a_value; }},
    {"<", [](uint32_t a_length, uint32_t a_value) { return a_length < a_value; }},
    {"=", [](uint32_t a_length, uint32_t a_value) { return a_length == a_value; }},
    {"!=", [](uint32_t a_length, uint32_t a_value) { return a_length != a_value; }},
    {">", [](uint32_t a_length, uint32_t a_value) { return a_length > a_value; }},
    {">=", [](uint32_t a_length, uint32_t a_value) { return a_length >= a_value; }},
    {s_emptyOrNotFound, [](uint32_t a_length, uint32_t a_value) { return a_length <= a_value; }},
};

const Comparison* FindComparison(const char* a_operator)
{
    for (const Comparison& comparison : s_comparisons) {
        if (strcasecmp(comparison.word, a_operator) == 0) {
            return &comparison;
        }
    }
    return nullptr;
}

// Waits for a_durationMs. If a_thread is told to stop, returns false immediately. a_thread may be
// null.
bool SleepUnlessStopped(COsThread* a_thread, int a_durationMs)
{
    if (a_thread == nullptr) {
        COsTime::Sleep(a_durationMs, OS_SOURCE, __LINE__);
        return true;
    }
    if (a_thread->GetCommand() == OS_THREADCMD_RUN) {
        a_thread->Rest(a_durationMs);
    }
    return a_thread->GetCommand() == OS_THREADCMD_RUN;
}

bool IsConditionMet(const Comparison& a_comparison, uint32_t a_value, EOSSTS a_readStatus,
                    uint32_t a_fileLength)
{
    if (a_readStatus == OS_STS_FILENOTFOUND) {
        return a_comparison.word == s_emptyOrNotFound;
    }
    return a_readStatus == OS_STS_SUCCESS && a_comparison.isMet(a_fileLength, a_value);
}

} // namespace

EOSSTS COsFile::WaitForFile(const char* a_name, int a_timeoutMs, int a_intervalMs, char** a_text,
                            uint32_t* a_length, const char* a_comparison, uint32_t a_value,
                            COsThread* a_thread)
try {
    using Clock = std::chrono::steady_clock;

    if (a_text != nullptr) {
        *a_text = nullptr;
    }
    if (a_length != nullptr) {
        *a_length = 0;
    }
    if (a_name == nullptr || a_name[0] == '\0' || a_timeoutMs < 1 || a_intervalMs < 1) {
        OS_LOG_SEVERE("bad argument...");
        return OS_STS_BADARGUMENT;
    }
    if (a_comparison == nullptr) {
        OS_LOG_SEVERE("null argument");
        return OS_STS_BADARGUMENT;
    }
    const Comparison* const comparison = FindComparison(a_comparison);
    if (comparison == nullptr) {
        OS_LOG_SEVERE("We don't support %s", a_comparison);
        return OS_STS_BADARGUMENT;
    }
    const Clock::time_point end = Clock::now() + std::chrono::milliseconds(a_timeoutMs);
    do {
        char* text = nullptr;
        uint32_t length = 0;
        const EOSSTS status = ReadFile(a_name, &text, true, 0, &length, a_intervalMs);
        if (IsConditionMet(*comparison, a_value, status, length)) {
            if (a_length != nullptr) {
                *a_length = length;
            }
            if (a_text != nullptr) {
                std::swap(*a_text, text);
            }
            OsMemFree(text);
            return OS_STS_SUCCESS;
        }
        OsMemFree(text);
        if (!SleepUnlessStopped(a_thread, a_intervalMs)) {
            return OS_STS_CANCELLED;
        }
    } while (Clock::now() < end);
    return OS_STS_FILENOTFOUND;
}
OS_CATCH(OS_STS_FAILED)
