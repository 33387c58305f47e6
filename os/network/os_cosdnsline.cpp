#include "os/network/os_cosdnsline.h"

#include <arpa/inet.h>
#include <array>
#include <cstdlib>
#include <cstring>

#include "os/base/text/os_cosstring.h"
#include "os/device/os_deviceelements.h"

namespace {

// The fields of a line in the output of avahi-browse. A line describes a scanner in up to ten
// fields:
//     =;eth0;IPv4;Scanner1;_scanner._tcp;local;scanner1.local;192.168.1.20;5000;"vid=1209" "pid=a1"
enum Field : size_t { EVENT, NIC, PROTOCOL, NAME, TYPE, DOMAIN, HOST, ADDRESS, PORT, TXT, FIELDS };
using Fields = std::array<std::string, FIELDS>;

// Splits a line from avahi-browse at its semicolons, and returns the number of fields. The last
// field, TXT, may itself contain semicolons.
size_t SplitFields(std::string_view a_line, Fields* a_fields)
{
    size_t count = 0;
    for (size_t end = 0; count < FIELDS && end != a_line.npos; ++count) {
        end = count == TXT ? a_line.npos : a_line.find(';');
        (*a_fields)[count] = a_line.substr(0, end);
        a_line.remove_prefix(end == a_line.npos ? 0 : end + 1);
    }
    return count;
}

// Sets the connection and the adapterindex of a_device for the network interface a_name. The
// adapterindex isn't the system's index: it is 100 for "eth0", 101 for "eth1", 200 for "wlan0", and
// so on. Returns false if the interface isn't supported.
bool ParseInterfaceName(const std::string& a_name, OsUsbFind* a_device)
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
    OsStrCopyToField(a_device.*t_field, a_text);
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

// Decodes a text in the output of avahi-browse, up to the character a_end. For example, the name
// "My\032scanner" becomes "My scanner".
//
// a_firstEscaped is the lowest character code that is decoded: 1 in names, and 128 in TXT records.
std::string Unescape(std::string_view a_text, char a_end, int a_firstEscaped)
{
    std::string plain;
    for (size_t i = 0; i < a_text.size() && a_text[i] != a_end; ++i) {
        if (a_text[i] != '\\') {
            plain += a_text[i];
            continue;
        }
        const std::string digits(a_text.substr(i + 1, 3));
        const int octet = COsString::IsNum(digits.c_str()) ? std::atoi(digits.c_str()) : 0;
        if (digits.size() == 3 && octet >= a_firstEscaped) {
            plain += static_cast<char>(octet);
            i += 3;
        } else if (++i < a_text.size()) {
            plain += a_text[i];
        }
    }
    return plain;
}

void ParseTxtRecord(const std::string& a_txt, OsUsbFind* a_device)
{
    for (const auto& key : s_txtKeys) {
        if (const size_t at = a_txt.find(key.start); at != a_txt.npos) {
            const size_t start = at + std::strlen(key.start);
            key.set(*a_device, Unescape(std::string_view(a_txt).substr(start), '"', 128));
        }
    }
    OsStrCopyToField(a_device->netserialnumber, a_device->serialnumber);
    OsStrCopyToField(a_device->usbserialnumber, a_device->serialnumber);
}

} // namespace

void OsSetIpv4(OsUsbFind* a_device, const std::string& a_address)
{
    OsStrCopyToField(a_device->ipv4, a_address);
    OsStrCopyToField(a_device->address, a_address);
    inet_pton(AF_INET, a_device->ipv4, a_device->ipv4raw); // fails if the address is invalid
}

bool OsParseAvahiLine(std::string_view a_line, OsUsbFind* a_device, std::string* a_interfaceName)
{
    Fields fields;
    const size_t count = SplitFields(a_line.substr(0, a_line.find_first_of("\r\n")), &fields);
    // scancore.so finds scanners only over IPv4. avahi-browse reports a scanner once for each
    // protocol, so ignore the lines for IPv6.
    if (count <= DOMAIN || fields[PROTOCOL] != "IPv4" ||
        !ParseInterfaceName(fields[NIC], a_device)) {
        return false;
    }
    *a_interfaceName = fields[NIC];
    OsStrCopyToField(a_device->mdnsname, Unescape(fields[NAME], '\0', 1) + "._scanner._tcp.local");
    if (fields[EVENT].find('-') != std::string::npos) {
        a_device->pnp = OS_USBMONITORACTION_REMOVED;
        return true;
    }
    if (fields[EVENT] != "=" || count < FIELDS) {
        return false;
    }
    a_device->pnp = OS_USBMONITORACTION_ADDED;
    OsStrCopyToField(a_device->hostname, fields[HOST]);
    OsSetIpv4(a_device, fields[ADDRESS]);
    OsStrCopyToField(a_device->lockportout, fields[PORT]);
    ParseTxtRecord(fields[TXT], a_device);
    return true;
}
