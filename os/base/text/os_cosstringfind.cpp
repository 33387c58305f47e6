// The functions of COsString that search, compare, split and replace strings.

#include "os/base/text/os_cosstring.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <cwchar>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_utf8.h"

namespace {

// Searches, compares, splits and edits null-terminated strings, working on string views where a
// length is known. The substring searches check their pointers and then share Find, while the
// prefix and suffix tests share Equal; both helpers can ignore case through EqualCaseless. Search
// results point into the caller's text, so they are valid just as long as that text is.
// SStrReplace and SStrTok change the caller's buffer in place.
bool IsSpace(char a_character) { return std::isspace(static_cast<uint8_t>(a_character)) != 0; }

// The casts matter because tolower is undefined for negative values other than EOF, and a plain
// char above 127 may be negative.
bool EqualCaseless(char a_first, char a_second)
{
    return std::tolower(static_cast<uint8_t>(a_first)) ==
           std::tolower(static_cast<uint8_t>(a_second));
}

// Returns the first occurrence of a_needle, or null. An empty a_needle is found only in an empty
// text.
const char* Find(std::string_view a_text, std::string_view a_needle, bool a_caseless)
{
    // Handled apart because memmem and std::search would both report an empty needle at the start
    // of the text.
    if (a_needle.empty()) {
        return a_text.empty() ? a_text.data() : nullptr;
    }
    if (!a_caseless) {
        // memmem takes lengths, so it stays within a view that StrNstr has cut short before the
        // terminator.
        return static_cast<const char*>(
            memmem(a_text.data(), a_text.size(), a_needle.data(), a_needle.size()));
    }
    const auto found =
        std::search(a_text.begin(), a_text.end(), a_needle.begin(), a_needle.end(), EqualCaseless);
    return found == a_text.end() ? nullptr : a_text.data() + (found - a_text.begin());
}

bool Equal(std::string_view a_first, std::string_view a_second, bool a_caseless)
{
    // The overload of std::equal with four iterators also returns false if the lengths differ, so
    // neither text is read past its end.
    return a_caseless ? std::equal(a_first.begin(), a_first.end(), a_second.begin(), a_second.end(),
                                   EqualCaseless)
                      : a_first == a_second;
}

} // namespace

// Finds a match only if it lies completely within the first a_count characters: "cd" in "abcdef"
// is found with a count of 4, but not with 3.
const char* COsString::StrNstr(const char* a_text, const char* a_needle, size_t a_count,
                               bool a_caseless)
{
    if (a_text == nullptr || a_needle == nullptr) {
        OS_LOG_SEVERE("StrNstr failed...%p %p", a_text, a_needle);
        return nullptr;
    }
    return a_count == 0 ? nullptr : Find({a_text, strnlen(a_text, a_count)}, a_needle, a_caseless);
}

const char* COsString::StrIstr(const char* a_text, const char* a_needle)
{
    if (a_text == nullptr || a_needle == nullptr) {
        OS_LOG_SEVERE("StrIstr failed...%p %p", a_text, a_needle);
        return nullptr;
    }
    return Find(a_text, a_needle, true);
}

// Returns 0 for a match and a nonzero value otherwise, which gives no sort order. A mismatch goes
// back to the last '*' and lets it take one more character. For "a*bc" and "abbc", the first try
// at "bc" fails on the second 'b', so the search restarts there and succeeds.
int COsString::StrWildCmp(const char* a_pattern, const char* a_text)
{
    const char* afterStar = nullptr;
    const char* retry = nullptr; // where to continue if the last '*' must match one more character
    while (*a_text != 0) {
        // This test comes before the comparison of characters; otherwise a '*' in the text would
        // use up the wildcard as an ordinary character.
        if (*a_pattern == '*') {
            afterStar = ++a_pattern;
            retry = a_text + 1;
        } else if (*a_pattern == *a_text || *a_pattern == '?') {
            ++a_pattern;
            ++a_text;
        } else if (afterStar != nullptr) {
            a_pattern = afterStar;
            a_text = retry++;
        } else {
            return 1;
        }
    }
    // Stars left at the end match nothing more, so they are skipped. What follows is the
    // terminator, 0, on a match, or else a pattern character that found no partner.
    return a_pattern[std::strspn(a_pattern, "*")];
}

bool COsString::StrStartsWith(const char* a_text, const char* a_prefix, bool a_caseless)
{
    if (a_text == nullptr || a_prefix == nullptr) {
        OS_LOG_SEVERE("StrStartsWith failed...%p %p", a_text, a_prefix);
        return false;
    }
    const std::string_view prefix = a_prefix;
    // Reads no more of the text than the prefix is long. A shorter text gives a shorter view,
    // which Equal rejects.
    return Equal({a_text, strnlen(a_text, prefix.size())}, prefix, a_caseless);
}

bool COsString::StrEndsWith(const char* a_text, const char* a_suffix, bool a_caseless)
{
    if (a_text == nullptr || a_suffix == nullptr) {
        OS_LOG_SEVERE("StrEndsWith failed...%p %p", a_text, a_suffix);
        return false;
    }
    const std::string_view text = a_text;
    const std::string_view suffix = a_suffix;
    // The size check must come first, since the subtraction would wrap around for a suffix longer
    // than the text.
    return text.size() >= suffix.size() &&
           Equal(text.substr(text.size() - suffix.size()), suffix, a_caseless);
}

const char* COsString::StrFirstWhitespace(const char* a_text)
{
    if (a_text == nullptr) {
        OS_LOG_SEVERE("a_szSrc is null...");
        return nullptr;
    }
    while (*a_text != 0 && !IsSpace(*a_text)) {
        ++a_text;
    }
    // Without whitespace in the text, this points to the terminator, not to null.
    return a_text;
}

const char* COsString::StrFirstNonWhitespace(const char* a_text)
{
    if (a_text == nullptr) {
        OS_LOG_SEVERE("a_szSrc is null...");
        return nullptr;
    }
    // Needs no check for the end, because the terminator doesn't count as whitespace.
    while (IsSpace(*a_text)) {
        ++a_text;
    }
    return a_text;
}

int COsString::SStrLen(const char* a_buffer, size_t a_max)
{
    if (a_buffer == nullptr) {
        return -1;
    }
    const size_t length = strnlen(a_buffer, a_max);
    // Reaching a_max means that no terminator was found within the limit, so the longest accepted
    // length is a_max - 1.
    if (length == a_max) {
        OS_LOG_SEVERE("SStrLen failed...<%16.*s>", static_cast<int>(std::min<size_t>(a_max, 16)),
                      a_buffer);
        return -1;
    }
    return static_cast<int>(length);
}

// Counts code points, not bytes. Invalid text gives 0, the same result as empty text.
int COsString::SUtf8Len(const char* a_text)
{
    int characters = 0;
    for (const char* next = a_text; *next != 0; ++characters) {
        uint32_t value = 0;
        const int bytes = OsUtf8Decode(next, &value);
        // Comparing the bytes read with the size the value needs rejects overlong forms, such as
        // two bytes for a value that fits into one.
        if (bytes == 0 || bytes != OsGetUtf8Size(value) || value > 0x10FFFF ||
            OsIsSurrogate(value)) {
            OS_LOG_SEVERE("MultiByteToWideChar failed <%s>", a_text);
            return 0;
        }
        next += bytes;
    }
    return characters;
}

char* COsString::SStrTok(char* a_text, const char* a_delimiters, char** a_save)
{
    if (a_delimiters == nullptr || a_save == nullptr) {
        OS_LOG_SEVERE("SStrTok failed...%p %p", a_delimiters, static_cast<void*>(a_save));
        return nullptr;
    }
    // A null a_text is allowed here: it continues with the text saved in a_save. Each token is
    // ended by writing a terminator into the caller's text.
    return strtok_r(a_text, a_delimiters, a_save);
}

wchar_t* COsString::SWcsTok(wchar_t* a_text, const wchar_t* a_delimiters, wchar_t** a_save)
{
    return std::wcstok(a_text, a_delimiters, a_save);
}

void COsString::SStrTrim(char* a_dst, size_t a_size, const char* a_src)
{
    if (a_dst == nullptr || a_size == 0 || a_src == nullptr) {
        OS_LOG_SEVERE("SStrTrim failed...%p %zu %p", a_dst, a_size, a_src);
        return;
    }
    std::string_view text = StrFirstNonWhitespace(a_src);
    while (!text.empty() && IsSpace(text.back())) {
        text.remove_suffix(1);
    }
    // The text needs one more byte for its terminator. A result that doesn't fit isn't shortened;
    // the function returns before it writes to a_dst.
    if (text.size() >= a_size) {
        OS_LOG_SEVERE("SStrTrim failed...<%s>", a_src);
        return;
    }
    OsStrCopyOrTruncate(a_dst, a_size, text);
}

EOSSTS COsString::SStrReplace(char* a_buffer, size_t a_size, const char* a_find,
                              const char* a_replacement, bool a_all)
{
    if (a_buffer == nullptr || a_size == 0 || a_find == nullptr || a_replacement == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    const size_t findLength = std::strlen(a_find);
    const size_t newLength = std::strlen(a_replacement);
    size_t length = std::strlen(a_buffer);
    char* found = findLength == 0 ? nullptr : std::strstr(a_buffer, a_find);
    if (found == nullptr) {
        return OS_STS_NOTAVAILABLE;
    }
    do {
        // Subtracting first can't wrap, because the match is part of the text. Replacing 1
        // character by 4 in a text of 5 gives 8, which needs a buffer of 9. With a_all,
        // replacements made before a failure remain.
        if (length - findLength + newLength >= a_size) {
            OS_LOG_ERROR("buffer overflow...<%s> %zu <%s> <%s>", a_buffer, a_size, a_find,
                         a_replacement);
            return OS_STS_FAILED;
        }
        const char* rest = found + findLength;
        // The tail, including its terminator, must move before the replacement is written, or a
        // longer replacement would overwrite it. The ranges can overlap, hence memmove.
        std::memmove(found + newLength, rest, a_buffer + length + 1 - rest);
        std::memcpy(found, a_replacement, newLength);
        length = length - findLength + newLength;
        // Continues after the inserted text, so replacing "a" by "aa" ends instead of matching its
        // own output.
        found = std::strstr(found + newLength, a_find);
    } while (a_all && found != nullptr);
    return OS_STS_SUCCESS;
}

char* COsString::StrDup(const char* a_src, const char* a_file, int a_line, size_t a_extra)
{
    if (a_src == nullptr) {
        return nullptr;
    }
    const size_t length = std::strlen(a_src);
    auto* copy = static_cast<char*>(OsMemAllocAt(a_file, a_line, length + 1 + a_extra));
    if (copy == nullptr) {
        OS_LOG_ERROR("OsMemAlloc failed...");
        return nullptr;
    }
    std::memcpy(copy, a_src, length);
    return copy;
}
