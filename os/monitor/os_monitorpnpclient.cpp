#include "os/monitor/os_monitorpnpclient.h"

#include <cstdlib>

#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/document/os_xmlelement.h"
#include "os/device/os_monitorbuttonfile.h"

bool OsMonitorPnpClient::MonitorStart()
{
    m_list = std::make_unique<COsUsbPnpList>();
    return m_list->Open() == OS_STS_SUCCESS &&
           m_list->MonitorStart(ListChanged, this) == OS_STS_SUCCESS;
}

void OsMonitorPnpClient::MonitorStop()
{
    if (m_list != nullptr) {
        m_list->MonitorStop();
    }
}

EOSSTS OsMonitorPnpClient::ListChanged(void* a_file)
{
    if (auto* const self = static_cast<OsMonitorPnpClient*>(OsMonitorOwner(a_file))) {
        self->m_listener.Do([self] { self->OnList(); });
    }
    return OS_STS_SUCCESS;
}

void OsMonitorPnpClient::OnList()
{
    std::string changes;
    std::ignore = m_list->Poll(&changes); // it says what fails; the next change tells the rest
    for (OsXmlElements devices(changes, "device"); devices.Next();) {
        OnDevice(std::string(devices.Content()));
    }
}

// What tells its model, wherever it is connected.
static OsUsbFind Identify(const std::string& a_entry)
{
    OsUsbFind device = {};
    device.eosusbwire = OS_USBWIRE_USB;
    for (const OsDeviceBlock& block : g_osDeviceBlocks) {
        if (a_entry.find("<" + std::string(block.name) + ">") != a_entry.npos) {
            device.eosusbwire = block.wire;
            break;
        }
    }
    const auto number = [&](const char* a_name) {
        return static_cast<int>(std::strtoul(OsXmlElement(a_entry, a_name).c_str(), nullptr, 16));
    };
    device.vid = number("vid");
    device.pid = number("pid");
    OsSetField(device.serialnumber, OsXmlElement(a_entry, "serialnumber"));
    return device;
}

void OsMonitorPnpClient::OnDevice(const std::string& a_entry)
{
    const OsUsbFind device = Identify(a_entry);
    const bool isOurs =
        m_state.filter.FindAndLock(__func__, OS_SOURCE, __LINE__, &device) != nullptr;
    m_state.filter.LinkUnlock();
    if (!isOurs) {
        return;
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
    if (m_runsButtonPrograms && OsIsScannerService()) {
        const std::string button = OsButtonFind(OsXmlElement(a_entry, "folder"), a_entry);
        if (!button.empty()) {
            OsButtonSpawn(button);
        }
    }
}

// Its readers have known this form, with its lines, for longer than the other one.
void OsMonitorPnpClient::Tell(const char* a_event, const std::string& a_elements)
{
    m_listener.Tell("<callback>\n\t" + OsXmlMake("event", a_event) + "\n\t" +
                    OsXmlMake("username", m_state.UserName(), true) + a_elements + "</callback>");
}
