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
    void ScanUntilQuestion()
    {
        ASSERT_EQ(driver.SendCommands("<scanbegin/>").Status(), "success");
        FetchImages(s_imagesOfASheet);
        ASSERT_TRUE(program->Connect());
        EXPECT_THAT(program->ReceiveTask(), HasSubstr("<interfaceopen>"));
        program->SendTask("<reportinterfaceopen><getlabels><labels>mainform</labels></getlabels>"
                          "</reportinterfaceopen>");
        const std::string session = program->ReceiveTask();
        EXPECT_THAT(session, HasSubstr("<mainform><![CDATA[Morva tav100]]></mainform>"));
        EXPECT_THAT(session, HasSubstr("<label>mainform</label>"));
        program->SendTask("<reportsessionbegin/>");
        EXPECT_THAT(program->ReceiveTask(), HasSubstr("<useraction>showkeep</useraction>"));
        for (size_t i = 0; i < s_imagesOfASheet; ++i) {
            shownImages.push_back(
                OsXmlReadElement(program->ReceiveTaskContaining("<showimage>"), "imagefilename"));
            EXPECT_FALSE(TemporaryRoot::Read(shownImages.back()).empty());
        }
        EXPECT_THAT(program->ReceiveTask(), HasSubstr("<showend>"));
        EXPECT_THAT(program->ReceiveTask(), HasSubstr("<useraction>keep</useraction>"));
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ(driver.SendCommands("<getoutput/>").Status(), "noimageready");
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(1));
    }
    void FetchImages(size_t a_images)
    {
        for (size_t i = 0; i < a_images; ++i) {
            const DriverReply image = driver.Next();
            ASSERT_EQ(image.Status(), "success") << i;
            driver.ReleaseImage(image);
        }
    }
    // Fetches the remaining images, and returns their number.
    size_t FetchRemainingImages()
    {
        size_t images = 0;
        DriverReply last = driver.Next();
        for (; last.Status() == "success"; last = driver.Next()) {
            driver.ReleaseImage(last);
            ++images;
        }
        EXPECT_EQ(last.Status(), "endofoutput");
        return images;
    }

    RunningDriver driver{{"sheets 3", "sheet 2 question keep"}, GetParam()};
    std::optional<FakeUiProgram> program; // must be destroyed before the driver's OS services
    std::vector<std::string> shownImages;
};
INSTANTIATE_TEST_SUITE_P(Driver, Assistant, testing::Values(nullptr, ""), [](const auto& a_info) {
    return std::string(a_info.param == nullptr ? "Alone" : "WithMirel");
});

TEST_P(Assistant, TheUserDecidesAboutADoubtfulSheet)
{
    for (const auto& [answer, images] : {std::pair("keep", 2), {"drop", 1}, {"stop", 0}}) {
        ScanUntilQuestion();
        for (const std::string& image : shownImages) {
            program->SendTask("<imageend>" + OsXmlCreateElement("imagefilename", image) +
                              "</imageend>");
            EXPECT_THAT(program->ReceiveTask(), HasSubstr("<status>success</status>"));
            EXPECT_TRUE(WaitUntil([&] { return TemporaryRoot::Read(image).empty(); }));
        }
        program->SendTask("<userinput>" + OsXmlCreateElement("useraction", answer) +
                          "</userinput>");
        EXPECT_EQ(FetchRemainingImages(), images * s_imagesOfASheet) << answer;
        std::thread leaver([&] {
            EXPECT_THAT(program->ReceiveTaskContaining("<interfaceclose>"), Not(""));
            program->CloseConnections();
        });
        EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");
        leaver.join();
        shownImages.clear();
        driver.ControlSimulator("sheets 3");
    }
}

TEST_P(Assistant, UsesTheScannersProposalWithoutAnAnswer)
{
    ScanUntilQuestion();
    program->CloseConnections();
    EXPECT_EQ(FetchRemainingImages(), 2 * s_imagesOfASheet);
    for (const std::string& image : shownImages) {
        EXPECT_EQ(TemporaryRoot::Read(image), "") << "the scanner has it back";
    }
    EXPECT_EQ(driver.SendCommands("<scanend/>").Status(), "success");

    setenv("TAV_FORCETOLLMERENUI", "none", 1); // as if no assistant were installed
    driver.ControlSimulator("sheets 3");
    EXPECT_EQ(driver.RunScan().size(), 3 * s_imagesOfASheet + 1);
}

TEST_P(Assistant, TheSessionCanEndDuringAQuestion)
{
    ScanUntilQuestion();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(driver.SendCommands("<sessionend/>").Status(), "success");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    EXPECT_THAT(program->ReceiveTaskContaining("<interfaceclose>"), Not(""));

    setenv("TAV_FORCETOLLMERENUI", "none", 1);
    EXPECT_EQ(driver.SendCommands("<sessionbegin/>").Status(), "success");
    driver.ControlSimulator("sheets 3");
    EXPECT_EQ(driver.RunScan().size(), 3 * s_imagesOfASheet + 1) << "the next one is as good";
}

} // namespace
