// Sets up scanners for this computer (OsChangeFilter): changes the filter of a model, and waits
// until the scanner service has applied the change. The two processes communicate through files in
// the folder of the filter.

#include <algorithm>
#include <sstream>
#include <strings.h>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_fileactions.h"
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

// How long to wait for the scanner service in most steps of setting up a USB scanner.
static constexpr int s_usbTimeoutMs = 20'000;
// How long to wait for the scanner service, unless s_usbTimeoutMs applies.
static constexpr int s_serviceTimeoutMs = 30'000;
static constexpr int s_fileTimeoutMs = 10'000; // milliseconds to wait while a file is being written
static constexpr int s_checkIntervalMs = 500;  // milliseconds between two checks of a file
// When a scanner of this model is set up, the files .inquiry and .pistatus are not used.
static constexpr const char* s_modelWithoutInquiry = "tav_orlenet";
static constexpr unsigned s_emptyListSize = 49; // bytes; a list with a device is longer
static constexpr const char* s_lockExtension = ".pifilterset";
static constexpr const char* s_previousExtension = ".pifilterold";

namespace {

class ScannerSetup {
public:
    ScannerSetup(COsDeviceList& a_supportedDevices, const OsFilterChange& a_change);
    ~ScannerSetup();
    EOSSTS Run(std::string* a_foundDevicesXml);

private:
    EOSSTS Remove();
    void StorePanelDisplay();
    EOSSTS ApplyGivenDevices();
    EOSSTS SetUpNetworkScanner(std::string* a_foundDevicesXml);
    EOSSTS SetUpUsbScanner(std::string* a_foundDevicesXml);
    EOSSTS SetUpNetworkScannerOnUsb(const std::string& a_deviceListXml,
                                    std::string* a_foundDevicesXml);
    EOSSTS ApplyDevices(const WebApiData& a_scanner, const std::vector<OsUsbFind>& a_devices,
                        std::string* a_foundDevicesXml);
    EOSSTS CheckComputerIsAccepted();

    EOSSTS EmptyFilterAndWait(int a_timeoutMs);
    EOSSTS WriteFilterAndWait(const std::string& a_deviceListXml, int a_timeoutMs);
    EOSSTS WaitForServiceList(const char* a_sizeCondition, int a_timeoutMs);

    COsDeviceList& m_supportedDevices;
    const OsFilterChange& m_change;
    const std::string m_model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string m_filterPath = OsFilterFolderPath() + "/" + m_model + ".filter";
    // The device list that the scanner service writes for clients.
    const std::string m_serviceListPath = OsFilePathForClients(".pnp.list");
    // The following files have this path, each with its own extension.
    const std::string m_basePath = OsScannerServiceFilePath("filters", m_model);
    // The lock file, which a program keeps locked while it sets up a scanner. If the program is
    // killed, the system releases the lock.
    const std::string m_setupLockPath = m_basePath + s_lockExtension;
    COsFile m_setupLock;
    bool m_hasSetupLock = false; // false if another program is setting up a scanner
    // This file contains the previous filter. The destructor restores it unless the change has
    // succeeded.
    const std::string m_previousFilterPath = m_basePath + s_previousExtension;
    // This file tells the scanner service the names or addresses of the network scanner to set up.
    // For a USB scanner, the file is empty.
    const std::string m_pairingIdPath = m_basePath + ".pi";
    // In this file, the scanner service reports whether the scanner accepts this computer.
    const std::string m_ownerStatusPath = m_basePath + ".pistatus";
    // In this file, the scanner service describes the scanner.
    const std::string m_inquiryPath = m_basePath + ".inquiry";
    bool m_isSingleComputer = false; // the scanner serves only one computer at a time
};

} // namespace

static EOSSTS WaitForFileContent(const std::string& a_path, unsigned a_tooShort, int a_timeoutMs,
                                 std::string* a_text)
{
    char* text = nullptr;
    const EOSSTS status = COsFile::WaitForFile(a_path.c_str(), a_timeoutMs, s_checkIntervalMs,
                                               &text, nullptr, ">", a_tooShort, nullptr);
    *a_text = OsStrOrDefault(text);
    OsMemFree(text);
    return status;
}

static bool ContainsText(const std::string& a_text, std::string_view a_what)
{
    return a_text.find(a_what) != a_text.npos;
}

static bool HasNetworkDevice(const std::string& a_devices)
{
    return ContainsText(a_devices, "<ether>") || ContainsText(a_devices, "<wifi>") ||
           ContainsText(a_devices, "<staticip>");
}

// Restores the previous filter, if there is one. Renames its file instead of copying it, because
// the disk may be full. Returns false after a failure.
static bool RestorePreviousFilter(const std::string& a_pathWithoutExtension)
{
    const std::string before = a_pathWithoutExtension + s_previousExtension;
    if (OsRename(before, a_pathWithoutExtension + ".filter") || errno == ENOENT) {
        return true;
    }
    OS_LOG_ERROR("rename failed...%d <%s>", errno, before.c_str());
    return false;
}

ScannerSetup::ScannerSetup(COsDeviceList& a_supportedDevices, const OsFilterChange& a_change)
    : m_supportedDevices(a_supportedDevices), m_change(a_change)
{
    const bool isMarked = OsPathExists(m_setupLockPath);
    m_hasSetupLock = OsAcquireLockFile(m_setupLock, m_setupLockPath, 0) != OS_STS_BUSY;
    // If the lock file existed but wasn't locked, another program was killed while it was setting
    // up a scanner. In this case, restore the previous filter from its copy.
    if (m_hasSetupLock && isMarked) {
        RestorePreviousFilter(m_basePath);
    } else if (m_hasSetupLock) {
        // Delete an outdated copy of the filter, so that the destructor doesn't restore it.
        OsDeleteFile(m_previousFilterPath);
    }
}

ScannerSetup::~ScannerSetup()
{
    if (!m_hasSetupLock) {
        return;
    }
    if (RestorePreviousFilter(m_basePath)) {
        OsDeleteFile(m_setupLockPath);
    }
    OsDeleteFile(m_pairingIdPath);
    OsDeleteFile(m_ownerStatusPath);
}

EOSSTS ScannerSetup::Run(std::string* a_foundDevicesXml)
{
    if (m_change.deviceListXml.empty() && m_change.pairingId.empty()) {
        return Remove();
    }
    if (!m_hasSetupLock) {
        return OS_STS_BUSY;
    }
    StorePanelDisplay();
    const bool hadFilter = OsPathExists(m_filterPath);
    const EOSSTS status = a_foundDevicesXml == nullptr ? ApplyGivenDevices()
                          : m_change.pairingId.empty() ? SetUpUsbScanner(a_foundDevicesXml)
                                                       : SetUpNetworkScanner(a_foundDevicesXml);
    if (status == OS_STS_SUCCESS) {
        OsDeleteFile(m_previousFilterPath);
        return a_foundDevicesXml == nullptr ? status : CheckComputerIsAccepted();
    }
    if (!hadFilter) {
        OsDeleteFile(m_filterPath);
    }
    return status;
}

EOSSTS ScannerSetup::Remove()
{
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: Removing .filter (and related files)...<%s>",
                 m_filterPath.c_str());
    const std::string files = OsFilterFolderPath() + "/" + m_model + ".*";
    OsDeleteFiles(files);
    return OsPathExists(m_filterPath) ? OS_STS_FAILED : OS_STS_SUCCESS;
}

// Writes two files: the image and the text that the scanner's panel shows for this user.
void ScannerSetup::StorePanelDisplay()
{
    const std::string& image = m_change.displayImage;
    const std::string& text = m_change.displayText;
    if (image.empty() && text.empty()) {
        return;
    }
    const std::string user = COsCfg::GetText(OS_CFGTAG_USERNAME);
    if (text.empty() || !OsPathExists(image) || !OsIsSafeFileName(user)) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: Error getting displaystring or "
                     "displayimage...<%s> <%s>",
                     text.c_str(), image.c_str());
        return;
    }
    const std::string file = OsScannerServiceFilePath("filters", user);
    if (OsCopyFileAtomically(image, file + ".displayimage") != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: Error copying displayimage...<%s> <%s>",
                     image.c_str(), file.c_str());
    }
    std::ignore = OsReplaceTextFile(file + ".displaystring", text); // logs failures
}

// ---- The device list of the scanner service

EOSSTS ScannerSetup::WaitForServiceList(const char* a_sizeCondition, int a_timeoutMs)
{
    const EOSSTS status =
        COsFile::WaitForFile(m_serviceListPath.c_str(), a_timeoutMs, s_checkIntervalMs, nullptr,
                             nullptr, a_sizeCondition, s_emptyListSize, nullptr);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: .pnp.list file never got updated...");
    }
    return status;
}

// Empties the filter, and waits until the service has emptied the device list as well. The service
// reports only scanners that aren't in the list. With an empty list it reports all of them again.
EOSSTS ScannerSetup::EmptyFilterAndWait(int a_timeoutMs)
{
    EOSSTS status = OsPathExists(m_filterPath)
                        ? OsCopyFileAtomically(m_filterPath, m_previousFilterPath)
                        : OS_STS_SUCCESS;
    if (status == OS_STS_SUCCESS) {
        status = OsReplaceTextFile(m_filterPath, "<devicelist></devicelist>");
    }
    return status == OS_STS_SUCCESS ? WaitForServiceList("empty-or-notfound", a_timeoutMs) : status;
}

// Writes a_deviceListXml as the new filter, and waits until the device list of the scanner service
// contains a scanner.
EOSSTS ScannerSetup::WriteFilterAndWait(const std::string& a_deviceListXml, int a_timeoutMs)
{
    const EOSSTS status = OsReplaceTextFile(m_filterPath, a_deviceListXml);
    return status == OS_STS_SUCCESS ? WaitForServiceList(">", a_timeoutMs) : status;
}

// ---- Scanners from a given list

// Deletes the content of all elements with this name.
static void ClearElements(std::string* a_text, const std::string& a_name)
{
    const std::string start = "<" + a_name + ">";
    const std::string end = "</" + a_name + ">";
    for (size_t at = 0; (at = a_text->find(start, at)) != a_text->npos;) {
        at += start.size();
        const size_t length = a_text->find(end, at);
        a_text->erase(at, length == a_text->npos ? 0 : length - at);
    }
}

// Writes the list m_change.deviceListXml to the filter, but without values that may be different at
// the next connection.
EOSSTS ScannerSetup::ApplyGivenDevices()
{
    std::string devices = m_change.deviceListXml;
    ClearElements(&devices, "adapterindex");
    // <ssidadhoc> is true if the scanner itself provides the Wi-Fi network.
    if (!ContainsText(devices, "<ssidadhoc>true</ssidadhoc>")) {
        for (const char* const name :
             {"devicefilename", "nicfriendlyname", "nicguid", "ssidname", "ssidnamehex", "ipv4"}) {
            ClearElements(&devices, name);
        }
        // Keep the network ports of scanners at configured addresses. Other scanners announce their
        // ports.
        if (!ContainsText(devices, "<staticip>")) {
            ClearElements(&devices, "lockportin");
            ClearElements(&devices, "lockportout");
        }
    }
    const EOSSTS status = EmptyFilterAndWait(s_serviceTimeoutMs);
    return status == OS_STS_SUCCESS ? WriteFilterAndWait(devices, s_serviceTimeoutMs) : status;
}

// ---- A network scanner

// Converts an address of 8 hexadecimal digits, as the scanner's panel shows it, to the form with
// dots. Also accepts "o" for 0, and "l" or "i" for 1. Returns any other text unchanged.
static std::string ConvertHexAddress(const std::string& a_word)
{
    constexpr size_t digits = 8;
    std::string number = OsToLower(a_word);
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
    const auto timeout =
        static_cast<int>(COsCfg::GetLong(OS_CFGTAG_FORCE_HTTP_EVENT_TIMEOUT_FILTER_SET, 0));
    COsSocket client;
    OsWebReply reply = OsSendWebRequest(client, "GET", a_url, timeout);
    *a_reply = std::move(reply.text);
    if (reply.status == OS_STS_SUCCESS && reply.httpStatus == ok) {
        return true;
    }
    OS_LOG_ERROR("event>>> COsMonitor::FilterSet: HttpRequest failed...<%d> <%d> <%s> <%s>",
                 reply.status, reply.httpStatus, a_url.c_str(), a_reply->c_str());
    return false;
}

// Returns the URL of the scanner's web API, or an empty string if no scanner answers.
// a_settingsJson receives the scanner's settings. Uses unencrypted HTTP only if this computer's
// settings allow that.
static std::string FindWebApiUrl(const std::string& a_host, std::string* a_settingsJson)
{
    const int level = COsCfg::TlsSecurityLevel();
    for (const std::string scheme : {"https", "http"}) {
        const bool isAllowed = scheme == "https" ? level != 0 : level != 2;
        const std::string api = scheme + "://" + a_host + "/api/";
        if (isAllowed && Get(api + "config/settings", a_settingsJson)) {
            return api;
        }
    }
    return {};
}

// Sets up a network scanner. m_change.pairingId contains the names or addresses at which to look
// for the scanner. If no scanner answers there, changes nothing and returns OS_STS_TIMEOUT.
EOSSTS ScannerSetup::SetUpNetworkScanner(std::string* a_foundDevicesXml)
{
    constexpr size_t maxAddresses = 8; // the number of addresses that are tried
    WebApiData scanner;
    std::vector<OsUsbFind> devices;
    std::istringstream words(m_change.pairingId);
    std::string word;
    for (size_t i = 0; i < maxAddresses && devices.empty() && words >> word; ++i) {
        const std::string host = word.find('.') == word.npos ? ConvertHexAddress(word) : word;
        std::string text;
        const std::string api = FindWebApiUrl(host, &text);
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
        devices = COsWebApi::BuildOsUsbFindArray(scanner, m_supportedDevices, host);
        OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: match found...<%s>", host.c_str());
    }
    if (devices.empty()) {
        return OS_STS_TIMEOUT;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: bounce 1 of 2 (net)...");
    OsDeleteFile(m_inquiryPath);
    if (const EOSSTS status = EmptyFilterAndWait(s_serviceTimeoutMs); status != OS_STS_SUCCESS) {
        return status;
    }
    OsDeleteFile(m_ownerStatusPath);
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: pairingid write...<%s> <%s>",
                 m_pairingIdPath.c_str(), m_change.pairingId.c_str());
    std::ignore = OsReplaceTextFile(m_pairingIdPath, m_change.pairingId); // logs failures
    return ApplyDevices(scanner, devices, a_foundDevicesXml);
}

// Writes the scanner's devices to the filter, and waits until the scanner service has found one of
// these devices. *a_foundDevicesXml receives the <devicelist> of the found devices.
EOSSTS ScannerSetup::ApplyDevices(const WebApiData& a_scanner,
                                  const std::vector<OsUsbFind>& a_devices,
                                  std::string* a_foundDevicesXml)
{
    m_isSingleComputer = strcasecmp(a_scanner.userMode.c_str(), "SINGLE") == 0;
    const std::string devices =
        COsWebApi::CreateDeviceList(a_scanner, a_devices, m_supportedDevices);
    if (devices.empty()) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: CreateDeviceList failed...");
        return OS_STS_FAILED;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: bounce 2 of 2 (usb/net)...");
    const EOSSTS status = WriteFilterAndWait(devices, s_serviceTimeoutMs);
    if (status == OS_STS_SUCCESS &&
        OsReadTextFile(m_serviceListPath, s_fileTimeoutMs, a_foundDevicesXml) != OS_STS_SUCCESS) {
        *a_foundDevicesXml = "<devicelist>\n</devicelist>";
    }
    return status;
}

// Checks whether a scanner that serves only one computer at a time accepts this computer. The
// scanner service writes the answer into the file m_ownerStatusPath. Without an answer, returns
// OS_STS_SUCCESS.
EOSSTS ScannerSetup::CheckComputerIsAccepted()
{
    if (!m_isSingleComputer || m_model == s_modelWithoutInquiry) {
        OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: skipping .pistatus check...<%s>",
                     m_ownerStatusPath.c_str());
        return OS_STS_SUCCESS;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: looking for .pistatus <%s>",
                 m_ownerStatusPath.c_str());
    std::string answer;
    const EOSSTS status = WaitForFileContent(m_ownerStatusPath, 1, s_serviceTimeoutMs, &answer);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: .pistatus couldn't read <%s> %d",
                     m_ownerStatusPath.c_str(), status);
        return OS_STS_SUCCESS;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: .pistatus read %s: <%s>",
                 m_ownerStatusPath.c_str(), answer.c_str());
    return answer == "busy" ? OS_STS_BUSY : answer == "notowner" ? OS_STS_NOTOWNER : OS_STS_SUCCESS;
}

// ---- A USB scanner

// Returns a <devicelist> with the feeders of this driver's model that can be connected over USB.
// Returns an empty string if the model's configuration contains no devices.
static std::string GetUsbDevicesOfModel()
{
    const std::string config = OsReadDeviceConfig();
    const std::string all = OsXmlReadElement(config, "devicelist");
    if (all.empty()) {
        OS_LOG_ERROR("event>>> COsMonitor::FilterSet: <devicelist> missing...<%s>", config.c_str());
        return {};
    }
    std::string devices = "<devicelist>\n";
    for (OsXmlElementIterator elements(all, "device"); elements.Next();) {
        std::string device(elements.Content());
        if (ContainsText(device, "<usb>") && ContainsText(device, "<devicetype>adf</devicetype>")) {
            constexpr std::string_view internal = "<usenewpnplist>true</usenewpnplist>";
            const size_t at = device.find(internal);
            device.erase(std::min(at, device.size()), internal.size());
            devices += "<device>" + device + "</device>\n";
        }
    }
    return devices + "</devicelist>";
}

EOSSTS ScannerSetup::SetUpUsbScanner(std::string* a_foundDevicesXml)
{
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: write an empty filter file...");
    OsDeleteFile(m_ownerStatusPath);
    std::ignore = OsReplaceTextFile(m_pairingIdPath, ""); // logs failures
    const std::string devices = GetUsbDevicesOfModel();
    if (devices.empty()) {
        return OS_STS_FAILED;
    }
    EOSSTS status = OS_STS_SUCCESS;
    if (m_change.skipsWaiting) {
        status = OsReplaceTextFile(m_filterPath, devices);
    } else if (HasNetworkDevice(devices) && m_model != s_modelWithoutInquiry) {
        return SetUpNetworkScannerOnUsb(devices, a_foundDevicesXml);
    } else {
        status = EmptyFilterAndWait(s_usbTimeoutMs);
        status = status == OS_STS_SUCCESS ? WriteFilterAndWait(devices, s_usbTimeoutMs) : status;
    }
    if (status == OS_STS_SUCCESS) {
        *a_foundDevicesXml = devices;
    }
    return status;
}

// Sets up a USB scanner that can also be used in the network. The scanner service writes the
// scanner's network connections to the file m_inquiryPath.
EOSSTS ScannerSetup::SetUpNetworkScannerOnUsb(const std::string& a_deviceListXml,
                                              std::string* a_foundDevicesXml)
{
    constexpr unsigned tooShort = 10; // bytes
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: bounce 1 of 2 (usb)...");
    OsDeleteFile(m_inquiryPath);
    EOSSTS status = EmptyFilterAndWait(s_usbTimeoutMs);
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: write the filter file...");
    if (status != OS_STS_SUCCESS ||
        (status = OsReplaceTextFile(m_filterPath, a_deviceListXml)) != OS_STS_SUCCESS) {
        return status;
    }
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: wait for .inquiry...");
    std::string inquiry;
    if (status = WaitForFileContent(m_inquiryPath, tooShort, s_usbTimeoutMs, &inquiry);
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
    return ApplyDevices(scanner, COsWebApi::BuildOsUsbFindArray(scanner, m_supportedDevices, ""),
                        a_foundDevicesXml);
}

void OsRestoreFilterAfterCrash(const std::string& a_pathWithoutExtension)
{
    const std::string marker = a_pathWithoutExtension + s_lockExtension;
    COsFile mark;
    if (OsPathExists(marker) && OsAcquireLockFile(mark, marker, 0) == OS_STS_SUCCESS &&
        RestorePreviousFilter(a_pathWithoutExtension)) {
        OsDeleteFile(marker);
    }
}

EOSSTS OsChangeFilter(COsDeviceList& a_supportedDevices, const OsFilterChange& a_change,
                      std::string* a_addedScannersXml)
{
    if (OsFilterFolderPath().empty()) {
        return OS_STS_FAILED;
    }
    const EOSSTS status = ScannerSetup(a_supportedDevices, a_change).Run(a_addedScannersXml);
    OS_LOG_DEBUG("event>>> COsMonitor::FilterSet: exit...%d", status);
    return status;
}
