// The functions of COsXml that pack an XML text into tokens, and unpack it. The scan history stores
// documents in this form.

#include "os/document/os_cosxml.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmldocument.h"

// The types of tokens. The lower 4 bits of the first byte of a token contain its type.
//
// PARENT, LEAF and TEXT are followed by a string that ends with a NUL.
//
// Each of these three types has a variant with the next higher number, for strings in the
// dictionary. Such a token has only 2 bytes, which contain the offset of the string in the
// dictionary, a number of 12 bits. The upper 4 bits of the first byte are the lowest bits of the
// offset. The second byte contains the other 8 bits.
enum EOSXMLTOKEN : unsigned char {
    OS_XML_TOKEN_PARENT = 0, // name of an element; its children follow, then END
    OS_XML_TOKEN_LEAF = 2,   // name of an element without children; its content follows
    OS_XML_TOKEN_END = 4,
    OS_XML_TOKEN_TEXT = 5,
    OS_XML_TOKEN_POSITIVE = 7,  // 7 to 10: a number of 1 to 4 bytes follows, lowest byte first
    OS_XML_TOKEN_NEGATIVE = 11, // 11 to 14: a negative number follows; missing upper bytes are 0xFF
    OS_XML_TOKEN_LAST = 15,
};

static constexpr size_t s_maxOffset = 4095;
static constexpr int s_maxLevels = 10;

// Returns the length of a dictionary without the empty string at its end. A dictionary consists of
// strings that each end with a NUL.
static size_t DictionaryLength(const char* a_dictionary)
{
    size_t length = 0;
    while (a_dictionary != nullptr && a_dictionary[length] != 0) {
        length += strlen(a_dictionary + length) + 1;
    }
    return length;
}

namespace {

class Packer {
public:
    explicit Packer(const char* a_dictionary)
    {
        const size_t length = DictionaryLength(a_dictionary);
        for (size_t offset = 0; offset < length; offset += strlen(a_dictionary + offset) + 1) {
            m_offsets.emplace(a_dictionary + offset, offset);
        }
    }

    bool Pack(const char* a_xml);
    const std::string& Tokens() const { return m_tokens; }

private:
    bool PackElement(const OsXmlAtom& a_element);
    bool PackText(EOSXMLTOKEN a_tokenType, std::string_view a_text);
    bool PackIfNumber(std::string_view a_text);

    OsXmlDocument m_document;
    std::unordered_map<std::string_view, size_t> m_offsets;
    std::string m_tokens;
};

bool Packer::Pack(const char* a_xml)
{
    const size_t length = a_xml == nullptr ? 0 : strlen(a_xml);
    if (m_document.Load(a_xml, length) != OS_STS_SUCCESS || m_document.Root() == nullptr) {
        OS_LOG_ERROR("DocumentLoad failed...");
        return false;
    }
    if (!PackElement(*m_document.Root())) {
        return false;
    }
    // Callers expect that the packed text isn't longer than the XML text.
    if (m_tokens.size() > length) {
        OS_LOG_ERROR("overflow...");
        return false;
    }
    return true;
}

bool Packer::PackElement(const OsXmlAtom& a_element)
{
    if (a_element.depth == s_maxLevels) {
        OS_LOG_ERROR("overflow...");
        return false;
    }
    const OsXmlAtom* child = a_element.FirstChild();
    if (child == nullptr) {
        const std::string_view content = m_document.Data(a_element);
        return PackText(OS_XML_TOKEN_LEAF, m_document.Name(a_element)) &&
               (PackIfNumber(content) || PackText(OS_XML_TOKEN_TEXT, content));
    }
    if (!PackText(OS_XML_TOKEN_PARENT, m_document.Name(a_element))) {
        return false;
    }
    for (; child != nullptr; child = child->NextSibling()) {
        if (!PackElement(*child)) {
            return false;
        }
    }
    m_tokens += OS_XML_TOKEN_END;
    return true;
}

bool Packer::PackText(EOSXMLTOKEN a_tokenType, std::string_view a_text)
{
    const auto word = m_offsets.find(a_text);
    if (word == m_offsets.end()) {
        m_tokens += static_cast<char>(a_tokenType);
        m_tokens.append(a_text).push_back('\0');
        return true;
    }
    const size_t offset = word->second;
    if (offset > s_maxOffset) {
        OS_LOG_ERROR("offset overflow...");
        return false;
    }
    m_tokens += static_cast<char>((a_tokenType + 1) | offset << 4);
    m_tokens += static_cast<char>(offset >> 4);
    return true;
}

// Adds a_text as a number. Returns false if a_text isn't a number, or if unpacking would return
// another text, such as 7 instead of 007.
bool Packer::PackIfNumber(std::string_view a_text)
{
    int32_t value = 0;
    const char* end = a_text.data() + a_text.size();
    if (std::from_chars(a_text.data(), end, value).ptr != end || std::to_string(value) != a_text) {
        return false;
    }
    const uint32_t magnitude = value < 0 ? -static_cast<uint32_t>(value) : value;
    const int bytes = magnitude <= 0xFF       ? 1
                      : magnitude <= 0xFFFF   ? 2
                      : magnitude <= 0xFFFFFF ? 3
                                              : 4;
    m_tokens +=
        static_cast<char>((value < 0 ? OS_XML_TOKEN_NEGATIVE : OS_XML_TOKEN_POSITIVE) + bytes - 1);
    for (int byte = 0; byte < bytes; ++byte) {
        m_tokens += static_cast<char>(value >> 8 * byte);
    }
    return true;
}

class Unpacker {
public:
    Unpacker(std::string_view a_tokens, const char* a_dictionary, int a_indent)
        : m_tokens(a_tokens),
          m_dictionary(OsStrOrDefault(a_dictionary), DictionaryLength(a_dictionary)),
          m_indent(std::max(a_indent, 0))
    {
    }

    bool Unpack();
    const std::string& Text() const { return m_text; }

private:
    bool UnpackElement();
    bool UnpackContent();
    bool UnpackText(EOSXMLTOKEN a_tokenType, std::string_view* a_text);
    bool UnpackNumber(int a_byteCount, bool a_isNegative);
    bool UnpackEndTag();

    int GetNextTokenType() const
    {
        return m_tokens.empty() ? OS_XML_TOKEN_LAST : m_tokens[0] & 0x0F;
    }
    size_t CountIndentTabs() const
    {
        constexpr size_t most = 20;
        return std::min(m_open.size() + static_cast<size_t>(m_indent), most);
    }
    static bool Fail(const char* a_what)
    {
        OS_LOG_ERROR("%s...", a_what);
        return false;
    }

    std::string_view m_tokens; // the tokens that haven't been read yet
    const std::string_view m_dictionary;
    const int m_indent;
    std::vector<std::string_view> m_open;
    std::string m_text;
};

bool Unpacker::Unpack()
{
    while (!m_tokens.empty()) {
        if (!(GetNextTokenType() == OS_XML_TOKEN_END ? UnpackEndTag() : UnpackElement())) {
            return false;
        }
    }
    if (!m_open.empty()) {
        return Fail("tokens end inside an element");
    }
    m_text.pop_back(); // remove the last line feed
    return true;
}

bool Unpacker::UnpackElement()
{
    const bool isLeaf = GetNextTokenType() >= OS_XML_TOKEN_LEAF;
    std::string_view name;
    if (GetNextTokenType() > OS_XML_TOKEN_END) {
        return Fail("iAutoEndTag underflow");
    }
    if (m_open.size() == s_maxLevels) {
        return Fail("too many levels");
    }
    if (!UnpackText(isLeaf ? OS_XML_TOKEN_LEAF : OS_XML_TOKEN_PARENT, &name)) {
        return false;
    }
    m_text.append(CountIndentTabs(), '\t');
    m_text.append("<").append(name).append(">");
    if (!isLeaf) {
        m_open.push_back(name);
        m_text += '\n';
        return true;
    }
    if (!UnpackContent()) {
        return false;
    }
    m_text.append("</").append(name).append(">\n");
    return true;
}

bool Unpacker::UnpackContent()
{
    const int type = GetNextTokenType();
    if (type >= OS_XML_TOKEN_POSITIVE && type < OS_XML_TOKEN_LAST) {
        return type < OS_XML_TOKEN_NEGATIVE ? UnpackNumber(type - OS_XML_TOKEN_POSITIVE + 1, false)
                                            : UnpackNumber(type - OS_XML_TOKEN_NEGATIVE + 1, true);
    }
    std::string_view text;
    if (type < OS_XML_TOKEN_TEXT || type == OS_XML_TOKEN_LAST) {
        return Fail("leaf without content");
    }
    if (!UnpackText(OS_XML_TOKEN_TEXT, &text)) {
        return false;
    }
    // Text that contains "]]>" can't be in a CDATA section, so write it without one.
    const bool isPlain =
        type != OS_XML_TOKEN_TEXT || text.empty() || text.find(g_osCdataClose) != text.npos;
    m_text.append(isPlain ? "" : g_osCdataOpen).append(text).append(isPlain ? "" : g_osCdataClose);
    return true;
}

bool Unpacker::UnpackText(EOSXMLTOKEN a_tokenType, std::string_view* a_text)
{
    size_t length = 2;
    if (GetNextTokenType() == a_tokenType) {
        length = m_tokens.find('\0', 1) + 1; // 0 if there is no NUL
        *a_text = length == 0 ? "" : m_tokens.substr(1, length - 2);
    } else if (m_tokens.size() >= length) {
        const auto low = static_cast<unsigned char>(m_tokens[0]);
        const auto high = static_cast<unsigned char>(m_tokens[1]);
        const size_t offset = low >> 4 | high << 4;
        if (offset >= m_dictionary.size()) {
            return Fail("word outside of the dictionary");
        }
        *a_text = m_dictionary.data() + offset;
    }
    if (length == 0 || length > m_tokens.size()) {
        return Fail("tokens end inside a text");
    }
    m_tokens.remove_prefix(length);
    return true;
}

bool Unpacker::UnpackNumber(int a_byteCount, bool a_isNegative)
{
    if (m_tokens.size() <= static_cast<size_t>(a_byteCount)) {
        return Fail("tokens end inside a number");
    }
    uint32_t value = a_isNegative ? UINT32_MAX : 0;
    for (int byte = a_byteCount; byte > 0; --byte) {
        value = value << 8 | static_cast<unsigned char>(m_tokens[static_cast<size_t>(byte)]);
    }
    m_text += a_isNegative ? std::to_string(static_cast<int32_t>(value)) : std::to_string(value);
    m_tokens.remove_prefix(static_cast<size_t>(a_byteCount) + 1);
    return true;
}

bool Unpacker::UnpackEndTag()
{
    if (m_open.empty()) {
        return Fail("OS_XML_PACKTOKEN_TAG_END underflow");
    }
    std::string_view name = m_open.back();
    m_open.pop_back();
    m_tokens.remove_prefix(1);
    if (name.starts_with('@')) {
        name.remove_prefix(1);
    } else {
        m_text.append(CountIndentTabs(), '\t');
    }
    m_text.append("</").append(name).append(">\n");
    return true;
}

} // namespace

// Allocates a block of a_blockSize bytes with OsMemAlloc, and copies a_bytes to its start. The rest
// of the block is filled with zeros.
static char* CopyToNewBlock(const std::string& a_bytes, size_t a_blockSize)
{
    auto* block = static_cast<char*>(OsMemAlloc(a_blockSize));
    if (block == nullptr) {
        OS_LOG_ERROR("OsMemAlloc failed...");
        return nullptr;
    }
    a_bytes.copy(block, a_bytes.size());
    return block;
}

bool COsXml::Pack(unsigned char** a_out, unsigned* a_outLength, const char* a_xml,
                  const char* a_dictionary)
try {
    if (a_out == nullptr || a_outLength == nullptr) {
        OS_LOG_ERROR("null arg...");
        return false;
    }
    *a_out = nullptr;
    *a_outLength = 0;
    Packer packer(a_dictionary);
    if (!packer.Pack(a_xml)) {
        return false;
    }
    const std::string& tokens = packer.Tokens();
    *a_out = reinterpret_cast<unsigned char*>(CopyToNewBlock(tokens, tokens.size()));
    *a_outLength = *a_out == nullptr ? 0 : static_cast<unsigned>(tokens.size());
    return *a_out != nullptr;
}
OS_CATCH(false)

bool COsXml::Unpack(char** a_out, const unsigned char* a_packed, unsigned a_length,
                    const char* a_dictionary, int a_indent)
try {
    // The minimum size of the block in bytes. Callers edit the text in the block and may make it
    // longer.
    constexpr size_t smallest = 65536;
    if (a_out != nullptr) {
        *a_out = nullptr;
    }
    if (a_out == nullptr || a_packed == nullptr || a_length == 0) {
        OS_LOG_ERROR("null arg...");
        return false;
    }
    Unpacker unpacker({reinterpret_cast<const char*>(a_packed), a_length}, a_dictionary, a_indent);
    if (!unpacker.Unpack()) {
        return false;
    }
    *a_out = CopyToNewBlock(unpacker.Text(), std::max(unpacker.Text().size() + 1, smallest));
    return *a_out != nullptr;
}
OS_CATCH(false)
