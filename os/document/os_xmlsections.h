// Functions for CDATA sections in XML texts. A CDATA section may contain text that looks like a
// tag.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>

// The markers at the start and the end of a CDATA section.
template <class Char>
struct OsXmlCdataMarkers {
    static constexpr Char open[] = {'<', '!', '[', 'C', 'D', 'A', 'T', 'A', '[', 0};
    static constexpr Char close[] = {']', ']', '>', 0};
};
inline constexpr std::string_view g_osCdataOpen = OsXmlCdataMarkers<char>::open;
inline constexpr std::string_view g_osCdataClose = OsXmlCdataMarkers<char>::close;

// Returns the position of the first end tag a_endTag that isn't in a CDATA section. Returns npos if
// there is none, or if a CDATA section before it has no end.
template <class Char>
size_t OsXmlFindEndTag(std::basic_string_view<Char> a_text, std::basic_string_view<Char> a_endTag)
{
    size_t end = a_text.find(a_endTag);
    for (size_t at = 0; end != a_text.npos;) {
        const size_t open = a_text.substr(0, end).find(OsXmlCdataMarkers<Char>::open, at);
        if (open == a_text.npos) {
            break;
        }
        at = a_text.find(OsXmlCdataMarkers<Char>::close, open);
        end = at == a_text.npos ? at : a_text.find(a_endTag, std::max(at, end));
    }
    return end;
}

// Returns the content of an element without the markers of its CDATA sections. If there is only
// white space outside of the sections, it is removed, too. Content that contains elements is
// returned unchanged.
template <class Char>
std::basic_string<Char> OsXmlCopyWithoutCdataMarkers(std::basic_string_view<Char> a_content)
{
    constexpr Char blanks[] = {'\t', ' ', '\r', '\n', 0};
    std::basic_string<Char> whole;
    std::basic_string<Char> sections;
    bool isPlain = false;
    for (auto rest = a_content;;) {
        const size_t open = std::min(rest.find(OsXmlCdataMarkers<Char>::open), rest.size());
        const size_t close = rest.find(OsXmlCdataMarkers<Char>::close, open);
        const auto plain = rest.substr(0, open);
        if (plain.find('<') != plain.npos || (open != rest.size() && close == rest.npos)) {
            return std::basic_string<Char>(a_content);
        }
        isPlain = isPlain || plain.find_first_not_of(blanks) != plain.npos;
        whole += plain;
        if (open == rest.size()) {
            return isPlain ? whole : sections;
        }
        const size_t begin = open + g_osCdataOpen.size();
        whole += rest.substr(begin, close - begin);
        sections += rest.substr(begin, close - begin);
        rest.remove_prefix(close + g_osCdataClose.size());
    }
}

// Like OsXmlCopyWithoutCdataMarkers, but avoids a copy if possible. The result points into
// a_content or *a_bufferIfCopied.
template <class Char>
std::basic_string_view<Char> OsXmlRemoveCdataMarkers(std::basic_string_view<Char> a_content,
                                                     std::basic_string<Char>* a_bufferIfCopied)
{
    const size_t open = a_content.find(OsXmlCdataMarkers<Char>::open);
    if (open == a_content.npos) {
        return a_content;
    }
    if (open == 0 && a_content.find(OsXmlCdataMarkers<Char>::close) + g_osCdataClose.size() ==
                         a_content.size()) {
        return a_content.substr(g_osCdataOpen.size(),
                                a_content.size() - g_osCdataOpen.size() - g_osCdataClose.size());
    }
    *a_bufferIfCopied = OsXmlCopyWithoutCdataMarkers(a_content);
    return *a_bufferIfCopied;
}
