#include "os/usb/os_cosusbprobelegacy.h"

#include <cstdlib>

#include "os/base/text/os_strgive.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_usbsame.h"
#include "os/document/os_xmlelement.h"

// Returns true if the element a_element in a_text has a value that OsParseDeviceList doesn't know.
// a_known is the value that OsParseDeviceList has stored. It is empty if the value is unknown.
static bool HasUnknownValue(std::string_view a_text, const char* a_element, const char* a_known)
{
    const std::string kind = OsXmlReadElement(a_text, a_element);
    const bool isUnknown = !kind.empty() && *a_known == '\0';
    if (isUnknown) {
        OS_LOG_ERROR("unrecognized %s...<%s>", a_element, kind.c_str());
    }
    return isUnknown;
}

// Reads the device list. If a device has an unknown group or type, this device and all that follow
// are ignored, and the function returns OS_STS_FAILED.
EOSSTS COsUsbProbeLegacy::Load(const char* a_deviceListXml, Devices* a_devices)
{
    EOSSTS status = OsParseDeviceList(OsStrOrDefault(a_deviceListXml), a_devices);
    size_t known = 0;
    for (OsXmlElementIterator texts(OsStrOrDefault(a_deviceListXml), "device");
         known < a_devices->size() && texts.Next(); ++known) {
        const OsUsbFind& device = (*a_devices)[known];
        if (HasUnknownValue(texts.Content(), "group", device.group) ||
            HasUnknownValue(texts.Content(), "devicetype", device.devicetype)) {
            a_devices->resize(known);
            status = OS_STS_FAILED;
        }
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("DispatchLoadAndDispatch failed...<%s>", OsStrOrDefault(a_deviceListXml));
    }
    return status;
}

EOSSTS COsUsbProbeLegacy::Search(const Devices& a_acceptedDevices, Devices* a_found)
{
    openusb_devid_t* list = nullptr;
    uint32_t count = 0;
    const int32_t result =
        m_usb == nullptr ? OPENUSB_INVALID_HANDLE
                         : m_usb->openusb_get_devids_by_bus(m_usb->GetHandle(), 0, &list, &count);
    if (result != OPENUSB_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> probe: Couldn't get device id list...%d", result);
        return OS_STS_FAILED;
    }
    for (uint32_t i = 0; i < count; ++i) {
        Add(list[i], a_acceptedDevices, a_found);
    }
    m_usb->openusb_free_devid_list(list);
    return OS_STS_SUCCESS;
}

// Adds a USB device to a_found, once for each model in a_acceptedDevices to which it may belong. If
// a_acceptedDevices is empty, all devices are accepted, and the device is added once.
void COsUsbProbeLegacy::Add(openusb_devid_t a_devid, const Devices& a_acceptedDevices,
                            Devices* a_found)
{
    usb_device_desc description;
    const int32_t result =
        m_usb->openusb_parse_device_desc(m_usb->GetHandle(), a_devid, nullptr, 0, &description);
    if (result != OPENUSB_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> probe: Unable to parse device descriptor %llu: %s",
                     static_cast<unsigned long long>(a_devid), m_usb->openusb_strerror(result));
        return;
    }
    const auto add = [&](OsUsbFind a_device) {
        m_infos[a_devid].devid = a_devid;
        a_device.usbinfo = &m_infos[a_devid];
        OsStrCopyToField(a_device.serialnumber, "0000000000000000");
        a_device.revision = 0;
        a_device.speed = OS_USBVERSION_20;
        a_found->push_back(a_device);
    };
    OsUsbFind device = {};
    device.eosusbwire = OS_USBWIRE_USB;
    OsStrCopyToField(device.group, "models");
    OsStrCopyToField(device.devicetype, "adf");
    device.vid = description.idVendor;
    device.pid = description.idProduct;
    if (a_acceptedDevices.empty()) {
        add(device);
    }
    for (const OsUsbFind& model : a_acceptedDevices) {
        if (OsIsSameDevice(model, device, OsSame::CONNECTION) &&
            IsSerialNumberInRange(model, a_devid)) {
            add(model);
        }
    }
}

// Returns true if the serial number of a device is in the range of the model. Some models differ
// only in this range. A device without a serial number is accepted.
bool COsUsbProbeLegacy::IsSerialNumberInRange(const OsUsbFind& a_model,
                                              openusb_devid_t a_devid) const
{
    const char* const minimum = a_model.minimumserialnumber;
    const char* const maximum = a_model.maximumserialnumber;
    if (*minimum == '\0' && *maximum == '\0') {
        return true;
    }
    OsUsbInfo info;
    std::ignore = OsReadUsbDescription(*m_usb, a_devid, &info);
    const char* const text = info.device.serialnumber;
    const long long number = atoll(text);
    if (*text == '\0' || ((*minimum == '\0' || number >= atoll(minimum)) &&
                          (*maximum == '\0' || number <= atoll(maximum)))) {
        return true;
    }
    OS_LOG_ERROR("usbpnp>>> the serial number is out of range...<%s> <%s> <%s>", minimum, text,
                 maximum);
    return false;
}
