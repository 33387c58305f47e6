// Test that changes random settings, and also profiles, sessions and the flatbed. After each step,
// the driver must report the same settings that the scanner receives, and a scan must deliver all
// images that these settings require. To run the test with other steps:
//     GTEST_SHUFFLE=1 GTEST_RANDOM_SEED=7 scancore_tests --gtest_filter='*SettingsWalk*'

#include <algorithm>
#include <random>

#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/random_seed.h"
#include "tests/support/set_steps.h"
#include "tests/support/xml_values.h"

namespace {

class RandomSettingsDriver : public ScriptedDriver {
public:
    RandomSettingsDriver() : m_random(GetRandomSeed()) {}

    // Closes the driver, and opens it with or without a flatbed. Returns a description of this
    // step.
    std::string Reopen()
    {
        SendCommands("<interfaceclose/>");
        const std::string flatbed =
            PickIndex(2) == 0 ? "" : "<simflag><id>flatbed</id><value></value></simflag>";
        const std::string status =
            SendCommands("<interfaceopen><callername>test</"
                         "callername><simulate><simflag><id>log</id><value>" +
                         Tree().Path("simulator.log") + "</value></simflag>" + flatbed +
                         "</simulate></interfaceopen>")
                .Status();
        return (flatbed.empty() ? "alone " : "with a flatbed ") + status + " " +
               SendCommands("<sessionbegin/>").Status();
    }

    // Makes a random change. Returns a description of the change and its status.
    std::string MakeRandomChange()
    {
        const size_t kind = PickIndex(100);
        if (kind < 6) {
            return Profile();
        }
        const std::string step =
            kind < 16   ? "on " + PickCamera() + " " + PickCamera() + " " + PickCamera()
            : kind < 26 ? PickRegion()
            : kind < 34 ? "windowtag=" + GetWindowTag(PickCamera())
                        : PickSetting();
        return step + " " + ExecuteStep(step);
    }

    // Returns the differences between the settings that the driver reports and those that the
    // scanner receives. Also compares both sides if they must have the same settings.
    std::string FindDifferences()
    {
        const std::string current = Get("windowtag").GetSettingValue();
        const std::string status = BeginScan(&m_sentWindows);
        SendCommands("<scanend/>");
        std::string faults = status == "success" ? "" : "no scan: " + status;
        if (Get("windowtag").GetSettingValue() != current) {
            faults += "the scan has chosen another window than " + current + "; ";
        }
        const bool isSame = Get("sidesdifferent").GetSettingValue() == "false";
        for (const auto& [window, line] : m_sentWindows) {
            static constexpr const char* s_cameras[] = {"fb", "rb", "fc", "rc"};
            Set("windowtag", GetWindowTag(std::string(s_cameras[window[2] - '2']) + window[1]));
            const std::string front = {window[0], window[1], static_cast<char>(window[2] - 1)};
            const bool hasFront = isSame && window[2] % 2 != 0 && m_sentWindows.contains(front);
            for (const std::string element : ms_elements) {
                const std::string told = OsXmlReadElement(line, element);
                const DriverReply shown = Get(element);
                if (shown.Status() == "success" && !told.empty() &&
                    shown.GetSettingValue() != told && !IsDifferentOnFlatbed(line, element)) {
                    faults += window + " is told " + element + " " + told + ", shown is " +
                              shown.GetSettingValue() + "; ";
                }
                if (hasFront && OsXmlReadElement(m_sentWindows[front], element) != told) {
                    faults += window + " has another " + element + " than the front; ";
                }
            }
        }
        Set("windowtag", current);
        return faults;
    }

    // Scans two sheets, and returns which images are missing. Returns an empty string if one of the
    // settings in ms_settingsThatRemoveImages can be the reason.
    std::string FindMissingImages()
    {
        ControlSimulator("sheets 2");
        DriverReply reply = {"<status>" + BeginScan(&m_sentWindows) + "</status>"};
        std::map<std::string, int> images;
        while (reply.Status() == "success") {
            reply = Next();
            if (reply.Status() == "success") {
                ++images[GetWindowKey(reply["windowid"])];
                ReleaseImage(reply);
            }
        }
        SendCommands("<scanend/>");
        for (const auto& [id, none] : ms_settingsThatRemoveImages) {
            if (const std::string value = Get(id).GetSettingValue();
                !value.empty() && value != none) {
                return "";
            }
        }
        std::string faults = reply.Status() == "endofoutput" ? "" : "the end: " + reply.Status();
        for (const auto& [window, line] : m_sentWindows) {
            // If the scanner detects colors, it delivers each page either as a color image or as a
            // bitonal image. So the images of both types are counted together.
            std::string other = window;
            other[2] = static_cast<char>(window[2] < '4' ? window[2] + 2 : window[2] - 2);
            const int found = images[window] + (m_sentWindows.contains(other) ? images[other] : 0);
            if (found < (OsXmlReadElement(line, "cameraid") == "flatbed" ? 1 : 2)) {
                faults += std::to_string(found) + " images of " + window + "; ";
            }
        }
        return faults;
    }

    size_t PickIndex(size_t a_count)
    {
        return std::uniform_int_distribution<size_t>(0, a_count - 1)(m_random);
    }

private:
    // The settings that the test changes. Lengths of frames aren't among them, because a frame can
    // extend beyond the sheet, and the scanner then receives a smaller value.
    static constexpr auto ms_ids = {
        "imagecroppingmode",  "papersource",      "inputdocument",   "sidesdifferent",
        "imagepreset",        "autocolorcontent", "sleevedocument",  "imageformat",
        "sheetheight",        "windowenabled",    "patchtogglemode", "compressionmode",
        "imageresolutionx",   "contrast",         "edgefill",        "edgefilltop",
        "edgefillallsides",   "imagedeskew",      "addborder",       "imagerotateorthogonal",
        "documenttype",       "binarizationmode", "barcodeenable",   "imagemerge",
        "splitdocumentcount", "multifeedlength",  "filternoise",     "colorbrightnessmode",
        "streakremoval",      "imagecount"};
    static constexpr auto ms_elements = {"imageformat",
                                         "compressionmode",
                                         "imageresolutionx",
                                         "imagecroppingmode",
                                         "imageoffsetx",
                                         "imageoffsety",
                                         "imagewidth",
                                         "imageheight",
                                         "imageskewangle",
                                         "imagedeskew",
                                         "edgefill",
                                         "edgefilltop",
                                         "edgefillleft",
                                         "addborder",
                                         "imagerotateorthogonal",
                                         "contrast",
                                         "documenttype",
                                         "binarizationmode",
                                         "filternoise",
                                         "colorbrightnessmode",
                                         "streakremoval",
                                         "blankimagemode"};
    // With other values of these settings, the scanner doesn't deliver all images.
    static constexpr std::pair<const char*, std::string_view> ms_settingsThatRemoveImages[] = {
        {"imagemerge", "none"},
        {"splitdocumentcount", "none"},
        {"patchtogglemode", "none"},
        {"sleevedocument", "none"},
        {"imagecount", "0"}};

    // Returns true if the value of an element can differ because the scan uses the flatbed. The
    // flatbed is shorter than the feeder, and paper has another position on it.
    static bool IsDifferentOnFlatbed(const std::string& a_line, const std::string& a_element)
    {
        static constexpr auto s_lengths = {"imagecroppingmode", "imageoffsetx", "imageoffsety",
                                           "imagewidth",        "imageheight",  "edgefilltop",
                                           "edgefillleft"};
        return OsXmlReadElement(a_line, "cameraid") == "flatbed" &&
               std::ranges::count(s_lengths, a_element) != 0;
    }

    std::string PickText(std::initializer_list<const char*> a_values)
    {
        return a_values.begin()[PickIndex(a_values.size())];
    }
    std::string PickCamera()
    {
        return PickText({"fb", "rb", "fc", "rc"}) + PickText({"", "", "", "1", "2"});
    }

    std::string PickRegion()
    {
        return "region " + PickText({"0", "600", "2100"}) + " " + PickText({"0", "600", "7000"}) +
               " " + PickText({"1200", "6984", "10200"}) + " " +
               PickText({"1200", "9912", "14028"}) + " " + PickText({"0", "0", "50000"});
    }

    std::string PickSetting()
    {
        const std::string id = PickText(ms_ids);
        const std::string report = Get(id).text;
        const std::vector<std::string> values =
            GetXmlValues(OsXmlReadElement(report, "enum"), "value");
        return id + "=" +
               (values.empty() ? OsXmlReadElement(report, PickText({"rangemin", "rangemax"}))
                               : values[PickIndex(values.size())]);
    }

    std::string Profile()
    {
        if (m_profileCount == 0 || PickIndex(2) == 0) {
            const std::string name = "P" + std::to_string(m_profileCount++);
            return "save " + name + " " +
                   SendCommands("<create><id>profile</id><profileitem><text>" + name +
                                "</text></profileitem></create>")
                       .Status();
        }
        const std::string name =
            PickIndex(4) == 0 ? "Default" : "P" + std::to_string(PickIndex(m_profileCount));
        return "profile " + name + " " +
               SendCommands("<set><id>profile</id><profileitem><value>" + name +
                            "</value></profileitem></set>")
                   .Status();
    }

    std::minstd_rand m_random;
    size_t m_profileCount = 0;
    std::map<std::string, std::string> m_sentWindows;
};

class SettingsWalk : public testing::TestWithParam<const char*> {};

} // namespace

TEST_P(SettingsWalk, SettingsMatchScanSetupAndImages)
{
    if (!IsModelOrRerunTest(GetParam())) {
        return;
    }
    RandomSettingsDriver walker;
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    std::string way;
    for (int step = 0; step < 120 && !HasFailure(); ++step) {
        way = (step % 50 == 0 ? walker.Reopen() : walker.MakeRandomChange()) + "; " +
              way.substr(0, 2000);
        if (step % 8 == 7) {
            EXPECT_EQ(walker.FindDifferences(), "") << step << ": " << way;
        }
        if (step % 40 == 39) {
            EXPECT_EQ(walker.FindMissingImages(), "") << step << ": " << way;
        }
    }
}
INSTANTIATE_TEST_SUITE_P(Models, SettingsWalk, testing::Values("tav100", "tav900"));
