#include "os/monitor/os_staticip.h"

#include <algorithm>
#include <set>

#include "os/base/os_costime.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_deviceinstaller.h"
#include "os/document/os_cosjson.h"
#include "os/network/os_netping.h"
#include "os/network/os_webrequest.h"

EOSSTS COsStaticip::Start(OsDeviceListener a_listener, int a_delayMs)
{
    m_listener = std::move(a_listener);
    m_delayMs = a_delayMs;
    return m_thread.Start("staticipmonitor", OsThreadMethod<&COsStaticip::Run>, this);
}

void COsStaticip::Stop()
{
    constexpr int timeout = 30'000; // milliseconds
    m_thread.Halt();
    m_socket.HttpCancel(false);
    m_thread.End(timeout);
}

void COsStaticip::Run()
{
    constexpr int pauseOfInstallers = 5000; // milliseconds; short, because a user is waiting
    OS_LOG_DEBUG("staticip>>> started...");
    m_thread.Rest(m_delayMs);
    if (IsHalted()) {
        OS_LOG_DEBUG("staticip>>> early shutdown...");
        return;
    }
    const long pause = COsCfg::GetLong(OS_CFGTAG_FORCE_NET_STATICIP_PROBE, 15'000);
    const bool isEnabled = pause > 0;
    OS_LOG_DEBUG("staticip>>> %s...", isEnabled ? "enabled" : "disabled");
    m_probedScanners.clear();
    for (OsUsbFind& scanner : m_chosenDevices.Walk()) {
        if (scanner.eosusbwire == OS_USBWIRE_STATICIP) {
            scanner.online = !isEnabled; // scanners that aren't probed are assumed to be online
            m_probedScanners.push_back(scanner);
        }
    }
    while (isEnabled && !IsHalted()) {
        ProbeAll();
        const bool isInstalling = OsIsInstallerRunning(1, nullptr);
        m_thread.Rest(isInstalling ? pauseOfInstallers : static_cast<int>(pause));
    }
    OS_LOG_DEBUG("staticip>>> exiting thread...");
}

void COsStaticip::ProbeAll()
{
    std::set<std::string> better; // models with a scanner on a better connection
    for (const OsUsbFind& scanner : m_connectedDevices.Walk()) {
        if (scanner.eosusbwire != OS_USBWIRE_STATICIP) {
            better.insert(scanner.folder);
        }
    }
    for (OsUsbFind& scanner : m_probedScanners) {
        if (IsHalted()) {
            return;
        }
        if (!better.contains(scanner.folder)) {
            Probe(scanner);
        } else if (scanner.online) {
            OS_LOG_DEBUG("staticip>>> remove static device...<%s>", scanner.ipdns);
            scanner.online = false;
            ReportChange(scanner, OS_USBMONITORACTION_REMOVED);
        }
    }
    if (m_writesNetList) {
        std::ignore = COsDeviceList::UpdateFile("net.list", &m_connectedDevices); // logs failures
    }
}

// Returns true if the time in a_scanner.lastseen is less than a minute ago.
static bool WasSeenRecently(const OsUsbFind& a_scanner)
{
    constexpr int64_t moment = 60; // seconds
    const int64_t age = COsTime::GetTimeStamp() - a_scanner.lastseen;
    return a_scanner.lastseen != 0 && age >= 0 && age < moment;
}

void COsStaticip::Probe(OsUsbFind& a_scanner)
{
    if (!a_scanner.online && WasSeenRecently(a_scanner)) {
        return;
    }
    std::string address;
    const bool isThere = OsPingScanner(
        a_scanner.ipdns, std::atoi(a_scanner.lockportout),
        static_cast<int>(COsCfg::GetLong(OS_CFGTAG_FORCE_NET_STATICIP_RETRIES, 3)),
        static_cast<int>(COsCfg::GetLong(OS_CFGTAG_FORCE_NET_STATICIP_RETRY_TIMEOUT, 1000)),
        a_scanner.tls, nullptr, &address, false);
    if (isThere == a_scanner.online) {
        return;
    }
    if (!isThere) {
        OS_LOG_DEBUG("staticip>>> remove device...<%s>", a_scanner.ipdns);
        a_scanner.online = false;
        ReportChange(a_scanner, OS_USBMONITORACTION_REMOVED);
    } else if (IsScannerAtAddress(a_scanner, address)) {
        OS_LOG_DEBUG("staticip>>> add device...<%s> <%s>", a_scanner.ipdns, address.c_str());
        a_scanner.online = true;
        OsUsbFind found = a_scanner;
        OsStrCopyToField(found.ipv4, address);
        OsStrCopyToField(found.address, address);
        if (COsCfg::TlsSecurityLevel() == 0) {
            OsStrCopyToField(found.ipdns, address);
        }
        ReportChange(found, OS_USBMONITORACTION_ADDED);
    }
}

void COsStaticip::ReportChange(OsUsbFind a_scanner, EOSUSBMONITORACTION a_action)
{
    a_scanner.pnp = a_action;
    m_listener(a_scanner);
}

// Returns the scanner's reply to a request of its web API, or an empty string after a failure.
std::string COsStaticip::RequestWebApi(bool a_isSecure, const std::string& a_address,
                                       const char* a_apiPath)
{
    constexpr int timeout = 1000; // milliseconds
    constexpr int isFine = 200;
    const std::string url = (a_isSecure ? "https://" : "http://") + a_address + "/api/" + a_apiPath;
    const OsWebReply reply = OsSendWebRequest(m_socket, "GET", url, timeout);
    return reply.status == OS_STS_SUCCESS && reply.httpStatus == isFine ? reply.text : "";
}

// Copies the ids of the scanner from its reply a_answer to a_found. a_object is the name of the
// JSON object that contains them. If a_found already contains a vendor or a product, keeps this
// value. Copies the serial number only if a_hasNumber is true.
static void AddScannerIds(const std::string& a_answer, const std::string& a_object,
                          bool a_hasNumber, OsUsbFind* a_found)
{
    uint64_t position = 0;
    COsJson json;
    if (a_answer.empty() || !json.Load(a_answer.c_str(), &position)) {
        return;
    }
    const auto id = [&](const char* a_name) {
        return static_cast<int32_t>(
            COsString::StrToFastHex(OsJsonText(json, (a_object + a_name).c_str()).c_str()));
    };
    a_found->vid = a_found->vid == 0 ? id(".Vid") : a_found->vid;
    a_found->pid = a_found->pid == 0 ? id(".Pid") : a_found->pid;
    if (a_hasNumber) {
        OsStrCopyToField(a_found->serialnumber,
                         OsJsonText(json, (a_object + ".SerialNum").c_str()));
    }
}

// Returns true if the scanner at a_address is really a_scanner. Another scanner may have got this
// address.
bool COsStaticip::IsScannerAtAddress(const OsUsbFind& a_scanner, const std::string& a_address)
{
    const bool isSecure = OsMustUseHttps(a_scanner.tls);
    OsUsbFind found = {};
    found.eosusbwire = OS_USBWIRE_STATICIP;
    if (a_scanner.folder == std::string_view("tav_orlenet")) {
        const bool isSecureUnlessOff =
            COsCfg::TlsSecurityLevel() != 0 && a_scanner.tls != OS_SOCKETTLS_OFF;
        AddScannerIds(RequestWebApi(isSecureUnlessOff, a_address, "config/settings"),
                      "SystemStatus", false, &found);
        AddScannerIds(RequestWebApi(isSecure, a_address, "scanner/status"), "Status", true, &found);
    } else {
        AddScannerIds(RequestWebApi(isSecure, a_address, "config/settings"), "SystemStatus", true,
                      &found);
    }
    if (found.vid == 0 || found.pid == 0 || *found.serialnumber == '\0') {
        OS_LOG_ERROR("staticip>>> failed to collect data for...<%s> <%s>", a_scanner.folder,
                     a_scanner.serialnumber);
        return false;
    }
    const bool isItself =
        *a_scanner.serialnumber != '\0' && OsIsSameDevice(a_scanner, found, OsSame::CONNECTION);
    if (!isItself) {
        OS_LOG_ERROR("staticip>>> rerun the connection tool for...<%s> <%s>", a_scanner.folder,
                     a_scanner.serialnumber);
    }
    return isItself;
}
