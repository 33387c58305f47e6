// Tests that the examples in the pages of docs/ work. The tables of commands and settings in these
// pages are generated from the driver's own tables. tools/pages.sh writes them.

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <iterator>
#include <map>
#include <set>
#include <sstream>

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbtable.h"
#include "dev/dev_cdevevents.h"
#include "drv/driverentry.h"
#include "drv/drv_cdrvdispatch.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/other_model.h"
#include "tests/support/windowed_driver.h"

namespace {

std::string CreatePngHeader()
{
    std::string head = "\x89PNG\r\n\x1A\n";
    head.resize(32); // the header of a PNG file, without the size of the picture
    return head;
}

// Returns an example from a page, with its path changed to a path below a_root. The pages use
// absolute paths, but a test has its own root folder.
std::string PrefixPaths(const std::string& a_root, std::string a_example)
{
    if (const size_t path = a_example.find(">/"); path != a_example.npos) {
        a_example.insert(path + 1, a_root);
    }
    return a_example;
}

// Returns the strings between backticks in a text, such as "contrast=20".
std::vector<std::string> FindCodeSpans(std::string_view a_text)
{
    std::vector<std::string> code;
    for (size_t from = a_text.find('`'); from != a_text.npos; from = a_text.find('`', from)) {
        const size_t end = std::min(a_text.find('`', from + 1), a_text.size() - 1);
        code.emplace_back(a_text.substr(from + 1, end - from - 1));
        from = end + 1;
    }
    return code;
}

// ---- Commands

std::vector<const DrvCommand*> ListCommands()
{
    std::vector<const DrvCommand*> commands;
    for (const DrvCommandGroup* const group : CDrvDispatch::GetCommandGroups()) {
        for (const DrvCommand& command : group->commands) {
            if (command.enter != nullptr || command.exit != nullptr) {
                commands.push_back(&command);
            }
        }
    }
    return commands;
}

std::string CreateExample(const DrvCommand& a_command)
{
    const std::string name(a_command.name);
    return "<" + name + ">" + a_command.example + "</" + name + ">";
}

// Returns the states in which a command is allowed, as docs/commands.md names them. On this page,
// "any" means all states except "closed", because a closed driver executes only <interfaceopen>.
std::string DescribeStates(const DrvCommand& a_command)
{
    static constexpr const char* s_states[] = {
        "",          "closed",     "opened",   "ready",          "scan",
        "calibrate", "diagnostic", "download", "color learning", "settings window",
    };
    static_assert(std::size(s_states) == DRV_STATE_LAST);
    if ((a_command.states & DRV_IN_SESSION) == DRV_IN_SESSION) {
        return a_command.states == DRV_IN_SESSION ? "any except opened" : "any";
    }
    std::string states;
    for (int state = DRV_STATE_CLOSED; state < DRV_STATE_LAST; ++state) {
        if ((a_command.states >> state & 1) != 0) {
            states += (states.empty() ? "" : ", ") + std::string(s_states[state]);
        }
    }
    return states;
}

std::string CreateCommandRow(const DrvCommand& a_command)
{
    EXPECT_NE(nullptr, a_command.about)
        << "say in the row of <" << a_command.name << "> what it does";
    const std::string after = a_command.prerequisite;
    const bool isSetting = after.find('=') != after.npos;
    return "| `" + CreateExample(a_command) + "` | " + OsStrOrDefault(a_command.about) + " | " +
           DescribeStates(a_command) + (isSetting ? ", with `" + after + "`" : "") + " |\n";
}

// Returns a_page with updated rows for all commands. The order of the rows and their sections are
// written by hand, and don't change. Commands that the page lacks are added to its last table.
std::string Commands(const std::string& a_page)
{
    std::map<std::string, const DrvCommand*, std::less<>> commands;
    for (const DrvCommand* const command : ListCommands()) {
        commands.emplace(command->name, command);
    }
    std::string page;
    std::istringstream lines(a_page);
    for (std::string line; std::getline(lines, line);) {
        constexpr std::string_view front = "| `<"; // the name of the command follows
        if (!line.starts_with(front)) {
            page += line + "\n";
            continue;
        }
        const size_t end = line.find('>');
        const auto command = commands.extract(line.substr(front.size(), end - front.size()));
        page += command.empty() ? "" : CreateCommandRow(*command.mapped());
    }
    for (const auto& [name, command] : commands) {
        page += CreateCommandRow(*command);
    }
    return page;
}

// Runs the examples of commands. Each example runs in the states in which the page allows its
// command. The driver's table of commands (DrvCommand) specifies which commands lead to these
// states.
class CommandExamples : public DriverWithSettingsWindow {
public:
    CommandExamples() : DriverWithSettingsWindow({})
    {
        EXPECT_TRUE(KeepServicesRunning()); // the examples close the driver and open it again
        TemporaryRoot::Write(Tree().Path("tmp/firmware.bin"), std::string(77, 'x'));
        TemporaryRoot::Write(Tree().Path("tmp/seal.png"), CreatePngHeader());
    }

    void RunExamples(const DrvCommand& a_command)
    {
        SCOPED_TRACE(a_command.name);
        const bool isForMany = (a_command.states & DRV_IN_SESSION) == DRV_IN_SESSION;
        for (int state = DRV_STATE_CLOSED; state < DRV_STATE_LAST; ++state) {
            if (isForMany ? state == DRV_STATE_INITIALIZED : IsAllowed(a_command, state)) {
                EnterState(state);
                RunWithPrerequisite(a_command);
            }
        }
    }

    // Runs all examples in a page that is written by hand. a_page is the text of the page.
    void RunExamples(const std::string& a_page)
    {
        for (const std::string& example : FindCodeSpans(a_page)) {
            const std::vector<const DrvCommand*> commands = ListCommands();
            const auto command = std::ranges::find_if(commands, [&](const DrvCommand* a_each) {
                const std::string name(a_each->name);
                return example.starts_with("<" + name + "><") &&
                       example.ends_with("</" + name + ">");
            });
            if (command != commands.end()) {
                EnterState(DRV_STATE_INITIALIZED);
                ControlSimulator("button 1"); // so that there is an event to report
                Run(**command, example);
            }
        }
    }

private:
    static bool IsAllowed(const DrvCommand& a_command, int a_state)
    {
        return (a_command.states >> a_state & 1) != 0;
    }
    static const DrvCommand& Find(const std::function<bool(const DrvCommand&)>& a_isIt)
    {
        const std::vector<const DrvCommand*> commands = ListCommands();
        return **std::ranges::find_if(commands, a_isIt, [](const auto* a_each) { return *a_each; });
    }
    static const DrvCommand& Find(std::string_view a_name)
    {
        return Find([&](const DrvCommand& a_command) { return a_command.name == a_name; });
    }

    void EnterState(int a_state)
    {
        if (m_state > a_state || (m_state > DRV_STATE_INITIALIZED && m_state != a_state)) {
            RunExample(Find(a_state == DRV_STATE_CLOSED ? "interfaceclose" : "sessionend"));
        }
        while (m_state != a_state) {
            const int next = m_state < DRV_STATE_INITIALIZED ? m_state + 1 : a_state;
            RunExample(Find(
                [&](const DrvCommand& a_command) { return a_command.stateAfterSuccess == next; }));
        }
    }

    void RunWithPrerequisite(const DrvCommand& a_command, bool a_mayFail = false)
    {
        const std::string after = a_command.prerequisite;
        if (after.starts_with('<')) {
            const DrvCommand& other = Find(std::string_view(after).substr(1, after.size() - 2));
            if (&other != m_lastCommand && IsAllowed(other, m_state)) {
                // This command may fail, because it may have been run already.
                RunWithPrerequisite(other, true);
            }
        } else if (const size_t sign = after.find('='); sign != after.npos) {
            EXPECT_EQ(Set(after.substr(0, sign), after.substr(sign + 1)).Status(), "success");
        }
        Run(a_command, CreateExample(a_command), a_mayFail);
    }

    void RunExample(const DrvCommand& a_command) { Run(a_command, CreateExample(a_command)); }
    void Run(const DrvCommand& a_command, std::string a_example, bool a_mayFail = false)
    {
        const int leadsTo =
            a_command.stateAfterSuccess | a_command.stateInAnyCase; // one of them is 0
        a_example = PrefixPaths(Tree().RootPath(), a_example);
        if (a_command.name == "sessionbegin") {
            a_example.insert(a_example.rfind('<'), "<ui>*</ui>");
            program.emplace();
        }
        if (leadsTo == DRV_STATE_OPENED || leadsTo == DRV_STATE_CLOSED) {
            program->CloseConnections(); // otherwise, the driver waits for the end of this program
        }
        ControlSimulator("sheets 9");
        for (int sheet = 1; sheet <= 9; ++sheet) {
            ControlSimulator("sheet " + std::to_string(sheet) + " autocoloramount 40");
        }
        std::string status = "success";
        if (a_command.name == "uibegin") {
            OpenSettingsWindow(a_example);
        } else {
            // If the reply has one of these statuses, the example is sent again.
            const std::string later =
                a_example.find("eventlist") == a_example.npos ? "busy noimageready" : "fail";
            WaitUntil([&] {
                status = SendCommands(a_example).Status();
                return later.find(status) == later.npos;
            });
        }
        EXPECT_TRUE(status == "success" || a_mayFail) << a_example << ": " << status;
        m_state = leadsTo == 0 ? m_state : leadsTo;
        m_lastCommand = &a_command;
    }

    int m_state = DRV_STATE_INITIALIZED;
    const DrvCommand* m_lastCommand = nullptr;
};

// ---- Settings

// The columns of the tables that are written by hand: an example value, the effect of the setting,
// and what it requires. The test checks that the examples work. The other columns are generated.
struct SettingRow {
    std::string value;
    std::string about;
    std::string requirement;
    std::vector<std::string> names; // of the settings in this row; all of them have the same values
};

class SettingExamples : public RunningDriver {
public:
    SettingExamples() : RunningDriver({"flatbed"})
    {
        EXPECT_EQ(Open().Status(), "success");
        TemporaryRoot::Write(Tree().Path("var/morva/tav900/profiles/stamps/seal.png"),
                             CreatePngHeader());
        TemporaryRoot::Write(Tree().Path("tmp/alarm.wav"), "RIFF");
    }

    // Resets all settings, then changes those in a_settings. a_images is the image type to scan.
    // Returns which changes were refused.
    std::string ApplySettings(const std::string& a_images,
                              const std::vector<std::string>& a_settings)
    {
        SendCommands("<reset></reset>");
        std::string refused =
            ApplySetting("windowenabledlist=front" + a_images + "_00,rear" + a_images + "_00");
        for (const std::string& setting : a_settings) {
            refused += ApplySetting(setting);
        }
        return refused;
    }

    std::string CreateSettingRow(const SettingRow& a_row)
    {
        std::string settings;
        std::string values;
        for (const std::string& name : a_row.names) {
            EXPECT_NE(a_row.about, "") << "say in docs/settings.md what " << name << " does";
            const std::string example = name + "=" + a_row.value;
            std::vector<std::string> steps = FindCodeSpans(a_row.requirement);
            steps.push_back(example);
            for (const char* const images : {"bitonal", "color"}) {
                if (!a_row.requirement.starts_with(images[0] == 'b' ? "color"
                                                                    : "black-and-white")) {
                    const std::string refused = ApplySettings(images, steps);
                    EXPECT_EQ(!refused.empty(), a_row.requirement == "(read-only)")
                        << "mend the example in docs/settings.md, or say what it needs: "
                        << refused;
                }
            }
            const std::string own = DescribeValues(name);
            EXPECT_TRUE(values.empty() || values == own) << "give " << name << " its own row";
            values = own;
            settings += settings.empty() ? "`" + example + "`" : ", `" + name + "`";
        }
        return "| " + settings + " | " + a_row.about + " | " + a_row.requirement + " | " + values +
               " |\n";
    }

private:
    // Changes a setting, such as "imageresolutionx=300_dpi". Returns an error message if the change
    // is refused. The value of windowenabledlist can contain several images.
    std::string ApplySetting(const std::string& a_setting)
    {
        const std::string id = a_setting.substr(0, a_setting.find('='));
        std::string value = a_setting.substr(id.size() + 1);
        if (value.starts_with('/')) {
            value.insert(0, Tree().RootPath());
        }
        const std::string status =
            (id == "windowenabledlist" ? SelectImages(value) : Set(id, value)).Status();
        return status == "success" ? "" : a_setting + " is " + status + ". ";
    }

    // Returns the last two columns of a row: the default, and the values that the setting accepts
    // now. The defaults of texts are left out.
    std::string DescribeValues(const std::string& a_name)
    {
        const DriverReply reply = Get(a_name);
        const DriverReply initial = {reply["reportrangedefault"] + reply["reportenumdefault"]};
        const bool isShown = !initial.text.empty() && reply["readonly"] == "false";
        return (isShown ? "`" + RemoveRootPath(initial.GetSettingValue()) + "`" : "") + " | " +
               DescribeAcceptedValues(a_name, reply);
    }

    // Returns a path without the folder in which the test runs, and other values unchanged.
    std::string RemoveRootPath(const std::string& a_value) const
    {
        return a_value.substr(a_value.starts_with(Tree().RootPath()) ? Tree().RootPath().size()
                                                                     : 0);
    }

    std::string DescribeAcceptedValues(const std::string& a_name, const DriverReply& a_reply) const
    {
        static constexpr std::pair<EDBID, const char*> s_units[] = {
#include "db_units.inc"
        };
        if (const DriverReply range = {a_reply["range"]}; !range.text.empty()) {
            const EDBID id = g_dbSettingTable.database->LookupDriverLexicon(a_name.c_str())->id;
            const auto* const unit =
                std::ranges::find(s_units, id, [](const auto& a_unit) { return a_unit.first; });
            const std::string step = range["rangestep"];
            return range["rangemin"] + " to " + range["rangemax"] +
                   (unit == std::end(s_units) ? "" : ", in units of " + std::string(unit->second)) +
                   (step == "1" ? "" : ", in steps of " + step);
        }
        std::string values;
        const std::string list = a_reply["enum"];
        for (OsXmlElementIterator items(list, "value"); items.Next();) {
            values +=
                (values.empty() ? "`" : ", `") + RemoveRootPath(std::string(items.Content())) + "`";
        }
        return values.empty() ? "text" : values;
    }
};

// Returns the cells of a table row such as "| a | b |", or an empty list for other lines.
std::vector<std::string> SplitRow(std::string_view a_line)
{
    constexpr std::string_view separator = " | ";
    std::vector<std::string> cells;
    if (!a_line.starts_with("| ") || !a_line.ends_with(" |")) {
        return cells;
    }
    a_line = a_line.substr(2, a_line.size() - 4);
    for (size_t end = 0; (end = a_line.find(separator)) != a_line.npos;) {
        cells.emplace_back(a_line.substr(0, end));
        a_line.remove_prefix(end + separator.size());
    }
    cells.emplace_back(a_line);
    return cells;
}

// Returns a_page with updated rows for all settings, as Commands does for commands.
std::string Settings(const std::string& a_page)
{
    SettingExamples examples;
    std::set<std::string> names; // of the settings without a row
    const std::string ids = examples.Get("idlist").text;
    for (OsXmlElementIterator items(ids, "id"); items.Next();) {
        names.emplace(items.Content());
    }
    std::string page;
    std::istringstream lines(a_page);
    for (std::string line; std::getline(lines, line);) {
        const std::vector<std::string> cells = SplitRow(line);
        if (cells.size() == 5 && cells[0].starts_with('`')) {
            // The first cell contains an example, and the names of further settings.
            std::vector<std::string> settings = FindCodeSpans(cells[0]);
            const size_t sign = settings.front().find('=');
            SettingRow row = {settings.front().substr(sign + 1), cells[1], cells[2], {}};
            settings.front().erase(sign);
            std::ranges::copy_if(settings, std::back_inserter(row.names),
                                 [&](const auto& a_name) { return names.erase(a_name) != 0; });
            page += row.names.empty() ? "" : examples.CreateSettingRow(row);
            continue;
        }
        if (cells.size() == 2) { // what the user wants, and the settings for it
            const bool isColor = !cells[0].ends_with("black-and-white images");
            EXPECT_EQ(
                examples.ApplySettings(isColor ? "color" : "bitonal", FindCodeSpans(cells[1])), "")
                << line;
        }
        page += line + "\n";
    }
    for (const std::string& name : names) {
        page += examples.CreateSettingRow({"", "", "", {name}});
    }
    return page;
}

// ---- The pages

// Compares a page with the text that a_update returns for it. tools/pages.sh sets
// SCANCORE_WRITE_PAGES to replace the page.
void CheckPage(const char* a_name,
               const std::function<std::string(const std::string& a_page)>& a_update)
{
    const std::string file = std::string(SOURCE_DIR "/docs/") + a_name;
    const std::string page = a_update(TemporaryRoot::Read(file));
    if (std::getenv("SCANCORE_WRITE_PAGES") != nullptr) {
        TemporaryRoot::Write(file, page);
    }
    EXPECT_TRUE(TemporaryRoot::Read(file) == page)
        << a_name << " is out of date: run tools/pages.sh, and commit what it changes";
}

TEST(Pages, TellAllCommands) { CheckPage("commands.md", Commands); }

TEST(Pages, TellAllSettings)
{
    if (IsModelOrRerunTest("tav900")) {
        CheckPage("settings.md", Settings);
    }
}

// The pages must describe all events that the driver reports, and all callbacks that device
// libraries call.
TEST(Pages, TellAllEvents)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string forFrontEnds = TemporaryRoot::Read(SOURCE_DIR "/docs/front-end.md");
    const std::string forLibraries = TemporaryRoot::Read(SOURCE_DIR "/docs/device-library.md");
    const std::string table = forFrontEnds.substr(forFrontEnds.find("| `<event>` |"));
    CDevEvents events([] {}, {});
    events.SetImageEventsAllowed(true);
    for (unsigned event = DEV_EVENT_DEVICEBUTTON; event < DEV_EVENT_LAST; ++event) {
        COsXmlTask report(nullptr, 0);
        events.Set(static_cast<EDEVEVENT>(event));
        events.MoveEventsToReply(&report);
        const std::string word = OsXmlReadElement(report.GetTaskBuffer(), "event");
        EXPECT_TRUE(table.find("`" + word + "`") != table.npos || event == DEV_EVENT_IDMODIFIED)
            << "say in docs/front-end.md what the event " << word << " means";
    }
    const std::string log = driver.Log();
    for (OsXmlElementIterator calls(log, "callbackname"); calls.Next();) {
        const std::string name = "`" + std::string(calls.Content()) + "`";
        EXPECT_NE(forLibraries.find(name), forLibraries.npos)
            << "say in docs/device-library.md what the call " << name << " tells";
    }
}

TEST(Pages, ExamplesForFrontEndsWork)
{
    CommandExamples().RunExamples(TemporaryRoot::Read(SOURCE_DIR "/docs/front-end.md"));
}

TEST(Pages, ExamplesForDataEntryWork)
{
    RunningDriver driver({"config serialnumber A1"});
    ASSERT_TRUE(RunningDriver::KeepServicesRunning());
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.RunScan().back().Status(), "endofoutput");
    driver.SendCommands("<interfaceclose/>");
    std::filesystem::create_directory(driver.Tree().Path("tmp/logs"));
    std::istringstream lines(TemporaryRoot::Read(SOURCE_DIR "/docs/data.md"));
    for (std::string line; std::getline(lines, line);) {
        // The last example closes DataEntry, so it isn't run here.
        if (line.starts_with("| `") && !line.starts_with("| `<interfaceclose>")) {
            const std::string example =
                PrefixPaths(driver.Tree().RootPath(), FindCodeSpans(line).front());
            const std::string reply =
                OsStrOrDefault(DataEntry(("<task>" + example + "</task>").c_str()));
            EXPECT_EQ(OsXmlReadElement(reply, "status"),
                      example.starts_with("<set>") ? "" : "success")
                << example;
        }
    }
}

TEST(Pages, ExamplesForCommandsWork)
{
    if (!IsModelOrRerunTest("tav900")) {
        return;
    }
    CommandExamples examples;
    for (const DrvCommand* const command : ListCommands()) {
        examples.RunExamples(*command);
    }
}

} // namespace
