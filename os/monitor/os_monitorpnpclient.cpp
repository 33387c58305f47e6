#include "os/monitor/os_monitorpnpclient.h"

#include <cstdlib>

#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/document/os_xmlelement.h"

bool OsMonitorPnpClient::StartListWatch()
{
    m_list = std::make_unique<COsUsbPnpList>();
    return m_list->Open() == OS_STS_SUCCESS && m_list->MonitorStart([this] {
        m_notifier.RunInOrder([this] { OnListChanged(); });
    }) == OS_STS_SUCCESS;
}

void OsMonitorPnpClient::StopListWatch()
{
    if (m_list != nullptr) {
        m_list->MonitorStop();
    }
}

void OsMonitorPnpClient::OnListChanged()
{
    std::string changes;
    // Poll logs failures. Changes that it can't read now are returned by the next successful call.
    std::ignore = m_list->Poll(&changes);
    for (OsXmlElementIterator devices(changes, "device"); devices.Next();) {
        HandleDevice(std::string(devices.Content()));
    }
}

void OsMonitorPnpClient::HandleDevice(const std::string& a_entry)
{
    OsUsbFind device = OsParseDeviceIdentity(a_entry);
    device.eosusbwire =
        device.eosusbwire == OS_USBWIRE_UNDEFINED ? OS_USBWIRE_USB : device.eosusbwire;
    // Despite its name, m_chosenDevices contains all supported devices here.
    if (!m_chosenDevices.Find(device)) {
        return;
    }
    const std::string change = OsXmlReadElement(a_entry, "pnp");
    const std::string entry = "\n\t<device>\n\t\t" + a_entry + "</device>\n";
    if (change == "removed") {
        SendEvent("disconnected", entry);
        return;
    }
    if (change == "added") {
        SendEvent("connected", entry);
    }
    if (a_entry.find("<events>") != a_entry.npos) {
        HandleButton(a_entry);
    }
}

void OsMonitorPnpClient::HandleButton(const std::string& a_entry)
{
    if (OsIsEventOlderThanProcess(std::atoll(OsXmlReadElement(a_entry, "timestamp").c_str()),
                                  COsCfg::GetLong(OS_CFGTAG_FORCE_BUTTON_TIMESTAMP_WINDOW, 10))) {
        return;
    }
    const std::string number = OsXmlReadElement(a_entry, "buttonnumber");
    SendEvent("button", "\t" + OsXmlCreateElement("button", number) + "\n");
    const std::string model = OsXmlReadElement(a_entry, "folder");
    if (m_runsButtonPrograms && OsIsRunningInScannerService() && OsIsSafeFileName(model)) {
        std::ignore =
            OsStartButtonProgramOnce(OsButtonFilePath(model), std::atoi(number.c_str()),
                                     OsXmlReadElement(a_entry, "events")); // logs failures
    }
}

// Clients expect the line breaks in these messages.
void OsMonitorPnpClient::SendEvent(const char* a_event, const std::string& a_elements)
{
    m_notifier.SendMessage("<callback>\n\t" + OsXmlCreateElement("event", a_event) + "\n\t" +
                           OsXmlCreateElement("username", m_notifier.GetUserName(), true) +
                           a_elements + "</callback>");
}
