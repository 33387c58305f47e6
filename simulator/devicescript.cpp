// The script lines that only the simulated device library supports, and not the simulated imaging
// component.

#include <algorithm>
#include <optional>

#include "simulator/device.h"
#include "simulator/script.h"
#include "simulator/xml.h"

using Arguments = std::string_view;

// Like most functions for script lines, this one stores a fallback value and returns false if the
// number can't be parsed. The numbering of sheets starts again at 1, while the properties in
// feeder.special are kept.
static bool LoadSheets(Device* a_device, Arguments a_arguments)
{
    const std::optional<int> sheets = ParseUnsigned(a_arguments);
    a_device->feeder.sheets = sheets.value_or(0);
    a_device->feeder.number = 1;
    return sheets.has_value();
}

// Adds to a set, so a sheet becomes blank on both sides with two lines: "sheet 3 blank front" and
// "sheet 3 blank rear".
static bool SetBlankSide(Sheet* a_sheet, Arguments a_arguments)
{
    a_sheet->blankSides.emplace(a_arguments);
    return a_arguments == "front" || a_arguments == "rear";
}

static bool Size(Sheet* a_sheet, Arguments a_arguments)
{
    // RemoveFirstWord shortens a_arguments, so the width must be read before the height: "sheet 2
    // size 10200 13200" gives the width 10200 and the height 13200.
    a_sheet->width = ParseUnsigned(RemoveFirstWord(&a_arguments)).value_or(0);
    a_sheet->height = ParseUnsigned(a_arguments).value_or(0);
    return a_sheet->width > 0 && a_sheet->height > 0;
}

// The first word is the type, and the remaining text is the content of the barcode, which must not
// be empty.
static bool SetBarcode(Sheet* a_sheet, Arguments a_arguments)
{
    a_sheet->barcodeType = RemoveFirstWord(&a_arguments);
    a_sheet->barcode = a_arguments;
    return !a_arguments.empty();
}

// Elements that the simulator's script can add to the reports of images.
static constexpr std::string_view s_reported[] = {
    "printerindex",     "stampcount",     "imagetype",       "useraction",
    "imagechunknumber", "imagechunklast", "autocoloramount", "autocolorthreshold"};

// Handles the properties without a parser of their own. Some become elements with a fixed name,
// "jam" and "unlearnable" only set a flag, and the names in s_reported are copied with their
// arguments. Any other word makes the script line fail, so a typing error doesn't go unnoticed.
static bool SetReportedProperty(Sheet* a_sheet, std::string_view a_property, Arguments a_arguments)
{
    if (a_property == "multifeed") {
        a_sheet->elements["multifeed"] = "true";
    } else if (a_property == "parked") {
        a_sheet->elements["paperdestination"] = "parked";
    } else if (a_property == "jam") {
        a_sheet->isJammed = true;
    } else if (a_property == "unlearnable") {
        a_sheet->isUnlearnable = true;
    } else if (a_property == "question") {
        // The action is stored twice: as it is, and with "show" before it in the element for the
        // report. "question x" results in "x" and "showx".
        a_sheet->userAction = a_arguments;
        a_sheet->elements["useraction"] = "show" + std::string(a_arguments);
    } else if (a_property == "patch") {
        a_sheet->elements["patchdetected"] = "true";
        a_sheet->elements["patchtype"] = a_arguments;
    } else if (std::ranges::find(s_reported, a_property) != std::end(s_reported)) {
        a_sheet->elements[std::string(a_property)] = a_arguments;
    } else {
        return false;
    }
    return true;
}

static bool SetSheetProperty(Device* a_device, Arguments a_arguments)
{
    // The words are removed from left to right: first the number, then the property. What is left
    // belongs to the property.
    const std::optional<int> number = ParseUnsigned(RemoveFirstWord(&a_arguments));
    const std::string_view what = RemoveFirstWord(&a_arguments);
    // Must come before *number is read, because reading an empty optional is undefined.
    if (!number) {
        return false;
    }
    // Lines with the same number change the same Sheet, so their properties add up.
    Sheet* sheet = &a_device->feeder.special[*number];
    return what == "blank"     ? SetBlankSide(sheet, a_arguments)
           : what == "size"    ? Size(sheet, a_arguments)
           : what == "barcode" ? SetBarcode(sheet, a_arguments)
                               : SetReportedProperty(sheet, what, a_arguments);
}

static bool SetPace(Device* a_device, Arguments a_arguments)
{
    a_device->feeder.pace = std::chrono::milliseconds(ParseUnsigned(a_arguments).value_or(0));
    return ParseUnsigned(a_arguments).has_value();
}

static bool SetWarmupTime(Device* a_device, Arguments a_arguments)
{
    a_device->warmup = std::chrono::seconds(ParseUnsigned(a_arguments).value_or(0));
    a_device->warmTime = {}; // makes the lamps cold again
    return ParseUnsigned(a_arguments).has_value();
}

// Changes the state and tells the driver. The callback is queued even if the state was the same
// before.
static bool SetOnline(Device* a_device, bool a_isOnline)
{
    a_device->isOnline = a_isOnline;
    // Cancels a reconnection that an earlier "blink" has planned. Otherwise the scanner could go
    // online by itself after the line "offline".
    a_device->onlineAgainTime = std::chrono::steady_clock::time_point::max();
    a_device->QueueCallbackToDriver("connectionchange",
                                    CreateElement("deviceonline", a_isOnline ? "true" : "false") +
                                        CreateElement("wire", a_device->config["wire"]));
    return true;
}

// These two give SetOnline the signature that s_commands needs, and ignore the arguments.
static bool Offline(Device* a_device, Arguments) { return SetOnline(a_device, false); }
static bool Online(Device* a_device, Arguments) { return SetOnline(a_device, true); }

// Uses the steady clock, so changes of the system time don't affect the waiting times.
static std::chrono::steady_clock::time_point GetTimeAfter(int a_milliseconds)
{
    return std::chrono::steady_clock::now() + std::chrono::milliseconds(a_milliseconds);
}

// Disconnects the scanner for a number of milliseconds.
static bool DisconnectTemporarily(Device* a_device, Arguments a_arguments)
{
    const std::optional<int> time = ParseUnsigned(a_arguments);
    SetOnline(a_device, false);
    // Must follow SetOnline, which resets this time to its maximum; in the opposite order the
    // scanner would stay offline.
    a_device->onlineAgainTime = GetTimeAfter(time.value_or(0));
    return time.has_value();
}

// Each line suppresses one call. Repeat the line to suppress several calls of the same callback.
static bool SuppressNextCallback(Device* a_device, Arguments a_arguments)
{
    a_device->suppressedCallbacks.emplace(a_arguments);
    return !a_arguments.empty();
}

static bool AddCallbackAfterClose(Device* a_device, Arguments a_arguments)
{
    a_device->callbacksAfterClose.emplace_back(a_arguments);
    return !a_arguments.empty();
}

static bool SetBusyTime(Device* a_device, Arguments a_arguments)
{
    const std::optional<int> time = ParseUnsigned(a_arguments);
    // Replaces an earlier time, so "taken 0" ends the busy state at once.
    a_device->busyUntil = GetTimeAfter(time.value_or(0));
    return time.has_value();
}

static bool PressButton(Device* a_device, Arguments a_arguments)
{
    a_device->button = ParseUnsigned(a_arguments).value_or(0);
    // The driver reads <button>, and the scanner service reads <buttonnumber>.
    a_device->QueueCallbackToDriver("buttonevent", CreateElement("button", a_arguments) +
                                                       CreateElement("buttonnumber", a_arguments));
    // 0 means that no button was pressed, so it isn't accepted as a number.
    return a_device->button > 0;
}

// The argument is the path of a file, whose content becomes the content of <pnpchange>.
static bool ReportPnpChange(Device* a_device, Arguments a_arguments)
{
    std::string change;
    const bool isRead = ReadFile(std::string(a_arguments), &change);
    a_device->QueueCallbackToDriver("pnpchange", CreateElement("pnpchange", change));
    return isRead;
}

// The first word is the name of the element, and the rest is its value, which may be empty. A
// later line for the same element replaces the value.
static bool Config(Device* a_device, Arguments a_arguments)
{
    const std::string element(RemoveFirstWord(&a_arguments));
    a_device->config[element] = a_arguments;
    return !element.empty();
}

static bool LoadInquiry(Device* a_device, Arguments a_arguments)
{
    return ReadFile(std::string(a_arguments), &a_device->inquiry);
}

// A flatbed can't have a flatbed itself. The line succeeds in both libraries, so they can run the
// same script.
static bool AddFlatbed(Device* a_device, Arguments)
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

// To support another script line, add its keyword and a function here. The keywords must be
// unique, because the search stops at the first match.
static constexpr Command s_commands[] = {
    {"sheets", LoadSheets},
    {"sheet", SetSheetProperty},
    {"pace", SetPace},
    {"warmup", SetWarmupTime},
    {"offline", Offline},
    {"online", Online},
    {"blink", DisconnectTemporarily},
    {"lose", SuppressNextCallback},
    {"button", PressButton},
    {"pnp", ReportPnpChange},
    {"config", Config},
    {"inquiry", LoadInquiry},
    {"flatbed", AddFlatbed},
    {"taken", SetBusyTime},
    {"haunt", AddCallbackAfterClose},
};

// Returns false both for an unknown keyword and for a known line whose function fails, so the
// caller can't tell these cases apart.
bool Device::ExecuteScriptLineIfKnown(std::string_view a_keyword, std::string_view a_arguments)
{
    const auto* command = std::find_if(std::begin(s_commands), std::end(s_commands),
                                       [&](const Command& each) { return each.word == a_keyword; });
    return command != std::end(s_commands) && command->run(this, a_arguments);
}

// Returns false for a <getoutput> for which there is no image or status. A script line such as "on
// getoutput 4" doesn't count these commands, because their number depends on the timing.
bool Device::CanTriggerScriptLines(std::string_view a_command) const
{
    return a_command != "getoutput" || scan.HasOutput();
}
