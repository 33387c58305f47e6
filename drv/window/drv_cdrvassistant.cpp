#include "drv/window/drv_cdrvassistant.h"

#include <string>
#include <tuple>

#include "dev/dev_cdev.h"
#include "dev/dev_cdevscan.h"
#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

bool CDrvAssistant::Offer(EDEVSTS a_status, const char* a_text, const char* a_deviceText)
{
    m_isAsked = m_isAsked || a_status == DEV_STS_USERACTION;
    if (!m_isAsked) {
        return false;
    }
    const std::string text = a_text;
    const std::string action =
        OsXmlElement(*a_deviceText == '\0' ? text : std::string(a_deviceText), "useraction");
    const bool isImage = text.find("<reportimage>") != text.npos;
    if (m_isSheetOver && isImage && action.empty()) { // the scanner went on without an answer
        m_isAsked = false;
        return false;
    }
    m_isSheetOver = a_status == DEV_STS_ENDOFSHEET;
    if (isImage) { // nobody looks at it
        std::ignore = m_device.Scan().PushForScanner(DEV_STS_SUCCESS,
                                                     OsXmlElement(text, "imagefilename").c_str());
        return true;
    }
    if (!action.empty() && !action.starts_with("show")) {
        OS_LOG_DEBUG("assistant: send user action");
        const std::string answer =
            "\t<userinput>\n\t\t<useraction>" + action + "</useraction>\n</userinput>\n";
        std::ignore = m_device.Scan().PushForCaller(DEV_STS_USERINPUT, answer.c_str()); // it logs
    }
    return true;
}
