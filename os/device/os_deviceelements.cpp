#include "os/device/os_deviceelements.h"

#include <cstdio>
#include <cstdlib>

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/device/os_hostname.h"
#include "os/document/os_xmlelement.h"

namespace {

constexpr unsigned USB = OS_USBWIRE_USB;
constexpr unsigned WIFI = OS_USBWIRE_WIFI;
constexpr unsigned STATICIP = OS_USBWIRE_STATICIP;
constexpr unsigned FOUND = OS_USBWIRE_ETHER | WIFI; // found by a search in the network
constexpr unsigned NETWORK = FOUND | STATICIP;
constexpr unsigned ALL = USB | NETWORK;

template <auto t_field>
std::string WriteText(const OsUsbFind& a_device)
{
    return a_device.*t_field;
}
template <auto t_field>
void ReadText(OsUsbFind& a_device, const std::string& a_text)
{
    OsStrCopyToField(a_device.*t_field, a_text);
}

std::string ToHex(unsigned a_value)
{
    char text[16];
    std::snprintf(text, sizeof text, "0x%x", a_value);
    return text;
}
template <auto t_field, unsigned t_mask = 0xFFFF>
std::string WriteHex(const OsUsbFind& a_device)
{
    return ToHex(static_cast<unsigned>(a_device.*t_field) & t_mask);
}
template <auto t_field, unsigned t_mask = 0xFFFF>
void ReadHex(OsUsbFind& a_device, const std::string& a_text)
{
    auto& field = a_device.*t_field;
    field = static_cast<std::remove_reference_t<decltype(field)>>(
        COsString::StrToFastHex(a_text.c_str()) & t_mask);
}

std::string WriteAdapter(const OsUsbFind& a_device)
{
    return std::to_string(a_device.adapterindex);
}
void ReadAdapter(OsUsbFind& a_device, const std::string& a_text)
{
    a_device.adapterindex = static_cast<uint32_t>(std::strtoul(a_text.c_str(), nullptr, 10));
}

// A keyword in XML, and the value for which it stands. If a table of keywords doesn't contain the
// value of a field, the first keyword of the table is written.
template <class T>
struct Keyword {
    const char* word;
    T value;
};
constexpr Keyword<EOSSOCKETTLS> s_tls[] = {
    {"off", OS_SOCKETTLS_OFF},
    {"on", OS_SOCKETTLS_ON},
    {"try", OS_SOCKETTLS_TRY},
};
constexpr Keyword<EOSMDNSNEEDED> s_mdnsNeeded[] = {
    {"undefined", OS_MDNSNEEDED_UNDEFINED},
    {"false", OS_MDNSNEEDED_FALSE},
    {"true", OS_MDNSNEEDED_TRUE},
};
constexpr Keyword<EOSUSBMONITORACTION> s_actions[] = {
    {"added", OS_USBMONITORACTION_ADDED},
    {"removed", OS_USBMONITORACTION_REMOVED},
};
template <auto t_field, auto& t_words>
std::string WriteKeyword(const OsUsbFind& a_device)
{
    for (const auto& row : t_words) {
        if (row.value == a_device.*t_field) {
            return row.word;
        }
    }
    return t_words[0].word;
}
template <auto t_field, auto& t_words>
void ReadKeyword(OsUsbFind& a_device, const std::string& a_text)
{
    a_device.*t_field = {};
    for (const auto& row : t_words) {
        if (row.word == a_text) {
            a_device.*t_field = row.value;
        }
    }
}

void ReadGroup(OsUsbFind& a_device, const std::string& a_text)
{
    if (a_text == "models" || a_text == "flatbed") {
        return OsStrCopyToField(a_device.group, a_text);
    }
    OS_LOG_DEBUG("usbpnp>>> error unrecognized group...<%s>", a_text.c_str());
}

void ReadDeviceType(OsUsbFind& a_device, const std::string& a_text)
{
    if (a_text == "adf" || a_text == "flatbedaccessory" || a_text == "flatbedintegrated") {
        return OsStrCopyToField(a_device.devicetype, a_text);
    }
    OS_LOG_DEBUG("usbpnp>>> error unrecognized devicetype...<%s>", a_text.c_str());
}

void ReadSimDefault(OsUsbFind& a_device, const std::string& a_text)
{
    a_device.simdefault = a_text == "true";
}

std::string WriteSsid(const OsUsbFind& a_device) { return a_device.ssid.name; }
std::string WriteSsidHex(const OsUsbFind& a_device) { return a_device.ssid.hex; }
void ReadSsid(OsUsbFind& a_device, const std::string& a_text)
{
    OsStrCopyToField(a_device.ssid.name, a_text);
}
void ReadSsidHex(OsUsbFind& a_device, const std::string& a_text)
{
    OsStrCopyToField(a_device.ssid.hex, a_text);
}

// If a scanner that was found in the network has no host name, its address is written instead.
std::string WriteNameOrAddress(const OsUsbFind& a_device)
{
    return *a_device.ipdns == '\0' ? a_device.ipv4 : a_device.ipdns;
}
void ReadIpv4Address(OsUsbFind& a_device, const std::string& a_text)
{
    OsStrCopyToField(a_device.ipv4, a_text);
    OsStrCopyToField(a_device.address, a_text);
}
// Sets the address of the scanner. If a host name is configured, looks up its address now, because
// the address in a_text may be outdated.
void ReadStaticAddress(OsUsbFind& a_device, const std::string& a_text)
{
    ReadIpv4Address(a_device, *a_device.ipdns == '\0' ? a_text : OsResolveHost(a_device.ipdns));
}

// clang-format off
#define TEXT(a_field)  WriteText<&OsUsbFind::a_field>, ReadText<&OsUsbFind::a_field>
#define ID(a_field)    WriteHex<&OsUsbFind::a_field>,  ReadHex<&OsUsbFind::a_field>

constexpr OsDeviceXmlElement s_elements[] = {
    {"directory",           0,        true,  nullptr, ReadText<&OsUsbFind::directory>},
    {"resourcemodelname",   0,        true,  nullptr, ReadText<&OsUsbFind::resourcemodelname>},
    {"resourcedevicetype",  0,        true,  nullptr, ReadText<&OsUsbFind::resourcedevicetype>},
    {"resourcedevicefilename", 0,     true,  nullptr, ReadText<&OsUsbFind::resourcedevicefilename>},
    {"pnp",                 0,        false, nullptr, ReadKeyword<&OsUsbFind::pnp, s_actions>},
    {"group",               0,        false, nullptr, ReadGroup},
    {"devicetype",          0,        false, nullptr, ReadDeviceType},
    {"model",               0,        true,  nullptr, ReadText<&OsUsbFind::model>},
    {"devicefriendlyname",  0,        true,  nullptr, ReadText<&OsUsbFind::devicefriendlyname>},
    {"flatbedintegrated",   0,        true,  nullptr, ReadText<&OsUsbFind::flatbedintegrated>},
    {"folder",              0,        true,  nullptr, ReadText<&OsUsbFind::folder>},
    {"simdefault",          0,        false, nullptr, ReadSimDefault},
    {"minimumserialnumber", 0,        false, nullptr, ReadText<&OsUsbFind::minimumserialnumber>},
    {"maximumserialnumber", 0,        false, nullptr, ReadText<&OsUsbFind::maximumserialnumber>},
    {"devicefilename",      0,        true,  nullptr, ReadText<&OsUsbFind::devicefilename>},
    {"mdnsname",            0,        true,  nullptr, ReadText<&OsUsbFind::mdnsname>},
    {"vid",                 ALL,      false, ID(vid)},
    {"pid",                 ALL,      false, ID(pid)},
    {"mfg",                 ALL,      true,  TEXT(mfg)},
    {"mdl",                 ALL,      true,  TEXT(mdl)},
    {"serialnumber",        ALL,      true,  TEXT(serialnumber)},
    {"devicefilename",      USB,      true,  TEXT(devicefilename)},
    {"speed",               USB,      true,  WriteHex<&OsUsbFind::speed, ~0u>, ReadHex<&OsUsbFind::speed, ~0u>},
    {"nicfriendlyname",     FOUND,    true,  TEXT(nicfriendlyname)},
    {"nicguid",             FOUND,    false, TEXT(nicguid)},
    {"ssidname",            WIFI,     true,  WriteSsid, ReadSsid},
    {"ssidnamehex",         WIFI,     true,  WriteSsidHex, ReadSsidHex},
    {"ssidadhoc",           WIFI,     false, TEXT(ssidadhoc)},
    {"hostname",            STATICIP, true,  TEXT(hostname)},
    {"ipdns",               FOUND,    true,  WriteNameOrAddress, nullptr},
    {"ipdns",               STATICIP, true,  TEXT(ipdns)},
    {"ipv4",                FOUND,    true,  WriteText<&OsUsbFind::ipv4>, ReadIpv4Address},
    {"ipv4",                STATICIP, true,  WriteText<&OsUsbFind::ipv4>, ReadStaticAddress},
    {"mdnsname",            FOUND,    true,  TEXT(mdnsname)},
    {"adapterindex",        FOUND,    false, WriteAdapter, ReadAdapter},
    {"lockportin",          NETWORK,  false, TEXT(lockportin)},
    {"lockportout",         NETWORK,  false, TEXT(lockportout)},
    {"eventportin",         NETWORK,  false, TEXT(eventportin)},
    {"tls",                 NETWORK,  false, WriteKeyword<&OsUsbFind::tls, s_tls>, ReadKeyword<&OsUsbFind::tls, s_tls>},
    {"mdnsneeded",          FOUND,    false, WriteKeyword<&OsUsbFind::mdnsneeded, s_mdnsNeeded>, ReadKeyword<&OsUsbFind::mdnsneeded, s_mdnsNeeded>},
};
// clang-format on

} // namespace

std::span<const OsDeviceXmlElement> OsGetDeviceXmlElementTable() { return s_elements; }

OsUsbFind OsParseDeviceIdentity(const std::string& a_deviceXml)
{
    OsUsbFind device = {};
    for (const OsConnectionXmlElement& block : g_osConnectionXmlElements) {
        if (device.eosusbwire == OS_USBWIRE_UNDEFINED &&
            a_deviceXml.find("<" + std::string(block.name) + ">") != a_deviceXml.npos) {
            device.eosusbwire = block.wire;
        }
    }
    const auto number = [&](const char* a_name) {
        return static_cast<int>(
            COsString::StrToFastHex(OsXmlReadElement(a_deviceXml, a_name).c_str()));
    };
    device.vid = number("vid");
    device.pid = number("pid");
    OsStrCopyToField(device.serialnumber, OsXmlReadElement(a_deviceXml, "serialnumber"));
    return device;
}
