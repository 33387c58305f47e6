#include "os/device/os_usbprobevariant.h"

#include <algorithm>
#include <cstring>

#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/device/os_deviceelements.h"
#include "os/document/os_xmlelement.h"

static bool IsGroup(const OsUsbFind& a_device, const char* a_group)
{
    return std::strcmp(a_device.group, a_group) == 0;
}
static bool IsScanner(const OsUsbFind& a_device) { return IsGroup(a_device, "models"); }

EOSSTS OsUsbProbeVariant::RegisterDevicesForProbe(const char* a_deviceList, const char* a_settings)
{
    const std::string settings = OsStrOr(a_settings);
    const bool isOnce = settings.find("<simulation>once</simulation>") != settings.npos;
    const bool isAlways = settings.find("<simulation>true</simulation>") != settings.npos;
    Devices devices;
    const EOSSTS status = Load(a_deviceList, &devices);
    for (OsUsbFind& device : devices) {
        device.eosusbconnection = OS_USBCONNECTION_DISCONNECTED;
    }
    const OsGuard guard(m_lock);
    m_simulated = isAlways ? OsXmlElement(settings, "mdl") : "*";
    m_isSimulation = m_isSimulation || isAlways || isOnce;
    m_registered = std::move(devices);
    return status;
}

// Returns the record of a simulated scanner. It is a copy of the model's record, or of the default
// record for simulations if the model isn't found.
static OsUsbFind Simulate(const std::vector<OsUsbFind>& a_registered, const std::string& a_model)
{
    auto device = std::ranges::find_if(
        a_registered, [&](const OsUsbFind& a_device) { return a_model == a_device.model; });
    const bool isFound = device != a_registered.end();
    if (!isFound) {
        device = std::ranges::find_if(a_registered, &OsUsbFind::simdefault);
    }
    if (device == a_registered.end()) {
        device = a_registered.begin();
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
    OsSetField(simulated.devicefilename, "");
    OsSetField(simulated.serialnumber, "0000000000000000");
    simulated.revision = 0;
    simulated.speed = OS_USBVERSION_20;
    return simulated;
}

// Sorts the devices so that scanners come before flatbeds.
static void Order(std::vector<OsUsbFind>* a_devices)
{
    for (size_t end = a_devices->size(); end > 1; --end) {
        for (size_t i = 1; i < end; ++i) {
            OsUsbFind* const pair = a_devices->data() + i - 1;
            if (IsGroup(pair[0], "flatbed") && IsScanner(pair[1])) {
                std::swap(pair[0], pair[1]);
            }
        }
    }
}

EOSSTS OsUsbProbeVariant::Probe()
{
    OS_LOG_DEBUG("usbpnp>>> probe enter...");
    OsGuard guard(m_lock);
    const Devices registered = m_registered;
    Devices found;
    EOSSTS status = OS_STS_SUCCESS;
    if (!m_isSimulation) {
        guard.Unlock(); // the search may take long
        status = Search(registered, &found);
        guard.Relock();
    } else if (!registered.empty()) {
        found.push_back(Simulate(registered, m_simulated));
    }
    if (status == OS_STS_SUCCESS) {
        for (OsUsbFind& device : found) {
            device.eosusbconnection = OS_USBCONNECTION_CONNECTED;
        }
        Order(&found);
        const auto scanner = std::ranges::find_if(found, IsScanner);
        if (scanner == found.end()) {
            status = OS_STS_NOTHING;
        } else {
            m_chosen = *scanner;
            OS_LOG_DEBUG("usbpnp>>> probe: <%d:%x> <%s> <%04x:%04x> <%s> <%s> <%s> <%s>",
                         m_chosen.eosusbwire, m_chosen.speed, m_chosen.model, m_chosen.vid,
                         m_chosen.pid, m_chosen.devicefilename, m_chosen.serialnumber,
                         m_chosen.lockportin, m_chosen.lockportout);
        }
        m_found = std::move(found);
        m_nextOnline = m_found.size();
    }
    OS_LOG_DEBUG("usbpnp>>> probe exit...%d", status);
    return status;
}

bool OsUsbProbeVariant::IsSimulation()
{
    const OsGuard guard(m_lock);
    return m_isSimulation;
}

OsUsbFind OsUsbProbeVariant::Chosen()
{
    const OsGuard guard(m_lock);
    return m_chosen;
}

void OsUsbProbeVariant::SetFound(Devices a_found)
{
    const OsGuard guard(m_lock);
    m_found = std::move(a_found);
}

static bool Take(const std::vector<OsUsbFind>& a_devices, size_t* a_next, OsUsbFind* a_device)
{
    if (*a_next >= a_devices.size()) {
        return false;
    }
    *a_device = a_devices[(*a_next)++];
    return true;
}

bool OsUsbProbeVariant::GetFirst(OsUsbFind* a_device)
{
    {
        const OsGuard guard(m_lock);
        m_next = 0;
        m_isChosenNext = true;
    }
    return GetNext(a_device);
}

bool OsUsbProbeVariant::GetNext(OsUsbFind* a_device)
{
    const OsGuard guard(m_lock);
    const bool isThere = Take(m_found, &m_next, a_device);
    if (isThere && m_isChosenNext && IsScanner(*a_device)) {
        m_isChosenNext = false;
        *a_device = m_chosen;
    }
    return isThere;
}

bool OsUsbProbeVariant::GetOnline(bool a_isFirst, OsUsbFind* a_device)
{
    const OsGuard guard(m_lock);
    m_nextOnline = a_isFirst ? 0 : m_nextOnline;
    return Take(m_found, &m_nextOnline, a_device);
}

bool OsUsbProbeVariant::GetFilter(bool a_isFirst, OsUsbFind* a_device)
{
    const OsGuard guard(m_lock);
    m_nextFilter = a_isFirst ? 0 : m_nextFilter;
    return Take(m_registered, &m_nextFilter, a_device);
}
