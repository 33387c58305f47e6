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
static std::string ReadFact(const std::string& a_path)
{
    char buffer[4096];
    size_t got = 0;
    const OsFd file(open(a_path.c_str(), O_RDONLY | O_CLOEXEC));
    return file && OsReadAll(file.Get(), buffer, sizeof buffer, &got) ? std::string(buffer, got)
                                                                      : std::string();
}

std::string OsUdevSerialNumber(std::string_view a_number)
{
    constexpr std::string_view blanks = " \t\r\n\v\f";
    constexpr std::string_view kept = "#+-.:=@_"; // in addition to letters and digits
    std::string number;
    bool isAfterBlank = false;
    for (const char character : a_number) {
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
static EOSUSBVERSION Speed(std::string_view a_descriptors)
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
            largest = std::max(largest, OsReadNumber<uint16_t>(bytes + 4) & 0x7FFu);
        }
        a_descriptors.remove_prefix(size);
    }
    return largest >= 1024  ? OS_USBVERSION_30
           : largest >= 512 ? OS_USBVERSION_20
           : largest > 0    ? OS_USBVERSION_11
                            : OS_USBVERSION_UNDEFINED;
}

bool OsIsKnownDevice(COsDeviceList* a_known, OsUsbFind* a_device)
{
    const std::optional<OsUsbFind> known = a_known->Find(*a_device);
    return known && COsDeviceList::Update(a_device, &*known);
}

OsUsbPlaces OsUsbPresent(COsDeviceList* a_known)
{
    OsUsbPlaces devices;
    OsForEachEntry("/sys/bus/usb/devices", [&](const OsFolderEntry& a_entry) {
        constexpr size_t deviceSize = 18;
        const std::string descriptors = ReadFact(a_entry.path + "/descriptors");
        if (descriptors.size() < deviceSize) {
            return true; // this folder describes an interface and not a device
        }
        const auto* const bytes = reinterpret_cast<const uint8_t*>(descriptors.data());
        OsUsbFind device = {};
        device.eosusbwire = OS_USBWIRE_USB;
        device.vid = OsReadNumber<uint16_t>(bytes + 8);
        device.pid = OsReadNumber<uint16_t>(bytes + 10);
        device.revision = OsReadNumber<uint16_t>(bytes + 12);
        device.speed = Speed(descriptors);
        device.pnp = OS_USBMONITORACTION_ADDED;
        OsSetField(device.serialnumber, OsUdevSerialNumber(ReadFact(a_entry.path + "/serial")));
        OsSetField(device.usbserialnumber, device.serialnumber);
        if (device.vid != 0 && device.pid != 0 &&
            (a_known == nullptr || OsIsKnownDevice(a_known, &device))) {
            devices[a_entry.name] = device;
        }
        return true;
    });
    return devices;
}

// Parses the stored data of each interface as if it had just been connected. udev stores the
// properties of its last event in a file, with "E:" before each line.
std::vector<OsUsbFind> OsNicsPresent()
{
    std::vector<OsUsbFind> nics;
    OsForEachEntry("/sys/class/net", [&](const OsFolderEntry& a_entry) {
        std::string index = ReadFact("/sys/class/net/" + a_entry.name + "/ifindex");
        index.resize(index.find_last_not_of('\n') + 1);
        OsUdevEvents events(false);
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
