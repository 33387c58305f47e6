#include "os/network/os_cosdnsmonitor.h"

#include <cstring>
#include <net/if.h>

#include "os/base/text/os_strgive.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_hostname.h"
#include "os/device/os_usbpresent.h"
#include "os/network/os_cosdnsline.h"
#include "os/network/os_cosdnsnics.h"
#include "os/process/os_cosspawn.h"

static constexpr unsigned s_spawnFlags = 0x601 | OS_SPAWNFLAGS_ENDSWITHTHREAD;
// The value of OsUsbFind::ttl for scanners that the browser (avahi-browse) has reported since it
// was last started. For other scanners, the value is 0.
static constexpr uint32_t s_timeToLive = 120'000;

static bool HaveSameSerialNumber(const OsUsbFind& a_first, const OsUsbFind& a_second)
{
    return std::strcmp(a_first.serialnumber, a_second.serialnumber) == 0;
}

// Returns true if both records have the same network interface, and describe the same scanner or
// have the same name. If only the name is the same, one scanner has replaced the other.
static bool IsSameOrReplaced(const OsUsbFind& a_first, const OsUsbFind& a_second)
{
    const bool isNumber = *a_first.serialnumber != '\0' &&
                          HaveSameSerialNumber(a_first, a_second) &&
                          OsIsSameDevice(a_first, a_second, OsSame::MODEL);
    return a_first.adapterindex == a_second.adapterindex &&
           (isNumber || std::strcmp(a_first.mdnsname, a_second.mdnsname) == 0);
}

COsDnsMonitor::COsDnsMonitor(COsDeviceList* a_supportedDevices, std::string a_browserPath,
                             std::string a_resolverPath, int a_queryIntervalMs)
    : m_supportedDevices(a_supportedDevices), m_browserPath(std::move(a_browserPath)),
      m_resolverPath(std::move(a_resolverPath)), m_queryIntervalMs(a_queryIntervalMs)
{
}

bool COsDnsMonitor::MonitorStart(const char* a_services, OsDeviceListener a_listener)
{
    if (std::string_view(OsStrOrDefault(a_services)).find_first_not_of(',') ==
        std::string_view::npos) {
        return false;
    }
    MonitorStop();
    m_listener = std::move(a_listener);
    m_browser = OS_NEED(COsThread);
    const auto nics = std::make_shared<COsDnsNics>();
    nics->UpdateList();
    nics->NetworkMonitorStart();
    OsGuard guard(m_lock);
    m_nics = nics;
    guard.Unlock();
    if (m_thread.Start("dnsmonitor", OsThreadMethod<&COsDnsMonitor::Run>, this) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Start failed...");
        MonitorStop();
        return false;
    }
    return true;
}

void COsDnsMonitor::MonitorStop()
{
    constexpr int timeout = 70'000; // milliseconds
    constexpr int browserPatience = 1000;
    const std::shared_ptr<COsDnsNics> nics = GetNics();
    if (nics == nullptr) {
        return;
    }
    OS_LOG_DEBUG("COsDnsMonitor::MonitorStop begin...");
    nics->Cancel(OSDNS_CANCEL_EXIT);
    m_browser->SpawnReadCancel();
    m_thread.End(timeout);
    m_browser->SpawnStop(browserPatience);
    m_browser.reset();
    m_cache.LinkRemoveAll();
    OsGuard guard(m_lock);
    m_nics.reset();
    guard.Unlock();
    OS_LOG_DEBUG("COsDnsMonitor::MonitorStop end...");
}

std::shared_ptr<COsDnsNics> COsDnsMonitor::GetNics()
{
    const OsGuard guard(m_lock);
    return m_nics;
}

void COsDnsMonitor::Run()
{
    constexpr int pause = 1000; // milliseconds
    while (m_thread.GetCommand() == OS_THREADCMD_RUN && Listen()) {
        OnBrowserEnd();
        m_browser->SpawnStop(pause);
        m_thread.Rest(pause);
    }
}

// Reads the output of the browser (avahi-browse) until that program ends. Returns false if it must
// not be started again.
//
// The browser reports each scanner only once. If a scanner disappears without notice and returns
// with another address, the browser doesn't report that. Therefore all scanners are queried again
// from time to time.
bool COsDnsMonitor::Listen()
{
    const char* const program = m_browserPath.c_str();
    if (m_browser->Spawn(s_spawnFlags, program, program, "-vpr", "_scanner._tcp", nullptr) !=
        OS_STS_SUCCESS) {
        OS_LOG_ERROR("Spawn failed...");
        return false;
    }
    for (;;) {
        unsigned char line[8192]; // the data of a scanner can be long
        unsigned length = 0;
        const EOSSTS status =
            m_browser->SpawnReadLine(line, sizeof line, &length, m_queryIntervalMs);
        if (status == OS_STS_SUCCESS || status == OS_STS_NOROOM) {
            UpdateScannersFromAvahiLine({reinterpret_cast<const char*>(line), length});
        } else if (status == OS_STS_TIMEOUT) {
            for (const std::string& known :
                 ReadProgramOutput(m_browserPath, "-tpr", "_scanner._tcp")) {
                UpdateScannersFromAvahiLine(known);
            }
            RemoveMissingScanners();
        } else {
            return status != OS_STS_CANCELLED;
        }
    }
}

// Runs a program that ends by itself, and returns the lines of its output.
std::vector<std::string> COsDnsMonitor::ReadProgramOutput(const std::string& a_programPath,
                                                          const char* a_options,
                                                          const char* a_argument)
{
    constexpr int slice = 100; // milliseconds
    constexpr int slices = 50;
    const char* const program = a_programPath.c_str();
    std::vector<std::string> lines;
    COsThread child;
    EOSSTS status =
        child.Spawn(s_spawnFlags, program, program, a_options, "--", a_argument, nullptr);
    for (int i = 0; i < slices && m_thread.GetCommand() == OS_THREADCMD_RUN &&
                    (status == OS_STS_SUCCESS || status == OS_STS_TIMEOUT);
         i += status == OS_STS_TIMEOUT) {
        unsigned char line[8192];
        unsigned length = 0;
        status = child.SpawnReadLine(line, sizeof line, &length, slice);
        if (status == OS_STS_SUCCESS) {
            lines.emplace_back(reinterpret_cast<const char*>(line), length);
        }
    }
    child.SpawnStop(slice);
    return lines;
}

// Finds the scanner's IPv4 address if the browser (avahi-browse) hasn't reported it. Even over
// IPv4, scanners may announce their IPv6 address, which scancore.so can't use.
bool COsDnsMonitor::EnsureIpv4Address(OsUsbFind* a_device)
{
    if (OsIsIpv4(a_device->ipv4)) {
        return true;
    }
    for (const std::string& line : ReadProgramOutput(m_resolverPath, "-4", a_device->hostname)) {
        const size_t tab = line.find('\t');
        const std::string address =
            tab == line.npos ? "" : line.substr(tab + 1, line.find_first_of("\r\n") - tab - 1);
        if (OsIsIpv4(address)) {
            OsSetIpv4(a_device, address);
            return true;
        }
    }
    return false;
}

void COsDnsMonitor::UpdateScannersFromAvahiLine(std::string_view a_line)
{
    OsUsbFind device = {};
    std::string nic;
    if (!OsParseAvahiLine(a_line, &device, &nic)) {
        return;
    }
    if (device.pnp == OS_USBMONITORACTION_REMOVED) {
        Remove(device);
    } else if (AreScannersOnInterfaceUsed(nic) && EnsureIpv4Address(&device)) {
        Add(device);
    }
}

// Returns true if the driver may use scanners on this network interface.
bool COsDnsMonitor::AreScannersOnInterfaceUsed(const std::string& a_interfaceName)
{
    const std::shared_ptr<COsDnsNics> nics = GetNics();
    const unsigned index = if_nametoindex(a_interfaceName.c_str());
    return nics->FindSocketInfo(index) ||
           (nics->UpdateList(nullptr, true) && nics->FindSocketInfo(index));
}

void COsDnsMonitor::Add(OsUsbFind a_device)
{
    for (OsUsbFind& known : m_cache.Walk()) {
        if (IsSameOrReplaced(known, a_device)) {
            if (std::strcmp(known.ipv4, a_device.ipv4) == 0 &&
                HaveSameSerialNumber(known, a_device)) {
                known.ttl = s_timeToLive;
                return;
            }
            known.found = false; // the new record replaces this one
        }
    }
    m_cache.DeviceFoundRemoveIfNotFound(m_listener);

    const OsUsbFind announced = a_device;
    if (m_supportedDevices != nullptr && OsCompleteDeviceFromList(m_supportedDevices, &a_device)) {
        OsStrCopyToField(a_device.devicefriendlyname, announced.devicefriendlyname);
        OsStrCopyToField(a_device.mfg, announced.mfg);
        OsStrCopyToField(a_device.mdl, announced.mdl);
    }
    a_device.ttl = s_timeToLive;
    a_device.complete = true;
    a_device.found = true;
    OsStrCopyToField(a_device.service, "_scanner._tcp.local");
    m_cache.LinkCreate(&a_device);
    m_listener(a_device);
    WriteScannerList();
}

// Called when the browser has ended. While the browser isn't running, disconnected scanners aren't
// detected, so it must report all scanners again after its next start. Until then, they stay in the
// list, because a scan ends if its scanner disappears from the list.
void COsDnsMonitor::OnBrowserEnd()
{
    RemoveMissingScanners();
    for (OsUsbFind& known : m_cache.Walk()) {
        if (known.ttl != 0) {
            known.ttl = 0;
            m_removalTime =
                std::chrono::steady_clock::now() + std::chrono::milliseconds(m_queryIntervalMs);
        }
    }
}

// Removes the scanners that the browser hasn't reported again by m_removalTime.
void COsDnsMonitor::RemoveMissingScanners()
{
    if (std::chrono::steady_clock::now() < m_removalTime) {
        return;
    }
    for (OsUsbFind& known : m_cache.Walk()) {
        known.found = known.ttl != 0;
    }
    m_cache.DeviceFoundRemoveIfNotFound(m_listener);
    WriteScannerList();
}

void COsDnsMonitor::Remove(const OsUsbFind& a_device)
{
    for (OsUsbFind& known : m_cache.Walk()) {
        if (known.adapterindex == a_device.adapterindex &&
            std::strcmp(known.mdnsname, a_device.mdnsname) == 0) {
            known.found = false;
            known.ttl = 0;
            break;
        }
    }
    m_cache.DeviceFoundRemoveIfNotFound(m_listener);
    WriteScannerList();
}

void COsDnsMonitor::WriteScannerList()
{
    OS_LOG_DEBUG("usbpnp>>> mdns dmp *****************");
    for (const OsUsbFind& device : m_cache.Walk()) {
        OS_LOG_DEBUG("usbpnp>>> mdns dmp %s index=%u desc=%s %04x/%04x sn=%s %s",
                     device.eosusbwire == OS_USBWIRE_ETHER ? "ether" : "wifi", device.adapterindex,
                     device.nicdescription, device.vid, device.pid, device.netserialnumber,
                     device.devicefriendlyname);
    }
    std::ignore = COsDeviceList::UpdateFile("net.list", &m_cache); // logs its errors
}

bool COsDnsMonitor::NicsSet(const char* a_first, const char* a_second)
{
    OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsSet: enter <%s> <%s>", OsStrOrDefault(a_first),
                 OsStrOrDefault(a_second));
    return false;
}

bool COsDnsMonitor::NicsRevert(const char* a_first, const char* a_second)
{
    OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsRevert: enter <%s> <%s>", OsStrOrDefault(a_first),
                 OsStrOrDefault(a_second));
    return false;
}

bool COsDnsMonitor::NicsScanSsid(const char* a_request, const char* a_text)
{
    if (const std::shared_ptr<COsDnsNics> nics = GetNics(); nics != nullptr) {
        nics->NicsScanSsid(a_request, a_text);
    }
    return true;
}
