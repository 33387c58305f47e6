// libopenusb: functions that read the descriptors of devices.

#include <algorithm>

#include "openusb/openusb_inside.h"

namespace {

DeviceRef FindDevice(openusb_handle_t a_handle, openusb_devid_t a_id)
{
    const auto library = g_libraries.Find(a_handle);
    return library == nullptr ? nullptr : library->Find(a_id);
}

// Calls a_use with a configuration of the device. a_use returns false if the configuration doesn't
// contain the requested descriptor; this function then returns OPENUSB_PARSE_ERROR.
template <class Use>
int32_t CallWithConfig(openusb_handle_t a_handle, openusb_devid_t a_id, uint8_t a_config, Use a_use)
{
    const DeviceRef device = FindDevice(a_handle, a_id);
    if (device == nullptr) {
        return OPENUSB_UNKNOWN_DEVICE;
    }
    libusb_config_descriptor* config = nullptr;
    const int error = libusb_get_config_descriptor(device.get(), a_config, &config);
    if (error != 0) {
        return ToOpenUsbResult(error);
    }
    const bool isFound = a_use(*config);
    libusb_free_config_descriptor(config);
    return isFound ? OPENUSB_SUCCESS : OPENUSB_PARSE_ERROR;
}

const libusb_interface_descriptor* FindInterface(const libusb_config_descriptor& a_config,
                                                 uint8_t a_interface, uint8_t a_alternate)
{
    return a_interface < a_config.bNumInterfaces &&
                   a_alternate < a_config.interface[a_interface].num_altsetting
               ? &a_config.interface[a_interface].altsetting[a_alternate]
               : nullptr;
}

// Returns a string in the first language that the device supports, or null. The caller deletes it.
usb_string_desc* ReadString(libusb_device_handle* a_device, uint8_t a_index)
{
    usb_string_desc languages = {};
    usb_string_desc text = {};
    const auto read = [&](uint8_t a_string, uint16_t a_language, usb_string_desc* a_out) {
        return libusb_get_string_descriptor(a_device, a_string, a_language,
                                            reinterpret_cast<unsigned char*>(a_out),
                                            sizeof(usb_string_desc));
    };
    if (a_index == 0 || read(0, 0, &languages) < 4) {
        return nullptr;
    }
    const int size = read(a_index, libusb_le16_to_cpu(languages.wString[0]), &text);
    if (size < 2) {
        return nullptr;
    }
    text.bLength = static_cast<uint8_t>(std::min<int>(text.bLength, size));
    return new usb_string_desc(text);
}

} // namespace

int32_t openusb_parse_device_desc(openusb_handle_t a_handle, openusb_devid_t a_id, uint8_t*,
                                  uint16_t, usb_device_desc* a_out)
{
    const DeviceRef device = FindDevice(a_handle, a_id);
    if (device == nullptr) {
        return OPENUSB_UNKNOWN_DEVICE;
    }
    static_assert(sizeof(libusb_device_descriptor) == sizeof(usb_device_desc));
    return ToOpenUsbResult(libusb_get_device_descriptor(
        device.get(), reinterpret_cast<libusb_device_descriptor*>(a_out)));
}

int32_t openusb_parse_config_desc(openusb_handle_t a_handle, openusb_devid_t a_id, uint8_t*,
                                  uint16_t, uint8_t a_config, usb_config_desc* a_out)
{
    return CallWithConfig(a_handle, a_id, a_config, [&](const libusb_config_descriptor& a_found) {
        *a_out = {
            .bLength = a_found.bLength,
            .bDescriptorType = a_found.bDescriptorType,
            .wTotalLength = a_found.wTotalLength,
            .bNumInterfaces = a_found.bNumInterfaces,
            .bConfigurationValue = a_found.bConfigurationValue,
            .iConfiguration = a_found.iConfiguration,
            .bmAttributes = a_found.bmAttributes,
            .bMaxPower = a_found.MaxPower,
        };
        return true;
    });
}

int32_t openusb_parse_interface_desc(openusb_handle_t a_handle, openusb_devid_t a_id, uint8_t*,
                                     uint16_t, uint8_t a_config, uint8_t a_interface,
                                     uint8_t a_alternate, usb_interface_desc* a_out)
{
    return CallWithConfig(a_handle, a_id, a_config, [&](const libusb_config_descriptor& a_all) {
        const auto* const found = FindInterface(a_all, a_interface, a_alternate);
        if (found != nullptr) {
            *a_out = {
                .bLength = found->bLength,
                .bDescriptorType = found->bDescriptorType,
                .bInterfaceNumber = found->bInterfaceNumber,
                .bAlternateSetting = found->bAlternateSetting,
                .bNumEndpoints = found->bNumEndpoints,
                .bInterfaceClass = found->bInterfaceClass,
                .bInterfaceSubClass = found->bInterfaceSubClass,
                .bInterfaceProtocol = found->bInterfaceProtocol,
                .iInterface = found->iInterface,
            };
        }
        return found != nullptr;
    });
}

int32_t openusb_parse_endpoint_desc(openusb_handle_t a_handle, openusb_devid_t a_id, uint8_t*,
                                    uint16_t, uint8_t a_config, uint8_t a_interface,
                                    uint8_t a_alternate, uint8_t a_endpoint,
                                    usb_endpoint_desc* a_out)
{
    return CallWithConfig(a_handle, a_id, a_config, [&](const libusb_config_descriptor& a_all) {
        const auto* const interface = FindInterface(a_all, a_interface, a_alternate);
        // Some devices announce endpoints for which they have no descriptors.
        if (interface == nullptr || interface->endpoint == nullptr ||
            a_endpoint >= interface->bNumEndpoints) {
            return false;
        }
        const libusb_endpoint_descriptor& found = interface->endpoint[a_endpoint];
        *a_out = {
            .bLength = found.bLength,
            .bDescriptorType = found.bDescriptorType,
            .bEndpointAddress = found.bEndpointAddress,
            .bmAttributes = found.bmAttributes,
            .wMaxPacketSize = found.wMaxPacketSize,
            .bInterval = found.bInterval,
        };
        return true;
    });
}

int32_t openusb_get_device_data(openusb_handle_t a_handle, openusb_devid_t a_id, uint32_t,
                                openusb_dev_data** a_data)
{
    const DeviceRef device = FindDevice(a_handle, a_id);
    libusb_device_descriptor descriptor;
    if (device == nullptr || libusb_get_device_descriptor(device.get(), &descriptor) != 0) {
        return OPENUSB_UNKNOWN_DEVICE;
    }
    auto* const data = new openusb_dev_data{
        .manufacturer = nullptr,
        .product = nullptr,
        .serialnumber = nullptr,
        .ctrl_max_xfer_size = 4096,
        .intr_max_xfer_size = 8192,
        .bulk_max_xfer_size = 4 << 20,
        .isoc_max_xfer_size = 0,
    };
    libusb_device_handle* open = nullptr;
    if (libusb_open(device.get(), &open) == 0) {
        data->manufacturer = ReadString(open, descriptor.iManufacturer);
        data->product = ReadString(open, descriptor.iProduct);
        data->serialnumber = ReadString(open, descriptor.iSerialNumber);
        libusb_close(open);
    }
    *a_data = data;
    return OPENUSB_SUCCESS;
}

void openusb_free_device_data(openusb_dev_data* a_data)
{
    if (a_data != nullptr) {
        delete a_data->manufacturer;
        delete a_data->product;
        delete a_data->serialnumber;
        delete a_data;
    }
}
