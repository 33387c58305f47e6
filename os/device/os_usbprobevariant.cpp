#include "os/device/os_usbprobevariant.h"

#include <algorithm>
#include <cstring>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/device/os_deviceelements.h"
#include "os/document/os_xmlelement.h"

static bool IsInGroup(const OsUsbFind& a_device, const char* a_group)
{
    return std::strcmp(a_device.group, a_group) == 0;
}
static bool IsScanner(const OsUsbFind& a_device) { return IsInGroup(a_device, "models"); }

EOSSTS OsUsbProbeBase::RegisterDevicesForProbe(const char* a_deviceListXml,
                                               const char* a_settingsXml)
{
    const std::string settings = OsStrOrDefault(a_settingsXml);
    const bool isOnce = settings.find("<simulation>once</simulation>") != settings.npos;
    const bool isAlways = settings.find("<simulation>true</simulation>") != settings.npos;
    Devices devices;
    const EOSSTS status = Load(a_deviceListXml, &devices);
    for (OsUsbFind& device : devices) {
        device.eosusbconnection = OS_USBCONNECTION_DISCONNECTED;
    }
    const OsGuard guard(m_lock);
    m_simulatedModel = isAlways ? OsXmlReadElement(settings, "mdl") : "*";
    m_isSimulation = m_isSimulation || isAlways || isOnce;
    m_acceptedDevices = std::move(devices);
    return status;
}

// Returns the record of a simulated scanner. It is a copy of the record of the model a_model. If
// there is none, another accepted model is simulated.
static OsUsbFind CreateSimulatedDevice(const std::vector<OsUsbFind>& a_acceptedDevices,
                                       const std::string& a_model)
{
    auto device = std::ranges::find_if(
        a_acceptedDevices, [&](const OsUsbFind& a_device) { return a_model == a_device.model; });
    const bool isFound = device != a_acceptedDevices.end();
    if (!isFound) {
        device = std::ranges::find_if(a_acceptedDevices, &OsUsbFind::simdefault);
    }
    if (device == a_acceptedDevices.end()) {
        device = a_acceptedDevices.begin();
    }
    if (isFound) {
        OS_LOG_DEBUG("usbpnp>>> probe: simulation model requested and found is <%s>",
                     device->model);
    } else if (a_model == "*") {
        OS_LOG_DEBUG("usbpnp>>> probe: simulation is 'once': first model found is <%s>",
                     device->model);
    } else {
        OS_LOG_DEBUG("usbpnp>>> probe: simulation model <%s> requested and NOT found; defaulting "
                     "to model <%s>",
                     a_model.c_str(), device->model);
    }
    OsUsbFind simulated = *device;
    OsStrCopyToField(simulated.devicefilename, "");
    OsStrCopyToField(simulated.serialnumber, "0000000000000000");
    simulated.revision = 0;
    simulated.speed = OS_USBVERSION_20;
    return simulated;
}

// Sorts the devices so that scanners come before flatbed accessories.
static void MoveScannersFirst(std::vector<OsUsbFind>* a_devices)
{
    for (size_t end = a_devices->size(); end > 1; --end) {
        for (size_t i = 1; i < end; ++i) {
            OsUsbFind* const pair = a_devices->data() + i - 1;
            if (IsInGroup(pair[0], "flatbed") && IsScanner(pair[1])) {
                std::swap(pair[0], pair[1]);
            }
        }
    }
}

EOSSTS OsUsbProbeBase::Probe()
{
    OS_LOG_DEBUG("usbpnp>>> probe enter...");
    OsGuard guard(m_lock);
    const Devices registered = m_acceptedDevices;
    Devices found;
    EOSSTS status = OS_STS_SUCCESS;
    if (!m_isSimulation) {
        guard.Unlock(); // the search may take long
        status = Search(registered, &found);
        guard.Relock();
    } else if (!registered.empty()) {
        found.push_back(CreateSimulatedDevice(registered, m_simulatedModel));
    }
    if (status == OS_STS_SUCCESS) {
        for (OsUsbFind& device : found) {
            device.eosusbconnection = OS_USBCONNECTION_CONNECTED;
        }
        MoveScannersFirst(&found);
        const auto scanner = std::ranges::find_if(found, IsScanner);
        if (scanner == found.end()) {
            status = OS_STS_NOTHING;
        } else {
            m_chosenScanner = *scanner;
            OS_LOG_DEBUG("usbpnp>>> probe: <%d:%x> <%s> <%04x:%04x> <%s> <%s> <%s> <%s>",
                         m_chosenScanner.eosusbwire, m_chosenScanner.speed, m_chosenScanner.model,
                         m_chosenScanner.vid, m_chosenScanner.pid, m_chosenScanner.devicefilename,
                         m_chosenScanner.serialnumber, m_chosenScanner.lockportin,
                         m_chosenScanner.lockportout);
        }
        m_foundDevices = std::move(found);
        m_nextOnline = m_foundDevices.size();
    }
    OS_LOG_DEBUG("usbpnp>>> probe exit...%d", status);
    return status;
}

bool OsUsbProbeBase::IsSimulation()
{
    const OsGuard guard(m_lock);
    return m_isSimulation;
}

OsUsbFind OsUsbProbeBase::GetChosenScanner()
{
    const OsGuard guard(m_lock);
    return m_chosenScanner;
}

void OsUsbProbeBase::SetFoundDevices(Devices a_found)
{
    const OsGuard guard(m_lock);
    m_foundDevices = std::move(a_found);
}

static bool GetNextRecord(const std::vector<OsUsbFind>& a_devices, size_t* a_next,
                          OsUsbFind* a_device)
{
    if (*a_next >= a_devices.size()) {
        return false;
    }
    *a_device = a_devices[(*a_next)++];
    return true;
}

bool OsUsbProbeBase::GetFirst(OsUsbFind* a_device)
{
    {
        const OsGuard guard(m_lock);
        m_next = 0;
        m_isChosenPending = true;
    }
    return GetNext(a_device);
}

bool OsUsbProbeBase::GetNext(OsUsbFind* a_device)
{
    const OsGuard guard(m_lock);
    const bool isThere = GetNextRecord(m_foundDevices, &m_next, a_device);
    if (isThere && m_isChosenPending && IsScanner(*a_device)) {
        m_isChosenPending = false;
        *a_device = m_chosenScanner;
    }
    return isThere;
}

bool OsUsbProbeBase::GetNextFoundDevice(bool a_fromStart, OsUsbFind* a_device)
{
    const OsGuard guard(m_lock);
    m_nextOnline = a_fromStart ? 0 : m_nextOnline;
    return GetNextRecord(m_foundDevices, &m_nextOnline, a_device);
}

bool OsUsbProbeBase::GetNextAcceptedDevice(bool a_fromStart, OsUsbFind* a_device)
{
    const OsGuard guard(m_lock);
    m_nextAccepted = a_fromStart ? 0 : m_nextAccepted;
    return GetNextRecord(m_acceptedDevices, &m_nextAccepted, a_device);
}
