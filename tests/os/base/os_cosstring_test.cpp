#include "os/base/os_cosstring.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

// A buffer that holds a text and knows its size.
template <size_t Size>
struct Field {
    char text[Size] = {};
    explicit Field(const char* a_text = "") { std::strcpy(text, a_text); }
    operator char*() { return text; }
};

TEST(BoundedText, WritesAllOrNothing)
{
    Field<6> field("old");
    COsString::SStrCpy(field, 6, "123456");
    EXPECT_STREQ("old", field);
    COsString::SStrCpy(field, 6, "12345");
    EXPECT_STREQ("12345", field);
    COsString::SStrCat(field, 6, "x");
    EXPECT_STREQ("12345", field);
    COsString::SStrCpy(field, 6, "ab");
    COsString::SStrCat(field, 6, "cde");
    EXPECT_STREQ("abcde", field);
    COsString::SStrCpy(field, 6, nullptr);
    COsString::SStrCpy(nullptr, 6, "x");
    COsString::SStrCpy(field, 0, "x");
    EXPECT_STREQ("abcde", field);

    wchar_t wide[4] = L"old";
    COsString::SWcsCpy(wide, 4, L"1234");
    EXPECT_STREQ(L"old", wide);
    COsString::SWcsCpy(wide, 4, L"12");
    COsString::SWcsNcat(wide, 4, L"345", 1);
    EXPECT_STREQ(L"123", wide);
}

TEST(BoundedText, LimitedCopyAddsNoNulBehindALongerSource)
{
    Field<8> field("zzzzzzz");
    COsString::SStrNcpy(field, 8, "20240315", 4);
    EXPECT_STREQ("2024zzz", field);
    COsString::SStrNcpy(field, 8, "ab", 5);
    EXPECT_EQ(std::string("ab\0\0\0zz", 7), std::string(field, 7));

    COsString::SStrNcpy(field, 4, "abcdef", 6);
    EXPECT_STREQ("ab", field);
    COsString::SStrNcpy(field, 4, "xyz", 100); // fits although the count does not
    EXPECT_STREQ("xyz", field);
    COsString::SStrNcat(field, 8, "abcdef", 0);
    EXPECT_STREQ("xyz", field);
    COsString::SStrNcat(field, 8, "abcdef", 4);
    EXPECT_STREQ("xyzabcd", field);
    COsString::SStrNcat(field, 8, "e", 1);
    EXPECT_STREQ("xyzabcd", field);
}

TEST(BoundedText, FormattingCutsAndSaysSo)
{
    Field<10> ten;
    EXPECT_EQ(9, COsString::SStrPrintf(ten, 10, "%s", "123456789"));
    EXPECT_EQ(-1, COsString::SStrPrintf(ten, 10, "%s", "1234567890"));
    EXPECT_STREQ("123456789", ten);

    Field<8> eight("abc");
    EXPECT_EQ(7, COsString::SStrCatf(eight, 8, "%s", "defg"));
    COsString::SStrCpy(eight, 8, "abc");
    EXPECT_EQ(-1, COsString::SStrCatf(eight, 8, "%s", "defgh"));
    EXPECT_STREQ("abcdefg", eight);

    wchar_t wide[4];
    EXPECT_EQ(3, COsString::SWcsPrintf(wide, 4, L"%d", 123));
    EXPECT_EQ(-1, COsString::SWcsPrintf(wide, 4, L"%d", 1234));

    EXPECT_FALSE(OsStrCut(eight, 4, "abcd"));
    EXPECT_STREQ("abc", eight);
    EXPECT_TRUE(OsStrCut(eight, 4, {}));
    EXPECT_STREQ("", eight);
}

TEST(NumberText, ReadsAndWrites)
{
    EXPECT_EQ(0u, COsString::StrToFastHex("0x"));
    EXPECT_EQ(0u, COsString::StrToFastHex("zz"));
    EXPECT_EQ(0x1A2Bu, COsString::StrToFastHex("0x1A2b'"));
    EXPECT_EQ(0x23456789u, COsString::StrToFastHex("123456789"));
    EXPECT_EQ(0x123456789u, COsString::StrToFastHex64("123456789"));
    EXPECT_EQ(0x123u, COsString::StrToHex("12345", 3));
    EXPECT_EQ(0u, COsString::StrToHex("12345", 0));

    Field<20> field;
    EXPECT_STREQ("-12", COsString::SStrFromNum(-12, field, 20, 10));
    EXPECT_STREQ("fffffff4", COsString::SStrFromNum(-12, field, 20, 16));
    EXPECT_STREQ("fffffffffffffff4", COsString::SStrFromNum64(-12, field, 20, 16));
    EXPECT_STREQ("@@@", COsString::SStrFromNum(12, field, 20, 8));

    const int digits = 2 * sizeof(void*);
    EXPECT_EQ(0, COsString::PtrToStr(field, digits, &field));
    EXPECT_STREQ("", field);
    EXPECT_EQ(digits, COsString::PtrToStr(field, digits + 1, &field));
    EXPECT_EQ(reinterpret_cast<uintptr_t>(&field), COsString::StrToFastHexIntPtr(field));
}

TEST(FindText, FindsWhatIsThere)
{
    const char* text = "aab";
    EXPECT_EQ(text + 1, COsString::StrNstr(text, "ab", 3, false));
    EXPECT_EQ(nullptr, COsString::StrNstr(text, "ab", 2, false));
    EXPECT_EQ(nullptr, COsString::StrNstr(text, "AB", 3, false));
    EXPECT_EQ(text + 1, COsString::StrNstr(text, "AB", 3, true));
    EXPECT_EQ(text + 1, COsString::StrIstr(text, "Ab"));
    EXPECT_EQ(nullptr, COsString::StrIstr(text, ""));

    EXPECT_TRUE(COsString::StrStartsWith("Task.xml", "task", true));
    EXPECT_FALSE(COsString::StrStartsWith("Task.xml", "task", false));
    EXPECT_FALSE(COsString::StrStartsWith("Ta", "Task", false));
    EXPECT_TRUE(COsString::StrEndsWith("task.XML", ".xml", true));
    EXPECT_FALSE(COsString::StrEndsWith("xml", ".xml", true));
    EXPECT_STREQ(" b", COsString::StrFirstWhitespace("a b"));
    EXPECT_STREQ("b", COsString::StrFirstNonWhitespace(" \t\r\nb"));
    EXPECT_EQ(3, COsString::SStrLen("abc", 4));
    EXPECT_EQ(-1, COsString::SStrLen("abc", 3));
}

TEST(FindText, MatchesWildcards)
{
    const struct {
        const char* pattern;
        const char* text;
        bool match;
    } cases[] = {
        {"*.xml", "task.xml", true},
        {"a?c", "abc", true},
        {"abc", "ab", false},
        {"ab", "abc", false},
        {"ab**", "ab", true},
        {"*ab*ab", "abxaab", true},
        {"*.xml", "a.xml.b", false},
        {"*.xml", "a.xmxml", false},
        {"", "", true},
        {"?", "", false},
    };
    for (const auto& row : cases) {
        EXPECT_EQ(row.match, COsString::StrWildCmp(row.pattern, row.text) == 0)
            << row.pattern << " " << row.text;
    }
}

TEST(EditText, TrimsAndReplaces)
{
    Field<8> field("  x y  ");
    COsString::SStrTrim(field, 8, field);
    EXPECT_STREQ("x y", field);
    COsString::SStrTrim(field, 3, " abc ");
    EXPECT_STREQ("x y", field);
    COsString::SStrTrim(field, 8, "   ");
    EXPECT_STREQ("", field);

    COsString::SStrCpy(field, 8, "aaa");
    EXPECT_EQ(OS_STS_SUCCESS, COsString::SStrReplace(field, 7, "a", "bb", true));
    EXPECT_STREQ("bbbbbb", field);
    COsString::SStrCpy(field, 8, "aaa");
    EXPECT_EQ(OS_STS_FAILED, COsString::SStrReplace(field, 6, "a", "bb", true));
    EXPECT_STREQ("bbbba", field);
    EXPECT_EQ(OS_STS_SUCCESS, COsString::SStrReplace(field, 8, "bb", "", false));
    EXPECT_STREQ("bba", field);
    EXPECT_EQ(OS_STS_NOTAVAILABLE, COsString::SStrReplace(field, 8, "x", "y", true));
    EXPECT_EQ(OS_STS_NOTAVAILABLE, COsString::SStrReplace(field, 8, "", "y", true));
}

} // namespace
