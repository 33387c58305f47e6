#include "os/network/os_netping.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "os/base/os_costime.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_hostname.h"

bool OsTestScannerEcho(COsSocket& a_socket, const std::string& a_text, unsigned a_timeoutMs,
                       const char* a_pipeName)
{
    const long isWanted = COsCfg::GetLong(OS_CFGTAG_FORCE_NET_CONNECT_ECHO, 1);
    if (COsCfg::GetEnvLong("TAV_NETCONNECTECHO", isWanted) == 0 || a_timeoutMs == 0) {
        return true;
    }
    const auto size = static_cast<unsigned>(a_text.size() + 1);
    const auto* data = reinterpret_cast<const unsigned char*>(a_text.c_str());
    unsigned moved = 0;
    EOSSTS status = a_socket.Write(data, size, &moved, a_timeoutMs);
    const char* step = "write";
    std::string echo;
    while (status == OS_STS_SUCCESS && echo.size() < size) {
        unsigned char part[32];
        step = "read";
        status = a_socket.Read(part, std::min<unsigned>(sizeof part, size - echo.size()), &moved,
                               a_timeoutMs);
        echo.append(reinterpret_cast<const char*>(part), moved);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: %s echo failed: %s, we're changing this to a "
                     "busy...%d",
                     step, a_pipeName, status);
        return false;
    }
    if (memcmp(echo.data(), data, size) != 0) {
        OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: echo compare failed(%s,%s): %s, we're "
                     "changing this to a busy...",
                     a_text.c_str(), echo.c_str(), a_pipeName);
        return false;
    }
    return true;
}

// Returns true if a missing scanner should be logged now. Scanners are often switched off for a
// long time, so this is only logged from time to time.
static bool ShouldLogMissingScanner()
{
    static std::atomic<int64_t> s_last = 0;
    const int64_t now = COsTime::GetTimeStamp();
    const int64_t last = s_last;
    if (now >= last && now - last < COsCfg::GetLong(OS_CFGTAG_FORCE_STATICIP_LOG_THROTTLE, 300)) {
        return false;
    }
    s_last = now;
    return true;
}

bool OsPingScanner(const char* a_host, int a_lockPort, int a_attempts, int a_timeoutMs,
                   EOSSOCKETTLS a_tls, EOSSOCKETTLS* a_usedTls, std::string* a_resolvedAddress,
                   bool a_logsFailure)
{
    if (a_attempts == 0 || a_timeoutMs == 0) {
        return true;
    }
    if (a_usedTls != nullptr) {
        *a_usedTls = OS_SOCKETTLS_UNDEFINED;
    }
    const std::string address = OsResolveHost(OsStrOrDefault(a_host));
    if (address.empty()) {
        return false;
    }
    const std::string port = std::to_string(a_lockPort == 0 ? 5000 : a_lockPort);
    for (int i = 0; i < a_attempts; ++i) {
        COsSocket socket;
        if (socket.Connect(a_host, port.c_str(), "COsUsb::Ping:Lockportout", 0, true, a_timeoutMs,
                           false, false, a_tls) != OS_STS_SUCCESS) {
            continue;
        }
        if (a_usedTls != nullptr) {
            *a_usedTls = socket.IsSecure() != 0 ? OS_SOCKETTLS_ON : OS_SOCKETTLS_OFF;
        }
        if (a_resolvedAddress != nullptr) {
            *a_resolvedAddress = address;
        }
        const long time =
            COsCfg::GetLong(OS_CFGTAG_FORCE_NET_TIMEOUT_LOCK_OUT_CONNECT_ECHO, 20'000);
        // The result doesn't matter: a busy scanner doesn't respond correctly, but it is online.
        OsTestScannerEcho(socket, "ping", static_cast<unsigned>(time), "lockout");
        return true;
    }
    if (a_logsFailure && ShouldLogMissingScanner()) {
        OS_LOG_DEBUG("usbpnp>>> COsUsb::Ping: Scanner not found...<%s> <%s> <%s>", a_host,
                     port.c_str(), address.c_str());
    }
    return false;
}
