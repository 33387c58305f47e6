// OsXmlDocument: a parsed XML document. Consists of a copy of the text, and a list of its elements
// and attributes.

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

// An atom: an element or an attribute. `name` and `data` are offsets in the text of the document.
//
// In the list of atoms, an element is followed by its attributes, and then by its children. The
// last atom is followed by an empty one, so that loops don't need to check the size of the list.
struct OsXmlAtom {
    uint32_t name;
    uint32_t nameLength;
    uint32_t data; // content of an element, or value of an attribute
    uint32_t dataLength;
    uint32_t span;  // number of atoms in the element, including the element itself
    uint16_t depth; // 0 for the root element and its attributes
    EOSXMLTYPE type;

    // Returns the first child of an element, or null if it has no children.
    const OsXmlAtom* FirstChild() const
    {
        const OsXmlAtom* child = this + 1;
        while (child->type == OS_XML_TYPE_PROPERTY) {
            ++child;
        }
        return child < this + span ? child : nullptr;
    }
    // Returns the next element with the same parent, or null if there is none.
    const OsXmlAtom* NextSibling() const
    {
        const OsXmlAtom* next = this + span;
        return next->type == OS_XML_TYPE_TAG && next->depth == depth ? next : nullptr;
    }
};

// A list of the elements and attributes of a document, in one block of memory. The block grows if
// necessary, and is used again for the next document.
class OsXmlAtoms {
public:
    uint32_t Count() const { return m_count; }
    void Clear() { m_count = 0; }
    const OsXmlAtom* First() const { return m_block.Get(); }
    const OsXmlAtom& operator[](uint32_t a_index) const { return m_block[a_index]; }
    OsXmlAtom& operator[](uint32_t a_index) { return m_block[a_index]; }

    void RemoveLast() { --m_count; }
    // Appends an atom, which the caller must initialize. Returns null if memory is short.
    OsXmlAtom* Add()
    {
        return m_count < m_block.GetElementCount() || Grow() ? &m_block[m_count++] : nullptr;
    }
    // Sets the minimum number of atoms by which the memory of this list grows. Values below 256 are
    // ignored. Returns the previous number.
    int SetAtomIncrement(int a_count);
    bool Reserve(size_t a_count); // returns false if memory is short

private:
    bool Grow()
    {
        return Reserve(m_block.GetElementCount() +
                       std::max<size_t>(m_block.GetElementCount(), m_increment));
    }

    OsBuffer<OsXmlAtom> m_block;
    uint32_t m_count = 0;
    uint32_t m_increment = 256;
};

// An element whose content consists of several parts, such as text and CDATA sections. The
// element's OsXmlAtom refers to a copy of the content in which the parts are joined. This struct
// refers to the original content.
struct OsXmlMixedContent {
    uint32_t element; // index of the element in the list of atoms
    uint32_t begin;   // offset of the content in the text
    uint32_t length;
};

class OsXmlDocument {
public:
    static constexpr int ms_maxDepth = 64;
    // The size in bytes of the blocks in which texts are searched and compared. The last block may
    // reach beyond the end of the text, so ms_spareBytes more bytes are allocated.
    static constexpr size_t ms_blockBytes = sizeof(__m128i);
    static constexpr size_t ms_spareBytes = 128;

    // Parses a copy of a_text. If this fails, the document is empty.
    EOSSTS Load(const char* a_text, size_t a_length);
    void Clear();
    int SetAtomIncrement(int a_count) { return m_atoms.SetAtomIncrement(a_count); }

    const OsXmlAtoms& Atoms() const { return m_atoms; }
    // Returns the attributes of the XML declaration.
    const OsXmlAtoms& GetDeclarationAttributes() const { return m_declarationAttributes; }

    std::string_view Name(const OsXmlAtom& a_atom) const
    {
        return {m_text.Get() + a_atom.name, a_atom.nameLength};
    }
    std::string_view Data(const OsXmlAtom& a_atom) const
    {
        return {m_text.Get() + a_atom.data, a_atom.dataLength};
    }
    // Returns true if the content of the element contains a CDATA section, but no elements.
    bool IsCdata(const OsXmlAtom& a_element) const;
    // Returns the offset and the length of an element's content in the text that was passed to
    // Load.
    std::pair<size_t, size_t> GetContentOffsetAndLength(const OsXmlAtom& a_element) const;

    // Returns the root element, or null if the document has no elements.
    const OsXmlAtom* Root() const { return m_atoms.Count() == 0 ? nullptr : m_atoms.First(); }
    // Returns an attribute of an element, or null if the element doesn't have this attribute.
    const OsXmlAtom* FindAttribute(const OsXmlAtom& a_element, std::string_view a_name) const;

    // Returns a name as a C string. The NUL at its end permanently replaces a character of the
    // text, so call this only if the content of the surrounding elements isn't needed any more.
    const char* NulTerminateName(const OsXmlAtom& a_atom)
    {
        m_text[a_atom.name + a_atom.nameLength] = 0;
        return m_text.Get() + a_atom.name;
    }

    // Copies an element's content to a_buffer, without a NUL at its end. If an
    // OsXmlTerminatedContent has replaced a character of the text by a NUL, the copy contains the
    // original character.
    void CopyContent(const OsXmlAtom& a_element, char* a_buffer) const;

private:
    friend class OsXmlTerminatedContent;

    EOSSTS JoinPartsOfMixedContents(size_t a_textLength);

    // The text of the document. Copies of the content of some elements follow the text (see
    // OsXmlMixedContent).
    OsBuffer<char> m_text;
    std::vector<OsXmlMixedContent> m_mixedContents;
    // The number of blanks that Load has removed from the start of the text.
    uint32_t m_skippedBytes = 0;
    OsXmlAtoms m_atoms;
    OsXmlAtoms m_declarationAttributes;
};

// The content of an element as a C string. As long as this object exists, a NUL replaces the
// character after the content in the text of the document.
class OsXmlTerminatedContent {
public:
    OsXmlTerminatedContent(OsXmlDocument& a_document, const OsXmlAtom& a_element)
        : m_text(a_element.dataLength == 0 ? &m_emptyText
                                           : a_document.m_text.Get() + a_element.data),
          m_end(m_text + a_element.dataLength), m_replacedCharacter(*m_end)
    {
        *m_end = 0;
    }
    ~OsXmlTerminatedContent() { *m_end = m_replacedCharacter; }
    OsXmlTerminatedContent(const OsXmlTerminatedContent&) = delete;
    OsXmlTerminatedContent& operator=(const OsXmlTerminatedContent&) = delete;

    const char* Text() const { return m_text; }

private:
    char m_emptyText = 0;
    char* const m_text;
    char* const m_end;
    const char m_replacedCharacter; // the character that the NUL has replaced
};

// Returns true if two names of the same length are equal. Both pointers must point into the text of
// an OsXmlDocument, because the function may read 16 bytes even if the names are shorter.
inline bool OsXmlIsSameName(const char* a_left, const char* a_right, uint32_t a_length)
{
    if (a_length > OsXmlDocument::ms_blockBytes) {
        return strncmp(a_left, a_right, a_length) == 0;
    }
    const __m128i left = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_left));
    const __m128i right = _mm_loadu_si128(reinterpret_cast<const __m128i*>(a_right));
    const unsigned differs = ~static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(left, right)));
    return (differs & ((1u << a_length) - 1)) == 0;
}
