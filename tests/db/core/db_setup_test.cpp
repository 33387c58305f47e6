// Tests of the scan setup: the tasks that the device library and the imaging component receive.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/placed_values.h"
#include "tests/support/xml_values.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

namespace {

class Setup : public testing::TestWithParam<const char*>, public PlacedValues {
protected:
    Setup() : Setup(GetParam()) {}
    explicit Setup(const char* a_model) : PlacedValues(a_model) {}

    EOSSTS Send()
    {
        m_toDevice.clear();
        m_toImaging.clear();
        return db.MakeXmlAll([this] { return ToImaging(); }, [this] { return ToDevice(); });
    }

    // Returns the command of a task, followed by its camera and window.
    static std::string Title(const std::string& a_document)
    {
        const size_t begin = a_document.find("\t<") + 2;
        std::string title = a_document.substr(begin, a_document.find('>', begin) - begin);
        for (const char* element : {"cameraid", "windowid"}) {
            for (const std::string& value : XmlValues(a_document, element)) {
                title += " " + value;
            }
        }
        return title;
    }
    static std::vector<std::string> Titles(const std::vector<std::string>& a_documents)
    {
        std::vector<std::string> titles;
        for (const std::string& document : a_documents) {
            titles.push_back(Title(document));
        }
        return titles;
    }
    const std::string& Document(const std::string& a_title) const
    {
        static const std::string s_none;
        for (const std::string& document : m_toDevice) {
            if (Title(document) == a_title) {
                return document;
            }
        }
        ADD_FAILURE() << a_title;
        return s_none;
    }

    std::vector<std::string> m_toDevice;
    std::vector<std::string> m_toImaging;
    std::vector<bool> m_flatbeds; // for each task, whether the flatbed was selected
    std::string m_failing;        // command for which the device returns m_answer
    EOSSTS m_answer = OS_STS_SUCCESS;

private:
    // Stores the task. Then overwrites the buffer of the task, as happens if a callback sends a
    // value to the device.
    EOSSTS ToDevice()
    {
        COsXmlTask& task = *db.GetDbMakeXml();
        m_toDevice.push_back(task.GetTaskBuffer());
        m_flatbeds.push_back(db.NeedScanFromFlatbed(false));
        task.StartTask(1, 2, nullptr);
        const bool isFailing = Title(m_toDevice.back()).starts_with(m_failing);
        return isFailing ? m_answer : OS_STS_SUCCESS;
    }
    EOSSTS ToImaging()
    {
        m_toImaging.push_back(db.GetDbMakeXml()->GetTaskBuffer());
        return OS_STS_SUCCESS;
    }
};

class Setup900 : public Setup {
protected:
    Setup900() : Setup("tav900") {}
};

TEST_P(Setup, EveryPartOfAScanIsDescribedOnce)
{
    TurnOn({DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR});
    Put(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_300_DPI, DB_BIN_COLOR_REAR);
    ASSERT_EQ(OS_STS_SUCCESS, Send());

    std::vector<std::string> titles = Titles(m_toDevice);
    std::erase_if(titles, [](const std::string& a_title) { // only some models can stamp and sort
        return a_title == "stampconfig" || a_title.starts_with("sort");
    });
    EXPECT_EQ(titles, Titles(m_toImaging));
    ASSERT_EQ(7u, titles.size());
    EXPECT_THAT(std::vector(titles.begin(), titles.end() - 1),
                ElementsAre("setconfig", "createcamera front", "createcamera rear",
                            "windowadd front window_002", "windowadd front window_004",
                            "windowadd rear window_005"));
    EXPECT_THAT(titles.back(), HasSubstr("setwindoworder window_0"));
    EXPECT_THAT(XmlValues(m_toDevice.back(), "windowid"),
                testing::UnorderedElementsAre("window_002", "window_004", "window_005"));

    // The scanner needs these elements for each image.
    const std::string& rear = Document("windowadd rear window_005");
    EXPECT_THAT(rear, HasSubstr("<windowtype>color</windowtype>"));
    EXPECT_THAT(XmlValues(rear, "imageresolutionx"), ElementsAre("300_dpi"));
    for (const char* element :
         {"imageformat", "compressionmode", "imagecroppingmode", "imageoffsetx", "imageoffsety",
          "imagewidth", "imageheight", "findregions", "patchtogglestate"}) {
        EXPECT_EQ(1u, XmlValues(rear, element).size()) << element;
    }
    EXPECT_THAT(Document("createcamera rear"),
                HasSubstr("<cameratype>rear</cameratype>\n\t\t<cameraid>rear</cameraid>\n"
                          "\t\t<illumination>led</illumination>"));
    EXPECT_THAT(Document("setconfig"), Not(HasSubstr("timedate"))) << "the scanner has its clock";
}
INSTANTIATE_TEST_SUITE_P(Models, Setup, testing::Values("tav100", "tav900"));

TEST_F(Setup900, EachWindowHasItsOwnFrame)
{
    TurnOn({DB_BIN_COLOR_FRONT});
    TurnOn({DB_BIN_COLOR_FRONT}, 3);
    db.SetFrameAngle(0, DB_BIN_COLOR_FRONT, 0, 0, 10200, 13200, 0);
    db.SetFrameAngle(3, DB_BIN_COLOR_FRONT, 1200, 2400, 3600, 4800, 10000);
    ASSERT_EQ(OS_STS_SUCCESS, Send());

    const std::string& third = Document("windowadd front window_034");
    EXPECT_THAT(XmlValues(third, "imagewidth"), ElementsAre("3600"));
    EXPECT_THAT(XmlValues(third, "imageheight"), ElementsAre("4800"));
    EXPECT_THAT(XmlValues(third, "imageskewangle"), ElementsAre("10000"));
    EXPECT_THAT(XmlValues(Document("windowadd front window_004"), "imagewidth"),
                ElementsAre("10200"));
    EXPECT_THAT(XmlValues(m_toDevice.back(), "windowid"), ElementsAre("window_004", "window_034"));
}

TEST_F(Setup900, TheScannerMaySwitchToTheOtherImage)
{
    TurnOn({DB_BIN_COLOR_FRONT});
    Put(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(XmlValues(Document("windowadd front window_004"), "patchtogglestate"),
                ElementsAre("on"));
    EXPECT_THAT(XmlValues(Document("windowadd front window_002"), "patchtogglestate"),
                ElementsAre("off"));

    const char* pixelType = nullptr;
    EXPECT_TRUE(db.GetNeedSendWindowAdd(DB_BIN_BITONAL_FRONT, DB_ID_WINDOW_ENUM_BASE, &pixelType));
    EXPECT_STREQ("bw", pixelType);
    Put(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_DETECTONLY);
    EXPECT_FALSE(db.GetNeedSendWindowAdd(DB_BIN_BITONAL_FRONT, DB_ID_WINDOW_ENUM_BASE, &pixelType));
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(XmlValues(m_toDevice.back(), "windowid"), ElementsAre("window_004"));
}

TEST_F(Setup900, AFeederAndItsFlatbedEachGetAConfiguration)
{
    db.Config().Add("modeldirectoryflatbed");
    auto& source =
        static_cast<CDbEnum&>(CDbDatum::DbDatumFindQuick(0, DB_ID_PAPERSOURCE, DB_BIN_MACHINE));
    source.AddDefaultItem(DB_ID_PAPERSOURCE_ENUM_FLATBED);
    Put(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_FLATBED);
    TurnOn({DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR});
    ASSERT_EQ(OS_STS_SUCCESS, Send());

    EXPECT_THAT(Titles(m_toImaging),
                ElementsAre("setconfig", "setconfig", "createcamera flatbed",
                            "windowadd flatbed window_004", "setwindoworder window_004"));
    EXPECT_FALSE(m_flatbeds[0]);
    EXPECT_TRUE(m_flatbeds[1]);

    m_failing = "setconfig";
    m_answer = OS_STS_FAILED;
    EXPECT_EQ(OS_STS_FAILED, Send());
    EXPECT_EQ(1u, m_toDevice.size());
    EXPECT_EQ(0, db.GetEdbidFirmwareForceDownload());

    // If an exception ends the scan setup, such as for lack of memory, the selection of the device
    // is reset, too.
    const auto refuse = []() -> EOSSTS { throw std::bad_alloc(); };
    EXPECT_THROW(std::ignore = db.MakeXmlAll(refuse, refuse), std::bad_alloc);
    EXPECT_EQ(0, db.GetEdbidFirmwareForceDownload());
}

TEST_F(Setup900, AFailureEndsIt)
{
    const struct {
        const char* command;
        EOSSTS answer;
        EOSSTS result;
    } cases[] = {
        {"setconfig", OS_STS_DISCONNECTED, OS_STS_OFFLINE},
        {"setconfig", OS_STS_BUSY, OS_STS_FAILED},
        {"stampconfig", OS_STS_DISCONNECTED, OS_STS_OFFLINE},
        {"createcamera", OS_STS_DISCONNECTED, OS_STS_FAILED},
        {"windowadd", OS_STS_DISCONNECTED, OS_STS_FAILED},
        {"setwindoworder", OS_STS_FAILED, OS_STS_FAILED},
    };
    for (const auto& each : cases) {
        m_failing = each.command;
        m_answer = each.answer;
        EXPECT_EQ(each.result, Send()) << each.command;
        EXPECT_TRUE(Title(m_toDevice.back()).starts_with(each.command)) << each.command;
    }
    m_answer = OS_STS_SUCCESS;
    TurnOn({});
    EXPECT_EQ(OS_STS_FAILED, Send()) << "nothing would be scanned";
    EXPECT_THAT(Titles(m_toDevice),
                ElementsAre("setconfig", "sortbarcodeenable", "sortmultifeedenable",
                            "sortpatchenable", "sortsizeenable", "stampconfig"));

    CDatabase::SetDbState(DB_STATE_CONFIGONLY);
    EXPECT_EQ(OS_STS_SUCCESS, Send());
    CDatabase::ClearDbState(DB_STATE_CONFIGONLY);
    EXPECT_THAT(Titles(m_toDevice), ElementsAre("setconfig"));
}

TEST_F(Setup900, APreviewBringsTheImageThatIsShown)
{
    TurnOn({DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR});
    Put(DB_ID_PREVIEWMODE, DB_ID_PREVIEWMODE_ENUM_TRUE);
    Put(DB_ID_PREVIEWIMAGEACQUIRE, DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE);
    Put(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(Titles(m_toImaging),
                ElementsAre("setconfig", "createcamera rear", "windowadd rear window_005",
                            "setwindoworder window_005"));

    // To learn a color, the scanner delivers only the color image. The order of the windows still
    // contains the window for the bitonal image.
    db.GetEcdoCustomSettings()->name = "(none)";
    Put(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
    CDatabase::SetDbState(DB_STATE_ECDOLEARNING);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    CDatabase::ClearDbState(DB_STATE_ECDOLEARNING);
    EXPECT_THAT(std::vector(m_toImaging.begin(), m_toImaging.end() - 1), testing::SizeIs(3));
    EXPECT_THAT(XmlValues(m_toImaging.back(), "windowid"), testing::Contains("window_002"));
}

TEST_F(Setup900, BarcodesAreLookedForInARegion)
{
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT}) {
        Put(DB_ID_BARCODEENABLE, DB_ID_BARCODEENABLE_ENUM_TRUE, bin);
        Put(DB_ID_BARCODESEARCHAREA, DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT, bin);
    }
    db.SetBarcodeSearchRegion(0, DB_BIN_COLOR_FRONT, 10, 20, 3000, 4000);
    auto& types =
        static_cast<CDbEnum&>(CDbDatum::DbDatumFindQuick(0, DB_ID_BARCODETYPE, DB_BIN_COLOR_FRONT));
    types.DeleteAllCurrentItems();
    types.AddCurrentItem(DB_ID_BARCODETYPE_ENUM_CODE128);
    types.AddCurrentItem(DB_ID_BARCODETYPE_ENUM_EAN8);
    TurnOn({DB_BIN_COLOR_FRONT});
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    const std::string camera = Document("createcamera front");
    EXPECT_THAT(XmlValues(camera, "barcodetype"), ElementsAre("code128", "ean8"));
    EXPECT_THAT(camera, HasSubstr("\t\t\t<region>\n"
                                  "\t\t\t\t<imageoffsetx>10</imageoffsetx>\n"
                                  "\t\t\t\t<imageoffsety>20</imageoffsety>\n"
                                  "\t\t\t\t<imagewidth>3000</imagewidth>\n"
                                  "\t\t\t\t<imageheight>4000</imageheight>\n"
                                  "\t\t\t</region>\n"
                                  "\t\t</barcode>\n"));

    // A value without a keyword is left out. The rest of the task is sent.
    PutList(DB_ID_BARCODETYPE, {DB_ID_BARCODETYPE_ENUM_EAN8, 99}, DB_BIN_COLOR_FRONT);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(Document("createcamera front"),
                HasSubstr("<barcodetype>ean8</barcodetype>\n\t\t</barcode>\n"));

    ASSERT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                            OS_CFGTAG_FORCE_BARCODE_SUB_COMMAND_OFF, "1"));
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(Document("createcamera front"), Not(HasSubstr("<barcode>")));
}

} // namespace
