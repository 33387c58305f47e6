#include "os/device/os_monitorbuttonfile.h"

#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"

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

// The end of the XML element of a button from which OsButtonPrune has removed everything except the
// number.
static constexpr std::string_view s_pruned = "\n\t\t\t<text></text>\n\t\t";

bool OsIsPruned(const std::string& a_buttons) { return a_buttons.find(s_pruned) != a_buttons.npos; }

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
            continue; // the button needs no change
        }
        const size_t at = buttons.Written().data() - a_buttons->data();
        pruned.append(*a_buttons, copied, at - copied);
        pruned +=
            "\n\t\t\t<buttonnumber>" + OsXmlElement(button, "buttonnumber") + "</buttonnumber>";
        pruned += s_pruned;
        copied = at + buttons.Written().size();
    }
    if (isAnyUsable) {
        *a_buttons = pruned.append(*a_buttons, copied);
    }
    return isAnyUsable;
}
