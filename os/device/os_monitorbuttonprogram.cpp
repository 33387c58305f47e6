#include "os/device/os_monitorbuttonprogram.h"

#include <cstdlib>
#include <filesystem>
#include <utility>
#include <vector>

#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_ownedfile.h"
#include "os/process/os_coschild.h"
#include "os/process/os_cosprocess.h"

// Adds an event to the file with the last events of the model. Returns false if the file already
// contains this event.
static bool RecordEventIfNew(const std::string& a_model, std::string a_event)
{
    constexpr int timeout = 5000; // milliseconds
    // Store several events, because another process may be notified of an earlier event later.
    constexpr size_t maxCount = 16;
    std::replace(a_event.begin(), a_event.end(), '\n', ' ');
    a_event += '\n';
    const std::string path = OsScannerServiceFilePath("lists", a_model + ".started");
    COsFile file;
    uint32_t size = 0;
    if (file.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE,
                  OS_FILESHARE_READWRITE) != OS_STS_SUCCESS ||
        file.Lock(0, 1, timeout, "OsButtonStart", false, false) != OS_STS_SUCCESS ||
        file.Size(&size) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", path.c_str());
        return true; // starting the program twice is better than not at all
    }
    std::string events(size, '\0');
    if (file.Read(events.data(), size, nullptr) != OS_STS_SUCCESS) {
        events.clear(); // start the program in this case, too
    }
    if (("\n" + events).find("\n" + a_event) != events.npos) {
        return false;
    }
    events += a_event;
    while (static_cast<size_t>(std::count(events.begin(), events.end(), '\n')) > maxCount) {
        events.erase(0, events.find('\n') + 1);
    }
    // If this process is killed here, a button may be ignored once, or start its program twice.
    // That is acceptable, so the file isn't replaced in one step.
    std::ignore = file.SetFilePointer(OS_FILEPOINTER_START, 0);
    std::ignore = file.Write(events.data(), events.size(), nullptr);
    std::ignore = file.SetEndOfFile();
    return true;
}

bool OsStartButtonProgramOnce(const std::string& a_buttonFilePath, int a_buttonNumber,
                              const std::string& a_event)
{
    constexpr int timeout = 10'000; // milliseconds
    std::string buttons;
    uid_t owner = 0;
    if (const EOSSTS status = OsReadFileAndOwner(a_buttonFilePath, timeout, &buttons, &owner);
        status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("usbpnp>>> OsFileReadFile failed: %d %s", status, a_buttonFilePath.c_str());
        return false;
    }
    const std::string button = OsFindButtonXml(buttons, a_buttonNumber);
    if (button.empty()) {
        OS_LOG_DEBUG("usbpnp>>> button not found...");
        return false;
    }
    const std::string model = std::filesystem::path(a_buttonFilePath).stem();
    return !RecordEventIfNew(model, a_event) || OsStartButtonProgramAsUser(button, owner);
}

bool OsStartButtonProgramAsUser(const std::string& a_buttonXml, uid_t a_user)
{
    constexpr size_t maxCount = 16; // arguments
    const bool changesUser = geteuid() == 0 && a_user != 0;
    const std::string program = OsXmlReadElement(a_buttonXml, "program");
    if (OsIsProgramRunning(program, changesUser ? a_user : geteuid())) {
        OS_LOG_DEBUG("usbpnp>>> program is already running...");
        return false;
    }
    std::vector<std::string> arguments = {program};
    OsXmlElementIterator elements(a_buttonXml, "argument");
    while (arguments.size() <= maxCount && elements.Next()) {
        arguments.emplace_back(elements.Content());
    }
    if (elements.HasMissingEndTag()) {
        OS_LOG_ERROR("Badly formed button data...<%s>", a_buttonXml.c_str());
        return false;
    }
    const std::optional<OsUser> user = changesUser ? OsUser::Find(a_user) : std::nullopt;
    // Remove the environment variables with the folders of the scanner service. If the program
    // opens a driver, this driver must use the folders of its own model.
    std::vector<std::string> environment = COsCfg::ChildEnvironment();
    std::erase_if(environment, [](const std::string& a_variable) {
        return a_variable.starts_with("TAV_OSSERVICESARGUMENTS");
    });
    OsChildProcess::Command command = {
        .program = program, .arguments = arguments, .environment = environment, .user = user};
    // The program continues to run when the object that Start returns is destroyed.
    if ((changesUser && !user) || OsChildProcess::Start(std::move(command)) == nullptr) {
        OS_LOG_ERROR("usbpnp>>> Spawn failed: %s", program.c_str());
        return false;
    }
    OS_LOG_DEBUG("usbpnp>>> program started: <%s>", program.c_str());
    return true;
}
