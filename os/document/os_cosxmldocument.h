// The document inside a COsXml: a copy of its text, and a flat list of what stands in it.

#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <emmintrin.h>
#include <string_view>
#include <utility>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_status.h"
#include "os/document/os_xmlsections.h"

enum EOSXMLTYPE : uint16_t {
    OS_XML_TYPE_UNDEFINED = 0,
    OS_XML_TYPE_TAG = 1,
    OS_XML_TYPE_PROPERTY = 2,
};

// An element or an attribute; its name and data are places in the text. The attributes of an
// element follow it, its children follow them, and behind the last atom of a document stands one
// that is none of these.
struct OsXmlAtom {
    uint32_t name;
    uint32_t nameLength;
    uint32_t data; // the content of an element, the value of an attribute
    uint32_t dataLength;
    uint32_t span;  // the atoms of the element, its attributes and its children
    uint16_t depth; // 0 for the root and its attributes
    EOSXMLTYPE type;

    // Null when there is none.
    const OsXmlAtom* FirstChild() const
    {
        const OsXmlAtom* child = this + 1;
        while (child->type == OS_XML_TYPE_PROPERTY) {
            ++child;
        }
        return child < this + span ? child : nullptr;
    }
    const OsXmlAtom* Sibling() const
    {
        const OsXmlAtom* next = this + span;
        return next->type == OS_XML_TYPE_TAG && next->depth == depth ? next : nullptr;
    }
};

// Atoms in one block that grows, and is kept from document to document.
class OsXmlAtoms {
public:
    uint32_t Count() const { return m_count; }
    void Clear() { m_count = 0; }
    const OsXmlAtom* First() const { return m_block.Get(); }
    const OsXmlAtom& operator[](uint32_t a_index) const { return m_block[a_index]; }
    OsXmlAtom& operator[](uint32_t a_index) { return m_block[a_index]; }

    void RemoveLast() { --m_count; }
    // Null when there is no memory.
    OsXmlAtom* Add() { return m_count < m_block.Count() || Grow() ? &m_block[m_count++] : nullptr; }
    int SetIncrement(int a_count); // gives the previous one; small values change nothing
    bool Reserve(size_t a_count);  // false when there is no memory

private:
    bool Grow()
    {
        return Reserve(m_block.Count() + std::max<size_t>(m_block.Count(), m_increment));
    }

    OsBuffer<OsXmlAtom> m_block;
    uint32_t m_count = 0;
    uint32_t m_increment = 256;
};

// The content of an element that is written in several parts, with CDATA sections among them.
struct OsXmlParted {
    uint32_t element; // its number among the atoms
    uint32_t begin;   // of the parts, in the text
    uint32_t length;
};

class OsXmlDocument {
public:
    static constexpr int ms_maxDepth = 64;
    // Texts are searched and compared in blocks, so some bytes behind their end are read too.
    static constexpr size_t ms_block = sizeof(__m128i);
    static constexpr size_t ms_spare = 128;

    // A text that fails leaves no document.
    EOSSTS Load(const char* a_text, size_t a_length);
    void Clear();
    int SetIncrement(int a_count) { return m_atoms.SetIncrement(a_count); }

    const OsXmlAtoms& Atoms() const { return m_atoms; }
    const OsXmlAtoms& Declaration() const { return m_declaration; }

    std::string_view Name(const OsXmlAtom& a_atom) const
    {
        return {m_text.Get() + a_atom.name, a_atom.nameLength};
    }
    std::string_view Data(const OsXmlAtom& a_atom) const
    {
        return {m_text.Get() + a_atom.data, a_atom.dataLength};
    }
    bool IsCdata(const OsXmlAtom& a_element) const;
    // Where the content stands in the text that was loaded: its begin and its length.
    std::pair<size_t, size_t> Place(const OsXmlAtom& a_element) const;

    // Null in a document without elements.
    const OsXmlAtom* Root() const { return m_atoms.Count() == 0 ? nullptr : m_atoms.First(); }
    // Null when the element has no such attribute.
    const OsXmlAtom* FindProperty(const OsXmlAtom& a_element, std::string_view a_name) const;

    // Ends a name with a NUL for good, where nobody needs the contents around it.
    const char* TerminateName(const OsXmlAtom& a_atom)
    {
        m_text[a_atom.name + a_atom.nameLength] = 0;
        return m_text.Get() + a_atom.name;
    }

    // Copies an element's content, also while parts of the text are terminated.
    void CopyData(const OsXmlAtom& a_element, char* a_buffer) const;

private:
    friend class OsXmlTerminated;

    EOSSTS JoinParts(size_t a_length);

    OsBuffer<char> m_text; // and behind it the contents that had to be joined
    std::vector<OsXmlParted> m_parted;
    uint32_t m_skipped = 0;
    OsXmlAtoms m_atoms;
    OsXmlAtoms m_declaration;
};

// The content of an element, which ends with a NUL in place for as long as this lives.
class OsXmlTerminated {
public:
    OsXmlTerminated(OsXmlDocument& a_document, const OsXmlAtom& a_element)
        : m_text(a_element.dataLength == 0 ? &m_nothing : a_document.m_text.Get() + a_element.data),
          m_end(m_text + a_element.dataLength), m_byte(*m_end)
    {
        *m_end = 0;
    }
    ~OsXmlTerminated() { *m_end = m_byte; }
    OsXmlTerminated(const OsXmlTerminated&) = delete;
    OsXmlTerminated& operator=(const OsXmlTerminated&) = delete;

    const char* Text() const { return m_text; }

private:
    char m_nothing = 0;
    char* const m_text;
    char* const m_end;
    const char m_byte; // what stood there
};

// Compares two names of a length, each in a document: most fit into one block.
inline bool OsXmlSameName(const char* a_left, const char* a_right, uint32_t a_length)
{
    if (a_length > OsXmlDocument::ms_block) {
        return strncmp(a_left, a_right, a_length) == 0;
    }
    const __m128i left = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_left));
    const __m128i right = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_right));
    const unsigned differs = ~static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(left, right)));
    return (differs & ((1u << a_length) - 1)) == 0;
}
