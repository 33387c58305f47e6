#include "drv/window/drv_uicommand.h"

#include "drv/window/drv_cdrvguiimpl.h"
#include "os/document/os_xmlelement.h"

std::string DrvUiCreateStatusReport(EDRVSTS a_status)
{
    const char* const word = a_status == DRV_STS_SUCCESS    ? "success"
                             : a_status == DRV_STS_BADVALUE ? "badvalue"
                             : a_status == DRV_STS_BADCMD   ? "badcmd"
                                                            : "fail";
    return std::string("\t<reportstatus>\n\t\t<status>") + word + "</status>\n\t</reportstatus>\n";
}

std::string DrvUiCreateDeviceStatusEntry(const char* a_entryName, const std::string& a_value,
                                         const std::string& a_userText)
{
    return "\t\t" + OsXmlCreateElement("id", a_entryName) + "\n\t\t" +
           OsXmlCreateElement("value", a_value) + "\n\t\t" +
           OsXmlCreateElement("text", a_userText) + "\n";
}

std::string DrvUiCreateDeviceStatus(bool a_isOnline, const std::string& a_entries)
{
    const char* const online = a_isOnline ? "true" : "false";
    return "\t<notifydevicestatus>\n" +
           DrvUiCreateDeviceStatusEntry("deviceonline", online, online) + a_entries +
           "\t</notifydevicestatus>\n";
}

bool CDrvUiCommands::RefuseIfWindowClosedOrScanning(const DrvUiRequest& a_request,
                                                    bool a_needsScanner)
{
    const bool isRefused =
        !m_gui.isSettingsWindowRequested || (a_needsScanner && m_preview.IsScannerBusy());
    if (isRefused) {
        SendStatusReply(a_request, false);
    } else if (a_needsScanner) {
        m_preview.EndPreviewScan(); // the window may not have ended the preview yet
    }
    return isRefused;
}

void CDrvUiCommands::SendStatusReply(const DrvUiRequest& a_request, EDRVSTS a_status,
                                     const std::string& a_reports)
{
    m_gui.SendReplyToProgram(a_request.id, DrvUiCreateStatusReport(a_status) + a_reports);
}
