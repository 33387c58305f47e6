#include "os/network/os_cosdnsmonitor.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cstring>
#include <net/if.h>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_usbpresent.h"
#include "os/network/os_cosdnsnics.h"

namespace {

// How the browser tells of a scanner, in a line of up to ten fields:
//     =;eth0;IPv4;Scanner1;_scanner._tcp;local;scanner1.local;192.168.1.20;5000;"vid=1209" "pid=a1"
enum Field : size_t { EVENT, NIC, PROTOCOL, NAME, TYPE, DOMAIN, HOST, ADDRESS, PORT, TXT, FIELDS };
using Fields = std::array<std::string, FIELDS>;

// Gives their number. The last one may hold further semicolons.
size_t Split(std::string_view a_line, Fields* a_fields)
{
    size_t count = 0;
    for (size_t end = 0; count < FIELDS && end != a_line.npos; ++count) {
        end = count == TXT ? a_line.npos : a_line.find(';');
        (*a_fields)[count] = a_line.substr(0, end);
        a_line.remove_prefix(end == a_line.npos ? 0 : end + 1);
    }
    return count;
}

// Other interfaces don't count.
bool ReadNic(const std::string& a_name, OsUsbFind* a_device)
{
    constexpr struct {
        std::string_view name;
        EOSUSBWIRE wire;
        uint32_t firstIndex;
    } kinds[] = {
        {"eth", OS_USBWIRE_ETHER, 100},
        {"wlan", OS_USBWIRE_WIFI, 200},
    };
    for (const auto& kind : kinds) {
        if (a_name.starts_with(kind.name)) {
            a_device->eosusbwire = kind.wire;
            a_device->adapterindex =
                kind.firstIndex +
                static_cast<uint32_t>(std::atoi(a_name.c_str() + kind.name.size()));
            return true;
        }
    }
    return false;
}

template <auto t_field>
void SetText(OsUsbFind& a_device, const std::string& a_text)
{
    OsSetField(a_device.*t_field, a_text);
}

template <auto t_field>
void SetHex(OsUsbFind& a_device, const std::string& a_text)
{
    a_device.*t_field = static_cast<int32_t>(COsString::StrToFastHex(a_text.c_str()));
}

constexpr struct {
    const char* start;
    void (*set)(OsUsbFind& a_device, const std::string& a_text);
} s_txtKeys[] = {
    {"\"displayname=", SetText<&OsUsbFind::devicefriendlyname>},
    {"\"lockportin=", SetText<&OsUsbFind::lockportin>},
    {"\"eventportin=", SetText<&OsUsbFind::eventportin>},
    {"\"mdl=", SetText<&OsUsbFind::mdl>},
    {"\"mfg=", SetText<&OsUsbFind::mfg>},
    {"\"pid=", SetHex<&OsUsbFind::pid>},
    {"\"sn=", SetText<&OsUsbFind::serialnumber>},
    {"\"vid=", SetHex<&OsUsbFind::vid>},
};

// A text up to its closing quote. The browser writes a quote in it as \", and what isn't ASCII as
// \195.
std::string Unquote(std::string_view a_text)
{
    std::string plain;
    for (size_t i = 0; i < a_text.size() && a_text[i] != '"'; ++i) {
        if (a_text[i] != '\\') {
            plain += a_text[i];
            continue;
        }
        const std::string digits(a_text.substr(i + 1, 3));
        const int octet = COsString::IsNum(digits.c_str()) ? std::atoi(digits.c_str()) : 0;
        if (digits.size() == 3 && octet > 127) {
            plain += static_cast<char>(octet);
            i += 3;
        } else if (++i < a_text.size()) {
            plain += a_text[i];
        }
    }
    return plain;
}

void ReadTxt(const std::string& a_txt, OsUsbFind* a_device)
{
    for (const auto& key : s_txtKeys) {
        if (const size_t at = a_txt.find(key.start); at != a_txt.npos) {
            key.set(*a_device,
                    Unquote(std::string_view(a_txt).substr(at + std::strlen(key.start))));
        }
    }
    OsSetField(a_device->netserialnumber, a_device->serialnumber);
    OsSetField(a_device->usbserialnumber, a_device->serialnumber);
}

// One without a number is known by its name.
bool IsSameScanner(const OsUsbFind& a_first, const OsUsbFind& a_second)
{
    return a_first.adapterindex == a_second.adapterindex && a_first.vid == a_second.vid &&
           a_first.pid == a_second.pid &&
           std::strcmp(a_first.serialnumber, a_second.serialnumber) == 0 &&
           (*a_first.serialnumber != '\0' || std::strcmp(a_first.mdnsname, a_second.mdnsname) == 0);
}

} // namespace

COsDnsMonitor::COsDnsMonitor(COsDeviceList* a_known, std::string a_program)
    : m_known(a_known), m_program(std::move(a_program))
{
}

bool COsDnsMonitor::MonitorStart(const char* a_services, Callback a_callback, void* a_argument)
{
    if (std::string_view(OsStrOr(a_services)).find_first_not_of(',') == std::string_view::npos) {
        return false;
    }
    MonitorStop();
    m_callback = a_callback;
    m_argument = a_argument;
    m_browser = OS_NEW(COsThread);
    const auto nics = std::make_shared<COsDnsNics>();
    nics->UpdateList();
    nics->NetworkMonitorStart();
    OsGuard guard(m_lock);
    m_nics = nics;
    guard.Unlock();
    if (m_browser == nullptr ||
        m_thread.Start("dnsmonitor", OsThreadMethod<&COsDnsMonitor::Run>, this) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Start failed...");
        MonitorStop();
        return false;
    }
    return true;
}

void COsDnsMonitor::MonitorStop()
{
    constexpr int patience = 70'000; // milliseconds
    constexpr int browserPatience = 1000;
    const std::shared_ptr<COsDnsNics> nics = GetNics();
    if (nics == nullptr) {
        return;
    }
    OS_LOG_DEBUG("COsDnsMonitor::MonitorStop begin...");
    nics->Cancel(OSDNS_CANCEL_EXIT);
    m_browser->SpawnReadCancel();
    std::ignore = m_thread.Stop(true, patience); // perhaps it has ended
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
        m_browser->SpawnStop(pause);
        std::ignore = m_thread.WaitForEvent(pause, OS_SOURCE, __LINE__); // or the time passes
    }
}

// Until the browser ends. False when it shall not be started again.
bool COsDnsMonitor::Listen()
{
    constexpr unsigned pipes = 0x601;
    constexpr int forever = -1;
    const char* const program = m_program.c_str();
    if (m_browser->Spawn(pipes, program, program, "-vpr", "_scanner._tcp", nullptr) !=
        OS_STS_SUCCESS) {
        OS_LOG_ERROR("Spawn failed...");
        return false;
    }
    for (;;) {
        unsigned char line[8192]; // what scanners tell of themselves may be long
        unsigned length = 0;
        const EOSSTS status = m_browser->SpawnReadLine(line, sizeof line, &length, forever);
        if (status != OS_STS_SUCCESS && status != OS_STS_NOROOM) {
            return status != OS_STS_CANCELLED;
        }
        TakeLine({reinterpret_cast<const char*>(line), length});
    }
}

void COsDnsMonitor::TakeLine(std::string_view a_line)
{
    Fields fields;
    OsUsbFind device = {};
    const size_t count = Split(a_line.substr(0, a_line.find_first_of("\r\n")), &fields);
    // Our connections speak IPv4, and each protocol tells of a scanner by itself.
    if (count <= DOMAIN || fields[PROTOCOL] != "IPv4" || !ReadNic(fields[NIC], &device)) {
        return;
    }
    OsSetField(device.mdnsname, fields[NAME] + "._scanner._tcp.local");
    if (fields[EVENT].find('-') != std::string::npos) {
        Remove(device);
        return WriteList();
    }
    if (fields[EVENT] != "=" || count < FIELDS) {
        return;
    }
    // An interface that has come since the start is looked for.
    const std::shared_ptr<COsDnsNics> nics = GetNics();
    const unsigned index = if_nametoindex(fields[NIC].c_str());
    if (nics->FindSocketInfo(index) || (nics->UpdateList() && nics->FindSocketInfo(index))) {
        OsSetField(device.hostname, fields[HOST]);
        OsSetField(device.ipv4, fields[ADDRESS]);
        OsSetField(device.address, fields[ADDRESS]);
        inet_pton(AF_INET, device.ipv4, device.ipv4raw); // or it stays as it is
        OsSetField(device.lockportout, fields[PORT]);
        ReadTxt(fields[TXT], &device);
        Add(device);
    }
}

void COsDnsMonitor::Add(OsUsbFind a_device)
{
    constexpr uint32_t timeToLive = 120'000;
    for (OsUsbFind& known : m_cache.Walk()) {
        if (IsSameScanner(known, a_device)) {
            if (std::strcmp(known.ipv4, a_device.ipv4) == 0) {
                return;
            }
            known.found = false; // its address has changed
        }
    }
    m_cache.DeviceFoundRemoveIfNotFound(m_callback, m_argument);

    const OsUsbFind told = a_device;
    if (m_known != nullptr && OsIsKnownDevice(m_known, &a_device)) {
        OsSetField(a_device.devicefriendlyname, told.devicefriendlyname);
        OsSetField(a_device.mfg, told.mfg);
        OsSetField(a_device.mdl, told.mdl);
    }
    a_device.ttl = timeToLive;
    a_device.complete = true;
    a_device.found = true;
    a_device.pnp = OS_USBMONITORACTION_ADDED;
    OsSetField(a_device.service, "_scanner._tcp.local");
    m_cache.LinkCreate(&a_device);
    if (m_callback != nullptr) {
        m_callback(&a_device, m_argument);
    }
    WriteList();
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
    m_cache.DeviceFoundRemoveIfNotFound(m_callback, m_argument);
}

void COsDnsMonitor::WriteList()
{
    OS_LOG_DEBUG("usbpnp>>> mdns dmp *****************");
    for (const OsUsbFind& device : m_cache.Walk()) {
        OS_LOG_DEBUG("usbpnp>>> mdns dmp %s index=%u desc=%s %04x/%04x sn=%s %s",
                     device.eosusbwire == OS_USBWIRE_ETHER ? "ether" : "wifi", device.adapterindex,
                     device.nicdescription, device.vid, device.pid, device.netserialnumber,
                     device.devicefriendlyname);
    }
    std::ignore = COsDeviceList::UpdateFile("net.list", &m_cache); // logged
}

bool COsDnsMonitor::NicsSet(const char* a_first, const char* a_second)
{
    OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsSet: enter <%s> <%s>", OsStrOr(a_first),
                 OsStrOr(a_second));
    return false;
}

bool COsDnsMonitor::NicsRevert(const char* a_first, const char* a_second)
{
    OS_LOG_DEBUG("usbpnp>>> COsDnsNics::NicsRevert: enter <%s> <%s>", OsStrOr(a_first),
                 OsStrOr(a_second));
    return false;
}

bool COsDnsMonitor::NicsScanSsid(const char* a_request, const char* a_text)
{
    if (const std::shared_ptr<COsDnsNics> nics = GetNics(); nics != nullptr) {
        nics->NicsScanSsid(a_request, a_text);
    }
    return true;
}
