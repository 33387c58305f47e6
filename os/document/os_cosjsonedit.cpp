// The functions of COsJson for editing a document and for writing it as JSON text.

#include <algorithm>

#include "os/base/text/os_coslocale.h"
#include "os/document/os_cosjsonimpl.h"

// If a caller passes its own buffer to EditMakeString, the buffer must have this size, in
// characters.
static constexpr size_t s_editSize = 65536;

static void AppendSiblingsAsJson(const OsJsonProperty* a_firstSibling, int a_indentLevel,
                                 std::string* a_text)
{
    const std::string indent(static_cast<size_t>(a_indentLevel) * 4, ' ');
    for (; a_firstSibling != nullptr; a_firstSibling = a_firstSibling->next) {
        const bool isArray = a_firstSibling->type == OS_JSON_ARRAY;
        *a_text += indent;
        if (!a_firstSibling->name.empty()) {
            a_text->append(a_firstSibling->name) += ": ";
        }
        if (isArray || a_firstSibling->type == OS_JSON_OBJECT) {
            *a_text += isArray ? "[\n" : "{\n";
            AppendSiblingsAsJson(a_firstSibling->child, a_indentLevel + 1, a_text);
            a_text->append(indent) += isArray ? ']' : '}';
        } else {
            *a_text += a_firstSibling->value;
        }
        *a_text += a_firstSibling->next == nullptr ? "\n" : ",\n";
    }
}

bool COsJsonImpl::EditMakeString(wchar_t** a_text)
{
    if (a_text == nullptr || !m_isMakeStringAllowed) {
        OS_LOG_ERROR("json>>> EditMakeString: null argument...");
        return false;
    }
    std::string text;
    AppendSiblingsAsJson(m_tree.Root(), 0, &text);
    // CopyUnicodeFromUtf8 requires free space for the longest possible character after the text.
    const size_t needed = text.size() + 8;
    OsBuffer<wchar_t> own;
    if (*a_text == nullptr && !own.Alloc(std::max(needed, s_editSize), OS_SOURCE, __LINE__)) {
        OS_LOG_ERROR("json>>> EditMakeString: OsMemAlloc failed...");
        return false;
    }
    if (!own && needed > s_editSize) {
        OS_LOG_ERROR("json>>> EditMakeString: buffer is too small...");
        return false;
    }
    wchar_t* const out = own ? own.Get() : *a_text;
    COsLocale::CopyUnicodeFromUtf8(out, static_cast<int>(own ? own.GetElementCount() : s_editSize),
                                   text.c_str());
    if (own) {
        *a_text = own.Release();
    }
    return true;
}

bool COsJsonImpl::EditClear()
{
    m_isMakeStringAllowed = false;
    return true;
}

// Not implemented.
bool COsJsonImpl::EditAdd(const char*, const char*, const char*, EPROPERTYTYPE) { return true; }
