#include "os/monitor/os_monitorownership.h"

#include "os/config/os_coscfg.h"
#include "os/device/os_hostname.h"
#include "os/file/os_cosfile.h"
#include "os/network/os_pcid.h"
#include "os/network/os_webrequest.h"

bool OsIsOwnedByOtherComputer(const OsUsbFind& a_device)
{
    constexpr int timeout = 1000; // milliseconds
    constexpr int forbidden = 403;
    const std::string host =
        OsResolveHost(*a_device.ipdns != '\0' ? a_device.ipdns : a_device.address);
    if (host.empty()) {
        return false;
    }
    const std::string api =
        (OsMustUseHttps(a_device.tls) ? "https://" : "http://") + host + "/api/";
    COsSocket socket;
    const auto request = [&](const std::string& a_path, const char* a_method) {
        return OsSendWebRequest(socket, a_method, api + a_path, timeout);
    };
    if (request("config/settings", "GET").text.find("\"SINGLE\"") == std::string::npos) {
        return false;
    }
    // Try to cancel the events that the scanner sends to this computer. The scanner forbids this if
    // it serves another computer. Don't ask if there is no id file, because this computer then has
    // never requested events.
    const bool isOfOthers =
        OsPathExists(OsComputerIdPath()) &&
        request("scanner/event?PCID=" + OsComputerId(), "DELETE").httpStatus == forbidden;
    if (isOfOthers) {
        OS_LOG_ERROR("event>>> disabled (not owner)");
    }
    return isOfOthers;
}
