// Tests of TWAIN Direct tasks, which change settings. Tasks and replies are in JSON.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "db/values/db_cdbenum.h"
#include "dev/dev_cdev.h"
#include "drv/twaindirect/drv_cprocessswordtask.h"
#include "drv/twaindirect/drv_twaindirectmetadata.h"
#include "os/config/os_coscfg.h"
#include "tests/support/damage.h"
#include "tests/support/loaded_database.h"
#include "tests/support/other_model.h"
#include "tests/support/pdf_encoder.h"
#include "tests/support/running_driver.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

namespace {

class TwainDirect : public testing::Test, public LoadedDatabase {
protected:
    TwainDirect() : LoadedDatabase("tav900") {}

    std::string ExecuteTask(const std::string& a_json)
    {
        CProcessSwordTask task(db);
        encryptionProfile.clear();
        isDone = task.Deserialize(a_json.c_str()) && task.ProcessAndRun(&encryptionProfile);
        return task.GetTaskReply();
    }

    std::string encryptionProfile;
    bool isDone = false;
};

std::string CreateTask(const std::string& a_actions)
{
    return R"({"actions":[)" + a_actions + "]}";
}
std::string CreateConfigureAction(const std::string& a_streams, const std::string& a_more = "")
{
    return R"({"action":"configure",)" + a_more + R"("streams":[)" + a_streams + "]}";
}
std::string CreateStream(const std::string& a_source, const std::string& a_format,
                         const std::string& a_attributes = "",
                         const std::string& a_exception = "ignore")
{
    return R"({"exception":")" + a_exception + R"(","sources":[{"source":")" + a_source +
           R"(","pixelFormats":[{"pixelFormat":")" + a_format + R"(","attributes":[)" +
           a_attributes + "]}]}]}";
}
std::string CreateAttribute(const std::string& a_name, const std::string& a_values)
{
    std::string values = a_values;
    for (size_t comma = values.find(','); comma != values.npos;
         comma = values.find(',', comma + 5)) {
        values.replace(comma, 1, R"(},{"value":)");
    }
    return R"({"attribute":")" + a_name + R"(","values":[{"value":)" + values + "}]}";
}
std::string CreateFailureResult(const std::string& a_code, const std::string& a_key,
                                const std::string& a_action = "configure")
{
    return R"({"action":")" + a_action + R"(","results":{"success":false,"code":")" + a_code +
           R"(","jsonKey":")" + a_key + R"("}})";
}
const std::string s_nothing = R"({"actions":[{"action":"","results":{"success":true}}]})";

} // namespace

TEST_F(TwainDirect, RepliesToEveryTask)
{
    const std::string color = CreateStream("any", "rgb24", CreateAttribute("resolution", "300"));
    const std::string unknown = CreateAttribute("shoeSize", "46");
    const std::string applied =
        R"("sources":[{"source":"any","name":"source0","pixelFormats":[{"pixelFormat":"rgb24",)"
        R"("name":"pixelFormat0","attributes":[{"attribute":"resolution","values":[{"value":300}]}])"
        "}]}]}";
    const std::string success = R"({"action":"configure","results":{"success":true},"streams":[)";
    const std::string id =
        COsCfg::GetText(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_TWAIN_DIRECT_VENDOR_ID);
    struct Case {
        std::string task;
        std::string reply;
    };
    for (const auto& [task, reply] : {
             Case{"{}", s_nothing},
             Case{R"({"actions":[]})", s_nothing},
             Case{R"({"actions":{}})",
                  CreateTask(CreateFailureResult("invalidTask", "actions", ""))},
             Case{R"({"actions":[{"action":"configure",]})",
                  CreateTask(R"({"action":"","results":{"success":false,"code":"invalidJson",)"
                             R"("characterOffset":34}})")},
             Case{CreateTask(CreateConfigureAction(color)),
                  CreateTask(success + R"({"name":"stream0",)" + applied + "]}")},
             Case{CreateTask(R"({"action":"configure","sources":[]})"),
                  CreateTask(CreateFailureResult("invalidTask", "actions[0].sources"))},
             Case{CreateTask(R"({"action":"configure","streams":[{"sources":7}]})"),
                  CreateTask(CreateFailureResult("invalidTask", "actions[0].streams[0].sources"))},
             Case{CreateTask(R"({"action":"fly","exception":"fail"},)" +
                             CreateConfigureAction(color)),
                  CreateTask(CreateFailureResult("invalidValue", "actions[0].action", "fly"))},
             // Actions of other vendors are ignored, so they can have any content.
             Case{CreateTask(R"({"vendor":"com.other","actions":5,"sources":6})"), s_nothing},
             // A very long vendor name isn't treated as an empty one.
             Case{CreateTask(R"({"vendor":")" + std::string(200, 'x') + R"(","sources":6})"),
                  s_nothing},
             // After an error, the "exception" value determines what happens: the task continues
             // with the next stream or the next action, or it fails.
             Case{CreateTask(CreateConfigureAction(
                      CreateStream("any", "rgb24", unknown, "nextStream") + "," + color)),
                  CreateTask(success + R"({"name":"stream1",)" + applied + "]}")},
             Case{CreateTask(
                      CreateConfigureAction(CreateStream("any", "rgb24", unknown, "nextAction")) +
                      "," + CreateConfigureAction(color)),
                  CreateTask(CreateFailureResult("invalidValue",
                                                 "actions[0].streams[0].sources[0]."
                                                 "pixelFormats[0].attributes[0].attribute") +
                             "," + success + R"({"name":"stream0",)" + applied + "]}")},
             Case{CreateTask(CreateConfigureAction(color) + "," +
                             CreateConfigureAction(CreateStream("moon", "rgb24", "", "fail"))),
                  CreateTask(CreateFailureResult("invalidValue",
                                                 "actions[1].streams[0].sources[0].source"))},
             // The vendor name can be in upper or lower case. Stream names can contain any
             // characters.
             Case{CreateTask(
                      R"({"vendor":"EXAMPLE.Morva","action":"configure","streams":[{"vendor":)"
                      R"("org.twain","name":"a \"\\\u00e9\n b","sources":[]}]})"),
                  CreateTask(
                      R"({"vendor":"EXAMPLE.Morva","action":"configure","results":{"success":)"
                      R"(true},"streams":[{"name":"a \"\\é\u000a b","sources":[]}]})")},
             Case{CreateTask(CreateConfigureAction(
                      R"({"sources":[{"vendor":")" + id +
                      R"(","source":"adf","pixelFormats":[{"pixelFormat":"gray_8",)"
                      R"("attributes":[{"attribute":"imageresolutionx","values":[{)"
                      R"("value":"200"}]}]}]}]})")),
                  CreateTask(success + R"({"name":"stream0","sources":[{"vendor":")" + id +
                             R"(","source":"adf","name":"source0","pixelFormats":[{"vendor":")" +
                             id +
                             R"(","pixelFormat":"gray_8","name":"pixelFormat0","attributes":[{)"
                             R"("vendor":")" +
                             id + R"(","attribute":"imageresolutionx","values":[{"vendor":")" + id +
                             R"(","value":200}]}]}]}]}]})")},
         }) {
        EXPECT_EQ(ExecuteTask(task), reply) << task;
    }
}

TEST_F(TwainDirect, AttributesChangeSettings)
{
    struct Case {
        const char* format;
        const char* attribute;
        const char* values;
        const char* reply; // the accepted value, or empty
        EDBID id;
        int number;
    };
    // Some attributes are only accepted after another one. `start` precedes each attribute in this
    // test, and `needs` contains what must precede certain attributes.
    const std::string start = CreateAttribute("cropping", R"("fixed")") + ",";
    const std::map<std::string_view, std::string> needs = {
        {"threshold", CreateAttribute("bitDepthReduction", R"("thresholding")") + ","},
        {"jpegQuality", CreateAttribute("compression", R"("jpeg")") + ","},
    };
    for (const auto& [format, attribute, values, reply, id, number] : {
             Case{"rgb24", "resolution", "\"600\"", "600", DB_ID_XRESOLUTION, 11},
             Case{"rgb24", "resolution", "19200,300", "300", DB_ID_XRESOLUTION, 8},
             Case{"rgb24", "resolution", "301,\"closest\"", "300", DB_ID_XRESOLUTION, 8},
             Case{"rgb24", "resolution", "99999,\"closestLessThan\"", "1200", DB_ID_XRESOLUTION,
                  12},
             Case{"rgb24", "resolution", "\"preview\"", "150", DB_ID_XRESOLUTION, 3},
             Case{"rgb24", "compression", "\"autoVersion1\"", "\"autoVersion1\"", DB_ID_COMPRESSION,
                  DB_ID_COMPRESSION_ENUM_JPEG},
             Case{"bw1", "compression", "\"autoVersion1\"", "\"autoVersion1\"", DB_ID_COMPRESSION,
                  DB_ID_COMPRESSION_ENUM_GROUP4},
             Case{"bw1", "threshold", "256,255", "255", DB_ID_THRESHOLD, 255},
             Case{"rgb24", "contrast", "10", "", DB_ID_CONTRAST, 0},
             Case{"bw1", "contrast", "-1,51,50", "50", DB_ID_CONTRAST, 50},
             Case{"rgb24", "brightness", "-500", "\"-500\"", DB_ID_BRIGHTNESS, -25},
             Case{"rgb24", "jpegQuality", "77", "77", DB_ID_JPEGQUALITY,
                  DB_ID_JPEGQUALITY_ENUM_BETTER},
             Case{"rgb24", "width", "152400", "152400", DB_ID_FRAMEWIDTH, 7200},
             Case{"rgb24", "sheetSize", "\"A5\"", "\"A5\"", DB_ID_SUPPORTEDSIZES, -1},
             Case{"rgb24", "doubleFeedDetectionLength", "330200", "330200", DB_ID_PAGESIZELIMIT,
                  15600},
             Case{"rgb24", "numberOfSheets", "0,\"-5\",\"maximum\",5", "\"maximum\"",
                  DB_ID_PAGECOUNT, 0},
             Case{"rgb24", "numberOfSheets", "99999999999999,\"007\"", "7", DB_ID_PAGECOUNT, 7},
             Case{"rgb24", "rotation", "90", "90", DB_ID_ORTHOGONALROTATE, 3},
             Case{"rgb24", "cropping", "\"automaticMultiple\",\"relative\"", "", DB_ID_CROPPINGMODE,
                  DB_ID_CROPPINGMODE_ENUM_TRANSPORT}, // "cropping" still has the value from `start`
             Case{"rgb24", "alarms", "true", "", DB_ID_ALARMVOLUME, 50},
             Case{"rgb24", "Resolution", "600", "", DB_ID_XRESOLUTION, 4},
         }) {
        SCOPED_TRACE(std::string(attribute) + " " + values);
        const std::string done = ExecuteTask(CreateTask(CreateConfigureAction(
            CreateStream("any", format,
                         start + (needs.contains(attribute) ? needs.at(attribute) : "") +
                             CreateAttribute(attribute, values)))));
        const std::string taken = R"({"attribute":")" + std::string(attribute) +
                                  R"(","values":[{"value":)" + reply + "}]}";
        EXPECT_EQ(done.find(taken) != done.npos, *reply != '\0') << done;
        const std::vector<int> cameras =
            std::string_view(format) == "bw1"
                ? std::vector<int>{DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR}
                : std::vector<int>{DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};
        for (const int bin : cameras) {
            const int expected =
                number == -1 ? DbGetSetting(id, bin, 0).FindValueNames("a5")->value : number;
            EXPECT_EQ(DbGetSetting(id, bin, 0).GetNumber(), expected) << bin;
        }
    }
    EXPECT_EQ(DbGetSetting(DB_ID_MULTIFEEDLENGTHENABLED).GetNumber(),
              DB_ID_MULTIFEEDLENGTHENABLED_ENUM_FALSE)
        << "each task begins anew";
}

TEST_F(TwainDirect, TurnsOnWhatAcceptedValuesRequire)
{
    struct Case {
        std::string attributes;
        const char* taken; // text in the reply if the attributes are accepted; otherwise null
        EDBID id;
        int number; // value of the setting `id` after the task
    };
    const std::string automatic = CreateAttribute("cropping", R"("automatic")") + ",";
    for (const auto& [attributes, taken, id, number] : {
             Case{CreateAttribute("width", "152400") + "," + CreateAttribute("height", "152400"),
                  R"({"attribute":"height","values":[{"value":152400}]})", DB_ID_CROPPINGMODE,
                  DB_ID_CROPPINGMODE_ENUM_TRANSPORT},
             Case{automatic + CreateAttribute("width", "152400"), nullptr, DB_ID_CROPPINGMODE,
                  DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION},
             Case{CreateAttribute("width", "99999999"), nullptr, DB_ID_CROPPINGMODE,
                  DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION},
             Case{CreateAttribute("width", "99999999") + "," +
                      CreateAttribute("automaticDeskew", R"("off")"),
                  nullptr, DB_ID_AUTOMATICDESKEW, DB_ID_AUTOMATICDESKEW_ENUM_FALSE},
             Case{CreateAttribute("doubleFeedDetectionLength", "99999999"), nullptr,
                  DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_MULTIFEEDLENGTHENABLED_ENUM_FALSE},
             Case{CreateAttribute("doubleFeedDetectionLength", "200000") + "," +
                      CreateAttribute("height", "50000"),
                  R"("values":[{"value":200000}])", DB_ID_PAGESIZELIMIT, 9449},
         }) {
        const std::string reply = ExecuteTask(
            CreateTask(CreateConfigureAction(CreateStream("any", "rgb24", attributes))));
        EXPECT_THAT(reply, taken == nullptr
                               ? testing::AllOf(HasSubstr("true"), Not(HasSubstr("9999")),
                                                Not(HasSubstr("152400")))
                               : testing::Matcher<std::string>(HasSubstr(taken)));
        for (const int bin : {DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR}) {
            EXPECT_EQ(DbGetSetting(id, bin, 0).GetNumber(), number) << attributes;
        }
    }

    // The task sets the frame of the rear after the attributes of the front. The height of the
    // frame must not change the length above which a sheet counts as a multifeed.
    const auto source = [](const std::string& a_source, const std::string& a_attributes) {
        return R"({"source":")" + a_source +
               R"(","pixelFormats":[{"pixelFormat":"rgb24","attributes":[)" + a_attributes + "]}]}";
    };
    const std::string height = CreateAttribute("height", "50000");
    ExecuteTask(CreateTask(CreateConfigureAction(
        R"({"sources":[)" +
        source("feederFront",
               CreateAttribute("doubleFeedDetectionLength", "200000") + "," + height) +
        "," + source("feederRear", height) + "]}")));
    EXPECT_EQ(DbGetSetting(DB_ID_PAGESIZELIMIT).GetNumber(), 9449);
}

TEST_F(TwainDirect, TurnsOnTheCamerasOfTheFirstSupportedStream)
{
    const auto sources = [](const std::string& a_sources) {
        return CreateTask(CreateConfigureAction(R"({"sources":[)" + a_sources + "]}"));
    };
    const auto source = [](const std::string& a_source, const std::string& a_first,
                           const std::string& a_second = "", const std::string& a_third = "") {
        std::string formats = R"({"pixelFormat":")" + a_first + R"("})";
        for (const std::string& more : {a_second, a_third}) {
            formats += more.empty() ? "" : R"(,{"pixelFormat":")" + more + R"("})";
        }
        return R"({"source":")" + a_source + R"(","pixelFormats":[)" + formats + "]}";
    };
    struct Case {
        std::string task;
        // A digit for each camera, which is 1 if the camera is on: bitonal front, bitonal rear,
        // color front, color rear.
        std::string cameras;
        int inputDocument;
        bool isAutoColor = false;
    };
    for (const auto& [task, cameras, inputDocument, isAutoColor] : {
             Case{sources(source("any", "rgb24")), "0011", 1},
             Case{sources(source("feeder", "bw1")), "1100", 1},
             Case{sources(source("feederFront", "gray8")), "0010", 2},
             Case{sources(source("feederRear", "rgb24")), "0001", 3},
             Case{sources(source("feederRear", "bw1")), "0100", 3},
             Case{sources(source("feederFront", "bw1") + "," + source("feederRear", "rgb24")),
                  "1001", 1},
             Case{sources(source("any", "bw1", "rgb24")), "1100", 1, true},
             Case{sources(source("any", "bw1", "gray8", "rgb24")), "1100", 1, true},
             Case{sources(source("any", "any")), "1100", 1, true},
             Case{sources(source("any", "bw1") + "," + source("any", "rgb24")), "1111", 1},
             Case{sources(source("any", "rgb48", "rgb24")), "0011", 1}, // rgb48 isn't supported
             Case{sources(source("flatbed", "rgb24")), "1100", 1},      // there is no flatbed
             // Without a supported pixel format, the requested sides have the default format.
             Case{sources(R"({"source":"feederFront"})"), "1000", 2},
             Case{sources(source("feederRear", "rgb48")), "0100", 3},
             Case{sources(R"({"source":"feederFront"},)" + source("feederRear", "rgb24")), "1001",
                  1},
         }) {
        ExecuteTask(task);
        std::string on;
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            on += db.GetCameraEnable(bin) ? '1' : '0';
        }
        EXPECT_EQ(on, cameras) << task;
        EXPECT_EQ(DbGetSetting(DB_ID_INPUTDOCUMENT).GetNumber(), inputDocument) << task;
        EXPECT_EQ(DbGetSetting(DB_ID_AUTOCOLORCONTENT, DB_BIN_COLOR_FRONT, 0).GetNumber() ==
                      DB_ID_AUTOCOLORCONTENT_ENUM_LOW,
                  isAutoColor)
            << task;
    }
}

// If a task selects the flatbed, only the flatbed is used, even if an attribute requires the
// feeder.
TEST_F(TwainDirect, UsesOnlyTheFlatbedIfRequested)
{
    static_cast<CDbEnum&>(*DbGetSetting(DB_ID_PAPERSOURCE))
        .AddDefaultItem(DB_ID_PAPERSOURCE_ENUM_FLATBED);
    const std::string patches =
        R"({"vendor":"example.morva","attribute":"patchtogglemode","values":[)"
        R"({"vendor":"example.morva","value":"bothsides"}]})";
    ExecuteTask(CreateTask(CreateConfigureAction(CreateStream(
        "flatbed", "gray8", CreateAttribute("cropping", R"("long")") + "," + patches))));
    EXPECT_EQ(DbGetSetting(DB_ID_PAPERSOURCE).GetNumber(), DB_ID_PAPERSOURCE_ENUM_FLATBED);
    EXPECT_TRUE(db.GetCameraEnable(DB_BIN_COLOR_FRONT));
    EXPECT_FALSE(db.GetCameraEnable(DB_BIN_COLOR_REAR));
    EXPECT_FALSE(db.GetCameraEnable(DB_BIN_BITONAL_FRONT));
}

// The complete task is checked before any setting is changed. If an action fails after that, the
// changes of earlier actions remain.
TEST_F(TwainDirect, AFailedActionKeepsTheChangesOfEarlierOnes)
{
    InstallPdfEncoder();
    const std::string configure =
        CreateConfigureAction(CreateStream("any", "rgb24", CreateAttribute("numberOfSheets", "7")));
    ExecuteTask(CreateTask(configure + R"(,{"action":"fly","exception":"fail"})"));
    EXPECT_FALSE(isDone);
    EXPECT_EQ(DbGetSetting(DB_ID_PAGECOUNT).GetNumber(), 0);

    const std::string reply = ExecuteTask(CreateTask(
        configure + R"(,{"action":"encryptionProfiles","encryptionProfiles":[{"name":"lost",)"
                    R"("exception":"fail"}]})"));
    EXPECT_FALSE(isDone);
    EXPECT_EQ(DbGetSetting(DB_ID_PAGECOUNT).GetNumber(), 7);
    EXPECT_THAT(reply, HasSubstr(R"({"action":"configure","results":{"success":true})"));
    EXPECT_THAT(
        reply, EndsWith(CreateFailureResult("invalidValue", "actions[1].encryptionProfiles[0].name",
                                            "encryptionProfiles") +
                        "]}"));
}

TEST_F(TwainDirect, ChoosesAndReportsEncryptionProfiles)
{
    const auto set = [](EDBCFGTAG a_tag, const char* a_text) {
        EXPECT_EQ(g_poscfg->Set(DB_CFGSECTION_ENCRYPTIONPROFILES, a_tag, a_text), OS_STS_SUCCESS);
    };
    const std::string report = CreateTask(R"({"action":"encryptionReport"})");
    const std::string start = R"({"actions":[{"action":"encryptionReport","encryptionReport":{)";
    EXPECT_EQ(ExecuteTask(report), start + R"("encryptionPublicKeys":[]}}]})");
    const std::string office = "<name>Office</name><profile>a4</profile><passwordUser>x"
                               "</passwordUser>";
    set(DB_CFGTAG_ENCRYPTION_PROFILE_00, office.c_str());
    set(DB_CFGTAG_ENCRYPTION_PROFILE_02, "<name>hidden</name><profile>p</profile>");
    EXPECT_EQ(ExecuteTask(report), start +
                                       R"("encryptionProfiles":[{"name":"Office","profile":"a4"}],)"
                                       R"("encryptionPublicKeys":[]}}]})");
    const auto encrypt = [](const std::string& a_exception) {
        return R"({"action":"encryptionProfiles",)" + a_exception +
               R"("encryptionProfiles":[{"name":"hidden","exception":"nextEncryptionProfile"},)"
               R"({"name":"oFFICE"}]})";
    };
    // Without an encoder, pages can't be encrypted. The "exception" of the action determines what
    // happens then.
    EXPECT_EQ(
        ExecuteTask(CreateTask(encrypt(R"("exception":"fail",)"))),
        CreateTask(CreateFailureResult("invalidValue", "actions[0].action", "encryptionProfiles")));
    EXPECT_FALSE(isDone);
    EXPECT_EQ(
        ExecuteTask(CreateTask(R"({"action":"encryptionProfiles","encryptionProfiles":[{"name":)"
                               R"("Office","exception":"fail"}]})")),
        CreateTask(CreateFailureResult("invalidValue", "actions[0].encryptionProfiles[0].name",
                                       "encryptionProfiles")));
    EXPECT_EQ(ExecuteTask(CreateTask(encrypt(""))), R"({"actions":[]})");
    EXPECT_EQ(encryptionProfile, "");

    InstallPdfEncoder();
    EXPECT_EQ(ExecuteTask(CreateTask(encrypt(R"("exception":"fail",)"))),
              CreateTask(R"({"action":"encryptionProfiles","results":{"success":true}})"));
    EXPECT_EQ(encryptionProfile, office);
}

TEST_F(TwainDirect, CanFormatRepliesForReading)
{
    std::ignore =
        g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_TWAIN_DIRECT_PACK_JSON, "0");
    EXPECT_EQ(ExecuteTask(CreateTask(CreateConfigureAction(R"({"name":"a","sources":[]})"))),
              "{\n\t\"actions\":[\n\t\t{\n\t\t\t\"action\":\"configure\",\n\t\t\t\"results\":{\n"
              "\t\t\t\t\"success\":true\n\t\t\t},\n\t\t\t\"streams\":[\n\t\t\t\t{\n\t\t\t\t\t"
              "\"name\":\"a\",\n\t\t\t\t\t\"sources\":[\n\t\t\t\t\t]\n\t\t\t\t}\n\t\t\t]\n\t\t}\n"
              "\t]\n}\n");
}

TEST_F(TwainDirect, RepliesToInvalidTasks)
{
    const std::string task = CreateTask(
        CreateConfigureAction(
            CreateStream("feederFront", "any", CreateAttribute("resolution", "1,\"closest\"")) +
            "," + CreateStream("any", "bw1", CreateAttribute("width", "90000"), "fail")) +
        R"(,{"action":"encryptionReport"})");
    std::minstd_rand random(21);
    for (int i = 0; i < 200; ++i) {
        const std::string spoilt = DamageText(task, random);
        EXPECT_THAT(ExecuteTask(spoilt.c_str()), EndsWith("}")) << spoilt;
    }
    for (const std::string_view piece : {"[", R"({"actions":[)", R"({"actions":[{"streams":[)"}) {
        std::string deep;
        for (int i = 0; i < 100'000; ++i) {
            deep += piece;
        }
        EXPECT_THAT(ExecuteTask(deep), HasSubstr("invalidJson"));
    }
    std::string many;
    for (int i = 0; i < 100'000; ++i) {
        many += R"({"value":300},)";
    }
    EXPECT_THAT(ExecuteTask(CreateTask(CreateConfigureAction(CreateStream(
                    "any", "rgb24", R"({"attribute":"width","values":[)" + many + "{}]}")))),
                HasSubstr("true"));
}

// ---- With a scanner

TEST(TwainDirectScan, DeliversTheRequestedImages)
{
    RunningDriver driver({"sheets 1"});
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.SendCommands("<twaindirect></twaindirect>").Status(), "fail");
    const std::string task = CreateTask(CreateConfigureAction(
        CreateStream("feederRear", "gray8", CreateAttribute("resolution", "150,\"closest\""))));
    const DriverReply reply =
        driver.SendCommands("<twaindirect><task><![CDATA[" + task + "]]></task></twaindirect>");
    EXPECT_EQ(reply.Status(), "success");
    EXPECT_EQ(reply["id"], "twaindirect");
    const std::string json = TemporaryRoot::Read(reply["filename"]);
    EXPECT_THAT(json.substr(0, std::stoul(reply["datasize"])),
                testing::AllOf(HasSubstr(R"("value":150)"), EndsWith("}")));
    EXPECT_EQ(json.size(), 0x10000U);

    const std::vector<DriverReply> images = driver.RunScan();
    ASSERT_EQ(images.size(), 2U);
    EXPECT_EQ(images[0]["cameratype"], "rear");
    EXPECT_EQ(images[0]["imageformat"], "gray_8");
    EXPECT_EQ(images[0]["imageresolutionx"], "150_dpi");
}

TEST(TwainDirectScan, AttributesApplyOnlyToTheSidesOfTheirSource)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const auto source = [](const char* a_where, const char* a_format, const char* a_dpi,
                           const char* a_other = "") {
        const auto format = [&](const char* a_word) {
            return std::string(R"({"pixelFormat":")") + a_word + R"(","attributes":[)" +
                   CreateAttribute("resolution", a_dpi) + "," +
                   CreateAttribute("compression", R"("autoVersion1")") + "]}";
        };
        return std::string(R"({"source":")") + a_where + R"(","pixelFormats":[)" +
               format(a_format) + (*a_other == '\0' ? "" : "," + format(a_other)) + "]}";
    };
    struct Case {
        std::string sources;
        std::string side; // the side whose images are checked
        std::string colored;
        std::string plain;
    };
    const std::string bitonal = "bw 200_dpi group4";
    const std::string color = "rgb_24 200_dpi jpeg";
    const std::string gray = "gray_8 200_dpi jpeg";
    for (const auto& [sources, side, colored, plain] : {
             Case{source("feeder", "gray8", "200") + "," + source("feederFront", "bw1", "150"),
                  "rear", gray, gray},
             Case{source("feederFront", "any", "150") + "," +
                      source("feeder", "bw1", "200", "rgb24"),
                  "rear", color, bitonal},
             Case{source("feederFront", "any", "150") + "," + source("feederRear", "bw1", "200"),
                  "rear", bitonal, bitonal},
             Case{source("feeder", "gray8", "200") + "," + source("feederRear", "any", "150"),
                  "front", gray, gray},
             Case{source("feederRear", "any", "150") + "," + source("feederFront", "gray8", "200"),
                  "front", gray, gray},
             Case{source("feederFront", "rgb24", "150") + "," + source("feederRear", "any", "200"),
                  "rear", color, bitonal},
         }) {
        ASSERT_EQ(driver
                      .SendCommands(
                          "<twaindirect><task><![CDATA[" +
                          CreateTask(CreateConfigureAction(R"({"sources":[)" + sources + "]}")) +
                          "]]></task></twaindirect>")
                      .Status(),
                  "success");
        RunningDriver::ControlSimulator("sheets 2\nsheet 2 blank front\nsheet 2 blank rear");
        std::vector<std::string> came;
        for (const DriverReply& image : driver.RunScan()) {
            if (image["cameratype"] == side) {
                came.push_back(image["imageformat"] + " " + image["imageresolutionx"] + " " +
                               image["compressionmode"]);
            }
        }
        EXPECT_THAT(came, testing::ElementsAre(colored, plain)) << sources;
    }
}

TEST_F(TwainDirect, DescribesImages)
{
    const std::string file = Tree().Path("barcode");
    TemporaryRoot::Write(file, "invoice and more");
    const DevScanOutput image = {
        .text = "<cameratype>rear</cameratype><imageformat>gray_8</imageformat><compressionmode>"
                "jpeg</compressionmode><imageresolutionx>300_dpi</imageresolutionx><imagesize>99"
                "</imagesize><imagewidth>9600</imagewidth><imageheight>1200</imageheight>"
                "<imageoffsetx>1200</imageoffsetx><imageoffsety>0</imageoffsety><imagemerged>false"
                "</imagemerged><barcode><barcodetype>code128</barcodetype><datasize>7</datasize>"
                "<filename>" +
                file +
                "</filename><imageoffsetx>5</imageoffsetx><imageoffsety>6</imageoffsety></barcode>",
        .imageCount = 4,
        .sheetCount = 2};
    const std::string metadata = DrvCreateTwainDirectMetadata(image, false, true);
    EXPECT_THAT(
        metadata,
        testing::StartsWith(
            R"({"metadata":{"status":{"success":true},"address":{"imageNumber":4,"imagePart":1,)"
            R"("moreParts":"lastPartInFile","sheetNumber":2,"source":"feederRear","streamName":)"
            R"("stream0","sourceName":"source0","pixelFormatName":"pixelFormat0"},"barcodes":[{)"
            R"("base64Data":"aW52b2ljZQ==","pixelOffsetX":5,"pixelOffsetY":6,"type":"code128"}],)"
            R"("image":{"compression":"jpeg","imageMerged":"notMerged","offsetX":25400,)"
            R"("offsetY":0,"pixelFormat":"gray8","pixelHeight":300,"pixelOffsetX":300,)"
            R"("pixelOffsetY":0,"pixelWidth":2400,"resolution":300,"size":99},"vendors":[{)"
            R"("vendor":"{)"));
}
