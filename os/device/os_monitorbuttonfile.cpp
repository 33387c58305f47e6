#include "os/device/os_monitorbuttonfile.h"

#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"

std::string OsButtonFilePath(const std::string& a_model)
{
    return OsScannerServiceFilePath("filters", a_model + ".buttons");
}

std::string OsFindButtonXml(const std::string& a_buttonsXml, int a_buttonNumber)
{
    for (OsXmlElementIterator buttons(a_buttonsXml, "button");
         a_buttonNumber != 0 && buttons.Next();) {
        if (std::atoi(OsXmlReadElement(buttons.Content(), "buttonnumber").c_str()) ==
            a_buttonNumber) {
            return std::string(buttons.Content());
        }
    }
    return {};
}

std::string OsFindButtonXmlInFile(const std::string& a_model, const std::string& a_eventXml)
{
    constexpr int timeout = 10'000; // milliseconds
    const std::string name = OsXmlReadElement(a_eventXml, "buttonnumber");
    const int number =
        std::atoi((name.empty() ? OsXmlReadElement(a_eventXml, "button") : name).c_str());
    std::string button;
    if (number != 0 && OsIsSafeFileName(a_model)) {
        const std::string file = OsButtonFilePath(a_model);
        std::string buttons;
        const EOSSTS status = OsReadTextFile(file, timeout, &buttons);
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usbpnp>>> OsFileReadFile failed: %d %s", status, file.c_str());
        }
        button = OsFindButtonXml(buttons, number);
    }
    if (button.empty()) {
        OS_LOG_DEBUG("usbpnp>>> No match for this button: <%s> <%s>", a_eventXml.c_str(),
                     a_model.c_str());
    }
    return button;
}

// The text at the end of a <button> element that OsClearButtonsWithMissingFiles has cleared.
static constexpr std::string_view s_clearedButtonEnd = "\n\t\t\t<text></text>\n\t\t";

bool OsHasClearedButton(const std::string& a_buttonsXml)
{
    return a_buttonsXml.find(s_clearedButtonEnd) != a_buttonsXml.npos;
}

bool OsClearButtonsWithMissingFiles(std::string* a_buttonsXml)
{
    std::string pruned;
    size_t copied = 0;
    bool isAnyUsable = false;
    for (OsXmlElementIterator buttons(*a_buttonsXml, "button"); buttons.Next();) {
        const std::string_view button = buttons.Content();
        const std::string program = OsXmlReadElement(button, "program");
        const std::string owner = OsXmlReadElement(button, "owner");
        const bool hasProgram = !program.empty() && OsPathExists(program);
        const bool hasOwner = !owner.empty() && (OsToLower(owner) == "any" || OsPathExists(owner));
        isAnyUsable = isAnyUsable || (hasProgram && hasOwner);
        if ((hasProgram || program.empty()) && (hasOwner || owner.empty())) {
            continue; // the button needs no change
        }
        const size_t at = buttons.GetRawContent().data() - a_buttonsXml->data();
        pruned.append(*a_buttonsXml, copied, at - copied);
        pruned +=
            "\n\t\t\t<buttonnumber>" + OsXmlReadElement(button, "buttonnumber") + "</buttonnumber>";
        pruned += s_clearedButtonEnd;
        copied = at + buttons.GetRawContent().size();
    }
    if (isAnyUsable) {
        *a_buttonsXml = pruned.append(*a_buttonsXml, copied);
    }
    return isAnyUsable;
}
