#include "os/usb/os_usbtrace.h"

#include <algorithm>
#include <string_view>

static bool IsTracing() { return g_poslog != nullptr && g_poslog->GetDebugLevel() > 0; }

static void Bytes(const char* a_prefix, const uint8_t* a_bytes, size_t a_count)
{
    std::string line = a_prefix;
    for (size_t i = 0; i < a_count; ++i) {
        char digits[4];
        snprintf(digits, sizeof digits, " %02x", a_bytes[i]);
        line += digits;
    }
    OS_LOG(OS_LOGFLAG_DEBUG, "%s", line.c_str());
}

void OsUsbTraceRequest(const COsUsbImpl::Request& a_request, int a_timeout)
{
    if (!IsTracing()) {
        return;
    }
    OS_LOG(OS_LOGFLAG_DEBUG, "USBARG: ioctl:%s cmd:%p/%u data:%p/%u timeout:%d/%u",
           a_request.row.name, static_cast<void*>(a_request.command), a_request.commandSize,
           static_cast<void*>(a_request.data), a_request.dataSize, a_timeout,
           a_request.milliseconds);
    if (a_request.command != nullptr && a_request.commandSize > 0) {
        Bytes(a_request.row.request, a_request.command,
              std::min<size_t>(a_request.commandSize, g_poslog->DisplayLength()));
    }
}

void OsUsbTraceResult(const COsUsbImpl::Request& a_request, unsigned a_length)
{
    const bool isControlIn = a_request.row.action == OsUsbAction::CONTROL &&
                             a_request.command != nullptr && (a_request.command[0] & 0x80) != 0;
    const char* const prefix = isControlIn ? "USBCIN:" : a_request.row.result;
    if (!IsTracing() || a_request.data == nullptr || a_length == 0 ||
        std::string_view(prefix) == "USBPUT:") {
        return;
    }
    const size_t shown = std::min<size_t>(a_length, g_poslog->DisplayLength());
    Bytes(prefix, a_request.data, shown > 4 ? shown - 4 : 0);
}
