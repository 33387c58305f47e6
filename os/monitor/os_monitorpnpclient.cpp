#include "os/monitor/os_monitorpnpclient.h"

#include <cstdlib>

#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/document/os_xmlelement.h"

bool OsMonitorPnpClient::Follow()
{
    m_list = std::make_unique<COsUsbPnpList>();
    return m_list->Open() == OS_STS_SUCCESS &&
           m_list->MonitorStart([this] { m_listener.Do([this] { OnList(); }); }) == OS_STS_SUCCESS;
}

void OsMonitorPnpClient::Unfollow()
{
    if (m_list != nullptr) {
        m_list->MonitorStop();
    }
}

void OsMonitorPnpClient::OnList()
{
    std::string changes;
    // Poll logs failures. The next successful call then also returns these changes.
    std::ignore = m_list->Poll(&changes);
    for (OsXmlElements devices(changes, "device"); devices.Next();) {
        OnDevice(std::string(devices.Content()));
    }
}

void OsMonitorPnpClient::OnDevice(const std::string& a_entry)
{
    OsUsbFind device = OsIdentifyDevice(a_entry);
    device.eosusbwire =
        device.eosusbwire == OS_USBWIRE_UNDEFINED ? OS_USBWIRE_USB : device.eosusbwire;
    if (!m_chosen.Find(device)) {
        return; // no installed model supports the device
    }
    const std::string change = OsXmlElement(a_entry, "pnp");
    const std::string entry = "\n\t<device>\n\t\t" + a_entry + "</device>\n";
    if (change == "removed") {
        Tell("disconnected", entry);
        return;
    }
    if (change == "added") {
        Tell("connected", entry);
    }
    if (a_entry.find("<events>") != a_entry.npos) {
        OnButton(a_entry);
    }
}

void OsMonitorPnpClient::OnButton(const std::string& a_entry)
{
    if (OsIsOldEvent(std::atoll(OsXmlElement(a_entry, "timestamp").c_str()),
                     COsCfg::GetLong(OS_CFGTAG_FORCE_BUTTON_TIMESTAMP_WINDOW, 10))) {
        return;
    }
    const std::string number = OsXmlElement(a_entry, "buttonnumber");
    Tell("button", "\t" + OsXmlMake("button", number) + "\n");
    const std::string model = OsXmlElement(a_entry, "folder");
    if (m_runsButtonPrograms && OsIsScannerService() && OsIsPlainName(model)) {
        std::ignore = OsButtonStart(OsButtonFile(model), std::atoi(number.c_str()),
                                    OsXmlElement(a_entry, "events")); // logs failures
    }
}

// Clients expect these messages with line breaks, unlike those of OsMonitorClient.
void OsMonitorPnpClient::Tell(const char* a_event, const std::string& a_elements)
{
    m_listener.Tell("<callback>\n\t" + OsXmlMake("event", a_event) + "\n\t" +
                    OsXmlMake("username", m_listener.UserName(), true) + a_elements +
                    "</callback>");
}
