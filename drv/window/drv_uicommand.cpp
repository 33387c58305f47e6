#include "drv/window/drv_uicommand.h"

#include "drv/window/drv_cdrvguiimpl.h"
#include "os/document/os_xmlelement.h"

std::string DrvUiStatus(EDRVSTS a_status)
{
    const char* const word = a_status == DRV_STS_SUCCESS    ? "success"
                             : a_status == DRV_STS_BADVALUE ? "badvalue"
                             : a_status == DRV_STS_BADCMD   ? "badcmd"
                                                            : "fail";
    return std::string("\t<reportstatus>\n\t\t<status>") + word + "</status>\n\t</reportstatus>\n";
}

std::string DrvUiEntry(const char* a_id, const std::string& a_value, const std::string& a_text)
{
    return "\t\t" + OsXmlMake("id", a_id) + "\n\t\t" + OsXmlMake("value", a_value) + "\n\t\t" +
           OsXmlMake("text", a_text) + "\n";
}

std::string DrvUiDeviceNews(bool a_isOnline, const std::string& a_entries)
{
    const char* const online = a_isOnline ? "true" : "false";
    return "\t<notifydevicestatus>\n" + DrvUiEntry("deviceonline", online, online) + a_entries +
           "\t</notifydevicestatus>\n";
}

bool CDrvUiCommands::IsRefused(const DrvUiCall& a_call, bool a_needsScanner)
{
    const bool isRefused = !m_gui.isShowWanted || (a_needsScanner && m_preview.IsScannerBusy());
    if (isRefused) {
        Answer(a_call, false);
    } else if (a_needsScanner) {
        m_preview.End(); // the window may not have ended the preview yet
    }
    return isRefused;
}

void CDrvUiCommands::Answer(const DrvUiCall& a_call, EDRVSTS a_status, const std::string& a_reports)
{
    m_gui.Reply(a_call.id, DrvUiStatus(a_status) + a_reports);
}
