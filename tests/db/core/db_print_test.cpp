// Tests of what is printed and stamped: the texts that print codes stand for, and image addresses.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "db/indexing/db_cdbia.h"
#include "db/values/db_values.h"
#include "tests/support/placed_values.h"

using testing::ElementsAre;

namespace {

class Print : public testing::Test, public DirectAccessDatabase {
protected:
    Print() : DirectAccessDatabase("tav900") {}

    void Open(std::initializer_list<int> a_ids)
    {
        for (const int id : a_ids) {
            GetSettingObject(id).SetAccess(DB_ACCESS_READWRITE);
        }
    }

    // Returns print codes of the maximum length, in which the last quarter begins with a_last. With
    // image addresses, each quarter of the codes creates a separate text.
    std::string CreatePrintCodes(const std::string& a_last)
    {
        const size_t length =
            GetSettingObject(DB_ID_PRINTERWRITESEQUENCESTRING).GetSizetMaxString();
        std::string codes(length - length / 4, 'Z');
        codes += a_last;
        codes.resize(length, 'Z');
        return codes;
    }
    std::string GetLastTextCodes()
    {
        const std::string codes = DbGetMachineText(DB_ID_PRINTERWRITESEQUENCESTRING);
        const std::string last = codes.substr(codes.size() - codes.size() / 4);
        return last.substr(0, last.find_last_not_of('Z') + 1);
    }
};

// ---- Imprinter and stamps

TEST_F(Print, CodesAreReplacedByTexts)
{
    DbPrintedText fields = {.delimiter = DB_ID_PRINTERDATEDELIMITER_ENUM_HYPHEN,
                            .dateFormat = DB_ID_PRINTERDATEFORMAT_ENUM_YYYYMMDD,
                            .timeFormat = DB_ID_PRINTERTIMEFORMAT_ENUM_HHMMTT,
                            .counter = 120,
                            .counterDigits = 6,
                            .counterFormat = 2,
                            .documentIndex = 7,
                            .sheetIndex = 8};
    fields.messages[0] = "Müller";
    fields.addresses[3] = "111";
    const struct {
        const char* codes;
        const char* text;
    } cases[] = {{"Y", "YYYY-MM-DD"},
                 {"t", "hh:mm tt"},
                 {"S", "000120"},
                 {"1 2#Zd", "Müller 111"},
                 {"E", "        7"},
                 {"EF", "        7        8"},
                 {"", ""}};
    for (const auto& [codes, text] : cases) {
        fields.codes = codes;
        std::array<std::string, 4> lines;
        EXPECT_EQ(DB_STS_SUCCESS, db.ConstructPrinterStrings(&lines, fields)) << codes;
        EXPECT_EQ(text, lines[0]);
    }
    fields.codes = "S";
    std::array<std::string, 4> lines;
    for (const auto& [format, text] : {std::pair(1, "<<<120"), std::pair(3, "___120")}) {
        fields.counterFormat = format;
        EXPECT_EQ(DB_STS_SUCCESS, db.ConstructPrinterStrings(&lines, fields));
        EXPECT_EQ(text, lines[0]);
    }
    fields.counterFormat = 4;
    EXPECT_EQ(DB_STS_BADVALUE, db.ConstructPrinterStrings(&lines, fields));
    fields.codes = "X";
    EXPECT_EQ(DB_STS_BADVALUE, db.ConstructPrinterStrings(&lines, fields));
    EXPECT_EQ("", db.GetLastPrinterError());
}

// The printed text is described by codes, such as 'F' for the number of the sheet. To read this
// number, the driver calls the device, which may also report new codes during the call.
TEST_F(Print, UsesTheCodesThatTheDeviceHasJustReported)
{
    struct Device final : DbDeviceCallback {
        void Exchange(CDbDatum&) override
        {
            SetTextDirectly(DB_ID_PRINTERWRITESEQUENCESTRING, std::string(40, 'Z').c_str());
        }
    } device;
    Open({DB_ID_PRINTERWRITESEQUENCESTRING, DB_ID_INDEXINGSHEET});
    SetTextDirectly(DB_ID_PRINTERWRITESEQUENCESTRING, "S");
    GetSettingObject(DB_ID_INDEXINGSHEET).RegisterCallback(DB_CALLBACK_GETLONG, &device);
    EXPECT_EQ(db.GetImprinterText().codes, std::string(40, 'Z'));
}

TEST_F(Print, RefusesTextsThatAreTooLong)
{
    GetSettingObject(DB_ID_PRINTERWRITESEQUENCESTRING).SetSizetMaxString(160);
    Open({DB_ID_IMAGEADDRESS});
    DbPrintedText fields = {.delimiter = 1};
    const std::string longest(20, 'm');
    fields.messages[0] = longest.c_str();
    std::string codes(40, 'Z');
    codes += "11";
    fields.codes = codes.c_str();
    std::array<std::string, 4> lines;
    EXPECT_EQ(DB_STS_SUCCESS, db.ConstructPrinterStrings(&lines, fields));
    EXPECT_EQ("", lines[0]);
    EXPECT_EQ(40u, lines[1].size());
    codes += ' ';
    fields.codes = codes.c_str();
    EXPECT_EQ(DB_STS_BADVALUE, db.ConstructPrinterStrings(&lines, fields));
    EXPECT_NE("", db.GetLastPrinterError());
    db.SetLastPrinterError(nullptr);
    EXPECT_EQ("", db.GetLastPrinterError());

    // Each line gets a quarter of the maximum number of codes. Codes beyond the maximum are added
    // to the fourth line. If the maximum is less than 4, all codes create a single line. Neither is
    // an error.
    for (const size_t length : {163, 3}) {
        GetSettingObject(DB_ID_PRINTERWRITESEQUENCESTRING).SetSizetMaxString(length);
        codes.assign(200, 'Z');
        fields.codes = codes.c_str();
        EXPECT_EQ(DB_STS_SUCCESS, db.ConstructPrinterStrings(&lines, fields));
    }
}

TEST_F(Print, AStampHasThreeLines)
{
    DbPrintedText fields = db.GetImageStampText();
    fields.messages = {"one", "two", "three", "four"};
    fields.codes = "1N2n3N4";
    std::array<std::string, 3> lines;
    EXPECT_EQ(DB_STS_SUCCESS, db.ConstructStampTextStrings(&lines, fields));
    EXPECT_THAT(lines, ElementsAre("one", "two", "three"));
    for (const char* codes : {"#", "E", "NNNN#"}) {
        fields.codes = codes;
        EXPECT_EQ(DB_STS_BADVALUE, db.ConstructStampTextStrings(&lines, fields)) << codes;
    }
    const std::string longest(
        static_cast<int>(DbGetSetting(DB_ID_STAMPTEXTTEMPLATE)->GetSizetMaxString()) + 1, 'x');
    fields.codes = "N1";
    EXPECT_EQ(DB_STS_SUCCESS, db.ValidateStampTextStrings(fields));
    fields.messages[0] = longest.c_str();
    EXPECT_EQ(DB_STS_BADVALUE, db.ValidateStampTextStrings(fields));
    db.Config().Delete("stamp");
    EXPECT_EQ(DB_STS_FAILED, db.ValidateStampTextStrings(fields));
}

TEST_F(Print, IndexCodesDependOnTheIndexFormat)
{
    constexpr int none = DB_ID_INDEXINGFORMAT_ENUM_NONE;
    constexpr int document = DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE;
    constexpr int both = DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE;
    GetSettingObject(DB_ID_PRINTERWRITESEQUENCESTRING)
        .SetSizetMaxString(32); // four texts of eight codes
    Open({DB_ID_IMAGEADDRESS, DB_ID_PRINTERWRITESEQUENCESTRING});
    const struct {
        const char* before;
        int format;
        const char* after;
    } cases[] = {
        {"", both, "E F"},
        {"E F", none, ""},
        {"", document, "E"},
        {"E F", document, "E"},
        {"E", both, "E F"},
        {"1E2F3", none, "123"},
        {"1E2F3", document, "1E23"},
        {"1F2F", document, "1E2E"},
        {"12", document, "12E"},
        {"12345678", document, "E"},
        {"1E2F", both, "1E2F"},
        {"1E2", both, "1E F2"},
        {"1F2F", both, "1E F2E F"},
        {"123E456", both, "E F"},
        {"12", both, "12E F"},
        {"123456", both, "E F"},
        {"12345678", both, "E F"},
        {"1E2", 77, "1E2"},
        {"EZZ34567", both, "E F34567"},
    };
    for (const auto& [before, format, after] : cases) {
        SetTextDirectly(DB_ID_PRINTERWRITESEQUENCESTRING, CreatePrintCodes(before).c_str());
        db.UpdatePrintString(format);
        EXPECT_EQ(after, GetLastTextCodes()) << before << " " << format;
        EXPECT_EQ(32u, std::string_view(DbGetMachineText(DB_ID_PRINTERWRITESEQUENCESTRING)).size());
    }
}

TEST_F(Print, IndexingTurnsPrintingOnAndOff)
{
    CDbDatum& printer = GetSettingObject(DB_ID_PRINTERENABLED);
    db.Config().Add("printer");
    Open({DB_ID_PRINTERENABLED});
    SetNumberDirectly(DB_ID_PRINTERENABLED, DB_ID_PRINTERENABLED_ENUM_FALSE);
    SetNumberDirectly(DB_ID_PRINTONIMAGEFRONT, DB_ID_PRINTONIMAGEFRONT_ENUM_FALSE);
    SetNumberDirectly(DB_ID_PRINTONIMAGEREAR, DB_ID_PRINTONIMAGEREAR_ENUM_FALSE);
    SetTextDirectly(DB_ID_PRINTERWRITESEQUENCESTRING, CreatePrintCodes("E").c_str());

    db.TurnPrintingOnOff(&printer, DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE);
    EXPECT_TRUE(db.IsPhysicalPrintingEnabled());
    CDbDatum& message = GetSettingObject(DB_ID_PRINTERWRITESEQUENCEMESSAGE1);
    SetNumberDirectly(DB_ID_PRINTERTEST, DB_ID_PRINTERTEST_ENUM_FALSE);
    message.FixAccess();
    EXPECT_EQ(DB_ACCESS_READWRITE, message.GetAccess());

    SetTextDirectly(DB_ID_PRINTERWRITESEQUENCESTRING, CreatePrintCodes("E1").c_str());
    db.TurnPrintingOnOff(&printer, DB_ID_INDEXINGFORMAT_ENUM_NONE);
    EXPECT_TRUE(db.IsPhysicalPrintingEnabled()) << "there is more to print";
    SetTextDirectly(DB_ID_PRINTERWRITESEQUENCESTRING, CreatePrintCodes("E").c_str());
    db.TurnPrintingOnOff(&printer, DB_ID_INDEXINGFORMAT_ENUM_NONE);
    EXPECT_FALSE(db.IsPhysicalPrintingEnabled());
    message.FixAccess();
    EXPECT_EQ(DB_ACCESS_DISABLED, message.GetAccess());
}

// ---- Image addresses

class Addresses : public Print {
protected:
    Addresses()
    {
        for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
            GetSettingObject(id).SetAccess(DB_ACCESS_READWRITE);
        }
        Open({DB_ID_IMAGEADDRESS, DB_ID_IMAGEADDRESSTEMPLATES, DB_ID_IMAGEADDRESSTEMPLATES_PREV,
              DB_ID_LEVELTOFOLLOW2, DB_ID_BATCHSTARTFUNCTION, DB_ID_PATCHCODEDETECTIONENABLED,
              DB_ID_PRINTERWRITESEQUENCESTRING});
        SetNumberDirectly(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS);
    }

    // Changes a setting, and applies the rules for image addresses to the settings that depend on
    // it.
    void ChangeSetting(EDBID a_id, int a_value)
    {
        GetSettingObject(a_id).CopyCurrentLong(a_value);
        ApplyRules(GetSettingObject(a_id));
    }
    void ChangeSetting(EDBID a_id, const char* a_text)
    {
        GetSettingObject(a_id).CopyCurrentString(a_text);
        ApplyRules(GetSettingObject(a_id));
    }
    void ApplyRules(CDbDatum& a_changed)
    {
        const CDbReactionPass pass(a_changed);
        for (const auto& [first, last] :
             {std::pair<int, int>(DB_ID_BATCHCOUNT, DB_ID_BATCHSTARTFUNCTION),
              std::pair<int, int>(DB_ID_IMAGEADDRESS, DB_ID_IMAGEADDRESS_D),
              std::pair<int, int>(DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW3),
              std::pair<int, int>(DB_ID_PATCHCODEDETECTIONENABLED, DB_ID_PATCHTRANSFER),
              std::pair<int, int>(DB_ID_PRINTERWRITESEQUENCESTRING,
                                  DB_ID_PRINTERWRITESEQUENCESTRING)}) {
            for (int id = first; id <= last; ++id) {
                m_rules.ReactToChange(GetSettingObject(id), a_changed);
            }
        }
    }
    void SetFields(const char* a_a, const char* a_b, const char* a_c, const char* a_d)
    {
        int id = DB_ID_IMAGEADDRESS_A;
        for (const char* field : {a_a, a_b, a_c, a_d}) {
            SetTextDirectly(id++, field);
        }
    }
    std::string GetFields()
    {
        std::string all;
        for (int id = DB_ID_IMAGEADDRESS_A; CDbIa::IsField(id); ++id) {
            all += DbGetMachineText(id) + std::string(",");
        }
        return all;
    }

    CDbIa m_rules;
};

TEST_F(Addresses, ATemplateSetsFieldsAndAddress)
{
    const struct {
        int value;
        const char* fields;
        const char* address;
    } cases[] = {
        {3, "FFFFFFFFF,333333,222222,111111,", "A.1.0.0"},
        {9, "FFFFFFFFF,,,,", "A.1.0.0"}, // this template doesn't change the address
        {5, "FFFFFFFFF,111111111,,,", "A.1"},
        {1, "FFFFFFFFF,111111111,,,", "A.1"}, // user-defined template: the fields don't change
    };
    for (const auto& [value, fields, address] : cases) {
        ChangeSetting(DB_ID_IMAGEADDRESSTEMPLATES, value);
        EXPECT_EQ(fields, GetFields());
        EXPECT_STREQ(address, DbGetMachineText(DB_ID_IMAGEADDRESS));
        EXPECT_EQ(value, DbGetSetting(DB_ID_IMAGEADDRESSTEMPLATES_PREV).GetNumber());
    }

    ChangeSetting(DB_ID_IMAGEADDRESSTEMPLATES, 3);
    SetNumberDirectly(DB_ID_LEVELTOFOLLOW2, DB_ID_LEVELTOFOLLOW2_ENUM_LEVEL3);
    SetTextDirectly(DB_ID_PRINTERWRITESEQUENCESTRING, CreatePrintCodes("AB").c_str());
    ChangeSetting(DB_ID_IMAGEADDRESS_B, "");
    EXPECT_EQ(DB_ID_IMAGEADDRESSTEMPLATES_ENUM_CUSTOM,
              DbGetSetting(DB_ID_IMAGEADDRESSTEMPLATES).GetNumber());
    EXPECT_STREQ("", DbGetMachineText(DB_ID_IMAGEADDRESS));
    EXPECT_EQ(DB_ID_LEVELTOFOLLOW2_ENUM_LEVEL1, DbGetSetting(DB_ID_LEVELTOFOLLOW2).GetNumber());
    EXPECT_NE("", db.GetLastImageAddressError());

    ChangeSetting(DB_ID_IMAGEADDRESSTEMPLATES, 5);
    EXPECT_EQ("AB", GetLastTextCodes());
    SetFields("FFF", "", "", "");
    ChangeSetting(DB_ID_IMAGEADDRESSTEMPLATES, 1);
    EXPECT_EQ("", GetLastTextCodes()) << "it named a field that isn't used";
}

TEST_F(Addresses, RemovesPaddingFromTheScannersAddress)
{
    const struct {
        const char* scanner;
        const char* address;
    } cases[] = {
        {"AB12.0007.000.  5", "AB12.7.0.5"}, {"X..", "X"}, {"00.0100", "00.100"}, {"", ""}};
    SetFields("FFFF", "1111", "222", "333");
    for (const auto& [scanner, address] : cases) {
        ChangeSetting(DB_ID_IMAGEADDRESSSCANNER, scanner);
        EXPECT_STREQ(address, DbGetMachineText(DB_ID_IMAGEADDRESS));
    }
    SetTextDirectly(DB_ID_IMAGEADDRESS, "X.1");
    ChangeSetting(DB_ID_IMAGEADDRESSSCANNER, "");
    EXPECT_STREQ("X.1", DbGetMachineText(DB_ID_IMAGEADDRESS))
        << "it still has none, which is no news";
}

TEST_F(Addresses, DetectsPatchesOnlyForImageAddresses)
{
    Open({DB_ID_PATCHFEATURE1});
    ChangeSetting(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS);
    EXPECT_EQ(DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE,
              DbGetSetting(DB_ID_PATCHCODEDETECTIONENABLED).GetNumber());
    EXPECT_EQ(DB_ACCESS_READWRITE, GetSettingObject(DB_ID_PATCHCODEDETECTIONENABLED).GetAccess());
    EXPECT_EQ(DB_ACCESS_READWRITE, GetSettingObject(DB_ID_PATCHFEATURE1).GetAccess());
    ChangeSetting(DB_ID_PATCHCODEDETECTIONENABLED, DB_ID_PATCHCODEDETECTIONENABLED_ENUM_FALSE);
    EXPECT_EQ(DB_ACCESS_DISABLED, GetSettingObject(DB_ID_PATCHFEATURE1).GetAccess());
    ChangeSetting(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ADF);
    EXPECT_EQ(DB_ID_PATCHCODEDETECTIONENABLED_ENUM_TRUE,
              DbGetSetting(DB_ID_PATCHCODEDETECTIONENABLED).GetNumber())
        << "any change brings it back";
    ChangeSetting(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_NONE);
    EXPECT_EQ(DB_ID_PATCHCODEDETECTIONENABLED_ENUM_FALSE,
              DbGetSetting(DB_ID_PATCHCODEDETECTIONENABLED).GetNumber());
    EXPECT_EQ(DB_ACCESS_READWRITEDISABLED, GetSettingObject(DB_ID_PATCHFEATURE1).GetAccess());
}

TEST_F(Addresses, RefuseInvalidTexts)
{
    const struct {
        std::array<const char*, 4> fields;
        EDBID id;
        const char* text;
        EDBSTS status;
    } cases[] = {
        {{"FFFFFFFFF", "", "222222", ""}, DB_ID_IMAGEADDRESS, "AB.12", DB_STS_SUCCESS},
        {{"FFFFFFFFF", "", "222222", ""}, DB_ID_IMAGEADDRESS, "", DB_STS_SUCCESS},
        {{"FFFFFFFFF", "", "222222", ""}, DB_ID_IMAGEADDRESS, "AB.12.3", DB_STS_BADVALUE},
        {{"FFFFFFFFF", "", "222222", ""}, DB_ID_IMAGEADDRESS, "AB.1234567", DB_STS_BADVALUE},
        {{"FFFFFFFFF", "", "222222", ""}, DB_ID_IMAGEADDRESS, "AB.1X", DB_STS_BADVALUE},
        {{"FFFFFFFFF", "", "222222", ""}, DB_ID_IMAGEADDRESS, "\n", DB_STS_BADVALUE},
        {{"", "", "", ""}, DB_ID_IMAGEADDRESS, "", DB_STS_BADVALUE},
        {{"FFF", "", "", ""}, DB_ID_IMAGEADDRESS_B, "333", DB_STS_BADVALUE}, // there is no level 2
        {{"FFF", "222", "", ""}, DB_ID_IMAGEADDRESS_C, "22", DB_STS_BADVALUE},
        {{"FFF", "222", "", ""}, DB_ID_IMAGEADDRESS_C, "33", DB_STS_SUCCESS},
        {{"FFF", "222", "", ""}, DB_ID_IMAGEADDRESS_C, "FF", DB_STS_SUCCESS},
        {{"", "", "", ""}, DB_ID_IMAGEADDRESS_A, "12", DB_STS_BADVALUE},
        {{"", "", "", ""}, DB_ID_IMAGEADDRESS_A, "FX", DB_STS_BADVALUE},
        {{"", "", "", ""}, DB_ID_IMAGEADDRESS_A, nullptr, DB_STS_BADVALUE},
        {{"", "", "", ""}, DB_ID_UNITS, "", DB_STS_FAILED},
    };
    for (const auto& each : cases) {
        SetFields(each.fields[0], each.fields[1], each.fields[2], each.fields[3]);
        db.SetLastImageAddressError(nullptr);
        const char* const text = each.text == nullptr ? "null" : each.text;
        EXPECT_EQ(each.status, m_rules.Validate(GetSettingObject(each.id), {}, each.text))
            << each.id << text;
        const bool hasReason = each.status == DB_STS_BADVALUE && each.text != nullptr;
        EXPECT_EQ(hasReason, db.GetLastImageAddressError() != "") << text;
    }

    // The field for level 2 can't be removed while there is one for level 3.
    SetFields("FFF", "222", "333", "");
    SetTextDirectly(DB_ID_IMAGEADDRESS_B, "22");
    EXPECT_EQ(DB_STS_BADVALUE, m_rules.Validate(GetSettingObject(DB_ID_IMAGEADDRESS_B), {}, ""));
    EXPECT_EQ(DB_STS_SUCCESS, m_rules.Validate(GetSettingObject(DB_ID_IMAGEADDRESS_C), {}, ""));
    CDatabase::SetDbState(DB_STATE_PROFILE);
    EXPECT_EQ(DB_STS_SUCCESS, m_rules.Validate(GetSettingObject(DB_ID_IMAGEADDRESS_B), {}, "FX12"));
    CDatabase::ClearDbState(DB_STATE_PROFILE);
}

TEST_F(Addresses, RefusesLevelsWithoutFieldAndTurningOffAllPatchHeads)
{
    SetFields("FFF", "222", "", "");
    const auto check = [&](EDBID a_id, int a_value) {
        Open({a_id});
        return m_rules.Validate(GetSettingObject(a_id), {}, a_value);
    };
    EXPECT_EQ(DB_STS_SUCCESS, check(DB_ID_LEVELTOFOLLOW1, 2));
    db.SetLastImageAddressError(nullptr);
    EXPECT_EQ(DB_STS_BADVALUE, check(DB_ID_BATCHSTARTFUNCTION, 4));
    EXPECT_EQ("", db.GetLastImageAddressError());
    EXPECT_EQ(DB_STS_BADVALUE, check(DB_ID_LEVELTOFOLLOW1, 3));
    EXPECT_NE("", db.GetLastImageAddressError());

    for (const EDBID id : {DB_ID_PATCHHEAD1, DB_ID_PATCHHEAD2, DB_ID_PATCHHEAD3}) {
        Open({id, DB_ID_PATCHHEAD4});
        EXPECT_EQ(DB_STS_SUCCESS, check(id, DB_ID_PATCHHEAD1_ENUM_FALSE));
        SetNumberDirectly(id, DB_ID_PATCHHEAD1_ENUM_FALSE);
    }
    EXPECT_EQ(DB_STS_BADVALUE, check(DB_ID_PATCHHEAD4, DB_ID_PATCHHEAD1_ENUM_FALSE));
}

} // namespace
