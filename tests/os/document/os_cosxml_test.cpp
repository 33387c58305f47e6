// Tests of COsXml: loads XML documents and reads them with the cursor.

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_xmlelement.h"

// Puts a_depth elements inside each other: a depth of 2 gives "<abc><abc></abc></abc>", and 0
// gives an empty string. The load test uses it for both sides of the nesting limit, where 64
// levels are accepted and 65 are refused.
static std::string CreateNestedXml(int a_depth)
{
    std::string text;
    for (int depth = 0; depth < a_depth; ++depth) {
        text += "<abc>";
    }
    for (int depth = 0; depth < a_depth; ++depth) {
        text += "</abc>";
    }
    return text;
}

// A failed read is reported with EXPECT, so the calling test goes on and compares whatever the
// buffer holds. The buffer starts out empty so that this comparison is well defined. Its size
// includes the NUL, which leaves 63 characters for a name.
static std::string GetNodeName(const COsXml& a_xml)
{
    char name[64] = "";
    EXPECT_EQ(OS_STS_SUCCESS, a_xml.NodeGetName(name, sizeof(name)));
    return name;
}

// With a_keepCdata the CDATA marks stay in the result as they were written. Without it, the
// content comes back as joined plain text, unless the element has child elements. There is room
// for 255 characters and the NUL.
static std::string GetNodeContent(const COsXml& a_xml, bool a_keepCdata = false)
{
    char content[256] = "";
    EXPECT_EQ(OS_STS_SUCCESS, a_xml.NodeGetContent(content, sizeof(content), a_keepCdata));
    return content;
}

TEST(COsXml, LoadsOnlyTheSupportedSubsetOfXml)
{
    struct Case {
        std::string text;
        EOSSTS status;
    };
    // The first group must load and the second must be refused. Several refused texts are valid
    // XML outside the subset, such as double quotes, comments, an empty value or a tab between
    // attributes. The nesting depths 64 and 65 mark the exact limit.
    const Case cases[] = {
        {"<a></a>", OS_STS_SUCCESS},
        {"<a b='1'/>", OS_STS_SUCCESS},
        {"\r\n\t <a></a>\n", OS_STS_SUCCESS},
        {"<a></a><b></b>", OS_STS_SUCCESS},
        {"<a b='1' \r\n c='2'></a>", OS_STS_SUCCESS},
        {"<?xml version='1.0'?><r/>", OS_STS_SUCCESS},
        {CreateNestedXml(64), OS_STS_SUCCESS},

        {"", OS_STS_FAILED},
        {"<a/>", OS_STS_FAILED}, // shorter than any valid document
        {"       ", OS_STS_FAILED},
        {"\xEF\xBB\xBF<a></a>", OS_STS_FAILED},
        {"text <a></a>", OS_STS_FAILED},
        {CreateNestedXml(65), OS_STS_FAILED},
        {"<a><b></a></b>", OS_STS_FAILED},
        {"<a></a></a>", OS_STS_FAILED},
        {"<a></a >", OS_STS_FAILED},
        {"<a></ab>", OS_STS_FAILED},
        {"<ab></a>", OS_STS_FAILED},
        {"<a></></a>", OS_STS_FAILED},
        {"<a ></a>", OS_STS_FAILED},
        {"<a x=\"1\"></a>", OS_STS_FAILED},
        {"<a x= '1'></a>", OS_STS_FAILED},
        {"<a x=''></a>", OS_STS_FAILED},
        {"<a x='1'\ty='2'></a>", OS_STS_FAILED},
        {"<a><!--no--></a>", OS_STS_FAILED},
        {"<a><![CDATA[x</a>", OS_STS_FAILED},
        {"<![CDATA[x]]><a></a>", OS_STS_FAILED},
        {"<?xml?><a></a>", OS_STS_FAILED},
        {"<?xml a='1'><a></a>", OS_STS_FAILED},
        {"<a></a><", OS_STS_FAILED},
        {"<a></a></", OS_STS_FAILED},
    };
    // One object serves all cases, so a text is also loaded after a success or a failure of the
    // previous one. A refused text must not leave the earlier document behind.
    COsXml xml;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.text);
        EXPECT_EQ(test.status, xml.DocumentLoad(test.text.c_str()));
        // Rewinding needs a document, so its status must equal that of the load. Together with the
        // state below, this shows that a failed load ends with nothing loaded.
        EXPECT_EQ(test.status, xml.NodeRewind());
        EXPECT_EQ(test.status == OS_STS_SUCCESS ? OS_XMLSTATE_LOADED : OS_XMLSTATE_FREE,
                  xml.DocumentGetState());
    }
    EXPECT_EQ(OS_STS_FAILED, xml.DocumentLoad(nullptr));
    // Text beyond the given length isn't read.
    EXPECT_EQ(OS_STS_SUCCESS, xml.DocumentLoad("<a></a></a>", 7));
    // The text has nine characters. A length of 8 cuts off the final '>', so the end tag is
    // incomplete although the character is there in memory.
    EXPECT_EQ(OS_STS_FAILED, xml.DocumentLoad("<ab></ab>", 8));
}

TEST(COsXml, CursorMoves)
{
    COsXml xml;
    // Without a document, a move reports OS_STS_FAILED and the depth is -1. In a loaded document a
    // move without a target reports OS_STS_NOTHING, and depths count from 0 at the root.
    EXPECT_EQ(OS_STS_FAILED, xml.NodeChild());
    EXPECT_EQ(-1, xml.NodeGetDepth());
    ASSERT_EQ(OS_STS_SUCCESS,
              xml.DocumentLoad("<r x='1' y='2'><a z='3'><b/></a><c></c></r><s></s>"));
    // Elements and attributes both count: r, a, b, c and s are five, and x, y and z are three
    // more.
    EXPECT_EQ(8, xml.GetAtomsInuse());

    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeChild());
    EXPECT_EQ("a", GetNodeName(xml));
    // Saves the position at <a>, so that the pop below can return there from <b>. No move used
    // here goes from a child to its parent.
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodePush());
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeChild());
    EXPECT_EQ("b", GetNodeName(xml));
    EXPECT_EQ(2, xml.NodeGetDepth());
    // If a move fails, the cursor keeps its position.
    EXPECT_EQ(OS_STS_NOTHING, xml.NodeChild());
    EXPECT_EQ(OS_STS_NOTHING, xml.NodeSibling());
    EXPECT_EQ("b", GetNodeName(xml));
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodePop());
    EXPECT_EQ("a", GetNodeName(xml));
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeSibling());
    EXPECT_EQ("c", GetNodeName(xml));
    // The one saved position has been used already. A pop from the empty stack still succeeds and
    // leaves the cursor on <c>.
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodePop());
    EXPECT_EQ("c", GetNodeName(xml));

    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeRewind());
    EXPECT_EQ("r", GetNodeName(xml));
    // The stack is empty here, so this loop fills it with 63 positions. The next push is the 64th
    // and is refused.
    for (int depth = 1; depth < 64; ++depth) {
        EXPECT_EQ(OS_STS_SUCCESS, xml.NodePush());
    }
    EXPECT_EQ(OS_STS_NOROOM, xml.NodePush());
    // A full stack doesn't hinder moves. <s> is a second element at the top level and counts as a
    // sibling of <r>.
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeSibling());
    EXPECT_EQ("s", GetNodeName(xml));
}

TEST(COsXml, ContentIsTheTextBetweenTheTags)
{
    COsXml xml;
    const char* text = "\n\n<r>\n\t<c>1</c>\n\t<d> <![CDATA[x<y]]]> </d></r>";
    ASSERT_EQ(OS_STS_SUCCESS, xml.DocumentLoad(text));
    // <r> has child elements, so its content is returned as written, with the CDATA marks, even
    // though a_keepCdata is false.
    EXPECT_EQ("\n\t<c>1</c>\n\t<d> <![CDATA[x<y]]]> </d>", GetNodeContent(xml));
    ASSERT_EQ(OS_STS_SUCCESS, xml.NodeChild());
    EXPECT_EQ("1", GetNodeContent(xml));
    EXPECT_EQ("1", GetNodeContent(xml, true));

    // The offset is relative to the start of the loaded text.
    int offset = 0;
    int length = 0;
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeGetContentLocation(&offset, &length));
    // The two line feeds before <r> count as well: the 1 is at offset 10, after "\n\n<r>\n\t<c>".
    // The caller can therefore use the offset directly on its own text.
    EXPECT_EQ("1", std::string(text + offset, static_cast<size_t>(length)));

    ASSERT_EQ(OS_STS_SUCCESS, xml.NodeSibling());
    // The section ends at the first "]]>", so of the three brackets the first one belongs to the
    // content. The spaces around the section are dropped.
    EXPECT_EQ("x<y]", GetNodeContent(xml));
    EXPECT_EQ("<![CDATA[x<y]]]>", GetNodeContent(xml, true));

    // If a text doesn't fit into the buffer, the buffer isn't changed.
    char small[5] = "kept";
    // The content "x<y]" has four characters and needs a fifth byte for the NUL. With the CDATA
    // marks it has 16 characters, so 5 bytes are too few for that form.
    EXPECT_EQ(OS_STS_NOROOM, xml.NodeGetContent(small, 4, false));
    EXPECT_EQ(OS_STS_NOROOM, xml.NodeGetContent(small, 5, true));
    EXPECT_STREQ("kept", small);
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeGetContent(small, 5, false));
    EXPECT_EQ(OS_STS_NOROOM, xml.NodeGetName(small, 1));
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeGetName(small, 2));
}

TEST(COsXml, PropertiesMatchByTheirWholeName)
{
    COsXml xml;
    ASSERT_EQ(OS_STS_SUCCESS,
              xml.DocumentLoad("<?xml version='1.0'?><r ent='1' enter='22'><c id='3'/></r>"));
    char value[8] = "kept";
    EXPECT_EQ(OS_STS_SUCCESS, xml.NodeGetProperty("enter", value, sizeof(value)));
    EXPECT_STREQ("22", value);
    // The property id belongs to the child <c>, and just the element at the cursor is searched. In
    // the next check, "en" is the start of both names of <r> but equals neither.
    EXPECT_EQ(OS_STS_FAILED, xml.NodeGetProperty("id", value, sizeof(value)));
    EXPECT_EQ(OS_STS_FAILED, xml.NodeGetProperty("en", value, sizeof(value)));
    EXPECT_STREQ("22", value);
    // "22" needs three bytes. Unlike a missing property, which leaves the buffer as it was, a
    // value that doesn't fit makes the buffer empty.
    EXPECT_EQ(OS_STS_NOROOM, xml.NodeGetProperty("enter", value, 2));
    EXPECT_STREQ("", value);
    // A property of the document is addressed by the name of its tag and its own name, separated
    // by a space.
    EXPECT_EQ(OS_STS_SUCCESS, xml.DocumentGetProperty("xml version", value, sizeof(value)));
    EXPECT_STREQ("1.0", value);

    ASSERT_EQ(OS_STS_SUCCESS, xml.DocumentLoad("<r></r>"));
    // A document without an <?xml ...?> line gives OS_STS_NOTHING, which callers can tell from the
    // OS_STS_FAILED of an unknown property of an element.
    EXPECT_EQ(OS_STS_NOTHING, xml.DocumentGetProperty("xml version", value, sizeof(value)));
}

TEST(COsXml, ListsOfPropertiesAreLimited)
{
    COsMem mem(OS_MEM_METHOD_MALLOC, 1);
    std::string text = "<r";
    for (int number = 0; number < 70; ++number) {
        // 70 properties with values of 300 characters exceed both limits of the list, which are 64
        // entries and 255 characters for a value.
        text += " n" + std::to_string(number) + "='" + std::string(300, 'v') + "'";
    }
    COsXml xml;
    ASSERT_EQ(OS_STS_SUCCESS, xml.DocumentLoad((text + "/>").c_str()));
    OsXmlProperty* list = xml.NodeGetProperty();
    ASSERT_NE(nullptr, list);
    // Index 63 holds the last property that is kept, and the entry after it has an empty name to
    // mark the end. The longer value is cut without an error.
    EXPECT_STREQ("n63", list[63].name);
    EXPECT_EQ(std::string(255, 'v'), list[63].value);
    EXPECT_STREQ("", list[64].name);
    OsMemFree(list);

    // Without any document property the result is still a list, not null, and its first name is
    // empty. The caller has to free this list too.
    list = xml.DocumentGetProperty();
    ASSERT_NE(nullptr, list);
    EXPECT_STREQ("", list[0].name);
    OsMemFree(list);
}

TEST(COsXml, ReadsTheNumbersOfATask)
{
    COsXml xml;
    ASSERT_EQ(OS_STS_SUCCESS, xml.DocumentLoad("<task bytes='00000000000000000123' "
                                               "id='00000000009999999999' reply='7'></task>"));
    // The second argument is the position of the property, counted from 1, and the name must match
    // at that position. This is why asking for id at position 1 gives -1 below.
    EXPECT_EQ(123, xml.GetTaskPropertyLong("bytes", 1));
    // 9999999999 is more than an int can hold, so the result is limited to 2147483647.
    EXPECT_EQ(2147483647, xml.GetTaskPropertyLong("id", 2));
    EXPECT_EQ(-1, xml.GetTaskPropertyLong("id", 1));
    // Name and position are right here, but the value has one digit, while the two values that can
    // be read have 20.
    EXPECT_EQ(-1, xml.GetTaskPropertyLong("reply", 3));
    EXPECT_EQ(-1, xml.GetTaskPropertyLong("reply", 4));
}

TEST(COsXml, DocumentsCanBePassedToAnotherThread)
{
    constexpr int documents = 2000;
    COsXml xml;
    // The state decides whose turn it is. This thread loads when the state is FREE, and the main
    // thread reads when it is LOADED, so neither touches the document during the other's turn.
    // Despite its name, the thread reader is the one that loads.
    std::thread reader([&xml] {
        for (int number = 0; number < documents; ++number) {
            while (xml.DocumentGetState() != OS_XMLSTATE_FREE) {
                std::this_thread::yield();
            }
            EXPECT_EQ(OS_STS_SUCCESS,
                      xml.DocumentLoad(("<n>" + std::to_string(number) + "</n>").c_str()));
        }
    });
    for (int number = 0; number < documents; ++number) {
        while (xml.DocumentGetState() != OS_XMLSTATE_LOADED) {
            std::this_thread::yield();
        }
        EXPECT_EQ(std::to_string(number), GetNodeContent(xml));
        // Must be the last step of a turn: as soon as the state is FREE, the other thread may load
        // the next document into the same object.
        xml.DocumentFree();
    }
    reader.join();
    EXPECT_EQ(0, xml.GetAtomsInuse());
    // Set after the join, because a loop above that waits for FREE or LOADED would not go on in
    // the state SKIP.
    xml.DocumentSetStateSkip();
    EXPECT_EQ(OS_XMLSTATE_SKIP, xml.DocumentGetState());
}

// Visits all elements from the cursor on, and reads everything that the cursor offers. Returns the
// number of elements.
static int ReadAllElements(COsXml& a_xml)
{
    char buffer[512];
    int elements = 0;
    do {
        ++elements;
        std::ignore = a_xml.NodeGetName(buffer, sizeof(buffer));
        std::ignore = a_xml.NodeGetContent(buffer, sizeof(buffer), true);
        std::ignore = a_xml.NodeGetProperty("id", buffer, sizeof(buffer));
        // Saves the element before going down, so that the pop returns to it and the loop can
        // continue with its sibling. If the stack is full, the children are left out. The pop also
        // runs when there is no child, which keeps pushes and pops balanced.
        if (a_xml.NodePush() == OS_STS_SUCCESS) {
            if (a_xml.NodeChild() == OS_STS_SUCCESS) {
                elements += ReadAllElements(a_xml);
            }
            std::ignore = a_xml.NodePop();
        }
    } while (a_xml.NodeSibling() == OS_STS_SUCCESS);
    return elements;
}

TEST(COsXml, JoinsContentThatHasSeveralParts)
{
    struct Case {
        const char* element;
        const char* content;
    };
    // Text and sections are joined in order, so "a]]" and ">b" give "a]]>b". White space between
    // sections is dropped if nothing else stands there, but kept in a part that has other text, as
    // in "x & y\n". Once there is a child element, the content is returned as written.
    for (const auto& [element, content] : {
             Case{"<v>x<![CDATA[<y>]]>z</v>", "x<y>z"},
             Case{"<v a='1'>x <![CDATA[&]]> y\n</v>", "x & y\n"},
             Case{"<v>></v>", ">"},
             Case{"<v>><![CDATA[<]]></v>", "><"},
             Case{"<v><![CDATA[a]]]]><![CDATA[>b]]></v>", "a]]>b"},
             Case{"<v>\n <![CDATA[a]]>\n <![CDATA[b]]>\n</v>", "ab"},
             Case{"<v>\n <![CDATA[ a ]]>\n</v>", " a "},
             Case{"<v><![CDATA[]]></v>", ""},
             Case{"<v>a<![CDATA[</v>]]></v>", "a</v>"},
             Case{"<v>a<i>b</i><![CDATA[c]]></v>", "a<i>b</i><![CDATA[c]]>"},
         }) {
        COsXml xml;
        const std::string text = std::string("\n<r>") + element + "<w>1</w></r>";
        ASSERT_EQ(OS_STS_SUCCESS, xml.DocumentLoad(text.c_str())) << element;
        EXPECT_EQ(element + std::string("<w>1</w>"), GetNodeContent(xml)) << "as it was written";
        ASSERT_EQ(OS_STS_SUCCESS, xml.NodeChild());
        EXPECT_EQ(content, GetNodeContent(xml)) << element;
        // Other functions must read the same content, both from the original text and from `kept`,
        // a text that was created from the content.
        const std::string kept = "<v>" + GetNodeContent(xml, true) + "</v>";
        for (const std::string& written : {text, kept}) {
            char found[64] = "";
            COsXml::GetContent(written.c_str(), "<v>", "</v>", found, sizeof found, true);
            // GetContent and OsXmlReadElement are expected to find the literal tag "<v>". A start
            // tag with attributes doesn't match it, so an empty result is right for that text.
            const bool isPlain = written.find("<v>") != written.npos;
            EXPECT_EQ(isPlain ? content : "", std::string(found)) << written;
            EXPECT_EQ(isPlain ? content : "", OsXmlReadElement(written, "v")) << written;
        }
        COsXml again;
        ASSERT_EQ(OS_STS_SUCCESS, again.DocumentLoad(kept.c_str())) << kept;
        EXPECT_EQ(content, GetNodeContent(again)) << kept;
        int offset = 0;
        int length = 0;
        EXPECT_EQ(OS_STS_SUCCESS, xml.NodeGetContentLocation(&offset, &length));
        // The located content must end before the next element starts, even if a section contains
        // something that looks like an end tag.
        EXPECT_LE(static_cast<size_t>(offset + length), text.find("<w>"));
        ASSERT_EQ(OS_STS_SUCCESS, xml.NodeSibling());
        EXPECT_EQ("1", GetNodeContent(xml));
    }
}

TEST(COsXml, SurvivesInvalidXml)
{
    // The fixed seed makes the sequence of random numbers the same in each run, so that a failure
    // can be repeated.
    std::mt19937 random(20240229);
    const auto below = [&random](size_t a_end) { return random() % a_end; };
    const std::string good = "<?xml version='1.0'?><task id='1'><set a='2'/><get><![CDATA[<x>]]>"
                             "</get><value>3</value></task>";
    const std::string pieces[] = {"<",   ">",    "/",  "'",    "=",         " ",
                                  "?",   "</",   "<?", "/>",   "<![CDATA[", "]]>",
                                  "<a>", "</a>", "a",  "='1'", "<a/",       std::string(20, 'n')};
    COsXml xml;
    int loaded = 0;
    // Even rounds damage a valid document, and odd rounds append random pieces to "<a>". Each
    // round makes one to six changes.
    for (int round = 0; round < 30000; ++round) {
        std::string text = round % 2 == 0 ? good : "<a>";
        for (size_t count = below(6) + 1; count != 0; --count) {
            const std::string& piece = pieces[below(std::size(pieces))];
            if (round % 2 == 0) {
                // A change removes at most three characters, so six changes remove at most 18. The
                // good text is longer than that, so it can't become empty, and below() doesn't
                // divide by zero.
                text.replace(below(text.size()), below(4), piece);
            } else {
                text += piece;
            }
        }
        // Copy the text, sometimes without its last one or two characters. The copy ends where its
        // memory ends, so that the sanitizers detect reads beyond it.
        const std::vector<char> exact(text.begin(), text.end() - static_cast<long>(below(3)));
        // No NUL follows the copied text, so the load has to rely on the given length.
        if (xml.DocumentLoad(exact.data(), exact.size()) == OS_STS_SUCCESS) {
            ++loaded;
            // ReadAllElements counts one element before its first call, so the limit allows one
            // more than the atoms. A larger count would mean that the cursor visited an element
            // twice.
            EXPECT_LE(ReadAllElements(xml), xml.GetAtomsInuse() + 1) << text;
        }
    }
    // If nearly every text were refused, the cursor functions would hardly be tested.
    EXPECT_GT(loaded, 100);
}
