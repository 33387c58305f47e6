// The functions of COsXml that search a text without parsing it. This is a fast way to read a
// single value of a task or reply.

#include "os/document/os_cosxml.h"

#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <string>
#include <string_view>

#include "os/document/os_cosxmldocument.h"

static void LogContentOverflow(const char* a_start, const char* a_xml)
{
    OS_LOG_SEVERE("data overflow: %s %s", a_start, a_xml);
}
static void LogContentOverflow(const wchar_t* a_start, const wchar_t* a_xml)
{
    OS_LOG_SEVERE("data overflow: %S %S", a_start, a_xml);
}

// Returns the text between the first a_start and the next a_end that isn't in a CDATA section. If
// a_start or a_end is missing, the result has no data pointer.
template <class Char>
static std::basic_string_view<Char> FindTextBetween(std::basic_string_view<Char> a_xml,
                                                    std::basic_string_view<Char> a_start,
                                                    std::basic_string_view<Char> a_end)
{
    const size_t begin = a_xml.find(a_start);
    if (begin == a_xml.npos) {
        return {};
    }
    a_xml.remove_prefix(begin + a_start.size());
    size_t end = OsXmlFindEndTag(a_xml, a_end);
    // If a CDATA section has no end, OsXmlFindEndTag finds nothing. Then use the first a_end, even
    // if it is in the CDATA section.
    end = end == a_xml.npos ? a_xml.find(a_end) : end;
    return end == a_xml.npos ? std::basic_string_view<Char>() : a_xml.substr(0, end);
}

// Implements COsXml::GetContent. Returns a_resultIfMissing if a_start or a_end isn't found.
template <class Char>
static int CopyTextBetween(const Char* a_xml, const Char* a_start, const Char* a_end, Char* a_out,
                           size_t a_size, bool a_stripCdata, int a_resultIfMissing)
{
    if (a_out == nullptr) {
        return 0;
    }
    const bool inPlace = a_out == a_xml;
    if (!inPlace) {
        *a_out = 0;
    }
    if (a_xml == nullptr || a_start == nullptr || a_end == nullptr) {
        return 0;
    }

    std::basic_string<Char> joined;
    auto content = FindTextBetween<Char>(a_xml, a_start, a_end);
    if (content.data() == nullptr) {
        *a_out = 0;
        return a_resultIfMissing;
    }
    if (inPlace || a_stripCdata) {
        content = OsXmlRemoveCdataMarkers(content, &joined);
    }
    if (a_size != 0 && content.size() >= a_size) {
        LogContentOverflow(a_start, a_xml);
        *a_out = 0;
        return 0;
    }
    std::char_traits<Char>::move(a_out, content.data(), content.size());
    a_out[content.size()] = 0;
    return inPlace && content.empty() ? 0 : 1;
}

int COsXml::GetContent(const char* a_xml, const char* a_start, const char* a_end, char* a_out,
                       size_t a_size, bool a_stripCdata)
try {
    return CopyTextBetween(a_xml, a_start, a_end, a_out, a_size, a_stripCdata, 0);
}
OS_CATCH(0)

int COsXml::GetContent(const wchar_t* a_xml, const wchar_t* a_start, const wchar_t* a_end,
                       wchar_t* a_out, size_t a_size, bool a_stripCdata)
try {
    return CopyTextBetween(a_xml, a_start, a_end, a_out, a_size, a_stripCdata, 1);
}
OS_CATCH(0)

int COsXml::ReplaceContent(char* a_xml, size_t a_size, const char* a_start, const char* a_end,
                           const char* a_content)
{
    if (a_xml == nullptr || a_start == nullptr || a_end == nullptr || a_content == nullptr) {
        return 0;
    }
    const std::string_view old = FindTextBetween<char>(a_xml, a_start, a_end);
    if (old.data() == nullptr) {
        return 0;
    }
    const size_t length = strlen(a_content);
    const size_t tail = strlen(old.data() + old.size()) + 1;
    const size_t position = static_cast<size_t>(old.data() - a_xml);
    if (position + length + tail > a_size) {
        LogContentOverflow(a_start, a_xml);
        return 0;
    }
    memmove(a_xml + position + length, old.data() + old.size(), tail);
    memcpy(a_xml + position, a_content, length);
    return 1;
}

bool COsXml::CheckForCommand(const char* a_xml, const char* a_word, int a_limit)
{
    if (a_xml == nullptr || a_word == nullptr) {
        return false;
    }
    if (a_limit < 0) {
        return strstr(a_xml, a_word) != nullptr;
    }
    const size_t length = strnlen(a_xml, static_cast<size_t>(a_limit));
    return memmem(a_xml, length, a_word, strlen(a_word)) != nullptr;
}

bool COsXml::CheckForCommandAndArgument(const char* a_xml, const char* a_command,
                                        const char* a_argument, int a_limit)
{
    return CheckForCommand(a_xml, a_argument, a_limit) &&
           CheckForCommand(a_xml, a_command, a_limit);
}

// Reads the number after a_attributeStart, such as "id='", in the start tag of a task.
static bool ParseTaskAttribute(const char* a_xml, std::string_view a_attributeStart,
                               uint64_t* a_value, const char* a_nameForLog)
{
    constexpr size_t startTagLimit = 256;
    if (a_xml == nullptr || a_value == nullptr) {
        OS_LOG_SEVERE("%s is null", a_xml == nullptr ? "a_szXml" : a_nameForLog);
        return false;
    }
    if (strncmp(a_xml, "<task ", 6) != 0) {
        OS_LOG_SEVERE("not an XML task");
        return false;
    }
    const std::string_view tag(a_xml, strnlen(a_xml, startTagLimit));
    const size_t found = tag.find(a_attributeStart);
    if (found == tag.npos) {
        return false;
    }
    *a_value = strtoull(a_xml + found + a_attributeStart.size(), nullptr, 10);
    return true;
}

bool COsXml::GetTaskPropertyId(const char* a_xml, uint64_t* a_value)
{
    return ParseTaskAttribute(a_xml, "id='", a_value, "a_pu64Id");
}

bool COsXml::GetTaskPropertyReply(const char* a_xml, uint64_t* a_value)
{
    return ParseTaskAttribute(a_xml, "reply='", a_value, "a_pu64Reply");
}

bool COsXml::GetTaskPropertyBytes(const char* a_xml, uint64_t* a_value)
{
    // The caller may have received only the beginning of the task. If the closing quote is missing,
    // the last digits of the number may be missing, too.
    const char* word = a_xml == nullptr ? nullptr : strstr(a_xml, "bytes='");
    if (word != nullptr && strchr(word + 7, '\'') == nullptr) {
        return false;
    }
    return ParseTaskAttribute(a_xml, "bytes='", a_value, "a_pu64Bytes");
}

EOSSTS COsXml::FindBlock(const char** a_block, size_t* a_length, const char* a_xml,
                         const char* a_listTag, const char* a_itemTag, const char* a_keyTag,
                         const char* a_key, const char*)
try {
    const auto open = [](const char* a_tag) { return "<" + std::string(a_tag) + ">"; };
    const auto close = [](const char* a_tag) { return "</" + std::string(a_tag) + ">"; };

    std::string_view list = FindTextBetween<char>(a_xml, open(a_listTag), close(a_listTag));
    if (list.data() == nullptr) {
        OS_LOG_DEBUG("List tag not found: %s", a_listTag);
        return OS_STS_FAILED;
    }
    const std::string itemOpen = open(a_itemTag);
    const std::string itemClose = close(a_itemTag);
    const std::string key = open(a_keyTag) + a_key + close(a_keyTag);
    for (size_t begin; (begin = list.find(itemOpen)) != list.npos;) {
        const size_t end = list.find(itemClose, begin);
        if (end == list.npos) {
            OS_LOG_ERROR("No matching end tag found: %s", a_itemTag);
            return OS_STS_FAILED;
        }
        const std::string_view item = list.substr(begin, end + itemClose.size() - begin);
        if (item.find(key) != item.npos) {
            OS_LOG_DEBUG("Found a match");
            *a_block = item.data();
            *a_length = item.size();
            return OS_STS_SUCCESS;
        }
        list.remove_prefix(end + itemClose.size());
    }
    OS_LOG_DEBUG("No match found");
    return OS_STS_NOTHING;
}
OS_CATCH(OS_STS_FAILED)
