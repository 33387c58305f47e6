// COsUsb: functions for the names of Wi-Fi networks and the addresses of network scanners.

#include "os/base/text/os_strgive.h"
#include "os/device/os_hostname.h"
#include "os/device/os_ssidname.h"
#include "os/usb/os_cosusb.h"

bool COsUsb::SsidNameClear(OsUsbSsidName* a_ssid)
{
    const OsUsbSsidName empty = {};
    return SsidNameCopy(a_ssid, &empty);
}

bool COsUsb::SsidNameCopy(OsUsbSsidName* a_target, const OsUsbSsidName* a_source)
{
    if (a_target == nullptr || a_source == nullptr) {
        return false;
    }
    *a_target = *a_source;
    return true;
}

bool COsUsb::SsidNameSetFromOctet(OsUsbSsidName* a_ssid, const unsigned char* a_octets,
                                  unsigned a_length)
try {
    return a_ssid != nullptr && a_octets != nullptr && a_length != 0 &&
           OsSetSsidFromBytes(a_ssid, {reinterpret_cast<const char*>(a_octets), a_length});
}
OS_CATCH(false)

bool COsUsb::SsidNameSetFromName(OsUsbSsidName* a_ssid, const char* a_name)
try {
    return a_ssid != nullptr && a_name != nullptr && OsSetSsidFromBytes(a_ssid, a_name);
}
OS_CATCH(false)

bool COsUsb::SsidNameSetFromHex(OsUsbSsidName* a_ssid, const char* a_hex)
try {
    return a_ssid != nullptr && a_hex != nullptr && OsSetSsidFromHex(a_ssid, a_hex);
}
OS_CATCH(false)

int COsUsb::DnsLookup(const char* a_host, char* a_address, unsigned a_size)
try {
    const std::string address = OsResolveHost(OsStrOrDefault(a_host));
    const EOSSTS status = OsStrCopyToBuffer(a_address, a_size, address);
    return status == OS_STS_SUCCESS && !address.empty() ? 0 : 1;
}
OS_CATCH(1)

unsigned COsUsb::GetDnsName(const char*, EOSUSBWIRE, const char*, char* a_name, unsigned a_size,
                            EOSSOCKETTLS)
{
    std::ignore = OsStrCopyToBuffer(a_name, a_size, "");
    return 1;
}
