// The web API over USB, and functions for developers. It is unknown how scanners send replies and
// events over USB. Therefore requests are only logged, and not sent.

#include <algorithm>
#include <cstdlib>

#include "os/base/os_bytes.h"
#include "os/base/os_costime.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_devicelistfile.h"
#include "os/document/os_cosjson.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_tidy.h"
#include "os/network/os_cosusbhttp.h"
#include "os/network/os_cosusbhttpimpl.h"

static constexpr size_t s_headerSize = 8;

std::string COsUsbHttpImpl::CreateHttpRequestForUsb(const std::string& a_method,
                                                    const std::string& a_url,
                                                    const std::string& a_body)
{
    std::string text = a_method + " " + a_url + " HTTP/1.1\r\nHost: USB\r\n";
    if (a_method == "DELETE") {
        text += "Accept: text/html, */*; q=0.01\r\n\r\n";
    } else if (a_method == "POST") {
        text += "Content-Length: " + std::to_string(a_body.size()) +
                "\r\nContent-Type: application/json; charset=UTF-8\r\n\r\n" + a_body;
    } else if (a_method == "GET") {
        text += "\r\n";
    } else {
        return {};
    }
    std::string frame;
    OsAppendLittleEndian<uint32_t>(&frame, static_cast<uint32_t>(text.size() + s_headerSize));
    OsAppendLittleEndian<uint32_t>(&frame, a_method == "DELETE" ? '8' : '9');
    return frame + text;
}

OsWebReply COsUsbHttpImpl::LogUsbRequestWithoutSending(const char* a_method,
                                                       const std::string& a_url,
                                                       const std::string& a_body)
{
    const std::string frame = CreateHttpRequestForUsb(a_method, a_url, a_body);
    if (frame.empty()) {
        OS_LOG_ERROR("unrecognized method...<%s>", a_method);
        return {OS_STS_SUCCESS};
    }
    const std::string shown = OsHidePin(frame.substr(s_headerSize));
    OS_LOG_DEBUG("event>>> req usb header=(%u,%u)", OsReadLittleEndian<uint32_t>(frame.data()),
                 OsReadLittleEndian<uint32_t>(frame.data() + 4));
    PassToTraceCallback("REQUEST", {shown});
    OS_LOG_DEBUG("event>>> usb <%s>", shown.c_str());
    OS_LOG_DEBUG("event>>> rsp <%d> <%s>", 0, "");
    return {OS_STS_SUCCESS};
}

EOSSTS COsUsbHttpImpl::UsbOpen() const
{
    const std::string config = OsReadDeviceConfig();
    const auto hasEndpoint = [&](const char* a_pipe) {
        const size_t at = std::min(config.find(a_pipe), config.size());
        return std::atoi(OsXmlReadElement(config.substr(at), "endpoint").c_str()) != 0;
    };
    if (config.empty()) {
        OS_LOG_ERROR("usbpnp>>> OsMemAlloc failed...");
        return OS_STS_FAILED;
    }
    if (!m_hadTestFolder &&
        !(hasEndpoint("OS_USBPIPE_BULKINTERRUPT") && hasEndpoint("OS_USBPIPE_BULKOUTINTERRUPT"))) {
        OS_LOG_ERROR("missing interrupt info...<%s>", config.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttpImpl::UsbHttpTest()
{
    const char* const file = OsStrOrDefault(getenv("TAV_USBHTTPTEST"));
    if (!OsPathExists(file)) {
        return OS_STS_FAILED;
    }
    std::string text;
    if (const EOSSTS status = OsReadTextFile(file, -1, &text); status != OS_STS_SUCCESS) {
        return status;
    }
    COsJson json;
    if (!json.Load(text.c_str(), nullptr)) {
        return OS_STS_FAILED;
    }
    const auto get = [&](const char* a_name) {
        std::string value(text.size() + 1, '\0');
        return json.Get(a_name, value.data(), value.size()) ? std::string(value.c_str()) : "";
    };
    const std::string method = get("method");
    const std::string uri = get("uri");
    const std::string body = get("body");
    const int milliseconds = std::atoi(get("timeout").c_str());
    OS_LOG_DEBUG("httptest>>> req <%s> <%s> <%s>", method.c_str(), uri.c_str(),
                 OsHidePin(body).c_str());
    const OsWebReply reply =
        SendRequest(method.c_str(), uri, body, milliseconds == 0 ? 5000 : milliseconds);
    OS_LOG_DEBUG("httptest>>> rsp <%d> <%d> <%s>", reply.status, reply.httpStatus,
                 OsHidePin(reply.text).c_str());
    return reply.status;
}

void COsUsbHttp::UsbEventDump(bool a_isSent, const char* a_name, const unsigned char* a_data,
                              unsigned a_size)
try {
    if (COsCfg::GetLong(OS_CFGTAG_FORCE_USB_EVENT_DUMP, 0) == 0) {
        return;
    }
    const std::string folder = std::string(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY)) + "/usb";
    OsCreateFolderIfMissing(folder);
    const OsTimeRecord now = OsLocalTime();
    char time[64];
    std::snprintf(time, sizeof time, "%04d%02d%02d%02d%02d%02d%06d", now.year, now.month, now.day,
                  now.hour, now.minute, now.second, 0);
    const std::string name = OsIsSafeFileName(OsStrOrDefault(a_name)) ? a_name : "unnamed";
    const std::string start = folder + "/" + time + "_" + name + "_" + (a_isSent ? "send" : "recv");
    std::string file;
    for (const char* letter : {"", "a", "b", "c"}) {
        file = start + letter + ".txt";
        if (!OsPathExists(file)) {
            break;
        }
    }
    char bad[64];
    std::snprintf(bad, sizeof bad, "bad value: %p %u", static_cast<const void*>(a_data), a_size);
    const bool isGood = a_data != nullptr && a_size > 0;
    std::ignore = COsFile::WriteFile(
        file.c_str(), isGood ? reinterpret_cast<const char*>(a_data) : bad, false, false, -1,
        isGood ? a_size : 0); // logs its errors
}
OS_CATCH()
