// Formats text for the code of the log itself. Errors are written to standard error, because the
// log can't be used while it writes a line.

#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "os/base/os_coslog.h"

namespace {

bool PrintIfArgumentMissing(const char* a_function, const char* a_destination, size_t a_size,
                            const char* a_text)
{
    const bool isMissing = a_destination == nullptr || a_size == 0 || a_text == nullptr;
    if (isMissing) {
        std::fprintf(stderr, "%s failed...%p %zu %p", a_function,
                     static_cast<const void*>(a_destination), a_size,
                     static_cast<const void*>(a_text));
        std::fflush(stderr);
    }
    return isMissing;
}

int PrintTooLongError(const char* a_function, const char* a_text)
{
    std::fprintf(stderr, "%s failed...<%s>", a_function, a_text);
    std::fflush(stderr);
    return -1;
}

int AppendFormattedText(const char* a_function, char* a_destination, size_t a_size,
                        size_t a_usedLength, const char* a_format, va_list a_args)
{
    const size_t room = a_size - a_usedLength;
    const int length = std::vsnprintf(a_destination + a_usedLength, room, a_format, a_args);
    const bool fits = length >= 0 && static_cast<size_t>(length) < room;
    return fits ? static_cast<int>(a_usedLength) + length : PrintTooLongError(a_function, a_format);
}

} // namespace

int LogSStrCatf(char* a_destination, size_t a_size, const char* a_format, ...)
{
    if (PrintIfArgumentMissing("LogSStrCatf", a_destination, a_size, a_format)) {
        return -1;
    }
    va_list args;
    va_start(args, a_format);
    const int length = AppendFormattedText("LogSStrCatf", a_destination, a_size,
                                           strnlen(a_destination, a_size), a_format, args);
    va_end(args);
    return length;
}

int LogSStrPrintf(char* a_destination, size_t a_size, const char* a_format, ...)
{
    if (PrintIfArgumentMissing("LogSStrPrintf", a_destination, a_size, a_format)) {
        return -1;
    }
    va_list args;
    va_start(args, a_format);
    const int length =
        AppendFormattedText("LogSStrPrintf", a_destination, a_size, 0, a_format, args);
    va_end(args);
    return length;
}
