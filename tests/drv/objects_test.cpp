// Tests of commands that reset settings, add or delete windows, or are passed on to the scanner.

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbtable.h"
#include "tests/support/other_model.h"
#include "tests/support/running_driver.h"
#include "tests/support/set_steps.h"

using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

static std::string Reset(const std::string& a_id) { return "<reset><id>" + a_id + "</id></reset>"; }

TEST(Reset, RestoresDefaultsAndReportsThem)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string before = driver.Get("contrast").GetSettingValue();
    ASSERT_EQ(driver.Set("contrast", "7").Status(), "success");
    const DriverReply one = driver.SendCommands(Reset("contrast"));
    EXPECT_EQ(one.Status(), "success");
    EXPECT_THAT(one.text, HasSubstr("<id>contrast</id>"));
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), before);

    // A reply with all settings is very large, and must be complete.
    ASSERT_EQ(driver.Set("contrast", "7").Status(), "success");
    const size_t tasks = driver.Log().size();
    const DriverReply all = driver.SendCommands("<reset/>");
    EXPECT_EQ(all.Status(), "success");
    EXPECT_LT(400'000u, all.text.size());
    EXPECT_THAT(all.text, testing::EndsWith("</task>\n"));
    EXPECT_EQ(driver.Log().find(" setconfig ", tasks), std::string::npos)
        << "the scanner has them with the next scan";
    EXPECT_EQ(driver.Get("contrast").GetSettingValue(), before);
    EXPECT_LT(driver.Get("contrast").text.size(), 10'000u);

    struct Case {
        const char* id;
        const char* status;
    };
    for (const auto& [id, status] : {
             Case{"profile", "success"},
             Case{"customoverride", "success"},
             Case{"barcodesearchregion", "success"},
             Case{"outputimagecount", "fail"},
             Case{"nonsense", "fail"},
             Case{"deviceserialnumber", "fail"},
         }) {
        EXPECT_EQ(driver.SendCommands(Reset(id)).Status(), status) << id;
    }
}

TEST(Reset, ResetsARegionOnBothSides)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto widths = [&] {
        std::string text;
        for (const char* const tag : {"rearbitonal_00", "frontbitonal_00"}) {
            driver.Set("windowtag", tag);
            text += driver.Get("imagecroppingregion")["imagewidth"] + " ";
        }
        return text;
    };
    ASSERT_EQ(driver.Set("imagecroppingmode", "fixed").Status(), "success");
    const std::string before = widths();
    ASSERT_EQ(driver
                  .SendCommands(
                      "<set><id>imagecroppingregion</id><region><imageoffsetx>600</imageoffsetx>"
                      "<imageoffsety>0</imageoffsety><imagewidth>4800</imagewidth>"
                      "<imageheight>3600</imageheight><imageskewangle>0</imageskewangle></region>"
                      "</set>")
                  .Status(),
              "success");
    EXPECT_EQ(widths(), "4800 4800 ");
    EXPECT_EQ(driver.SendCommands(Reset("imagecroppingregion")).Status(), "success");
    EXPECT_EQ(widths(), before);
}

TEST(Reset, AlsoResetsTheOtherImageType)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    ScriptedDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const char* const step :
         {"contrast=20", "imagecroppingmode=fixed", "region 600 600 4800 3600"}) {
        EXPECT_EQ(driver.ExecuteStep(step), "success");
    }
    for (const char* const id : {"contrast", "imagecroppingregion"}) {
        EXPECT_EQ(driver.SendCommands(Reset(id)).Status(), "success");
    }
    const char* const elements = "contrast imageoffsetx imageoffsety imagewidth imageheight";
    EXPECT_EQ(driver.GetSentWindowValues(elements),
              "002: 0 2100 0 10200 13200; 003: 0 2100 0 10200 13200; ");
    EXPECT_EQ(driver.ExecuteStep("on fc rc"), "success");
    EXPECT_EQ(driver.GetSentWindowValues(elements),
              "004: 0 2100 0 10200 13200; 005: 0 2100 0 10200 13200; ");
    EXPECT_EQ(driver.ExecuteStep("imagepreset=a4"), "success");
    EXPECT_EQ(driver.SendCommands(Reset("imageoffsetx")).Status(), "success");
    EXPECT_EQ(driver.GetSentWindowValues("imageoffsetx"), "004: 2244; 005: 2244; ");
}

TEST(Reset, MakesTheSidesTheSame)
{
    ScriptedDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    for (const char* const step :
         {"sidesdifferent=true", "contrast=5", "windowtag=rearbitonal_00", "contrast=20"}) {
        EXPECT_EQ(driver.ExecuteStep(step), "success");
    }
    EXPECT_EQ(driver.SendCommands(Reset("sidesdifferent")).Status(), "success");
    EXPECT_EQ(driver.GetSentWindowValues("contrast"), "002: 5; 003: 5; ");

    // The selected images stay the same.
    EXPECT_EQ(driver.SelectImages("frontcolor_00,rearcolor_00,rearbitonal_00").Status(), "success");
    EXPECT_EQ(driver.SendCommands(Reset("sidesdifferent")).Status(), "success");
    EXPECT_EQ(driver.GetSentWindowValues("contrast"), "003: 5; 004: 5; 005: 5; ");
    EXPECT_EQ(driver.SelectImages("frontbitonal_00").Status(), "success");
    EXPECT_EQ(driver.ExecuteStep("contrast=10"), "success"); // only of the front
    EXPECT_EQ(driver.SendCommands(Reset("sidesdifferent")).Status(), "success");
    EXPECT_EQ(driver.GetSentWindowValues("contrast"), "002: 10; ");
    EXPECT_EQ(driver.SelectImages("frontbitonal_00,rearbitonal_00").Status(), "success");
    EXPECT_EQ(driver.GetSentWindowValues("contrast"), "002: 10; 003: 10; ");
}

TEST(WindowCommands, CreateAndDeleteWindows)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto create = [&](const std::string& a_camera, const std::string& a_format) {
        return driver.SendCommands("<create><id>window</id><cameratype>" + a_camera +
                                   "</cameratype><imageformat>" + a_format +
                                   "</imageformat></create>");
    };
    const auto destroy = [&](const std::string& a_tags) {
        return driver.SendCommands("<destroy><id>window</id>" + a_tags + "</destroy>").Status();
    };
    EXPECT_EQ(destroy("<windowtag>frontbitonal_00</windowtag>"), "notavailable") << "the only one";
    EXPECT_EQ(create("top", "bw").Status(), "badvalue");

    EXPECT_EQ(create("rear", "gray_8").Status(), "success");
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), "rearcolor_00");
    EXPECT_EQ(driver.Get("imageformat").GetSettingValue(), "gray_8");
    EXPECT_EQ(create("rear", "gray_8").Status(), "success");
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), "rearcolor_01");
    EXPECT_EQ(create("front", "polka dots").Status(), "success") << "of the current kind";
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), "frontcolor_00");

    EXPECT_EQ(destroy("<windowtag>nowhere_01</windowtag>"), "badvalue");
    EXPECT_EQ(destroy("<windowtag>rearcolor_01</windowtag><windowtag>frontbitonal_00</windowtag>"),
              "success");
    EXPECT_EQ(driver.Get("windowtag").GetSettingValue(), "frontbitonal_00");
    EXPECT_EQ(destroy("<windowtag>rearcolor_01</windowtag>"), "notavailable") << "it has gone";

    std::string last;
    for (int i = 0; i < 12 && last.empty(); ++i) {
        const DriverReply reply = create("front", "bw");
        last = reply.Status() == "success" ? "" : reply.Status();
    }
    EXPECT_EQ(last, "nomemory");
}

TEST(DeviceCommands, ArePassedOnUnchanged)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    struct Case {
        const char* command;
        const char* told;
    };
    for (const auto& [command, told] : {
             Case{"<setocpbuttons><button><id>1</id></button></setocpbuttons>",
                  "setocpbuttons success <language>en_usa</language><button><id>1</id></button>"},
             Case{"<sortappconfig><a>1</a></sortappconfig>",
                  "<sortappconfig><a>1</a></sortappconfig>"},
             Case{"<appinput><a>2</a></appinput>", "<appinput><a>2</a></appinput>"},
             Case{"<setupbegin><setupscan>true</setupscan></setupbegin>",
                  "setupbegin success <setupscan>true</setupscan>"},
             Case{"<setupend><cancel>true</cancel></setupend>",
                  "setupend success <cancel>true</cancel>"},
             Case{"<setconsumablemeter><m>3</m></setconsumablemeter>",
                  "setconsumablemeter success <m>3</m>"},
             Case{"<resetconsumablemeter><m>4</m></resetconsumablemeter>",
                  "resetconsumablemeter success <m>4</m>"},
         }) {
        EXPECT_EQ(driver.SendCommands(command).Status(), "success") << command;
        std::string log = driver.Log();
        std::erase_if(log, [](char a_c) { return a_c == '\n' || a_c == '\t'; });
        EXPECT_THAT(log, HasSubstr(told));
    }
    EXPECT_EQ(driver.SendCommands("<getconsumablemeters/>")["feedroller"], "1200");
    driver.ControlSimulator("on setocpbuttons answer busy");
    EXPECT_EQ(driver.SendCommands("<setocpbuttons/>").Status(), "busy");
    ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
    EXPECT_EQ(driver.SendCommands("<appinput><a>5</a></appinput>").Status(), "success")
        << "in a scan";
}

TEST(DeviceCommands, FirmwareUpdatesRefuseOtherCommands)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string begin = "<downloadbegin><datafile><filename>/tmp/f</filename>"
                              "<datasize>12</datasize><dataoffset>3</dataoffset></datafile>"
                              "</downloadbegin>";
    EXPECT_EQ(driver.SendCommands("<downloadrun/>").Status(), "invalidstate");
    EXPECT_EQ(driver.SendCommands("<downloadbegin/>").Status(), "badvalue");
    driver.ControlSimulator("on downloadbegin 1 answer busy");
    EXPECT_EQ(driver.SendCommands(begin).Status(), "busy");
    EXPECT_EQ(driver.Set("contrast", "7").Status(), "success") << "it has not begun";
    for (const char* const end : {"<downloadend/>", "<sessionend/>"}) {
        EXPECT_EQ(driver.SendCommands(begin).Status(), "success");
        EXPECT_THAT(driver.Log(), HasSubstr("<dataoffset>3</dataoffset>"));
        EXPECT_EQ(driver.Set("contrast", "7").Status(), "invalidstate");
        EXPECT_EQ(driver.SendCommands("<downloadrun/>").Status(), "success");
        EXPECT_EQ(driver.SendCommands(end).Status(), "success");
        const std::string log = driver.Log();
        EXPECT_LT(log.rfind(" downloadbegin "), log.rfind(" downloadend "));
        EXPECT_LT(log.rfind(" resourcebegin "), log.rfind(" resourceend "));
    }
}

static std::string FindGraphicPath(const TemporaryRoot& a_tree, const std::string& a_graphic)
{
    for (const fs::directory_entry& file : fs::recursive_directory_iterator(a_tree.Path(""))) {
        if (file.path().parent_path().filename() == "stamps" &&
            file.path().filename() == a_graphic) {
            return file.path();
        }
    }
    return {};
}

TEST(DeviceCommands, AddAndDeleteStampGraphics)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const unsigned char png[] = {0x89, 'P', 'N', 'G', 13,  10, 26, 10,   0,    0,    0,
                                 13,   'I', 'H', 'D', 'R', 0,  0,  0,    1,    0,    0,
                                 0,    1,   1,   0,   0,   0,  0,  0x37, 0x6e, 0xf9, 0x24};
    const std::string file = driver.Tree().Path("seal.png");
    std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(png), sizeof png);
    const auto change = [&](const std::string& a_command, const std::string& a_file) {
        return driver.SendCommands("<" + a_command + "><stampgraphicfilename>" + a_file +
                                   "</stampgraphicfilename></" + a_command + ">");
    };
    ASSERT_EQ(driver.Set("stampgraphic", "on").Status(), "success");
    const DriverReply added = change("stampgraphicadd", file);
    EXPECT_EQ(added.Status(), "success");
    EXPECT_THAT(added.text, Not(HasSubstr("<id>imageformat</id>")));
    const std::string copy = FindGraphicPath(driver.Tree(), "seal.png");
    EXPECT_NE(copy, "");
    EXPECT_EQ(change("stampgraphicadd", "/nowhere.png").Status(), "fail");
    EXPECT_EQ(change("stampgraphicdelete", copy).Status(), "success");
    EXPECT_EQ(FindGraphicPath(driver.Tree(), "seal.png"), "");
}

TEST(Override, IsReadFromAFileAndDeleted)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string file = driver.Tree().Path("override.xml");
    const auto set = [&](const std::string& a_text, size_t a_more = 0) {
        TemporaryRoot::Write(file, a_text);
        return driver
            .SendCommands("<set><id>customoverride</id><datafile><filename>" + file +
                          "</filename><datasize>" + std::to_string(a_text.size() + a_more) +
                          "</datasize><dataoffset>0</dataoffset></datafile></set>")
            .Status();
    };
    EXPECT_EQ(set("<override><documenttype>photo</documenttype><ecdo>(none)</ecdo></override>"),
              "success");
    EXPECT_FALSE(std::ifstream(file).is_open());
    EXPECT_EQ(DbGetDatabase().GetOverride()->documentType, DB_ID_DOCUMENTTYPE_ENUM_PHOTO);
    EXPECT_EQ(set("<override><documenttype>papyrus</documenttype></override>"), "fail");
    EXPECT_EQ(set(""), "fail");
    const auto memory = [] { // peak memory use in kB
        rusage usage = {};
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;
    };
    const long before = memory();
    EXPECT_EQ(set("<override><documenttype>text</documenttype></override>", 2'000'000'000),
              "success");
    EXPECT_LT(memory(), before + 1'000'000) << "for as much as was sent, not as was said";
    EXPECT_EQ(driver.SendCommands(Reset("customoverride")).Status(), "success");
    EXPECT_EQ(DbGetDatabase().GetOverride()->documentType, 0);
}
