// Processes the commands that read and change the debug switches of the driver and related
// programs, or other keys in the INI files of these programs.

#include <algorithm>
#include <cstdlib>
#include <strings.h>

#include "dev/data/dev_cdevdatadebug.h"
#include "dev/data/dev_cdevdatafolder.h"
#include "dev/data/dev_cdevdataxml.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

static constexpr struct {
    const char* word;
    unsigned programs;
} s_types[] = {
    {"twain", DEV_DEBUG_TWAIN},
    {"wia", DEV_DEBUG_WIA},
    {"isis", DEV_DEBUG_ISIS},
    {"driver", DEV_DEBUG_DRIVER | DEV_DEBUG_EVENTS},
    {"connection", DEV_DEBUG_WIACONNECTION | DEV_DEBUG_SERVICE},
};

static bool IsOn(const OsXmlNode& a_switch)
{
    return a_switch.Content() == "on" || a_switch.Content() == "true";
}

// Reads the debug switches in a command. The level is an unsigned 32-bit number, although `level`
// is an int.
static DevDebugSwitches SwitchesOf(const OsXmlNode& a_call)
{
    return {.level =
                static_cast<int>(std::strtoll(a_call["logginglevel"].Text().c_str(), nullptr, 10)),
            .isKeepingScanned = IsOn(a_call["imagesfromscanner"]),
            .isKeepingGiven = IsOn(a_call["imagestoapp"])};
}

static bool OpenSettings(DevDataFolder* a_folder)
{
    return a_folder->Open(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), "") == OS_STS_SUCCESS;
}

CDevDataXml::Answer CDevDataXml::DebugInquiry(const OsXmlNode&)
{
    const auto list = [](const char* a_id, const std::string& a_items) {
        return "<reportenum>" + OsXmlMake("id", a_id) + "<enumitemlist>" + a_items +
               "</enumitemlist></reportenum>";
    };
    const auto item = [](const char* a_value) {
        return "<enumitem>" + OsXmlMake("value", a_value) + "</enumitem>";
    };
    std::string types;
    for (const auto& type : s_types) {
        types += item(type.word);
    }
    const std::string either = item("true") + item("false");
    return {"success",
            "<reportdebuginquiry>" + list("debugtypes", types) +
                "<reportrange><id>logginglevel</id><range><rangemin>0</rangemin>"
                "<rangemax>4294967295</rangemax><rangestep>1</rangestep></range></reportrange>" +
                list("imagesfromscanner", either) + list("imagestoapp", either) + "<supported>" +
                (COsCfg::IsDebuggingLive() != 0 ? "<id>debugginglive</id>" : "") +
                "</supported></reportdebuginquiry>"};
}

CDevDataXml::Answer CDevDataXml::DebugGet(const OsXmlNode&)
{
    DevDataFolder folder;
    DevDebug debug;
    if (!OpenSettings(&folder)) {
        return "busy";
    }
    if (DevGetDebug(m_user, &debug) != OS_STS_SUCCESS) {
        return "fail";
    }
    std::string types;
    for (const auto& type : s_types) {
        if ((debug.programs & type.programs) == type.programs) {
            types += OsXmlMake("value", type.word);
        }
    }
    const auto flag = [](const char* a_name, bool a_is) {
        return OsXmlMake(a_name, a_is ? "true" : "false");
    };
    const auto level = static_cast<unsigned>(debug.switches.level);
    return {"success", "<reportdebug><debugtypes>" + types + "</debugtypes>" +
                           OsXmlMake("logginglevel", std::to_string(level)) +
                           flag("imagesfromscanner", debug.switches.isKeepingScanned) +
                           flag("imagestoapp", debug.switches.isKeepingGiven) +
                           flag("mismatch", debug.isMismatched) + "</reportdebug>"};
}

CDevDataXml::Answer CDevDataXml::DebugSet(const OsXmlNode& a_call)
{
    DevDebug debug{.programs = 0, .switches = SwitchesOf(a_call)};
    for (OsXmlNode value = a_call["debugtypes"].First(); value; value = value.Next()) {
        const std::string word = value.Text();
        const auto* const type = std::ranges::find_if(s_types, [&](const auto& a_type) {
            return strcasecmp(a_type.word, word.c_str()) == 0;
        });
        if (type == std::end(s_types)) {
            OS_LOG_ERROR("<debugtypes><value> is not supported <%s>", word.c_str());
            return "fail";
        }
        debug.programs |= type->programs;
    }
    DevDataFolder folder;
    if (!OpenSettings(&folder)) {
        return "busy";
    }
    return DevSetDebug(debug, m_user) == OS_STS_SUCCESS ? "success" : "fail";
}

// ---- Other keys

// Returns the key that a command describes, or nothing if the name of the program, section or key
// is missing. If an element occurs several times, the last one is used.
static std::optional<DevForcedKey> KeyOf(const OsXmlNode& a_call)
{
    DevForcedKey key;
    for (OsXmlNode element = a_call.First(); element; element = element.Next()) {
        const std::string_view name = element.Name();
        if (name == "modelspecific") {
            key.isOfModel = element.Content() == "true";
        } else if (name == "text") {
            key.value = element.Text();
        } else if (name == "dll" || name == "section" || name == "tag") {
            (name == "dll"       ? key.program
             : name == "section" ? key.section
                                 : key.key) = element.Content();
        }
    }
    const bool isWhole = !key.program.empty() && !key.section.empty() && !key.key.empty();
    return isWhole ? std::optional(key) : std::nullopt;
}

CDevDataXml::Answer CDevDataXml::ForceSet(const OsXmlNode& a_call)
{
    DevDataFolder folder;
    if (!OpenSettings(&folder)) {
        return "busy";
    }
    const std::optional<DevForcedKey> key = KeyOf(a_call);
    return !key || DevForceKey(*key, m_user) == OS_STS_SUCCESS ? "success" : "fail";
}

// Processes the element <debug> of <interfaceopen>. Turns the debug logs of all programs on or off,
// except that logs of connections are always turned off. Also changes the INI file keys that are
// specified in <force> elements.
bool CDevDataXml::SetDebugOfAll(const OsXmlNode& a_debug) const
{
    constexpr int mostKeys = 8;
    const DevDebug debug{.programs = DEV_DEBUG_TWAIN | DEV_DEBUG_WIA | DEV_DEBUG_ISIS |
                                     DEV_DEBUG_DRIVER | DEV_DEBUG_EVENTS,
                         .switches =
                             IsOn(a_debug["logging"]) ? SwitchesOf(a_debug) : DevDebugSwitches()};
    EOSSTS status = DevSetDebug(debug, m_user);
    int keys = 0;
    for (OsXmlNode force = a_debug.First(); force; force = force.Next()) {
        const std::optional<DevForcedKey> key = KeyOf(force);
        if (key && force.Name() == "force" && status == OS_STS_SUCCESS && keys++ < mostKeys) {
            status = DevForceKey(*key, m_user);
        }
    }
    return status == OS_STS_SUCCESS;
}
