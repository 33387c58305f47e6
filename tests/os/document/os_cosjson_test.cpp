#include "os/document/os_cosjson.h"
#include "os/document/os_jsontext.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <random>
#include <string>

#include "os/base/memory/os_cosmem.h"

namespace {

class Json : public testing::Test {
protected:
    bool Load(const std::string& a_text) { return m_json.Load(a_text.c_str(), &m_position, true); }

    // Returns the type of a value as a number, followed by the value. Returns "(none)" if there is
    // no such value.
    std::string Get(const char* a_path)
    {
        char value[256] = "old";
        EPROPERTYTYPE type;
        size_t length = 0;
        if (!m_json.Get(a_path, value, sizeof(value), &type, true, &length)) {
            EXPECT_STREQ("", value);
            EXPECT_EQ(OS_JSON_UNDEFINED, type);
            return "(none)";
        }
        EXPECT_EQ(std::strlen(value), length);
        return std::to_string(type) + value;
    }

    COsMem m_memory{OS_MEM_METHOD_MALLOC, 1};
    COsJson m_json;
    uint64_t m_position = 0;
};

TEST_F(Json, FindsValuesByPath)
{
    ASSERT_TRUE(Load(R"( {"a": {"b": "x\ny", 'c' : [1, -2.5e+3, [true, null], {"d": "\u00e4"}]},
                          bare_$1: {}, \"q\": \"v\", "empty": "", "list": [ ] } )"));
    const struct {
        const char* path;
        const char* value;
    } cases[] = {
        {"a.b", R"(3x\ny)"},
        {"a.c[0]", "51"},
        {"a.c[1]", "5-2.5e+3"},
        {"a.c[2].[0]", "4true"},
        {"a.c[2].[1]", "6null"},
        {"a.c[2]", "1[true, null]"},
        {"a.c[3].d", R"(3\u00e4)"},
        {"bare_$1", "2{}"},
        {"q", "3v"},
        {"empty", "3"},
        {"list", "1[ ]"},
        {"a.c[4]", "(none)"},
        {"a.c[x]", "(none)"},
        {"a.c[]", "(none)"},
        {"a.c.d", "(none)"},
        {"a.b.c", "(none)"},
        {"A", "(none)"},
        {"bare_$1.x", "(none)"},
        {"a.", "(none)"},
        {".", "(none)"},
        {"list[0]", "(none)"},
        {"a.c[99999999999999999999999]", "(none)"},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(each.value, Get(each.path)) << each.path;
    }

    size_t length = 0;
    EXPECT_TRUE(m_json.Get("a.c[2]", nullptr, 0, nullptr, false, &length));
    EXPECT_EQ(12u, length);
    char small[12];
    EXPECT_FALSE(m_json.Get("a.c[2]", small, sizeof(small), nullptr, false, &length));
    EXPECT_EQ(13u, length); // the required size, with the NUL
    EXPECT_STREQ("", small);
}

TEST_F(Json, FindsValuesInAnArray)
{
    const std::string text = R"([{"id": 1}, {"name": "x"}, {}, {"name": "y"}, 5, {"name": "z"}])";
    ASSERT_TRUE(Load(text));
    EXPECT_EQ("1" + text, Get(""));
    EXPECT_EQ("51", Get("[0].id"));
    EXPECT_EQ(1, m_json.FindKey("[].name", 0, 0));
    EXPECT_EQ(3, m_json.FindKey("[].name", 2, 0));
    EXPECT_EQ(-1, m_json.FindKey("[].name", 2, 1));
    EXPECT_EQ(3, m_json.FindKey("[].name", 2, 2));
    // The search begins and ends at index 4, because this element is a number and not an object.
    EXPECT_EQ(-1, m_json.FindKey("[].name", 4, 0));
    EXPECT_EQ(-1, m_json.FindKey("[].", 0, 0));
    EXPECT_EQ(-1, m_json.FindKey("name", 0, 0));
    char value[8];
    EXPECT_EQ(3, m_json.FindGet("[].name", 2, 0, value, sizeof(value)));
    EXPECT_STREQ("y", value);
}

TEST_F(Json, ReportsThePositionOfAnError)
{
    const struct {
        const char* text;
        uint64_t position; // number of characters before the error
    } cases[] = {
        {"", 0},           {" \n", 2},         {"x", 0},
        {"\"text\"", 0},   {"{} x", 3},        {"{\"ä\": x}", 6},
        {"{\"a\" 1}", 5},  {"{\"a\": 1,}", 8}, {"[1, ]", 4},
        {"[1 2]", 3},      {"[1", 2},          {"{\"a\": \"x", 8},
        {"[\"a\nb\"]", 3}, {"[\"\\x\"]", 3},   {"[\"\\u12g4\"]", 6},
        {"[trUe]", 3},     {"[01]", 1},        {"[-]", 2},
        {"[1.2.3]", 4},    {"[1e]", 3},        {"[1x]", 2},
        {"{-: 1}", 1},     {"[\\", 1},
    };
    for (const auto& each : cases) {
        EXPECT_FALSE(Load(each.text)) << each.text;
        EXPECT_EQ(each.position, m_position) << each.text;
        EXPECT_EQ("(none)", Get("")) << each.text;
    }
    EXPECT_TRUE(Load("{}"));
    EXPECT_EQ(0u, m_position);
}

TEST_F(Json, LimitsItsDepth)
{
    const auto nested = [](int a_levels) {
        return std::string(a_levels, '[') + std::string(a_levels, ']');
    };
    EXPECT_TRUE(Load(nested(500)));
    EXPECT_FALSE(Load(nested(1000000)));
    EXPECT_FALSE(Load(std::string(1000000, '[')));

    std::string text = "1";
    std::string path;
    for (int i = 0; i < 31; ++i) {
        text = "{\"k\": " + text + "}";
        path += path.empty() ? "k" : ".k";
    }
    ASSERT_TRUE(Load(text));
    EXPECT_EQ("51", Get(path.c_str()));
    EXPECT_EQ("(none)", Get((path + ".k").c_str()));
}

TEST_F(Json, IsConvertedToXml)
{
    // The XML text is much longer than the JSON text, so it wouldn't fit into a buffer that is
    // based on the size of the JSON text.
    std::string items;
    std::string expected;
    for (int i = 0; i < 1000; ++i) {
        items += ",1";
        expected += "<z>1</z>";
    }
    ASSERT_TRUE(Load("{\"a\": [\"x\", {\"b\": true}, {}" + items + "], n: null}"));
    char* xml = nullptr;
    ASSERT_TRUE(m_json.GetXml(&xml));
    EXPECT_EQ("<o><a:a><z>x</z><o><b:b>true</b:b></o><o>{}</o>" + expected +
                  "</a:a><u:n>null</u:n></o>",
              xml);
    OsMemFree(xml);
}

TEST_F(Json, PrintsOneLineForEachValue)
{
    ASSERT_TRUE(Load("{\"a\":[1,\n{b:'x'}]}"));
    testing::internal::CaptureStdout();
    m_json.Dump(true);
    EXPECT_EQ("root: {\"a\":[1,${b:'x'}]}\r\n    a: [1,${b:'x'}]\r\n        0: 1\r\n"
              "        1: {b:'x'}\r\n            b: x\r\n",
              testing::internal::GetCapturedStdout());
}

TEST_F(Json, WritesTheEditListAsJson)
{
    ASSERT_TRUE(Load("{\"a\":[1,'\xC3\xA4'],b:{},c:null}"));
    wchar_t* text = nullptr;
    ASSERT_TRUE(m_json.EditMakeString(&text));
    EXPECT_STREQ(L"{\n    \"a\": [\n        1,\n        '\u00E4'\n    ],\n"
                 L"    b: {\n    },\n    c: null\n}\n",
                 text);
    OsMemFree(text);

    text = nullptr;
    m_json.EditClear();
    EXPECT_FALSE(m_json.EditMakeString(&text));
    EXPECT_EQ("6null", Get("c"));

    ASSERT_TRUE(m_json.Load(nullptr, nullptr, true)); // loads an empty document
    ASSERT_TRUE(m_json.EditMakeString(&text));
    EXPECT_STREQ(L"", text);
    OsMemFree(text);
}

TEST_F(Json, EscapesAndUnescapesTexts)
{
    const std::string text = "DOMAIN\\user \"a\"\t/\n\x01 \u00e9";
    ASSERT_TRUE(Load("{" + OsJsonCreateStringMember("t", text) + "}"));
    EXPECT_EQ(text, OsJsonText(m_json, "t"));
    EXPECT_EQ("\u20ac \U0001F600 /", OsJsonUnescape(R"(\u20ac \ud83d\ude00 \/)"));
    for (const char* odd :
         {R"(\q)", R"(\u12)", R"(\ud83d)", R"(\ud83d\u0041)", R"(\u0000)", "\\"}) {
        EXPECT_EQ(0u, OsJsonUnescape(odd).find('\\')) << odd;
    }
}

// Loads incomplete, changed and random texts. This must not crash, and all elements of a loaded
// document must be readable.
TEST_F(Json, SurvivesRandomTexts)
{
    const std::string good = R"({"a": [1, -2.5e+3, {"b": 'x\n\u12aF'}], c_$: \"q\", d: [[], {}]})";
    std::mt19937 random(11);
    int loaded = 0;
    for (int i = 0; i < 20000; ++i) {
        std::string text = good.substr(0, i % 5 == 0 ? random() % good.size() : good.size());
        for (unsigned change = random() % 4; change > 0 && !text.empty(); --change) {
            char& each = text[random() % text.size()];
            each = i % 2 == 0 ? static_cast<char>(random()) : good[random() % good.size()];
        }
        if (Load(text)) {
            loaded++;
            Get("a[2].b");
            m_json.FindKey("a[].b", 0, 0);
            char* xml = nullptr;
            ASSERT_TRUE(m_json.GetXml(&xml));
            OsMemFree(xml);
        } else {
            ASSERT_LE(m_position, text.size());
        }
    }
    EXPECT_LT(3000, loaded);
}

} // namespace
