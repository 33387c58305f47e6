// Parses an XML text in one pass, and creates the list of its atoms: its elements and attributes.

#include "os/document/os_cosxmldocument.h"

#include <algorithm>
#include <bit>
#include <string>

namespace {

// These characters are appended to the text. Each search for one of them therefore ends there at
// the latest, and doesn't need to check for the end of the text.
constexpr std::string_view s_tail("\0<>='", 5);

inline __m128i LoadBlock(const char* a_at)
{
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_at));
}

// Returns the position of the first character that is one of t_any.
template <char... t_any>
inline const char* Find(const char* a_at)
{
    for (;; a_at += OsXmlDocument::ms_blockBytes) {
        const __m128i block = LoadBlock(a_at);
        __m128i hits = _mm_setzero_si128();
        ((hits = _mm_or_si128(hits, _mm_cmpeq_epi8(block, _mm_set1_epi8(t_any)))), ...);
        const int mask = _mm_movemask_epi8(hits);
        if (mask != 0) {
            return a_at + std::countr_zero(static_cast<unsigned>(mask));
        }
    }
}

// Finds each '<' of the text in turn. The search doesn't depend on the results of the parser, so
// the CPU can already search for the next '<' while the parser is still working.
class TagFinder {
public:
    explicit TagFinder(const char* a_text) : m_at(a_text), m_tags(GetTagMask(a_text)) {}

    // Returns the position of the first '<' at or after a_from.
    const char* Next(const char* a_from)
    {
        const char* tag = nullptr;
        do {
            while (m_tags == 0) {
                m_at += ms_width;
                m_tags = GetTagMask(m_at);
            }
            tag = m_at + std::countr_zero(m_tags);
            m_tags &= m_tags - 1;
        } while (tag < a_from);
        return tag;
    }

private:
    using Mask = uint64_t;
    static constexpr size_t ms_width = 8 * sizeof(Mask);

    // Returns a mask for the ms_width bytes at a_at. A bit is 1 if its byte is '<'.
    static Mask GetTagMask(const char* a_at)
    {
        Mask tags = 0;
        for (size_t offset = 0; offset < ms_width; offset += OsXmlDocument::ms_blockBytes) {
            const __m128i hits = _mm_cmpeq_epi8(LoadBlock(a_at + offset), _mm_set1_epi8('<'));
            tags |= static_cast<Mask>(_mm_movemask_epi8(hits)) << offset;
        }
        return tags;
    }

    const char* m_at;
    Mask m_tags;
};

constexpr std::string_view s_blanks = "\t \r\n";

// The log messages for errors in an attribute.
struct AttributeErrorMessages {
    const char* equals;
    const char* openingQuote;
    const char* closingQuote;
};
constexpr AttributeErrorMessages s_tagFaults = {
    "can't find '=' in property.",
    "can't find ' after '=' in property (spaces after = not allowed).",
    "can't find closing ' in property data. ",
};
constexpr AttributeErrorMessages s_declarationFaults = {
    "didn't find '=' in property name.",
    "expected single quote.",
    "didn't find ending single quote in property.",
};

// Parses the text of an OsXmlDocument. Each parse function receives the position at which it
// starts, and returns the position after the text that it has read, or null after an error.
class Parser {
public:
    Parser(const char* a_text, const char* a_end, OsXmlAtoms& a_atoms, OsXmlAtoms& a_declaration,
           std::vector<OsXmlMixedContent>& a_mixedContents)
        : m_text(a_text), m_end(a_end), m_atoms(a_atoms), m_declaration(a_declaration),
          m_mixedContents(a_mixedContents)
    {
    }
    bool Run();

private:
    const char* ParseStartTag(const char* a_at);
    const char* ParseAttributes(const char* a_at);
    const char* ParseAttribute(const char* a_name, OsXmlAtoms& a_attributes,
                               const AttributeErrorMessages& a_errorMessages);
    const char* ParseEndTag(const char* a_at);
    const char* ParseDeclaration(const char* a_at);
    const char* ParseCdata(const char* a_at);
    void RecordMixedContent(const char* a_contentEnd);
    const char* LogEndTagErrorAndReturnNull(const char* a_endTagName) const;

    const char* LogErrorAndReturnNull(const char* a_position, const char* a_reason) const
    {
        OS_LOG_SEVERE("XML abort...%s pos=<%d>", a_reason, static_cast<int>(a_position - m_text));
        return nullptr;
    }
    uint32_t GetOffset(const char* a_at) const { return static_cast<uint32_t>(a_at - m_text); }
    OsXmlAtom& GetOpenElement() { return m_atoms[m_openElements[m_depth]]; }
    uint32_t CountAtomsOfOpenElement() const { return m_atoms.Count() - m_openElements[m_depth]; }
    // The value of OsXmlAtom::dataLength until the end of the element has been found.
    static constexpr uint32_t ms_unknownLength = UINT32_MAX;

    const char* const m_text;
    const char* const m_end; // position of the NUL after the text
    OsXmlAtoms& m_atoms;
    OsXmlAtoms& m_declaration;
    std::vector<OsXmlMixedContent>& m_mixedContents;
    int m_depth = -1;
    uint32_t m_openElements[OsXmlDocument::ms_maxDepth];
};

bool Parser::Run()
{
    TagFinder tags(m_text);
    for (const char* at = m_text; (at = tags.Next(at)) < m_end;) {
        switch (at[1]) {
        case '/':
            at = ParseEndTag(at);
            break;
        case '?':
            at = ParseDeclaration(at);
            break;
        case '!':
            at = ParseCdata(at);
            break;
        default:
            at = ParseStartTag(at);
        }
        if (at == nullptr) {
            return false;
        }
    }
    if (m_depth != -1) {
        OS_LOG_SEVERE("XML abort...nesting problem in document.");
        return false;
    }
    OsXmlAtom* last = m_atoms.Add();
    if (last == nullptr) {
        return LogErrorAndReturnNull(m_end, "out of memory.") != nullptr;
    }
    *last = {};
    m_atoms.RemoveLast();
    return true;
}

inline const char* Parser::ParseStartTag(const char* a_at)
{
    const char* name = a_at + 1;
    if (m_depth + 1 == OsXmlDocument::ms_maxDepth) {
        return LogErrorAndReturnNull(name, "exceeded max tag depth.");
    }
    const char* at = Find<'>', '/', ' '>(name);
    if (at == name || at >= m_end) {
        return LogErrorAndReturnNull(name, "can't find ' ' or '>' or '/>' in tag.");
    }
    OsXmlAtom* atom = m_atoms.Add();
    if (atom == nullptr) {
        return LogErrorAndReturnNull(name, "out of memory.");
    }
    m_openElements[++m_depth] = m_atoms.Count() - 1;
    *atom = {.name = GetOffset(name),
             .nameLength = static_cast<uint32_t>(at - name),
             .data = 0,
             .dataLength = ms_unknownLength,
             .span = 0,
             .depth = static_cast<uint16_t>(m_depth),
             .type = OS_XML_TYPE_TAG};
    if (*at == ' ') {
        at = ParseAttributes(at);
        if (at == nullptr) {
            return nullptr;
        }
    }
    if (*at == '>') {
        GetOpenElement().data = GetOffset(at + 1);
        return at + 1;
    }
    at = std::min(at + 2, m_end); // skip "/>"
    OsXmlAtom& empty = GetOpenElement();
    empty.data = GetOffset(at);
    empty.dataLength = 0;
    empty.span = CountAtomsOfOpenElement();
    --m_depth;
    return at;
}

// Parses the attributes of a start tag. Starts at the space before the first attribute, and ends at
// the '>' or '/' after the last one.
const char* Parser::ParseAttributes(const char* a_at)
{
    while (*a_at == ' ') {
        while (s_blanks.find(*a_at) != s_blanks.npos) {
            ++a_at;
        }
        a_at = ParseAttribute(a_at, m_atoms, s_tagFaults);
        if (a_at == nullptr) {
            return nullptr;
        }
    }
    if (*a_at != '>' && *a_at != '/') {
        return LogErrorAndReturnNull(a_at, "expected closing bracket '>' or '/>'. ");
    }
    return a_at;
}

// Parses an attribute, name='value'.
const char* Parser::ParseAttribute(const char* a_name, OsXmlAtoms& a_attributes,
                                   const AttributeErrorMessages& a_errorMessages)
{
    const char* equals = Find<'='>(a_name);
    if (equals == a_name || equals >= m_end) {
        return LogErrorAndReturnNull(a_name, a_errorMessages.equals);
    }
    if (equals[1] != '\'') {
        return LogErrorAndReturnNull(equals, a_errorMessages.openingQuote);
    }
    const char* value = equals + 2;
    const char* quote = Find<'\''>(value);
    if (quote == value || quote >= m_end) {
        return LogErrorAndReturnNull(value, a_errorMessages.closingQuote);
    }
    OsXmlAtom* atom = a_attributes.Add();
    if (atom == nullptr) {
        return LogErrorAndReturnNull(a_name, "out of memory.");
    }
    *atom = {.name = GetOffset(a_name),
             .nameLength = static_cast<uint32_t>(equals - a_name),
             .data = GetOffset(value),
             .dataLength = static_cast<uint32_t>(quote - value),
             .span = 1,
             .depth = static_cast<uint16_t>(m_depth),
             .type = OS_XML_TYPE_PROPERTY};
    return quote + 1;
}

inline const char* Parser::ParseEndTag(const char* a_at)
{
    const char* name = a_at + 2;
    if (m_depth < 0) {
        return LogErrorAndReturnNull(name, "more closing tags than opens.");
    }
    OsXmlAtom& open = GetOpenElement();
    if (!OsXmlIsSameName(m_text + open.name, name, open.nameLength) ||
        name[open.nameLength] != '>') {
        return LogEndTagErrorAndReturnNull(name);
    }
    if (open.dataLength == ms_unknownLength) {
        open.dataLength = GetOffset(a_at) - open.data;
    } else {
        RecordMixedContent(a_at);
    }
    open.span = CountAtomsOfOpenElement();
    --m_depth;
    return name + open.nameLength + 1;
}

// Logs why an end tag doesn't match the start tag. Returns null.
const char* Parser::LogEndTagErrorAndReturnNull(const char* a_endTagName) const
{
    const char* close = Find<'>'>(a_endTagName);
    const OsXmlAtom& open = m_atoms[m_openElements[m_depth]];
    if (close == a_endTagName || close >= m_end) {
        return LogErrorAndReturnNull(a_endTagName, "didn't find '>' in closing tag. ");
    }
    if (open.nameLength >= static_cast<size_t>(m_end - a_endTagName)) {
        return LogErrorAndReturnNull(a_endTagName, "ran out of buffer. ");
    }
    OS_LOG_SEVERE("XML abort...tags out of synch (closing doesn't match opening) %d %d %d %.64s",
                  static_cast<int>(open.name), static_cast<int>(GetOffset(a_endTagName)),
                  static_cast<int>(GetOffset(m_end)), m_text);
    return nullptr;
}

// Parses an XML declaration, such as <?xml version='1.0'?>. The name of the first attribute
// includes the word before it: "xml version".
const char* Parser::ParseDeclaration(const char* a_at)
{
    ++a_at;
    do {
        a_at = ParseAttribute(a_at + 1, m_declaration, s_declarationFaults);
    } while (a_at != nullptr && *a_at == ' ');
    if (a_at == nullptr) {
        return nullptr;
    }
    if (a_at[0] != '?') {
        return LogErrorAndReturnNull(a_at, "expected '?' character.");
    }
    return a_at[1] == '>' ? a_at + 2 : LogErrorAndReturnNull(a_at + 1, "expected '>'.");
}

// Parses a CDATA section. Its text becomes the content of the element that contains it.
const char* Parser::ParseCdata(const char* a_at)
{
    const char* data = a_at + g_osCdataOpen.size();
    if (m_depth < 0 || strncmp(a_at, g_osCdataOpen.data(), g_osCdataOpen.size()) != 0 ||
        data == m_end) {
        return LogErrorAndReturnNull(a_at, "invalid CDATA section.");
    }
    const char* close = strstr(data, g_osCdataClose.data());
    if (close == nullptr) {
        return m_end;
    }
    OsXmlAtom& open = GetOpenElement();
    open.data = GetOffset(data);
    open.dataLength = static_cast<uint32_t>(close - data);
    return close + g_osCdataClose.size();
}

// Finds the content of an element that has CDATA sections. If the content consists of several
// parts, adds the element to m_mixedContents, so that JoinPartsOfMixedContents joins the parts
// later.
void Parser::RecordMixedContent(const char* a_contentEnd)
{
    uint32_t index = m_openElements[m_depth];
    OsXmlAtom& open = m_atoms[index];
    const char* begin = m_text + open.name + open.nameLength + 1;
    while (++index < m_atoms.Count()) {
        const OsXmlAtom& atom = m_atoms[index];
        if (atom.type != OS_XML_TYPE_PROPERTY) {
            // If an element has child elements, its content is the complete text between its start
            // tag and its end tag.
            open.data = GetOffset(begin);
            open.dataLength = static_cast<uint32_t>(a_contentEnd - begin);
            return;
        }
        begin = m_text + atom.data + atom.dataLength + 2;
    }
    const auto isLayout = [](const char* a_from, const char* a_to) {
        const std::string_view text(a_from, static_cast<size_t>(a_to - a_from));
        return text.find_first_not_of(s_blanks) == text.npos;
    };
    const char* const data = m_text + open.data;
    if (!isLayout(begin, data - g_osCdataOpen.size()) ||
        !isLayout(data + open.dataLength + g_osCdataClose.size(), a_contentEnd)) {
        m_mixedContents.push_back({m_openElements[m_depth], GetOffset(begin),
                                   static_cast<uint32_t>(a_contentEnd - begin)});
    }
}

} // namespace

bool OsXmlAtoms::Reserve(size_t a_count)
{
    if (a_count <= m_block.GetElementCount()) {
        return true;
    }
    OsBuffer<OsXmlAtom> larger;
    if (!larger.Alloc(a_count, OS_SOURCE, __LINE__, nullptr, false)) {
        return false;
    }
    if (m_count != 0) {
        memcpy(larger.Get(), m_block.Get(), m_count * sizeof(OsXmlAtom));
    }
    m_block = std::move(larger);
    return true;
}

int OsXmlAtoms::SetAtomIncrement(int a_count)
{
    const int previous = static_cast<int>(m_increment);
    if (a_count > 255) {
        m_increment = static_cast<uint32_t>(a_count);
    }
    return previous;
}

void OsXmlDocument::Clear()
{
    m_atoms.Clear();
    m_declarationAttributes.Clear();
    m_mixedContents.clear();
}

EOSSTS OsXmlDocument::Load(const char* a_text, size_t a_length)
{
    constexpr size_t shortest = 7; // length of <a></a>
    Clear();
    if (a_text == nullptr) {
        OS_LOG_SEVERE("a_szDocument is null...");
        return OS_STS_FAILED;
    }
    size_t length = strnlen(a_text, a_length);
    if (length < shortest) {
        OS_LOG_SEVERE("a_lDocumentLength is too small...");
        return OS_STS_FAILED;
    }
    // Positions must fit into an int, see COsXml::NodeGetContentLocation.
    if (length > INT32_MAX - 2 * ms_blockBytes) {
        OS_LOG_SEVERE("a_lDocumentLength is too large...");
        return OS_STS_FAILED;
    }
    const std::string_view text(a_text, length);
    const size_t skipped = std::min(text.find_first_not_of(s_blanks), length);
    length -= skipped;
    m_skippedBytes = static_cast<uint32_t>(skipped);
    if (length == 0 || a_text[skipped] != '<') {
        OS_LOG_SEVERE("XML abort...first char not <");
        return OS_STS_FAILED;
    }

    // Allocate one atom (an element or attribute) for every 8 bytes of text. This is nearly always
    // enough. Unused atoms cost nothing, because the system provides memory only when it is first
    // written to.
    constexpr size_t bytesOfAtom = 8;
    const size_t needed = length + ms_spareBytes;
    const size_t room = needed + needed / 4;
    if (m_text.GetElementCount() < needed &&
        (!m_text.Alloc(room, OS_SOURCE, __LINE__, nullptr, false) ||
         !m_atoms.Reserve(room / bytesOfAtom))) {
        OS_LOG_SEVERE("OsMemAlloc failed...");
        return OS_STS_NOROOM;
    }
    memcpy(m_text.Get(), a_text + skipped, length);
    s_tail.copy(m_text.Get() + length, s_tail.size());
    if (!Parser(m_text.Get(), m_text.Get() + length, m_atoms, m_declarationAttributes,
                m_mixedContents)
             .Run()) {
        Clear();
        return OS_STS_FAILED;
    }
    return m_mixedContents.empty() ? OS_STS_SUCCESS
                                   : JoinPartsOfMixedContents(length + s_tail.size());
}

// For each element in m_mixedContents, appends a copy of its content to m_text. In the copy, text
// and CDATA sections are joined into a single CDATA section. The original must stay unchanged,
// because it is also part of the content of the outer elements.
EOSSTS OsXmlDocument::JoinPartsOfMixedContents(size_t a_textLength)
{
    std::string joined;
    for (const OsXmlMixedContent& mixed : m_mixedContents) {
        const std::string content = OsXmlCopyWithoutCdataMarkers(
            std::string_view(m_text.Get() + mixed.begin, mixed.length));
        joined += g_osCdataOpen;
        OsXmlAtom& element = m_atoms[mixed.element];
        element.data = static_cast<uint32_t>(a_textLength + joined.size());
        element.dataLength = static_cast<uint32_t>(content.size());
        joined.append(content).append(g_osCdataClose);
    }
    OsBuffer<char> larger;
    if (!larger.Alloc(a_textLength + joined.size() + ms_spareBytes, OS_SOURCE, __LINE__, nullptr,
                      false)) {
        OS_LOG_SEVERE("OsMemAlloc failed...");
        Clear();
        return OS_STS_NOROOM;
    }
    memcpy(larger.Get(), m_text.Get(), a_textLength);
    joined.copy(larger.Get() + a_textLength, joined.size());
    m_text = std::move(larger);
    return OS_STS_SUCCESS;
}

std::pair<size_t, size_t> OsXmlDocument::GetContentOffsetAndLength(const OsXmlAtom& a_element) const
{
    for (const OsXmlMixedContent& mixed : m_mixedContents) {
        if (&m_atoms[mixed.element] == &a_element) {
            return {m_skippedBytes + mixed.begin, mixed.length};
        }
    }
    return {m_skippedBytes + a_element.data, a_element.dataLength};
}

bool OsXmlDocument::IsCdata(const OsXmlAtom& a_element) const
{
    return a_element.data >= g_osCdataOpen.size() &&
           g_osCdataOpen == std::string_view(m_text.Get() + a_element.data - g_osCdataOpen.size(),
                                             g_osCdataOpen.size());
}

const OsXmlAtom* OsXmlDocument::FindAttribute(const OsXmlAtom& a_element,
                                              std::string_view a_name) const
{
    for (const OsXmlAtom* atom = &a_element + 1; atom->type == OS_XML_TYPE_PROPERTY; ++atom) {
        if (Name(*atom) == a_name) {
            return atom;
        }
    }
    return nullptr;
}

void OsXmlDocument::CopyContent(const OsXmlAtom& a_element, char* a_buffer) const
{
    const char* data = m_text.Get() + a_element.data;
    const char* end = a_buffer + a_element.dataLength;
    memcpy(a_buffer, data, a_element.dataLength);
    // Restore the characters that an OsXmlTerminatedContent has replaced by a NUL: the '<' of an
    // end tag, or the first ']' after a CDATA section. The character after the NUL shows which of
    // them it was.
    while (void* nul = memchr(a_buffer, 0, static_cast<size_t>(end - a_buffer))) {
        const ptrdiff_t offset = static_cast<char*>(nul) - a_buffer;
        data += offset + 1;
        a_buffer += offset + 1;
        a_buffer[-1] = *data == ']' ? ']' : '<';
    }
}
