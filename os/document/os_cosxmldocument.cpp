// Reads an XML text in one pass into a flat list of atoms.

#define OS_SOURCE "os_cosxml"

#include "os/document/os_cosxmldocument.h"

#include <algorithm>
#include <bit>

// The first of some characters, or the NUL that ends the text.
template <char... t_any>
static inline const char* Find(const char* a_at)
{
    for (;; a_at += OsXmlDocument::ms_block) {
        const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_at));
        __m128i hits = _mm_cmpeq_epi8(block, _mm_setzero_si128());
        ((hits = _mm_or_si128(hits, _mm_cmpeq_epi8(block, _mm_set1_epi8(t_any)))), ...);
        const int mask = _mm_movemask_epi8(hits);
        if (mask != 0) {
            return a_at + std::countr_zero(static_cast<unsigned>(mask));
        }
    }
}

static constexpr std::string_view s_cdataOpen = "<![CDATA[";
static constexpr std::string_view s_blanks = "\t \r\n";

namespace {

// Each step takes the place at which it starts, and gives the place behind what it read, or null
// once it has logged what is wrong.
class Parser {
public:
    Parser(const char* a_text, const char* a_end, OsXmlAtoms& a_atoms, OsXmlAtoms& a_declaration)
        : m_text(a_text), m_end(a_end), m_atoms(a_atoms), m_declaration(a_declaration)
    {
    }
    bool Run();

private:
    const char* StartTag(const char* a_at);
    const char* Properties(const char* a_at);
    const char* EndTag(const char* a_at);
    const char* Declaration(const char* a_at);
    const char* Cdata(const char* a_at);
    const char* EndTagFault(const char* a_name) const;

    const char* Abort(const char* a_at, const char* a_what) const
    {
        OS_LOG_SEVERE("XML abort...%s pos=<%d>", a_what, static_cast<int>(a_at - m_text));
        return nullptr;
    }
    uint32_t Offset(const char* a_at) const { return static_cast<uint32_t>(a_at - m_text); }
    OsXmlAtom& Open() { return m_atoms[m_open[m_depth]]; }
    // Until the end tag or a CDATA section tells.
    static constexpr uint32_t ms_unknownLength = UINT32_MAX;

    const char* const m_text;
    const char* const m_end; // where a NUL stands
    OsXmlAtoms& m_atoms;
    OsXmlAtoms& m_declaration;
    int m_depth = -1;
    uint32_t m_open[OsXmlDocument::ms_maxDepth];
};

bool Parser::Run()
{
    for (const char* at = m_text; (at = Find<'<'>(at)) != m_end;) {
        switch (at[1]) {
        case '/':
            at = EndTag(at);
            break;
        case '?':
            at = Declaration(at);
            break;
        case '!':
            at = Cdata(at);
            break;
        default:
            at = StartTag(at);
        }
        if (at == nullptr) {
            return false;
        }
    }
    if (m_depth != -1) {
        OS_LOG_SEVERE("XML abort...nesting problem in document.");
        return false;
    }
    return true;
}

inline const char* Parser::StartTag(const char* a_at)
{
    const char* name = a_at + 1;
    if (m_depth + 1 == OsXmlDocument::ms_maxDepth) {
        return Abort(name, "exceeded max tag depth.");
    }
    const char* at = Find<'>', '/', ' '>(name);
    if (at == name || at == m_end) {
        return Abort(name, "can't find ' ' or '>' or '/>' in tag.");
    }
    OsXmlAtom* atom = m_atoms.Add();
    if (atom == nullptr) {
        return Abort(name, "out of memory.");
    }
    m_open[++m_depth] = m_atoms.Count() - 1;
    *atom = {.name = Offset(name),
             .nameLength = static_cast<uint32_t>(at - name),
             .data = 0,
             .dataLength = ms_unknownLength,
             .next = 0,
             .depth = static_cast<uint16_t>(m_depth),
             .type = OS_XML_TYPE_TAG};
    if (*at == ' ') {
        at = Properties(at);
        if (at == nullptr) {
            return nullptr;
        }
    }
    if (*at == '>') {
        Open().data = Offset(at + 1);
        return at + 1;
    }
    at = std::min(at + 2, m_end); // "/>"
    OsXmlAtom& empty = Open();
    empty.data = Offset(at);
    empty.dataLength = 0;
    empty.next = m_atoms.Count();
    --m_depth;
    return at;
}

// From the blank before the first attribute to the '>' or '/' that ends the tag.
const char* Parser::Properties(const char* a_at)
{
    while (*a_at == ' ') {
        const char* name = a_at;
        while (s_blanks.find(*name) != s_blanks.npos) {
            ++name;
        }
        const char* equals = Find<'='>(name);
        if (equals == name || equals == m_end) {
            return Abort(name, "can't find '=' in property.");
        }
        if (equals[1] != '\'') {
            return Abort(equals,
                         "can't find ' after '=' in property (spaces after = not allowed).");
        }
        const char* value = equals + 2;
        const char* quote = Find<'\''>(value);
        if (quote == value || quote == m_end) {
            return Abort(value, "can't find closing ' in property data. ");
        }
        OsXmlAtom* atom = m_atoms.Add();
        if (atom == nullptr) {
            return Abort(name, "out of memory.");
        }
        *atom = {.name = Offset(name),
                 .nameLength = static_cast<uint32_t>(equals - name),
                 .data = Offset(value),
                 .dataLength = static_cast<uint32_t>(quote - value),
                 .next = m_atoms.Count(),
                 .depth = static_cast<uint16_t>(m_depth),
                 .type = OS_XML_TYPE_PROPERTY};
        a_at = quote + 1;
    }
    if (*a_at != '>' && *a_at != '/') {
        return Abort(a_at, "expected closing bracket '>' or '/>'. ");
    }
    return a_at;
}

inline const char* Parser::EndTag(const char* a_at)
{
    const char* name = a_at + 2;
    if (m_depth < 0) {
        return Abort(name, "more closing tags than opens.");
    }
    OsXmlAtom& open = Open();
    if (!OsXmlSameName(m_text + open.name, name, open.nameLength) || name[open.nameLength] != '>') {
        return EndTagFault(name);
    }
    if (open.dataLength == ms_unknownLength) {
        open.dataLength = Offset(a_at) - open.data;
    }
    open.next = m_atoms.Count();
    --m_depth;
    return name + open.nameLength + 1;
}

// Tells what is wrong with an end tag that doesn't match.
const char* Parser::EndTagFault(const char* a_name) const
{
    const char* close = Find<'>'>(a_name);
    const OsXmlAtom& open = m_atoms[m_open[m_depth]];
    if (close == a_name || close == m_end) {
        return Abort(a_name, "didn't find '>' in closing tag. ");
    }
    if (open.nameLength >= static_cast<size_t>(m_end - a_name)) {
        return Abort(a_name, "ran out of buffer. ");
    }
    OS_LOG_SEVERE("XML abort...tags out of synch (closing doesn't match opening) %d %d %d %.64s",
                  static_cast<int>(open.name), static_cast<int>(Offset(a_name)),
                  static_cast<int>(Offset(m_end)), m_text);
    return nullptr;
}

// <?xml version='1.0'?>: the first name keeps the word before it.
const char* Parser::Declaration(const char* a_at)
{
    const char* name = a_at + 2;
    for (;;) {
        const char* equals = Find<'='>(name);
        if (equals == name || equals == m_end) {
            return Abort(name, "didn't find '=' in property name.");
        }
        if (equals[1] != '\'') {
            return Abort(equals, "expected single quote.");
        }
        const char* value = equals + 2;
        const char* quote = Find<'\''>(value);
        if (quote == value || quote == m_end) {
            return Abort(value, "didn't find ending single quote in property.");
        }
        OsXmlAtom* atom = m_declaration.Add();
        if (atom == nullptr) {
            return Abort(name, "out of memory.");
        }
        *atom = {.name = Offset(name),
                 .nameLength = static_cast<uint32_t>(equals - name),
                 .data = Offset(value),
                 .dataLength = static_cast<uint32_t>(quote - value),
                 .next = m_declaration.Count(),
                 .depth = 0,
                 .type = OS_XML_TYPE_PROPERTY};
        if (quote[1] != ' ') {
            name = quote + 1;
            break;
        }
        name = quote + 2;
    }
    if (name[0] != '?') {
        return Abort(name, "expected '?' character.");
    }
    if (name[1] != '>') {
        return Abort(name + 1, "expected '>'.");
    }
    return name + 2;
}

// The inside of the section becomes the content of the element that holds it.
const char* Parser::Cdata(const char* a_at)
{
    const char* data = a_at + s_cdataOpen.size();
    if (m_depth < 0 || strncmp(a_at, s_cdataOpen.data(), s_cdataOpen.size()) != 0 ||
        data == m_end) {
        return Abort(a_at, "invalid CDATA section.");
    }
    const char* close = strstr(data, "]]>");
    if (close == nullptr) {
        return m_end;
    }
    OsXmlAtom& open = Open();
    open.data = Offset(data);
    open.dataLength = static_cast<uint32_t>(close - data);
    return close + 3;
}

} // namespace

bool OsXmlAtoms::Grow()
{
    OsBuffer<OsXmlAtom> larger;
    const size_t count = m_block.Count();
    if (!larger.Alloc(count + std::max<size_t>(count, m_increment), OS_SOURCE, __LINE__)) {
        return false;
    }
    if (m_count != 0) {
        memcpy(larger.Get(), m_block.Get(), m_count * sizeof(OsXmlAtom));
    }
    m_block = std::move(larger);
    return true;
}

int OsXmlAtoms::SetIncrement(int a_count)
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
    m_declaration.Clear();
}

EOSSTS OsXmlDocument::Load(const char* a_text, size_t a_length)
{
    constexpr size_t shortest = 7; // <a></a>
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
    // Places are told as int.
    if (length > INT32_MAX - 2 * ms_block) {
        OS_LOG_SEVERE("a_lDocumentLength is too large...");
        return OS_STS_FAILED;
    }
    const std::string_view text(a_text, length);
    const size_t skipped = std::min(text.find_first_not_of(s_blanks), length);
    length -= skipped;
    m_skipped = static_cast<uint32_t>(skipped);
    if (length == 0 || a_text[skipped] != '<') {
        OS_LOG_SEVERE("XML abort...first char not <");
        return OS_STS_FAILED;
    }

    const size_t needed = length + 1 + ms_block;
    if (m_text.Count() < needed && !m_text.Alloc(needed + needed / 4, OS_SOURCE, __LINE__)) {
        OS_LOG_SEVERE("OsMemAlloc failed...");
        return OS_STS_NOROOM;
    }
    memcpy(m_text.Get(), a_text + skipped, length);
    m_text[length] = 0;
    if (!Parser(m_text.Get(), m_text.Get() + length, m_atoms, m_declaration).Run()) {
        Clear();
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

bool OsXmlDocument::IsCdata(const OsXmlAtom& a_element) const
{
    return a_element.data >= s_cdataOpen.size() &&
           s_cdataOpen == std::string_view(m_text.Get() + a_element.data - s_cdataOpen.size(),
                                           s_cdataOpen.size());
}

const OsXmlAtom* OsXmlDocument::FindProperty(uint32_t a_element, std::string_view a_name) const
{
    const uint32_t end = m_atoms[a_element].next;
    for (uint32_t index = a_element + 1; index < end; ++index) {
        const OsXmlAtom& atom = m_atoms[index];
        if (atom.type != OS_XML_TYPE_PROPERTY) {
            break;
        }
        if (Name(atom) == a_name) {
            return &atom;
        }
    }
    return nullptr;
}

void OsXmlDocument::CopyData(const OsXmlAtom& a_element, char* a_buffer) const
{
    memcpy(a_buffer, m_text.Get() + a_element.data, a_element.dataLength);
    for (const OsXmlTerminated* element = m_terminated; element; element = element->m_outer) {
        for (int end = 0; end < 2; ++end) {
            const uint32_t offset = element->m_places[end] - a_element.data;
            if (offset < a_element.dataLength) {
                a_buffer[offset] = element->m_bytes[end];
            }
        }
    }
}
