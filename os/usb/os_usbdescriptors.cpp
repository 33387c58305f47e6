#include "os/usb/os_usbdescriptors.h"

#include <algorithm>

#include "os/device/os_deviceelements.h"

EOSSTS OsLogUsbError(const COpenUsb& a_usb, const char* a_functionName, int32_t a_result)
{
    OS_LOG_ERROR("usb>>> %s failed...%d", a_functionName, a_result);
    OS_LOG_ERROR("usb>>> %s", a_usb.openusb_strerror(a_result));
    return OS_STS_FAILED;
}

std::string OsUsbStringToText(const usb_string_desc* a_descriptor)
{
    if (a_descriptor == nullptr) {
        return {};
    }
    std::string text;
    const size_t length = a_descriptor->bLength < 2 ? 0 : a_descriptor->bLength / 2 - 1;
    for (size_t i = 0; i < std::min(length, std::size(a_descriptor->wString)); ++i) {
        const uint16_t letter = a_descriptor->wString[i];
        text += letter < 256 ? static_cast<char>(letter) : '?';
    }
    return text.substr(0, text.find('\0'));
}

// Determines the speed of the connection from the packet size of the first bulk endpoint. The
// connection can be slower than the device.
static EOSSTS ReadConnectionSpeed(const COpenUsb& a_usb, openusb_devid_t a_devid,
                                  EOSUSBVERSION* a_speed)
{
    *a_speed = OS_USBVERSION_20;
    usb_interface_desc interface;
    int32_t result = a_usb.openusb_parse_interface_desc(a_usb.GetHandle(), a_devid, nullptr, 0, 0,
                                                        0, 0, &interface);
    if (result != OPENUSB_SUCCESS) {
        std::ignore = OsLogUsbError(a_usb, "openusb_parse_interface_desc", result);
        return OS_STS_SUCCESS;
    }
    for (uint8_t i = 0; i < interface.bNumEndpoints; ++i) {
        usb_endpoint_desc endpoint;
        result = a_usb.openusb_parse_endpoint_desc(a_usb.GetHandle(), a_devid, nullptr, 0, 0, 0, 0,
                                                   i, &endpoint);
        if (result != OPENUSB_SUCCESS) {
            return OsLogUsbError(a_usb, "openusb_parse_endpoint_desc", result);
        }
        if ((endpoint.bmAttributes & 3) == 2) {
            *a_speed = endpoint.wMaxPacketSize >= 1024  ? OS_USBVERSION_30
                       : endpoint.wMaxPacketSize >= 512 ? OS_USBVERSION_20
                                                        : OS_USBVERSION_11;
            return OS_STS_SUCCESS;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsReadUsbDescription(const COpenUsb& a_usb, openusb_devid_t a_devid, OsUsbInfo* a_info)
{
    openusb_dev_data* data = nullptr;
    const int32_t result = a_usb.openusb_get_device_data(a_usb.GetHandle(), a_devid, 0, &data);
    if (result != OPENUSB_SUCCESS) {
        return OsLogUsbError(a_usb, "openusb_get_device_data", result);
    }
    OsUsbFind& device = a_info->device;
    OsStrCopyToField(device.mfg, OsUsbStringToText(data->manufacturer));
    OsStrCopyToField(device.mdl, OsUsbStringToText(data->product));
    OsStrCopyToField(device.serialnumber, OsUsbStringToText(data->serialnumber));
    device.revision = 0;
    a_info->u32MaxCtrlXfer = data->ctrl_max_xfer_size;
    a_info->u32MaxBulkXfer = data->bulk_max_xfer_size;
    a_info->u32MaxIntrXfer = data->intr_max_xfer_size;
    a_info->u32MaxIsocXfer = data->isoc_max_xfer_size;
    a_usb.openusb_free_device_data(data);

    const EOSSTS status = ReadConnectionSpeed(a_usb, a_devid, &device.speed);
    OS_LOG_DEBUG("usb>>> we think the USB speed is 0x%04x...", device.speed);
    return status;
}
