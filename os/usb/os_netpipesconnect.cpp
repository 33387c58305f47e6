// OsNetPipes: connects the pipes. First the lock pipes are connected, then the pipes that the
// scanner lists when it grants its lock.

#include <algorithm>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/network/os_netping.h"
#include "os/usb/os_netpipeslink.h"

// Makes sure that only one process of this computer at a time asks a scanner for its lock.
class OsNetPipes::ProcessLock {
public:
    EOSSTS Acquire()
    {
        const std::string path = OsScannerServiceFilePath("ping", "lock");
        if (m_file.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE,
                        OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: device lock deviceLock failed to open "
                         "Lock file...<%s>",
                         path.c_str());
            // The scanner can also be used without the lock file, which only prevents conflicts
            // with other processes.
            return OS_STS_SUCCESS;
        }
        m_file.KeepFromForks();
        const long timeout = COsCfg::GetLong(OS_CFGTAG_FORCE_NET_PING_LOCK_TIMEOUT, 1000) * 10;
        const EOSSTS status =
            m_file.Lock(0, 1, static_cast<int>(timeout), "devicelock.ping", true, false);
        if (status == OS_STS_SUCCESS) {
            return status;
        }
        OS_LOG_ERROR(
            "usb>>> COsUsbImpl::DeviceLock: ping failed, we're changing this to a busy...%d",
            status);
        return OS_STS_BUSY;
    }
    void Release()
    {
        if (m_file.IsOpen()) {
            std::ignore = m_file.Close(); // also releases the lock
        }
    }

private:
    COsFile m_file;
};

struct OsNetPipes::PipeOptions {
    EOSUSBPIPE pipe;
    const char* word;
    const char* name;
    EOSUSBPIPE sharedPipe; // the pipe that may use the same TCP port
    EOSCFGTAG timeout;
    EOSCFGTAG connect;
    EOSCFGTAG echo;
    bool usesScannerTimeout; // true if the scanner can request a longer time-out
};

// clang-format off
#define OS_ROW_TIMES(a_timeout, a_connect, a_echo)                                                 \
    OS_CFGTAG_FORCE_NET_TIMEOUT_##a_timeout, OS_CFGTAG_FORCE_NET_TIMEOUT_##a_connect##_CONNECT,    \
    OS_CFGTAG_FORCE_NET_TIMEOUT_##a_echo##_CONNECT_ECHO
const OsNetPipes::PipeOptions& OsNetPipes::GetPipeOptions(EOSUSBPIPE a_pipe)
{
    static constexpr PipeOptions rows[] = {
        {OS_USBPIPE_BULKIN,           "bulkin",           "BulkIn",           OS_USBPIPE_BULKOUT,   OS_ROW_TIMES(BULK_IN_READ,             BULK_IN,            BULK_IN),            true},
        {OS_USBPIPE_BULKOUT,          "bulkout",          "BulkOut",          OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(BULK_OUT_WRITE,           BULK_OUT,           BULK_OUT),           false},
        {OS_USBPIPE_CONTROL,          "control",          "Control",          OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(LOCK_IN_READ,             LOCK_IN,            LOCK_IN),            false},
        {OS_USBPIPE_IMAGEFRONT,       "imagefront",       "ImageFront",       OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(BULK_IN_READ,             BULK_IN,            BULK_IN),            true},
        {OS_USBPIPE_IMAGEREAR,        "imagerear",        "ImageRear",        OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(BULK_IN_READ,             BULK_OUT,           BULK_IN),            true},
        {OS_USBPIPE_INTERRUPT,        "interrupt",        "Interrupt",        OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(BULK_IN_READ,             BULK_IN,            BULK_IN),            true},
        {OS_USBPIPE_LOCKIN,           "lockin",           "LockIn",           OS_USBPIPE_LOCKOUT,   OS_ROW_TIMES(LOCK_IN_READ,             LOCK_IN,            LOCK_IN),            false},
        {OS_USBPIPE_LOCKOUT,          "lockout",          "LockOut",          OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(LOCK_OUT_WRITE,           LOCK_OUT,           LOCK_OUT),           false},
        {OS_USBPIPE_MGRIN,            "mgrin",            "MgrIn",            OS_USBPIPE_MGROUT,    OS_ROW_TIMES(MGR_IN_READ,              MGR_IN,             MGR_IN),             true},
        {OS_USBPIPE_MGROUT,           "mgrout",           "MgrOut",           OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(MGR_OUT_WRITE,            MGR_OUT,            MGR_OUT),            false},
        {OS_USBPIPE_BULKOUTINTERRUPT, "bulkoutinterrupt", "BulkOutInterrupt", OS_USBPIPE_UNDEFINED, OS_ROW_TIMES(BULK_OUT_INTERRUPT_WRITE, BULK_OUT_INTERRUPT, BULK_OUT_INTERRUPT), false},
    };
    const auto* row = std::ranges::find(rows, a_pipe, &PipeOptions::pipe);
    return row == std::end(rows) ? rows[0] : *row;
}
#undef OS_ROW_TIMES
// clang-format on

static unsigned GetConfigMs(EOSCFGTAG a_tag)
{
    return static_cast<unsigned>(std::max(COsCfg::GetLong(a_tag, 10'000), 0L));
}

EOSSTS OsNetPipes::Claim()
{
    if (m_isClaimed || !HasPipe(OS_USBPIPE_LOCKIN)) {
        return OS_STS_SUCCESS;
    }
    ProcessLock turn;
    EOSSTS status = m_scannerLock.Acquire(
        *this, m_device, [&] { return ConnectLockPipes(turn); },
        [&] {
            CloseAllPipes(false);
            turn.Release();
        });
    if (status == OS_STS_SUCCESS) {
        m_isClaimed = true;
        status = ConnectDataPipes();
        if (status != OS_STS_SUCCESS) {
            std::ignore = Release(); // otherwise the scanner would remain locked
            // The scanner may use other TCP ports now. ClearPipeDescription makes the next attempt
            // ask for their numbers again.
            m_scannerLock.ClearPipeDescription();
        }
    } else {
        CloseAllPipes(false);
    }
    return m_isEnding ? OS_STS_CANCELLED : status;
}

EOSSTS OsNetPipes::Release()
{
    const bool isLocked = m_isClaimed && GetPipeConnection(OS_USBPIPE_LOCKIN) != nullptr;
    const EOSSTS status =
        isLocked ? m_scannerLock.Release(*this, m_device.eosusbwire) : OS_STS_SUCCESS;
    CloseAllPipes(true);
    return status;
}

EOSSTS OsNetPipes::ConnectLockPipes(ProcessLock& a_processLock)
{
    if (GetTcpPort(OS_USBPIPE_LOCKIN) <= 0 || GetTcpPort(OS_USBPIPE_LOCKOUT) <= 0) {
        OS_LOG_ERROR("Missing lock port...%s/%s", m_device.lockportin, m_device.lockportout);
        return OS_STS_FAILED;
    }
    EOSSTS status = a_processLock.Acquire();
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    status = Connect(OS_USBPIPE_LOCKOUT);
    for (int retry = 0; status == OS_STS_FAILED && retry < 2; ++retry) {
        COsTime::Sleep(1000);
        status = Connect(OS_USBPIPE_LOCKOUT);
    }
    return status == OS_STS_SUCCESS && Connect(OS_USBPIPE_LOCKIN) == OS_STS_SUCCESS ? OS_STS_SUCCESS
                                                                                    : OS_STS_BUSY;
}

EOSSTS OsNetPipes::ConnectDataPipes()
{
    for (const EOSUSBPIPE pipe : m_scannerLock.GetConnectOrder()) {
        if (HasPipe(pipe) && Connect(pipe) != OS_STS_SUCCESS) {
            return OS_STS_BUSY;
        }
    }
    if (const std::shared_ptr<PipeConnection> control = GetPipeConnection(OS_USBPIPE_CONTROL)) {
        if (control->socket.SetBufferSizes(8192, 32768) != OS_STS_SUCCESS) {
            OS_LOG_DEBUG("usb>>> SetBufferSizes failed...");
        }
    }
    return OS_STS_SUCCESS;
}

int OsNetPipes::GetTcpPort(EOSUSBPIPE a_pipe) const
{
    return a_pipe == OS_USBPIPE_LOCKIN    ? atoi(m_device.lockportin)
           : a_pipe == OS_USBPIPE_LOCKOUT ? atoi(m_device.lockportout)
                                          : m_scannerLock.GetTcpPort(a_pipe);
}

// Connects a pipe and tests the connection. Returns OS_STS_BUSY if the test fails, because a busy
// scanner accepts connections but doesn't respond correctly.
EOSSTS OsNetPipes::Connect(EOSUSBPIPE a_pipe)
{
    const int port = GetTcpPort(a_pipe);
    const PipeOptions& row = GetPipeOptions(a_pipe);
    OS_LOG_DEBUG("usb>>> COsUsbImpl::DeviceLock: %s: port %s -> %d", row.name,
                 m_pipes[a_pipe].socketport, port);
    const auto link = std::make_shared<PipeConnection>();
    {
        const OsGuard guard(m_lock);
        m_connecting = link; // so that CancelAllTransfers can close it
    }
    const bool isShared =
        row.sharedPipe != OS_USBPIPE_UNDEFINED && GetTcpPort(row.sharedPipe) == port;
    const std::string name = std::string("UsbPipe") + row.name + (isShared ? "Out" : "");
    const char* host = *m_device.ipdns != '\0' ? m_device.ipdns : m_device.address;
    EOSSTS status = m_isEnding
                        ? OS_STS_CANCELLED
                        : link->socket.Connect(host, std::to_string(port).c_str(), name.c_str(), 0,
                                               true, static_cast<int>(GetConfigMs(row.connect)),
                                               true, false, m_device.tls);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: Connect failed: %s...%d (changing to busy)",
                     row.word, status);
    } else if (!OsTestScannerEcho(link->socket, std::to_string(OsTimeGetPerformanceTick()),
                                  GetConfigMs(row.echo), row.word)) {
        OS_LOG_ERROR("usb>>> COsUsbImpl::DeviceLock: socket echo test failed: %s...", row.word);
        status = OS_STS_BUSY;
    }
    const OsGuard guard(m_lock);
    m_connecting = nullptr;
    if (status == OS_STS_SUCCESS && !m_isEnding) {
        m_connections[a_pipe] = link;
        m_connectOrder.push_back(a_pipe);
    }
    return m_isEnding ? OS_STS_CANCELLED : status;
}

// Closes all pipes in reverse order. If a_isGraceful is true, waits until the scanner has received
// all data.
void OsNetPipes::CloseAllPipes(bool a_isGraceful)
{
    m_isClaimed = false;
    m_isReleased = a_isGraceful;
    m_lastLockTask = LockTask::NOTHING;
    std::array<std::shared_ptr<PipeConnection>, OS_USBPIPE_LAST> links;
    std::vector<EOSUSBPIPE> order;
    OsGuard guard(m_lock);
    links.swap(m_connections);
    order.swap(m_connectOrder);
    const std::shared_ptr<PipeConnection> connecting = m_isEnding ? m_connecting : nullptr;
    guard.Unlock();
    if (connecting != nullptr) {
        connecting->socket.Close(false);
    }
    for (auto pipe = order.rbegin(); pipe != order.rend(); ++pipe) {
        links[*pipe]->isReleased = a_isGraceful;
        links[*pipe]->socket.Close(a_isGraceful && OsUsbIsOutPipe(*pipe));
    }
}

unsigned OsNetPipes::Timeout(EOSUSBPIPE a_pipe) const
{
    const PipeOptions& row = GetPipeOptions(a_pipe);
    const unsigned usual = GetConfigMs(row.timeout);
    return row.usesScannerTimeout ? std::max(usual, m_scannerLock.GetReadTimeoutMs()) : usual;
}

unsigned OsNetPipes::NegotiateTransferSize(unsigned a_wantedSize)
{
    const std::shared_ptr<PipeConnection> link = GetPipeConnection(OS_USBPIPE_BULKIN);
    unsigned send = 0;
    unsigned receive = 0;
    if (link == nullptr || link->socket.GetBufferSizes(&send, &receive) != OS_STS_SUCCESS) {
        return a_wantedSize;
    }
    if (link->socket.SetBufferSizes(send, a_wantedSize) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("usb>>> SetBufferSizes failed for %u", a_wantedSize);
        std::ignore = link->socket.SetBufferSizes(send, receive);
        return a_wantedSize;
    }
    std::ignore = link->socket.GetBufferSizes(&send, &receive);
    return std::min(a_wantedSize, receive);
}

int OsNetPipes::IsSecure() const
{
    const std::shared_ptr<PipeConnection> link = GetPipeConnection(OS_USBPIPE_LOCKOUT);
    return link == nullptr ? 0 : link->socket.IsSecure();
}
