// The script lines that only the simulated device library supports, and not the simulated imaging
// component.

#include <algorithm>
#include <optional>

#include "simulator/device.h"
#include "simulator/script.h"
#include "simulator/xml.h"

using Arguments = std::string_view;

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
    a_sheet->width = Number(TakeWord(&a_rest)).value_or(0);
    a_sheet->height = Number(a_rest).value_or(0);
    return a_sheet->width > 0 && a_sheet->height > 0;
}

static bool Barcode(Sheet* a_sheet, Arguments a_rest)
{
    a_sheet->barcodeType = TakeWord(&a_rest);
    a_sheet->barcode = a_rest;
    return !a_rest.empty();
}

// Elements that a script can add to the reports of images. They have no other effect.
static constexpr std::string_view s_reported[] = {
    "printerindex",     "stampcount",     "imagetype",       "useraction",
    "imagechunknumber", "imagechunklast", "autocoloramount", "autocolorthreshold"};

static bool Report(Sheet* a_sheet, std::string_view a_what, Arguments a_rest)
{
    if (a_what == "multifeed") {
        a_sheet->elements["multifeed"] = "true";
    } else if (a_what == "parked") {
        a_sheet->elements["paperdestination"] = "parked";
    } else if (a_what == "jam") {
        a_sheet->isJammed = true;
    } else if (a_what == "unlearnable") {
        a_sheet->isUnlearnable = true;
    } else if (a_what == "question") {
        a_sheet->question = a_rest;
        a_sheet->elements["useraction"] = "show" + std::string(a_rest);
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
    const std::optional<int> number = Number(TakeWord(&a_rest));
    const std::string_view what = TakeWord(&a_rest);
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
    a_device->warm = {}; // makes the lamps cold again
    return Number(a_rest).has_value();
}

static bool SetOnline(Device* a_device, bool a_isOnline)
{
    a_device->isOnline = a_isOnline;
    a_device->back = std::chrono::steady_clock::time_point::max();
    a_device->Notify("connectionchange", Tag("deviceonline", a_isOnline ? "true" : "false") +
                                             Tag("wire", a_device->config["wire"]));
    return true;
}

static bool Offline(Device* a_device, Arguments) { return SetOnline(a_device, false); }
static bool Online(Device* a_device, Arguments) { return SetOnline(a_device, true); }

static std::chrono::steady_clock::time_point After(int a_milliseconds)
{
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(a_milliseconds);
}

// Disconnects the scanner for a number of milliseconds.
static bool Blink(Device* a_device, Arguments a_rest)
{
    const std::optional<int> time = Number(a_rest);
    SetOnline(a_device, false);
    a_device->back = After(time.value_or(0));
    return time.has_value();
}

static bool Lose(Device* a_device, Arguments a_rest)
{
    a_device->lostCalls.emplace(a_rest);
    return !a_rest.empty();
}

static bool Haunt(Device* a_device, Arguments a_rest)
{
    a_device->afterlife.emplace_back(a_rest);
    return !a_rest.empty();
}

static bool Taken(Device* a_device, Arguments a_rest)
{
    const std::optional<int> time = Number(a_rest);
    a_device->takenUntil = After(time.value_or(0));
    return time.has_value();
}

static bool Button(Device* a_device, Arguments a_rest)
{
    a_device->button = Number(a_rest).value_or(0);
    // The driver reads <button>, and the scanner service reads <buttonnumber>.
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
    const std::string element(TakeWord(&a_rest));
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

namespace {

struct Command {
    std::string_view word;
    bool (*run)(Device* a_device, Arguments a_rest);
};

} // namespace

static constexpr Command s_commands[] = {
    {"sheets", Sheets},   {"sheet", SetSheet}, {"pace", Pace},     {"warmup", Warmup},
    {"offline", Offline}, {"online", Online},  {"blink", Blink},   {"lose", Lose},
    {"button", Button},   {"pnp", Pnp},        {"config", Config}, {"inquiry", Inquiry},
    {"flatbed", Flatbed}, {"taken", Taken},    {"haunt", Haunt},
};

bool Device::DoLine(std::string_view a_word, std::string_view a_rest)
{
    const auto* command = std::find_if(std::begin(s_commands), std::end(s_commands),
                                       [&](const Command& each) { return each.word == a_word; });
    return command != std::end(s_commands) && command->run(this, a_rest);
}

// Returns false for a <getoutput> that finds no image and no status. A script can refer to the Nth
// <getoutput>, but the number of those without a result depends on the timing.
bool Device::Counts(std::string_view a_task) const
{
    return a_task != "getoutput" || scan.HasOutput();
}
