// The elements of a <device> and the fields that they carry: one table for those who write lists
// and for those who read them.

#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_status.h"
#include "os/device/os_usbfind.h"

struct OsDeviceElement {
    const char* name;
    unsigned wires; // in the blocks of these connections; 0: before them
    bool isWrapped; // written in a CDATA section, whatever it holds
    std::string (*write)(const OsUsbFind& a_device); // null: written in a way of its own
    void (*read)(OsUsbFind& a_device, const std::string& a_text); // null: nobody reads it
};
std::span<const OsDeviceElement> OsDeviceElements();

// The blocks of the connections: "usb", "ether", "wifi", "staticip".
struct OsDeviceBlock {
    const char* name;
    EOSUSBWIRE wire;
};
inline constexpr OsDeviceBlock g_osDeviceBlocks[] = {
    {"usb", OS_USBWIRE_USB},
    {"ether", OS_USBWIRE_ETHER},
    {"wifi", OS_USBWIRE_WIFI},
    {"staticip", OS_USBWIRE_STATICIP},
};

// The records of a document whose root is a <devicelist>, whatever is missing in them.
EOSSTS OsReadDevices(const std::string& a_document, std::vector<OsUsbFind>* a_devices);

// Who a <device> is, or what stands in one: its connection, its model and its serial number.
OsUsbFind OsIdentifyDevice(const std::string& a_device);

// Fills a field as far as it goes, and with zeros: records are compared by their bytes.
template <size_t t_size>
void OsSetField(char (&a_field)[t_size], std::string_view a_text)
{
    std::string_view fitting = a_text.substr(0, t_size - 1);
    std::fill(std::copy(fitting.begin(), fitting.end(), a_field), a_field + t_size, '\0');
}
