#include "os/network/os_coswebapi.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <strings.h>

#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_hostname.h"
#include "os/device/os_usbpresent.h"
#include "os/document/os_cosjson.h"
#include "os/network/os_uritext.h"

namespace {

// A value in the scanner's JSON text: a string, or a number that may be hexadecimal, such as
// 0x04AB.
struct Member {
    const char* name;
    std::string WebApiData::*text = nullptr;
    int WebApiData::*number = nullptr;
    bool isHex = false;
    // True if the value is also in the short reply to "api/scanner/status", and not only in the
    // reply to "api/config/settings".
    bool isInStatus = false;
};
constexpr bool SHORT = true;
constexpr Member Text(const char* a_name, std::string WebApiData::*a_text,
                      bool a_isInStatus = false)
{
    return {a_name, a_text, nullptr, false, a_isInStatus};
}
constexpr Member Number(const char* a_name, int WebApiData::*a_number)
{
    return {a_name, nullptr, a_number};
}
constexpr Member Hex(const char* a_name, int WebApiData::*a_number)
{
    return {a_name, nullptr, a_number, true, true};
}
constexpr Member s_members[] = {
    Number("USB_HOST_CONNECTED", &WebApiData::usbHostConnected),
    Number("ETH0_CARRIER_DETECTED", &WebApiData::eth0CarrierDetected),
    Text("ETH0_IP_ADDRESS", &WebApiData::eth0IpAddress),
    Text("WIFI_IP_ADDRESS", &WebApiData::wifiIpAddress),
    Text("ETH0_NETMASK", &WebApiData::eth0Netmask),
    Text("WIFI_NETMASK", &WebApiData::wifiNetmask),
    Text("ETH0_MAC_ADDRESS", &WebApiData::eth0MacAddress),
    Text("WIFI_MAC_ADDRESS", &WebApiData::wifiMacAddress),
    Number("WIFI_SIGNAL_STRENGTH", &WebApiData::wifiSignalStrength),
    Number("WIFI_LINK_QUALITY", &WebApiData::wifiLinkQuality),
    Text("WIFI_BITRATE", &WebApiData::wifiBitrate),
    Text("WIFI_ESSID", &WebApiData::wifiEssid),
    Number("LOW_POWER_MODE", &WebApiData::lowPowerMode),
    Number("FLATBED_CONNECTED", &WebApiData::flatbedConnected),
    Text("SW_UPDATE_STATUS", &WebApiData::swUpdateStatus),
    Text("WIFI_MODE", &WebApiData::wifiMode),
    Text("ETH0_IP_MODE", &WebApiData::eth0IpMode),
    Text("WIFI_STA_IP_MODE", &WebApiData::wifiStaIpMode),
    Hex("Vid", &WebApiData::vid),
    Hex("Pid", &WebApiData::pid),
    Text("Mfg", &WebApiData::mfg, SHORT),
    Text("Mdl", &WebApiData::mdl, SHORT),
    Text("DisplayName", &WebApiData::displayName, SHORT),
    Text("HostName", &WebApiData::hostName, SHORT),
    Text("SerialNum", &WebApiData::serialNumber, SHORT),
    Text("PlatformVersion", &WebApiData::platformVersion, SHORT),
    Text("OCPGraphicFormat", &WebApiData::ocpGraphicFormat),
    Text("OCPGraphicWidth", &WebApiData::ocpGraphicWidth),
    Text("OCPGraphicHeight", &WebApiData::ocpGraphicHeight),
    Text("UserMode", &WebApiData::userMode),
    Text("HCC_ENABLE_SSL", &WebApiData::enableSsl),
};

// An element has no value if one of these texts follows its start tag.
constexpr std::string_view s_emptyContents[] = {"</", "<![CDATA[]]>", "0</adapterindex>",
                                                "<![CDATA[0x0]]></speed>"};

// Returns a text in quotation marks. Percent-encodes the text only if it contains a quotation mark,
// a backslash or a percent sign, because other programs may read the text without decoding it.
std::string QuoteForJson(const std::string& a_text)
{
    const bool isPlain = a_text.find_first_of("\"\\%") == a_text.npos;
    return "\"" + (isPlain ? a_text : OsPercentEncode(a_text)) + "\"";
}

std::string ToHex(int a_value)
{
    char text[16];
    std::snprintf(text, sizeof text, "0x%04X", static_cast<unsigned>(a_value));
    return text;
}

bool EqualsAny(const std::string& a_text, std::initializer_list<const char*> a_words)
{
    return std::ranges::any_of(
        a_words, [&](const char* a_word) { return strcasecmp(a_text.c_str(), a_word) == 0; });
}

} // namespace

bool COsWebApi::GetWebApiData(const std::string& a_json, WebApiData* a_data, bool a_clearsData)
{
    if (a_clearsData) {
        *a_data = {};
    }
    if (a_json.empty()) {
        return true;
    }
    COsJson json;
    if (!json.Load(a_json.c_str(), nullptr)) {
        OS_LOG_ERROR("usbpnp>>> Load failed...<%s>", a_json.c_str());
        return false;
    }
    const bool isShort = a_json.find("SystemStatus") == a_json.npos;
    const std::string object = isShort ? "Status." : "SystemStatus.";
    for (const Member& member : s_members) {
        char value[512] = ""; // longer values are ignored
        if ((isShort && !member.isInStatus) ||
            !json.Get((object + member.name).c_str(), value, sizeof value)) {
            continue;
        }
        if (member.text != nullptr) {
            std::string& text = a_data->*member.text;
            text = OsPercentDecode(value);
            std::erase_if(text, [](unsigned char a_character) { return a_character < ' '; });
        } else {
            a_data->*member.number =
                member.isHex ? static_cast<int>(COsString::StrToFastHex(value)) : std::atoi(value);
        }
    }
    return true;
}

std::string COsWebApi::CreateInquiryJson(const WebApiData& a_data)
{
    std::string text = "{\n\t\"SystemStatus\": {\n";
    for (const Member& member : s_members) {
        const std::string value = member.text != nullptr ? a_data.*member.text
                                  : member.isHex         ? ToHex(a_data.*member.number)
                                                         : std::to_string(a_data.*member.number);
        text.append("\t\t\"").append(member.name).append("\":").append(QuoteForJson(value));
        text += &member == std::end(s_members) - 1 ? "\n" : ",\n";
    }
    return text + "\t}\n}";
}

// Returns whether the scanner has to be found through its announcements in the Ethernet network.
// That isn't necessary if the scanner has a fixed address.
static EOSMDNSNEEDED EtherNeedsMdns(const WebApiData& a_data)
{
    return EqualsAny(a_data.eth0IpMode, {"OFF", "STATIC"}) ? OS_MDNSNEEDED_FALSE
                                                           : OS_MDNSNEEDED_TRUE;
}

// Returns whether the scanner has to be found through its announcements in the Wi-Fi network. That
// isn't necessary if the scanner has a fixed address, for example because it is the access point of
// its own network.
static EOSMDNSNEEDED WifiNeedsMdns(const WebApiData& a_data)
{
    const bool isNeeded =
        !a_data.wifiMode.empty()
            ? !EqualsAny(a_data.wifiMode, {"OFF", "AP", "STATIC"})
            : !a_data.wifiEssid.empty() &&
                  !EqualsAny(a_data.wifiIpAddress, {"10.0.0.1", "172.16.0.1", "192.168.0.1"});
    return isNeeded ? OS_MDNSNEEDED_TRUE : OS_MDNSNEEDED_FALSE;
}

// Completes a_device with the data of a matching record in a_supportedDevices. The address that the
// scanner itself has reported isn't replaced. Returns false if no record matches.
static bool AddModelDataExceptAddress(OsUsbFind* a_device, COsDeviceList& a_supportedDevices)
{
    const std::string address = a_device->ipv4;
    const bool isKnown = OsCompleteDeviceFromList(&a_supportedDevices, a_device);
    OsStrCopyToField(a_device->ipv4, address);
    return isKnown;
}

static OsUsbFind CreateDeviceRecord(const WebApiData& a_data, EOSUSBWIRE a_wire)
{
    OsUsbFind device = {};
    device.eosusbwire = a_wire;
    device.complete = true;
    device.vid = a_data.vid;
    device.pid = a_data.pid;
    return device;
}

static OsUsbFind CreateNetworkDeviceRecord(const WebApiData& a_data, EOSUSBWIRE a_wire,
                                           const std::string& a_address, EOSMDNSNEEDED a_needsMdns)
{
    OsUsbFind device = CreateDeviceRecord(a_data, a_wire);
    OsStrCopyToField(device.mdnsname, a_data.hostName + "._scanner._tcp.local");
    OsStrCopyToField(device.hostname, a_data.hostName);
    OsStrCopyToField(device.serialnumber, a_data.serialNumber);
    OsStrCopyToField(device.netserialnumber, a_data.serialNumber);
    if (OsIsIpv4(a_address)) {
        OsStrCopyToField(device.ipv4, a_address);
    }
    device.mdnsneeded = a_needsMdns;
    return device;
}

std::vector<OsUsbFind> COsWebApi::BuildOsUsbFindArray(const WebApiData& a_data,
                                                      COsDeviceList& a_supportedDevices,
                                                      const std::string& a_enteredAddress)
{
    OS_LOG_DEBUG("usbpnp>>> iUsbHostConnected is <%d>", a_data.usbHostConnected);
    std::vector<OsUsbFind> devices = {CreateDeviceRecord(a_data, OS_USBWIRE_USB)};
    AddModelDataExceptAddress(&devices.back(), a_supportedDevices);
    if (a_data.hostName.empty()) {
        return devices;
    }
    OS_LOG_DEBUG("usbpnp>>> iEth0CarrierDetected is <%d>", a_data.eth0CarrierDetected);
    devices.push_back(CreateNetworkDeviceRecord(a_data, OS_USBWIRE_ETHER, a_data.eth0IpAddress,
                                                EtherNeedsMdns(a_data)));
    AddModelDataExceptAddress(&devices.back(), a_supportedDevices);
    OS_LOG_DEBUG("usbpnp>>> szWifiMode is <%s>", a_data.wifiMode.c_str());
    devices.push_back(CreateNetworkDeviceRecord(a_data, OS_USBWIRE_WIFI, a_data.wifiIpAddress,
                                                WifiNeedsMdns(a_data)));
    AddModelDataExceptAddress(&devices.back(), a_supportedDevices);

    const bool isEther = !a_data.eth0IpAddress.empty();
    const std::string& address = isEther ? a_data.eth0IpAddress : a_data.wifiIpAddress;
    if (address.empty() || a_data.vid == 0 || a_data.pid == 0) {
        return devices;
    }
    OsUsbFind device = devices[isEther ? 1 : 2];
    device.eosusbwire = OS_USBWIRE_STATICIP;
    if (AddModelDataExceptAddress(&device, a_supportedDevices)) {
        OS_LOG_DEBUG("usbpnp>>> going with static %s...", isEther ? "ether" : "wifi");
    }
    OsStrCopyToField(device.ipdns, a_enteredAddress.empty() ? address : a_enteredAddress);
    devices.push_back(device);
    return devices;
}

// Removes the XML elements without a value from a device list. Programs that read the list use
// default values for missing elements.
static std::string RemoveEmptyElements(std::string_view a_text)
{
    std::string kept;
    while (!a_text.empty()) {
        const size_t end = std::min(a_text.find('\n'), a_text.size() - 1);
        const std::string_view line = a_text.substr(0, end + 1);
        const std::string_view content = line.substr(line.find('>') + 1);
        const bool isEmpty = std::ranges::any_of(s_emptyContents, [&](std::string_view a_empty) {
            return content.starts_with(a_empty);
        });
        kept += isEmpty ? std::string_view() : line;
        a_text.remove_prefix(line.size());
    }
    return kept;
}

// Returns true if the scanner is the access point of its own wireless network.
static bool IsAccessPoint(const OsUsbFind& a_device, const WebApiData& a_data)
{
    return a_device.eosusbwire == OS_USBWIRE_WIFI && EqualsAny(a_data.wifiMode, {"AP"});
}

// Returns a record as an entry for the filter. Omits data that may change, such as the address,
// unless this data is needed to find the scanner.
static std::string CreateFilterEntry(OsUsbFind a_device, const WebApiData& a_data)
{
    a_device.adapterindex = 0;
    if (!a_data.enableSsl.empty()) {
        a_device.tls = EqualsAny(a_data.enableSsl, {"on"}) ? OS_SOCKETTLS_ON : OS_SOCKETTLS_OFF;
    }
    if (IsAccessPoint(a_device, a_data)) {
        std::string entry = COsDeviceList::CreateDeviceList(a_device);
        const std::string emptyElement = "<ssidadhoc></ssidadhoc>";
        if (const size_t at = entry.find(emptyElement); at != entry.npos) {
            entry.replace(at, emptyElement.size(), "<ssidadhoc>true</ssidadhoc>");
        }
        return entry;
    }
    a_device.ssid = {};
    for (char* text :
         {a_device.devicefilename, a_device.nicfriendlyname, a_device.nicguid, a_device.mdnsname}) {
        *text = '\0';
    }
    // A scanner with a static address doesn't announce its ports, so its entry in the filter must
    // contain them.
    if (a_device.eosusbwire == OS_USBWIRE_STATICIP) {
        OsStrCopyToField(a_device.ipdns, a_device.ipv4);
        return COsDeviceList::CreateDeviceList(a_device);
    }
    for (char* text :
         {a_device.ipv4, a_device.lockportin, a_device.lockportout, a_device.eventportin}) {
        *text = '\0';
    }
    return COsDeviceList::CreateDeviceList(a_device);
}

std::string COsWebApi::CreateDeviceList(const WebApiData& a_data,
                                        const std::vector<OsUsbFind>& a_devices,
                                        COsDeviceList& a_supportedDevices)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    std::string entries;
    for (const OsUsbFind& device : a_supportedDevices.Walk()) {
        if (device.eosusbwire == OS_USBWIRE_USB && device.folder == model) {
            const std::string entry = COsDeviceList::CreateDeviceList(device);
            // The library of the model's flatbed can list the same device again.
            entries += entries.find(entry) == entries.npos ? entry : "";
        }
    }
    for (const OsUsbFind& device : a_devices) {
        if (device.eosusbwire != OS_USBWIRE_USB) {
            entries += CreateFilterEntry(device, a_data);
        }
    }
    return "<devicelist>\r\n\t" + RemoveEmptyElements(entries) + "\t</devicelist>";
}
