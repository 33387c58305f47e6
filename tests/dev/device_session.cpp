#include "tests/dev/device_session.h"

#include <dlfcn.h>
#include <filesystem>

#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"
#include "tests/simulator/device_library.h"
#include "tests/simulator/mirel_script.h"
#include "tests/support/wait_until.h"

std::string ScannedImage::operator[](const char* a_element) const
{
    return OsXmlReadElement(report, a_element);
}

DeviceSession::DeviceSession(const std::vector<std::string>& a_simulatorLines, const char* a_model,
                             const char* a_mirelScript)
    : assistant(database, device),
      device(&database, {.processRecord =
                             [this](auto... a_record) {
                                 return assistant.InterceptOutputForAssistant(a_record...);
                             }}),
      m_logPath(Tree().Path("simulator.log"))
{
    // Use the device libraries that the build has staged.
    const std::filesystem::path stage = DeviceLibrary::GetPath("");
    const std::string opt = Tree().Path("opt");
    std::filesystem::remove_all(opt);
    std::filesystem::create_directory_symlink(stage.parent_path().parent_path().parent_path(), opt);
    std::filesystem::create_directory(Tree().Path("tmp"));
    setenv("TMPDIR", Tree().Path("tmp").c_str(), 1);

    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MODEL_DIRECTORY_REAL, a_model);

    std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_MIREL_OFF,
                                a_mirelScript == nullptr ? "1" : "0");
    if (a_mirelScript != nullptr) {
        SetMirelScript(Tree(), m_logPath, a_mirelScript);
    }

    std::ignore = database.Load();
    std::vector<DbSimulatorOptions::Inquiry>& flags = database.GetSimulatorOptions()->inquiries;
    flags.push_back({"log", m_logPath, ""});
    for (const std::string& line : a_simulatorLines) {
        const size_t blank = line.find(' ');
        flags.push_back(
            {line.substr(0, blank), blank == line.npos ? "" : line.substr(blank + 1), ""});
    }
}

EDEVSTS DeviceSession::Open()
{
    const EDEVSTS status = device.InterfaceOpen(DEV_DRIVER_CALLER);
    return status == DEV_STS_SUCCESS ? device.SessionBegin() : status;
}

EDEVSTS DeviceSession::BeginScan()
{
    device.ResourceEnd(); // releases the scanner after the previous scan
    EDEVSTS status = device.ResourceBegin(false);
    if (status == DEV_STS_SUCCESS) {
        status = device.SetAttributes(false, false);
    }
    return status == DEV_STS_SUCCESS ? device.Scan().Begin() : status;
}

EDEVSTS DeviceSession::Next(DevScanOutput* a_output)
{
    EDEVSTS status = DEV_STS_NOIMAGEAVAILABLE;
    WaitUntil([&] {
        status = device.Scan().GetOutput(a_output);
        return status != DEV_STS_NOIMAGEAVAILABLE;
    });
    return status;
}

EDEVSTS DeviceSession::ReleaseRemainingImages(std::vector<ScannedImage>* a_images)
{
    while (true) {
        DevScanOutput output;
        const EDEVSTS status = Next(&output);
        if (status == DEV_STS_SUCCESS) {
            device.Scan().ImageEnd(OsXmlReadElement(output.text, "imagefilename"));
            if (a_images != nullptr) {
                a_images->push_back({output.text, output.sheetCount});
            }
        } else if (status == DEV_STS_USERINPUT) {
            assistant.Bounce();
            std::ignore = device.Scan().SendUserAnswerToScanner(output.text.c_str());
        } else if (status != DEV_STS_ENDOFSHEET) {
            return status;
        }
    }
}

std::string DeviceSession::FetchEventNames()
{
    COsXmlTask reply(nullptr, 0);
    device.Events().MoveEventsToReply(&reply);
    std::string words;
    for (OsXmlElementIterator events(reply.GetTaskBuffer(), "event"); events.Next();) {
        words += std::string(events.Content()) + " ";
    }
    return words;
}

void DeviceSession::ControlSimulator(const char* a_simulatorLine, const char* a_model)
{
    const std::string path =
        std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
        OsStrOrDefault(a_model, COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL)) + "/lib/device.so";
    void* const library = dlopen(path.c_str(), RTLD_LAZY | RTLD_NOLOAD);
    const auto control =
        reinterpret_cast<const char* (*)(const char*)>(dlsym(library, "SimulatorControl"));
    control(a_simulatorLine);
    dlclose(library);
}

std::string DeviceSession::Log() const { return TemporaryRoot::Read(m_logPath); }

int CountOccurrences(const std::string& a_text, const std::string& a_word)
{
    int count = 0;
    for (size_t at = a_text.find(a_word); at != a_text.npos; at = a_text.find(a_word, at + 1)) {
        ++count;
    }
    return count;
}
