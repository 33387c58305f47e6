// Tests of the settings for the feeder, and for sheets that are fed together (multifeeds).

#include "tests/support/model_settings.h"

#include <filesystem>

using testing::ElementsAre;

class Feeder : public ModelSettings {};

TEST_F(Feeder, SendsTheTimeoutForPaper)
{
    Set(DB_ID_TRANSPORTTIMEOUT, 30);
    EXPECT_THAT(GetSentValues("adftimeout"), ElementsAre("30"));
    EXPECT_THAT(GetSentValues("adftimeoutfirstpage"), ElementsAre("30"));
    db.Config().Add("inquiryflatbed");
    db.ResetForNewSession();
    db.FixDefaultAll();
    Set(DB_ID_TRANSPORTTIMEOUT, 30);
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ADFFLATBED);
    EXPECT_THAT(GetSentValues("adftimeoutfirstpage"), ElementsAre("0"))
        << "it may lie on the flatbed";
    Set(DB_ID_ADFTIMEOUTENABLED, DB_ID_ADFTIMEOUTENABLED_ENUM_FALSE);
    EXPECT_EQ(GetAccess(DB_ID_TRANSPORTTIMEOUT), DB_ACCESS_DISABLED);
    EXPECT_EQ(GetAccess(DB_ID_TRANSPORTTIMEOUTRESPONSE), DB_ACCESS_DISABLED);
}

TEST_F(Feeder, OffersOnlyWhatTheModelSupports)
{
    const OsGuard guard(g_dbLock);
    EXPECT_THAT(DbGetSetting(DB_ID_PAPERJAMRESPONSE).GetValueList(), ElementsAre(2, 1))
        << "in the model's order";
    EXPECT_THAT(DbGetSetting(DB_ID_PAPERDESTINATION).GetValueList(), ElementsAre(1, 2, 3));
    db.Config().EnumDelete("paperjamresponse", "stopfeeder");
    db.Config().EnumDelete("paperjamresponse", "endofjob");
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_FALSE(db.IsIdSupported(DB_ID_PAPERJAMRESPONSE));
}

TEST_F(Feeder, KeepsAtLeastOneMultifeedSensorOn)
{
    const EDBID sensors[] = {DB_ID_ULTRASONICSENSORLEFT, DB_ID_ULTRASONICSENSORLEFTCENTER,
                             DB_ID_ULTRASONICSENSORCENTER, DB_ID_ULTRASONICSENSORRIGHTCENTER};
    for (const EDBID sensor : sensors) {
        Set(sensor, DB_ID_ULTRASONICSENSORLEFT_ENUM_FALSE);
    }
    const DbSetting last = DbGetSetting(DB_ID_ULTRASONICSENSORRIGHT);
    EXPECT_EQ(last.Set(DB_ID_ULTRASONICSENSORRIGHT_ENUM_FALSE), DB_STS_BADVALUE);
    EXPECT_EQ(GetAccess(DB_ID_ULTRASONICSENSORZONEHEIGHT), DB_ACCESS_DISABLED);
    EXPECT_EQ(last.Set(DB_ID_ULTRASONICSENSORRIGHT_ENUM_IGNOREZONE), DB_STS_SUCCESS);
    EXPECT_EQ(GetAccess(DB_ID_ULTRASONICSENSORZONEHEIGHT), DB_ACCESS_READWRITE);

    EXPECT_EQ(GetAccess(DB_ID_MULTIFEEDSOUND), DB_ACCESS_READWRITE);
    Set(DB_ID_ULTRASONICSENSITIVITY, DB_ID_ULTRASONICSENSITIVITY_ENUM_NONE);
    EXPECT_EQ(GetAccess(DB_ID_ULTRASONICSENSORZONEHEIGHT), DB_ACCESS_DISABLED);
    EXPECT_EQ(GetAccess(DB_ID_MULTIFEEDSOUND), DB_ACCESS_DISABLED);
    EXPECT_EQ(GetAccess(DB_ID_MULTIFEEDRESPONSE), DB_ACCESS_DISABLED);
    Set(DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_MULTIFEEDLENGTHENABLED_ENUM_TRUE);
    EXPECT_EQ(GetAccess(DB_ID_MULTIFEEDSOUND), DB_ACCESS_READWRITE);
}

// Users can choose any sound file. The driver uses a copy in its own folder.
TEST_F(Feeder, CopiesTheSoundForMultifeeds)
{
    const DbSetting sound = DbGetSetting(DB_ID_MULTIFEEDSOUND);
    const std::string before = sound.GetString();
    for (const char* name : {"", "nosuch.wav", "/no/such.wav"}) {
        EXPECT_EQ(sound.Set(std::string(name)), DB_STS_BADVALUE) << name;
    }
    EXPECT_EQ(sound.GetString(), before);

    const std::string own = Tree().Path("ding.wav");
    TemporaryRoot::Write(own, "ding");
    ASSERT_EQ(sound.Set(own), DB_STS_SUCCESS);
    const std::string kept = sound.GetString();
    EXPECT_NE(kept, own);
    EXPECT_TRUE(kept.ends_with("/sounds/ding.wav")) << kept;
    EXPECT_EQ(TemporaryRoot::Read(kept), "ding");

    // The user can also choose the copy itself, by another path or only by its name. The copy must
    // not be deleted then.
    const std::string link = Tree().Path("link.wav");
    std::filesystem::create_symlink(kept, link);
    const std::string folder = std::filesystem::path(kept).parent_path();
    for (const std::string& name : {folder + "/../sounds/ding.wav", std::string("ding.wav")}) {
        EXPECT_EQ(sound.Set(name), DB_STS_SUCCESS) << name;
        EXPECT_EQ(sound.GetString(), kept);
        EXPECT_EQ(TemporaryRoot::Read(kept), "ding") << name;
    }
    EXPECT_EQ(sound.Set(link), DB_STS_SUCCESS);
    EXPECT_EQ(TemporaryRoot::Read(kept), "ding");

    // The default sound is the same in each session.
    db.ResetForNewSession();
    db.FixDefaultAll();
    const std::string first = sound.GetString(DbValueKind::DEFAULT);
    db.ResetForNewSession();
    db.FixDefaultAll();
    EXPECT_EQ(sound.GetString(DbValueKind::DEFAULT), first);
}
