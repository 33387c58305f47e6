// Reads and writes the debug switches in the files of ISIS. `setscan.ini` belongs to the ISIS
// toolkit, and `configsettings.xml` to this model's ISIS driver.

#include "dev/data/dev_cdevdatadebugisis.h"

#include <array>
#include <functional>
#include <strings.h>

#include "dev/data/dev_cdevdataini.h"
#include "dev/data/dev_cdevdataisis.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_ownedfile.h"

// ---- Toolkit

static constexpr const char* s_scanner = "Scanner";

static EOSSTS WriteIsisToolkitSwitches(const DevDebugSwitches& a_switches)
{
    const std::string file = DevIsisToolkitIniPath();
    const bool isOn = a_switches.level != 0;
    if (file.empty() || (!isOn && !OsPathExists(file))) {
        return OS_STS_SUCCESS;
    }
    const bool isKeeping =
        isOn && (a_switches.areScannedImagesSaved || a_switches.areOutputImagesSaved);
    const auto valueIf = [](bool a_isWanted, const std::string& a_value) {
        return a_isWanted ? std::optional(a_value) : std::nullopt;
    };
    const std::string log =
        std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) + "/isis/dbg.log";
    DevIniFile ini(file);
    ini.Set(s_scanner, "SDKDebug", valueIf(isOn, "-1"));
    ini.Set(s_scanner, "SDKDebugFile", valueIf(isOn, log));
    ini.Set(s_scanner, "SDKDebugAppend", valueIf(isOn, "1"));
    ini.Set(s_scanner, "TAVDebug", valueIf(isKeeping, "4"));
    return ini.WriteChanges();
}

static bool AreIsisToolkitSwitchesEqual(const DevDebugSwitches& a_switches)
{
    const std::string file = DevIsisToolkitIniPath();
    if (file.empty()) {
        return true;
    }
    const DevIniFile ini(file);
    const bool isOn = ini.ReadText(s_scanner, "SDKDebug") == "-1";
    const std::string images = ini.ReadText(s_scanner, "TAVDebug");
    const bool isKeeping =
        isOn && (a_switches.areScannedImagesSaved || a_switches.areOutputImagesSaved);
    return isOn == (a_switches.level != 0) &&
           (!isOn || (!ini.ReadText(s_scanner, "SDKDebugFile").empty() &&
                      ini.ReadText(s_scanner, "SDKDebugAppend") == "1")) &&
           (isKeeping ? images == "4" : images.empty() || images == "0");
}

// ---- This model's driver

using EditFunction = std::function<void(std::string* a_content)>;

// Changes the text between the tags a_startTag and a_endTag with a_edit. If the tags are missing,
// appends them, with the new text between them.
static void EditTextBetweenTags(std::string* a_text, const std::string& a_startTag,
                                const std::string& a_endTag, const char* a_indentation,
                                const EditFunction& a_edit)
{
    const size_t start = a_text->find(a_startTag);
    const size_t begin = start + a_startTag.size();
    const size_t end = start == a_text->npos ? start : a_text->find(a_endTag, begin);
    const bool isThere = end != a_text->npos;
    std::string content = isThere ? a_text->substr(begin, end - begin) : "";
    a_edit(&content);
    if (isThere) {
        a_text->replace(begin, end - begin, content);
    } else {
        a_text->append(a_indentation + a_startTag + "\n" + content + a_endTag + "\n");
    }
}

// Changes the settings of this model's ISIS driver in a_settingsXml, which can also contain the
// settings of other drivers.
static void EditIsisDriverSettings(std::string* a_settingsXml, const EditFunction& a_edit)
{
    const std::string start = "<settings driver=\"" + DevGetIsisDriverName() + "\">";
    EditTextBetweenTags(a_settingsXml, "<config>", "</config>", "", [&](std::string* a_config) {
        EditTextBetweenTags(a_config, start, "</settings>", "\t", a_edit);
    });
}

struct SwitchElement {
    const char* name;
    bool isOn;
};

// Returns the elements with the debug switches. The ISIS driver expects the misspelled name
// "logmagetoapp".
static std::array<SwitchElement, 3> GetSwitchElements(const DevDebugSwitches& a_switches)
{
    return {{{"logging", a_switches.level != 0},
             {"logimagefromscanner", a_switches.areScannedImagesSaved},
             {"logmagetoapp", a_switches.areOutputImagesSaved}}};
}

// Reads the settings file of this model's ISIS driver. a_path stays empty if there is no such
// driver. a_settingsXml stays empty if the file doesn't exist yet.
static EOSSTS ReadIsisDriverSettings(std::string* a_path, std::string* a_settingsXml)
{
    const std::string folder = DevFindIsisSettingsFolder("");
    if (folder.empty()) {
        return OS_STS_SUCCESS;
    }
    *a_path = folder + "/configsettings.xml";
    uid_t owner = 0;
    const EOSSTS status = OsReadFileAndOwner(*a_path, -1, a_settingsXml, &owner);
    if (status != OS_STS_SUCCESS && status != OS_STS_FILENOTFOUND) {
        OS_LOG_SEVERE("Open failed...<%s>", a_path->c_str());
        return status;
    }
    return OS_STS_SUCCESS;
}

static EOSSTS WriteIsisDriverSwitches(const DevDebugSwitches& a_switches)
{
    std::string file;
    std::string document;
    const EOSSTS status = ReadIsisDriverSettings(&file, &document);
    if (status != OS_STS_SUCCESS || file.empty()) {
        return status;
    }
    if (document.empty()) {
        document = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n";
    }
    EditIsisDriverSettings(&document, [&](std::string* a_settings) {
        if (a_settings->empty()) {
            *a_settings = "\t";
        }
        for (const SwitchElement& element : GetSwitchElements(a_switches)) {
            const std::string value = element.isOn ? "true" : "false";
            const std::string start = "<" + std::string(element.name) + ">";
            const std::string end = "</" + std::string(element.name) + ">";
            if (a_settings->find(start) == a_settings->npos) {
                a_settings->append("\t" + start + end + "\n\t");
            }
            EditTextBetweenTags(a_settings, start, end, "",
                                [&](std::string* a_value) { *a_value = value; });
        }
    });
    return COsFile::ReplaceFile(file.c_str(), document.data(), document.size());
}

static EOSSTS CompareIsisDriverSwitches(const DevDebugSwitches& a_switches, bool* a_isSame)
{
    std::string file;
    std::string document;
    const EOSSTS status = ReadIsisDriverSettings(&file, &document);
    if (status != OS_STS_SUCCESS || file.empty()) {
        return status;
    }
    EditIsisDriverSettings(&document, [&](const std::string* a_settings) {
        for (const SwitchElement& element : GetSwitchElements(a_switches)) {
            const std::string value = OsXmlReadElement(*a_settings, element.name);
            *a_isSame &= (strcasecmp(value.c_str(), "true") == 0) == element.isOn;
        }
    });
    return OS_STS_SUCCESS;
}

// ---- Both files

EOSSTS DevWriteIsisSwitches(const DevDebugSwitches& a_switches)
{
    const EOSSTS status = WriteIsisToolkitSwitches(a_switches);
    return status == OS_STS_SUCCESS ? WriteIsisDriverSwitches(a_switches) : status;
}

EOSSTS DevCompareWithIsisSettingsFiles(const DevDebugSwitches& a_switches, bool* a_isSame)
{
    *a_isSame = AreIsisToolkitSwitchesEqual(a_switches);
    return CompareIsisDriverSwitches(a_switches, a_isSame);
}
