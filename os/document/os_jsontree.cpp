// Parses JSON in one pass. Each parse function moves m_at to the end of the text that it has read,
// or to the position of an error.

#include "os/document/os_jsontree.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

// The maximum depth of nested values. It is greater than in any real document, but small enough for
// the stack of a thread.
static constexpr int s_deepest = 512;

struct OsJsonTree::Group {
    EPROPERTYTYPE type;
    char end;
    const char* function; // name of the parse function, for log messages
    const char* endName;  // name of the closing bracket, for log messages
};

// The following functions don't depend on the current locale, and return false for the bytes of
// non-ASCII characters.
static bool IsSpace(char a_each) { return a_each == ' ' || (a_each >= '\t' && a_each <= '\r'); }
static bool IsControl(char a_each) { return (a_each >= 0 && a_each < ' ') || a_each == 0x7F; }
static bool IsDigit(char a_each) { return a_each >= '0' && a_each <= '9'; }
static bool IsQuote(char a_each) { return a_each == '"' || a_each == '\''; }
static bool IsBare(char a_each)
{
    const char letter = static_cast<char>(a_each | 0x20);
    return IsDigit(a_each) || (letter >= 'a' && letter <= 'z') || a_each == '_' || a_each == '$';
}

template <class... Args>
static bool Fail(const char* a_format, Args... a_args)
{
    OS_LOG_ERROR(a_format, a_args...);
    return false;
}

// Logs a message only for debugging. The error itself has already been logged. If the values are
// deeply nested, logging an error for each level would fill the log.
static bool FailInside(const char* a_function, const char* a_step)
{
    OS_LOG_DEBUG("json>>> %s: %s failed...", a_function, a_step);
    return false;
}

static std::string WithCapital(std::string_view a_word, size_t a_index)
{
    std::string word(a_word);
    word[a_index] = static_cast<char>(std::toupper(word[a_index]));
    return word;
}

std::string_view OsJsonProperty::Unquote(std::string_view a_text)
{
    const size_t quote = a_text.starts_with('\\') ? 2 : 1;
    const bool isQuoted = a_text.size() >= 2 * quote && IsQuote(a_text[quote - 1]);
    return isQuoted ? a_text.substr(quote, a_text.size() - 2 * quote) : a_text;
}

bool OsJsonTree::Load(const char* a_text, uint64_t* a_errorPosition)
{
    Unload();
    m_length = std::strlen(a_text);
    // The maximum number of values: every value except the first follows one of these characters.
    const size_t most = 1 + std::count_if(a_text, a_text + m_length, [](char a_each) {
                            return a_each == ',' || a_each == '[' || a_each == '{';
                        });
    if (!m_text.Alloc(m_length + 1, OS_SOURCE, __LINE__) ||
        !m_properties.Alloc(most, OS_SOURCE, __LINE__)) {
        Unload();
        return Fail("json>>> Load: OsMemAlloc failed...");
    }
    std::memcpy(m_text.Get(), a_text, m_length);
    m_at = m_text.Get();
    if (!Deserialize()) {
        OS_LOG_ERROR("%s", m_text.Get());
        *a_errorPosition = Position();
        Unload();
        return false;
    }
    return true;
}

void OsJsonTree::Unload()
{
    m_text.Free();
    m_properties.Free();
    m_length = m_used = 0;
    m_root = nullptr;
    m_depth = 0;
}

bool OsJsonTree::Deserialize()
{
    if (!SkipWhitespace()) {
        return Fail("json>>> Deserialize: we ran out of data...");
    }
    if (*m_at != '{' && *m_at != '[') {
        return Fail("json>>> Deserialize: bad token...");
    }
    const char* const step = *m_at == '{' ? "ParseObject" : "ParseArray";
    OsJsonProperty* const root = Take();
    if (!ParseValue(root)) {
        return Fail("json>>> Deserialize: %s failed...", step);
    }
    if (SkipWhitespace()) {
        return Fail("json>>> Deserialize: found trailing cruft...");
    }
    m_root = root;
    return true;
}

bool OsJsonTree::ParseValue(OsJsonProperty* a_property)
{
    static constexpr Group object = {OS_JSON_OBJECT, '}', "ParseObject", "curly"};
    static constexpr Group array = {OS_JSON_ARRAY, ']', "ParseArray", "square bracket"};
    switch (*m_at) {
    case '"':
    case '\'':
    case '\\':
        a_property->type = OS_JSON_STRING;
        return ParseString(&a_property->value);
    case '{':
        return ParseGroup(a_property, object);
    case '[':
        return ParseGroup(a_property, array);
    case 't':
        return ParseWord(a_property, OS_JSON_BOOLEAN, "true");
    case 'f':
        return ParseWord(a_property, OS_JSON_BOOLEAN, "false");
    case 'n':
        return ParseWord(a_property, OS_JSON_NULL, "null");
    default:
        if (*m_at == '-' || IsDigit(*m_at)) {
            return ParseNumber(a_property);
        }
        return Fail("json>>> ParseValue: unexpected token at (%d)...<%c>", Position(), *m_at);
    }
}

bool OsJsonTree::ParseGroup(OsJsonProperty* a_property, const Group& a_group)
{
    if (m_depth == s_deepest) {
        return Fail("json>>> %s: the values are nested too deeply...", a_group.function);
    }
    m_depth++;
    const char* const begin = m_at++;
    if (!SkipWhitespace()) {
        return Fail("json>>> %s: we ran out of data...", a_group.function);
    }
    const OsJsonProperty** link = &a_property->child;
    for (bool hasMore = *m_at != a_group.end; hasMore;) {
        OsJsonProperty* const member = Take();
        *link = member;
        link = &member->next;
        if (!ParseMember(member, a_group)) {
            return false;
        }
        hasMore = *m_at == ',';
        if (hasMore) {
            m_at++;
            hasMore = SkipWhitespace();
        }
    }
    if (*m_at != a_group.end) {
        return Fail("json>>> %s: expected a closing %s...", a_group.function, a_group.endName);
    }
    m_at++;
    m_depth--;
    a_property->type = a_group.type;
    a_property->value = {begin, static_cast<size_t>(m_at - begin)};
    return true;
}

// Parses an element of an array, or a name and its value in an object. Then skips white space.
bool OsJsonTree::ParseMember(OsJsonProperty* a_property, const Group& a_group)
{
    if (a_group.type == OS_JSON_OBJECT) {
        if (!ParseKey(a_property)) {
            return FailInside(a_group.function, "ParseString");
        }
        SkipWhitespace();
        if (*m_at != ':') {
            return Fail("json>>> %s: expected a colon...", a_group.function);
        }
        m_at++;
    }
    if (!SkipWhitespace()) {
        return Fail("json>>> %s: we ran out of data...", a_group.function);
    }
    if (!ParseValue(a_property)) {
        return FailInside(a_group.function, "ParseValue");
    }
    return SkipWhitespace() || Fail("json>>> %s: we ran out of data...", a_group.function);
}

bool OsJsonTree::ParseKey(OsJsonProperty* a_property)
{
    if (*m_at == '\\' || IsQuote(*m_at)) {
        return ParseString(&a_property->name);
    }
    const char* const begin = m_at;
    while (IsBare(*m_at)) {
        m_at++;
    }
    a_property->name = {begin, static_cast<size_t>(m_at - begin)};
    return m_at != begin || Fail("json>>> ParseString: expected a valid property name...");
}

bool OsJsonTree::ParseString(std::string_view* a_span)
{
    const char* const begin = m_at;
    const size_t quote = *m_at == '\\' ? 2 : 1;
    if (!IsQuote(m_at[quote - 1])) {
        return Fail("json>>> ParseString: expected an opening quote...");
    }
    m_at += quote;
    while (std::strncmp(m_at, begin, quote) != 0) {
        if (*m_at == '\0') {
            return Fail("json>>> ParseString: expected a closing quote or something...");
        }
        if (IsControl(*m_at)) {
            return Fail("json>>> ParseString: detected a control character...");
        }
        if (*m_at++ == '\\' && !ParseEscape()) {
            return false;
        }
    }
    m_at += quote;
    *a_span = {begin, static_cast<size_t>(m_at - begin)};
    return true;
}

// Parses an escape sequence. m_at is at the character after the backslash.
bool OsJsonTree::ParseEscape()
{
    if (*m_at == '\0' || std::strchr("\"/\\bfnrtu", *m_at) == nullptr) {
        return Fail("json>>> ParseString: bad escape character at (%d)...<%c>", Position(), *m_at);
    }
    if (*m_at++ != 'u') {
        return true;
    }
    for (size_t i = 0; i < 4; ++i, ++m_at) {
        if (std::isxdigit(static_cast<unsigned char>(*m_at)) == 0) {
            return Fail("json>>> ParseString: it ain't %s...", WithCapital("xxxx", i).c_str());
        }
    }
    return true;
}

bool OsJsonTree::ParseWord(OsJsonProperty* a_property, EPROPERTYTYPE a_type,
                           std::string_view a_word)
{
    const char* const begin = m_at;
    for (size_t i = 0; i < a_word.size(); ++i, ++m_at) {
        if (*m_at != a_word[i]) {
            return Fail("json>>> ParseValue: it ain't %s...", WithCapital(a_word, i).c_str());
        }
    }
    a_property->type = a_type;
    a_property->value = {begin, a_word.size()};
    return true;
}

bool OsJsonTree::ParseNumber(OsJsonProperty* a_property)
{
    const char* const begin = m_at;
    m_at += *m_at == '-' ? 1 : 0;
    if (*m_at == '0' && IsDigit(m_at[1])) {
        return Fail("json>>> ParseNumber: found a leading zero...");
    }
    if (!SkipDigits()) {
        return Fail("json>>> ParseNumber: problem with how minus is being used...");
    }
    if (*m_at == '.') {
        m_at++;
        SkipDigits();
    }
    if (*m_at == 'e' || *m_at == 'E') {
        m_at++;
        m_at += *m_at == '+' || *m_at == '-' ? 1 : 0;
        if (!SkipDigits()) {
            return Fail("json>>> ParseNumber: bad exponent...");
        }
    }
    if (*m_at == '\0' || std::strchr("\t\n\r ,]}", *m_at) == nullptr) {
        return Fail("json>>> ParseNumber: %s...",
                    *m_at == '.' ? "bad decimal point" : "not a valid token in a number");
    }
    a_property->type = OS_JSON_NUMBER;
    a_property->value = {begin, static_cast<size_t>(m_at - begin)};
    return true;
}

bool OsJsonTree::SkipDigits()
{
    const char* const begin = m_at;
    while (IsDigit(*m_at)) {
        m_at++;
    }
    return m_at != begin;
}

bool OsJsonTree::SkipWhitespace()
{
    while (IsSpace(*m_at)) {
        m_at++;
    }
    return *m_at != '\0';
}

// Returns the position of m_at, counted in characters and not in bytes.
int OsJsonTree::Position() const
{
    return static_cast<int>(std::count_if(static_cast<const char*>(m_text.Get()), m_at,
                                          [](char a_each) { return (a_each & 0xC0) != 0x80; }));
}

OsJsonProperty* OsJsonTree::Take() { return &m_properties[m_used++]; }
