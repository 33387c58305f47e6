// The document inside a COsXml: a copy of its text, and a flat list of what stands in it.

#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <emmintrin.h>
#include <string_view>
#include <utility>

#include "os/base/os_cosmem.h"
#include "os/base/os_status.h"

enum EOSXMLTYPE : uint16_t { OS_XML_TYPE_TAG = 1, OS_XML_TYPE_PROPERTY = 2 };

// An element or an attribute; its name and data are places in the text. The attributes of an
// element follow it, its children follow them.
struct OsXmlAtom {
    uint32_t name;
    uint32_t nameLength;
    uint32_t data; // the content of an element, the value of an attribute
    uint32_t dataLength;
    uint32_t next;  // the first atom that no longer belongs to this one
    uint16_t depth; // 0 for the root and its attributes
    EOSXMLTYPE type;
};

// Atoms in one block that grows, and is kept from document to document.
class OsXmlAtoms {
public:
    uint32_t Count() const { return m_count; }
    void Clear() { m_count = 0; }
    const OsXmlAtom& operator[](uint32_t a_index) const { return m_block[a_index]; }
    OsXmlAtom& operator[](uint32_t a_index) { return m_block[a_index]; }

    // Null when there is no memory.
    OsXmlAtom* Add() { return m_count < m_block.Count() || Grow() ? &m_block[m_count++] : nullptr; }
    int SetIncrement(int a_count); // gives the previous one; small values change nothing

private:
    bool Grow();

    OsBuffer<OsXmlAtom> m_block;
    uint32_t m_count = 0;
    uint32_t m_increment = 256;
};

class OsXmlTerminated;

class OsXmlDocument {
public:
    static constexpr uint32_t ms_none = UINT32_MAX;
    static constexpr int ms_maxDepth = 64;
    // Texts are searched and compared in blocks of this size, so that many bytes may be read
    // behind their end.
    static constexpr size_t ms_block = sizeof(__m128i);

    // A text that fails leaves no document.
    EOSSTS Load(const char* a_text, size_t a_length);
    void Clear();
    int SetIncrement(int a_count) { return m_atoms.SetIncrement(a_count); }

    const OsXmlAtoms& Atoms() const { return m_atoms; }
    const OsXmlAtoms& Declaration() const { return m_declaration; }
    uint32_t Skipped() const { return m_skipped; } // blanks before the copy begins

    std::string_view Name(const OsXmlAtom& a_atom) const
    {
        return {m_text.Get() + a_atom.name, a_atom.nameLength};
    }
    std::string_view Data(const OsXmlAtom& a_atom) const
    {
        return {m_text.Get() + a_atom.data, a_atom.dataLength};
    }
    bool IsCdata(const OsXmlAtom& a_element) const;

    // Elements by their index; ms_none when there is none.
    uint32_t FirstChild(uint32_t a_element) const
    {
        const uint32_t end = m_atoms[a_element].next;
        uint32_t index = a_element + 1;
        while (index < end && m_atoms[index].type != OS_XML_TYPE_TAG) {
            ++index;
        }
        return index < end ? index : ms_none;
    }
    uint32_t Sibling(uint32_t a_element) const
    {
        const uint32_t next = m_atoms[a_element].next;
        return next < m_atoms.Count() && m_atoms[next].depth == m_atoms[a_element].depth ? next
                                                                                         : ms_none;
    }
    // Null when the element has no such attribute.
    const OsXmlAtom* FindProperty(uint32_t a_element, std::string_view a_name) const;

    // True while a handler sees a part of the text terminated.
    bool IsTerminated() const { return m_terminated != nullptr; }
    // Copies an element's content, as it was before that.
    void CopyData(const OsXmlAtom& a_element, char* a_buffer) const;

private:
    friend class OsXmlTerminated;

    OsBuffer<char> m_text;
    uint32_t m_skipped = 0;
    OsXmlAtoms m_atoms;
    OsXmlAtoms m_declaration;
    const OsXmlTerminated* m_terminated = nullptr; // the latest
};

// Ends the name and the content of an element with a NUL in place, for as long as it lives.
class OsXmlTerminated {
public:
    OsXmlTerminated(OsXmlDocument& a_document, const OsXmlAtom& a_element)
        : m_document(a_document),
          m_outer(a_document.m_terminated), m_places{a_element.name + a_element.nameLength,
                                                     a_element.data + a_element.dataLength}
    {
        for (int end = 0; end < 2; ++end) {
            m_bytes[end] = std::exchange(m_document.m_text[m_places[end]], '\0');
        }
        m_document.m_terminated = this;
    }
    ~OsXmlTerminated()
    {
        for (int end = 0; end < 2; ++end) {
            m_document.m_text[m_places[end]] = m_bytes[end];
        }
        m_document.m_terminated = m_outer;
    }
    OsXmlTerminated(const OsXmlTerminated&) = delete;
    OsXmlTerminated& operator=(const OsXmlTerminated&) = delete;

private:
    friend class OsXmlDocument;

    OsXmlDocument& m_document;
    const OsXmlTerminated* const m_outer;
    const uint32_t m_places[2];
    char m_bytes[2]; // what stood there
};

// Compares two names of a length, each in a document: most fit into one block.
inline bool OsXmlSameName(const char* a_left, const char* a_right, uint32_t a_length)
{
    if (a_length > OsXmlDocument::ms_block) {
        return memcmp(a_left, a_right, a_length) == 0;
    }
    const __m128i left = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_left));
    const __m128i right = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_right));
    const unsigned differs = ~static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(left, right)));
    return (differs & ((1u << a_length) - 1)) == 0;
}
