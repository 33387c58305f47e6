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
} s_debugTypes[] = {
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

// Reads the debug switches in a command. The command contains the level as an unsigned 32-bit
// number, so levels above INT_MAX become negative in `level`.
static DevDebugSwitches ReadDebugSwitches(const OsXmlNode& a_command)
{
    return {.level = static_cast<int>(
                std::strtoll(a_command["logginglevel"].Text().c_str(), nullptr, 10)),
            .areScannedImagesSaved = IsOn(a_command["imagesfromscanner"]),
            .areOutputImagesSaved = IsOn(a_command["imagestoapp"])};
}

static bool LockModelFolder(DevDataFolderLock* a_folder)
{
    return a_folder->Open(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), "") == OS_STS_SUCCESS;
}

CDevDataXml::CommandResult CDevDataXml::ReportPossibleDebugSettings(const OsXmlNode&)
{
    const auto list = [](const char* a_id, const std::string& a_items) {
        return "<reportenum>" + OsXmlCreateElement("id", a_id) + "<enumitemlist>" + a_items +
               "</enumitemlist></reportenum>";
    };
    const auto item = [](const char* a_value) {
        return "<enumitem>" + OsXmlCreateElement("value", a_value) + "</enumitem>";
    };
    std::string types;
    for (const auto& type : s_debugTypes) {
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

CDevDataXml::CommandResult CDevDataXml::ReportDebugSettings(const OsXmlNode&)
{
    DevDataFolderLock folder;
    DevDebugSettings debug;
    if (!LockModelFolder(&folder)) {
        return "busy";
    }
    if (DevReadDebugSettings(m_userName, &debug) != OS_STS_SUCCESS) {
        return "fail";
    }
    std::string types;
    for (const auto& type : s_debugTypes) {
        if ((debug.programs & type.programs) == type.programs) {
            types += OsXmlCreateElement("value", type.word);
        }
    }
    const auto flag = [](const char* a_name, bool a_is) {
        return OsXmlCreateElement(a_name, a_is ? "true" : "false");
    };
    const auto level = static_cast<unsigned>(debug.switches.level);
    return {"success", "<reportdebug><debugtypes>" + types + "</debugtypes>" +
                           OsXmlCreateElement("logginglevel", std::to_string(level)) +
                           flag("imagesfromscanner", debug.switches.areScannedImagesSaved) +
                           flag("imagestoapp", debug.switches.areOutputImagesSaved) +
                           flag("mismatch", debug.hasDifferentSwitches) + "</reportdebug>"};
}

CDevDataXml::CommandResult CDevDataXml::ChangeDebugSettings(const OsXmlNode& a_command)
{
    DevDebugSettings debug{.programs = 0, .switches = ReadDebugSwitches(a_command)};
    for (OsXmlNode value = a_command["debugtypes"].GetFirstChild(); value; value = value.Next()) {
        const std::string word = value.Text();
        const auto* const type = std::ranges::find_if(s_debugTypes, [&](const auto& a_type) {
            return strcasecmp(a_type.word, word.c_str()) == 0;
        });
        if (type == std::end(s_debugTypes)) {
            OS_LOG_ERROR("<debugtypes><value> is not supported <%s>", word.c_str());
            return "fail";
        }
        debug.programs |= type->programs;
    }
    DevDataFolderLock folder;
    if (!LockModelFolder(&folder)) {
        return "busy";
    }
    return DevWriteDebugSettings(debug, m_userName) == OS_STS_SUCCESS ? "success" : "fail";
}

// ---- Other keys

// Returns the key that a command describes, or nothing if the name of the program, section or key
// is missing. If an element occurs several times, the last one is used.
static std::optional<DevIniKey> ReadIniKey(const OsXmlNode& a_command)
{
    DevIniKey key;
    for (OsXmlNode element = a_command.GetFirstChild(); element; element = element.Next()) {
        const std::string_view name = element.Name();
        if (name == "modelspecific") {
            key.isModelSpecific = element.Content() == "true";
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

CDevDataXml::CommandResult CDevDataXml::ChangeIniKeyOfProgram(const OsXmlNode& a_command)
{
    DevDataFolderLock folder;
    if (!LockModelFolder(&folder)) {
        return "busy";
    }
    const std::optional<DevIniKey> key = ReadIniKey(a_command);
    return !key || DevWriteIniKeyOfProgram(*key, m_userName) == OS_STS_SUCCESS ? "success" : "fail";
}

// Processes the element <debug> of <interfaceopen>: turns debug logs on or off, and changes the INI
// file keys that are specified in <force> elements.
bool CDevDataXml::StoreDebugSettings(const OsXmlNode& a_debugElement) const
{
    constexpr int mostKeys = 8;
    const DevDebugSettings debug{.programs = DEV_DEBUG_TWAIN | DEV_DEBUG_WIA | DEV_DEBUG_ISIS |
                                             DEV_DEBUG_DRIVER | DEV_DEBUG_EVENTS,
                                 .switches = IsOn(a_debugElement["logging"])
                                                 ? ReadDebugSwitches(a_debugElement)
                                                 : DevDebugSwitches()};
    EOSSTS status = DevWriteDebugSettings(debug, m_userName);
    int keys = 0;
    for (OsXmlNode force = a_debugElement.GetFirstChild(); force; force = force.Next()) {
        const std::optional<DevIniKey> key = ReadIniKey(force);
        if (key && force.Name() == "force" && status == OS_STS_SUCCESS && keys++ < mostKeys) {
            status = DevWriteIniKeyOfProgram(*key, m_userName);
        }
    }
    return status == OS_STS_SUCCESS;
}
