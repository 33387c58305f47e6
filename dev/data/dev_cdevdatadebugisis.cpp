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

static EOSSTS SetToolkit(const DevDebugSwitches& a_switches)
{
    const std::string file = DevIsisSetScanIni();
    const bool isOn = a_switches.level != 0;
    if (file.empty() || (!isOn && !OsIsThere(file))) {
        return OS_STS_SUCCESS;
    }
    const bool isKeeping = isOn && (a_switches.isKeepingScanned || a_switches.isKeepingGiven);
    const auto valueIf = [](bool a_isWanted, const std::string& a_value) {
        return a_isWanted ? std::optional(a_value) : std::nullopt;
    };
    const std::string log =
        std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) + "/isis/dbg.log";
    DevIni ini(file);
    ini.Set(s_scanner, "SDKDebug", valueIf(isOn, "-1"));
    ini.Set(s_scanner, "SDKDebugFile", valueIf(isOn, log));
    ini.Set(s_scanner, "SDKDebugAppend", valueIf(isOn, "1"));
    ini.Set(s_scanner, "TAVDebug", valueIf(isKeeping, "4"));
    return ini.Store();
}

static bool IsToolkitSame(const DevDebugSwitches& a_switches)
{
    const std::string file = DevIsisSetScanIni();
    if (file.empty()) {
        return true;
    }
    const DevIni ini(file);
    const bool isOn = ini.Text(s_scanner, "SDKDebug") == "-1";
    const std::string images = ini.Text(s_scanner, "TAVDebug");
    const bool isKeeping = isOn && (a_switches.isKeepingScanned || a_switches.isKeepingGiven);
    return isOn == (a_switches.level != 0) &&
           (!isOn || (!ini.Text(s_scanner, "SDKDebugFile").empty() &&
                      ini.Text(s_scanner, "SDKDebugAppend") == "1")) &&
           (isKeeping ? images == "4" : images.empty() || images == "0");
}

// ---- This model's driver

using Change = std::function<void(std::string* a_content)>;

// Changes the text between the tags a_start and a_end with a_change. If the tags are missing,
// appends them, with the new text between them.
static void ChangeWithin(std::string* a_text, const std::string& a_start, const std::string& a_end,
                         const char* a_indentation, const Change& a_change)
{
    const size_t start = a_text->find(a_start);
    const size_t begin = start + a_start.size();
    const size_t end = start == a_text->npos ? start : a_text->find(a_end, begin);
    const bool isThere = end != a_text->npos;
    std::string content = isThere ? a_text->substr(begin, end - begin) : "";
    a_change(&content);
    if (isThere) {
        a_text->replace(begin, end - begin, content);
    } else {
        a_text->append(a_indentation + a_start + "\n" + content + a_end + "\n");
    }
}

// Changes the settings of this model's ISIS driver in a_document, which can also contain the
// settings of other drivers.
static void ChangeSettings(std::string* a_document, const Change& a_change)
{
    const std::string start = "<settings driver=\"" + DevIsisName() + "\">";
    ChangeWithin(a_document, "<config>", "</config>", "", [&](std::string* a_config) {
        ChangeWithin(a_config, start, "</settings>", "\t", a_change);
    });
}

struct Element {
    const char* name;
    bool isOn;
};

// Returns the elements with the debug switches. The ISIS driver expects the misspelled name
// "logmagetoapp".
static std::array<Element, 3> ElementsOf(const DevDebugSwitches& a_switches)
{
    return {{{"logging", a_switches.level != 0},
             {"logimagefromscanner", a_switches.isKeepingScanned},
             {"logmagetoapp", a_switches.isKeepingGiven}}};
}

// Reads the file with the settings of this model's ISIS driver. a_file receives its path, which
// stays empty if there is no such driver. a_document receives its content, which stays empty if the
// file doesn't exist yet.
static EOSSTS ReadDocument(std::string* a_file, std::string* a_document)
{
    const std::string folder = DevIsisFolder("");
    if (folder.empty()) {
        return OS_STS_SUCCESS;
    }
    *a_file = folder + "/configsettings.xml";
    uid_t owner = 0;
    const EOSSTS status = OsReadOwnedFile(*a_file, -1, a_document, &owner);
    if (status != OS_STS_SUCCESS && status != OS_STS_FILENOTFOUND) {
        OS_LOG_SEVERE("Open failed...<%s>", a_file->c_str());
        return status;
    }
    return OS_STS_SUCCESS;
}

static EOSSTS SetDriver(const DevDebugSwitches& a_switches)
{
    std::string file;
    std::string document;
    const EOSSTS status = ReadDocument(&file, &document);
    if (status != OS_STS_SUCCESS || file.empty()) {
        return status;
    }
    if (document.empty()) {
        document = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n";
    }
    ChangeSettings(&document, [&](std::string* a_settings) {
        if (a_settings->empty()) {
            *a_settings = "\t";
        }
        for (const Element& element : ElementsOf(a_switches)) {
            const std::string value = element.isOn ? "true" : "false";
            const std::string start = "<" + std::string(element.name) + ">";
            const std::string end = "</" + std::string(element.name) + ">";
            if (a_settings->find(start) == a_settings->npos) {
                a_settings->append("\t" + start + end + "\n\t");
            }
            ChangeWithin(a_settings, start, end, "",
                         [&](std::string* a_value) { *a_value = value; });
        }
    });
    return COsFile::ReplaceFile(file.c_str(), document.data(), document.size());
}

static EOSSTS CompareDriver(const DevDebugSwitches& a_switches, bool* a_isSame)
{
    std::string file;
    std::string document;
    const EOSSTS status = ReadDocument(&file, &document);
    if (status != OS_STS_SUCCESS || file.empty()) {
        return status;
    }
    ChangeSettings(&document, [&](const std::string* a_settings) {
        for (const Element& element : ElementsOf(a_switches)) {
            const std::string value = OsXmlElement(*a_settings, element.name);
            *a_isSame &= (strcasecmp(value.c_str(), "true") == 0) == element.isOn;
        }
    });
    return OS_STS_SUCCESS;
}

// ---- Both files

EOSSTS DevSetIsisDebug(const DevDebugSwitches& a_switches)
{
    const EOSSTS status = SetToolkit(a_switches);
    return status == OS_STS_SUCCESS ? SetDriver(a_switches) : status;
}

EOSSTS DevCompareIsisDebug(const DevDebugSwitches& a_switches, bool* a_isSame)
{
    *a_isSame = IsToolkitSame(a_switches);
    return CompareDriver(a_switches, a_isSame);
}
