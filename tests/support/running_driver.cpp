#include "tests/support/running_driver.h"

#include <dlfcn.h>
#include <filesystem>

#include "drv/driverentry.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "tests/simulator/device_library.h"
#include "tests/simulator/mirel_script.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;

std::string DriverReply::operator[](const std::string& a_element) const
{
    return OsXmlReadElement(text, a_element);
}

RunningDriver::RunningDriver(const std::vector<std::string>& a_simulatorLines,
                             const char* a_mirelScript)
{
    const fs::path library =
        DeviceLibrary::GetPath("tav100"); // <stage>/opt/morva/tav100/lib/device.so
    fs::create_directory_symlink(library.parent_path().parent_path().parent_path().parent_path(),
                                 m_tree.Path("opt"));
    fs::create_directory(m_tree.Path("tmp"));
    setenv("TMPDIR", m_tree.Path("tmp").c_str(), 1);

    if (a_mirelScript != nullptr) {
        SetMirelScript(m_tree, m_tree.Path("simulator.log"), a_mirelScript);
    } else {
        for (const std::string model : {"tav100", "tav900"}) {
            TemporaryRoot::Write(m_tree.Path("var/morva/" + model + "/driver/const.ini"),
                                 "[dsIdentity]\nForceMirelOff=1\n");
        }
    }
    const auto addFlag = [this](const std::string& a_line) {
        const size_t blank = a_line.find(' ');
        m_simulatorFlags += "<simflag><id>" + a_line.substr(0, blank) + "</id><value>" +
                            (blank == a_line.npos ? "" : a_line.substr(blank + 1)) +
                            "</value></simflag>";
    };
    addFlag("log " + m_tree.Path("simulator.log"));
    for (const std::string& line : a_simulatorLines) {
        addFlag(line);
    }
}

RunningDriver::~RunningDriver() { SendCommands("<interfaceclose/>"); }

DriverReply RunningDriver::SendCommands(const std::string& a_commands)
{
    ++m_lastTaskId;
    const std::string zeros(20, '0');
    return {DriverEntry(("<task bytes='" + zeros + "' id='" + GetLastTaskId() + "' reply='" +
                         zeros + "'>" + a_commands + "</task>")
                            .c_str())};
}

std::string RunningDriver::GetLastTaskId() const
{
    const std::string id = std::to_string(m_lastTaskId);
    return std::string(20 - id.size(), '0') + id;
}

DriverReply RunningDriver::Get(const std::string& a_settingId)
{
    return SendCommands("<get><id>" + a_settingId + "</id></get>");
}

DriverReply RunningDriver::Set(const std::string& a_settingId, const std::string& a_value)
{
    return SendCommands("<set><id>" + a_settingId + "</id><valuecurrent>" + a_value +
                        "</valuecurrent></set>");
}

DriverReply RunningDriver::SelectImages(const std::string& a_windowTags)
{
    std::string values = a_windowTags;
    for (size_t comma = 0; (comma = values.find(',', comma)) != values.npos;) {
        values.replace(comma, 1, "</value><value>");
    }
    return SendCommands("<set><id>windowenabledlist</id><list><value>" + values +
                        "</value></list></set>");
}

DriverReply RunningDriver::Open()
{
    const DriverReply opened =
        SendCommands("<interfaceopen><callername>test</callername><simulate>" + m_simulatorFlags +
                     "</simulate></interfaceopen>");
    return opened.Status() == "success"
               ? SendCommands("<sessionbegin><language>en_usa</language></sessionbegin>")
               : opened;
}

bool RunningDriver::KeepServicesRunning()
{
    return DriverReply{DataEntry("<task><interfaceopen/></task>")}.Status() == "success";
}

DriverReply RunningDriver::Next()
{
    DriverReply reply;
    const auto hasCome = [&] {
        reply = SendCommands("<getoutput/>");
        return reply.Status() != "noimageready";
    };
    // On a busy computer, it can take long until a large page is available.
    WaitUntil(hasCome, std::chrono::minutes(1));
    return reply;
}

DriverReply RunningDriver::ReleaseImage(const DriverReply& a_image)
{
    return SendCommands("<imageend><imagefilename><![CDATA[" + a_image["imagefilename"] +
                        "]]></imagefilename></imageend>");
}

std::vector<DriverReply> RunningDriver::RunScan()
{
    std::vector<DriverReply> replies = {SendCommands("<scanbegin/>")};
    if (replies.back().Status() != "success") {
        return replies;
    }
    replies.clear();
    do {
        replies.push_back(Next());
        if (replies.back().Status() == "success") {
            ReleaseImage(replies.back());
        }
    } while (replies.back().Status() == "success");
    SendCommands("<scanend/>");
    return replies;
}

std::string RunningDriver::Log() const { return TemporaryRoot::Read(m_tree.Path("simulator.log")); }

void RunningDriver::ControlSimulator(const std::string& a_simulatorLine, const char* a_libraryName)
{
    const std::string path = std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                             COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) + "/lib/" +
                             a_libraryName;
    void* const library = dlopen(path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    if (library == nullptr) {
        return; // the library has been unloaded
    }
    reinterpret_cast<const char* (*)(const char*)>(dlsym(library, "SimulatorControl"))(
        a_simulatorLine.c_str());
    dlclose(library);
}
