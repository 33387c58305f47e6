// libopenusb: functions for open devices, their configuration and their interfaces.

#include "openusb/openusb_inside.h"

HandleTable<OpenDevice>& g_devices = *new HandleTable<OpenDevice>;

OpenDevice::~OpenDevice()
{
    if (m_handle != nullptr) {
        libusb_close(m_handle);
    }
}

int32_t OpenDevice::Open(libusb_device* a_device)
{
    return ToOpenUsbResult(libusb_open(a_device, &m_handle));
}

int32_t openusb_open_device(openusb_handle_t a_handle, openusb_devid_t a_id, uint32_t,
                            openusb_dev_handle_t* a_out)
{
    const auto library = g_libraries.Find(a_handle);
    const DeviceRef found = library == nullptr ? nullptr : library->Find(a_id);
    if (found == nullptr) {
        return OPENUSB_UNKNOWN_DEVICE;
    }
    const auto device = std::make_shared<OpenDevice>(library);
    const int32_t result = device->Open(found.get());
    if (result == OPENUSB_SUCCESS) {
        *a_out = g_devices.Add(device);
    }
    return result;
}

int32_t openusb_close_device(openusb_dev_handle_t a_device)
{
    const auto device = g_devices.Remove(a_device);
    if (device == nullptr) {
        return OPENUSB_INVALID_HANDLE;
    }
    device->CancelTransfersAndWait();
    return OPENUSB_SUCCESS;
}

namespace {

template <class Use>
int32_t CallWithDevice(openusb_dev_handle_t a_device, Use a_use)
{
    const auto device = g_devices.Find(a_device);
    return device == nullptr ? OPENUSB_INVALID_HANDLE : a_use(*device, device->GetHandle());
}

template <class Use>
int32_t CallWithInterface(openusb_dev_handle_t a_device, uint8_t a_interface, Use a_use)
{
    return CallWithDevice(a_device, [&](OpenDevice& a_open, libusb_device_handle* a_handle) {
        return a_interface < OpenDevice::ms_interfaces
                   ? a_use(a_open.interfaces[a_interface], a_handle)
                   : OPENUSB_BADARG;
    });
}

} // namespace

int32_t openusb_get_configuration(openusb_dev_handle_t a_device, uint8_t* a_out)
{
    return CallWithDevice(a_device, [&](OpenDevice&, libusb_device_handle* a_handle) {
        int value = 0;
        const int error = libusb_get_configuration(a_handle, &value);
        *a_out = static_cast<uint8_t>(value);
        return ToOpenUsbResult(error);
    });
}

int32_t openusb_set_configuration(openusb_dev_handle_t a_device, uint8_t a_value)
{
    return CallWithDevice(a_device, [&](OpenDevice&, libusb_device_handle* a_handle) {
        return ToOpenUsbResult(libusb_set_configuration(a_handle, a_value == 0 ? -1 : a_value));
    });
}

int32_t openusb_claim_interface(openusb_dev_handle_t a_device, uint8_t a_interface, uint32_t)
{
    return CallWithInterface(
        a_device, a_interface, [&](auto& a_state, libusb_device_handle* a_handle) {
            const int32_t result = ToOpenUsbResult(libusb_claim_interface(a_handle, a_interface));
            if (result == OPENUSB_SUCCESS && !a_state.isClaimed.exchange(true)) {
                a_state.alternate = 0;
            }
            return result;
        });
}

int32_t openusb_release_interface(openusb_dev_handle_t a_device, uint8_t a_interface)
{
    return CallWithDevice(
        a_device, [&](OpenDevice& a_open, libusb_device_handle* a_handle) -> int32_t {
            if (a_interface >= OpenDevice::ms_interfaces) {
                return OPENUSB_BADARG;
            }
            a_open.SetInterfaceReleased(a_interface);
            return ToOpenUsbResult(libusb_release_interface(a_handle, a_interface));
        });
}

int32_t openusb_is_interface_claimed(openusb_dev_handle_t a_device, uint8_t a_interface)
{
    return CallWithInterface(a_device, a_interface, [](auto& a_state, libusb_device_handle*) {
        return a_state.isClaimed ? 1 : 0;
    });
}

int32_t openusb_get_altsetting(openusb_dev_handle_t a_device, uint8_t a_interface, uint8_t* a_out)
{
    return CallWithInterface(a_device, a_interface, [&](auto& a_state, libusb_device_handle*) {
        *a_out = a_state.alternate;
        return OPENUSB_SUCCESS;
    });
}

int32_t openusb_set_altsetting(openusb_dev_handle_t a_device, uint8_t a_interface, uint8_t a_value)
{
    return CallWithInterface(
        a_device, a_interface, [&](auto& a_state, libusb_device_handle* a_handle) {
            const int32_t result =
                ToOpenUsbResult(libusb_set_interface_alt_setting(a_handle, a_interface, a_value));
            if (result == OPENUSB_SUCCESS) {
                a_state.alternate = a_value;
            }
            return result;
        });
}

int32_t openusb_reset(openusb_dev_handle_t a_device)
{
    return CallWithDevice(a_device, [](OpenDevice&, libusb_device_handle* a_handle) {
        return ToOpenUsbResult(libusb_reset_device(a_handle));
    });
}
