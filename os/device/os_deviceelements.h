// The table of the XML elements in a <device>, and of the fields that contain their values. It is
// used for both writing and reading device lists.

#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"
#include "os/device/os_usbfind.h"

// An XML element in a <device>, and how it is converted to and from a field of a device record.
struct OsDeviceXmlElement {
    const char* name;
    // The connections for which this element exists, as a combination of EOSUSBWIRE. The element is
    // inside the element of the connection, such as <usb>. If `wires` is 0, the element is directly
    // inside the <device>.
    unsigned wires;
    bool isCdata;                                    // the written text is a CDATA section
    std::string (*write)(const OsUsbFind& a_device); // null: written by other code
    void (*read)(OsUsbFind& a_device, const std::string& a_text); // null: not read
};
std::span<const OsDeviceXmlElement> OsGetDeviceXmlElementTable();

// An element in a <device> that contains the data for one type of connection, such as <usb>.
struct OsConnectionXmlElement {
    const char* name;
    EOSUSBWIRE wire;
};
inline constexpr OsConnectionXmlElement g_osConnectionXmlElements[] = {
    {"usb", OS_USBWIRE_USB},
    {"ether", OS_USBWIRE_ETHER},
    {"wifi", OS_USBWIRE_WIFI},
    {"staticip", OS_USBWIRE_STATICIP},
};

// Appends the records of an XML document to a_devices. The document's root must be a <devicelist>.
// Records may be incomplete.
EOSSTS OsParseDeviceList(const std::string& a_deviceListXml, std::vector<OsUsbFind>* a_devices);

// Returns a record with only the connection, the vendor, the product and the serial number of a
// device. a_deviceXml is a <device> element or its content.
OsUsbFind OsParseDeviceIdentity(const std::string& a_deviceXml);

// Sets a field to a_text, which is truncated if it doesn't fit. The rest of the field is filled
// with zeros, because records are compared byte by byte.
template <size_t t_size>
void OsStrCopyToField(char (&a_field)[t_size], std::string_view a_text)
{
    std::string_view fitting = a_text.substr(0, t_size - 1);
    std::fill(std::copy(fitting.begin(), fitting.end(), a_field), a_field + t_size, '\0');
}
