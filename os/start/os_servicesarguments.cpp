// Reads and creates the <arguments> text of the OS services.

#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <strings.h>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_coscfgroots.h"
#include "os/start/os_services.h"
#include "os/start/os_servicesstate.h"

std::string OsServicesValue(const char* a_xml, const char* a_name)
{
    constexpr std::string_view open = "_T(\"";
    std::string value = OsXmlElement(a_xml, a_name);
    if (value.starts_with(open)) {
        value = value.substr(open.size(), value.find('"', open.size()) - open.size());
    }
    const bool isNone = value == "0" || value == "(null)" || strcasecmp(value.c_str(), "NULL") == 0;
    return isNone ? "" : value;
}

static void AddElement(std::string* a_text, const char* a_name, const std::string& a_value,
                       bool a_isPath = false)
{
    const std::string value = a_isPath ? "<![CDATA[" + a_value + "]]>" : a_value;
    *a_text += std::string("\t<") + a_name + ">" + value + "</" + a_name + ">\n";
}

static std::string MakeArguments(const char* a_logPath, const char* a_logModel,
                                 const char* a_rootPath, bool a_fromInterfaceOpen,
                                 bool a_forceSetAccess)
{
    // If the caller hasn't passed a value, use the value in the current <arguments> text. If there
    // is none, use the value of the configuration.
    const std::string published = OsServicesArguments();
    const auto choose = [&](const char* a_given, EOSCFGTAG a_tag, const char* a_element) {
        const std::string value = a_given != nullptr
                                      ? std::string(a_given)
                                      : OsServicesValue(published.c_str(), a_element);
        return value.empty() ? COsCfg::GetText(a_tag) : value;
    };
    const std::string logModel =
        a_logModel != nullptr ? a_logModel : OsServicesValue(published.c_str(), "logmodel");
    const OsServicesState& state = OsServices();
    const unsigned level = OsLogLevel();
    const char* application = COsCfg::GetText(OS_CFGTAG_APPLICATION);

    std::string text = "<arguments>\n";
    AddElement(&text, "rootpath", choose(a_rootPath, OS_CFGTAG_ROOT_PATH, "rootpath"), true);
    AddElement(&text, "legacyrootpath",
               choose(a_rootPath, OS_CFGTAG_ROOT_PATH_LEGACY, "legacyrootpath"), true);
    AddElement(&text, "userrootpath", choose(a_rootPath, OS_CFGTAG_ROOT_PATH_USER, "userrootpath"),
               true);
    AddElement(&text, "logpath", choose(a_logPath, OS_CFGTAG_LOG_DIRECTORY, "logpath"), true);
    if (!logModel.empty()) {
        AddElement(&text, "logmodel", logModel);
    }
    AddElement(&text, "loglevel", std::to_string(level));
    AddElement(&text, "callersuniquename",
               state.callersUniqueName.empty() ? state.uniqueName : state.callersUniqueName);
    AddElement(&text, "frominterfaceopen", a_fromInterfaceOpen ? "true" : "false");
    AddElement(&text, "forcesetaccess", a_forceSetAccess ? "true" : "false");
    AddElement(&text, "app", *application == '\0' ? "(null oscfg)" : application, true);
    return text + "</arguments>";
}

void OsServicesSetArguments(const char* a_logPath, const char* a_logModel, const char* a_logLevel,
                            const char* a_arguments, const char* a_rootPath,
                            bool a_fromInterfaceOpen, bool a_forceSetAccess)
try {
    if (std::strstr(g_szOsXml, "<inherit>false</inherit>") != nullptr) {
        return;
    }
    if (const OsGlobal<COsLog>::Use log(g_poslog); log && a_logLevel != nullptr) {
        const std::string level =
            a_arguments == nullptr ? a_logLevel : OsServicesValue(a_arguments, "loglevel");
        log->SetDebugLevel(static_cast<unsigned>(std::strtoul(level.c_str(), nullptr, 0)));
    }
    OsServicesKeepArguments(a_arguments != nullptr
                                ? a_arguments
                                : MakeArguments(a_logPath, a_logModel, a_rootPath,
                                                a_fromInterfaceOpen, a_forceSetAccess));
}
OS_CATCH()

// Stores the name of the front end, and whether the file const.ini of this front end is missing.
// The file is missing if the user has never run this front end.
int OsServicesProcessInterfaceOpen(const char* a_task, int)
try {
    OsServicesState& state = OsServices();
    state.openingCaller = OsXmlElement(OsStrOr(a_task), "callername");
    const std::string file =
        OsCfgFindRoots().data + "/" + OsCfgModel() + "/" + state.openingCaller + "/const.ini";
    state.isConstIniMissing = !COsFile::Exists(file.c_str());
    return 0;
}
OS_CATCH(0)
