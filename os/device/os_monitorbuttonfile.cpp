#include "os/device/os_monitorbuttonfile.h"

#include <cstdlib>
#include <vector>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_cosspawn.h"
#include "os/process/os_costhread.h"

std::string OsButtonFile(const std::string& a_model)
{
    return OsServiceFile("filters", a_model + ".buttons");
}

std::string OsButtonIn(const std::string& a_document, int a_number)
{
    for (OsXmlElements buttons(a_document, "button"); a_number != 0 && buttons.Next();) {
        if (std::atoi(OsXmlElement(buttons.Content(), "buttonnumber").c_str()) == a_number) {
            return std::string(buttons.Content());
        }
    }
    return {};
}

std::string OsButtonFind(const std::string& a_model, const std::string& a_event)
{
    constexpr int patience = 10'000; // milliseconds
    const std::string name = OsXmlElement(a_event, "buttonnumber");
    const int number = std::atoi((name.empty() ? OsXmlElement(a_event, "button") : name).c_str());
    std::string button;
    if (number != 0 && OsIsPlainName(a_model)) {
        const std::string file = OsButtonFile(a_model);
        std::string buttons;
        const EOSSTS status = OsReadListFile(file, patience, &buttons);
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usbpnp>>> OsFileReadFile failed: %d %s", status, file.c_str());
        }
        button = OsButtonIn(buttons, number);
    }
    if (button.empty()) {
        OS_LOG_DEBUG("usbpnp>>> No match for this button: <%s> <%s>", a_event.c_str(),
                     a_model.c_str());
    }
    return button;
}

bool OsButtonSpawn(const std::string& a_button)
{
    constexpr size_t most = 16; // arguments
    const std::string program = OsXmlElement(a_button, "program");
    if (!program.empty() &&
        COsThread::FindProcessByName(program.c_str(), 0, nullptr, 0,
                                     COsCfg::GetText(OS_CFGTAG_USERNAME)) == OS_STS_SUCCESS) {
        OS_LOG_DEBUG("usbpnp>>> program is already running...");
        return false;
    }
    std::vector<std::string> arguments = {program};
    OsXmlElements elements(a_button, "argument");
    while (arguments.size() <= most && elements.Next()) {
        arguments.emplace_back(elements.Content());
    }
    if (elements.IsCut()) {
        OS_LOG_ERROR("Badly formed button data...<%s>", a_button.c_str());
        return false;
    }
    COsSpawnImpl child; // runs on
    if (child.Spawn(0, program.c_str(), arguments) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Spawn failed: %s", program.c_str());
        return false;
    }
    OS_LOG_DEBUG("usbpnp>>> program started: <%s>", program.c_str());
    return true;
}

bool OsButtonPrune(std::string* a_buttons)
{
    std::string pruned;
    size_t copied = 0;
    bool isAnyUsable = false;
    for (OsXmlElements buttons(*a_buttons, "button"); buttons.Next();) {
        const std::string_view button = buttons.Content();
        const std::string program = OsXmlElement(button, "program");
        const std::string owner = OsXmlElement(button, "owner");
        const bool hasProgram = !program.empty() && OsIsThere(program);
        const bool hasOwner = !owner.empty() && (OsStrLower(owner) == "any" || OsIsThere(owner));
        isAnyUsable = isAnyUsable || (hasProgram && hasOwner);
        if ((hasProgram || program.empty()) && (hasOwner || owner.empty())) {
            continue; // nothing is wrong with it
        }
        const size_t at = button.data() - a_buttons->data();
        pruned.append(*a_buttons, copied, at - copied);
        pruned += "\n\t\t\t<buttonnumber>" + OsXmlElement(button, "buttonnumber") +
                  "</buttonnumber>\n\t\t\t<text></text>\n\t\t";
        copied = at + button.size();
    }
    if (isAnyUsable) {
        *a_buttons = pruned.append(*a_buttons, copied);
    }
    return isAnyUsable;
}
