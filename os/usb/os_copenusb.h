// COpenUsb: loads and initializes the OpenUSB library.

#pragma once

#include "openusb/openusb.h"
#include "os/file/os_cosfile.h"

#define OS_OPENUSB_FUNCTIONS(X)                                                                    \
    X(openusb_init)                                                                                \
    X(openusb_fini)                                                                                \
    X(openusb_set_debug)                                                                           \
    X(openusb_strerror)                                                                            \
    X(openusb_set_default_timeout)                                                                 \
    X(openusb_set_event_callback)                                                                  \
    X(openusb_get_devids_by_bus)                                                                   \
    X(openusb_free_devid_list)                                                                     \
    X(openusb_get_device_data)                                                                     \
    X(openusb_free_device_data)                                                                    \
    X(openusb_parse_device_desc)                                                                   \
    X(openusb_parse_config_desc)                                                                   \
    X(openusb_parse_interface_desc)                                                                \
    X(openusb_parse_endpoint_desc)                                                                 \
    X(openusb_open_device)                                                                         \
    X(openusb_close_device)                                                                        \
    X(openusb_get_configuration)                                                                   \
    X(openusb_set_configuration)                                                                   \
    X(openusb_claim_interface)                                                                     \
    X(openusb_release_interface)                                                                   \
    X(openusb_is_interface_claimed)                                                                \
    X(openusb_get_altsetting)                                                                      \
    X(openusb_set_altsetting)                                                                      \
    X(openusb_reset)                                                                               \
    X(openusb_xfer_wait)                                                                           \
    X(openusb_xfer_aio)                                                                            \
    X(openusb_abort)

class COpenUsb {
public:
    COpenUsb();
    ~COpenUsb();
    COpenUsb(const COpenUsb&) = delete;
    COpenUsb& operator=(const COpenUsb&) = delete;

    openusb_handle_t GetHandle() const { return m_handle; } // 0 if the library can't be used

    // The functions of the library, under their own names. Call them only if GetHandle() isn't 0.
#define OS_OPENUSB_DECLARE(a_name) decltype(&::a_name) a_name = nullptr;
    OS_OPENUSB_FUNCTIONS(OS_OPENUSB_DECLARE)
#undef OS_OPENUSB_DECLARE

private:
    bool BindFunctions();

    COsFile m_file;
    openusb_handle_t m_handle = 0;
};
