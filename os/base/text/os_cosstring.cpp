// The functions of COsString that copy, append and format strings.

#include "os/base/text/os_cosstring.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>
#include <cwchar>

#include "os/base/os_coslog.h"

namespace {

constexpr size_t s_noLimit = SIZE_MAX; // the value of a_count for the complete string

// The log messages of a function, as formats for printf.
struct LogFormats {
    // Logged if an argument is null or 0, for example "SStrCpy failed...%p %zu %p".
    const char* missing;
    // Logged if the text is too long, for example "SStrCpy failed...<%.*s>". Functions that format
    // text log the format string instead: "SStrPrintf failed...<%s>".
    const char* overflow;
};

size_t Length(const char* a_text, size_t a_max) { return strnlen(a_text, a_max); }
size_t Length(const wchar_t* a_text, size_t a_max) { return wcsnlen(a_text, a_max); }

template <class Char>
bool LogIfArgumentMissing(const Char* a_dst, size_t a_size, const Char* a_src, size_t a_count,
                          const LogFormats& a_logFormats)
{
    if (a_dst != nullptr && a_size != 0 && a_src != nullptr && a_count != 0) {
        return false;
    }
    OS_LOG_SEVERE(a_logFormats.missing, a_dst, a_size, a_src, a_count);
    return true;
}

// Logs that a_src doesn't fit into the destination. Reads at most a_count characters of a_src,
// which may have no NUL.
template <class Char>
void LogOverflow(const Char* a_src, size_t a_count, const LogFormats& a_logFormats)
{
    OS_LOG_SEVERE(a_logFormats.overflow, static_cast<int>(std::min<size_t>(a_count, INT_MAX)),
                  a_src);
}

// Appends at most a_count characters of a_src, and a NUL, to the first a_usedLength characters of
// a_dst. If they don't fit, writes nothing, logs an error and returns false.
template <class Char>
bool AppendCharacters(Char* a_dst, size_t a_size, size_t a_usedLength, const Char* a_src,
                      size_t a_count, const LogFormats& a_logFormats)
{
    const size_t room = a_size - a_usedLength;
    const size_t length = Length(a_src, std::min(room, a_count));
    if (length == room) {
        LogOverflow(a_src, a_count, a_logFormats);
        return false;
    }
    std::memmove(a_dst + a_usedLength, a_src, length * sizeof(Char));
    a_dst[a_usedLength + length] = 0;
    return true;
}

template <class Char>
bool Copy(Char* a_dst, size_t a_size, const Char* a_src, const LogFormats& a_logFormats)
{
    return !LogIfArgumentMissing(a_dst, a_size, a_src, s_noLimit, a_logFormats) &&
           AppendCharacters(a_dst, a_size, 0, a_src, s_noLimit, a_logFormats);
}

template <class Char>
void AppendString(Char* a_dst, size_t a_size, const Char* a_src, size_t a_count,
                  const LogFormats& a_logFormats)
{
    if (!LogIfArgumentMissing(a_dst, a_size, a_src, a_count, a_logFormats)) {
        AppendCharacters(a_dst, a_size, Length(a_dst, a_size), a_src, a_count, a_logFormats);
    }
}

// Like strncpy, but never writes beyond the end of a_dst. If a_dst has no room for the copied
// characters and a NUL, writes nothing and logs an error.
template <class Char>
void CopyLikeStrncpy(Char* a_dst, size_t a_size, const Char* a_src, size_t a_count,
                     const LogFormats& a_logFormats)
{
    if (LogIfArgumentMissing(a_dst, a_size, a_src, a_count, a_logFormats)) {
        return;
    }
    const size_t end = std::min(a_size, a_count);
    const size_t length = Length(a_src, end);
    if (length == a_size) {
        LogOverflow(a_src, a_count, a_logFormats);
        return;
    }
    std::memmove(a_dst, a_src, length * sizeof(Char));
    std::fill(a_dst + length, a_dst + end, Char{0});
}

// Appends formatted text to the first a_usedLength characters of a_dst. Returns the length of the
// complete string. If the text was cut, logs the message a_overflow (see LogFormats::overflow) and
// returns -1.
int AppendFormattedText(char* a_dst, size_t a_size, size_t a_usedLength, const char* a_format,
                        va_list a_args, const char* a_overflow)
{
    const size_t room = a_size - a_usedLength;
    const int length = vsnprintf(a_dst + a_usedLength, room, a_format, a_args);
    if (length >= 0 && static_cast<size_t>(length) < room) {
        return static_cast<int>(a_usedLength) + length;
    }
    a_dst[a_size - 1] = 0;
    OS_LOG_SEVERE(a_overflow, a_format);
    return -1;
}

int FormatString(char* a_dst, size_t a_size, const char* a_format, va_list a_args,
                 const LogFormats& a_logFormats)
{
    return LogIfArgumentMissing(a_dst, a_size, a_format, s_noLimit, a_logFormats)
               ? -1
               : AppendFormattedText(a_dst, a_size, 0, a_format, a_args, a_logFormats.overflow);
}

} // namespace

char* COsString::SStrCpy(char* a_dst, size_t a_size, const char* a_src)
{
    const bool isCopied =
        Copy(a_dst, a_size, a_src, {"SStrCpy failed...%p %zu %p", "SStrCpy failed...<%.*s>"});
    return isCopied ? a_dst : nullptr;
}

void COsString::SWcsCpy(wchar_t* a_dst, size_t a_size, const wchar_t* a_src)
{
    Copy(a_dst, a_size, a_src, {"SWcsCpy failed...%p %zu %p", "SWcsCpy failed...<%.*ls>"});
}

void COsString::SStrCat(char* a_dst, size_t a_size, const char* a_src)
{
    AppendString(a_dst, a_size, a_src, s_noLimit,
                 {"SStrCat failed...%p %zu %p", "SStrCat failed...<%.*s>"});
}

void COsString::SWcsCat(wchar_t* a_dst, size_t a_size, const wchar_t* a_src)
{
    AppendString(a_dst, a_size, a_src, s_noLimit,
                 {"SWcsCat failed...%p %zu %p", "SWcsCat failed...<%.*ls>"});
}

void COsString::SStrNcpy(char* a_dst, size_t a_size, const char* a_src, size_t a_count)
{
    CopyLikeStrncpy(a_dst, a_size, a_src, a_count,
                    {"SStrNcpy failed...%p %zu %p %zu", "SStrNcpy failed...<%.*s>"});
}

void COsString::SWcsNcpy(wchar_t* a_dst, size_t a_size, const wchar_t* a_src, size_t a_count)
{
    CopyLikeStrncpy(a_dst, a_size, a_src, a_count,
                    {"SWcsNcpy failed...%p %zu %p %zu", "SWcsNcpy failed...<%.*ls>"});
}

void COsString::SStrNcat(char* a_dst, size_t a_size, const char* a_src, size_t a_count)
{
    // A count of 0 isn't an error here, unlike in SWcsNcat.
    if (a_count == 0 && a_src != nullptr) {
        a_src = "";
        a_count = 1;
    }
    AppendString(a_dst, a_size, a_src, a_count,
                 {"SStrNcat failed...%p %zu %p %zu", "SStrNcat failed...<%.*s>"});
}

void COsString::SWcsNcat(wchar_t* a_dst, size_t a_size, const wchar_t* a_src, size_t a_count)
{
    AppendString(a_dst, a_size, a_src, a_count,
                 {"SWcsNcat failed...%p %zu %p %zu", "SWcsNcat failed...<%.*ls>"});
}

void COsString::SMbsCpy(char* a_dst, size_t a_size, const char* a_src)
{
    SStrCpy(a_dst, a_size, a_src);
}

void COsString::SMbsCat(char* a_dst, size_t a_size, const char* a_src)
{
    SStrCat(a_dst, a_size, a_src);
}

void COsString::SMbsNcpy(char* a_dst, size_t a_size, const char* a_src, size_t a_count)
{
    SStrNcpy(a_dst, a_size, a_src, a_count);
}

void COsString::SMbsNcat(char* a_dst, size_t a_size, const char* a_src, size_t a_count)
{
    SStrNcat(a_dst, a_size, a_src, a_count);
}

int COsString::SStrPrintf(char* a_dst, size_t a_size, const char* a_format, ...)
{
    va_list args;
    va_start(args, a_format);
    const int length = FormatString(a_dst, a_size, a_format, args,
                                    {"SStrPrintf failed...%p %zu %p", "SStrPrintf failed...<%s>"});
    va_end(args);
    return length;
}

int COsString::SMbsPrintf(char* a_dst, size_t a_size, const char* a_format, ...)
{
    va_list args;
    va_start(args, a_format);
    const int length = FormatString(a_dst, a_size, a_format, args,
                                    {"SMbsPrintf failed...%p %zu %p", "SMbsPrintf failed...<%s>"});
    va_end(args);
    return length;
}

int COsString::SStrVprintf(char* a_dst, size_t a_size, const char* a_format, va_list a_args)
{
    return FormatString(a_dst, a_size, a_format, a_args,
                        {"SStrVprintf failed...%p %zu %p", "SStrVprintf failed...<%s>"});
}

int COsString::SStrCatf(char* a_dst, size_t a_size, const char* a_format, ...)
{
    if (LogIfArgumentMissing(a_dst, a_size, a_format, s_noLimit,
                             {"SStrCatf failed...%p %zu %p", nullptr})) {
        return -1;
    }
    va_list args;
    va_start(args, a_format);
    const size_t used = std::min(Length(a_dst, a_size), a_size - 1);
    const int length =
        AppendFormattedText(a_dst, a_size, used, a_format, args, "SStrCatf failed...<%s>");
    va_end(args);
    return length;
}

int COsString::SWcsPrintf(wchar_t* a_dst, size_t a_size, const wchar_t* a_format, ...)
{
    if (LogIfArgumentMissing(a_dst, a_size, a_format, s_noLimit,
                             {"SWcsPrintf failed...%p %zu %p", nullptr})) {
        return -1;
    }
    va_list args;
    va_start(args, a_format);
    const int length = vswprintf(a_dst, a_size, a_format, args);
    va_end(args);
    if (length < 0) {
        a_dst[a_size - 1] = 0;
        OS_LOG_SEVERE("SWcsPrintf failed...<%ls>", a_format);
    }
    return length;
}

bool OsStrCopyOrTruncate(char* a_dst, size_t a_size, std::string_view a_src)
{
    if (a_dst == nullptr || a_size == 0) {
        return false;
    }
    const size_t length = std::min(a_src.size(), a_size - 1);
    if (length != 0) {
        std::memmove(a_dst, a_src.data(), length);
    }
    a_dst[length] = 0;
    return length == a_src.size();
}

std::string_view OsStrPopToken(std::string_view* a_list, char a_separator)
{
    const std::string_view part = a_list->substr(0, a_list->find(a_separator));
    a_list->remove_prefix(std::min(part.size() + 1, a_list->size()));
    return part;
}

// The algorithm is FNV-1a.
uint64_t OsHashString(std::string_view a_text, uint64_t a_previousHash)
{
    uint64_t hash = a_previousHash;
    for (const char character : a_text) {
        hash = (hash ^ static_cast<uint8_t>(character)) * 0x100000001b3;
    }
    return hash;
}
