// Tests of the reports for the settings window, and of the changes that require a new preview. No
// window is opened.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "dev/dev_cdev.h"
#include "drv/window/drv_cstamp.h"
#include "drv/window/drv_uireports.h"
#include "drv/window/drv_uisetpreview.h"
#include "tests/support/model_settings.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

class UiSettings : public ModelSettings {
protected:
    CDev device{&db};
    CDrvUiReports reports{db, device};
    CStamp stamps;
};

} // namespace

TEST_F(UiSettings, ReportsContainTheCurrentCameraAndTheMachine)
{
    EXPECT_THAT(reports.ReportValues(), HasSubstr("<reportvalues>\n\t</reportvalues>"));
    EXPECT_THAT(reports.CreateFullReport(), Not(HasSubstr("<reportallcamerawindowvalues>")));

    reports.RegisterSettingsToReport(
        {"papersource", "contrast", "nonsense", "imageheight", "windowtag"});
    const std::string all = reports.CreateFullReport();
    EXPECT_THAT(GetXmlValues(reports.ReportUnknownSettingKeywords(), "id"),
                ElementsAre("nonsense"));
    EXPECT_THAT(GetXmlValues(reports.ReportValues(), "id"),
                ElementsAre("contrast", "imageheight", "papersource", "windowtag"));
    EXPECT_THAT(all, HasSubstr("<text><![CDATA["));
    EXPECT_THAT(all, HasSubstr("<id>imageheight</id>\n\t\t<rangemin>"));
    EXPECT_THAT(all,
                HasSubstr("<rangemax>" + std::to_string(GetNumber(DB_ID_PHYSICALHEIGHTADJUST)) +
                          "</rangemax>"))
        << "the sheet";
    EXPECT_THAT(all, HasSubstr("<windowid>")) << "since the window shows it";
    EXPECT_THAT(GetXmlValues(reports.ReportValuesForAllCameras(DB_ID_BACKGROUND), "cameratype"),
                ElementsAre("front", "rear", "front", "rear"));

    const std::string some = reports.CreateFullReportForSettings({"XRESOLUTION", "nothing"});
    EXPECT_THAT(some, HasSubstr("<id>imageresolutionx</id>"));
    EXPECT_THAT(some, Not(HasSubstr("<id>contrast</id>")));
    EXPECT_THAT(GetXmlValues(reports.ReportUnknownSettingKeywords(), "id"), ElementsAre("nothing"));
    reports.RegisterSettingsToReport({"contrast"});
    EXPECT_THAT(reports.ReportUnknownSettingKeywords(), IsEmpty());
}

TEST_F(UiSettings, OnlyChangedValuesAreReported)
{
    reports.RegisterSettingsToReport({"papersource", "contrast"});
    const EDBBIN current = DbGetBin(db.GetWindowBin());
    Set(DB_ID_CONTRAST, 7, DbGetCameraForOtherTypeAndSide(current));
    EXPECT_THAT(reports.ReportValueChanges(), IsEmpty()) << "of a camera that nobody looks at";
    Set(DB_ID_CONTRAST, 7, current);
    Set(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_ELEVATOR100);
    Set(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_300_DPI, current);
    const std::string changes = reports.ReportValueChanges();
    EXPECT_THAT(GetXmlValues(changes, "id"), ElementsAre("papersource", "contrast"));
    EXPECT_THAT(GetXmlValues(changes, "reportvalues").size(), 2u) << "each has an element";
    db.NotifyResetAll();
    EXPECT_THAT(reports.ReportAllChanges(), IsEmpty());
}

// The report about all settings can be of any length.
TEST_F(UiSettings, ReportsAreNeverTruncated)
{
    std::vector<std::string> words;
    for (int id = 1; id < DB_ID_LAST; ++id) {
        if (const DbLookup2* const record = db.LookupEdbid(id); record != nullptr) {
            words.emplace_back(record->lexicon);
        }
    }
    for (int i = 0; i < 20'000; ++i) {
        words.push_back("nonsense" + std::to_string(i));
    }
    reports.RegisterSettingsToReport(words);
    EXPECT_GE(GetXmlValues(reports.ReportUnknownSettingKeywords(), "id").size(), 20'000u);
    EXPECT_THAT(reports.CreateFullReport(), testing::EndsWith("</reportwindowlist>\n"));
}

TEST_F(UiSettings, RequestANewPreviewIfItWouldDiffer)
{
    struct Case {
        EDBID id;
        int value;
        bool isFollowed; // the preview is updated automatically
        bool isHigh;
        bool isScan;
        bool isQuestion;
    };
    SetNumberDirectly(DB_ID_PREVIEWMODE, DB_ID_PREVIEWMODE_ENUM_TRUE);
    SetNumberDirectly(DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_TRANSPORT,
                      DbGetBin(db.GetWindowBin()));
    stamps.RememberText();
    for (const Case& one : std::initializer_list<Case>{
             {DB_ID_DOCUMENTTYPE, 1, true, false, true, true},
             {DB_ID_DOCUMENTTYPE, 1, false, false, true, true},
             {DB_ID_CONTRAST, 1, true, false, true, false},
             {DB_ID_CONTRAST, 1, false, false, true, true},
             {DB_ID_BLANKPAGEMODE, DB_ID_BLANKPAGEMODE_ENUM_CONTENT, true, false, true, false},
             {DB_ID_BLANKPAGEMODE, DB_ID_BLANKPAGEMODE_ENUM_CONTENT, false, false, false, false},
             {DB_ID_BLANKPAGEMODE, DB_ID_BLANKPAGEMODE_ENUM_SIZE, true, false, false, false},
             {DB_ID_XRESOLUTION, 3, true, false, false, false},
             {DB_ID_XRESOLUTION, 3, true, true, true, true},
             {DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_CONTINUOUS, true, false, false, false},
             {DB_ID_CROPPINGMODE, DB_ID_CROPPINGMODE_ENUM_PHOTO, true, false, true, false},
             {DB_ID_FORCEPREVIEWRESCAN, DB_ID_FORCEPREVIEWRESCAN_ENUM_ON, true, false, true, true},
             {DB_ID_FORCEPREVIEWRESCAN, DB_ID_FORCEPREVIEWRESCAN_ENUM_STAMP, true, false, false,
              false},
             {DB_ID_IMAGEFORMAT, 1, true, true, true, true},
             {DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00, true, false, true, false},
             {DB_ID_PAPERDESTINATION, 1, false, true, false, false},
         }) {
        SetNumberDirectly(DB_ID_PREVIEWUPDATE, one.isFollowed ? DB_ID_PREVIEWUPDATE_ENUM_TRUE
                                                              : DB_ID_PREVIEWUPDATE_ENUM_FALSE);
        SetNumberDirectly(DB_ID_PREVIEWQUALITY, one.isHigh ? DB_ID_PREVIEWQUALITY_ENUM_HIGH
                                                           : DB_ID_PREVIEWQUALITY_ENUM_NORMAL);
        CDrvUiPreview::PendingUpdate wanted;
        const DbSetting setting = DbGetSetting(one.id);
        DrvUiAddPreviewUpdateIfNeeded(db, stamps, setting, one.value, &wanted);
        EXPECT_EQ(wanted.needsScan, one.isScan) << setting->GetName() << " " << one.value;
        EXPECT_EQ(wanted.asksUser, one.isQuestion) << setting->GetName() << " " << one.value;
    }
    db.SetScanSource(DB_SCANSOURCE_FLATBED);
    CDrvUiPreview::PendingUpdate wanted;
    SetNumberDirectly(DB_ID_PREVIEWQUALITY, DB_ID_PREVIEWQUALITY_ENUM_NORMAL);
    DrvUiAddPreviewUpdateIfNeeded(db, stamps, DbGetSetting(DB_ID_WINDOWBIN),
                                  DB_ID_WINDOWBIN_ENUM_REARCOLOR_00, &wanted);
    EXPECT_TRUE(wanted.asksUser) << "somebody has to turn the sheet over";
}

TEST_F(UiSettings, RestoresStampSettings)
{
    Set(DB_ID_STAMPTEXT, DB_ID_STAMPTEXT_ENUM_ON);
    stamps.RestoreText(); // does nothing, because no text was stored
    const auto text = [](EDBID a_id) { return DbGetSetting(a_id).GetString(); };
    ASSERT_EQ(DbGetSetting(DB_ID_STAMPTEXTMESSAGE1).Set("first"), DB_STS_SUCCESS);
    stamps.RememberText();
    EXPECT_FALSE(stamps.CheckIfValuesChanged());
    ASSERT_EQ(DbGetSetting(DB_ID_STAMPTEXTMESSAGE1).Set("second"), DB_STS_SUCCESS);
    ASSERT_EQ(DbGetSetting(DB_ID_STAMPTEXTMESSAGE3).Set("abc"), DB_STS_SUCCESS);
    Set(DB_ID_STAMPTEXTINDEXDIGITS, 5);
    EXPECT_TRUE(stamps.CheckIfValuesChanged());
    stamps.RestoreText();
    EXPECT_EQ(text(DB_ID_STAMPTEXTMESSAGE1), "first");
    EXPECT_EQ(text(DB_ID_STAMPTEXTMESSAGE3), "");
    EXPECT_FALSE(stamps.CheckIfValuesChanged());
}
