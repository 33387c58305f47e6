#include "os/device/os_coslinuxudevadm.h"

#include <cstdlib>
#include <cstring>
#include <limits>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_ssidscan.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_cosspawn.h"

// An event consists of a line with the action, lines with properties, and an empty line:
//     UDEV  [5823.921042] add      /devices/pci0000:00/.../1-2 (usb)
//     ID_VENDOR_ID=1209
// udev also reports the devices that other drivers create for a USB device, such as a disk. They
// have the same properties, so only events of the subsystem "usb" or "net" are used.
bool OsUdevEventParser::ParseLine(std::string_view a_line, OsUsbFind* a_completedDevice)
{
    const auto has = [a_line](std::string_view a_text) {
        return a_line.find(a_text) != a_line.npos;
    };
    if (a_line.starts_with("UDEV ")) {
        m_device = {};
        m_device.pnp = has(" add ")      ? OS_USBMONITORACTION_ADDED
                       : has(" remove ") ? OS_USBMONITORACTION_REMOVED
                                         : OS_USBMONITORACTION_NONE;
        const size_t place = a_line.rfind('/') + 1;
        m_usbPort = a_line.substr(place, a_line.find(' ', place) - place);
        m_isInEvent = has(m_isUsb ? "(usb)" : "(net)") && m_device.pnp != OS_USBMONITORACTION_NONE;
        return false;
    }
    if (!m_isInEvent) {
        return false;
    }
    a_line = a_line.substr(0, a_line.find_first_of("\r\n"));
    if (a_line.empty()) {
        m_isInEvent = false;
        CompleteRemovedDevice();
        *a_completedDevice = m_device;
        return m_isUsb ? m_device.vid != 0 && m_device.pid != 0
                       : m_device.eosusbwire != OS_USBWIRE_UNDEFINED;
    }
    const size_t equals = a_line.find('=');
    if (equals != a_line.npos) {
        const std::string value(a_line.substr(equals + 1));
        (this->*(m_isUsb ? &OsUdevEventParser::ParseUsbProperty
                         : &OsUdevEventParser::ParseNicProperty))(a_line.substr(0, equals), value);
    }
    return false;
}

// When a device is removed, udev may report only its port. The other data then comes from the
// record that was stored when the device was connected.
void OsUdevEventParser::CompleteRemovedDevice()
{
    if (m_device.vid != 0 && m_device.pnp == OS_USBMONITORACTION_ADDED) {
        m_devicesByPort[m_usbPort] = m_device;
    } else if (auto gone = m_devicesByPort.extract(m_usbPort)) {
        m_device = gone.mapped();
        m_device.pnp = OS_USBMONITORACTION_REMOVED;
    }
}

void OsUdevEventParser::ParseUsbProperty(std::string_view a_name, const std::string& a_value)
{
    const auto number = static_cast<int32_t>(COsString::StrToFastHex(a_value.c_str()) & 0xFFFF);
    m_device.eosusbwire = OS_USBWIRE_USB;
    if (a_name == "ID_VENDOR_ID") {
        m_device.vid = number;
    } else if (a_name == "ID_MODEL_ID") {
        m_device.pid = number;
    } else if (a_name == "ID_REVISION") {
        m_device.revision = number;
    } else if (a_name == "ID_SERIAL_SHORT") {
        OsStrCopyToField(m_device.serialnumber, a_value);
        OsStrCopyToField(m_device.usbserialnumber, a_value);
    }
}

void OsUdevEventParser::ParseNicProperty(std::string_view a_name, const std::string& a_value)
{
    if (a_name == "ID_MODEL_FROM_DATABASE" ||
        (a_name == "ID_OUI_FROM_DATABASE" && *m_device.nicdescription == '\0')) {
        OsStrCopyToField(m_device.nicdescription, a_value);
    } else if (a_name == "INTERFACE") {
        OsStrCopyToField(m_device.nicfriendlyname, a_value);
        const std::string name = OsToLower(a_value);
        m_device.eosusbwire = name.starts_with("eth")    ? OS_USBWIRE_ETHER
                              : name.starts_with("wlan") ? OS_USBWIRE_WIFI
                                                         : OS_USBWIRE_UNDEFINED;
    } else if (a_name == "ID_NET_NAME_MAC") {
        OsStrCopyToField(m_device.nicguid, a_value);
    } else if (a_name == "IFINDEX") {
        m_device.adapterindex = static_cast<uint32_t>(std::strtoul(a_value.c_str(), nullptr, 10));
    }
}

bool COsLinuxUdevadm::MonitorStart(EOSUSBWIRE a_wire, COsDeviceList* a_list,
                                   OsDeviceListener a_listener)
{
    m_isUsb = a_wire == OS_USBWIRE_USB;
    m_list = a_list;
    m_listener = std::move(a_listener);
    // The thread passes the connected USB devices to a_listener before it reports that it is ready.
    // This may take long, so StartAndWait has no time limit. If udevadm doesn't respond, the thread
    // ends, and StartAndWait fails.
    const EOSSTS status = m_thread.StartAndWait(m_isUsb ? "MonitorUdevadmUsb" : "MonitorUdevadmNic",
                                                OsThreadMethod<&COsLinuxUdevadm::Run>, this,
                                                std::numeric_limits<int>::max());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> udevadm doesn't listen...%d", status);
        MonitorStop();
    }
    return status == OS_STS_SUCCESS;
}

void COsLinuxUdevadm::MonitorStop()
{
    constexpr int childPatience = 5000; // milliseconds
    constexpr int readerPatience = 70'000;
    m_thread.Halt(); // first, because the thread would otherwise start udevadm again
    m_udevadm.SpawnReadCancel();
    m_thread.End(readerPatience);
    m_udevadm.SpawnStop(childPatience);
}

void COsLinuxUdevadm::RequestNicListFileUpdate()
{
    m_mustUpdateNicList = true;
    m_udevadm.SpawnReadCancel();
}

// Reads a line from the output of udevadm. If the line is too long, *a_line receives only its
// beginning. Returns false if no line was read.
bool COsLinuxUdevadm::ReadLine(std::string* a_line, int a_timeoutMs)
{
    unsigned char line[512];
    unsigned length = 0;
    const EOSSTS status = m_udevadm.SpawnReadLine(line, sizeof line, &length, a_timeoutMs);
    a_line->assign(reinterpret_cast<const char*>(line), length);
    return status == OS_STS_SUCCESS || status == OS_STS_NOROOM;
}

void COsLinuxUdevadm::Run()
{
    constexpr int pause = 1000; // milliseconds
    for (bool isFirst = true; (Listen() || !isFirst) && m_thread.GetCommand() == OS_THREADCMD_RUN;
         isFirst = false) {
        m_udevadm.SpawnStop(pause);
        m_thread.Rest(pause);
    }
}

// Starts udevadm and reports its events until it ends. Returns false if udevadm can't be started or
// doesn't begin to monitor devices.
bool COsLinuxUdevadm::Listen()
{
    constexpr unsigned flags = 0x601 | OS_SPAWNFLAGS_ENDSWITHTHREAD;
    constexpr int timeout = 5000; // milliseconds
    constexpr int forever = -1;
    const char* const program =
        OsPathExists("/sbin/udevadm") ? "/sbin/udevadm" : "/usr/bin/udevadm";
    if (m_udevadm.Spawn(flags, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL", program,
                        "monitor", "--udev", "--property", nullptr) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Spawn failed...");
        return false;
    }
    std::string line;
    do {
        if (!ReadLine(&line, timeout)) {
            return false;
        }
    } while (!line.starts_with("UDEV - "));
    // udevadm now reports every change. The connected devices are listed after this, so that no
    // device is missed.
    OsUsbDevicesByPort present;
    if (m_isUsb) {
        present = OsGetConnectedUsbDevices(m_supportedDevices);
        std::vector<OsUsbFind> devices;
        for (const auto& [place, device] : present) {
            devices.push_back(device);
        }
        ReportChangesMissedByUdevadm(std::move(devices));
    }
    m_thread.ReportReady(OS_STS_SUCCESS);
    if (!m_isUsb) {
        // Do this after ReportReady, because it can take a long time.
        ReportChangesMissedByUdevadm(OsGetNetworkInterfaces());
    }
    OsUdevEventParser events(m_isUsb, std::move(present));
    OsUsbFind device;
    for (;;) {
        if (!ReadLine(&line, forever)) {
            if (!m_mustUpdateNicList.exchange(false) || m_thread.GetCommand() != OS_THREADCMD_RUN) {
                return true;
            }
            WriteNicListFile();
        } else if (events.ParseLine(line, &device) &&
                   (!m_isUsb || m_supportedDevices == nullptr ||
                    OsCompleteDeviceFromList(m_supportedDevices, &device))) {
            ReportDeviceChangesToListener({device});
        }
    }
}

// Reports the devices that were connected or disconnected while udevadm wasn't running.
// a_connectedDevices contains the devices that are connected now.
void COsLinuxUdevadm::ReportChangesMissedByUdevadm(std::vector<OsUsbFind> a_connectedDevices)
{
    COsDeviceList* const list = m_isUsb ? m_list : &m_nics;
    if (list != nullptr) {
        list->DeviceFoundClearAll();
        std::erase_if(a_connectedDevices, [list](const OsUsbFind& a_device) {
            // Match each listed record with only one connected device. Otherwise one record would
            // match several devices without serial numbers.
            for (OsUsbFind& listed : list->Walk()) {
                if (!listed.found && OsIsSameDevice(listed, a_device, OsSame::ENTRY) &&
                    std::strcmp(listed.serialnumber, a_device.serialnumber) == 0) {
                    listed.found = true;
                    return true;
                }
            }
            return false;
        });
        list->DeviceFoundRemoveIfNotFound(m_listener);
    }
    ReportDeviceChangesToListener(std::move(a_connectedDevices));
}

// Adds a_device to a_list if it was connected, and removes it if it was disconnected. Returns false
// if a connected device is already listed: while the monitor starts, it may detect a device twice.
//
// A USB device without a serial number is always added, because it can't be distinguished from
// others of the same model.
static bool UpdateListIfChanged(COsDeviceList* a_list, const OsUsbFind& a_device)
{
    const bool isThere = a_list->Find(a_device).has_value();
    const bool isRemoved = a_device.pnp == OS_USBMONITORACTION_REMOVED;
    if (isThere && isRemoved) {
        a_list->LinkRemove(&a_device, true);
    }
    const bool hasNumber = *a_device.serialnumber != '\0' || a_device.adapterindex != 0;
    return isRemoved || (!(isThere && hasNumber) && a_list->LinkCreate(&a_device));
}

void COsLinuxUdevadm::ReportDeviceChangesToListener(std::vector<OsUsbFind> a_changedDevices)
{
    COsDeviceList* const list = m_isUsb ? m_list : &m_nics;
    if (list != nullptr) {
        std::erase_if(a_changedDevices, [list](const OsUsbFind& a_device) {
            return !UpdateListIfChanged(list, a_device);
        });
        if (m_isUsb) {
            std::ignore = COsDeviceList::UpdateFile("usb.list", list); // logs its errors
        } else {
            WriteNicListFile();
        }
    }
    for (const OsUsbFind& device : a_changedDevices) {
        if (m_listener) {
            m_listener(device);
        }
    }
}

void COsLinuxUdevadm::WriteNicListFile()
{
    COsXmlTask document(nullptr, 65536);
    document.StartNonTask("niclist", 0);
    // Copy the records, because m_nics must not stay locked while wireless networks are listed.
    std::vector<OsUsbFind> nics;
    for (const OsUsbFind& nic : m_nics.Walk()) {
        nics.push_back(nic);
    }
    for (const OsUsbFind& nic : nics) {
        const bool isEther = nic.eosusbwire == OS_USBWIRE_ETHER;
        document.StartCommand("nic", 1);
        document.AddArgumentSafe("nicfriendlyname", nic.nicfriendlyname);
        document.AddArgumentSafe("nicdescription", nic.nicdescription);
        document.AddArgumentCheck("nicguid", nic.nicguid);
        document.AddArgument("iftype", isEther ? 6 : 71); // 6 is Ethernet, 71 is Wi-Fi
        document.AddArgument(isEther ? "ether" : "wifi", "true");
        if (!isEther) {
            LinuxIwlistSsidScan(nic.nicfriendlyname, &document);
        }
        document.FinalizeCommand("nic");
    }
    document.FinalizeNonTask("niclist");
    const std::string text = document.GetTaskBuffer();
    const std::string path = OsScannerServiceFilePath("lists", "nic.list");
    if (text == m_nicList && OsPathExists(path)) {
        return;
    }
    OS_LOG_DEBUG("usbpnp>>> COsDnsNics::UpdateList: nic.list %s", path.c_str());
    m_nicList = OsReplaceTextFile(path, text) == OS_STS_SUCCESS ? text : "";
}
