// The functions of COsXml that load a document, and read it with the cursor.

#include "os/document/os_cosxmlimpl.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <iterator>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"

// Loads a document and reads it through a cursor, which is a stack of element pointers with the
// current element in m_cursor[m_top]. Load must succeed first: it puts the root at index 0 and
// sets m_isDocumentLoaded, which the readers check before they use a cursor pointer, while m_state
// reports the result to other threads. Moves overwrite the top entry, Push and Pop change m_top,
// and the Get functions leave the cursor where it is. Rewind and Pop don't go below m_bottom, so a
// handler can't disturb the positions saved before its dispatch began.
EOSSTS COsXmlImpl::Load(const char* a_text, size_t a_length)
{
    if (IsHandlerRunning("DocumentLoad")) {
        return OS_STS_FAILED;
    }
    m_isDocumentLoaded = false;
    // Withdraws the loaded state before the old document is replaced, so that a polling thread
    // doesn't take a half-parsed document for a finished one. A skip state isn't touched and
    // therefore survives a load that fails.
    if (GetState() == OS_XMLSTATE_LOADED) {
        m_state.store(OS_XMLSTATE_FREE, std::memory_order_release);
    }
    const EOSSTS status = m_document.Load(a_text, a_length);
    m_top = 0;
    m_cursor[0] = m_document.Root();
    m_isDocumentLoaded = status == OS_STS_SUCCESS;
    if (m_isDocumentLoaded) {
        // Must come last: the release order makes the finished document and cursor visible to a
        // thread that reads this value with acquire order.
        m_state.store(OS_XMLSTATE_LOADED, std::memory_order_release);
    }
    return status;
}

// Removes the document, but keeps its memory for the next document.
void COsXmlImpl::Free()
{
    // m_top and m_cursor keep their old values, so this flag is what stops the cursor functions
    // from using pointers to removed elements. Unlike Load, Free is allowed while a handler runs;
    // CallHandler then finds the flag cleared and ends the dispatch.
    m_isDocumentLoaded = false;
    m_document.Clear();
    m_state.store(OS_XMLSTATE_FREE, std::memory_order_release);
}

void COsXmlImpl::SetStateSkip()
{
    if (GetState() != OS_XMLSTATE_FREE) {
        OS_LOG_ERROR("Setting to skip something that wasn't free...");
    }
    m_state.store(OS_XMLSTATE_SKIP, std::memory_order_release);
}

bool COsXmlImpl::IsDocumentLoaded() const
{
    if (!m_isDocumentLoaded) {
        OS_LOG_SEVERE("Must call COsXmlImpl::Load first...");
    }
    return m_isDocumentLoaded;
}

// Dispatch raises m_bottom to at least 1 while it runs, so 0 means that no handler is active.
// Operations that replace the document or the template must ask this first, because the running
// dispatch holds references to elements of both.
bool COsXmlImpl::IsHandlerRunning(const char* a_operation) const
{
    if (m_bottom == 0) {
        return false;
    }
    OS_LOG_SEVERE("%s while a handler of this document runs...", a_operation);
    return true;
}

EOSSTS COsXmlImpl::GetCurrent(const OsXmlAtom** a_element) const
{
    if (!IsDocumentLoaded()) {
        return OS_STS_FAILED;
    }
    *a_element = m_cursor[m_top];
    return *a_element == nullptr ? OS_STS_NOTHING : OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::Rewind()
{
    if (!IsDocumentLoaded()) {
        return OS_STS_FAILED;
    }
    // Inside a handler, this drops only the positions that were saved since the handler started,
    // but the cursor still goes to the root of the whole document, not to the handler's element.
    m_top = m_bottom;
    m_cursor[m_top] = m_document.Root();
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::Move(const OsXmlAtom* (OsXmlAtom::*a_step)() const)
{
    const OsXmlAtom* element = nullptr;
    if (const EOSSTS status = GetCurrent(&element); status != OS_STS_SUCCESS) {
        return status;
    }
    element = (element->*a_step)();
    // A move that isn't possible leaves the cursor in place, so a loop over siblings ends on the
    // last one.
    if (element == nullptr) {
        return OS_STS_NOTHING;
    }
    m_cursor[m_top] = element;
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::Child() { return Move(&OsXmlAtom::FirstChild); }
EOSSTS COsXmlImpl::NextSibling() { return Move(&OsXmlAtom::NextSibling); }

EOSSTS COsXmlImpl::Push()
{
    const OsXmlAtom* element = nullptr;
    if (const EOSSTS status = GetCurrent(&element); status != OS_STS_SUCCESS) {
        return status;
    }
    // Dispatch also takes an entry through Push, so nested dispatches and saved positions share
    // the room in m_cursor.
    if (m_top + 1 == std::ssize(m_cursor)) {
        OS_LOG_SEVERE("pod.m_lCurrentNode is in trouble...%d", m_top);
        return OS_STS_NOROOM;
    }
    m_cursor[++m_top] = element;
    return OS_STS_SUCCESS;
}

EOSSTS COsXmlImpl::Pop()
{
    if (!IsDocumentLoaded()) {
        return OS_STS_FAILED;
    }
    // With nothing left to restore, the cursor stays where it is and the result is still success.
    // For example, if m_top and m_bottom are both 1, max(0, 1) keeps m_top at 1.
    m_top = std::max(m_top - 1, m_bottom);
    return OS_STS_SUCCESS;
}

int COsXmlImpl::GetDepth() const
{
    return !m_isDocumentLoaded || m_cursor[m_top] == nullptr ? -1 : m_cursor[m_top]->depth;
}

EOSSTS COsXmlImpl::GetName(char* a_buffer, int a_size) const
{
    const OsXmlAtom* element = nullptr;
    if (const EOSSTS status = GetCurrent(&element); status != OS_STS_SUCCESS) {
        return status;
    }
    if (a_buffer == nullptr) {
        OS_LOG_SEVERE("a_szName is null...");
        return OS_STS_FAILED;
    }
    if (a_size <= 0) {
        OS_LOG_SEVERE("a_lName is too small...%d", a_size);
        return OS_STS_FAILED;
    }
    return OsStrCopyToBuffer(a_buffer, static_cast<size_t>(a_size), m_document.Name(*element));
}

EOSSTS COsXmlImpl::GetContent(char* a_buffer, int a_size, bool a_keepCdata) const
{
    const OsXmlAtom* element = nullptr;
    if (const EOSSTS status = GetCurrent(&element); status != OS_STS_SUCCESS) {
        return status;
    }
    const OsXmlAtom& atom = *element;
    // The strict comparison leaves a byte for the final NUL: 5 bytes of content need an a_size of
    // 6. Testing a_size > 0 first keeps a negative size from becoming a huge one in the cast.
    const auto hasRoom = [&](size_t a_length) {
        return a_buffer != nullptr && a_size > 0 && a_length < static_cast<size_t>(a_size);
    };
    if (!a_keepCdata || !m_document.IsCdata(atom)) {
        if (!hasRoom(atom.dataLength)) {
            return OS_STS_NOROOM;
        }
        m_document.CopyContent(atom, a_buffer);
        a_buffer[atom.dataLength] = 0;
        return OS_STS_SUCCESS;
    }
    std::string text(atom.dataLength, '\0');
    m_document.CopyContent(atom, text.data());
    // A "]]>" in the text would end the CDATA section, so split it into two sections.
    for (size_t at = 0; (at = text.find(g_osCdataClose, at)) != text.npos; at += 3) {
        // Inserts between the brackets and the '>'. In "a]]>b", at is 1 and the markers go to
        // index 3, so one section ends with "a]]" and the next starts with ">b". Adding 3 to at
        // then skips the first bracket of the inserted "]]>", which would otherwise be found and
        // split again.
        text.insert(at + 2, std::string(g_osCdataClose).append(g_osCdataOpen));
    }
    text.insert(0, g_osCdataOpen).append(g_osCdataClose);
    return hasRoom(text.size()) ? OsStrCopyToBuffer(a_buffer, static_cast<size_t>(a_size), text)
                                : OS_STS_NOROOM;
}

EOSSTS COsXmlImpl::GetContentLocation(int* a_offset, int* a_length) const
{
    if (a_offset == nullptr || a_length == nullptr) {
        OS_LOG_SEVERE("%s is null...", a_offset == nullptr ? "a_plOffset" : "a_plSize");
        return OS_STS_FAILED;
    }
    const OsXmlAtom* element = nullptr;
    if (const EOSSTS status = GetCurrent(&element); status != OS_STS_SUCCESS) {
        return status;
    }
    const auto [offset, length] = m_document.GetContentOffsetAndLength(*element);
    *a_offset = static_cast<int>(offset);
    *a_length = static_cast<int>(length);
    return OS_STS_SUCCESS;
}

// After this check, callers may write an empty string to a_buffer and convert a_size to size_t.
static bool AreAttributeArgumentsValid(const char* a_name, const char* a_buffer, int a_size)
{
    if (a_name == nullptr) {
        OS_LOG_SEVERE("a_szProperty is null...");
    } else if (a_buffer == nullptr) {
        OS_LOG_SEVERE("a_szValue is null...");
    } else if (a_size < 1) {
        OS_LOG_SEVERE("a_lValue is too small...%d", a_size);
    } else {
        return true;
    }
    return false;
}

// Copies the value of an attribute. If the value doesn't fit, a_buffer receives an empty string. If
// a_attribute is null, the attribute doesn't exist, and a_buffer isn't changed.
static EOSSTS CopyAttributeValue(const OsXmlDocument& a_document, const OsXmlAtom* a_attribute,
                                 char* a_buffer, int a_size)
{
    if (a_attribute == nullptr) {
        return OS_STS_FAILED;
    }
    return OsStrCopyToBuffer(a_buffer, static_cast<size_t>(a_size), a_document.Data(*a_attribute));
}

EOSSTS COsXmlImpl::GetProperty(const char* a_name, char* a_buffer, int a_size) const
{
    const OsXmlAtom* element = nullptr;
    if (!AreAttributeArgumentsValid(a_name, a_buffer, a_size)) {
        return OS_STS_FAILED;
    }
    // Here the buffer is emptied, whereas a missing attribute leaves it unchanged. The arguments
    // have to be checked earlier because this branch writes to a_buffer.
    if (const EOSSTS status = GetCurrent(&element); status != OS_STS_SUCCESS) {
        *a_buffer = 0;
        return status;
    }
    return CopyAttributeValue(m_document, m_document.FindAttribute(*element, a_name), a_buffer,
                              a_size);
}

EOSSTS COsXmlImpl::GetDocumentProperty(const char* a_name, char* a_buffer, int a_size) const
{
    if (!AreAttributeArgumentsValid(a_name, a_buffer, a_size) || !IsDocumentLoaded()) {
        return OS_STS_FAILED;
    }
    const OsXmlAtoms& properties = m_document.GetDeclarationAttributes();
    if (properties.Count() == 0) {
        *a_buffer = 0;
        return OS_STS_NOTHING;
    }
    const OsXmlAtom* found = nullptr;
    for (uint32_t index = 0; found == nullptr && index < properties.Count(); ++index) {
        if (m_document.Name(properties[index]) == a_name) {
            found = &properties[index];
        }
    }
    return CopyAttributeValue(m_document, found, a_buffer, a_size);
}

// Returns an array of attributes that ends with an empty entry.
static OsXmlProperty* CreateAttributeArray(const OsXmlDocument& a_document,
                                           const OsXmlAtom* a_firstAttribute, uint32_t a_count)
{
    // Two attributes need three entries. The loop below doesn't write the last one, so the end
    // mark depends on the memory that OsMemAlloc returns.
    auto* list = static_cast<OsXmlProperty*>(OsMemAlloc((a_count + 1) * sizeof(OsXmlProperty)));
    if (list == nullptr) {
        OS_LOG_SEVERE("OsMemAlloc failed...");
        return nullptr;
    }
    for (uint32_t index = 0; index < a_count; ++index) {
        const OsXmlAtom& atom = a_firstAttribute[index];
        OsStrCopyOrTruncate(list[index].name, sizeof(list[index].name), a_document.Name(atom));
        OsStrCopyOrTruncate(list[index].value, sizeof(list[index].value), a_document.Data(atom));
    }
    return list;
}

OsXmlProperty* COsXmlImpl::GetProperties() const
{
    constexpr uint32_t maxCount = 64;
    if (!IsDocumentLoaded()) {
        return nullptr;
    }
    // The attributes of an element directly follow it in the array of atoms. Without a current
    // element, count stays 0 and the caller gets an array with just the end entry, not null.
    const OsXmlAtom* first = m_cursor[m_top] == nullptr ? nullptr : m_cursor[m_top] + 1;
    uint32_t count = 0;
    while (first != nullptr && count < maxCount && first[count].type == OS_XML_TYPE_PROPERTY) {
        ++count;
    }
    return CreateAttributeArray(m_document, first, count);
}

OsXmlProperty* COsXmlImpl::GetDocumentProperties() const
{
    const OsXmlAtoms& properties = m_document.GetDeclarationAttributes();
    return IsDocumentLoaded()
               ? CreateAttributeArray(m_document, properties.First(), properties.Count())
               : nullptr;
}

int COsXmlImpl::GetTaskPropertyLong(const char* a_name, int a_atom) const
{
    constexpr size_t digits = 20;
    const OsXmlAtoms& atoms = m_document.Atoms();
    if (!IsDocumentLoaded() || a_name == nullptr) {
        return -1;
    }
    // Index 0 is the root element itself, so its first attribute has index 1. An index outside the
    // array selects an empty atom, so nothing beyond the array is read.
    const bool exists = a_atom >= 0 && static_cast<uint32_t>(a_atom) < atoms.Count();
    const OsXmlAtom atom = exists ? atoms[static_cast<uint32_t>(a_atom)] : OsXmlAtom{};
    const std::string_view value = m_document.Data(atom);
    if (atom.type != OS_XML_TYPE_PROPERTY || atom.depth != 0 || m_document.Name(atom) != a_name ||
        value.size() != digits) {
        OS_LOG_DEBUG("***INVALID XML TASK - '%s' attrib missing, invalid or not element %d", a_name,
                     a_atom);
        return -1;
    }
    // If all characters are digits, find_first_not_of returns npos, which min reduces to 20. A
    // letter in the last place gives 19 and is rejected.
    const size_t seen = std::min(value.find_first_not_of("0123456789"), digits);
    if (seen != digits) {
        OS_LOG_DEBUG("***INVALID XML TASK - '%s' must contain only digits (%d)", a_name,
                     static_cast<int>(seen));
        return -1;
    }
    // 00000000000000001234 gives 1234, and 00000000003000000000 gives INT_MAX. A number too large
    // for strtoull comes back as its maximum and is limited in the same way.
    return static_cast<int>(
        std::min<unsigned long long>(strtoull(value.data(), nullptr, 10), INT_MAX));
}
