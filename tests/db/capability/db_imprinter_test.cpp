// Tests of the settings for the imprinter: what it prints, and when these settings can be changed.

#include "tests/support/model_settings.h"

using testing::Each;
using testing::ElementsAre;

class Imprinter : public ModelSettings {
protected:
    Imprinter() { Set(DB_ID_PRINTERENABLED, DB_ID_PRINTERENABLED_ENUM_TRUE); }

    static std::string PadCodes(const std::string& a_codes)
    {
        return a_codes + std::string(40 - a_codes.size(), 'Z');
    }
};

TEST_F(Imprinter, EnablesItsSettingsOnlyWhileItPrints)
{
    const auto accesses = [] {
        std::vector<int> all;
        for (const EDBID id : {DB_ID_PRINTERFONT, DB_ID_PRINTERFONTRESIZE, DB_ID_PRINTERDATEFORMAT,
                               DB_ID_PRINTERINDEXRESETVALUE, DB_ID_PRINTERWRITESEQUENCEMESSAGE6}) {
            all.push_back(GetAccess(id));
        }
        return all;
    };
    EXPECT_THAT(accesses(), Each(DB_ACCESS_READWRITE));
    Set(DB_ID_PRINTERTEST, DB_ID_PRINTERTEST_ENUM_TRUE);
    EXPECT_THAT(accesses(), Each(DB_ACCESS_READWRITEDISABLED));
    EXPECT_EQ(GetAccess(DB_ID_PRINTERENABLED), DB_ACCESS_DISABLED);
    Set(DB_ID_PRINTERTEST, DB_ID_PRINTERTEST_ENUM_FALSE);
    Set(DB_ID_PRINTERENABLED, DB_ID_PRINTERENABLED_ENUM_FALSE);
    EXPECT_THAT(accesses(), Each(DB_ACCESS_DISABLED));
    EXPECT_EQ(GetAccess(DB_ID_PRINTONIMAGEPOSITIONX), DB_ACCESS_DISABLED);
    Set(DB_ID_PRINTONIMAGEREAR, DB_ID_PRINTONIMAGEREAR_ENUM_TRUE);
    EXPECT_THAT(accesses(), Each(DB_ACCESS_READWRITE)) << "into the image";
    EXPECT_EQ(GetAccess(DB_ID_PRINTONIMAGEPOSITIONX), DB_ACCESS_READWRITE);
    Set(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    EXPECT_THAT(accesses(), Each(DB_ACCESS_DISABLED)) << "there is no such image";
}

TEST_F(Imprinter, RefusesInvalidDatesAndTimes)
{
    const struct {
        EDBID id;
        const char* text;
        bool isOne;
    } cases[] = {
        {DB_ID_PRINTERDATE, "2024/02/29", true},
        {DB_ID_PRINTERDATE, "2023/02/29", false},
        {DB_ID_PRINTERDATE, "1900/02/29", false},
        {DB_ID_PRINTERDATE, "2000/02/29", true},
        {DB_ID_PRINTERDATE, "2024-01-15", false},
        {DB_ID_PRINTERDATE, "2024/1/15", false},
        {DB_ID_PRINTERDATE, "2024/13/01", false},
        {DB_ID_PRINTERDATE, "2024/04/31", false},
        {DB_ID_PRINTERDATE, "2024/00/10", false},
        {DB_ID_PRINTERDATE, "0000/12/31", true},
        {DB_ID_PRINTERDATE, "", true},
        {DB_ID_PRINTERTIME, "23:59", true},
        {DB_ID_PRINTERTIME, "24:00", false},
        {DB_ID_PRINTERTIME, "12:60", false},
        {DB_ID_PRINTERTIME, "1:30", false},
        {DB_ID_PRINTERTIME, "12345", false},
        {DB_ID_PRINTERTIME, "", true},
    };
    for (const auto& [id, text, isOne] : cases) {
        EXPECT_EQ(DbGetSetting(id).Set(std::string(text)), isOne ? DB_STS_SUCCESS : DB_STS_BADVALUE)
            << text;
    }
}

TEST_F(Imprinter, RefusesTextsThatDoNotFitOnALine)
{
    const DbSetting sequence = DbGetSetting(DB_ID_PRINTERWRITESEQUENCESTRING);
    EXPECT_EQ(sequence.Set("YG"), DB_STS_BADVALUE);
    ASSERT_EQ(sequence.Set(PadCodes("1 Y")), DB_STS_SUCCESS);
    EXPECT_EQ(sequence.GetString(), std::string(120, 'Z') + PadCodes("1 Y"))
        << "the text of all levels";
    const DbSetting message = DbGetSetting(DB_ID_PRINTERWRITESEQUENCEMESSAGE1);
    EXPECT_EQ(message.Set(std::string(41, 'x')), DB_STS_BADVALUE);
    EXPECT_NE(db.GetLastPrinterError(), "");
    EXPECT_EQ(message.Set(std::string(29, 'x')), DB_STS_SUCCESS);
    EXPECT_EQ(message.Set(std::string(30, 'x')), DB_STS_BADVALUE) << "a date follows";
    EXPECT_EQ(message.GetString(), std::string(29, 'x'));
    Set(DB_ID_PRINTERDATEFORMAT, DB_ID_PRINTERDATEFORMAT_ENUM_DDD);
    EXPECT_EQ(message.Set(std::string(36, 'x')), DB_STS_SUCCESS);
    EXPECT_EQ(DbGetSetting(DB_ID_PRINTERDATEFORMAT).Set(DB_ID_PRINTERDATEFORMAT_ENUM_YYYYMMDD),
              DB_STS_BADVALUE);

    Set(DB_ID_PRINTERIMAGEADDRESSLEVEL, DB_ID_PRINTERIMAGEADDRESSLEVEL_ENUM_LEVEL1);
    EXPECT_THAT(GetSentValues("printerwritesequence3"), ElementsAre(std::string(40, 'Z')));
    Set(DB_ID_PRINTERIMAGEADDRESSLEVEL, DB_ID_PRINTERIMAGEADDRESSLEVEL_ENUM_ALLLEVELS);
    EXPECT_THAT(GetSentValues("printerwritesequence3"), ElementsAre(PadCodes("1 Y")));
    ASSERT_EQ(sequence.Set("YT"), DB_STS_SUCCESS);
    EXPECT_THAT(GetSentValues("printerwritesequence3"), ElementsAre("YT")) << "as people write it";
    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE);
    EXPECT_THAT(GetSentValues("printerwritesequence3"), ElementsAre(PadCodes("YTE")));
    Set(DB_ID_PRINTERIMAGEADDRESSLEVEL, DB_ID_PRINTERIMAGEADDRESSLEVEL_ENUM_LEVEL1);
    ASSERT_EQ(sequence.Set(PadCodes("Y")), DB_STS_SUCCESS);
    EXPECT_THAT(GetSentValues("printerwritesequence1"), ElementsAre(PadCodes("Y")));
    ASSERT_EQ(sequence.Set("YT"), DB_STS_SUCCESS);
    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE);
    EXPECT_THAT(GetSentValues("printerwritesequence1"), ElementsAre(PadCodes("YT")));
}

// The setting INDEXINGFORMAT numbers the documents and the sheets. The numbers must be printed, so
// turning on the numbering also turns on the imprinter. When the numbering is turned off and
// nothing else is printed, the imprinter is turned off, too.
TEST_F(Imprinter, IsTurnedOnAndOffWithIndexing)
{
    const DbSetting sequence = DbGetSetting(DB_ID_PRINTERWRITESEQUENCESTRING);
    Set(DB_ID_PRINTERENABLED, DB_ID_PRINTERENABLED_ENUM_FALSE);
    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERENABLED), DB_ID_PRINTERENABLED_ENUM_TRUE);
    EXPECT_EQ(sequence.GetString().substr(120), PadCodes("E F"));
    EXPECT_EQ(GetAccess(DB_ID_PRINTERTIMEFORMAT), DB_ACCESS_READWRITE);
    EXPECT_EQ(GetAccess(DB_ID_PRINTERIMAGEADDRESSLEVEL), DB_ACCESS_READWRITEHIDDEN);
    Set(DB_ID_INDEXINGSHEET, 7);
    Set(DB_ID_INDEXINGDOCUMENT, 3);
    EXPECT_EQ(GetNumber(DB_ID_INDEXINGSHEET), 0) << "each document counts its own sheets";
    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_NONE);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERENABLED), DB_ID_PRINTERENABLED_ENUM_FALSE);
    EXPECT_EQ(sequence.GetString().substr(120), PadCodes(""));
    EXPECT_EQ(GetAccess(DB_ID_PRINTERTIMEFORMAT), DB_ACCESS_DISABLED);

    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE);
    ASSERT_EQ(sequence.Set("E"), DB_STS_SUCCESS); // one text for all levels
    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_NONE);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERENABLED), DB_ID_PRINTERENABLED_ENUM_FALSE);

    Set(DB_ID_PRINTERENABLED, DB_ID_PRINTERENABLED_ENUM_TRUE);
    ASSERT_EQ(sequence.Set(""), DB_STS_SUCCESS);
    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS);
    Set(DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGFORMAT_ENUM_NONE);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERENABLED), DB_ID_PRINTERENABLED_ENUM_TRUE) << "no text yet";
}

TEST_F(Imprinter, LimitsTheCounterToItsDigits)
{
    Set(DB_ID_PRINTERINDEXDIGITS, 4);
    EXPECT_EQ(DbGetSetting(DB_ID_PRINTERINDEX).Set(9999), DB_STS_SUCCESS);
    EXPECT_EQ(DbGetSetting(DB_ID_PRINTERINDEX).Set(10000), DB_STS_BADVALUE);
    Set(DB_ID_PRINTERINDEXRESETVALUE, 500);
    Set(DB_ID_PRINTERINDEXDIGITS, 3);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERINDEX), 0);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERINDEXRESETVALUE), 500);
    Set(DB_ID_PRINTERENABLED, DB_ID_PRINTERENABLED_ENUM_FALSE);
    EXPECT_EQ(DbGetSetting(DB_ID_PRINTERINDEX).Set(10000), DB_STS_SUCCESS) << "nothing is printed";
    Set(DB_ID_PRINTERENABLED, DB_ID_PRINTERENABLED_ENUM_TRUE);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERINDEX), 0);

    Set(DB_ID_PRINTERINDEXINCREMENT, DB_ID_PRINTERINDEXINCREMENT_ENUM_PATCHTYPE1);
    Set(DB_ID_PRINTERINDEXRESET, DB_ID_PRINTERINDEXRESET_ENUM_PATCHTYPE1);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERINDEXINCREMENT), DB_ID_PRINTERINDEXINCREMENT_ENUM_EVERYSHEET);
    Set(DB_ID_PRINTERINDEXINCREMENT, DB_ID_PRINTERINDEXINCREMENT_ENUM_PATCHTYPE1);
    EXPECT_EQ(GetNumber(DB_ID_PRINTERINDEXRESET), DB_ID_PRINTERINDEXRESET_ENUM_NEVER);
}

TEST_F(Imprinter, OffersFullYearsForOlderModels)
{
    for (const DbValueNames& format :
         DbGetSetting(DB_ID_PRINTERDATEFORMAT)->GetLookupRecord()->values) {
        db.Config().EnumDelete("printerdateformat", format.lexicon);
    }
    db.ResetForNewSession();
    db.FixDefaultAll();
    const OsGuard guard(g_dbLock);
    EXPECT_THAT(DbGetSetting(DB_ID_PRINTERDATEFORMAT).GetValueList(),
                testing::UnorderedElementsAre(1, 3, 5, 7, 8));
    for (const char* key : {"printer", "printonimage"}) {
        db.Config().Delete(key);
    }
    db.Config().EnumDelete("printer", "preimagefront");
    db.ResetForNewSession();
    db.FixDefaultAll();
    for (const EDBID id : {DB_ID_PRINTER, DB_ID_PRINTERENABLED, DB_ID_PRINTERFONT,
                           DB_ID_PRINTERDATE, DB_ID_PRINTONIMAGEPOSITIONY}) {
        EXPECT_FALSE(db.IsIdSupported(id)) << id;
    }
}
