// The part of the OpenUSB interface that scancore and brevant use.
//
// The names of the functions, and all numbers, are those of the original interface. An OpenUSB
// library from another source may have different structures. Compare its header before you use it.

#pragma once

#include <cstdarg>
#include <cstdint>

using openusb_handle_t = uint64_t;     // an initialized library
using openusb_devid_t = uint64_t;      // a device, until it is unplugged
using openusb_dev_handle_t = uint64_t; // an open device

enum openusb_result : int32_t {
    OPENUSB_SUCCESS = 0,
    OPENUSB_PLATFORM_FAILURE = -1,
    OPENUSB_NO_RESOURCES = -2,
    OPENUSB_NOT_SUPPORTED = -4,
    OPENUSB_INVALID_PERM = -6,
    OPENUSB_BUSY = -7,
    OPENUSB_BADARG = -8,
    OPENUSB_PARSE_ERROR = -10,    // also if there is no such descriptor
    OPENUSB_UNKNOWN_DEVICE = -11, // also if the device was unplugged
    OPENUSB_INVALID_HANDLE = -12,
    OPENUSB_IO_STALL = -50,
    OPENUSB_IO_DATA_OVERRUN = -56,
    OPENUSB_IO_TIMEOUT = -62,
    OPENUSB_IO_CANCELED = -63,
};

enum openusb_event : int { USB_ATTACH = 0, USB_REMOVE = 1 };

enum openusb_transfer_type : int {
    USB_TYPE_ALL,
    USB_TYPE_CONTROL,
    USB_TYPE_INTERRUPT,
    USB_TYPE_BULK,
    USB_TYPE_ISOCHRONOUS,
    USB_TYPE_LAST,
};

// The structures usb_..._desc are descriptors of the USB standard.

struct usb_device_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    uint16_t bcdUSB;
    uint8_t bDeviceClass;
    uint8_t bDeviceSubClass;
    uint8_t bDeviceProtocol;
    uint8_t bMaxPacketSize0;
    uint16_t idVendor;
    uint16_t idProduct;
    uint16_t bcdDevice;
    uint8_t iManufacturer;
    uint8_t iProduct;
    uint8_t iSerialNumber;
    uint8_t bNumConfigurations;
};
static_assert(sizeof(usb_device_desc) == 18);

struct usb_config_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    uint16_t wTotalLength;
    uint8_t bNumInterfaces;
    uint8_t bConfigurationValue;
    uint8_t iConfiguration;
    uint8_t bmAttributes;
    uint8_t bMaxPower;
};

struct usb_interface_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    uint8_t bInterfaceNumber;
    uint8_t bAlternateSetting;
    uint8_t bNumEndpoints;
    uint8_t bInterfaceClass;
    uint8_t bInterfaceSubClass;
    uint8_t bInterfaceProtocol;
    uint8_t iInterface;
};

struct usb_endpoint_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    uint8_t bEndpointAddress;
    uint8_t bmAttributes;
    uint16_t wMaxPacketSize;
    uint8_t bInterval;
};

struct usb_string_desc {
    uint8_t bLength; // bytes, including the first two members
    uint8_t bDescriptorType;
    uint16_t wString[126];
};

struct openusb_dev_data {
    // A string is null if the device doesn't have it, or if it can't be read.
    usb_string_desc* manufacturer;
    usb_string_desc* product;
    usb_string_desc* serialnumber;
    uint32_t ctrl_max_xfer_size;
    uint32_t intr_max_xfer_size;
    uint32_t bulk_max_xfer_size;
    uint32_t isoc_max_xfer_size;
};

// The result of a transfer. Set when the transfer ends, even if it has failed. Unchanged if the
// transfer can't be started.
struct openusb_request_result {
    int32_t status;
    uint32_t transferred_bytes;
};

struct openusb_bulk_request {
    uint8_t* payload;
    uint32_t length;
    uint32_t timeout; // milliseconds; 0: the default for this type; UINT32_MAX: no limit
    uint32_t flags;
    openusb_request_result result;
    openusb_bulk_request* next; // not used
};

struct openusb_intr_request {
    uint16_t interval; // not used: the interval of the device applies
    uint8_t* payload;
    uint32_t length;
    uint32_t timeout;
    uint32_t flags;
    openusb_request_result result;
    openusb_intr_request* next;
};

struct openusb_ctrl_setup {
    uint8_t bmRequestType;
    uint8_t bRequest;
    uint16_t wValue;
    uint16_t wIndex;
};

struct openusb_ctrl_request {
    openusb_ctrl_setup setup;
    uint8_t* payload;
    uint32_t length;
    uint32_t timeout;
    uint32_t flags;
    openusb_request_result result;
    openusb_ctrl_request* next;
};

struct openusb_request_handle {
    openusb_dev_handle_t dev;
    uint8_t interface;
    uint8_t endpoint;
    openusb_transfer_type type;
    union {
        openusb_ctrl_request* ctrl;
        openusb_intr_request* intr;
        openusb_bulk_request* bulk;
    } req;
    // Called when a transfer of openusb_xfer_aio has ended. May reuse or free the request, but must
    // neither block nor close the device. The return value is ignored.
    int32_t (*cb)(openusb_request_handle*);
    void* arg;
};

using openusb_event_callback = void (*)(openusb_handle_t, openusb_devid_t, openusb_event, void*);
using openusb_debug_callback = void (*)(openusb_handle_t, const char* format, va_list);

extern "C" {

// Initializes the library. Also succeeds on a computer without USB, but finds no devices there.
int32_t openusb_init(uint32_t flags, openusb_handle_t* handle);
// Closes all devices that are still open. Don't call this from a callback.
void openusb_fini(openusb_handle_t);
void openusb_set_debug(openusb_handle_t, uint32_t level, uint32_t flags, openusb_debug_callback);
const char* openusb_strerror(int32_t result);
int32_t openusb_set_default_timeout(openusb_handle_t, openusb_transfer_type, uint32_t ms);

// Sets the callback for devices that are plugged in (USB_ATTACH) or removed (USB_REMOVE). Null
// removes the callback. The callback may block, and may use the device.
//
// Waits until a running callback has returned, unless the callback itself calls this function.
int32_t openusb_set_event_callback(openusb_handle_t, openusb_event, openusb_event_callback, void*);

// Returns the devices on a bus; 0 means all buses. The list is null if there are no devices. The
// caller frees it with openusb_free_devid_list.
int32_t openusb_get_devids_by_bus(openusb_handle_t, uint64_t bus, openusb_devid_t**, uint32_t*);
void openusb_free_devid_list(openusb_devid_t*);

// ---- Descriptors of a device. raw and length are ignored: pass null and 0. The numbers config,
// interface, alternate and endpoint are indexes that start at 0.

// Gets the descriptor of the device itself. raw and length are ignored.
int32_t openusb_parse_device_desc(openusb_handle_t, openusb_devid_t, uint8_t* raw, uint16_t length,
                                  usb_device_desc*);
// Gets the descriptor of one of the device's configurations.
int32_t openusb_parse_config_desc(openusb_handle_t, openusb_devid_t, uint8_t* raw, uint16_t length,
                                  uint8_t config, usb_config_desc*);
// Gets the descriptor of an alternate setting of one of the device's interfaces.
int32_t openusb_parse_interface_desc(openusb_handle_t, openusb_devid_t, uint8_t* raw,
                                     uint16_t length, uint8_t config, uint8_t interface,
                                     uint8_t alternate, usb_interface_desc*);
// Gets the descriptor of one of the device's endpoints.
int32_t openusb_parse_endpoint_desc(openusb_handle_t, openusb_devid_t, uint8_t* raw,
                                    uint16_t length, uint8_t config, uint8_t interface,
                                    uint8_t alternate, uint8_t endpoint, usb_endpoint_desc*);
// Returns data about a device, such as its serial number. The caller frees the data with
// openusb_free_device_data.
int32_t openusb_get_device_data(openusb_handle_t, openusb_devid_t, uint32_t flags,
                                openusb_dev_data**);
void openusb_free_device_data(openusb_dev_data*);

// ---- Open devices

int32_t openusb_open_device(openusb_handle_t, openusb_devid_t, uint32_t flags,
                            openusb_dev_handle_t*);
// Closes a device. First cancels the device's transfers, and waits until they have ended.
int32_t openusb_close_device(openusb_dev_handle_t);
int32_t openusb_get_configuration(openusb_dev_handle_t, uint8_t*);
int32_t openusb_set_configuration(openusb_dev_handle_t, uint8_t);
int32_t openusb_claim_interface(openusb_dev_handle_t, uint8_t interface, uint32_t flags);
int32_t openusb_release_interface(openusb_dev_handle_t, uint8_t interface);
// Returns 1 if the interface is claimed, 0 if it isn't, or an error from openusb_result.
int32_t openusb_is_interface_claimed(openusb_dev_handle_t, uint8_t interface);
int32_t openusb_get_altsetting(openusb_dev_handle_t, uint8_t interface, uint8_t*);
int32_t openusb_set_altsetting(openusb_dev_handle_t, uint8_t interface, uint8_t);
int32_t openusb_reset(openusb_dev_handle_t);

// Starts a transfer. The callback of the request is called when the transfer has ended.
int32_t openusb_xfer_aio(openusb_request_handle*);
// Performs a transfer, and returns its status.
int32_t openusb_xfer_wait(openusb_request_handle*);
// Cancels the transfer of a request, from any thread. Returns OPENUSB_BADARG if none is running.
int32_t openusb_abort(openusb_request_handle*);
}
