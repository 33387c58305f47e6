// Reads the large resources of the model without making a document of them: their elements stand in
// one row, and each has a text.

#pragma once

#include <algorithm>
#include <bit>
#include <emmintrin.h>
#include <string_view>

#include "os/document/os_cosxmldocument.h"

class DbResourceRow {
public:
    // Without the tag around all of them.
    explicit DbResourceRow(std::string_view a_elements) : m_rest(a_elements) {}

    // False at the end, or where the row is damaged.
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
    // Passes over all elements before the next one with that letter for a name, or to the last tag.
    void PassTo(char a_letter)
    {
        size_t at = FindTag(0, a_letter);
        while (at < m_rest.size() && m_rest[at + 1] == '!') { // where tags are only text
            at = FindTag(std::min(m_rest.find(g_osCdataClose, at), m_rest.size()), a_letter);
        }
        m_rest.remove_prefix(std::min(at == m_rest.size() ? m_rest.rfind('<') : at, m_rest.size()));
    }
    // A single tag, if it comes next: some elements stand together in another one.
    bool Skip(std::string_view a_tag)
    {
        const bool isNext = m_rest.starts_with(a_tag);
        m_rest.remove_prefix(isNext ? a_tag.size() : 0);
        return isNext;
    }

    std::string_view Name() const { return m_name; }
    std::string_view Text() const { return m_text; }
    std::string_view Rest() const { return m_rest; }

private:
    // Names are short: nearly all have one letter. 0 when no element with something behind its name
    // begins here.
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

    // The next tag that begins with the letter, or CDATA section; else the end.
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
