// Appends tags and values to the text of a task.

#include "os/document/os_cosxmltasktext.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <string>

#include "os/document/os_cosxmldocument.h"
#include "os/document/os_xmlelement.h"

using Envelope = OsXmlTaskEnvelope;

static constexpr const char* s_outOfOrder = "xmltask>>> out of order...";
static constexpr const char* s_nameIsNull = "xmltask>>> a_pszName is null...";

// Copies the text without a NUL and returns the position after it, so that calls can be chained.
// The caller must have reserved the space.
static char* WriteText(char* a_position, std::string_view a_text)
{
    return a_position + a_text.copy(a_position, a_text.size());
}

// a_count must not be negative, because memset would take it as a huge size.
static char* WriteTabs(char* a_position, int a_count)
{
    std::memset(a_position, '\t', a_count);
    return a_position + a_count;
}

OsXmlTaskText::OsXmlTaskText(size_t a_size, const char* a_name, bool a_isGrowing)
    : m_isGrowing(a_isGrowing)
{
    if (!m_text.Alloc(a_size, OS_SOURCE, __LINE__, a_name, false)) {
        throw std::bad_alloc(); // without a buffer, every call would fail
    }
    // Clear writes a NUL into the buffer, so it can only be called after the allocation.
    Clear();
}

void OsXmlTaskText::StartTask(int64_t a_id, int64_t a_replyId, const char* a_status)
{
    Clear();
    // If the start tag doesn't fit, the text stays closed and the offsets stay 0, so later calls
    // record errors instead of writing a task without a start tag.
    m_isOpen = Append(Envelope::ms_text);
    if (!m_isOpen) {
        return;
    }
    // These offsets are relative to the start tag. They are valid for m_text because Clear has
    // emptied it and the tag begins at 0.
    m_bytesOffset = Envelope::ms_bytesOffset;
    m_idOffset = Envelope::ms_idOffset;
    m_replyOffset = Envelope::ms_replyOffset;
    // For 0, the characters of the template are left as they are.
    if (a_id != 0) {
        SetId(a_id);
    }
    if (a_replyId != 0) {
        SetReplyId(a_replyId);
    }
    // This comes last because AddStatus needs an open text at depth 0.
    if (a_status != nullptr && *a_status != '\0') {
        AddStatus(a_status);
    }
}

void OsXmlTaskText::FinalizeTask()
{
    static constexpr std::string_view end = "</task>\n";
    // The offset is 0 if the document was started with StartNonTask, and the depth isn't 0 if a
    // command hasn't been finalized.
    if (!m_isOpen || m_bytesOffset == 0 || m_depth != 0) {
        return RecordError(s_outOfOrder);
    }
    // Checked before Append so that the log shows the size that would have been needed. The text
    // remains open in this case.
    if (!EnsureSpace(end.size())) {
        return RecordError("buffer overflow...%d", static_cast<int>(m_length + end.size()));
    }
    Append(end);
    m_isOpen = false;
    // The length is written last because it includes the end tag. The number replaces characters
    // in the start tag, so m_length stays correct.
    SetNumber(m_bytesOffset, m_length);
}

// The offsets remain 0 after Clear, so FinalizeTask, SetId, SetReplyId and SetBytes record an
// error for such a document.
void OsXmlTaskText::StartNonTask(const char* a_name, int a_depth)
{
    Clear();
    if (a_name == nullptr) {
        return RecordError(s_nameIsNull);
    }
    m_isOpen = true;
    // The depth of the root is the base for its content. If a_depth is 2, the first StartCommand
    // must pass 3.
    m_depth = std::max(a_depth, 0);
    AppendTagLine(m_depth, "<", a_name);
}

// Ends a document that isn't a task. The NUL at the end is part of such a document, so Size counts
// it.
void OsXmlTaskText::FinalizeNonTask(const char* a_name)
{
    if (a_name == nullptr) {
        return RecordError(s_nameIsNull);
    }
    if (!IsOpen()) {
        return;
    }
    AppendTagLine(m_depth, "</", a_name);
    // The length is given explicitly because a string_view made from the literal alone would be
    // empty. AppendUninitializedBytes adds another NUL after this one, which isn't counted.
    Append(std::string_view("\0", 1));
    m_isOpen = false;
    m_depth = 0;
}

void OsXmlTaskText::StartCommand(const char* a_name, int a_depth)
{
    if (a_name == nullptr) {
        return RecordError(s_nameIsNull);
    }
    if (!IsOpen()) {
        return;
    }
    // A command may only be one level deeper than the element that encloses it. After StartCommand
    // with depth 1, the next one needs depth 2, or depth 1 again if FinalizeCommand was called in
    // between. This reveals forgotten FinalizeCommand calls.
    if (a_depth != m_depth + 1) {
        return RecordError("xmltask>>> depth error...%d, must be %d", a_depth, m_depth + 1);
    }
    m_depth = a_depth;
    AppendTagLine(m_depth, "<", a_name);
}

// The name isn't compared with that of the matching StartCommand, so the caller must pass the same
// one.
void OsXmlTaskText::FinalizeCommand(const char* a_name)
{
    if (a_name == nullptr) {
        return RecordError(s_nameIsNull);
    }
    if (!IsOpen()) {
        return;
    }
    if (m_depth == 0) {
        return RecordError(s_outOfOrder);
    }
    // The tag is written before the depth is reduced, so it gets the same number of tabs as its
    // start tag.
    AppendTagLine(m_depth, "</", a_name);
    m_depth--;
}

void OsXmlTaskText::AddArgument(const char* a_name, const char* a_value, bool a_noIndent)
{
    // For a null value, the view has a null data pointer, which AddElement treats as an error. An
    // empty string isn't null and gives an empty element.
    AddElementWithValue(a_name, a_value == nullptr ? std::string_view() : a_value, a_noIndent);
}

void OsXmlTaskText::AddArgumentSafe(const char* a_name, const char* a_value)
{
    if (a_value == nullptr) {
        return AddElementWithValue(a_name, {}, false);
    }
    const std::string_view text = a_value;
    // The characters ]]> would end a CDATA section early, so text that contains them goes through
    // OsXmlWrapInCdata. Other text is copied straight into the buffer, between the two markers.
    if (text.find(g_osCdataClose) == std::string_view::npos) {
        return AddElement(a_name, g_osCdataOpen, text, g_osCdataClose, false);
    }
    AddElement(a_name, {}, OsXmlWrapInCdata(text), {}, false);
}

void OsXmlTaskText::AddArgumentCheck(const char* a_name, const char* a_value)
{
    // For example, "a < b" gets a CDATA section and "a b" doesn't. A null value takes the other
    // branch, where it is recorded as an error.
    if (a_value != nullptr && std::strpbrk(a_value, "<>&") != nullptr) {
        AddArgumentSafe(a_name, a_value);
    } else {
        AddArgument(a_name, a_value, false);
    }
}

// Adds an element with the text a_value. It is an error if a_value.data() is null.
void OsXmlTaskText::AddElementWithValue(const char* a_name, std::string_view a_value,
                                        bool a_noIndent)
{
    AddElement(a_name, {}, a_value, {}, a_noIndent);
}

// Calculates the full length first and reserves it in one step, so an element is either written
// completely or not at all. The writes below must add up to exactly this length.
void OsXmlTaskText::AddElement(const char* a_name, std::string_view a_prefix,
                               std::string_view a_value, std::string_view a_suffix, bool a_noIndent)
{
    if (a_name == nullptr || a_value.data() == nullptr) {
        return RecordError("xmltask>>> a_pszName or a_pszValue is null...");
    }
    if (!IsOpen()) {
        return;
    }
    // The depth is 0 directly in a <task> element, where values belong into a command. With
    // a_noIndent, the element is accepted there.
    if (m_depth == 0 && !a_noIndent) {
        return RecordError(s_outOfOrder);
    }
    const std::string_view name = a_name;
    const int tabs = a_noIndent ? 0 : m_depth + 1;
    static constexpr size_t brackets = std::string_view("<></>\n").size();
    // The name is counted twice, for the start tag and the end tag. The name "id" with the value
    // "7" at depth 1 takes 2 tabs + 6 + 4 + 1 = 13 bytes.
    char* place = AppendUninitializedBytes(tabs + brackets + 2 * name.size() + a_prefix.size() +
                                           a_value.size() + a_suffix.size());
    if (place == nullptr) {
        return;
    }
    place = WriteTabs(place, tabs);
    *place++ = '<';
    place = WriteText(place, name);
    *place++ = '>';
    place = WriteText(place, a_prefix);
    place = WriteText(place, a_value);
    place = WriteText(place, a_suffix);
    place = WriteText(place, "</");
    place = WriteText(place, name);
    WriteText(place, ">\n");
}

// The depth is fixed at 1, so this only works directly in the root at depth 0. Elsewhere,
// StartCommand records a depth error.
void OsXmlTaskText::AddStatus(const char* a_word)
{
    StartCommand("reportstatus", 1);
    AddArgument("status", a_word, false);
    FinalizeCommand("reportstatus");
}

void OsXmlTaskText::AddPassThrough(const char* a_text, size_t a_length, int a_tabs)
{
    if (a_text == nullptr) {
        return RecordError(s_nameIsNull);
    }
    if (!IsOpen()) {
        return;
    }
    // Even if a length is given, the text ends at the first NUL, so no NUL gets into the document.
    std::string_view text(a_text, a_length == 0 ? std::strlen(a_text) : strnlen(a_text, a_length));
    // With a_tabs 1, no tabs are added, but a newline at the start is kept, unlike with 0. Empty
    // text must not reach AppendIndented, which would count it as one line and reserve bytes that
    // it never writes.
    if (a_tabs > 0 && !text.empty()) {
        AppendIndented(text, a_tabs - 1);
    } else {
        if (text.starts_with('\n')) {
            text.remove_prefix(1);
        }
        Append(text);
    }
    // Remove a tab at the end. If a_text was cut out of another document, the tab is the
    // indentation of the end tag that followed.
    if (m_length > 0 && m_text[m_length - 1] == '\t') {
        // The NUL has to move along with the end of the text.
        m_text[--m_length] = '\0';
    }
}

void OsXmlTaskText::AppendIndented(std::string_view a_text, int a_tabs)
{
    size_t lines = std::count(a_text.begin(), a_text.end(), '\n');
    // A last line without a newline counts too. "a\nb" has 2 lines, so with 2 tabs it takes 3 + 2
    // * 2 = 7 bytes.
    lines += a_text.ends_with('\n') ? 0 : 1;
    char* place = AppendUninitializedBytes(a_text.size() + lines * a_tabs);
    while (place != nullptr && !a_text.empty()) {
        // The length includes the newline. In a last line without one, find returns npos, and
        // std::min selects the rest of the text.
        const size_t length = std::min(a_text.find('\n'), a_text.size() - 1) + 1;
        place = WriteText(WriteTabs(place, a_tabs), a_text.substr(0, length));
        a_text.remove_prefix(length);
    }
}

bool OsXmlTaskText::IsError(bool a_clear)
{
    const bool isError = m_isError;
    m_isError = isError && !a_clear;
    return isError;
}

// An offset of 0 means that the text has no such number. It can't be a real position, because the
// text begins with the tag itself. The buffer keeps its size, even if it has grown.
void OsXmlTaskText::Clear()
{
    m_length = m_bytesOffset = m_idOffset = m_replyOffset = 0;
    m_depth = 0;
    m_isOpen = m_isError = false;
    m_text[0] = '\0';
}

// The text stays closed, so only its numbers can be changed afterwards. a_text must not point into
// this buffer, because Clear overwrites its first character before the copy.
int OsXmlTaskText::SetTaskBuffer(const char* a_text)
{
    Clear();
    if (a_text == nullptr || !Append(a_text)) {
        RecordError("GetXmlTaskBuffer failed...");
        return 1;
    }
    m_bytesOffset = FindAttributeValueOffset("bytes='");
    m_idOffset = FindAttributeValueOffset("id='");
    m_replyOffset = FindAttributeValueOffset("reply='");
    return 0;
}

void OsXmlTaskText::SetId(int64_t a_id)
{
    // SetNumber takes an unsigned value, so -1 would be written as 18446744073709551615.
    if (a_id < 0) {
        return RecordError("xmltask>>> a_nTaskId is negative...");
    }
    SetNumber(m_idOffset, a_id);
}

void OsXmlTaskText::SetReplyId(int64_t a_replyId)
{
    if (a_replyId < 0) {
        return RecordError("xmltask>>> a_nReplyId is negative...");
    }
    SetNumber(m_replyOffset, a_replyId);
}

// Calculates the length of the text again, because callers may have changed the text in the buffer.
void OsXmlTaskText::SetBytes()
{
    // The search is limited to the buffer, in case a caller has overwritten the NUL.
    m_length = strnlen(m_text.Get(), m_text.GetElementCount() - 1);
    SetNumber(m_bytesOffset, m_length);
}

void OsXmlTaskText::SetNumber(size_t a_position, uint64_t a_value)
{
    if (a_position == 0) {
        return RecordError(s_outOfOrder); // the <task> tag doesn't contain this number
    }
    Envelope::WriteNumber(&m_text[a_position], a_value);
}

// Returns the offset of an attribute's value in the <task> tag. Returns 0 if the attribute is
// missing, or if its value doesn't have exactly 20 characters.
size_t OsXmlTaskText::FindAttributeValueOffset(std::string_view a_nameAndOpeningQuote) const
{
    const std::string_view text(m_text.Get(), m_length);
    // Without this limit, an attribute of a nested element could be found.
    const std::string_view head = text.substr(0, text.find('>'));
    const size_t found = head.find(a_nameAndOpeningQuote);
    if (found == std::string_view::npos) {
        return 0;
    }
    const size_t begin = found + a_nameAndOpeningQuote.size();
    // WriteNumber needs a place of exactly this width, so the closing quote must follow after 20
    // characters. In id='42' it comes after 2, and the result is 0.
    return head.find('\'', begin) == begin + Envelope::ms_digits ? begin : 0;
}

bool OsXmlTaskText::EnsureSpace(size_t a_byteCount)
{
    // The comparison is strict to keep one byte for the NUL. With 65536 bytes and a length of
    // 65530, 5 more characters fit, but not 6.
    if (a_byteCount < m_text.GetElementCount() - m_length) {
        return true;
    }
    OsBuffer<char> larger;
    // Allocating twice the required size keeps repeated appending from copying the text each time.
    // Growing moves the text, so pointers into the old buffer must not be used afterwards.
    if (!m_isGrowing ||
        !larger.Alloc(2 * (m_length + a_byteCount), OS_SOURCE, __LINE__, nullptr, false)) {
        return false;
    }
    // The additional byte is the NUL.
    std::memcpy(larger.Get(), m_text.Get(), m_length + 1);
    m_text = std::move(larger);
    return true;
}

// Extends the text by a_byteCount bytes, which the caller must write, and returns a pointer to
// them. Returns null if they don't fit.
char* OsXmlTaskText::AppendUninitializedBytes(size_t a_byteCount)
{
    if (!EnsureSpace(a_byteCount)) {
        RecordError("xmltask>>> overflow...");
        return nullptr;
    }
    // Determined only after EnsureSpace, which may have replaced the buffer.
    char* const place = &m_text[m_length];
    m_length += a_byteCount;
    m_text[m_length] = '\0';
    return place;
}

bool OsXmlTaskText::Append(std::string_view a_text)
{
    char* const place = AppendUninitializedBytes(a_text.size());
    if (place != nullptr) {
        WriteText(place, a_text);
    }
    return place != nullptr;
}

// Appends a line that consists of a single tag.
void OsXmlTaskText::AppendTagLine(int a_tabs, std::string_view a_openingBracket,
                                  const char* a_elementName)
{
    const std::string_view name = a_elementName;
    // The last 2 bytes are for the closing bracket and the newline.
    char* const place =
        AppendUninitializedBytes(a_tabs + a_openingBracket.size() + name.size() + 2);
    if (place != nullptr) {
        WriteText(WriteText(WriteText(WriteTabs(place, a_tabs), a_openingBracket), name), ">\n");
    }
}

// Also records the error, so callers only need to return if the result is false.
bool OsXmlTaskText::IsOpen()
{
    if (!m_isOpen) {
        RecordError(s_outOfOrder);
    }
    return m_isOpen;
}

template <class... Args>
void OsXmlTaskText::RecordError(const char* a_format, Args... a_args)
{
    OS_LOG_SEVERE(a_format, a_args...);
    // The flag doesn't block later calls. It stays set until Clear, or IsError with a_clear,
    // resets it, so a single check after the last call is enough.
    m_isError = true;
}
