// The pages that list commands and settings, for people who write front ends, are made of the
// tables that the driver walks. tools/pages.sh writes them anew.

#include <algorithm>
#include <cstdlib>
#include <gtest/gtest.h>

#include "db/values/db_cdbtable.h"
#include "drv/drv_cdrvdispatch.h"
#include "os/base/text/os_strgive.h"
#include "tests/support/loaded_database.h"

namespace {

std::string Commands()
{
    static constexpr const char* s_states[] = {
        "",          "closed",     "opened",   "session",        "scan",
        "calibrate", "diagnostic", "download", "color learning", "window",
    };
    static_assert(std::size(s_states) == DRV_STATE_LAST);
    std::vector<const DrvCommand*> commands;
    for (const DrvCommandGroup* const group : CDrvDispatch::Groups()) {
        for (const DrvCommand& command : group->commands) {
            if (command.enter != nullptr || command.exit != nullptr) {
                commands.push_back(&command);
            }
        }
    }
    std::string page =
        "# The commands of `DriverEntry`\n\nMade by `tools/pages.sh`. [How to write a "
        "front end](front-end.md) tells the rest.\n\n| Command | Does | Allowed "
        "in |\n|---|---|---|\n";
    for (const DrvCommand* const command : commands) {
        const std::string name(command->name);
        EXPECT_NE(nullptr, command->about) << "say in the row of <" << name << "> what it does";
        page += "| `<" + name + ">" + command->example + "</" + name + ">` | " +
                OsStrOr(command->about) + " | ";
        if ((command->states & DRV_IN_SESSION) == DRV_IN_SESSION) {
            page += command->states == DRV_IN_ALL       ? "any state |\n"
                    : command->states == DRV_IN_SESSION ? "any state of a session |\n"
                                                        : "any state but closed |\n";
            continue;
        }
        std::string states;
        for (int state = DRV_STATE_CLOSED; state < DRV_STATE_LAST; ++state) {
            if ((command->states >> state & 1) != 0) {
                states += (states.empty() ? "" : ", ") + std::string(s_states[state]);
            }
        }
        page += states + " |\n";
    }
    return page;
}

const CDbDatum* AnyOf(EDBID a_id)
{
    const CDbDatum* found = nullptr;
    for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST && found == nullptr; ++bin) {
        found = g_dbTable.Get(0, a_id, bin);
    }
    return found;
}

// What can be written for it, and an example.
std::pair<std::string, std::string> ValuesOf(const DbLookup2& a_record)
{
    constexpr size_t most = 6;
    std::string words;
    std::string example;
    size_t count = 0;
    for (const DbLookupEnum& value : a_record.values) {
        if (*value.lexicon != '\0' && ++count <= most) {
            words += (words.empty() ? "`" : ", `") + std::string(value.lexicon) + "`";
            example = count <= 2 ? value.lexicon : example;
        }
    }
    if (count > 0) {
        return {words + (count > most ? ", ... (" + std::to_string(count) + ")" : ""), example};
    }
    const CDbDatum* const datum = AnyOf(a_record.id);
    const bool isText = datum == nullptr || datum->GetDataType() != DB_DATATYPE_LONG;
    return isText ? std::pair("a text", "text") : std::pair("a number", "10");
}

std::string Settings(CDatabase& a_database)
{
    std::vector<const DbLookup2*> records;
    for (const DbLookup2& record : a_database.GetDbLookup()->Records()) {
        if (*record.driverLexicon != '\0') {
            records.push_back(&record);
        }
    }
    std::ranges::sort(records, {}, [](const DbLookup2* a_record) {
        return std::string_view(a_record->driverLexicon);
    });
    std::string page =
        "# The settings of scanners\n\nMade by `tools/pages.sh`. A scanner has some of them: "
        "`<get><id>idlist</id></get>` names them, and `<get>` of one tells what can be chosen "
        "now. `contrast=20` stands for `<set><id>contrast</id><valuecurrent>20</valuecurrent>"
        "</set>`.\n\n| Example | Is called | Values |\n|---|---|---|\n";
    for (const DbLookup2* const record : records) {
        const auto [values, example] = ValuesOf(*record);
        std::string label = record->label;
        std::erase(label, '&'); // marks the key of a window's field
        label.resize(label.find_last_not_of(": ") + 1);
        page += "| `" + std::string(record->driverLexicon) + "=" + example + "` | " + label +
                " | " + values + " |\n";
    }
    return page;
}

class Pages : public testing::Test, public LoadedDatabase {
protected:
    Pages() : LoadedDatabase("tav900") {}

    static void Check(const char* a_name, const std::string& a_page)
    {
        const std::string file = std::string(SOURCE_DIR "/docs/") + a_name;
        if (std::getenv("SCANCORE_WRITE_PAGES") != nullptr) {
            InstalledTree::Write(file, a_page);
        }
        EXPECT_TRUE(InstalledTree::Read(file) == a_page)
            << a_name << " is out of date: run tools/pages.sh, and commit what it changes";
    }
};

TEST_F(Pages, TellWhatTheTablesSay)
{
    Check("commands.md", Commands());
    Check("settings.md", Settings(db));
}

} // namespace
