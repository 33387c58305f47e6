// CDATA sections in raw text. They may hold anything, also an end tag.

#pragma once

#include <algorithm>
#include <string>
#include <string_view>

template <class Char>
struct OsXmlSection {
    static constexpr Char open[] = {'<', '!', '[', 'C', 'D', 'A', 'T', 'A', '[', 0};
    static constexpr Char close[] = {']', ']', '>', 0};
};
inline constexpr std::string_view g_osCdataOpen = OsXmlSection<char>::open;
inline constexpr std::string_view g_osCdataClose = OsXmlSection<char>::close;

// Where the first end tag stands that isn't in a section; npos also when a section is cut.
template <class Char>
size_t OsXmlFindEnd(std::basic_string_view<Char> a_text, std::basic_string_view<Char> a_tag)
{
    size_t end = a_text.find(a_tag);
    for (size_t at = 0; end != a_text.npos;) {
        const size_t open = a_text.substr(0, end).find(OsXmlSection<Char>::open, at);
        if (open == a_text.npos) {
            break;
        }
        at = a_text.find(OsXmlSection<Char>::close, open);
        end = at == a_text.npos ? at : a_text.find(a_tag, std::max(at, end));
    }
    return end;
}

// The text of an element with sections in it, without their marks. Where there is no other text,
// the blanks around them only lay out the document. What holds elements stays as it is written.
template <class Char>
std::basic_string<Char> OsXmlJoin(std::basic_string_view<Char> a_parts)
{
    constexpr Char blanks[] = {'\t', ' ', '\r', '\n', 0};
    std::basic_string<Char> whole;
    std::basic_string<Char> sections;
    bool isPlain = false;
    for (auto rest = a_parts;;) {
        const size_t open = std::min(rest.find(OsXmlSection<Char>::open), rest.size());
        const size_t close = rest.find(OsXmlSection<Char>::close, open);
        const auto plain = rest.substr(0, open);
        if (plain.find('<') != plain.npos || (open != rest.size() && close == rest.npos)) {
            return std::basic_string<Char>(a_parts);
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

// The same for any content. Most has no section, or is one; only what has to be put together takes
// the room.
template <class Char>
std::basic_string_view<Char> OsXmlText(std::basic_string_view<Char> a_content,
                                       std::basic_string<Char>* a_room)
{
    const size_t open = a_content.find(OsXmlSection<Char>::open);
    if (open == a_content.npos) {
        return a_content;
    }
    if (open == 0 &&
        a_content.find(OsXmlSection<Char>::close) + g_osCdataClose.size() == a_content.size()) {
        return a_content.substr(g_osCdataOpen.size(),
                                a_content.size() - g_osCdataOpen.size() - g_osCdataClose.size());
    }
    *a_room = OsXmlJoin(a_content);
    return *a_room;
}
