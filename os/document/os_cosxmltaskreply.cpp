// The static functions of COsXmlTask, which read the id of a task, return replies that contain only
// a status, and adapt the replies of other libraries.

#include <array>
#include <atomic>
#include <charconv>
#include <cstring>

#include "os/document/os_cosxml.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_cosxmltasktext.h"

using Envelope = OsXmlTaskEnvelope;

// Reads the id directly from the start tag, without parsing the document. A tag without an id
// gives 0 and no log entry, while text that isn't a task is logged.
int64_t COsXmlTask::GetTaskId(const char* a_task)
{
    if (a_task == nullptr) {
        OS_LOG_SEVERE("a_szTask is NULL...");
        return 0;
    }
    const std::string_view text = a_task + std::strspn(a_task, " \t\r\n");
    if (!text.starts_with("<task")) {
        OS_LOG_SEVERE("a_szTask does not start with: <task");
        return 0;
    }
    static constexpr std::string_view mark = "id='";
    // Only the start tag is searched, so that an id=' in a nested element isn't taken for the id
    // of the task. The search for its end begins at 1 to skip the < of the tag itself.
    const std::string_view head = text.substr(0, text.find_first_of("<>", 1));
    const size_t found = head.find(mark);
    if (found == std::string_view::npos) {
        return 0;
    }
    const std::string_view value = head.substr(found + mark.size());
    const std::string_view digits = value.substr(0, Envelope::ms_digits);
    uint64_t id = 0;
    const char* const end = std::from_chars(digits.begin(), digits.end(), id).ptr;
    // The order of the tests matters. Only if all 20 digits were read is it certain that value is
    // long enough for substr, which throws if the offset is beyond the end.
    if (end != digits.begin() + Envelope::ms_digits ||
        !value.substr(Envelope::ms_digits).starts_with('\'')) {
        OS_LOG_SEVERE("a_szTask does not have a valid id=");
    }
    return static_cast<int64_t>(id);
}

// Creates a reply that contains only the status a_status. The reply is created at compile time.
template <size_t t_size>
static consteval auto CreateStatusReply(const char (&a_status)[t_size])
{
    constexpr std::string_view before = "\t<reportstatus>\n\t\t<status>";
    constexpr std::string_view after = "</status>\n\t</reportstatus>\n</task>";
    // t_size includes the NUL of the string literal, hence the - 1. For "fail", t_size is 5 and 4
    // characters are counted.
    constexpr size_t length = Envelope::ms_text.size() + before.size() + t_size - 1 + after.size();
    // The array has one more byte than the text and starts out as zeros, so the last byte remains
    // as the terminating NUL.
    std::array<char, length + 1> text = {};
    char* place = text.data();
    for (const std::string_view part :
         {Envelope::ms_text, before, std::string_view(a_status), after}) {
        place = std::copy(part.begin(), part.end(), place);
    }
    // As in FinalizeTask, the number is the length of the whole text, from the start tag to the
    // end tag, without the NUL.
    Envelope::WriteNumber(&text[Envelope::ms_bytesOffset], length);
    return text;
}

// The replies are constants that exist as long as the program, so the functions below can return
// pointers to them from any thread. Callers must neither change nor free them.
static constexpr auto s_success = CreateStatusReply("success");
static constexpr auto s_fail = CreateStatusReply("fail");
static constexpr auto s_busy = CreateStatusReply("busy");
static constexpr auto s_disconnected = CreateStatusReply("disconnected");
static constexpr auto s_notavailable = CreateStatusReply("notavailable");
static constexpr auto s_notowner = CreateStatusReply("notowner");

const char* COsXmlTask::ReportStatusSuccess() { return s_success.data(); }
const char* COsXmlTask::ReportStatusFail() { return s_fail.data(); }
const char* COsXmlTask::ReportStatusBusy() { return s_busy.data(); }
const char* COsXmlTask::ReportStatusDisconnected() { return s_disconnected.data(); }
const char* COsXmlTask::ReportStatusNotavailable() { return s_notavailable.data(); }
const char* COsXmlTask::ReportStatusNotowner() { return s_notowner.data(); }

// The id starts at 0, so the reply refers to task 0 if the call doesn't store an id.
static uint64_t GetRequestId(const char* a_request)
{
    uint64_t id = 0;
    COsXml::GetTaskPropertyId(a_request, &id);
    return id;
}

// Increments the counter atomically, because several threads may use the same counter.
static int NextId(int* a_counter) { return ++std::atomic_ref(*a_counter); }

// Keeps the content of a_reply but replaces its <task> tag by a new one with the attributes of
// this library. a_counter must not be null, because it is dereferenced as soon as a new reply is
// written.
const char* COsXmlTask::FixReplyTaskAttributes(const char* a_request, const char* a_reply,
                                               COsXmlTask* a_writer, int* a_counter)
{
    if (a_reply == nullptr || *a_reply == '\0') {
        OS_LOG_SEVERE("Lexicon call returned NULL");
        return ReportStatusFail();
    }
    const char* body = std::strchr(a_reply, '>');
    const char* const end = body == nullptr ? nullptr : std::strstr(body, "</task>");
    // This is decided before NextId is called, so a reply that is returned unchanged doesn't use
    // up an id.
    if (a_writer == nullptr || end == nullptr) {
        return a_reply;
    }
    body++;
    // Skips one line break after the start tag, either CR LF or LF. AddPassThrough only removes a
    // leading LF, so a CR would otherwise end up in the new reply.
    body += std::strncmp(body, "\r\n", 2) == 0 ? 2 : *body == '\n' ? 1 : 0;
    a_writer->StartTask(NextId(a_counter), static_cast<int64_t>(GetRequestId(a_request)), nullptr);
    // An empty body must not be passed on. AddPassThrough takes the length 0 to mean that the text
    // ends with a NUL, and would copy the old </task> tag too.
    if (body < end) {
        a_writer->AddPassThrough(body, end - body, 0);
    }
    a_writer->FinalizeTask();
    // StartTask has reset earlier errors, so this only concerns the current reply, for example one
    // that doesn't fit. The returned text belongs to a_writer and changes with its next use.
    return a_writer->IsError(false) ? ReportStatusFail() : a_writer->GetTaskBuffer();
}

// Returns true if a_text begins with a <task> tag as StartTask writes it.
static bool BeginsWithTaskTag(std::string_view a_text)
{
    // A digit or # in the model stands for a place in a number, where a_text may have any digit or
    // #. All other characters must be identical.
    const auto fits = [](char a_model, char a_each) {
        const bool isNumber = a_model == '0' || a_model == '#';
        return isNumber ? (a_each >= '0' && a_each <= '9') || a_each == '#' : a_each == a_model;
    };
    // The size is compared first because std::equal reads as many characters from a_text as the
    // model has.
    return a_text.size() >= Envelope::ms_text.size() &&
           std::equal(Envelope::ms_text.begin(), Envelope::ms_text.end(), a_text.begin(), fits);
}

void COsXmlTask::FixDestroyReplyTaskAttributes(const char* a_request, char* a_reply, int* a_counter)
{
    if (a_reply == nullptr || !BeginsWithTaskTag(a_reply)) {
        OS_LOG_SEVERE("not an XML task");
        return;
    }
    // The numbers have a fixed width and are overwritten in place, so the length of the text
    // doesn't change and no content has to be moved. This relies on the tag having the exact
    // layout that BeginsWithTaskTag has checked.
    Envelope::WriteNumber(a_reply + Envelope::ms_bytesOffset, std::strlen(a_reply));
    Envelope::WriteNumber(a_reply + Envelope::ms_idOffset, NextId(a_counter));
    Envelope::WriteNumber(a_reply + Envelope::ms_replyOffset, GetRequestId(a_request));
}
