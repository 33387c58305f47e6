#include "os/base/text/os_cosstring.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>
#include <string>
#include <unistd.h>

namespace {

template <size_t Size>
struct TextBuffer {
    char text[Size] = {};
    explicit TextBuffer(const char* a_text = "") { std::strcpy(text, a_text); }
    operator char*() { return text; }
};

TEST(BoundedText, WritesAllOrNothing)
{
    TextBuffer<6> field("old");
    EXPECT_EQ(nullptr, COsString::SStrCpy(field, 6, "123456"));
    EXPECT_STREQ("old", field);
    EXPECT_EQ(field.text, COsString::SStrCpy(field, 6, "12345"));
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

TEST(BoundedText, LimitedCopyAddsNoNulIfTheSourceIsLonger)
{
    TextBuffer<8> field("zzzzzzz");
    COsString::SStrNcpy(field, 8, "20240315", 4);
    EXPECT_STREQ("2024zzz", field);
    COsString::SStrNcpy(field, 8, "ab", 5);
    EXPECT_EQ(std::string("ab\0\0\0zz", 7), std::string(field, 7));

    COsString::SStrNcpy(field, 4, "abcdef", 6);
    EXPECT_STREQ("ab", field);
    // The text fits, although the given count doesn't.
    COsString::SStrNcpy(field, 4, "xyz", 100);
    EXPECT_STREQ("xyz", field);
    COsString::SStrNcat(field, 8, "abcdef", 0);
    EXPECT_STREQ("xyz", field);
    COsString::SStrNcat(field, 8, "abcdef", 4);
    EXPECT_STREQ("xyzabcd", field);
    COsString::SStrNcat(field, 8, "e", 1);
    EXPECT_STREQ("xyzabcd", field);
}

TEST(BoundedText, FormattingReportsTruncation)
{
    TextBuffer<10> ten;
    EXPECT_EQ(9, COsString::SStrPrintf(ten, 10, "%s", "123456789"));
    EXPECT_EQ(-1, COsString::SStrPrintf(ten, 10, "%s", "1234567890"));
    EXPECT_STREQ("123456789", ten);

    TextBuffer<8> eight("abc");
    EXPECT_EQ(7, COsString::SStrCatf(eight, 8, "%s", "defg"));
    COsString::SStrCpy(eight, 8, "abc");
    EXPECT_EQ(-1, COsString::SStrCatf(eight, 8, "%s", "defgh"));
    EXPECT_STREQ("abcdefg", eight);

    wchar_t wide[4];
    EXPECT_EQ(3, COsString::SWcsPrintf(wide, 4, L"%d", 123));
    EXPECT_EQ(-1, COsString::SWcsPrintf(wide, 4, L"%d", 1234));

    EXPECT_FALSE(OsStrCopyOrTruncate(eight, 4, "abcd"));
    EXPECT_STREQ("abc", eight);
    EXPECT_TRUE(OsStrCopyOrTruncate(eight, 4, {}));
    EXPECT_STREQ("", eight);
}

TEST(NumberText, IsConvertedToNumbersAndBack)
{
    EXPECT_EQ(0u, COsString::StrToFastHex("0x"));
    EXPECT_EQ(0u, COsString::StrToFastHex("zz"));
    EXPECT_EQ(0x1A2Bu, COsString::StrToFastHex("0x1A2b'"));
    EXPECT_EQ(0x23456789u, COsString::StrToFastHex("123456789"));
    EXPECT_EQ(0x123456789u, COsString::StrToFastHex64("123456789"));
    EXPECT_EQ(0x123u, COsString::StrToHex("12345", 3));
    EXPECT_EQ(0u, COsString::StrToHex("12345", 0));

    TextBuffer<20> field;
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

TEST(FindText, FindsSubstrings)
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
    TextBuffer<8> field("  x y  ");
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

TEST(Utf8Length, CountsCharactersInEveryLocale)
{
    EXPECT_EQ(0, COsString::SUtf8Len(""));
    EXPECT_EQ(4, COsString::SUtf8Len("B\xC3\xBCro"));
    EXPECT_EQ(2, COsString::SUtf8Len("\xE6\x97\xA5\xF0\x9F\x96\xA8"));
    // Invalid UTF-8: an incomplete sequence, an overlong one, a single continuation byte, half of a
    // surrogate pair, and a byte that UTF-8 never contains.
    for (const char* text : {"a\xE6\x97", "\xC0\xAF", "\x80", "\xED\xA0\x80", "\xFF"}) {
        EXPECT_EQ(0, COsString::SUtf8Len(text));
    }
}

TEST(GuidText, ReadsWhatItWrites)
{
    const char* text = "00112233-4455-6677-8899-aabbccddeeff";
    GUID guid{};
    ASSERT_TRUE(COsString::StrToGuid(&guid, "{00112233-4455-6677-8899-AABBCCDDEEFF}", true));
    EXPECT_EQ(0x00112233u, guid.data1);
    EXPECT_EQ(0x6677, guid.data3);
    EXPECT_EQ(0x88, guid.data4[0]);
    EXPECT_EQ(0xFF, guid.data4[7]);
    TextBuffer<37> field;
    ASSERT_TRUE(COsString::StrFromGuid(field, 37, &guid, false));
    EXPECT_STREQ(text, field);
    EXPECT_FALSE(COsString::StrFromGuid(field, 37, &guid, true));

    for (const char* bad :
         {"00112233-4455-6677-8899-aabbccddeef", "", text + 1,
          "00112233-4455-6677-8899aabbccddeeff-", "{00112233-4455-6677-8899-aabb}",
          "0011223x-4455-6677-8899-aabbccddeeff"}) {
        EXPECT_FALSE(COsString::StrToGuid(&guid, bad, false)) << bad;
    }
    EXPECT_FALSE(COsString::StrToGuid(&guid, text, true));
}

TEST(GuidText, CreatesUniqueIds)
{
    std::set<std::string> seen;
    for (int i = 0; i < 100; ++i) {
        TextBuffer<37> field;
        GUID made{};
        GUID read{};
        ASSERT_TRUE(COsString::StrCreateGuid(field, 37, &made, false));
        ASSERT_TRUE(COsString::StrToGuid(&read, field, false));
        EXPECT_EQ(0, std::memcmp(&made, &read, sizeof(made)));
        EXPECT_TRUE(seen.insert(field.text).second);
    }
    TextBuffer<37> small;
    EXPECT_FALSE(COsString::StrCreateGuid(small, 36, nullptr, false));
}

TEST(VersionText, IsNormalised)
{
    const struct {
        const char* text;
        const char* dotted;
        const char* plain;
    } cases[] = {
        {"03020000", "3.2", "03020000"},
        {"3", "3.0", "03000000"},
        {"3.0.0.1", "3.0.0.1", "03000001"},
        {"12.29.1.0", "12.29.1", "12290100"},
        {"", "0.0", "00000000"},
        {"1.2.3.4.5", "1.2.3.4.5", "00000000"},
        {"v2", "v2", "00000000"},
    };
    for (const auto& row : cases) {
        TextBuffer<16> field(row.text);
        COsString::StrConvertVersion(field, 16, true, field); // converts in place
        EXPECT_STREQ(row.dotted, field) << row.text;
        COsString::StrConvertVersion(field, 16, false, row.text);
        EXPECT_STREQ(row.plain, field) << row.text;
    }
}

TEST(Sha256, MatchesTheStandardDigests)
{
    const struct {
        std::string data;
        const char* digest;
    } cases[] = {
        {"", "E3B0C44298FC1C149AFBF4C8996FB92427AE41E4649B934CA495991B7852B855"},
        {"abc", "BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD"},
        // With 55 bytes, the length fits into the last block; with 56 bytes, it needs another
        // block.
        {std::string(55, 'a'), "9F4390F8D30C2DD92EC9F095B65E2B9AE9B0A925A5258E241C9F1E910F734318"},
        {std::string(56, 'a'), "B35439A4AC6F0948B6D6F9E3C6AF0F5F590CE20F1BDE7090EF7970686EC6738A"},
        {std::string(1000000, 'a'),
         "CDC76E5C9914FB9281A1C7E284D73E67F1809A48A497200E046D39CCC7112CD0"},
    };
    TextBuffer<65> field;
    for (const auto& row : cases) {
        ASSERT_EQ(OS_STS_SUCCESS,
                  COsString::EncryptSHA256(field, 65, row.data.data(), row.data.size()));
        EXPECT_STREQ(row.digest, field);
    }
    EXPECT_EQ(OS_STS_NOROOM, COsString::EncryptSHA256(field, 64, "abc", 3));
}

TEST(StandardInput, IsReadLineByLine)
{
    int ends[2];
    ASSERT_EQ(0, pipe(ends));
    ASSERT_EQ(0, dup2(ends[0], STDIN_FILENO));
    EXPECT_FALSE(COsString::SStrIsPendingStdin(nullptr, 0));
    ASSERT_EQ(14, write(ends[1], "line\n123456789", 14));
    EXPECT_TRUE(COsString::SStrIsPendingStdin("kl", 0));
    close(ends[1]);
    TextBuffer<8> field;
    EXPECT_STREQ("", COsString::SStrGet(field, 1)); // the buffer has space only for the NUL
    EXPECT_STREQ("line", COsString::SStrGet(field, 8));
    EXPECT_STREQ("1234567", COsString::SStrGet(field, 8));
    EXPECT_EQ(nullptr, COsString::SStrGet(field, 8));
    EXPECT_STREQ("89", field);
}

} // namespace
