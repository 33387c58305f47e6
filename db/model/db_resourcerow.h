// Reads the large resources of the model without making a document of them: their elements stand in
// one row, and each has a text.

#pragma once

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

    std::string_view m_rest;
    std::string_view m_name;
    std::string_view m_text;
};
