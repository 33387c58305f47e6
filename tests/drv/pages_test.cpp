// What the pages show works: their examples are done here. Those that list commands and settings
// are made of the tables that the driver walks; tools/pages.sh writes them anew.

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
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

std::string PngHead()
{
    std::string head = "\x89PNG\r\n\x1A\n";
    head.resize(32); // without a size
    return head;
}

// Pages speak of a whole computer, tests have a folder.
std::string Below(const std::string& a_root, std::string a_example)
{
    if (const size_t path = a_example.find(">/"); path != a_example.npos) {
        a_example.insert(path + 1, a_root);
    }
    return a_example;
}

// What stands between the backticks of a page, "contrast=20".
std::vector<std::string> CodeIn(std::string_view a_text)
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

std::vector<const DrvCommand*> AllCommands()
{
    std::vector<const DrvCommand*> commands;
    for (const DrvCommandGroup* const group : CDrvDispatch::Groups()) {
        for (const DrvCommand& command : group->commands) {
            if (command.enter != nullptr || command.exit != nullptr) {
                commands.push_back(&command);
            }
        }
    }
    return commands;
}

std::string ExampleOf(const DrvCommand& a_command)
{
    const std::string name(a_command.name);
    return "<" + name + ">" + a_command.example + "</" + name + ">";
}

std::string StatesOf(const DrvCommand& a_command)
{
    static constexpr const char* s_states[] = {
        "",          "closed",     "opened",   "session",        "scan",
        "calibrate", "diagnostic", "download", "color learning", "window",
    };
    static_assert(std::size(s_states) == DRV_STATE_LAST);
    if ((a_command.states & DRV_IN_SESSION) == DRV_IN_SESSION) {
        return a_command.states == DRV_IN_ALL       ? "any state"
               : a_command.states == DRV_IN_SESSION ? "any state of a session"
                                                    : "any state but closed";
    }
    std::string states;
    for (int state = DRV_STATE_CLOSED; state < DRV_STATE_LAST; ++state) {
        if ((a_command.states >> state & 1) != 0) {
            states += (states.empty() ? "" : ", ") + std::string(s_states[state]);
        }
    }
    return states;
}

std::string Commands()
{
    std::string page = "| Command | Does | Allowed in |\n|---|---|---|\n";
    for (const DrvCommand* const command : AllCommands()) {
        EXPECT_NE(nullptr, command->about)
            << "say in the row of <" << command->name << "> what it does";
        page += "| `" + ExampleOf(*command) + "` | " + OsStrOr(command->about) + " | " +
                StatesOf(*command) +
                (*command->after == '\0' ? "" : ", after `" + std::string(command->after) + "`") +
                " |\n";
    }
    return page;
}

// Does the examples of the page, each in the states that it names. The table says how to get there.
class CommandExamples : public WindowedDriver {
public:
    CommandExamples() : WindowedDriver({})
    {
        EXPECT_TRUE(KeepServices()); // it is closed, and opened again
        InstalledTree::Write(Tree().Path("tmp/firmware.bin"), std::string(77, 'x'));
        InstalledTree::Write(Tree().Path("tmp/seal.png"), PngHead());
    }

    void DoAll(const DrvCommand& a_command)
    {
        SCOPED_TRACE(a_command.name);
        const bool isForMany = (a_command.states & DRV_IN_SESSION) == DRV_IN_SESSION;
        for (int state = DRV_STATE_CLOSED; state < DRV_STATE_LAST; ++state) {
            if (isForMany ? state == DRV_STATE_INITIALIZED : IsAllowed(a_command, state)) {
                Reach(state);
                DoAfterOthers(a_command);
            }
        }
    }

    // Of a page that is written by hand.
    void DoAll(const std::string& a_page)
    {
        for (const std::string& example : CodeIn(a_page)) {
            const std::vector<const DrvCommand*> commands = AllCommands();
            const auto command = std::ranges::find_if(commands, [&](const DrvCommand* a_each) {
                const std::string name(a_each->name);
                return example.starts_with("<" + name + "><") &&
                       example.ends_with("</" + name + ">");
            });
            if (command != commands.end()) {
                Reach(DRV_STATE_INITIALIZED);
                Control("button 1"); // an event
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
        const std::vector<const DrvCommand*> commands = AllCommands();
        return **std::ranges::find_if(commands, a_isIt, [](const auto* a_each) { return *a_each; });
    }
    static const DrvCommand& Find(std::string_view a_name)
    {
        return Find([&](const DrvCommand& a_command) { return a_command.name == a_name; });
    }

    void Reach(int a_state)
    {
        if (m_state > a_state || (m_state > DRV_STATE_INITIALIZED && m_state != a_state)) {
            DoExample(Find(a_state == DRV_STATE_CLOSED ? "interfaceclose" : "sessionend"));
        }
        while (m_state != a_state) {
            const int next = m_state < DRV_STATE_INITIALIZED ? m_state + 1 : a_state;
            DoExample(Find([&](const DrvCommand& a_command) { return a_command.leadsTo == next; }));
        }
    }

    void DoAfterOthers(const DrvCommand& a_command, bool a_mayFail = false)
    {
        const std::string after = a_command.after;
        if (after.starts_with('<')) {
            const DrvCommand& other = Find(std::string_view(after).substr(1, after.size() - 2));
            if (&other != m_last && IsAllowed(other, m_state)) {
                DoAfterOthers(other, true); // it may be done already
            }
        } else if (const size_t sign = after.find('='); sign != after.npos) {
            EXPECT_EQ(Set(after.substr(0, sign), after.substr(sign + 1)).Status(), "success");
        }
        Run(a_command, ExampleOf(a_command), a_mayFail);
    }

    void DoExample(const DrvCommand& a_command) { Run(a_command, ExampleOf(a_command)); }
    void Run(const DrvCommand& a_command, std::string a_example, bool a_mayFail = false)
    {
        const int leadsTo = a_command.leadsTo | a_command.leadsAlwaysTo; // it has one of them
        a_example = Below(Tree().Root(), a_example);
        if (a_command.name == "sessionbegin") {
            a_example.insert(a_example.rfind('<'), "<ui>*</ui>");
            program.emplace();
        }
        if (leadsTo == DRV_STATE_OPENED || leadsTo == DRV_STATE_CLOSED) {
            program->Leave(); // else it is waited for
        }
        Control("sheets 9");
        for (int sheet = 1; sheet <= 9; ++sheet) {
            Control("sheet " + std::to_string(sheet) + " autocoloramount 40");
        }
        std::string status = "success";
        if (a_command.name == "uibegin") {
            OpenWindow(a_example);
        } else {
            const std::string later =
                a_example.find("eventlist") == a_example.npos ? "busy noimageready" : "fail";
            WaitUntil([&] {
                status = Do(a_example).Status();
                return later.find(status) == later.npos; // those ask again
            });
        }
        EXPECT_TRUE(status == "success" || a_mayFail) << a_example << ": " << status;
        m_state = leadsTo == 0 ? m_state : leadsTo;
        m_last = &a_command;
    }

    int m_state = DRV_STATE_INITIALIZED;
    const DrvCommand* m_last = nullptr;
};

// ---- Settings

// The example of a setting and what it needs stay as somebody has written them into the page, since
// he knows what people want. Whether they work, and all else, is asked anew.
struct SettingRow {
    std::string value;
    std::string needs;
};

class SettingExamples : public RunningDriver {
public:
    SettingExamples()
    {
        EXPECT_EQ(Open().Status(), "success");
        InstalledTree::Write(Tree().Path("var/morva/tav900/profiles/stamps/seal.png"), PngHead());
        InstalledTree::Write(Tree().Path("tmp/alarm.wav"), "RIFF");
    }

    // From the settings as the scanner comes. Gives what has been refused.
    std::string Try(const std::string& a_images, const std::vector<std::string>& a_settings)
    {
        Do("<reset></reset>");
        std::string refused =
            Step("windowenabledlist=front" + a_images + "_00,rear" + a_images + "_00");
        for (const std::string& setting : a_settings) {
            refused += Step(setting);
        }
        return refused;
    }

    std::string Row(const DbLookup2& a_record, SettingRow a_row)
    {
        Set("language", "en_usa"); // a reset leaves it as it is
        std::string label = a_record.label;
        std::erase(label, '&'); // marks the key of a window's field
        label.resize(label.find_last_not_of(": ") + 1);
        const std::string example = a_record.driverLexicon + ("=" + a_row.value);
        std::vector<std::string> steps = CodeIn(a_row.needs);
        steps.push_back(example);
        for (const char* const images : {"bitonal", "color"}) {
            if (!a_row.needs.starts_with(images[0] == 'b' ? "color" : "black and white")) {
                const std::string refused = Try(images, steps);
                EXPECT_EQ(!refused.empty(), a_row.needs == "can only be read")
                    << "mend the example in docs/settings.md, or say what it needs: " << refused;
            }
        }
        return "| `" + example + "` | " + a_row.needs + " | " + label + " | " + ValuesOf(a_record) +
               " |\n";
    }

private:
    // "imageresolutionx=300_dpi"; several values for the list of images. Gives what is refused.
    std::string Step(const std::string& a_setting)
    {
        const std::string id = a_setting.substr(0, a_setting.find('='));
        std::string value = a_setting.substr(id.size() + 1);
        if (value.starts_with('/')) {
            value.insert(0, Tree().Root());
        }
        const std::string status =
            (id == "windowenabledlist" ? SetImages(value) : Set(id, value)).Status();
        return status == "success" ? "" : a_setting + " is " + status + ". ";
    }

    // What can be chosen now.
    std::string ValuesOf(const DbLookup2& a_record)
    {
        static constexpr std::pair<EDBID, const char*> s_units[] = {
#include "db_units.inc"
        };
        const DriverReply reply = Get(a_record.driverLexicon);
        if (const DriverReply range = {reply["range"]}; !range.text.empty()) {
            const auto* const unit = std::ranges::find(
                s_units, a_record.id, [](const auto& a_unit) { return a_unit.first; });
            const std::string step = range["rangestep"];
            return range["rangemin"] + " to " + range["rangemax"] +
                   (unit == std::end(s_units) ? "" : ", in " + std::string(unit->second)) +
                   (step == "1" ? "" : ", in steps of " + step);
        }
        std::string values;
        const std::string list = reply["enum"];
        for (OsXmlElements items(list, "value"); items.Next();) {
            std::string value(items.Content());
            if (value.starts_with(Tree().Root())) {
                value.erase(0, Tree().Root().size());
            }
            values += (values.empty() ? "`" : ", `") + value + "`";
        }
        return values.empty() ? "a text" : values;
    }
};

std::string Settings(const std::string& a_page)
{
    SettingExamples examples;
    std::map<std::string, SettingRow> rows;
    std::istringstream lines(a_page);
    for (std::string line; std::getline(lines, line);) {
        const size_t second = std::min(line.find(" | "), line.size());
        const std::vector<std::string> code = CodeIn(line.substr(0, second));
        const std::string cell = line.substr(second, line.find(" |", second + 3) - second);
        if (code.size() == 1 && code[0].find('=') != code[0].npos) {
            const size_t sign = code[0].find('=');
            rows[code[0].substr(0, sign)] = {code[0].substr(sign + 1), cell.substr(3)};
        } else if (const std::vector<std::string> wish = CodeIn(cell); !wish.empty()) {
            const bool isColor = cell.find("in black and white") == cell.npos;
            EXPECT_EQ(examples.Try(isColor ? "color" : "bitonal", wish), "") << line;
        }
    }
    const std::string ids = examples.Get("idlist").text;
    std::set<std::string, std::less<>> names;
    for (OsXmlElements items(ids, "id"); items.Next();) {
        names.emplace(items.Content());
    }
    std::string page = "| Example | Needs | Is called | Values |\n|---|---|---|---|\n";
    for (const std::string& name : names) {
        page += examples.Row(*g_dbTable.database->LookupDriverLexicon(name.c_str()), rows[name]);
    }
    return page;
}

// ---- The pages

// What is made of tables is the last table of its page; what stands above it is written by hand.
void Check(const char* a_name, const std::function<std::string(const std::string& a_page)>& a_make)
{
    const std::string file = std::string(SOURCE_DIR "/docs/") + a_name;
    const std::string before = InstalledTree::Read(file);
    const std::string page = before.substr(0, before.rfind("\n\n") + 2) + a_make(before);
    if (std::getenv("SCANCORE_WRITE_PAGES") != nullptr) {
        InstalledTree::Write(file, page);
    }
    EXPECT_TRUE(InstalledTree::Read(file) == page)
        << a_name << " is out of date: run tools/pages.sh, and commit what it changes";
}

TEST(Pages, TellAllCommands)
{
    Check("commands.md", [](const std::string&) { return Commands(); });
}

TEST(Pages, TellAllSettings)
{
    if (IsRunAs("tav900")) {
        Check("settings.md", Settings);
    }
}

// What happens without being asked for: the driver's events, and the calls of device libraries.
TEST(Pages, TellAllEvents)
{
    RunningDriver driver;
    ASSERT_EQ(driver.Open().Status(), "success");
    const std::string forFrontEnds = InstalledTree::Read(SOURCE_DIR "/docs/front-end.md");
    const std::string forLibraries = InstalledTree::Read(SOURCE_DIR "/docs/device-library.md");
    const std::string table = forFrontEnds.substr(forFrontEnds.find("| `<event>` |"));
    CDevEvents events([] {}, {});
    events.AllowImages(true);
    for (unsigned event = DEV_EVENT_DEVICEBUTTON; event < DEV_EVENT_LAST; ++event) {
        COsXmlTask report(nullptr, 0);
        events.Set(static_cast<EDEVEVENT>(event));
        events.Report(&report);
        const std::string word = OsXmlElement(report.GetTaskBuffer(), "event");
        EXPECT_TRUE(table.find("`" + word + "`") != table.npos || event == DEV_EVENT_IDMODIFIED)
            << "say in docs/front-end.md what the event " << word << " means";
    }
    const std::string log = driver.Log();
    for (OsXmlElements calls(log, "callbackname"); calls.Next();) {
        const std::string name = "`" + std::string(calls.Content()) + "`";
        EXPECT_NE(forLibraries.find(name), forLibraries.npos)
            << "say in docs/device-library.md what the call " << name << " tells";
    }
}

TEST(Pages, TellFrontEndsWhatWorks)
{
    CommandExamples().DoAll(InstalledTree::Read(SOURCE_DIR "/docs/front-end.md"));
}

TEST(Pages, TellWhoLooksAfterScannersWhatWorks)
{
    RunningDriver driver({"config serialnumber A1"});
    ASSERT_TRUE(RunningDriver::KeepServices());
    ASSERT_EQ(driver.Open().Status(), "success");
    EXPECT_EQ(driver.Scan().back().Status(), "endofoutput");
    driver.Do("<interfaceclose/>");
    std::filesystem::create_directory(driver.Tree().Path("tmp/logs"));
    std::istringstream lines(InstalledTree::Read(SOURCE_DIR "/docs/data.md"));
    for (std::string line; std::getline(lines, line);) {
        if (line.starts_with("| `") && !line.starts_with("| `<interfaceclose>")) { // the last
            const std::string example = Below(driver.Tree().Root(), CodeIn(line).front());
            const std::string reply = OsStrOr(DataEntry(("<task>" + example + "</task>").c_str()));
            EXPECT_EQ(OsXmlElement(reply, "status"), example.starts_with("<set>") ? "" : "success")
                << example;
        }
    }
}

TEST(Pages, ShowCommandsThatWork)
{
    if (!IsRunAs("tav900")) {
        return;
    }
    CommandExamples examples;
    for (const DrvCommand* const command : AllCommands()) {
        examples.DoAll(*command);
    }
}

} // namespace
