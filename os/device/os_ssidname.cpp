#include "os/device/os_ssidname.h"

#include <string>

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"

static bool StoreSsid(OsUsbSsidName* a_ssid, std::string_view a_octets, std::string_view a_hex)
{
    *a_ssid = {};
    a_octets.copy(a_ssid->name, sizeof a_ssid->name - 1);
    a_octets.copy(reinterpret_cast<char*>(a_ssid->octets), sizeof a_ssid->octets);
    a_ssid->length = static_cast<uint8_t>(a_octets.size());
    a_hex.copy(a_ssid->hex, sizeof a_ssid->hex - 1);
    return true;
}

static bool IsTooBig(std::string_view a_text, size_t a_maxSize)
{
    if (a_text.size() > a_maxSize) {
        OS_LOG_ERROR("usb>>> ssid is too big...<%s>", std::string(a_text).c_str());
    }
    return a_text.size() > a_maxSize;
}

std::string OsSsidToHex(std::string_view a_octets)
{
    static constexpr char digits[] = "0123456789abcdef";
    std::string hex;
    for (const unsigned char octet : a_octets) {
        hex += digits[octet >> 4];
        hex += digits[octet & 0xF];
    }
    return hex;
}

bool OsSetSsidFromBytes(OsUsbSsidName* a_ssid, std::string_view a_octets)
{
    return !IsTooBig(a_octets, sizeof a_ssid->octets) &&
           StoreSsid(a_ssid, a_octets, OsSsidToHex(a_octets));
}

bool OsSetSsidFromHex(OsUsbSsidName* a_ssid, std::string_view a_hex)
{
    if (IsTooBig(a_hex, sizeof a_ssid->hex - 1)) {
        return false;
    }
    if (a_hex.size() % 2 != 0) {
        OS_LOG_ERROR("usb>>> odd number of hexits, that can't be right...<%s> %zu",
                     std::string(a_hex).c_str(), a_hex.size());
        return false;
    }
    if (a_hex.find_first_not_of("0123456789abcdefABCDEF") != a_hex.npos) {
        OS_LOG_ERROR("usb>>> these are no hexits...<%s>", std::string(a_hex).c_str());
        return false;
    }
    std::string octets;
    for (size_t i = 0; i < a_hex.size(); i += 2) {
        const std::string pair(a_hex.substr(i, 2));
        octets += static_cast<char>(COsString::StrToFastHex(pair.c_str()));
    }
    return StoreSsid(a_ssid, octets, a_hex);
}
