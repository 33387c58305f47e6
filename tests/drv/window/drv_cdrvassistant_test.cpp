// Tests of the assistant, which shows a doubtful sheet to the user, who decides what to do with it.

#include <chrono>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <optional>
#include <thread>

#include "os/document/os_xmlelement.h"
#include "tests/support/played_program.h"
#include "tests/support/running_driver.h"
#include "tests/support/wait_until.h"

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr size_t s_imagesOfASheet = 2;

// Scans three sheets. The scanner asks the user what to do with the second one, and suggests
// keeping it. The parameter is the script of the imaging component, or null for scans without it.
class Assistant : public testing::TestWithParam<const char*> {
protected:
    Assistant()
    {
        setenv("TAV_FORCETOLLMERENUI", "*", 1);
        EXPECT_EQ(driver.Open().Status(), "success");
        program.emplace();
    }

    // Scans until the scanner's question has been shown to the user.
    void Ask()
    {
        ASSERT_EQ(driver.Do("<scanbegin/>").Status(), "success");
        Take(s_imagesOfASheet);
        ASSERT_TRUE(program->Connect());
        EXPECT_THAT(program->Hear(), HasSubstr("<interfaceopen>"));
        program->Say("<reportinterfaceopen><getlabels><labels>mainform</labels></getlabels>"
                     "</reportinterfaceopen>");
        const std::string session = program->Hear();
        EXPECT_THAT(session, HasSubstr("<mainform><![CDATA[Morva tav100]]></mainform>"));
        EXPECT_THAT(session, HasSubstr("<label>mainform</label>"));
        program->Say("<reportsessionbegin/>");
        EXPECT_THAT(program->Hear(), HasSubstr("<useraction>showkeep</useraction>"));
        for (size_t i = 0; i < s_imagesOfASheet; ++i) {
            shown.push_back(OsXmlElement(program->HearUntil("<showimage>"), "imagefilename"));
            EXPECT_FALSE(InstalledTree::Read(shown.back()).empty());
        }
        EXPECT_THAT(program->Hear(), HasSubstr("<showend>"));
        EXPECT_THAT(program->Hear(), HasSubstr("<useraction>keep</useraction>"));
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(driver.Do("<getoutput/>").Status(), "noimageready");
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
    }
    void Take(size_t a_images)
    {
        for (size_t i = 0; i < a_images; ++i) {
            const DriverReply image = driver.Next();
            ASSERT_EQ(image.Status(), "success") << i;
            driver.Release(image);
        }
    }
    // Fetches the remaining images, and returns their number.
    size_t Finish()
    {
        size_t images = 0;
        DriverReply last = driver.Next();
        for (; last.Status() == "success"; last = driver.Next()) {
            driver.Release(last);
            ++images;
        }
        EXPECT_EQ(last.Status(), "endofoutput");
        return images;
    }

    RunningDriver driver{{"sheets 3", "sheet 2 question keep"}, GetParam()};
    std::optional<PlayedProgram> program; // must be destroyed before the driver's OS services
    std::vector<std::string> shown;
};
INSTANTIATE_TEST_SUITE_P(Driver, Assistant, testing::Values(nullptr, ""), [](const auto& a_info) {
    return std::string(a_info.param == nullptr ? "Alone" : "WithMirel");
});

TEST_P(Assistant, APersonDecides)
{
    for (const auto& [answer, images] : {std::pair("keep", 2), {"drop", 1}, {"stop", 0}}) {
        Ask();
        for (const std::string& image : shown) {
            program->Say("<imageend>" + OsXmlMake("imagefilename", image) + "</imageend>");
            EXPECT_THAT(program->Hear(), HasSubstr("<status>success</status>"));
            EXPECT_TRUE(WaitUntil([&] { return InstalledTree::Read(image).empty(); }));
        }
        program->Say("<userinput>" + OsXmlMake("useraction", answer) + "</userinput>");
        EXPECT_EQ(Finish(), images * s_imagesOfASheet) << answer;
        std::thread leaver([&] {
            EXPECT_THAT(program->HearUntil("<interfaceclose>"), Not(""));
            program->Leave();
        });
        EXPECT_EQ(driver.Do("<scanend/>").Status(), "success");
        leaver.join();
        shown.clear();
        driver.Control("sheets 3");
    }
}

TEST_P(Assistant, WithoutAnAnswerTheScannersProposalCounts)
{
    Ask();
    program->Leave();
    EXPECT_EQ(Finish(), 2 * s_imagesOfASheet);
    for (const std::string& image : shown) {
        EXPECT_EQ(InstalledTree::Read(image), "") << "the scanner has it back";
    }
    EXPECT_EQ(driver.Do("<scanend/>").Status(), "success");

    setenv("TAV_FORCETOLLMERENUI", "none", 1); // as if no assistant were installed
    driver.Control("sheets 3");
    EXPECT_EQ(driver.Scan().size(), 3 * s_imagesOfASheet + 1);
}

TEST_P(Assistant, TheSessionEndsWithAQuestionOpen)
{
    Ask();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(driver.Do("<sessionend/>").Status(), "success");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    EXPECT_THAT(program->HearUntil("<interfaceclose>"), Not(""));

    setenv("TAV_FORCETOLLMERENUI", "none", 1);
    EXPECT_EQ(driver.Do("<sessionbegin/>").Status(), "success");
    driver.Control("sheets 3");
    EXPECT_EQ(driver.Scan().size(), 3 * s_imagesOfASheet + 1) << "the next one is as good";
}

} // namespace
