// Tests of the settings for the feeder, and for sheets that are fed together (multifeeds).

#include "tests/support/model_settings.h"

#include <filesystem>

using testing::ElementsAre;

class Feeder : public ModelSettings {};

TEST_F(Feeder, WaitsForPaperAsLongAsItIsTold)
{
    Set(DB_ID_TRANSPORTTIMEOUT, 30);
    EXPECT_THAT(Sent("adftimeout"), ElementsAre("30"));
    EXPECT_THAT(Sent("adftimeoutfirstpage"), ElementsAre("30"));
    db.Config().Add("inquiryflatbed");
    db.StartOver();
    db.FixDefaultAll();
    Set(DB_ID_TRANSPORTTIMEOUT, 30);
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ADFFLATBED);
    EXPECT_THAT(Sent("adftimeoutfirstpage"), ElementsAre("0")) << "it may lie on the flatbed";
    Set(DB_ID_ADFTIMEOUTENABLED, DB_ID_ADFTIMEOUTENABLED_ENUM_FALSE);
    EXPECT_EQ(Access(DB_ID_TRANSPORTTIMEOUT), DB_ACCESS_DISABLED);
    EXPECT_EQ(Access(DB_ID_TRANSPORTTIMEOUTRESPONSE), DB_ACCESS_DISABLED);
}

TEST_F(Feeder, OffersWhatTheModelLists)
{
    const OsGuard guard(g_dbLock);
    EXPECT_THAT(DbAt(DB_ID_PAPERJAMRESPONSE).List(), ElementsAre(2, 1)) << "in the model's order";
    EXPECT_THAT(DbAt(DB_ID_PAPERDESTINATION).List(), ElementsAre(1, 2, 3));
    db.Config().EnumDelete("paperjamresponse", "stopfeeder");
    db.Config().EnumDelete("paperjamresponse", "endofjob");
    db.StartOver();
    db.FixDefaultAll();
    EXPECT_FALSE(db.IsIdSupported(DB_ID_PAPERJAMRESPONSE));
}

TEST_F(Feeder, HearsMultifeedsWithOneSensorAtLeast)
{
    const EDBID sensors[] = {DB_ID_ULTRASONICSENSORLEFT, DB_ID_ULTRASONICSENSORLEFTCENTER,
                             DB_ID_ULTRASONICSENSORCENTER, DB_ID_ULTRASONICSENSORRIGHTCENTER};
    for (const EDBID sensor : sensors) {
        Set(sensor, DB_ID_ULTRASONICSENSORLEFT_ENUM_FALSE);
    }
    const DbSetting last = DbAt(DB_ID_ULTRASONICSENSORRIGHT);
    EXPECT_EQ(last.Set(DB_ID_ULTRASONICSENSORRIGHT_ENUM_FALSE), DB_STS_BADVALUE);
    EXPECT_EQ(Access(DB_ID_ULTRASONICSENSORZONEHEIGHT), DB_ACCESS_DISABLED);
    EXPECT_EQ(last.Set(DB_ID_ULTRASONICSENSORRIGHT_ENUM_IGNOREZONE), DB_STS_SUCCESS);
    EXPECT_EQ(Access(DB_ID_ULTRASONICSENSORZONEHEIGHT), DB_ACCESS_READWRITE);

    EXPECT_EQ(Access(DB_ID_MULTIFEEDSOUND), DB_ACCESS_READWRITE);
    Set(DB_ID_ULTRASONICSENSITIVITY, DB_ID_ULTRASONICSENSITIVITY_ENUM_NONE);
    EXPECT_EQ(Access(DB_ID_ULTRASONICSENSORZONEHEIGHT), DB_ACCESS_DISABLED);
    EXPECT_EQ(Access(DB_ID_MULTIFEEDSOUND), DB_ACCESS_DISABLED);
    EXPECT_EQ(Access(DB_ID_MULTIFEEDRESPONSE), DB_ACCESS_DISABLED);
    Set(DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_MULTIFEEDLENGTHENABLED_ENUM_TRUE);
    EXPECT_EQ(Access(DB_ID_MULTIFEEDSOUND), DB_ACCESS_READWRITE);
}

// Users can choose any sound file. The driver uses a copy in its own folder.
TEST_F(Feeder, KeepsTheSoundForMultifeeds)
{
    const DbSetting sound = DbAt(DB_ID_MULTIFEEDSOUND);
    const std::string before = sound.Text();
    for (const char* name : {"", "nosuch.wav", "/no/such.wav"}) {
        EXPECT_EQ(sound.Set(std::string(name)), DB_STS_BADVALUE) << name;
    }
    EXPECT_EQ(sound.Text(), before);

    const std::string own = Tree().Path("ding.wav");
    InstalledTree::Write(own, "ding");
    ASSERT_EQ(sound.Set(own), DB_STS_SUCCESS);
    const std::string kept = sound.Text();
    EXPECT_NE(kept, own);
    EXPECT_TRUE(kept.ends_with("/sounds/ding.wav")) << kept;
    EXPECT_EQ(InstalledTree::Read(kept), "ding");

    // The user can also choose the copy itself, by another path or only by its name. The copy must
    // not be deleted then.
    const std::string link = Tree().Path("link.wav");
    std::filesystem::create_symlink(kept, link);
    const std::string folder = std::filesystem::path(kept).parent_path();
    for (const std::string& name : {folder + "/../sounds/ding.wav", std::string("ding.wav")}) {
        EXPECT_EQ(sound.Set(name), DB_STS_SUCCESS) << name;
        EXPECT_EQ(sound.Text(), kept);
        EXPECT_EQ(InstalledTree::Read(kept), "ding") << name;
    }
    EXPECT_EQ(sound.Set(link), DB_STS_SUCCESS);
    EXPECT_EQ(InstalledTree::Read(kept), "ding");

    // The default sound is the same in each session.
    db.StartOver();
    db.FixDefaultAll();
    const std::string first = sound.Text(DbOf::DEFAULT);
    db.StartOver();
    db.FixDefaultAll();
    EXPECT_EQ(sound.Text(DbOf::DEFAULT), first);
}
