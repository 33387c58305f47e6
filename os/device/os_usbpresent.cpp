#include "os/device/os_usbpresent.h"

#include <cctype>
#include <fcntl.h>
#include <fstream>
#include <utility>

#include "os/base/os_bytes.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_coslinuxudevadm.h"
#include "os/device/os_deviceelements.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_fileio.h"

// Reads up to 4096 bytes, which is enough for a file in /sys. Returns an empty string on failure.
static std::string ReadSystemFile(const std::string& a_path)
{
    char buffer[4096];
    size_t got = 0;
    const OsFd file(open(a_path.c_str(), O_RDONLY | O_CLOEXEC));
    return file && OsReadAll(file.Get(), buffer, sizeof buffer, &got) ? std::string(buffer, got)
                                                                      : std::string();
}

std::string OsToUdevSerialNumber(std::string_view a_serialNumber)
{
    constexpr std::string_view blanks = " \t\r\n\v\f";
    constexpr std::string_view kept = "#+-.:=@_"; // in addition to letters and digits
    std::string number;
    bool isAfterBlank = false;
    for (const char character : a_serialNumber) {
        if (blanks.find(character) != blanks.npos) {
            isAfterBlank = !number.empty();
            continue;
        }
        const bool isKept = std::isalnum(static_cast<unsigned char>(character)) != 0 ||
                            kept.find(character) != kept.npos;
        number += std::exchange(isAfterBlank, false) ? "_" : "";
        number += isKept ? character : '_';
    }
    return number;
}

// Derives the USB version from the largest packet size of the first two interfaces.
static EOSUSBVERSION GetUsbVersion(std::string_view a_descriptors)
{
    constexpr uint8_t interface = 4;
    constexpr uint8_t endpoint = 5;
    constexpr size_t endpointSize = 7;
    unsigned largest = 0;
    int interfaces = 0;
    while (a_descriptors.size() > 1) {
        const auto* const bytes = reinterpret_cast<const uint8_t*>(a_descriptors.data());
        const size_t size = bytes[0];
        if (size < 2 || size > a_descriptors.size()) {
            break;
        }
        interfaces += bytes[1] == interface;
        if (interfaces > 2) {
            break;
        }
        if (bytes[1] == endpoint && size >= endpointSize) {
            largest = std::max(largest, OsReadLittleEndian<uint16_t>(bytes + 4) & 0x7FFu);
        }
        a_descriptors.remove_prefix(size);
    }
    return largest >= 1024  ? OS_USBVERSION_30
           : largest >= 512 ? OS_USBVERSION_20
           : largest > 0    ? OS_USBVERSION_11
                            : OS_USBVERSION_UNDEFINED;
}

bool OsCompleteDeviceFromList(COsDeviceList* a_supportedDevices, OsUsbFind* a_device)
{
    const std::optional<OsUsbFind> known = a_supportedDevices->Find(*a_device);
    return known && COsDeviceList::Update(a_device, &*known);
}

OsUsbDevicesByPort OsGetConnectedUsbDevices(COsDeviceList* a_supportedDevices)
{
    OsUsbDevicesByPort devices;
    OsForEachEntry("/sys/bus/usb/devices", [&](const OsFolderEntry& a_entry) {
        constexpr size_t deviceSize = 18;
        const std::string descriptors = ReadSystemFile(a_entry.path + "/descriptors");
        if (descriptors.size() < deviceSize) {
            return true; // this folder describes an interface and not a device
        }
        const auto* const bytes = reinterpret_cast<const uint8_t*>(descriptors.data());
        OsUsbFind device = {};
        device.eosusbwire = OS_USBWIRE_USB;
        device.vid = OsReadLittleEndian<uint16_t>(bytes + 8);
        device.pid = OsReadLittleEndian<uint16_t>(bytes + 10);
        device.revision = OsReadLittleEndian<uint16_t>(bytes + 12);
        device.speed = GetUsbVersion(descriptors);
        device.pnp = OS_USBMONITORACTION_ADDED;
        OsStrCopyToField(device.serialnumber,
                         OsToUdevSerialNumber(ReadSystemFile(a_entry.path + "/serial")));
        OsStrCopyToField(device.usbserialnumber, device.serialnumber);
        if (device.vid != 0 && device.pid != 0 &&
            (a_supportedDevices == nullptr ||
             OsCompleteDeviceFromList(a_supportedDevices, &device))) {
            devices[a_entry.name] = device;
        }
        return true;
    });
    return devices;
}

// For each network interface, udev stores the properties of the interface in a file, with "E:"
// before each line. This function parses them as if udev had just reported the interface.
std::vector<OsUsbFind> OsGetNetworkInterfaces()
{
    std::vector<OsUsbFind> nics;
    OsForEachEntry("/sys/class/net", [&](const OsFolderEntry& a_entry) {
        std::string index = ReadSystemFile("/sys/class/net/" + a_entry.name + "/ifindex");
        index.resize(index.find_last_not_of('\n') + 1);
        OsUdevEventParser events(false);
        OsUsbFind nic = {};
        events.ParseLine("UDEV  add (net)", &nic);
        events.ParseLine("INTERFACE=" + a_entry.name, &nic);
        events.ParseLine("IFINDEX=" + index, &nic);
        std::ifstream told("/run/udev/data/n" + index);
        for (std::string line; std::getline(told, line);) {
            if (line.starts_with("E:") && line.size() > 2) {
                events.ParseLine(line.substr(2), &nic);
            }
        }
        if (events.ParseLine("", &nic)) {
            nics.push_back(nic);
        }
        return true;
    });
    return nics;
}
