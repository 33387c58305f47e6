// The functions of COsXmlTask that write a text. They call the functions of OsXmlTaskText.

#include "os/document/os_cosxmltask.h"

#include <charconv>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "os/base/os_mutex.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltasktext.h"
#include "os/process/os_costhread.h"

// Contains the text that a COsXmlTask writes. If a_name isn't empty, each thread writes its own
// text.
class COsXmlTaskImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posxmltaskimpl is null...";
    // The constructor raises smaller requests to this size, so a caller that asks for 100 bytes
    // gets a buffer of 65536.
    static constexpr size_t ms_leastSize = 65536;

    // Without a name, the single shared text is created here. With a name, nothing is allocated
    // yet, and each thread gets its text on its first call.
    COsXmlTaskImpl(const char* a_name, size_t a_size, bool a_isGrowing)
        : m_name(OsStrOrDefault(a_name)), m_size(std::max(a_size, ms_leastSize)),
          m_isGrowing(a_isGrowing)
    {
        if (m_name.empty()) {
            m_own = std::make_unique<OsXmlTaskText>(m_size, nullptr, m_isGrowing);
        }
    }

    // Only the constructor sets m_own, so this test needs no lock. A shared text isn't locked here
    // either, so threads that use the same unnamed writer must take turns.
    OsXmlTaskText& GetTaskText() { return m_own ? *m_own : GetTextOfCurrentThread(); }

private:
    // The text is held by pointer so that it keeps its address when m_texts grows or loses other
    // entries. GetTextOfCurrentThread returns a reference that is used after the lock has been
    // released.
    struct ThreadText {
        uint64_t thread;
        std::unique_ptr<OsXmlTaskText> text;
    };

    // The lock protects the list, not the texts. That suffices because a thread only ever receives
    // the entry with its own id, and an entry is removed only once its thread no longer runs.
    OsXmlTaskText& GetTextOfCurrentThread()
    {
        const uint64_t thread = COsThread::GetThreadId();
        const OsGuard guard(m_lock);
        for (const ThreadText& each : m_texts) {
            if (each.thread == thread) {
                return *each.text;
            }
        }
        // Texts of ended threads are removed only when a new thread arrives. This keeps the usual
        // lookup cheap, and stops the list from growing with every thread that has ever used the
        // writer.
        std::erase_if(m_texts, [](const ThreadText& a_each) {
            return !COsThread::IsThreadRunning(a_each.thread);
        });
        m_texts.push_back(
            {thread, std::make_unique<OsXmlTaskText>(m_size, m_name.c_str(), m_isGrowing)});
        return *m_texts.back().text;
    }

    // The name is copied because texts for further threads are created long after the constructor
    // has returned.
    const std::string m_name;
    const size_t m_size;
    const bool m_isGrowing;
    // Null exactly if m_name isn't empty. GetTaskText uses this to choose between the shared text
    // and the text of the thread.
    std::unique_ptr<OsXmlTaskText> m_own;
    OsMutex m_lock;
    std::vector<ThreadText> m_texts OS_GUARDED_BY(m_lock); // each text is used only by its thread
};

// Calls a member function of OsXmlTaskText on the text that belongs to the calling thread. The
// text is looked up again on each call, so with a named buffer, all calls from StartTask to
// FinalizeTask must come from the same thread. a_missing is the result if there is no
// implementation object.
template <class Missing, class Operation, class... Args>
static auto CallTextOr(Missing a_missing, const OsPtr<COsXmlTaskImpl>& a_impl,
                       Operation a_operation, Args... a_args)
{
    return OsCallImplOr(a_missing, a_impl, [&](COsXmlTaskImpl& a_task) {
        return (a_task.GetTaskText().*a_operation)(a_args...);
    });
}

// For functions whose result is void, or for which 0 is a suitable answer without an
// implementation, such as Size.
template <class Operation, class... Args>
static auto CallText(const OsPtr<COsXmlTaskImpl>& a_impl, Operation a_operation, Args... a_args)
{
    return CallTextOr(0, a_impl, a_operation, a_args...);
}

// std::to_chars doesn't depend on the locale and writes no NUL, so the digits are passed on with
// their length. The longest 64-bit numbers, such as -9223372036854775808, have 20 characters, so
// 24 are enough and the conversion can't fail.
template <class Number>
static void AddNumericArgument(const OsPtr<COsXmlTaskImpl>& a_impl, const char* a_name,
                               Number a_value, bool a_noIndent)
{
    char digits[24];
    const char* const end = std::to_chars(std::begin(digits), std::end(digits), a_value).ptr;
    CallText(a_impl, &OsXmlTaskText::AddElementWithValue, a_name, std::string_view(digits, end),
             a_noIndent);
}

COsXmlTask::COsXmlTask(const char* a_bufferName, size_t a_size)
    : COsXmlTask(a_bufferName, a_size, false)
{
}

COsXmlTask::COsXmlTask(const char* a_bufferName, size_t a_size, bool a_isGrowing)
    : m_impl(OS_NEW(COsXmlTaskImpl, a_bufferName, a_size, a_isGrowing))
{
}

// Defined here because COsXmlTaskImpl must be a complete type where m_impl is destroyed, and the
// header only declares it.
COsXmlTask::~COsXmlTask() = default;

void COsXmlTask::StartTask(int64_t a_id, int64_t a_replyId, const char* a_status)
{
    CallText(m_impl, &OsXmlTaskText::StartTask, a_id, a_replyId, a_status);
}

void COsXmlTask::FinalizeTask() { CallText(m_impl, &OsXmlTaskText::FinalizeTask); }

void COsXmlTask::StartNonTask(const char* a_name, int a_depth)
{
    CallText(m_impl, &OsXmlTaskText::StartNonTask, a_name, a_depth);
}

void COsXmlTask::FinalizeNonTask(const char* a_name)
{
    CallText(m_impl, &OsXmlTaskText::FinalizeNonTask, a_name);
}

void COsXmlTask::StartCommand(const char* a_name, int a_depth)
{
    CallText(m_impl, &OsXmlTaskText::StartCommand, a_name, a_depth);
}

void COsXmlTask::FinalizeCommand(const char* a_name)
{
    CallText(m_impl, &OsXmlTaskText::FinalizeCommand, a_name);
}

void COsXmlTask::AddArgument(const char* a_name, const char* a_value, bool a_noIndent)
{
    CallText(m_impl, &OsXmlTaskText::AddArgument, a_name, a_value, a_noIndent);
}

void COsXmlTask::AddArgument(const char* a_name, int a_value, bool a_noIndent)
{
    AddNumericArgument(m_impl, a_name, a_value, a_noIndent);
}

void COsXmlTask::AddArgument(const char* a_name, unsigned a_value, bool a_noIndent)
{
    AddNumericArgument(m_impl, a_name, a_value, a_noIndent);
}

// There are overloads for long and for long long because int64_t is one or the other, depending on
// the platform. Without both, a call with such a value could be ambiguous.
void COsXmlTask::AddArgument(const char* a_name, long a_value, bool a_noIndent)
{
    AddNumericArgument(m_impl, a_name, a_value, a_noIndent);
}

void COsXmlTask::AddArgument(const char* a_name, unsigned long a_value, bool a_noIndent)
{
    AddNumericArgument(m_impl, a_name, a_value, a_noIndent);
}

void COsXmlTask::AddArgument(const char* a_name, long long a_value, bool a_noIndent)
{
    AddNumericArgument(m_impl, a_name, a_value, a_noIndent);
}

void COsXmlTask::AddArgument(const char* a_name, unsigned long long a_value, bool a_noIndent)
{
    AddNumericArgument(m_impl, a_name, a_value, a_noIndent);
}

// Writes six decimals like printf("%f"), but always with a decimal point, regardless of the locale
// of the host process.
void COsXmlTask::AddArgumentDouble(const char* a_name, double a_value, bool a_noIndent)
{
    // The largest double has 309 digits before the point. With a sign, the point and six decimals
    // that makes 317 characters, and the buffer has 308 + 16 = 324.
    char digits[std::numeric_limits<double>::max_exponent10 + 16];
    const char* const end =
        std::to_chars(std::begin(digits), std::end(digits), a_value, std::chars_format::fixed, 6)
            .ptr;
    CallText(m_impl, &OsXmlTaskText::AddElementWithValue, a_name, std::string_view(digits, end),
             a_noIndent);
}

void COsXmlTask::AddArgumentHexPtr(const char* a_name, const void* a_pointer)
{
    // Space for the prefix, two hexadecimal digits per byte, and a NUL. With pointers of 8 bytes,
    // that is 2 + 16 + 1 = 19.
    char digits[2 + 2 * sizeof(a_pointer) + 1] = "0x";
    // The digits go behind the prefix, so the size is reduced by the same 2 bytes.
    COsString::PtrToStr(digits + 2, sizeof(digits) - 2, a_pointer);
    AddArgument(a_name, digits);
}

void COsXmlTask::AddArgumentSafe(const char* a_name, const char* a_value)
{
    CallText(m_impl, &OsXmlTaskText::AddArgumentSafe, a_name, a_value);
}

void COsXmlTask::AddArgumentCheck(const char* a_name, const char* a_value)
{
    CallText(m_impl, &OsXmlTaskText::AddArgumentCheck, a_name, a_value);
}

void COsXmlTask::AddStatus(const char* a_word)
{
    CallText(m_impl, &OsXmlTaskText::AddStatus, a_word);
}

void COsXmlTask::AddPassThrough(const char* a_text, size_t a_length, int a_tabs)
{
    CallText(m_impl, &OsXmlTaskText::AddPassThrough, a_text, a_length, a_tabs);
}

// With a named buffer, this is the text of the calling thread. A thread can't fetch what another
// thread has written.
char* COsXmlTask::GetTaskBuffer()
{
    return CallTextOr(nullptr, m_impl, &OsXmlTaskText::GetTaskBuffer);
}

size_t COsXmlTask::Size() const { return CallText(m_impl, &OsXmlTaskText::Size); }

// The fallback is true, so that a caller who checks for errors after writing notices that there
// was nothing to write to.
bool COsXmlTask::IsError(bool a_clear)
{
    return CallTextOr(true, m_impl, &OsXmlTaskText::IsError, a_clear);
}

void COsXmlTask::Clear() { CallText(m_impl, &OsXmlTaskText::Clear); }

// The fallback 1 is the same value that OsXmlTaskText::SetTaskBuffer returns on failure.
int COsXmlTask::SetTaskBuffer(const char* a_text)
{
    return CallTextOr(1, m_impl, &OsXmlTaskText::SetTaskBuffer, a_text);
}

void COsXmlTask::SetId(int64_t a_id) { CallText(m_impl, &OsXmlTaskText::SetId, a_id); }

void COsXmlTask::SetReplyId(int64_t a_replyId)
{
    CallText(m_impl, &OsXmlTaskText::SetReplyId, a_replyId);
}

void COsXmlTask::SetBytes() { CallText(m_impl, &OsXmlTaskText::SetBytes); }
