// DbXmlElementReader: reads the large XML resources of the database without creating a document. In
// these resources, elements follow each other, and nearly all of them contain only text.

#pragma once

#include <algorithm>
#include <bit>
#include <emmintrin.h>
#include <string_view>

#include "os/document/os_cosxmldocument.h"

class DbXmlElementReader {
public:
    // a_elements begins after the start tag of the element that contains all others.
    explicit DbXmlElementReader(std::string_view a_elements) : m_rest(a_elements) {}

    // Reads the next element, whose name and text are then returned by Name() and Text(). Returns
    // false at the end or if the XML is damaged.
    bool Next()
    {
        const size_t nameEnd = FindNameEnd();
        if (nameEnd == 0) {
            return false;
        }
        size_t begin = nameEnd + 1;
        const bool isCdata =
            m_rest[begin] == '<' && m_rest.substr(begin).starts_with(g_osCdataOpen);
        begin += isCdata ? g_osCdataOpen.size() : 0;
        const size_t end = isCdata ? m_rest.find(g_osCdataClose, begin) : m_rest.find('<', begin);
        if (end == m_rest.npos) {
            return false;
        }
        const size_t closing = end + (isCdata ? g_osCdataClose.size() : 0);
        const size_t next = closing + nameEnd + 2; // </name>
        if (next > m_rest.size() || m_rest[closing + 1] != '/' || m_rest[next - 1] != '>') {
            return false;
        }
        m_name = m_rest.substr(1, nameEnd - 1);
        m_text = m_rest.substr(begin, end - begin);
        m_rest.remove_prefix(next);
        return true;
    }
    // Skips all elements before the next one whose name begins with a_letter. If there is none,
    // skips all remaining elements. GetRemainingText() then begins with the end tag of the element
    // that contains all others.
    void SkipToElement(char a_letter)
    {
        size_t at = FindTag(0, a_letter);
        // In a CDATA section, '<' doesn't begin a tag.
        while (at < m_rest.size() && m_rest[at + 1] == '!') {
            at = FindTag(std::min(m_rest.find(g_osCdataClose, at), m_rest.size()), a_letter);
        }
        m_rest.remove_prefix(std::min(at == m_rest.size() ? m_rest.rfind('<') : at, m_rest.size()));
    }
    // If the remaining text begins with a_tag, skips this tag and returns true. Used for the tags
    // around groups of elements.
    bool SkipTag(std::string_view a_tag)
    {
        const bool isNext = m_rest.starts_with(a_tag);
        m_rest.remove_prefix(isNext ? a_tag.size() : 0);
        return isNext;
    }

    std::string_view Name() const { return m_name; }
    std::string_view Text() const { return m_text; }
    std::string_view GetRemainingText() const { return m_rest; } // what hasn't been read yet

private:
    // Returns the position of the '>' after the name of the next element, or 0 if no element begins
    // here. Nearly all names have one letter, so a simple loop is fastest.
    size_t FindNameEnd() const
    {
        if (!m_rest.starts_with('<')) {
            return 0;
        }
        size_t end = 1;
        while (end < m_rest.size() && m_rest[end] != '>') {
            ++end;
        }
        return end > 1 && end + 1 < m_rest.size() ? end : 0;
    }

    // Returns the position of the next tag whose name begins with a_letter, or of the next CDATA
    // section. Returns the size of the text if there is neither.
    size_t FindTag(size_t a_from, char a_letter) const
    {
        const auto equals = [this](size_t a_at, char a_char) {
            const auto* const block = reinterpret_cast<const __m128i*>(m_rest.data() + a_at);
            return _mm_cmpeq_epi8(_mm_loadu_si128(block), _mm_set1_epi8(a_char));
        };
        for (; a_from + sizeof(__m128i) < m_rest.size(); a_from += sizeof(__m128i)) {
            const __m128i begin =
                _mm_or_si128(equals(a_from + 1, a_letter), equals(a_from + 1, '!'));
            const int tags = _mm_movemask_epi8(_mm_and_si128(equals(a_from, '<'), begin));
            if (tags != 0) {
                return a_from + std::countr_zero(static_cast<unsigned>(tags));
            }
        }
        return m_rest.size();
    }

    std::string_view m_rest;
    std::string_view m_name;
    std::string_view m_text;
};
