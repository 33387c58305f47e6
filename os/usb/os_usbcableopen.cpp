// OsUsbCable: opens a USB scanner, with its configuration, interface and pipes.

#include "os/base/os_costime.h"
#include "os/base/os_deadline.h"
#include "os/config/os_coscfg.h"
#include "os/usb/os_usbcable.h"
#include "os/usb/os_usbdescriptors.h"

static void SleepBriefly() { COsTime::Sleep(100, OS_SOURCE, __LINE__); }

// Repeats a_call while it returns a_obstacle, for up to a_timeoutMs. Returns the last result.
template <class Call>
static int32_t RetryWhile(int32_t a_obstacle, long a_timeoutMs, Call a_call)
{
    const OsDeadline deadline(static_cast<unsigned>(a_timeoutMs));
    int32_t result = a_call();
    while (result == a_obstacle && deadline.GetWaitMs() > 0) {
        SleepBriefly();
        result = a_call();
    }
    return result;
}

static EOSSTS GetClaimStatus(const COpenUsb& a_usb, const char* a_what, int32_t a_result)
{
    const EOSSTS status =
        a_result == OPENUSB_SUCCESS ? OS_STS_SUCCESS : OsLogUsbError(a_usb, a_what, a_result);
    return a_result == OPENUSB_BUSY ? OS_STS_BUSY : status; // another process uses the device
}

// The time to wait for an interface that is in use. If another process was killed, the system may
// release the lock file of that process before it releases the interface.
constexpr long s_oldOwnerTimeoutMs = 1000; // milliseconds

EOSSTS OsUsbCable::Open(const OsUsbOpen& a_request, unsigned a_maxTransferSize, OsUsbInfo* a_info,
                        OsUsbPipes* a_pipes)
{
    m_configuration = a_request.configuration;
    m_interface = a_request.interface;
    usb_config_desc configuration = {};
    EOSSTS status = ReadAndCheckDescriptors(a_request, a_info->devid, &configuration);
    if (status == OS_STS_SUCCESS) {
        status = OpenDevice(a_info->devid);
    }
    if (status == OS_STS_SUCCESS) {
        status = SetUsbConfiguration(a_request);
    }
    if (status == OS_STS_SUCCESS) {
        status = Claim();
    }
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    const long reset = COsCfg::GetLong(OS_CFGTAG_FORCE_OPEN_USB_RESET, 0);
    const bool wantsReset =
        ((*a_pipes)[OS_USBPIPE_BULKIN].flags & OS_USBPIPEFLAGS_OPENUSBRESET) != 0;
    if (reset >= 2 || (reset == 1 && wantsReset)) {
        ResetInterface();
    }
    status = SetAlternateSetting(a_request.alternate);
    if (status == OS_STS_SUCCESS) {
        status = OsReadUsbDescription(m_usb, a_info->devid, a_info);
    }
    if (status == OS_STS_SUCCESS) {
        status = AssignEndpoints(a_info->devid, configuration, a_request.alternate, a_pipes);
    }
    const unsigned maximum = a_info->u32MaxBulkXfer == 0 ? INT32_MAX : a_info->u32MaxBulkXfer;
    m_maxTransferSize = a_maxTransferSize == 0 ? maximum : a_maxTransferSize;
    m_maxControlSize = a_info->u32MaxCtrlXfer;
    return status == OS_STS_SUCCESS ? CheckPipesAndResetIfConfigured(*a_pipes) : status;
}

EOSSTS OsUsbCable::ReadAndCheckDescriptors(const OsUsbOpen& a_request, openusb_devid_t a_devid,
                                           usb_config_desc* a_foundConfiguration) const
{
    const openusb_handle_t library = m_usb.GetHandle();
    usb_device_desc device;
    int32_t result = m_usb.openusb_parse_device_desc(library, a_devid, nullptr, 0, &device);
    if (result != OPENUSB_SUCCESS) {
        return OsLogUsbError(m_usb, "openusb_parse_device_desc", result);
    }
    if (m_configuration == 0 || m_configuration > device.bNumConfigurations) {
        OS_LOG_ERROR("usb>>> bad configuration...%d >= %d", m_configuration,
                     device.bNumConfigurations);
        return OS_STS_FAILED;
    }
    const auto index = static_cast<uint8_t>(m_configuration - 1);
    result =
        m_usb.openusb_parse_config_desc(library, a_devid, nullptr, 0, index, a_foundConfiguration);
    if (result != OPENUSB_SUCCESS) {
        return OsLogUsbError(m_usb, "openusb_parse_config_desc", result);
    }
    usb_interface_desc interface;
    result = m_usb.openusb_parse_interface_desc(library, a_devid, nullptr, 0, index, m_interface,
                                                a_request.alternate, &interface);
    if (result != OPENUSB_SUCCESS) {
        return OsLogUsbError(m_usb, "openusb_parse_interface_desc", result);
    }
    if (interface.bNumEndpoints == 0) {
        OS_LOG_ERROR("usb>>> no endponts...%d %d %d", m_configuration, m_interface,
                     a_request.alternate);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

// Opens the device. A device that was just plugged in may need several attempts.
EOSSTS OsUsbCable::OpenDevice(openusb_devid_t a_devid)
{
    const int32_t result = RetryWhile(
        OPENUSB_IO_TIMEOUT, COsCfg::GetLong(OS_CFGTAG_FORCE_OPEN_USB_OPEN_TIMEOUT, 0),
        [&] { return m_usb.openusb_open_device(m_usb.GetHandle(), a_devid, 0, &m_device); });
    return result == OPENUSB_SUCCESS ? OS_STS_SUCCESS
                                     : OsLogUsbError(m_usb, "openusb_open_device", result);
}

EOSSTS OsUsbCable::SetUsbConfiguration(const OsUsbOpen& a_request)
{
    uint8_t current = 0;
    int32_t result = m_usb.openusb_get_configuration(m_device, &current);
    if (result != OPENUSB_SUCCESS) {
        return OsLogUsbError(m_usb, "openusb_get_configuration", result);
    }
    if (COsCfg::GetLong(OS_CFGTAG_FORCE_OPEN_USB_SET_CONFIGURATION, 0) == 0 || current > 1) {
        return OS_STS_SUCCESS;
    }
    if (current != a_request.configuration) {
        result = m_usb.openusb_set_configuration(m_device, 0);
        if (result != OPENUSB_SUCCESS) {
            std::ignore = OsLogUsbError(m_usb, "openusb_set_configuration", result); // not fatal
        }
    }
    result = RetryWhile(OPENUSB_BUSY, s_oldOwnerTimeoutMs, [&] {
        return m_usb.openusb_set_configuration(m_device, a_request.configuration);
    });
    return GetClaimStatus(m_usb, "openusb_set_configuration", result);
}

EOSSTS OsUsbCable::Claim()
{
    const int32_t result =
        RetryWhile(OPENUSB_BUSY, s_oldOwnerTimeoutMs, [&] { return TryClaim(); });
    return GetClaimStatus(m_usb, "openusb_claim_interface", result);
}

bool OsUsbCable::IsInterfaceClaimed() const
{
    return m_usb.openusb_is_interface_claimed(m_device, m_interface) == 1;
}

int32_t OsUsbCable::TryClaim()
{
    return IsInterfaceClaimed() ? OPENUSB_SUCCESS
                                : m_usb.openusb_claim_interface(m_device, m_interface, 0);
}

EOSSTS OsUsbCable::Release()
{
    const int32_t result = IsInterfaceClaimed()
                               ? m_usb.openusb_release_interface(m_device, m_interface)
                               : OPENUSB_SUCCESS;
    return result == OPENUSB_SUCCESS ? OS_STS_SUCCESS
                                     : OsLogUsbError(m_usb, "openusb_release_interface", result);
}

// Resets the interface in several steps. Continues with the next step even if a step fails.
void OsUsbCable::ResetInterface()
{
    const auto report = [this](const char* a_step, int32_t a_result) {
        OS_LOG_DEBUG("usb>>> %s...%d %d", a_step, a_result, m_interface);
        SleepBriefly();
    };
    SleepBriefly();
    report("ReleaseInterface", m_usb.openusb_release_interface(m_device, m_interface));
    report("SetConfiguration", m_usb.openusb_set_configuration(m_device, 0));
    report("SetConfiguration", m_usb.openusb_set_configuration(m_device, m_configuration));
    report("ClaimInterface", m_usb.openusb_claim_interface(m_device, m_interface, 0));
}

void OsUsbCable::ResetDevice()
{
    const int32_t result = m_usb.openusb_reset(m_device);
    if (result != OPENUSB_SUCCESS) {
        std::ignore = OsLogUsbError(m_usb, "openusb_reset", result); // not fatal
    }
}

EOSSTS OsUsbCable::SetAlternateSetting(uint8_t a_alternate)
{
    if (COsCfg::GetLong(OS_CFGTAG_FORCE_OPEN_USB_SET_ALT_SETTING, 0) == 0) {
        return OS_STS_SUCCESS;
    }
    uint8_t current = 0;
    int32_t result = m_usb.openusb_get_altsetting(m_device, m_interface, &current);
    // If the current alternate setting of the interface can't be read, it is assumed to be 0.
    if (result != OPENUSB_SUCCESS) {
        std::ignore = OsLogUsbError(m_usb, "openusb_get_altsetting", result);
    }
    if (current == a_alternate) {
        return OS_STS_SUCCESS;
    }
    result = m_usb.openusb_set_altsetting(m_device, m_interface, a_alternate);
    return result == OPENUSB_SUCCESS ? OS_STS_SUCCESS
                                     : OsLogUsbError(m_usb, "openusb_set_altsetting", result);
}

EOSSTS OsUsbCable::AssignEndpoints(openusb_devid_t a_devid, const usb_config_desc& a_configuration,
                                   uint8_t a_alternate, OsUsbPipes* a_pipes)
{
    const auto index = static_cast<uint8_t>(m_configuration - 1);
    for (uint8_t i = 0; i < a_configuration.bNumInterfaces; ++i) {
        usb_interface_desc interface;
        int32_t result = m_usb.openusb_parse_interface_desc(m_usb.GetHandle(), a_devid, nullptr, 0,
                                                            index, i, a_alternate, &interface);
        if (result != OPENUSB_SUCCESS) {
            return OsLogUsbError(m_usb, "openusb_parse_interface_desc", result);
        }
        for (uint8_t j = 0; j < interface.bNumEndpoints; ++j) {
            usb_endpoint_desc endpoint;
            result = m_usb.openusb_parse_endpoint_desc(m_usb.GetHandle(), a_devid, nullptr, 0,
                                                       index, i, a_alternate, j, &endpoint);
            if (result != OPENUSB_SUCCESS) {
                return OsLogUsbError(m_usb, "openusb_parse_endpoint_desc", result);
            }
            AssignEndpointToPipe(endpoint, a_pipes);
        }
    }
    for (Pipe& pipe : m_pipes) {
        pipe.request = {
            .dev = m_device,
            .interface = m_interface,
            .endpoint = pipe.endpoint,
            .type = &pipe == &m_pipes[OS_USBPIPE_CONTROL] ? USB_TYPE_CONTROL
                    : pipe.isInterrupt                    ? USB_TYPE_INTERRUPT
                                                          : USB_TYPE_BULK,
            .req = {},
            .cb = OnTransferEnded,
            .arg = &pipe,
        };
    }
    return OS_STS_SUCCESS;
}

// Assigns a_endpoint to the pipe that has the same endpoint number in a_pipes. An endpoint for
// events is always assigned to the interrupt pipe.
void OsUsbCable::AssignEndpointToPipe(const usb_endpoint_desc& a_endpoint, OsUsbPipes* a_pipes)
{
    enum : uint8_t { BULK = 2, INTERRUPT = 3, IN = 0x80 };
    const uint8_t type = a_endpoint.bmAttributes & 3;
    const bool isIn = (a_endpoint.bEndpointAddress & IN) != 0;
    if (type != BULK && type != INTERRUPT) {
        OS_LOG_ERROR("usb>>> transfer_type...UNSUPPORTED, %s, %d", isIn ? "in" : "out",
                     a_endpoint.bEndpointAddress & 15);
        return;
    }
    OsUsbPipeEntry& interrupt = (*a_pipes)[OS_USBPIPE_INTERRUPT];
    OsUsbPipeEntry& bulkInterrupt = (*a_pipes)[OS_USBPIPE_BULKINTERRUPT];
    for (const OsUsbPipeEntry& entry : *a_pipes) {
        const EOSUSBPIPE pipe = entry.eosusbpipe;
        const bool isOurs = OsUsbIsValidPipe(pipe) && entry.endpoint != 0 &&
                            (entry.endpoint & 15) == (a_endpoint.bEndpointAddress & 15) &&
                            isIn != OsUsbIsOutPipe(pipe);
        const bool isEvents = pipe == OS_USBPIPE_INTERRUPT || pipe == OS_USBPIPE_BULKINTERRUPT;
        if (!isOurs || pipe == OS_USBPIPE_CONTROL || (type == INTERRUPT && !isEvents) ||
            (type == BULK && pipe == OS_USBPIPE_INTERRUPT)) {
            continue;
        }
        m_pipes[isEvents ? OS_USBPIPE_INTERRUPT : pipe].endpoint = a_endpoint.bEndpointAddress;
        if (isEvents) {
            m_pipes[OS_USBPIPE_INTERRUPT].isInterrupt = type == INTERRUPT;
            if (pipe == OS_USBPIPE_BULKINTERRUPT) {
                interrupt = bulkInterrupt;
                interrupt.eosusbpipe = OS_USBPIPE_INTERRUPT;
            }
            bulkInterrupt = {};
            return;
        }
    }
}

EOSSTS OsUsbCable::CheckPipesAndResetIfConfigured(const OsUsbPipes& a_pipes)
{
    if (a_pipes[OS_USBPIPE_BULKINTERRUPT].endpoint != 0) {
        OS_LOG_ERROR("usb>>> unrecognized pipe...%d", OS_USBPIPE_BULKINTERRUPT);
        return OS_STS_FAILED;
    }
    const long reset = COsCfg::GetLong(OS_CFGTAG_FORCE_USB_RESET, 0);
    const bool resetsDevice =
        reset == 2 || (reset != 0 && COsCfg::GetLong(OS_CFGTAG_FORCE_USB_RESET32, 0) == 2);
    if (resetsDevice) {
        ResetDevice();
    }
    return OS_STS_SUCCESS;
}
