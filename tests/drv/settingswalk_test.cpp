// Test that changes random settings, and also profiles, sessions and the flatbed. After each step,
// the driver must report the same settings that the scanner receives, and a scan must deliver all
// images that these settings require. To run the test with other steps:
//     GTEST_SHUFFLE=1 GTEST_RANDOM_SEED=7 scancore_tests --gtest_filter='*SettingsWalk*'

#include <algorithm>
#include <random>

#include <gtest/gtest.h>

#include "tests/support/other_model.h"
#include "tests/support/set_steps.h"
#include "tests/support/xml_values.h"

namespace {

class Walker : public SetSteps {
public:
    Walker() : m_random(1 + testing::UnitTest::GetInstance()->random_seed()) {}

    // Closes the driver, and opens it with or without a flatbed. Returns a description of this
    // step.
    std::string Reopen()
    {
        Do("<interfaceclose/>");
        const std::string flatbed =
            Pick(2) == 0 ? "" : "<simflag><id>flatbed</id><value></value></simflag>";
        const std::string status = Do("<interfaceopen><callername>test</"
                                      "callername><simulate><simflag><id>log</id><value>" +
                                      Tree().Path("simulator.log") + "</value></simflag>" +
                                      flatbed + "</simulate></interfaceopen>")
                                       .Status();
        return (flatbed.empty() ? "alone " : "with a flatbed ") + status + " " +
               Do("<sessionbegin/>").Status();
    }

    // Makes a random change. Returns a description of the change and its status.
    std::string Go()
    {
        const size_t kind = Pick(100);
        if (kind < 6) {
            return Profile();
        }
        const std::string step = kind < 16   ? "on " + Camera() + " " + Camera() + " " + Camera()
                                 : kind < 26 ? Region()
                                 : kind < 34 ? "windowtag=" + Tag(Camera())
                                             : Value();
        return step + " " + Step(step);
    }

    // Returns the differences between the settings that the driver reports and those that the
    // scanner receives. Also compares both sides if they must have the same settings.
    std::string Differences()
    {
        const std::string current = Get("windowtag").Value();
        const std::string status = Begin(&m_told);
        Do("<scanend/>");
        std::string faults = status == "success" ? "" : "no scan: " + status;
        if (Get("windowtag").Value() != current) {
            faults += "the scan has chosen another window than " + current + "; ";
        }
        const bool isSame = Get("sidesdifferent").Value() == "false";
        for (const auto& [window, line] : m_told) {
            static constexpr const char* s_cameras[] = {"fb", "rb", "fc", "rc"};
            Set("windowtag", Tag(std::string(s_cameras[window[2] - '2']) + window[1]));
            const std::string front = {window[0], window[1], static_cast<char>(window[2] - 1)};
            const bool hasFront = isSame && window[2] % 2 != 0 && m_told.contains(front);
            for (const std::string element : ms_elements) {
                const std::string told = OsXmlElement(line, element);
                const DriverReply shown = Get(element);
                if (shown.Status() == "success" && !told.empty() && shown.Value() != told &&
                    !IsOfGlass(line, element)) {
                    faults += window + " is told " + element + " " + told + ", shown is " +
                              shown.Value() + "; ";
                }
                if (hasFront && OsXmlElement(m_told[front], element) != told) {
                    faults += window + " has another " + element + " than the front; ";
                }
            }
        }
        Set("windowtag", current);
        return faults;
    }

    // Scans two sheets, and returns which images are missing. Returns an empty string if one of the
    // settings in ms_choosing can be the reason.
    std::string Missing()
    {
        Control("sheets 2");
        DriverReply reply = {"<status>" + Begin(&m_told) + "</status>"};
        std::map<std::string, int> images;
        while (reply.Status() == "success") {
            reply = Next();
            if (reply.Status() == "success") {
                ++images[Number(reply["windowid"])];
                Release(reply);
            }
        }
        Do("<scanend/>");
        for (const auto& [id, none] : ms_choosing) {
            if (const std::string value = Get(id).Value(); !value.empty() && value != none) {
                return "";
            }
        }
        std::string faults = reply.Status() == "endofoutput" ? "" : "the end: " + reply.Status();
        for (const auto& [window, line] : m_told) {
            // Depending on its color, each page is delivered either as a color image or as a
            // bitonal image.
            std::string other = window;
            other[2] = static_cast<char>(window[2] < '4' ? window[2] + 2 : window[2] - 2);
            const int found = images[window] + (m_told.contains(other) ? images[other] : 0);
            if (found < (OsXmlElement(line, "cameraid") == "flatbed" ? 1 : 2)) {
                faults += std::to_string(found) + " images of " + window + "; ";
            }
        }
        return faults;
    }

    size_t Pick(size_t a_count)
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
    static constexpr std::pair<const char*, std::string_view> ms_choosing[] = {
        {"imagemerge", "none"},
        {"splitdocumentcount", "none"},
        {"patchtogglemode", "none"},
        {"sleevedocument", "none"},
        {"imagecount", "0"}};

    // Returns true if the value of an element can differ because the scan uses the flatbed. The
    // flatbed is shorter than the feeder, and paper has another position on it.
    static bool IsOfGlass(const std::string& a_line, const std::string& a_element)
    {
        static constexpr auto s_lengths = {"imagecroppingmode", "imageoffsetx", "imageoffsety",
                                           "imagewidth",        "imageheight",  "edgefilltop",
                                           "edgefillleft"};
        return OsXmlElement(a_line, "cameraid") == "flatbed" &&
               std::ranges::count(s_lengths, a_element) != 0;
    }

    std::string One(std::initializer_list<const char*> a_values)
    {
        return a_values.begin()[Pick(a_values.size())];
    }
    std::string Camera() { return One({"fb", "rb", "fc", "rc"}) + One({"", "", "", "1", "2"}); }

    std::string Region()
    {
        return "region " + One({"0", "600", "2100"}) + " " + One({"0", "600", "7000"}) + " " +
               One({"1200", "6984", "10200"}) + " " + One({"1200", "9912", "14028"}) + " " +
               One({"0", "0", "50000"});
    }

    std::string Value()
    {
        const std::string id = One(ms_ids);
        const std::string report = Get(id).text;
        const std::vector<std::string> values = XmlValues(OsXmlElement(report, "enum"), "value");
        return id + "=" +
               (values.empty() ? OsXmlElement(report, One({"rangemin", "rangemax"}))
                               : values[Pick(values.size())]);
    }

    std::string Profile()
    {
        if (m_profiles == 0 || Pick(2) == 0) {
            const std::string name = "P" + std::to_string(m_profiles++);
            return "save " + name + " " +
                   Do("<create><id>profile</id><profileitem><text>" + name +
                      "</text></profileitem></create>")
                       .Status();
        }
        const std::string name = Pick(4) == 0 ? "Default" : "P" + std::to_string(Pick(m_profiles));
        return "profile " + name + " " +
               Do("<set><id>profile</id><profileitem><value>" + name +
                  "</value></profileitem></set>")
                   .Status();
    }

    std::minstd_rand m_random;
    size_t m_profiles = 0;
    std::map<std::string, std::string> m_told;
};

class SettingsWalk : public testing::TestWithParam<const char*> {};

} // namespace

TEST_P(SettingsWalk, ShowsWhatIsToldAndComes)
{
    if (!IsRunAs(GetParam())) {
        return;
    }
    Walker walker;
    ASSERT_TRUE(RunningDriver::KeepServices());
    std::string way;
    for (int step = 0; step < 120 && !HasFailure(); ++step) {
        way = (step % 50 == 0 ? walker.Reopen() : walker.Go()) + "; " + way.substr(0, 2000);
        if (step % 8 == 7) {
            EXPECT_EQ(walker.Differences(), "") << step << ": " << way;
        }
        if (step % 40 == 39) {
            EXPECT_EQ(walker.Missing(), "") << step << ": " << way;
        }
    }
}
INSTANTIATE_TEST_SUITE_P(Models, SettingsWalk, testing::Values("tav100", "tav900"));
