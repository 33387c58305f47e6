#include "os/monitor/os_monitorownership.h"

#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_strgive.h"
#include "os/channel/os_cossocket.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/network/os_hostname.h"
#include "os/network/os_pcid.h"

bool OsIsScannerOfOthers(const OsUsbFind& a_device)
{
    constexpr unsigned patience = 1000; // milliseconds
    constexpr int forbidden = 403;
    const std::string host =
        OsHostAddress(*a_device.ipdns != '\0' ? a_device.ipdns : a_device.address);
    if (host.empty()) {
        return false;
    }
    const int level = COsCfg::TlsSecurityLevel();
    const bool isSecure = level == 2 || (level != 0 && a_device.tls == OS_SOCKETTLS_ON);
    const std::string api = (isSecure ? "https://" : "http://") + host + "/api/";
    COsSocket socket;
    const auto request = [&](const std::string& a_path, const char* a_method, int* a_httpStatus) {
        void* reply = nullptr;
        unsigned size = 0;
        std::ignore = socket.HttpRequest((api + a_path).c_str(), a_method, nullptr, 0, &reply,
                                         &size, patience, nullptr, nullptr, a_httpStatus);
        const std::string text = OsStrOr(static_cast<char*>(reply)); // empty when it doesn't answer
        OsMemFree(reply);
        return text;
    };
    int status = 0;
    if (request("config/settings", "GET", &status).find("\"SINGLE\"") == std::string::npos) {
        return false;
    }
    // Who doesn't own the scanner can't end what it tells its owner. Without an id we never tried
    // to.
    status = 0;
    if (OsIsThere(OsPcIdFile())) {
        request("scanner/event?PCID=" + OsPcId(), "DELETE", &status);
    }
    if (status == forbidden) {
        OS_LOG_ERROR("event>>> disabled (not owner)");
    }
    return status == forbidden;
}
