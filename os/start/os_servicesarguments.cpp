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

std::string OsServicesReadArgument(const char* a_argumentsXml, const char* a_element)
{
    constexpr std::string_view open = "_T(\"";
    std::string value = OsXmlReadElement(a_argumentsXml, a_element);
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

static std::string CreateArgumentsXml(const char* a_logPath, const char* a_logModel,
                                      const char* a_rootPath, bool a_fromInterfaceOpen,
                                      bool a_forceSetAccess)
{
    // If the caller hasn't passed a value, use the value in the current <arguments> text. If there
    // is none, use the value of the configuration.
    const std::string published = OsServicesGetArguments();
    const auto choose = [&](const char* a_given, EOSCFGTAG a_tag, const char* a_element) {
        const std::string value = a_given != nullptr
                                      ? std::string(a_given)
                                      : OsServicesReadArgument(published.c_str(), a_element);
        return value.empty() ? COsCfg::GetText(a_tag) : value;
    };
    const std::string logModel =
        a_logModel != nullptr ? a_logModel : OsServicesReadArgument(published.c_str(), "logmodel");
    const OsServicesState& state = OsGetServicesState();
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
    if (const OsGlobal<COsLog>::Reference log(g_poslog); log && a_logLevel != nullptr) {
        const std::string level =
            a_arguments == nullptr ? a_logLevel : OsServicesReadArgument(a_arguments, "loglevel");
        log->SetDebugLevel(static_cast<unsigned>(std::strtoul(level.c_str(), nullptr, 0)));
    }
    OsServicesStoreArguments(a_arguments != nullptr
                                 ? a_arguments
                                 : CreateArgumentsXml(a_logPath, a_logModel, a_rootPath,
                                                      a_fromInterfaceOpen, a_forceSetAccess));
}
OS_CATCH()

// Stores the name of the front end, and whether the file const.ini of this front end is missing.
int OsServicesProcessInterfaceOpen(const char* a_task, int)
try {
    OsServicesState& state = OsGetServicesState();
    state.openingFrontEnd = OsXmlReadElement(OsStrOrDefault(a_task), "callername");
    const std::string file = OsFindInstallAndDataFolders().data + "/" +
                             OsGetModelFromLibraryPath() + "/" + state.openingFrontEnd +
                             "/const.ini";
    state.isConstIniMissing = !COsFile::Exists(file.c_str());
    return 0;
}
OS_CATCH(0)
