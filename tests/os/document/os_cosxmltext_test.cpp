// Tests of the functions that search for values in the text of tasks and replies, without creating
// an XML document.

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "os/document/os_cosxml.h"

// A failed search returns 0 and empties the buffer, so the text "before" must not survive in it.
TEST(COsXmlText, GetContent)
{
    // The size includes the terminating null: "ok" needs 3 and fails with 2. A size of 0 sets no
    // limit.
    struct Case {
        const char* xml;
        size_t size;
        bool strip;
        int result;
        const char* content;
    };
    // The end tag must follow the start tag, and the first of two elements wins. With strip, the
    // size applies to the text without its CDATA markers, so "x<y" fits into 4. A CDATA section
    // that isn't closed keeps its marker.
    const Case cases[] = {
        {"<a><s>ok</s></a>", 32, false, 1, "ok"},
        {"<a><s>ok</s></a>", 3, false, 1, "ok"},
        {"<a><s>ok</s></a>", 2, false, 0, ""},
        {"<a><s>ok</s></a>", 0, false, 1, "ok"},
        {"<s></s>", 32, false, 1, ""},
        {"</s><s>", 32, false, 0, ""},
        {"<s>cut off", 32, false, 0, ""},
        {"", 32, false, 0, ""},
        {"<s>1</s><s>2</s>", 32, false, 1, "1"},
        {"<s><![CDATA[x<y]]></s>", 32, true, 1, "x<y"},
        {"<s><![CDATA[x<y]]></s>", 32, false, 1, "<![CDATA[x<y]]>"},
        {"<s><![CDATA[x<y]]></s>", 4, true, 1, "x<y"},
        {"<s><![CDATA[</s>", 32, true, 1, "<![CDATA["},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.xml);
        char out[64] = "before";
        EXPECT_EQ(test.result,
                  COsXml::GetContent(test.xml, "<s>", "</s>", out, test.size, test.strip));
        EXPECT_STREQ(test.content, out);
    }
}

// The source is also the output here. CDATA markers are removed although the last argument is
// false, and an empty element returns 0 instead of 1.
TEST(COsXmlText, GetContentInPlace)
{
    struct Case {
        const char* xml;
        size_t size;
        int result;
        const char* content;
    };
    const Case cases[] = {
        {"<a><s>ok</s></a>", 0, 1, "ok"},
        {"<s><![CDATA[x<y]]></s>", 0, 1, "x<y"},
        {"<s></s>", 0, 0, ""},
        {"<s>cut off", 0, 0, ""},
        {"<s>ok</s>", 2, 0, ""},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.xml);
        char text[64];
        strcpy(text, test.xml);
        EXPECT_EQ(test.result, COsXml::GetContent(text, "<s>", "</s>", text, test.size, false));
        EXPECT_STREQ(test.content, text);
    }
}

// The size is passed in characters, not in bytes. A start tag without an end tag gives 1 and an
// empty text here, while "<s>cut off" gives 0 above.
TEST(COsXmlText, GetContentOfWideText)
{
    wchar_t out[8] = L"before";
    EXPECT_EQ(1, COsXml::GetContent(L"<s><![CDATA[\x4e00]]></s>", L"<s>", L"</s>", out, 8, true));
    EXPECT_STREQ(L"\x4e00", out);
    EXPECT_EQ(1, COsXml::GetContent(L"<s>", L"<s>", L"</s>", out, 8, true));
    EXPECT_STREQ(L"", out);
}

TEST(COsXmlText, ReplaceContentWithinTheBuffer)
{
    // The contents are longer than any fixed buffer that the function might use.
    const std::string old(3000, 'o');
    const std::string content(3010, 'n');
    // The longer result still fits: 6 + 3010 + 16 characters and the null take 3033 of the 3100
    // bytes. The text behind the element has to move by 10.
    char text[3100];
    strcpy(text, ("<r><s>" + old + "</s><t>1</t></r>").c_str());

    EXPECT_EQ(1, COsXml::ReplaceContent(text, sizeof(text), "<s>", "</s>", content.c_str()));
    EXPECT_EQ("<r><s>" + content + "</s><t>1</t></r>", text);
    EXPECT_EQ(1, COsXml::ReplaceContent(text, sizeof(text), "<s>", "</s>", ""));
    EXPECT_STREQ("<r><s></s><t>1</t></r>", text);

    // The text has 22 characters, so full is 23. Replacing "1" by "22" would need 24 bytes, and
    // the refused call must leave the text as it was.
    const size_t full = strlen(text) + 1;
    EXPECT_EQ(0, COsXml::ReplaceContent(text, full, "<t>", "</t>", "22"));
    EXPECT_EQ(0, COsXml::ReplaceContent(text, sizeof(text), "<u>", "</u>", ""));
    EXPECT_STREQ("<r><s></s><t>1</t></r>", text);
}

// The task tag has 13 characters, so "<scan>" ends at character 19. The limit must include the
// whole tag, which is why 19 finds it and 18 doesn't. -1 sets no limit.
TEST(COsXmlText, CheckForCommandObeysItsLimit)
{
    const char* task = "<task id='1'><scan><mode>adf</mode></scan></task>";
    EXPECT_TRUE(COsXml::CheckForCommand(task, "<scan>", -1));
    EXPECT_TRUE(COsXml::CheckForCommand(task, "<scan>", 19));
    EXPECT_FALSE(COsXml::CheckForCommand(task, "<scan>", 18));
    EXPECT_TRUE(COsXml::CheckForCommand(task, "<scan>", 10000));
    EXPECT_TRUE(COsXml::CheckForCommandAndArgument(task, "<scan>", "<mode>", -1));
    // The command lies within the first 20 characters, but its argument ends only at character 25.
    EXPECT_FALSE(COsXml::CheckForCommandAndArgument(task, "<scan>", "<mode>", 20));
    EXPECT_FALSE(COsXml::CheckForCommandAndArgument(task, "<stop>", "<mode>", -1));
}

TEST(COsXmlText, TaskProperties)
{
    const char* task = "<task bytes='00000000000000000123' id='18446744073709551615' "
                       "reply='00000000000000000007'>";
    uint64_t value = 0;
    EXPECT_TRUE(COsXml::GetTaskPropertyBytes(task, &value));
    EXPECT_EQ(123u, value);
    EXPECT_TRUE(COsXml::GetTaskPropertyId(task, &value));
    EXPECT_EQ(UINT64_MAX, value);
    EXPECT_TRUE(COsXml::GetTaskPropertyReply(task, &value));
    EXPECT_EQ(7u, value);

    // The text must begin with the task tag, and the property must be complete and not too far
    // behind it. The refused calls don't touch value, which is still 7 at the end.
    EXPECT_FALSE(COsXml::GetTaskPropertyId(" <task id='1'>", &value));
    EXPECT_FALSE(COsXml::GetTaskPropertyId("<task reply='1'>", &value));
    EXPECT_FALSE(
        COsXml::GetTaskPropertyId(("<task " + std::string(300, ' ') + "id='1'>").c_str(), &value));
    EXPECT_FALSE(COsXml::GetTaskPropertyBytes("<task bytes='0000", &value));
    EXPECT_FALSE(COsXml::GetTaskPropertyId(nullptr, &value));
    EXPECT_FALSE(COsXml::GetTaskPropertyId(task, nullptr));
    EXPECT_EQ(7u, value);
}

// The whole key must match, so the item with "ab" is passed over in the search for "a". The block
// includes its own tags and is delimited by its length. An item without an end tag and a missing
// list are failures, but an empty list is a result of its own.
TEST(COsXmlText, FindBlockByKey)
{
    const char* xml = "<l><i><k>ab</k><v>1</v></i><i><k>a</k><v>2</v></i><i><k>c</k></l>";
    const char* block = nullptr;
    size_t length = 0;
    EXPECT_EQ(OS_STS_SUCCESS, COsXml::FindBlock(&block, &length, xml, "l", "i", "k", "a", ""));
    EXPECT_EQ("<i><k>a</k><v>2</v></i>", std::string(block, length));
    EXPECT_EQ(OS_STS_FAILED, COsXml::FindBlock(&block, &length, xml, "l", "i", "k", "c", ""));
    EXPECT_EQ(OS_STS_FAILED, COsXml::FindBlock(&block, &length, xml, "m", "i", "k", "c", ""));
    EXPECT_EQ(OS_STS_NOTHING,
              COsXml::FindBlock(&block, &length, "<l></l>", "l", "i", "k", "c", ""));
}
