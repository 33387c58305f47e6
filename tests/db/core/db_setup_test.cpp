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

class Setup : public testing::TestWithParam<const char*>, public DirectAccessDatabase {
protected:
    Setup() : Setup(GetParam()) {}
    explicit Setup(const char* a_model) : DirectAccessDatabase(a_model) {}

    EOSSTS Send()
    {
        m_deviceTasks.clear();
        m_mirelTasks.clear();
        return db.MakeXmlAll([this] { return StoreMirelTask(); },
                             [this] { return StoreDeviceTask(); });
    }

    // Returns the command of a task, followed by its camera and window.
    static std::string DescribeTask(const std::string& a_task)
    {
        const size_t begin = a_task.find("\t<") + 2;
        std::string title = a_task.substr(begin, a_task.find('>', begin) - begin);
        for (const char* element : {"cameraid", "windowid"}) {
            for (const std::string& value : GetXmlValues(a_task, element)) {
                title += " " + value;
            }
        }
        return title;
    }
    static std::vector<std::string> DescribeTasks(const std::vector<std::string>& a_tasks)
    {
        std::vector<std::string> titles;
        for (const std::string& document : a_tasks) {
            titles.push_back(DescribeTask(document));
        }
        return titles;
    }
    const std::string& FindDeviceTask(const std::string& a_description) const
    {
        static const std::string s_none;
        for (const std::string& document : m_deviceTasks) {
            if (DescribeTask(document) == a_description) {
                return document;
            }
        }
        ADD_FAILURE() << a_description;
        return s_none;
    }

    std::vector<std::string> m_deviceTasks;
    std::vector<std::string> m_mirelTasks;
    std::vector<bool> m_areForFlatbed; // for each task, whether the flatbed was selected
    std::string m_failingCommand;      // command for which the device returns m_failureStatus
    EOSSTS m_failureStatus = OS_STS_SUCCESS;

private:
    // Stores the task. Then overwrites the buffer of the task, as happens if a callback sends a
    // value to the device.
    EOSSTS StoreDeviceTask()
    {
        COsXmlTask& task = *db.GetDbMakeXml();
        m_deviceTasks.push_back(task.GetTaskBuffer());
        m_areForFlatbed.push_back(db.NeedScanFromFlatbed(false));
        task.StartTask(1, 2, nullptr);
        const bool isFailing = DescribeTask(m_deviceTasks.back()).starts_with(m_failingCommand);
        return isFailing ? m_failureStatus : OS_STS_SUCCESS;
    }
    EOSSTS StoreMirelTask()
    {
        m_mirelTasks.push_back(db.GetDbMakeXml()->GetTaskBuffer());
        return OS_STS_SUCCESS;
    }
};

class Setup900 : public Setup {
protected:
    Setup900() : Setup("tav900") {}
};

TEST_P(Setup, SendsEachCameraAndWindowOnce)
{
    TurnOnCameras({DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR});
    SetNumberDirectly(DB_ID_XRESOLUTION, DB_ID_XRESOLUTION_ENUM_300_DPI, DB_BIN_COLOR_REAR);
    ASSERT_EQ(OS_STS_SUCCESS, Send());

    std::vector<std::string> titles = DescribeTasks(m_deviceTasks);
    std::erase_if(titles, [](const std::string& a_title) { // only some models can stamp and sort
        return a_title == "stampconfig" || a_title.starts_with("sort");
    });
    EXPECT_EQ(titles, DescribeTasks(m_mirelTasks));
    ASSERT_EQ(7u, titles.size());
    EXPECT_THAT(std::vector(titles.begin(), titles.end() - 1),
                ElementsAre("setconfig", "createcamera front", "createcamera rear",
                            "windowadd front window_002", "windowadd front window_004",
                            "windowadd rear window_005"));
    EXPECT_THAT(titles.back(), HasSubstr("setwindoworder window_0"));
    EXPECT_THAT(GetXmlValues(m_deviceTasks.back(), "windowid"),
                testing::UnorderedElementsAre("window_002", "window_004", "window_005"));

    // The scanner needs these elements for each image.
    const std::string& rear = FindDeviceTask("windowadd rear window_005");
    EXPECT_THAT(rear, HasSubstr("<windowtype>color</windowtype>"));
    EXPECT_THAT(GetXmlValues(rear, "imageresolutionx"), ElementsAre("300_dpi"));
    for (const char* element :
         {"imageformat", "compressionmode", "imagecroppingmode", "imageoffsetx", "imageoffsety",
          "imagewidth", "imageheight", "findregions", "patchtogglestate"}) {
        EXPECT_EQ(1u, GetXmlValues(rear, element).size()) << element;
    }
    EXPECT_THAT(FindDeviceTask("createcamera rear"),
                HasSubstr("<cameratype>rear</cameratype>\n\t\t<cameraid>rear</cameraid>\n"
                          "\t\t<illumination>led</illumination>"));
    EXPECT_THAT(FindDeviceTask("setconfig"), Not(HasSubstr("timedate")))
        << "the scanner has its clock";
}
INSTANTIATE_TEST_SUITE_P(Models, Setup, testing::Values("tav100", "tav900"));

TEST_F(Setup900, EachWindowHasItsOwnFrame)
{
    TurnOnCameras({DB_BIN_COLOR_FRONT});
    TurnOnCameras({DB_BIN_COLOR_FRONT}, 3);
    db.SetFrameAngle(0, DB_BIN_COLOR_FRONT, 0, 0, 10200, 13200, 0);
    db.SetFrameAngle(3, DB_BIN_COLOR_FRONT, 1200, 2400, 3600, 4800, 10000);
    ASSERT_EQ(OS_STS_SUCCESS, Send());

    const std::string& third = FindDeviceTask("windowadd front window_034");
    EXPECT_THAT(GetXmlValues(third, "imagewidth"), ElementsAre("3600"));
    EXPECT_THAT(GetXmlValues(third, "imageheight"), ElementsAre("4800"));
    EXPECT_THAT(GetXmlValues(third, "imageskewangle"), ElementsAre("10000"));
    EXPECT_THAT(GetXmlValues(FindDeviceTask("windowadd front window_004"), "imagewidth"),
                ElementsAre("10200"));
    EXPECT_THAT(GetXmlValues(m_deviceTasks.back(), "windowid"),
                ElementsAre("window_004", "window_034"));
}

TEST_F(Setup900, AlsoSendsTheWindowThatPatchesSwitchTo)
{
    TurnOnCameras({DB_BIN_COLOR_FRONT});
    SetNumberDirectly(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_BOTHSIDES);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(GetXmlValues(FindDeviceTask("windowadd front window_004"), "patchtogglestate"),
                ElementsAre("on"));
    EXPECT_THAT(GetXmlValues(FindDeviceTask("windowadd front window_002"), "patchtogglestate"),
                ElementsAre("off"));

    const char* pixelType = nullptr;
    EXPECT_TRUE(db.GetNeedSendWindowAdd(DB_BIN_BITONAL_FRONT, DB_ID_WINDOW_ENUM_BASE, &pixelType));
    EXPECT_STREQ("bw", pixelType);
    SetNumberDirectly(DB_ID_TOGGLEPATCH, DB_ID_TOGGLEPATCH_ENUM_DETECTONLY);
    EXPECT_FALSE(db.GetNeedSendWindowAdd(DB_BIN_BITONAL_FRONT, DB_ID_WINDOW_ENUM_BASE, &pixelType));
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(GetXmlValues(m_deviceTasks.back(), "windowid"), ElementsAre("window_004"));
}

TEST_F(Setup900, AFeederAndItsFlatbedEachGetAConfiguration)
{
    db.Config().Add("modeldirectoryflatbed");
    auto& source =
        static_cast<CDbEnum&>(CDbDatum::DbDatumFindQuick(0, DB_ID_PAPERSOURCE, DB_BIN_MACHINE));
    source.AddDefaultItem(DB_ID_PAPERSOURCE_ENUM_FLATBED);
    SetNumberDirectly(DB_ID_PAPERSOURCE, DB_ID_PAPERSOURCE_ENUM_FLATBED);
    TurnOnCameras({DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR});
    ASSERT_EQ(OS_STS_SUCCESS, Send());

    EXPECT_THAT(DescribeTasks(m_mirelTasks),
                ElementsAre("setconfig", "setconfig", "createcamera flatbed",
                            "windowadd flatbed window_004", "setwindoworder window_004"));
    EXPECT_FALSE(m_areForFlatbed[0]);
    EXPECT_TRUE(m_areForFlatbed[1]);

    m_failingCommand = "setconfig";
    m_failureStatus = OS_STS_FAILED;
    EXPECT_EQ(OS_STS_FAILED, Send());
    EXPECT_EQ(1u, m_deviceTasks.size());
    EXPECT_EQ(0, db.GetEdbidFirmwareForceDownload());

    // If an exception ends the scan setup, such as for lack of memory, the selection of the device
    // is reset, too.
    const auto refuse = []() -> EOSSTS { throw std::bad_alloc(); };
    EXPECT_THROW(std::ignore = db.MakeXmlAll(refuse, refuse), std::bad_alloc);
    EXPECT_EQ(0, db.GetEdbidFirmwareForceDownload());
}

TEST_F(Setup900, EndsAfterAFailure)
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
        m_failingCommand = each.command;
        m_failureStatus = each.answer;
        EXPECT_EQ(each.result, Send()) << each.command;
        EXPECT_TRUE(DescribeTask(m_deviceTasks.back()).starts_with(each.command)) << each.command;
    }
    m_failureStatus = OS_STS_SUCCESS;
    TurnOnCameras({});
    EXPECT_EQ(OS_STS_FAILED, Send()) << "nothing would be scanned";
    EXPECT_THAT(DescribeTasks(m_deviceTasks),
                ElementsAre("setconfig", "sortbarcodeenable", "sortmultifeedenable",
                            "sortpatchenable", "sortsizeenable", "stampconfig"));

    CDatabase::SetDbState(DB_STATE_CONFIGONLY);
    EXPECT_EQ(OS_STS_SUCCESS, Send());
    CDatabase::ClearDbState(DB_STATE_CONFIGONLY);
    EXPECT_THAT(DescribeTasks(m_deviceTasks), ElementsAre("setconfig"));
}

TEST_F(Setup900, SendsOnlyTheWindowOfThePreview)
{
    TurnOnCameras({DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR});
    SetNumberDirectly(DB_ID_PREVIEWMODE, DB_ID_PREVIEWMODE_ENUM_TRUE);
    SetNumberDirectly(DB_ID_PREVIEWIMAGEACQUIRE, DB_ID_PREVIEWIMAGEACQUIRE_ENUM_FALSE);
    SetNumberDirectly(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_REARCOLOR_00);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(DescribeTasks(m_mirelTasks),
                ElementsAre("setconfig", "createcamera rear", "windowadd rear window_005",
                            "setwindoworder window_005"));

    // To learn a color, the scanner delivers only the color image. The order of the windows still
    // contains the window for the bitonal image.
    db.GetEcdoCustomSettings()->name = "(none)";
    SetNumberDirectly(DB_ID_WINDOWBIN, DB_ID_WINDOWBIN_ENUM_FRONTCOLOR_00);
    CDatabase::SetDbState(DB_STATE_ECDOLEARNING);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    CDatabase::ClearDbState(DB_STATE_ECDOLEARNING);
    EXPECT_THAT(std::vector(m_mirelTasks.begin(), m_mirelTasks.end() - 1), testing::SizeIs(3));
    EXPECT_THAT(GetXmlValues(m_mirelTasks.back(), "windowid"), testing::Contains("window_002"));
}

TEST_F(Setup900, SendsTheSearchRegionForBarcodes)
{
    for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT}) {
        SetNumberDirectly(DB_ID_BARCODEENABLE, DB_ID_BARCODEENABLE_ENUM_TRUE, bin);
        SetNumberDirectly(DB_ID_BARCODESEARCHAREA, DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT,
                          bin);
    }
    db.SetBarcodeSearchRegion(0, DB_BIN_COLOR_FRONT, 10, 20, 3000, 4000);
    auto& types =
        static_cast<CDbEnum&>(CDbDatum::DbDatumFindQuick(0, DB_ID_BARCODETYPE, DB_BIN_COLOR_FRONT));
    types.DeleteAllCurrentItems();
    types.AddCurrentItem(DB_ID_BARCODETYPE_ENUM_CODE128);
    types.AddCurrentItem(DB_ID_BARCODETYPE_ENUM_EAN8);
    TurnOnCameras({DB_BIN_COLOR_FRONT});
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    const std::string camera = FindDeviceTask("createcamera front");
    EXPECT_THAT(GetXmlValues(camera, "barcodetype"), ElementsAre("code128", "ean8"));
    EXPECT_THAT(camera, HasSubstr("\t\t\t<region>\n"
                                  "\t\t\t\t<imageoffsetx>10</imageoffsetx>\n"
                                  "\t\t\t\t<imageoffsety>20</imageoffsety>\n"
                                  "\t\t\t\t<imagewidth>3000</imagewidth>\n"
                                  "\t\t\t\t<imageheight>4000</imageheight>\n"
                                  "\t\t\t</region>\n"
                                  "\t\t</barcode>\n"));

    // A value without a keyword is left out. The rest of the task is sent.
    SetListDirectly(DB_ID_BARCODETYPE, {DB_ID_BARCODETYPE_ENUM_EAN8, 99}, DB_BIN_COLOR_FRONT);
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(FindDeviceTask("createcamera front"),
                HasSubstr("<barcodetype>ean8</barcodetype>\n\t\t</barcode>\n"));

    ASSERT_EQ(OS_STS_SUCCESS, g_poscfg->Set(OS_CFGSECTION_DSIDENTITY,
                                            OS_CFGTAG_FORCE_BARCODE_SUB_COMMAND_OFF, "1"));
    ASSERT_EQ(OS_STS_SUCCESS, Send());
    EXPECT_THAT(FindDeviceTask("createcamera front"), Not(HasSubstr("<barcode>")));
}

} // namespace
