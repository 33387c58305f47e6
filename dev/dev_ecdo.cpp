#include "dev/dev_ecdo.h"

#include <algorithm>
#include <iterator>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevmirel.h"
#include "os/base/os_coslog.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

// ---- Reading a device's reply

static bool IsBuiltIn(const DbEcdo& a_color)
{
    return a_color.algorithm == "normal" || a_color.algorithm == "normalformdata" ||
           a_color.algorithm == "mmcdo";
}

// Reads the colors in a report. Each color begins with the element <ecdo>, which contains its name.
// The elements after it describe the color.
static std::vector<DbEcdo> ReadDropoutColors(const OsXmlDocument& a_document,
                                             const OsXmlAtom& a_report)
{
    std::vector<DbEcdo> colors;
    for (const OsXmlAtom* atom = a_report.FirstChild(); atom != nullptr;
         atom = atom->NextSibling()) {
        const std::string_view name = a_document.Name(*atom);
        const std::string text(a_document.Data(*atom));
        if (name == "ecdo") {
            colors.emplace_back();
            colors.back().name = colors.back().flatbedName = text;
            colors.back().algorithm = "normal";
        } else if (!colors.empty() && name == "text") {
            colors.back().label = text;
        } else if (!colors.empty() && name == "algorithm") {
            colors.back().algorithm = text;
        }
    }
    std::erase_if(colors, [](const DbEcdo& a_color) { return a_color.name.empty(); });
    return colors;
}

DevDropoutColors DevParseEcdoColors(std::string_view a_reply)
{
    if (const OsXmlReply reply(a_reply); !reply.IsSuccess()) {
        OS_LOG_ERROR("<reportstatus> from <getecdo> failed...<%s>", reply.status.c_str());
        return {};
    }
    OsXmlDocument document;
    if (document.Load(a_reply.data(), a_reply.size()) != OS_STS_SUCCESS ||
        document.Root() == nullptr) {
        OS_LOG_ERROR("Fail to DocumentLoad...");
        return {};
    }
    DevDropoutColors colors;
    for (const OsXmlAtom* atom = document.Root()->FirstChild(); atom != nullptr;
         atom = atom->NextSibling()) {
        if (document.Name(*atom) == "reportecdo") {
            colors.known = ReadDropoutColors(document, *atom);
        }
    }
    const auto learned = std::stable_partition(colors.known.begin(), colors.known.end(), IsBuiltIn);
    std::move(learned, colors.known.end(), std::back_inserter(colors.learned));
    colors.known.erase(learned, colors.known.end());
    return colors;
}

// ---- Colors in the database

// Adds the value "(none)", with which no color is removed, to the start of a list of colors.
static void InsertNoneColor(std::vector<DbEcdo>* a_colors, CDatabase& a_database,
                            const char* a_algorithm)
{
    const char* const none = "(none)";
    const std::string label = a_database.LabelGet("enum_ecdo_(none)", none);
    a_colors->insert(a_colors->begin(), {DB_ID_ECDO_ENUM_NONE, none, none, label, a_algorithm});
}

static DevDropoutColors QueryDropoutColors(const DevSessionParts& a_parts, EDBID_FIRMWARE a_device)
{
    CDatabase& database = a_parts.database;
    CDevMirel& mirel = a_parts.mirel;
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    const bool isOfMirel =
        isFlatbed ? mirel.HaveFlatbed() && database.Config().Exists("ecdo", DB_CONFIGTARGET_FLATBED)
                  : database.Config().Exists("ecdo", DB_CONFIGTARGET_ADF);
    if (isOfMirel && !isFlatbed && !mirel.HaveAdf()) {
        OS_LOG_DEBUG("GetEcdo() - ADF does not support it");
        return {};
    }
    const bool canLearn = database.Config().Exists("ecdocustom");
    COsXmlTask task(nullptr, 0);
    task.StartTask(0, 0, nullptr);
    task.StartCommand("getecdo", 1);
    task.AddArgument("language", database.UseLanguage(true, a_device));
    task.AddArgument("ecdotype", canLearn ? "all" : "default");
    task.FinalizeCommand("getecdo");
    task.FinalizeTask();
    if (isOfMirel) {
        return DevParseEcdoColors(mirel.MirEntry(a_device, &task));
    }
    std::ignore = a_parts.device.ResourceLock(); // the device also replies without a lock
    const std::string reply = a_parts.device.ScannerEntry(a_device, &task);
    a_parts.device.ResourceUnlock();
    return DevParseEcdoColors(reply);
}

// Removes the colors that the other device doesn't support, because a sheet may be scanned with
// either device.
static void RemoveUnsupportedColors(std::vector<DbEcdo>* a_colors,
                                    const std::vector<DbEcdo>& a_supportedColors)
{
    std::erase_if(*a_colors, [&](const DbEcdo& a_color) {
        return std::ranges::find(a_supportedColors, a_color.name, &DbEcdo::name) ==
               a_supportedColors.end();
    });
}

void DevReadEcdoColorsFromDevices(const DevSessionParts& a_parts)
{
    CDatabase& database = a_parts.database;
    constexpr const char* key = "gotecdovalues";
    database.Config().SetNumber(key, 0);
    DevDropoutColors colors = QueryDropoutColors(a_parts, DB_ID_FIRMWARE_ENUM_ADF);
    if (a_parts.device.HasFlatbed()) {
        const DevDropoutColors others = QueryDropoutColors(a_parts, DB_ID_FIRMWARE_ENUM_FLATBED);
        RemoveUnsupportedColors(&colors.known, others.known);
        RemoveUnsupportedColors(&colors.learned, others.learned);
    }
    // Sort by algorithm: first the entries that remove several colors at the same time, then those
    // that keep the text that was written in a form, then all others.
    std::ranges::stable_sort(colors.known, {}, [](const DbEcdo& a_color) {
        return a_color.algorithm == "mmcdo" ? 0 : a_color.algorithm == "normalformdata" ? 1 : 2;
    });
    const bool hasColors = !colors.known.empty() || !colors.learned.empty();
    InsertNoneColor(&colors.known, database, "normal");
    InsertNoneColor(&colors.learned, database, "discovery");
    {
        const OsGuard guard(g_dbLock);
        database.DeviceGetEcdoHeader() = std::move(colors.known);
        database.DeviceGetEcdoCustomHeader() = std::move(colors.learned);
    }
    database.Config().SetNumber(key, hasColors);
}
