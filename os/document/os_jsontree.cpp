// Parses JSON in one pass. Each parse function moves m_readPosition to the end of the text that it
// has read, or to the position of an error.

#include "os/document/os_jsontree.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

// The maximum depth of nested values. It is greater than in any real document, but small enough for
// the stack of a thread.
static constexpr int s_maxDepth = 512;

struct OsJsonTree::GroupSyntax {
    EPROPERTYTYPE type;
    char end;
    const char* function; // name of the parse function, for log messages
    const char* endName;  // name of the closing bracket, for log messages
};

// The following functions don't depend on the current locale, and return false for the bytes of
// non-ASCII characters.
static bool IsSpace(char a_character)
{
    return a_character == ' ' || (a_character >= '\t' && a_character <= '\r');
}
static bool IsControl(char a_character)
{
    return (a_character >= 0 && a_character < ' ') || a_character == 0x7F;
}
static bool IsDigit(char a_character) { return a_character >= '0' && a_character <= '9'; }
static bool IsQuote(char a_character) { return a_character == '"' || a_character == '\''; }
static bool IsUnquotedNameCharacter(char a_character)
{
    const char letter = static_cast<char>(a_character | 0x20);
    return IsDigit(a_character) || (letter >= 'a' && letter <= 'z') || a_character == '_' ||
           a_character == '$';
}

template <class... Args>
static bool Fail(const char* a_format, Args... a_args)
{
    OS_LOG_ERROR(a_format, a_args...);
    return false;
}

// Logs that a parse function has failed. This is only a debug message: the error itself has already
// been logged, and nested values cause another message for each level.
static bool LogFailureAndReturnFalse(const char* a_function, const char* a_failedStep)
{
    OS_LOG_DEBUG("json>>> %s: %s failed...", a_function, a_failedStep);
    return false;
}

static std::string CapitalizeCharacter(std::string_view a_word, size_t a_index)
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
    const size_t maxCount = 1 + std::count_if(a_text, a_text + m_length, [](char a_each) {
                                return a_each == ',' || a_each == '[' || a_each == '{';
                            });
    if (!m_text.Alloc(m_length + 1, OS_SOURCE, __LINE__) ||
        !m_properties.Alloc(maxCount, OS_SOURCE, __LINE__)) {
        Unload();
        return Fail("json>>> Load: OsMemAlloc failed...");
    }
    std::memcpy(m_text.Get(), a_text, m_length);
    m_readPosition = m_text.Get();
    if (!Deserialize()) {
        OS_LOG_ERROR("%s", m_text.Get());
        *a_errorPosition = GetPositionInCharacters();
        Unload();
        return false;
    }
    return true;
}

void OsJsonTree::Unload()
{
    m_text.Free();
    m_properties.Free();
    m_length = m_usedProperties = 0;
    m_root = nullptr;
    m_depth = 0;
}

bool OsJsonTree::Deserialize()
{
    if (!SkipWhitespace()) {
        return Fail("json>>> Deserialize: we ran out of data...");
    }
    if (*m_readPosition != '{' && *m_readPosition != '[') {
        return Fail("json>>> Deserialize: bad token...");
    }
    const char* const step = *m_readPosition == '{' ? "ParseObject" : "ParseArray";
    OsJsonProperty* const root = AddProperty();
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
    static constexpr GroupSyntax object = {OS_JSON_OBJECT, '}', "ParseObject", "curly"};
    static constexpr GroupSyntax array = {OS_JSON_ARRAY, ']', "ParseArray", "square bracket"};
    switch (*m_readPosition) {
    case '"':
    case '\'':
    case '\\':
        a_property->type = OS_JSON_STRING;
        return ParseString(&a_property->value);
    case '{':
        return ParseObjectOrArray(a_property, object);
    case '[':
        return ParseObjectOrArray(a_property, array);
    case 't':
        return ParseKeyword(a_property, OS_JSON_BOOLEAN, "true");
    case 'f':
        return ParseKeyword(a_property, OS_JSON_BOOLEAN, "false");
    case 'n':
        return ParseKeyword(a_property, OS_JSON_NULL, "null");
    default:
        if (*m_readPosition == '-' || IsDigit(*m_readPosition)) {
            return ParseNumber(a_property);
        }
        return Fail("json>>> ParseValue: unexpected token at (%d)...<%c>",
                    GetPositionInCharacters(), *m_readPosition);
    }
}

bool OsJsonTree::ParseObjectOrArray(OsJsonProperty* a_property, const GroupSyntax& a_syntax)
{
    if (m_depth == s_maxDepth) {
        return Fail("json>>> %s: the values are nested too deeply...", a_syntax.function);
    }
    m_depth++;
    const char* const begin = m_readPosition++;
    if (!SkipWhitespace()) {
        return Fail("json>>> %s: we ran out of data...", a_syntax.function);
    }
    const OsJsonProperty** link = &a_property->child;
    for (bool hasMore = *m_readPosition != a_syntax.end; hasMore;) {
        OsJsonProperty* const member = AddProperty();
        *link = member;
        link = &member->next;
        if (!ParseMember(member, a_syntax)) {
            return false;
        }
        hasMore = *m_readPosition == ',';
        if (hasMore) {
            m_readPosition++;
            hasMore = SkipWhitespace();
        }
    }
    if (*m_readPosition != a_syntax.end) {
        return Fail("json>>> %s: expected a closing %s...", a_syntax.function, a_syntax.endName);
    }
    m_readPosition++;
    m_depth--;
    a_property->type = a_syntax.type;
    a_property->value = {begin, static_cast<size_t>(m_readPosition - begin)};
    return true;
}

// Parses an element of an array, or a name and its value in an object. Then skips white space.
bool OsJsonTree::ParseMember(OsJsonProperty* a_property, const GroupSyntax& a_syntax)
{
    if (a_syntax.type == OS_JSON_OBJECT) {
        if (!ParseKey(a_property)) {
            return LogFailureAndReturnFalse(a_syntax.function, "ParseString");
        }
        SkipWhitespace();
        if (*m_readPosition != ':') {
            return Fail("json>>> %s: expected a colon...", a_syntax.function);
        }
        m_readPosition++;
    }
    if (!SkipWhitespace()) {
        return Fail("json>>> %s: we ran out of data...", a_syntax.function);
    }
    if (!ParseValue(a_property)) {
        return LogFailureAndReturnFalse(a_syntax.function, "ParseValue");
    }
    return SkipWhitespace() || Fail("json>>> %s: we ran out of data...", a_syntax.function);
}

bool OsJsonTree::ParseKey(OsJsonProperty* a_property)
{
    if (*m_readPosition == '\\' || IsQuote(*m_readPosition)) {
        return ParseString(&a_property->name);
    }
    const char* const begin = m_readPosition;
    while (IsUnquotedNameCharacter(*m_readPosition)) {
        m_readPosition++;
    }
    a_property->name = {begin, static_cast<size_t>(m_readPosition - begin)};
    return m_readPosition != begin ||
           Fail("json>>> ParseString: expected a valid property name...");
}

bool OsJsonTree::ParseString(std::string_view* a_span)
{
    const char* const begin = m_readPosition;
    const size_t quote = *m_readPosition == '\\' ? 2 : 1;
    if (!IsQuote(m_readPosition[quote - 1])) {
        return Fail("json>>> ParseString: expected an opening quote...");
    }
    m_readPosition += quote;
    while (std::strncmp(m_readPosition, begin, quote) != 0) {
        if (*m_readPosition == '\0') {
            return Fail("json>>> ParseString: expected a closing quote or something...");
        }
        if (IsControl(*m_readPosition)) {
            return Fail("json>>> ParseString: detected a control character...");
        }
        if (*m_readPosition++ == '\\' && !ParseEscapeSequence()) {
            return false;
        }
    }
    m_readPosition += quote;
    *a_span = {begin, static_cast<size_t>(m_readPosition - begin)};
    return true;
}

// Parses an escape sequence. m_readPosition is at the character after the backslash.
bool OsJsonTree::ParseEscapeSequence()
{
    if (*m_readPosition == '\0' || std::strchr("\"/\\bfnrtu", *m_readPosition) == nullptr) {
        return Fail("json>>> ParseString: bad escape character at (%d)...<%c>",
                    GetPositionInCharacters(), *m_readPosition);
    }
    if (*m_readPosition++ != 'u') {
        return true;
    }
    for (size_t i = 0; i < 4; ++i, ++m_readPosition) {
        if (std::isxdigit(static_cast<unsigned char>(*m_readPosition)) == 0) {
            return Fail("json>>> ParseString: it ain't %s...",
                        CapitalizeCharacter("xxxx", i).c_str());
        }
    }
    return true;
}

bool OsJsonTree::ParseKeyword(OsJsonProperty* a_property, EPROPERTYTYPE a_type,
                              std::string_view a_keyword)
{
    const char* const begin = m_readPosition;
    for (size_t i = 0; i < a_keyword.size(); ++i, ++m_readPosition) {
        if (*m_readPosition != a_keyword[i]) {
            return Fail("json>>> ParseValue: it ain't %s...",
                        CapitalizeCharacter(a_keyword, i).c_str());
        }
    }
    a_property->type = a_type;
    a_property->value = {begin, a_keyword.size()};
    return true;
}

bool OsJsonTree::ParseNumber(OsJsonProperty* a_property)
{
    const char* const begin = m_readPosition;
    m_readPosition += *m_readPosition == '-' ? 1 : 0;
    if (*m_readPosition == '0' && IsDigit(m_readPosition[1])) {
        return Fail("json>>> ParseNumber: found a leading zero...");
    }
    if (!SkipDigits()) {
        return Fail("json>>> ParseNumber: problem with how minus is being used...");
    }
    if (*m_readPosition == '.') {
        m_readPosition++;
        SkipDigits();
    }
    if (*m_readPosition == 'e' || *m_readPosition == 'E') {
        m_readPosition++;
        m_readPosition += *m_readPosition == '+' || *m_readPosition == '-' ? 1 : 0;
        if (!SkipDigits()) {
            return Fail("json>>> ParseNumber: bad exponent...");
        }
    }
    if (*m_readPosition == '\0' || std::strchr("\t\n\r ,]}", *m_readPosition) == nullptr) {
        return Fail("json>>> ParseNumber: %s...",
                    *m_readPosition == '.' ? "bad decimal point" : "not a valid token in a number");
    }
    a_property->type = OS_JSON_NUMBER;
    a_property->value = {begin, static_cast<size_t>(m_readPosition - begin)};
    return true;
}

bool OsJsonTree::SkipDigits()
{
    const char* const begin = m_readPosition;
    while (IsDigit(*m_readPosition)) {
        m_readPosition++;
    }
    return m_readPosition != begin;
}

bool OsJsonTree::SkipWhitespace()
{
    while (IsSpace(*m_readPosition)) {
        m_readPosition++;
    }
    return *m_readPosition != '\0';
}

// Counts the UTF-8 characters before m_readPosition.
int OsJsonTree::GetPositionInCharacters() const
{
    return static_cast<int>(std::count_if(static_cast<const char*>(m_text.Get()), m_readPosition,
                                          [](char a_each) { return (a_each & 0xC0) != 0x80; }));
}

OsJsonProperty* OsJsonTree::AddProperty() { return &m_properties[m_usedProperties++]; }
