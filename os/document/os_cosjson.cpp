// The functions of COsJson that load a document and find its values.

#include "os/document/os_cosjson.h"

#include <charconv>
#include <cstring>

#include "os/base/text/os_strgive.h"
#include "os/document/os_cosjsonimpl.h"
#include "os/document/os_jsontext.h"

bool COsJsonImpl::Load(const char* a_text, uint64_t* a_errorPosition, bool a_makeEditList)
{
    uint64_t ignored = 0;
    uint64_t& errorPosition = a_errorPosition == nullptr ? ignored : *a_errorPosition;
    errorPosition = 0;
    m_tree.Unload();
    m_isMakeStringAllowed = false;
    if (a_text != nullptr && !m_tree.Load(a_text, &errorPosition)) {
        OS_LOG_DEBUG("json>>> Load: Deserialize failed...");
        return false;
    }
    m_isMakeStringAllowed = a_makeEditList;
    return true;
}

// Returns an element of an array. a_bracketedIndex is the index in brackets, such as "[3]". Returns
// null if the element doesn't exist.
static const OsJsonProperty* FindArrayElement(const OsJsonProperty* a_array,
                                              std::string_view a_bracketedIndex)
{
    if (a_bracketedIndex.size() < 3 || !a_bracketedIndex.ends_with(']')) {
        return nullptr;
    }
    size_t index = 0;
    const char* const end = a_bracketedIndex.data() + a_bracketedIndex.size() - 1;
    const auto [stop, error] = std::from_chars(a_bracketedIndex.data() + 1, end, index);
    if (stop != end || error != std::errc()) {
        return nullptr;
    }
    const OsJsonProperty* element = a_array->child;
    while (element != nullptr && index-- > 0) {
        element = element->next;
    }
    return element;
}

const COsJsonImpl::Property* COsJsonImpl::Find(std::string_view a_path) const
{
    const Property* const root = m_tree.Root();
    if (root == nullptr || a_path.empty()) {
        return root;
    }
    return FindInSiblings(root->type == OS_JSON_OBJECT ? root->child : root, a_path);
}

// Finds a value by its path, such as "name[2].key". The first part of the path selects
// a_firstSibling or one of its siblings. If an array contains another array, the path looks like
// "name[2].[0]".
const COsJsonImpl::Property* COsJsonImpl::FindInSiblings(const Property* a_firstSibling,
                                                         std::string_view a_path) const
{
    for (;;) {
        const size_t dot = a_path.find('.');
        const std::string_view part = a_path.substr(0, dot);
        const std::string_view name = part.substr(0, part.find('['));
        const std::string_view index = part.substr(name.size());
        const Property* found = a_firstSibling;
        while (found != nullptr && found->Name() != name) {
            found = found->next;
        }
        const bool isElement = found != nullptr && found->type == OS_JSON_ARRAY && !index.empty();
        if (isElement) {
            found = FindArrayElement(found, index);
        }
        if (found == nullptr || dot == std::string_view::npos) {
            return found;
        }
        if (found->type != OS_JSON_OBJECT && !isElement) {
            return nullptr;
        }
        a_firstSibling = found->type == OS_JSON_OBJECT ? found->child : found;
        a_path.remove_prefix(dot + 1);
    }
}

static bool CopyValueToBuffer(std::string_view a_value, char* a_out, size_t a_size,
                              size_t* a_length)
{
    *a_length = a_value.size();
    if (a_out == nullptr || a_size == 0) {
        return true; // the caller only needs the length
    }
    if (a_value.size() >= a_size) {
        OS_LOG_ERROR("json>>> GetValue: buffer is too small...");
        *a_length = a_value.size() + 1;
        return false;
    }
    a_out[a_value.copy(a_out, a_value.size())] = '\0';
    return true;
}

bool COsJsonImpl::Get(const char* a_path, char* a_out, size_t a_size, EPROPERTYTYPE* a_type,
                      bool a_logMissing, size_t* a_length)
{
    static constexpr int mostParts = 31;
    size_t ignoredLength = 0;
    EPROPERTYTYPE ignoredType;
    size_t& length = a_length == nullptr ? ignoredLength : *a_length;
    EPROPERTYTYPE& type = a_type == nullptr ? ignoredType : *a_type;
    length = 0;
    type = OS_JSON_UNDEFINED;
    if (a_out != nullptr && a_size > 0) {
        *a_out = '\0';
    }
    if (a_path == nullptr) {
        OS_LOG_ERROR("json>>> Get: null argument...");
        return false;
    }
    if (m_tree.Root() == nullptr) {
        OS_LOG_ERROR("json>>> Get: empty JSON string...");
        return false;
    }
    const std::string_view path = a_path;
    if (std::count(path.begin(), path.end(), '.') >= mostParts) {
        OS_LOG_ERROR("json>>> Get: key goes too deep...");
        return false;
    }
    const Property* const found = Find(path);
    if (found == nullptr) {
        if (a_logMissing) {
            OS_LOG_ERROR("json>>> Get: key not found...%s", a_path);
        }
        return false;
    }
    type = found->type;
    return CopyValueToBuffer(path.empty() ? m_tree.Text() : found->Value(), a_out, a_size, &length);
}

static constexpr std::string_view s_anyElement = "[].";

int COsJsonImpl::FindKey(const char* a_path, unsigned a_start, unsigned a_count)
{
    const std::string_view path = OsStrOrDefault(a_path);
    const size_t mark = path.find(s_anyElement);
    if (mark == std::string_view::npos || mark + s_anyElement.size() == path.size()) {
        return -1;
    }
    const Property* const array = Find(path.substr(0, mark));
    if (array == nullptr || array->type != OS_JSON_ARRAY) {
        return -1;
    }
    const std::string_view key = path.substr(mark + s_anyElement.size());
    unsigned index = 0;
    for (const Property* each = array->child; each != nullptr; each = each->next, ++index) {
        if (index < a_start) {
            continue;
        }
        if (each->type != OS_JSON_OBJECT || (a_count != 0 && index - a_start >= a_count)) {
            break;
        }
        if (FindInSiblings(each->child, key) != nullptr) {
            return static_cast<int>(index);
        }
    }
    return -1;
}

int COsJsonImpl::FindGet(const char* a_path, unsigned a_start, unsigned a_count, char* a_out,
                         size_t a_size, EPROPERTYTYPE* a_type, bool a_logMissing, size_t* a_length)
{
    const int index = FindKey(a_path, a_start, a_count);
    if (index < 0) {
        return -1;
    }
    std::string path = a_path;
    path.insert(path.find(s_anyElement) + 1, std::to_string(index));
    return Get(path.c_str(), a_out, a_size, a_type, a_logMissing, a_length) ? index : -1;
}

COsJson::COsJson() : m_impl(OS_NEW(COsJsonImpl)) {}
COsJson::~COsJson() = default;

bool COsJson::Load(const char* a_text, uint64_t* a_errorPosition, bool a_makeEditList)
{
    return OsCallImpl(m_impl, &COsJsonImpl::Load, a_text, a_errorPosition, a_makeEditList);
}

bool COsJson::Get(const char* a_path, char* a_out, size_t a_size, EPROPERTYTYPE* a_type,
                  bool a_logMissing, size_t* a_length)
{
    return OsCallImpl(m_impl, &COsJsonImpl::Get, a_path, a_out, a_size, a_type, a_logMissing,
                      a_length);
}

int COsJson::FindKey(const char* a_path, unsigned a_start, unsigned a_count)
{
    return OsCallImplOr(-1, m_impl, &COsJsonImpl::FindKey, a_path, a_start, a_count);
}

int COsJson::FindGet(const char* a_path, unsigned a_start, unsigned a_count, char* a_out,
                     size_t a_size, EPROPERTYTYPE* a_type, bool a_logMissing, size_t* a_length)
{
    return OsCallImplOr(-1, m_impl, &COsJsonImpl::FindGet, a_path, a_start, a_count, a_out, a_size,
                        a_type, a_logMissing, a_length);
}

bool COsJson::GetXml(char** a_xml) { return OsCallImpl(m_impl, &COsJsonImpl::GetXml, a_xml); }
bool COsJson::Dump(bool a_print) { return OsCallImpl(m_impl, &COsJsonImpl::Dump, a_print); }

bool COsJson::EditMakeString(wchar_t** a_text)
{
    return OsCallImpl(m_impl, &COsJsonImpl::EditMakeString, a_text);
}

bool COsJson::EditClear() { return OsCallImpl(m_impl, &COsJsonImpl::EditClear); }

bool COsJson::EditAdd(const char* a_path, const char* a_name, const char* a_value,
                      EPROPERTYTYPE a_type)
{
    return OsCallImpl(m_impl, &COsJsonImpl::EditAdd, a_path, a_name, a_value, a_type);
}

std::string OsJsonText(COsJson& a_json, const char* a_propertyPath)
try {
    size_t length = 0;
    if (!a_json.Get(a_propertyPath, nullptr, 0, nullptr, false, &length)) {
        return {};
    }
    std::string text(length + 1, '\0');
    std::ignore = a_json.Get(a_propertyPath, text.data(), text.size()); // the text fits
    text.resize(length);
    return OsJsonUnescape(text);
}
OS_CATCH(std::string())
