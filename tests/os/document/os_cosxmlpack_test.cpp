// Tests of the packed form of XML documents, which the scan history uses.

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "os/base/memory/os_cosmem.h"
#include "os/document/os_cosxml.h"

// The two helpers turn the output of COsXml::Pack and COsXml::Unpack into strings, free the memory
// that was returned, and check that a failed call returns none.
class COsXmlPack : public testing::Test {
protected:
    // Returns the packed document, or "failed".
    static std::string Pack(const std::string& a_xml, const char* a_dictionary = nullptr)
    {
        unsigned char* packed = nullptr;
        // Starts with a value other than 0, so that the check below notices if a failed call
        // doesn't reset the length.
        unsigned length = 1;
        if (!COsXml::Pack(&packed, &length, a_xml.c_str(), a_dictionary)) {
            EXPECT_EQ(nullptr, packed);
            EXPECT_EQ(0u, length);
            return "failed";
        }
        // Needs the length, because packed data contains NUL bytes that don't end it.
        const std::string result(reinterpret_cast<char*>(packed), length);
        OsMemFree(packed);
        return result;
    }
    static std::string Unpack(const std::string& a_packed, const char* a_dictionary = nullptr,
                              int a_indent = 0)
    {
        char* text = nullptr;
        if (!COsXml::Unpack(&text, reinterpret_cast<const unsigned char*>(a_packed.data()),
                            static_cast<unsigned>(a_packed.size()), a_dictionary, a_indent)) {
            EXPECT_EQ(nullptr, text);
            return "failed";
        }
        const std::string result = text;
        OsMemFree(text);
        return result;
    }

    COsMem m_mem{OS_MEM_METHOD_MALLOC, 1};
};

using namespace std::string_literals;

TEST_F(COsXmlPack, UnpackingRestoresTheContent)
{
    struct Case {
        const char* content;
        std::string token;
    };
    // The first byte depends on the sign and on the number of bytes that follow. The lowest byte
    // comes first: 256 becomes 00 01. Leading bytes that just repeat the sign are left out, so
    // -256 becomes 00 FF. The text tokens are joined from two literals, because a hexadecimal
    // escape would also take in the digits after it.
    const Case cases[] = {
        {"42", "\x07\x2A"s},
        {"0", "\x07\x00"s},
        {"255", "\x07\xFF"s},
        {"256", "\x08\x00\x01"s},
        {"16777215", "\x09\xFF\xFF\xFF"s},
        {"2147483647", "\x0A\xFF\xFF\xFF\x7F"s},
        {"-1", "\x0B\xFF"s},
        {"-256", "\x0C\x00\xFF"s},
        {"-2147483648", "\x0E\x00\x00\x00\x80"s},
        // Contents that would change if they were stored as a number are stored as text.
        {"007", "\x05"s + "007\0"s},
        {"+5", "\x05"s + "+5\0"s},
        {"-0", "\x05"s + "-0\0"s},
        {"2147483648", "\x05"s + "2147483648\0"s},
        {"12ab", "\x05"s + "12ab\0"s},
        {"a]]>b", "\x05"s + "a]]>b\0"s},
        {"", "\x05\0"s},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.content);
        const std::string packed = Pack("<name>" + std::string(test.content) + "</name>");
        // No end token is expected after the content, so the content also closes its element.
        EXPECT_EQ("\x02name\0"s + test.token, packed);
        COsXml xml;
        char content[64] = "none";
        // Compares the content after loading it again, because unpacking may write it differently,
        // for example in a CDATA section.
        ASSERT_EQ(OS_STS_SUCCESS, xml.DocumentLoad(Unpack(packed).c_str()));
        EXPECT_EQ(OS_STS_SUCCESS, xml.NodeGetContent(content, sizeof(content), false));
        EXPECT_STREQ(test.content, content);
    }
}

TEST_F(COsXmlPack, DictionaryShortensNamesAndContents)
{
    // The offsets of "rule" and "on" in this dictionary need more than 8 bits, so both bytes of a
    // token contain a part of the offset.
    const std::string dictionary = "sort\0"s + std::string(300, 'x') + "\0rule\0on\0\0"s;
    const std::string xml = "<sort><rule><on>on</on><other>text</other></rule></sort>";
    // A reference to the dictionary takes two bytes, the lower one first. The low four bits are
    // the kind of token and the other twelve are the offset: 0x132 with kind 1 gives 0x1321,
    // stored as 21 13. Names and contents that aren't in the dictionary are written out.
    const std::string packed = Pack(xml, dictionary.c_str());
    // The offset of "rule" is 306 = 0x132, and that of "on" is 311 = 0x137.
    EXPECT_EQ("\x01\x00\x21\x13\x73\x13\x76\x13\x02other\0\x05text\0\x04\x04"s, packed);
    EXPECT_EQ("\t<sort>\n\t\t<rule>\n\t\t\t<on>on</on>\n\t\t\t<other><![CDATA[text]]></other>\n"
              "\t\t</rule>\n\t</sort>",
              Unpack(packed, dictionary.c_str(), 1));
    EXPECT_EQ("failed", Unpack(packed));

    // Here "sort" starts at 4096, one more than twelve bits can hold, so packing fails.
    const std::string far = std::string(4095, 'x') + "\0sort\0\0"s;
    EXPECT_EQ("failed", Pack(xml, far.c_str()));
}

TEST_F(COsXmlPack, SupportsLongTextsAndLimitsTheDepth)
{
    const std::string text(100000, 't');
    EXPECT_EQ("<a><![CDATA[" + text + "]]></a>", Unpack(Pack("<a>" + text + "</a>")));

    // Builds ten nested elements, the deepest document that can be packed. One more level is
    // refused.
    std::string deep = "<n>text</n>";
    for (int level = 1; level < 10; ++level) {
        deep = "<n>" + deep + "</n>";
    }
    EXPECT_NE("failed", Unpack(Pack(deep)));
    EXPECT_EQ("failed", Pack("<n>" + deep + "</n>"));
    // Pack refuses eleven levels, so the additional level is added by hand, to show that Unpack
    // checks the depth itself.
    EXPECT_EQ("failed", Unpack("\0n\0"s + Pack(deep) + "\x04"));
    EXPECT_EQ("failed", Pack("<n>"));
}

TEST_F(COsXmlPack, SurvivesDamagedData)
{
    // These tokens break the format in different ways, such as an end without an element, content
    // outside an element, a name without its NUL, a number with three of its four bytes, and half
    // of a reference to the dictionary.
    for (const std::string& tokens :
         {"\x04"s, "\x0F"s, "\x05text\0"s, "\x07\x01"s, "\x02name\0"s, "\0name\0"s, "\x02name"s,
          "\x02name\0\x02name\0"s, "\x02name\0\x0A\1\2\3"s, "\x01"s}) {
        EXPECT_EQ("failed", Unpack(tokens, "word\0"));
    }

    std::mt19937 random(7);
    const char* dictionary = "task\0set\0value\0";
    const std::string good =
        Pack("<task><set><id>7</id><value>text</value></set><get/></task>", dictionary);
    int unpacked = 0;
    for (int round = 0; round < 5000; ++round) {
        // Every third round keeps just a part of the data, but at least one byte, so the remainder
        // by the size below is defined.
        std::string bad = good.substr(0, round % 3 == 0 ? random() % good.size() + 1 : good.npos);
        for (size_t count = random() % 4; count != 0; --count) {
            // About two of three replaced bytes get a value from 0 to 14, the range of the token
            // bytes above, so that the damage often yields another token.
            bad[random() % bad.size()] =
                static_cast<char>(random() % 3 == 0 ? random() : random() % 15);
        }
        unpacked += Unpack(bad, dictionary) != "failed";
    }
    EXPECT_GT(unpacked, 100);
}
