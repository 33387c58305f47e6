#include "simulator/xml.h"

#include <algorithm>

static constexpr std::string_view s_textBegin = "<![CDATA[";
static constexpr std::string_view s_textEnd = "]]>";

// Returns the position of a tag, but ignores CDATA sections, which may contain the same string.
static size_t FindTagOutsideCdata(std::string_view a_text, std::string_view a_tag)
{
    size_t from = 0;
    size_t tag = a_text.find(a_tag);
    for (size_t text; (text = a_text.find(s_textBegin, from)) < tag;) {
        from = a_text.find(s_textEnd, text);
        tag = a_text.find(a_tag, from);
    }
    return tag;
}

// Reads the element at the start of a_text, and removes it from a_text. Returns false if the
// element has no end.
static bool ParseElement(std::string_view* a_text, Element* a_element)
{
    const size_t tagEnd = a_text->find('>');
    if (tagEnd == a_text->npos) {
        return false;
    }
    const std::string_view tag = a_text->substr(1, tagEnd - 1);
    *a_element = {tag.substr(0, tag.find_first_of(" \t\r\n/")), {}};
    a_text->remove_prefix(tagEnd + 1);
    if (tag.ends_with('/')) {
        return true;
    }
    const std::string endTag = "</" + std::string(a_element->name) + ">";
    const size_t end = FindTagOutsideCdata(*a_text, endTag);
    if (end == a_text->npos) {
        return false;
    }
    a_element->content = a_text->substr(0, end);
    if (a_element->content.starts_with(s_textBegin)) {
        a_element->content.remove_prefix(s_textBegin.size());
        a_element->content = a_element->content.substr(0, a_element->content.find(s_textEnd));
    }
    a_text->remove_prefix(end + endTag.size());
    return true;
}

std::vector<Element> ParseElements(std::string_view a_text)
{
    std::vector<Element> elements;
    Element element;
    for (size_t at; (at = a_text.find('<')) != a_text.npos;) {
        a_text.remove_prefix(at);
        if (!ParseElement(&a_text, &element)) {
            break;
        }
        elements.push_back(element);
    }
    return elements;
}

Element ParseFirstElement(std::string_view a_text)
{
    Element element;
    a_text.remove_prefix(std::min(a_text.find('<'), a_text.size()));
    return !a_text.empty() && ParseElement(&a_text, &element) ? element : Element();
}

std::string_view FindElementContent(std::string_view a_text, std::string_view a_name)
{
    const size_t at = a_text.find("<" + std::string(a_name) + ">");
    if (at == a_text.npos) {
        return {};
    }
    a_text.remove_prefix(at);
    Element element;
    return ParseElement(&a_text, &element) ? element.content : std::string_view();
}

bool HasElement(std::string_view a_text, std::string_view a_name)
{
    return a_text.find("<" + std::string(a_name) + ">") != a_text.npos;
}

std::string CreateElement(std::string_view a_name, std::string_view a_content)
{
    std::string text;
    text.append("<").append(a_name).append(">").append(a_content);
    return text.append("</").append(a_name).append(">");
}

std::string CreateCdataElement(std::string_view a_name, std::string_view a_content)
{
    return CreateElement(a_name, std::string(s_textBegin).append(a_content).append(s_textEnd));
}
