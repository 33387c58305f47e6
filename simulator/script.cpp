#include "simulator/script.h"

#include <algorithm>
#include <charconv>
#include <fcntl.h>
#include <fstream>
#include <iterator>
#include <optional>
#include <unistd.h>

#include "simulator/xml.h"

using Arguments = std::string_view;

// Takes the next word off the arguments.
static std::string_view Word(Arguments* a_rest)
{
    const size_t end = std::min(a_rest->find(' '), a_rest->size());
    const std::string_view word = a_rest->substr(0, end);
    a_rest->remove_prefix(std::min(a_rest->find_first_not_of(' ', end), a_rest->size()));
    return word;
}

static std::optional<int> Number(std::string_view a_word)
{
    int number = 0;
    const char* end = a_word.data() + a_word.size();
    const auto [stop, error] = std::from_chars(a_word.data(), end, number);
    const bool isNumber = error == std::errc() && stop == end && number >= 0 && !a_word.empty();
    return isNumber ? std::optional(number) : std::nullopt;
}

bool ReadFile(const std::string& a_path, std::string* a_content)
{
    std::ifstream file(a_path, std::ios::binary);
    a_content->assign(std::istreambuf_iterator<char>(file), {});
    return file.is_open();
}

static bool Sheets(Device* a_device, Arguments a_rest)
{
    const std::optional<int> sheets = Number(a_rest);
    a_device->feeder.sheets = sheets.value_or(0);
    a_device->feeder.number = 1;
    return sheets.has_value();
}

static bool Blank(Sheet* a_sheet, Arguments a_rest)
{
    a_sheet->blankSides.emplace(a_rest);
    return a_rest == "front" || a_rest == "rear";
}

static bool Size(Sheet* a_sheet, Arguments a_rest)
{
    a_sheet->width = Number(Word(&a_rest)).value_or(0);
    a_sheet->height = Number(a_rest).value_or(0);
    return a_sheet->width > 0 && a_sheet->height > 0;
}

static bool Barcode(Sheet* a_sheet, Arguments a_rest)
{
    a_sheet->barcodeType = Word(&a_rest);
    a_sheet->barcode = a_rest;
    return !a_rest.empty();
}

// What the reports can say that needs nothing else of the scanner.
static constexpr std::string_view s_reported[] = {
    "printerindex", "stampcount", "imagetype", "useraction", "imagechunknumber", "imagechunklast"};

static bool Report(Sheet* a_sheet, std::string_view a_what, Arguments a_rest)
{
    if (a_what == "multifeed") {
        a_sheet->elements["multifeed"] = "true";
    } else if (a_what == "parked") {
        a_sheet->elements["paperdestination"] = "parked";
    } else if (a_what == "patch") {
        a_sheet->elements["patchdetected"] = "true";
        a_sheet->elements["patchtype"] = a_rest;
    } else if (std::ranges::find(s_reported, a_what) != std::end(s_reported)) {
        a_sheet->elements[std::string(a_what)] = a_rest;
    } else {
        return false;
    }
    return true;
}

static bool SetSheet(Device* a_device, Arguments a_rest)
{
    const std::optional<int> number = Number(Word(&a_rest));
    const std::string_view what = Word(&a_rest);
    if (!number) {
        return false;
    }
    Sheet* sheet = &a_device->feeder.special[*number];
    return what == "blank"     ? Blank(sheet, a_rest)
           : what == "size"    ? Size(sheet, a_rest)
           : what == "barcode" ? Barcode(sheet, a_rest)
                               : Report(sheet, what, a_rest);
}

static bool Pace(Device* a_device, Arguments a_rest)
{
    a_device->feeder.pace = std::chrono::milliseconds(Number(a_rest).value_or(0));
    return Number(a_rest).has_value();
}

static bool Warmup(Device* a_device, Arguments a_rest)
{
    a_device->warmup = std::chrono::seconds(Number(a_rest).value_or(0));
    a_device->warm = {}; // the lamps are cold
    return Number(a_rest).has_value();
}

static bool On(Device* a_device, Arguments a_rest)
{
    Rule rule;
    rule.task = Word(&a_rest);
    Arguments behind = a_rest;
    if (const std::optional<int> count = Number(Word(&behind))) {
        rule.count = *count;
        a_rest = behind;
    }
    rule.line = a_rest;
    a_device->rules.push_back(rule);
    return !rule.line.empty();
}

static bool Answer(Device* a_device, Arguments a_rest)
{
    if (a_device->wish != nullptr) {
        a_device->wish->status = a_rest;
    }
    return a_device->wish != nullptr && !a_rest.empty();
}

static bool Reply(Device* a_device, Arguments a_rest)
{
    return a_device->wish != nullptr && ReadFile(std::string(a_rest), &a_device->wish->reply);
}

static bool Delay(Device* a_device, Arguments a_rest)
{
    const std::optional<int> time = Number(a_rest);
    if (a_device->wish != nullptr && time) {
        a_device->wish->delay = std::chrono::milliseconds(*time);
    }
    return a_device->wish != nullptr && time;
}

static bool SetOnline(Device* a_device, bool a_isOnline)
{
    a_device->isOnline = a_isOnline;
    a_device->Notify("connectionchange", Tag("deviceonline", a_isOnline ? "true" : "false") +
                                             Tag("wire", a_device->config["wire"]));
    return true;
}

static bool Offline(Device* a_device, Arguments) { return SetOnline(a_device, false); }
static bool Online(Device* a_device, Arguments) { return SetOnline(a_device, true); }

static bool Button(Device* a_device, Arguments a_rest)
{
    a_device->button = Number(a_rest).value_or(0);
    // The driver reads the one, the scanner service the other.
    a_device->Notify("buttonevent", Tag("button", a_rest) + Tag("buttonnumber", a_rest));
    return a_device->button > 0;
}

static bool Pnp(Device* a_device, Arguments a_rest)
{
    std::string change;
    const bool isRead = ReadFile(std::string(a_rest), &change);
    a_device->Notify("pnpchange", Tag("pnpchange", change));
    return isRead;
}

static bool Config(Device* a_device, Arguments a_rest)
{
    const std::string element(Word(&a_rest));
    a_device->config[element] = a_rest;
    return !element.empty();
}

static bool Inquiry(Device* a_device, Arguments a_rest)
{
    return ReadFile(std::string(a_rest), &a_device->inquiry);
}

static bool Flatbed(Device* a_device, Arguments)
{
    a_device->hasFlatbed = !a_device->IsFlatbed();
    return true;
}

static bool Log(Device* a_device, Arguments a_rest)
{
    if (a_device->log >= 0) {
        close(a_device->log);
    }
    const std::string path(a_rest);
    a_device->log = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    return a_device->log >= 0;
}

static bool Script(Device* a_device, Arguments a_rest)
{
    std::string lines;
    return ReadFile(std::string(a_rest), &lines) && DoLines(a_device, lines).empty();
}

struct Command {
    std::string_view word;
    bool (*run)(Device* a_device, Arguments a_rest);
};

static constexpr Command s_commands[] = {
    {"sheets", Sheets},   {"sheet", SetSheet},  {"pace", Pace},       {"warmup", Warmup},
    {"on", On},           {"answer", Answer},   {"reply", Reply},     {"delay", Delay},
    {"offline", Offline}, {"online", Online},   {"button", Button},   {"pnp", Pnp},
    {"config", Config},   {"inquiry", Inquiry}, {"flatbed", Flatbed}, {"log", Log},
    {"script", Script},
};

static bool DoLine(Device* a_device, Arguments a_line)
{
    const std::string_view word = Word(&a_line);
    a_line = a_line.substr(0, a_line.find_last_not_of(' ') + 1);
    const auto* command = std::find_if(std::begin(s_commands), std::end(s_commands),
                                       [&](const Command& each) { return each.word == word; });
    return command != std::end(s_commands) && command->run(a_device, a_line);
}

std::string DoLines(Device* a_device, std::string_view a_lines)
{
    while (!a_lines.empty()) {
        const size_t end = std::min(a_lines.find('\n'), a_lines.size());
        const std::string_view line = a_lines.substr(0, end);
        a_lines.remove_prefix(std::min(end + 1, a_lines.size()));
        if (!line.empty() && !DoLine(a_device, line)) {
            a_device->Log("can't do: " + std::string(line));
            return "can't do: " + std::string(line);
        }
    }
    return {};
}

Wish DoTaskLines(Device* a_device, std::string_view a_task)
{
    Wish wish;
    // How often the driver asks in vain depends on the moment. The count is of what it gets.
    if (a_task == "getoutput" && !a_device->scan.HasOutput()) {
        return wish;
    }
    std::vector<std::string> lines; // a line may add rules
    for (Rule& rule : a_device->rules) {
        if (rule.task == a_task && (++rule.seen == rule.count || rule.count == 0)) {
            lines.push_back(rule.line);
        }
    }
    a_device->wish = &wish;
    for (const std::string& line : lines) {
        DoLines(a_device, line);
    }
    a_device->wish = nullptr;
    return wish;
}
