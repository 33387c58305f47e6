// Sets up scanners for this computer (OsFilterSet): changes the filter of a model, and waits until
// the scanner service has applied the change. The two processes communicate through files in the
// folder of the filter.

#include <algorithm>
#include <sstream>
#include <strings.h>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/network/os_coswebapi.h"
#include "os/network/os_webrequest.h"

// Milliseconds to wait for the scanner service: if the scanner is on USB, and in all other cases.
static constexpr int s_usbPatience = 20'000;
static constexpr int s_patience = 30'000;
static constexpr int s_filePatience = 10'000; // milliseconds to wait while a file is being written
static constexpr int s_interval = 500;        // milliseconds between two checks of a file
// When a scanner of this model is set up, the files .inquiry and .pistatus are not used.
static constexpr const char* s_networkFamily = "tav_orlenet";
static constexpr unsigned s_emptyList = 49; // bytes; a list with a device is longer
static constexpr const char* s_marker = ".pifilterset";
static constexpr const char* s_before = ".pifilterold";

namespace {

class Pairing {
public:
    Pairing(COsDeviceList& a_known, const OsFilterChange& a_change);
    ~Pairing();
    EOSSTS Run(std::string* a_result);

private:
    EOSSTS Remove();
    void StoreDisplay();
    EOSSTS SetDevices();
    EOSSTS PairNetwork(std::string* a_result);
    EOSSTS PairUsb(std::string* a_result);
    EOSSTS PairNetworkScannerOnUsb(const std::string& a_devices, std::string* a_result);
    EOSSTS Finish(const WebApiData& a_scanner, const std::vector<OsUsbFind>& a_devices,
                  std::string* a_result);
    EOSSTS CheckOwner();

    EOSSTS ClearList(int a_milliseconds);
    EOSSTS FillList(const std::string& a_devices, int a_milliseconds);
    EOSSTS WaitForList(const char* a_comparison, int a_milliseconds);

    COsDeviceList& m_known;
    const OsFilterChange& m_change;
    const std::string m_model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string m_filter = OsFilterFolder() + "/" + m_model + ".filter";
    // The device list that the scanner service writes for clients.
    const std::string m_list = OsClientFile(".pnp.list");
    // The path of the files below, without extension.
    const std::string m_shared = OsServiceFile("filters", m_model);
    // The lock file. It exists as long as this object, and m_mark keeps it locked. If the process
    // is killed, the lock ends.
    const std::string m_marker = m_shared + s_marker;
    COsFile m_mark;
    bool m_isAlone = false; // false if another program is setting up a scanner
    // The previous filter. Restored by the destructor unless the change has succeeded.
    const std::string m_before = m_shared + s_before;
    // Written for the service: the addresses of the network scanner to set up. Empty for USB.
    const std::string m_pairingId = m_shared + ".pi";
    // Written by the service: whether the scanner accepts this computer.
    const std::string m_answer = m_shared + ".pistatus";
    // Written by the service: the description of a USB scanner.
    const std::string m_inquiry = m_shared + ".inquiry";
    bool m_isForOne = false; // the scanner serves only one computer at a time
};

} // namespace

static EOSSTS WaitForText(const std::string& a_path, unsigned a_tooShort, int a_milliseconds,
                          std::string* a_text)
{
    char* text = nullptr;
    const EOSSTS status = COsFile::WaitForFile(a_path.c_str(), a_milliseconds, s_interval, &text,
                                               nullptr, ">", a_tooShort, nullptr);
    *a_text = OsStrOr(text);
    OsMemFree(text);
    return status;
}

static bool Has(const std::string& a_text, std::string_view a_what)
{
    return a_text.find(a_what) != a_text.npos;
}

static bool IsForNetwork(const std::string& a_devices)
{
    return Has(a_devices, "<ether>") || Has(a_devices, "<wifi>") || Has(a_devices, "<staticip>");
}

// Restores the previous filter, if there is one. Renames its file instead of copying it, because
// the disk may be full. Returns false after a failure.
static bool PutBack(const std::string& a_path)
{
    const std::string before = a_path + s_before;
    if (rename(before.c_str(), (a_path + ".filter").c_str()) == 0 || errno == ENOENT) {
        return true;
    }
    OS_LOG_ERROR("rename failed...%d <%s>", errno, before.c_str());
    return false;
}

Pairing::Pairing(COsDeviceList& a_known, const OsFilterChange& a_change)
    : m_known(a_known), m_change(a_change)
{
    const bool isMarked = OsIsThere(m_marker);
    m_isAlone = OsLockMark(m_mark, m_marker, 0) != OS_STS_BUSY;
    // If the lock file existed but wasn't locked, another program was killed while it was setting
    // up a scanner. In this case, restore the previous filter. If there was no lock file, delete
    // the copy of the previous filter: the service has already handled the end of such a program.
    if (m_isAlone && isMarked) {
        PutBack(m_shared);
    } else if (m_isAlone) {
        OsDropFile(m_before);
    }
}

Pairing::~Pairing()
{
    if (!m_isAlone) {
        return;
    }
    if (PutBack(m_shared)) {
        OsDropFile(m_marker);
    }
    OsDropFile(m_pairingId);
    OsDropFile(m_answer);
}

EOSSTS Pairing::Run(std::string* a_result)
{
    if (m_change.devices.empty() && m_change.pairingId.empty()) {
        return Remove();
    }
    if (!m_isAlone) {
        return OS_STS_BUSY;
    }
    StoreDisplay();
    const bool hadFilter = OsIsThere(m_filter);
    const EOSSTS status = a_result == nullptr          ? SetDevices()
                          : m_change.pairingId.empty() ? PairUsb(a_result)
                                                       : PairNetwork(a_result);
    if (status == OS_STS_SUCCESS) {
        OsDropFile(m_before);
        return a_result == nullptr ? status : CheckOwner();
    }
    if (!hadFilter) {
        OsDropFile(m_filter);
    }
    return status;
}

EOSSTS Pairing::Remove()
{
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: Removing .filter (and related files)...<%s>",
                 m_filter.c_str());
    const std::string files = OsFilterFolder() + "/" + m_model + ".*";
    OsDropFiles(files);
    return OsIsThere(m_filter) ? OS_STS_FAILED : OS_STS_SUCCESS;
}

// Stores the image and the text that the scanner's panel shows for this user.
void Pairing::StoreDisplay()
{
    const std::string& image = m_change.displayImage;
    const std::string& text = m_change.displayText;
    if (image.empty() && text.empty()) {
        return;
    }
    const std::string user = COsCfg::GetText(OS_CFGTAG_USERNAME);
    if (text.empty() || !OsIsThere(image) || !OsIsPlainName(user)) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: Error getting displaystring or "
                     "displayimage...<%s> <%s>",
                     text.c_str(), image.c_str());
        return;
    }
    const std::string file = OsServiceFile("filters", user);
    if (OsReplaceWithCopy(image, file + ".displayimage") != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: Error copying displayimage...<%s> <%s>",
                     image.c_str(), file.c_str());
    }
    std::ignore = OsWriteListFile(file + ".displaystring", text); // logs failures
}

// ---- The device list of the scanner service

EOSSTS Pairing::WaitForList(const char* a_comparison, int a_milliseconds)
{
    const EOSSTS status = COsFile::WaitForFile(m_list.c_str(), a_milliseconds, s_interval, nullptr,
                                               nullptr, a_comparison, s_emptyList, nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: .pnp.list file never got updated...");
    }
    return status;
}

// Empties the filter, and waits until the service has emptied the device list as well. The service
// reports only scanners that aren't in the list. With an empty list it reports all of them again.
EOSSTS Pairing::ClearList(int a_milliseconds)
{
    EOSSTS status = OsIsThere(m_filter) ? OsReplaceWithCopy(m_filter, m_before) : OS_STS_SUCCESS;
    if (status == OS_STS_SUCCESS) {
        status = OsWriteListFile(m_filter, "<devicelist></devicelist>");
    }
    return status == OS_STS_SUCCESS ? WaitForList("empty-or-notfound", a_milliseconds) : status;
}

// Writes the new filter, and waits until the service has added a scanner to the device list.
EOSSTS Pairing::FillList(const std::string& a_devices, int a_milliseconds)
{
    const EOSSTS status = OsWriteListFile(m_filter, a_devices);
    return status == OS_STS_SUCCESS ? WaitForList(">", a_milliseconds) : status;
}

// ---- Scanners from a given list

// Deletes the content of all elements with this name.
static void EmptyElements(std::string* a_text, const std::string& a_name)
{
    const std::string start = "<" + a_name + ">";
    const std::string end = "</" + a_name + ">";
    for (size_t at = 0; (at = a_text->find(start, at)) != a_text->npos;) {
        at += start.size();
        const size_t length = a_text->find(end, at);
        a_text->erase(at, length == a_text->npos ? 0 : length - at);
    }
}

// Writes the given list to the filter, but without values that may be different at the next
// connection, such as addresses. If the scanner itself provides the Wi-Fi network, these values are
// kept.
EOSSTS Pairing::SetDevices()
{
    std::string devices = m_change.devices;
    EmptyElements(&devices, "adapterindex");
    if (!Has(devices, "<ssidadhoc>true</ssidadhoc>")) {
        for (const char* const name :
             {"devicefilename", "nicfriendlyname", "nicguid", "ssidname", "ssidnamehex", "ipv4"}) {
            EmptyElements(&devices, name);
        }
        // Scanners at configured addresses don't announce their ports, so keep the ports.
        if (!Has(devices, "<staticip>")) {
            EmptyElements(&devices, "lockportin");
            EmptyElements(&devices, "lockportout");
        }
    }
    const EOSSTS status = ClearList(s_patience);
    return status == OS_STS_SUCCESS ? FillList(devices, s_patience) : status;
}

// ---- A network scanner

// Converts an address of 8 hexadecimal digits, as the scanner's panel shows it, to the form with
// dots. Accepts the letters "o", "l" and "i", which users confuse with the digits 0 and 1. Returns
// any other text unchanged.
static std::string ReadAddress(const std::string& a_word)
{
    constexpr size_t digits = 8;
    std::string number = OsStrLower(a_word);
    std::replace(number.begin(), number.end(), 'o', '0');
    std::replace(number.begin(), number.end(), 'l', '1');
    std::replace(number.begin(), number.end(), 'i', '1');
    if (number.size() != digits || number.find_first_not_of("0123456789abcdef") != number.npos) {
        return a_word;
    }
    const uint32_t value = COsString::StrToFastHex(number.c_str());
    return std::to_string(value >> 24) + "." + std::to_string(value >> 16 & 0xFF) + "." +
           std::to_string(value >> 8 & 0xFF) + "." + std::to_string(value & 0xFF);
}

static bool Get(const std::string& a_url, std::string* a_reply)
{
    constexpr int ok = 200;
    const auto patience =
        static_cast<int>(COsCfg::GetLong(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_FILTER_SET, 0));
    COsSocket client;
    OsWebReply reply = OsWebRequest(client, "GET", a_url, patience);
    *a_reply = std::move(reply.text);
    if (reply.status == OS_STS_SUCCESS && reply.httpStatus == ok) {
        return true;
    }
    OS_LOG_ERROR("event>>> COsMonitor::FilterSet: HttpRequest failed...<%d> <%d> <%s> <%s>",
                 reply.status, reply.httpStatus, a_url.c_str(), a_reply->c_str());
    return false;
}

// Returns the URL of the scanner's web API, or an empty string if no scanner answers. a_settings
// receives the scanner's settings. Uses unencrypted HTTP only if this computer's settings allow
// that.
static std::string FindApi(const std::string& a_host, std::string* a_settings)
{
    const int level = COsCfg::TlsSecurityLevel();
    for (const std::string scheme : {"https", "http"}) {
        const bool isAllowed = scheme == "https" ? level != 0 : level != 2;
        const std::string api = scheme + "://" + a_host + "/api/";
        if (isAllowed && Get(api + "config/settings", a_settings)) {
            return api;
        }
    }
    return {};
}

// Sets up the network scanner that m_change.pairingId specifies. If no supported scanner answers at
// these addresses, changes nothing.
EOSSTS Pairing::PairNetwork(std::string* a_result)
{
    constexpr size_t most = 8; // the number of addresses that are tried
    WebApiData scanner;
    std::vector<OsUsbFind> devices;
    std::istringstream words(m_change.pairingId);
    std::string word;
    for (size_t i = 0; i < most && devices.empty() && words >> word; ++i) {
        const std::string host = word.find('.') == word.npos ? ReadAddress(word) : word;
        std::string text;
        const std::string api = FindApi(host, &text);
        if (api.empty()) {
            continue;
        }
        const bool isRead = COsWebApi::GetWebApiData(text, &scanner, true) &&
                            (!scanner.serialNumber.empty() || !Get(api + "scanner/status", &text) ||
                             COsWebApi::GetWebApiData(text, &scanner, false));
        if (!isRead) {
            OS_LOG_ERROR("event>>> COsMonitor::FilterSet: Load failed...<%s>", text.c_str());
            return OS_STS_FAILED;
        }
        devices = COsWebApi::BuildOsUsbFindArray(scanner, m_known, host);
        OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: match found...<%s>", host.c_str());
    }
    if (devices.empty()) {
        return OS_STS_TIMEOUT;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: bounce 1 of 2 (net)...");
    OsDropFile(m_inquiry);
    if (const EOSSTS status = ClearList(s_patience); status != OS_STS_SUCCESS) {
        return status;
    }
    OsDropFile(m_answer);
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: pairingid write...<%s> <%s>", m_pairingId.c_str(),
                 m_change.pairingId.c_str());
    std::ignore = OsWriteListFile(m_pairingId, m_change.pairingId); // logs failures
    return Finish(scanner, devices, a_result);
}

// Writes the scanner's devices to the filter. After the service has found the scanner, returns the
// device list of the service in a_result.
EOSSTS Pairing::Finish(const WebApiData& a_scanner, const std::vector<OsUsbFind>& a_devices,
                       std::string* a_result)
{
    m_isForOne = strcasecmp(a_scanner.userMode.c_str(), "SINGLE") == 0;
    const std::string devices = COsWebApi::CreateDeviceList(a_scanner, a_devices, m_known);
    if (devices.empty()) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: CreateDeviceList failed...");
        return OS_STS_FAILED;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: bounce 2 of 2 (usb/net)...");
    const EOSSTS status = FillList(devices, s_patience);
    if (status == OS_STS_SUCCESS &&
        OsReadListFile(m_list, s_filePatience, a_result) != OS_STS_SUCCESS) {
        *a_result = "<devicelist>\n</devicelist>";
    }
    return status;
}

// Checks whether the scanner accepts this computer, if it serves only one computer at a time. The
// scanner service writes the scanner's answer into the file m_answer. Without an answer, this
// function assumes that the scanner accepts this computer.
EOSSTS Pairing::CheckOwner()
{
    if (!m_isForOne || m_model == s_networkFamily) {
        OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: skipping .pistatus check...<%s>",
                     m_answer.c_str());
        return OS_STS_SUCCESS;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: looking for .pistatus <%s>", m_answer.c_str());
    std::string answer;
    const EOSSTS status = WaitForText(m_answer, 1, s_patience, &answer);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: .pistatus couldn't read <%s> %d",
                     m_answer.c_str(), status);
        return OS_STS_SUCCESS;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: .pistatus read %s: <%s>", m_answer.c_str(),
                 answer.c_str());
    return answer == "busy" ? OS_STS_BUSY : answer == "notowner" ? OS_STS_NOTOWNER : OS_STS_SUCCESS;
}

// ---- A USB scanner

// Returns a <devicelist> with the USB devices of this model that have a feeder. Returns an empty
// string if the model's configuration contains no devices.
static std::string ModelDevices()
{
    const std::string config = OsUsbDeviceConfig();
    const std::string all = OsXmlElement(config, "devicelist");
    if (all.empty()) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: <devicelist> missing...<%s>", config.c_str());
        return {};
    }
    std::string devices = "<devicelist>\n";
    for (OsXmlElements elements(all, "device"); elements.Next();) {
        std::string device(elements.Content());
        if (Has(device, "<usb>") && Has(device, "<devicetype>adf</devicetype>")) {
            constexpr std::string_view internal = "<usenewpnplist>true</usenewpnplist>";
            const size_t at = device.find(internal);
            device.erase(std::min(at, device.size()), internal.size());
            devices += "<device>" + device + "</device>\n";
        }
    }
    return devices + "</devicelist>";
}

EOSSTS Pairing::PairUsb(std::string* a_result)
{
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: write an empty filter file...");
    OsDropFile(m_answer);
    std::ignore = OsWriteListFile(m_pairingId, ""); // logs failures
    const std::string devices = ModelDevices();
    if (devices.empty()) {
        return OS_STS_FAILED;
    }
    EOSSTS status = OS_STS_SUCCESS;
    if (m_change.isOnlyList) {
        status = OsWriteListFile(m_filter, devices);
    } else if (IsForNetwork(devices) && m_model != s_networkFamily) {
        return PairNetworkScannerOnUsb(devices, a_result);
    } else {
        status = ClearList(s_usbPatience);
        status = status == OS_STS_SUCCESS ? FillList(devices, s_usbPatience) : status;
    }
    if (status == OS_STS_SUCCESS) {
        *a_result = devices;
    }
    return status;
}

// Sets up a USB scanner that can also be used in the network. The scanner reports over USB how to
// find it there.
EOSSTS Pairing::PairNetworkScannerOnUsb(const std::string& a_devices, std::string* a_result)
{
    constexpr unsigned tooShort = 10; // bytes
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: bounce 1 of 2 (usb)...");
    OsDropFile(m_inquiry);
    EOSSTS status = ClearList(s_usbPatience);
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: write the filter file...");
    if (status != OS_STS_SUCCESS ||
        (status = OsWriteListFile(m_filter, a_devices)) != OS_STS_SUCCESS) {
        return status;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: wait for .inquiry...");
    std::string inquiry;
    if (status = WaitForText(m_inquiry, tooShort, s_usbPatience, &inquiry);
        status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: .inquiry data never arrived...");
        return status;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: USB <%s>", inquiry.c_str());
    WebApiData scanner;
    if (!COsWebApi::GetWebApiData(inquiry, &scanner, true)) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: Load failed...<%s>", inquiry.c_str());
        return OS_STS_FAILED;
    }
    return Finish(scanner, COsWebApi::BuildOsUsbFindArray(scanner, m_known, ""), a_result);
}

void OsFilterPutBack(const std::string& a_path)
{
    const std::string marker = a_path + s_marker;
    COsFile mark;
    if (OsIsThere(marker) && OsLockMark(mark, marker, 0) == OS_STS_SUCCESS && PutBack(a_path)) {
        OsDropFile(marker);
    }
}

EOSSTS OsFilterSet(COsDeviceList& a_known, const OsFilterChange& a_change, std::string* a_result)
{
    if (OsFilterFolder().empty()) {
        return OS_STS_FAILED;
    }
    const EOSSTS status = Pairing(a_known, a_change).Run(a_result);
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: exit...%d", status);
    return status;
}
