#include "os/usb/os_scannerlock.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/base/os_costime.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_cosxmltask.h"
#include "os/network/os_pcid.h"

namespace {

constexpr int s_retryPauseMs = 1000; // milliseconds to wait before the scanner is asked again
constexpr int s_busyRetries = 2;
constexpr int s_offlineRetries = 2;
// The maximum number of times that the request to lock the scanner is repeated while the scanner is
// waking up.
constexpr int s_maxWakingAttempts = 300;

// The names of the pipes in the scanner's inquiry report.
constexpr struct {
    const char* tag;
    EOSUSBPIPE pipe;
} s_pipes[] = {
    {"bulkin", OS_USBPIPE_BULKIN},
    {"bulkout", OS_USBPIPE_BULKOUT},
    {"control", OS_USBPIPE_CONTROL},
    {"imagefront", OS_USBPIPE_IMAGEFRONT},
    {"imagerear", OS_USBPIPE_IMAGEREAR},
    {"interrupt", OS_USBPIPE_INTERRUPT},
    {"mgrin", OS_USBPIPE_MGRIN},
    {"mgrout", OS_USBPIPE_MGROUT},
    {"bulkinterrupt", OS_USBPIPE_BULKINTERRUPT}, // not a separate pipe: see ReadInquiry
    {"bulkoutinterrupt", OS_USBPIPE_BULKOUTINTERRUPT},
};

std::string GetReplyElement(const std::string& a_reply, const std::string& a_name)
{
    char value[32];
    COsXml::GetContent(a_reply.c_str(), ("<" + a_name + ">").c_str(), ("</" + a_name + ">").c_str(),
                       value, sizeof value, true);
    return value;
}

long GetReplyNumber(const std::string& a_reply, const std::string& a_name, int a_base = 10)
{
    return strtol(GetReplyElement(a_reply, a_name).c_str(), nullptr, a_base);
}

std::string GetTaskText(COsXmlTask& a_task)
{
    return a_task.IsError(true) ? std::string() : a_task.GetTaskBuffer();
}

EOSSTS Send(OsUsbPort& a_port, const std::string& a_task)
{
    OS_LOG_DEBUG("usb>>> %s", a_task.c_str());
    unsigned written = 0;
    return a_port.Write(OS_USBPIPE_LOCKOUT, reinterpret_cast<const uint8_t*>(a_task.data()),
                        static_cast<unsigned>(a_task.size()), &written, 0);
}

// Reads the scanner's reply in parts of a_size bytes. USB scanners may fill their reply with zeros
// up to a fixed size. a_size must be this size, because a longer read would wait for more data.
EOSSTS Receive(OsUsbPort& a_port, unsigned a_size, std::string* a_reply)
{
    constexpr size_t most = 16'384;
    const long timeout = COsCfg::GetLong(OS_CFGTAG_FORCE_NET_TIMEOUT_LOCK_IN_READ, 10'000);
    EOSSTS status = OS_STS_SUCCESS;
    bool isFull = true;
    a_reply->clear();
    while (status == OS_STS_SUCCESS && isFull && a_reply->size() < most &&
           a_reply->find("</task>") == a_reply->npos) {
        std::string part(a_size, '\0');
        unsigned read = 0;
        status = a_port.Read(OS_USBPIPE_LOCKIN, reinterpret_cast<uint8_t*>(part.data()), a_size,
                             &read, static_cast<unsigned>(timeout), false);
        isFull = strlen(part.c_str()) == a_size;
        a_reply->append(part.c_str());
    }
    OS_LOG_DEBUG("usb>>> %s", a_reply->c_str());
    return status;
}

} // namespace

std::string OsScannerLock::CreateLockTask(int a_taskId) const
{
    COsXmlTask task(nullptr, 0);
    task.StartTask(a_taskId, 0, nullptr);
    task.StartCommand("resourcelock", 1);
    task.AddArgumentSafe(
        "userid", g_poscfg == nullptr ? "" : g_poscfg->InfoGetString(OS_CFGINFO_OS_USERNAME));
    if (!m_hasInquiry) {
        task.AddArgument("getinquiry", "true");
    }
    task.AddArgument("pcid", OsComputerId().c_str());
    task.FinalizeCommand("resourcelock");
    task.FinalizeTask();
    return GetTaskText(task);
}

EOSSTS OsScannerLock::Acquire(OsUsbPort& a_port, const OsUsbFind& a_device,
                              const std::function<EOSSTS()>& a_connect,
                              const std::function<void()>& a_disconnect)
{
    const std::string scanner =
        std::string(a_device.address) + a_device.ipdns + "/" + a_device.serialnumber;
    if (m_scanner != scanner) {
        ClearPipeDescription();
        m_scanner = scanner;
    }
    int busy = 0;
    int offline = 0;
    int waking = 0;
    for (;;) {
        if (const EOSSTS status = a_connect(); status != OS_STS_SUCCESS) {
            return status;
        }
        std::string reply;
        EOSSTS status = RequestLock(a_port, a_device.eosusbwire, &reply);
        if (status == OS_STS_SUCCESS) {
            status = EvaluateLockReply(reply, a_device);
            const bool isAskedAgain = (status == OS_STS_DEVICEBUSY && busy++ < s_busyRetries) ||
                                      (status == OS_STS_STARTING && waking++ < s_maxWakingAttempts);
            if (!isAskedAgain) {
                const bool isBusy = status == OS_STS_DEVICEBUSY || status == OS_STS_STARTING;
                return isBusy ? OS_STS_BUSY : status;
            }
        } else if ((status == OS_STS_BUSY || status == OS_STS_DISCONNECTED) &&
                   offline++ < s_offlineRetries) {
            OS_LOG_DEBUG("usb>>> COsUsbImpl::DeviceLock: offline (we might be waking up)...%d",
                         offline);
        } else {
            OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: failed to lock the scanner...%d", status);
            return status;
        }
        a_disconnect();
        COsTime::Sleep(s_retryPauseMs);
    }
}

void OsScannerLock::ClearPipeDescription()
{
    m_hasInquiry = false;
    m_isReleasable = true;
    m_ports = {};
    m_connectOrder.clear();
}

EOSSTS OsScannerLock::RequestLock(OsUsbPort& a_port, EOSUSBWIRE a_wire, std::string* a_reply)
{
    if (m_hasInquiry && IsNeverReleased(a_wire)) {
        *a_reply = m_lockReply;
        return OS_STS_SUCCESS;
    }
    const EOSSTS status = Send(a_port, CreateLockTask(++m_lastTaskId));
    return status == OS_STS_SUCCESS
               ? Receive(a_port, a_wire == OS_USBWIRE_USB ? 1024 : 4096, a_reply)
               : status;
}

// Evaluates the scanner's reply. OS_STS_DEVICEBUSY and OS_STS_STARTING mean that the scanner can be
// asked again.
EOSSTS OsScannerLock::EvaluateLockReply(const std::string& a_reply, const OsUsbFind& a_device)
{
    if (const EOSSTS status = CheckModel(a_reply, a_device); status != OS_STS_SUCCESS) {
        return status;
    }
    const std::string answer = GetReplyElement(a_reply, "status");
    if (answer == "success") {
        m_lockId =
            static_cast<uint32_t>(strtoul(GetReplyElement(a_reply, "lockid").c_str(), nullptr, 10));
        if (a_reply.find("<reportinquiry>") != std::string::npos) {
            ReadInquiry(a_reply);
        }
        return OS_STS_SUCCESS;
    }
    if (answer == "waking") {
        const long count = GetReplyNumber(a_reply, "wakingcount");
        const long most = GetReplyNumber(a_reply, "wakingmax");
        OS_LOG_DEBUG("usb>>> COsUsbImpl::DeviceLock: waking...<%ld> <%ld>", count, most);
        // The scanner may report wrong numbers, so Acquire also limits the attempts.
        if (count - 3 < most) {
            return OS_STS_STARTING;
        }
        OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: timeout waiting for scanner to wake...<%ld> "
                     "<%ld>",
                     count, most);
        return OS_STS_BUSY;
    }
    OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: failed to lock the scanner...<%s>",
                 a_reply.c_str());
    return answer == "busy"       ? OS_STS_DEVICEBUSY
           : answer == "notowner" ? OS_STS_NOTOWNER
                                  : OS_STS_BUSY;
}

EOSSTS OsScannerLock::CheckModel(const std::string& a_reply, const OsUsbFind& a_device)
{
    if (a_reply.find("<vid>") == std::string::npos) {
        return OS_STS_SUCCESS;
    }
    m_vid = static_cast<uint16_t>(GetReplyNumber(a_reply, "vid", 16));
    m_pid = static_cast<uint16_t>(GetReplyNumber(a_reply, "pid", 16));
    const auto isOther = [](int a_known, uint16_t a_told) {
        const auto known = static_cast<uint16_t>(a_known);
        return known != 0 && known != a_told;
    };
    if (isOther(a_device.vid, m_vid) || isOther(a_device.pid, m_pid)) {
        OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: VID/PID mismatch: vid=0x%04x/0x%04x "
                     "pid=0x%04x/0x%04x",
                     a_device.vid, m_vid, a_device.pid, m_pid);
        return OS_STS_DISCONNECTED;
    }
    return OS_STS_SUCCESS;
}

// Reads the description of the pipes. The scanner lists them in the order in which they must be
// connected.
void OsScannerLock::ReadInquiry(const std::string& a_reply)
{
    std::vector<std::pair<size_t, EOSUSBPIPE>> places;
    for (const auto& row : s_pipes) {
        const long port = GetReplyNumber(a_reply, row.tag);
        m_ports[row.pipe] = port > 0 && port <= UINT16_MAX ? static_cast<int>(port) : 0;
        if (m_ports[row.pipe] != 0 && row.pipe != OS_USBPIPE_BULKINTERRUPT) {
            places.emplace_back(a_reply.find("<" + std::string(row.tag) + ">"), row.pipe);
        }
    }
    // If the scanner lists both pipes for events, both use the TCP port of "bulkinterrupt".
    if (m_ports[OS_USBPIPE_INTERRUPT] != 0 && m_ports[OS_USBPIPE_BULKINTERRUPT] != 0) {
        m_ports[OS_USBPIPE_INTERRUPT] = m_ports[OS_USBPIPE_BULKINTERRUPT];
    }
    std::ranges::sort(places);
    m_connectOrder.clear();
    for (const auto& [place, pipe] : places) {
        m_connectOrder.push_back(pipe);
    }
    constexpr long maxSeconds = 3600; // seconds
    m_readTimeout = static_cast<unsigned>(
        std::clamp(GetReplyNumber(a_reply, "readtimeout"), 0L, maxSeconds) * 1000);
    const std::string mode = GetReplyElement(a_reply, "lockmode");
    m_isReleasable = mode.empty() || mode == "normal";

    m_lockReply = a_reply;
    const size_t begin = a_reply.find("<reportinquiry>");
    const std::string end = "</reportinquiry>";
    const size_t length = a_reply.find(end, begin);
    m_lockReply.erase(begin, length == std::string::npos ? length : length + end.size() - begin);
    m_hasInquiry = true;
}

EOSSTS OsScannerLock::Release(OsUsbPort& a_port, EOSUSBWIRE a_wire)
{
    if (IsNeverReleased(a_wire)) {
        return OS_STS_SUCCESS;
    }
    COsXmlTask writer(nullptr, 0);
    writer.StartTask(++m_lastTaskId, 0, nullptr);
    writer.StartCommand("resourceunlock", 1);
    writer.AddArgument("lockid", GetId());
    writer.FinalizeCommand("resourceunlock");
    writer.FinalizeTask();
    EOSSTS status = Send(a_port, GetTaskText(writer));
    if (status == OS_STS_SUCCESS && m_isReleasable) {
        // The content of the reply doesn't matter, because the scanner releases the lock in any
        // case.
        std::string ignored;
        status = Receive(a_port, a_wire == OS_USBWIRE_USB ? 512 : 4096, &ignored);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceUnlock: failed to unlock the scanner...%d", status);
    }
    if (m_isReleasable) {
        m_lockId = 0;
    }
    return status;
}
