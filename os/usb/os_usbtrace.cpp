/*
 * Writes USB requests, their data and the records of found scanners to the log. OsLogUsbRequest
 * logs the arguments, the command and the data that goes to the device, and OsLogUsbReadData logs
 * the data that came back. IsSentToDevice decides which of the two logs the data, so it isn't
 * logged twice. Both check IsTracing first, because LogData uses g_poslog without a null check.
 */
#include "os/usb/os_usbtrace.h"

#include <algorithm>

static bool IsTracing() { return g_poslog != nullptr && g_poslog->GetDebugLevel() > 0; }

static void LogBytes(const char* a_prefix, const uint8_t* a_bytes, size_t a_count)
{
    std::string line = a_prefix;
    for (size_t i = 0; i < a_count; ++i) {
        // Room for a space, two digits and the NUL: the byte 10 becomes " 0a".
        char digits[4];
        snprintf(digits, sizeof digits, " %02x", a_bytes[i]);
        line += digits;
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "%s", line.c_str());
}

static bool IsControl(const COsUsbImpl::IoctlRequest& a_request)
{
    return a_request.row.action == OsUsbAction::CONTROL && a_request.command != nullptr &&
           a_request.commandSize > 0;
}

// Returns true if the request sends data to the device.
static bool IsSentToDevice(const COsUsbImpl::IoctlRequest& a_request)
{
    // In a USB setup packet, the top bit of the first byte is the direction. 0x40 sends data to
    // the device, and 0xc0 reads from it.
    return a_request.row.action == OsUsbAction::WRITE ||
           (IsControl(a_request) && (a_request.command[0] & 0x80) == 0);
}

static void LogData(const COsUsbImpl::IoctlRequest& a_request, unsigned a_length)
{
    if (a_request.data == nullptr || a_length == 0) {
        return;
    }
    const char* const prefix = !IsControl(a_request)       ? a_request.row.result
                               : IsSentToDevice(a_request) ? "USBCOU:"
                                                           : "USBCIN:";
    // The log shows four bytes fewer than the smaller of the length and the display limit: 20
    // bytes with a limit of 16 give 12. For four bytes or fewer only the prefix appears, and the
    // check keeps the unsigned subtraction from wrapping around.
    const size_t shown = std::min<size_t>(a_length, g_poslog->DisplayLength());
    LogBytes(prefix, a_request.data, shown > 4 ? shown - 4 : 0);
}

void OsLogUsbRequest(const COsUsbImpl::IoctlRequest& a_request, unsigned a_timeoutMs)
{
    if (!IsTracing()) {
        return;
    }
    const EOSUSBPIPE pipe = a_request.row.pipe;
    // For these three pipes the log shows -1 instead of a_timeoutMs.
    const bool hasTimeout = pipe != OS_USBPIPE_CONTROL && pipe != OS_USBPIPE_INTERRUPT &&
                            pipe != OS_USBPIPE_BULKOUTINTERRUPT;
    OS_LOG(OS_LOGFLAG_EXCHANGE, "%s", "");
    OS_LOG(OS_LOGFLAG_EXCHANGE, "USBARG: ioctl:%s cmd:%p/%u data:%p/%u timeout:%d/%u",
           a_request.row.name, static_cast<void*>(a_request.command), a_request.commandSize,
           static_cast<void*>(a_request.data), a_request.dataSize,
           hasTimeout ? static_cast<int>(a_timeoutMs) : -1, a_request.milliseconds);
    if (a_request.command != nullptr && a_request.commandSize > 0) {
        LogBytes(a_request.row.request, a_request.command,
                 std::min<size_t>(a_request.commandSize, g_poslog->DisplayLength()));
    }
    // Data to be read isn't in the buffer yet, so OsLogUsbReadData logs it later.
    if (IsSentToDevice(a_request)) {
        LogData(a_request, a_request.dataSize);
    }
}

void OsLogUsbReadData(const COsUsbImpl::IoctlRequest& a_request, unsigned a_length)
{
    if (IsTracing() && !IsSentToDevice(a_request)) {
        LogData(a_request, a_length);
    }
}

void OsLogFoundScanner(const OsUsbFind& a_device)
{
    const OsUsbFind& d = a_device;
    OS_LOG_DEBUG("usb>>> eosusbwire:             0x%x", d.eosusbwire);
    OS_LOG_DEBUG("usb>>> eosusbversion:          %d", d.speed);
    OS_LOG_DEBUG("usb>>> lVid:                   0x%04x", d.vid);
    OS_LOG_DEBUG("usb>>> lPid:                   0x%04x", d.pid);
    OS_LOG_DEBUG("usb>>> szDeviceFriendlyName:   %s", d.devicefriendlyname);
    OS_LOG_DEBUG("usb>>> szModelName:            %s", d.model);
    OS_LOG_DEBUG("usb>>> szDeviceType:           %s", d.devicetype);
    OS_LOG_DEBUG("usb>>> szGroup:                %s", d.group);
    OS_LOG_DEBUG("usb>>> szMfg:                  %s", d.mfg);
    OS_LOG_DEBUG("usb>>> szMdl:                  %s", d.mdl);
    OS_LOG_DEBUG("usb>>> szSerialNumber:         %s", d.serialnumber);
    OS_LOG_DEBUG("usb>>> sizetMaxChunkSize:      %u", d.sizetMaxChunkSize);
    OS_LOG_DEBUG("usb>>> eosusbconnection:       %d", d.eosusbconnection);
    OS_LOG_DEBUG("usb>>> szFlatbedIntegrated:    %s", d.flatbedintegrated);
}
