// COsUsbImpl: the requests of device libraries (COsUsb::Ioctl).

#include <algorithm>
#include <cstring>

#include "os/base/os_bytes.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/os_usbcable.h"
#include "os/usb/os_usbtrace.h"

// Carries out the requests of the device library one at a time: Ioctl checks size and connection,
// takes the lock that network scanners need for pipe actions, and ExecuteRequest picks the handler
// by action. Transfers go through TransferWithRetries, which may reconnect, to Transfer, which
// talks to the port. The entries of m_settings, one per pipe, link separate requests: time-out and
// retry requests store values that later transfers read, and portWithUnreadData ties leftover
// input to the connection it came from. The chunk size calculated at the end is the limit that
// Ioctl applies to later requests.
static EOSSTS LogFailure(const char* a_what, int a_value)
{
    OS_LOG_ERROR("usb>>> %s...%d", a_what, a_value);
    return OS_STS_FAILED;
}

// A cancel request skips the connection checks, so it reaches Cancel even while the scanner is
// offline. It still needs an open scanner and an acceptable data size.
EOSSTS COsUsbImpl::Ioctl(const IoctlRequest& a_request, unsigned* a_transferred)
{
    // Gives the handlers a valid place for the count when the caller passes null, so they write
    // through a_transferred without checking it. The count is zeroed first, so the early returns
    // report 0.
    unsigned ignored = 0;
    unsigned& transferred = a_transferred == nullptr ? ignored : *a_transferred;
    transferred = 0;
    if (!m_isOpen) {
        OS_LOG_ERROR("%s", ms_noImplMessage);
        return OS_STS_FAILED;
    }
    // Applies to every action, not just transfers. A size equal to the limit is accepted.
    if (a_request.dataSize > m_maxChunkSize) {
        return LogFailure("ioctl data size exceeds max chunk size",
                          static_cast<int>(a_request.dataSize));
    }
    const bool isCancel = a_request.row.action == OsUsbAction::CANCEL;
    // The loss must be handled before m_isConnected is tested below. The temporary pointer from
    // GetPort keeps the port alive until the call returns.
    if (m_isConnectionLost && !isCancel) {
        OnConnectionLost(GetPort().get());
    }
    if (!m_isConnected && !isCancel && m_isNetworkScanner) {
        // The result can be ignored because m_isConnected is tested again right after this. A USB
        // scanner isn't reconnected here and goes straight to the offline status.
        std::ignore = Reconnect(true);
    }
    if (!m_isConnected && !isCancel) {
        OS_LOG_ERROR("usb>>> device is offline...");
        // The status below also tells the caller that unread data is lost, so the next transfer
        // needn't report that.
        m_settings[a_request.row.pipe].portWithUnreadData = 0;
        return OS_STS_DISCONNECTED;
    }
    const OsUsbAction action = a_request.row.action;
    // Depends on the order of the enumerators: an action inserted between READ and INTERRUPT would
    // also lock a network scanner.
    const bool usesPipes = action >= OsUsbAction::READ && action <= OsUsbAction::INTERRUPT;
    // If the lock can't be taken, its status becomes the result and the request isn't executed.
    EOSSTS status = m_isNetworkScanner && usesPipes ? LockScannerForRequest() : OS_STS_SUCCESS;
    if (status == OS_STS_SUCCESS) {
        status = ExecuteRequest(a_request, &transferred);
    }
    if (m_isNetworkScanner) {
        OS_LOG_DEBUG("USBSTS: %d", status);
    }
    return status;
}

EOSSTS COsUsbImpl::ExecuteRequest(const IoctlRequest& a_request, unsigned* a_transferred)
{
    switch (a_request.row.action) {
    case OsUsbAction::READ:
    case OsUsbAction::READVARIABLE:
    case OsUsbAction::WRITE:
    case OsUsbAction::CONTROL:
        return TransferWithRetries(a_request, a_transferred);
    case OsUsbAction::INTERRUPT:
        OsLogUsbRequest(a_request, 0);
        // The buffer must have space for an interrupt packet, which has 8 bytes on USB.
        return a_request.data == nullptr || a_request.dataSize < 8
                   ? LogFailure("the OsUsbInterrupt structure has invalid data in it",
                                static_cast<int>(a_request.dataSize))
                   : m_interrupt.Read(a_request.data, a_request.dataSize);
    case OsUsbAction::CANCEL:
        OsLogUsbRequest(a_request, m_settings[a_request.row.pipe].timeout);
        Cancel(a_request.row.pipe);
        return OS_STS_SUCCESS;
    case OsUsbAction::TIMEOUT:
        return SetTimeout(a_request, a_transferred);
    case OsUsbAction::RETRY:
        return SetRetry(a_request, a_transferred);
    case OsUsbAction::CHUNKSIZE:
        return GetChunkSize(a_request, a_transferred);
    case OsUsbAction::RESET:
        OsLogUsbRequest(a_request, 0);
        return Reset(a_request);
    case OsUsbAction::SCANBEGIN: {
        // CalculateMaxChunkSize changes m_scannerInfo without locking it, so the lock must be held
        // around the call.
        const OsGuard guard(m_lock);
        CalculateMaxChunkSize();
        *a_transferred = 8;
        return OS_STS_SUCCESS;
    }
    case OsUsbAction::DEVICEINFO:
        return GetDeviceInfo(a_request, a_transferred);
    case OsUsbAction::MINIMUM: // has no effect
        *a_transferred = a_request.dataSize;
        // The size only matters if there is a buffer. The count is already set at this point, so a
        // rejected request reports its size too.
        return a_request.data != nullptr && a_request.dataSize != 4
                   ? LogFailure("minimumdataxfer must be 4 bytes in size",
                                static_cast<int>(a_request.dataSize))
                   : OS_STS_SUCCESS;
    // Leaves the switch for the common failure below, as does a value that matches no case.
    case OsUsbAction::REFUSE:
        break;
    }
    return LogFailure("Unrecognized a_eosusbioctl", a_request.row.code);
}

// Transfers data. For network scanners, the device library can specify a number of attempts. If
// this number is negative, nothing is transferred.
//
// A further attempt uses a new connection, and unread data of the old connection is lost. So there
// is only one attempt if the previous read has left unread data.
EOSSTS COsUsbImpl::TransferWithRetries(const IoctlRequest& a_request, unsigned* a_transferred)
{
    // Only the low 32 bits of the stored value count, read as a signed number: 0xFFFFFFFF gives
    // -1, so a network scanner reports success with a count of 0. The values 0 and 1 both mean a
    // single attempt, because the loop below starts with attempt 2.
    const auto attempts = static_cast<int32_t>(m_settings[a_request.row.pipe].retry.load());
    if (m_isNetworkScanner && attempts < 0) {
        return OS_STS_SUCCESS;
    }
    // Must be read before Transfer, which clears the mark.
    const bool isRest = m_settings[a_request.row.pipe].portWithUnreadData != 0;
    EOSSTS status = Transfer(a_request, a_transferred);
    // With attempts = 3, up to two further tries follow, as i = 2 and i = 3. Only a lost
    // connection is retried. A failed Reconnect uses up an attempt and leaves the status as it is,
    // so the loop goes on.
    for (int i = 2; m_isNetworkScanner && !isRest && status == OS_STS_DISCONNECTED && i <= attempts;
         ++i) {
        OS_LOG_DEBUG("usb>>> attempt %d of %d", i, attempts);
        if (Reconnect(true) == OS_STS_SUCCESS) {
            status = Transfer(a_request, a_transferred);
        }
    }
    return status;
}

EOSSTS COsUsbImpl::Transfer(const IoctlRequest& a_request, unsigned* a_transferred)
{
    const EOSUSBPIPE pipe = a_request.row.pipe;
    const bool isControl = a_request.row.action == OsUsbAction::CONTROL;
    // A USB setup packet has 8 bytes, and its last two hold the length of the data in
    // little-endian order. For example, 0x12 0x00 means 18 bytes, so a dataSize of 17 is refused.
    // The size test comes first, so that the length isn't read beyond a short packet.
    if (isControl && (a_request.command == nullptr || a_request.commandSize < 8 ||
                      OsReadLittleEndian<uint16_t>(a_request.command + 6) > a_request.dataSize)) {
        return LogFailure("a control transfer needs a setup packet, and room for its data",
                          static_cast<int>(a_request.dataSize));
    }
    if (!isControl && a_request.data == nullptr) {
        return LogFailure("a transfer needs data", pipe);
    }
    OsLogUsbRequest(a_request, m_settings[pipe].timeout);
    // Comes after the argument checks, so a simulated transfer has to meet the same conditions as
    // a real one.
    if (m_isSimulation) {
        return SimulateTransfer(a_request, a_transferred);
    }
    // The configured values only affect USB scanners, and there only the bulk pipes named here. 0
    // means that nothing is forced.
    const long forced = m_isNetworkScanner ? 0
                        : pipe == OS_USBPIPE_BULKIN
                            ? COsCfg::GetLong(OS_CFGTAG_FORCE_USB_BULK_IN_TIMEOUT, 0)
                        : pipe == OS_USBPIPE_BULKOUT || pipe == OS_USBPIPE_BULKOUTINTERRUPT
                            ? COsCfg::GetLong(OS_CFGTAG_FORCE_USB_BULK_OUT_TIMEOUT, 0)
                            : 0;
    // The configured value wins, then the value of the request, then that of the pipe. With
    // nothing forced, 5000 in the request and 30000 for the pipe, the result is 5000.
    const unsigned timeout = forced != 0                   ? static_cast<unsigned>(forced)
                             : a_request.milliseconds != 0 ? a_request.milliseconds
                                                           : m_settings[pipe].timeout.load();
    // This status remains if there is no port, or if the unread data belongs to an earlier port.
    EOSSTS status = OS_STS_DISCONNECTED;
    const OsUsbPort* port = nullptr;
    {
        const PortInUseScope use(*this);
        std::atomic<unsigned>& rest = m_settings[pipe].portWithUnreadData;
        // Taking the mark and clearing it in one step means that a lost rest is reported once. If
        // port 3 left data and port 4 is now in use, this transfer fails as disconnected and the
        // next one uses port 4.
        const unsigned portNumber = rest.exchange(0);
        port = portNumber == 0 || portNumber == use.portNumber ? use.port.get() : nullptr;
        if (port != nullptr) {
            status =
                isControl
                    ? use.port->Control(a_request.command, a_request.data, a_transferred, timeout)
                : a_request.row.action == OsUsbAction::WRITE
                    ? use.port->Write(pipe, a_request.data, a_request.dataSize, a_transferred,
                                      timeout)
                    : use.port->Read(pipe, a_request.data, a_request.dataSize, a_transferred,
                                     timeout, a_request.row.action == OsUsbAction::READVARIABLE);
            // Also updated after a failed transfer, which can leave data behind as well. The port
            // must still be in use here.
            rest = port->HasUnreadData(pipe) ? use.portNumber : 0;
        }
    }
    if (status == OS_STS_SUCCESS) {
        if (m_isNetworkScanner) {
            OS_LOG_DEBUG("USBXFR: %u", *a_transferred);
        }
        OsLogUsbReadData(a_request, *a_transferred);
        return status;
    }
    OS_LOG_ERROR("usb>>> %s failed: %d", a_request.row.name, status);
    if (status == OS_STS_CANCELLED && !m_isClosing && !m_isConnected) {
        // The end of the connection has cancelled the transfer.
        status = OS_STS_DISCONNECTED;
    }
    // Over USB, the data of a cancelled transfer is discarded. Over the network, this data is
    // returned, and the next read continues after it.
    if (status == OS_STS_CANCELLED && !m_isNetworkScanner) {
        *a_transferred = 0;
    } else if (status == OS_STS_DISCONNECTED && port != nullptr) {
        // Isn't called if the transfer never reached a port. In particular, a rest from an earlier
        // port doesn't end the current connection.
        OnConnectionLost(port);
    }
    return status;
}

EOSSTS COsUsbImpl::SimulateTransfer(const IoctlRequest& a_request, unsigned* a_transferred)
{
    // The callback is copied under the lock and called without it, so a long simulation doesn't
    // block other users of m_callbacks.
    OsGuard guard(m_callbackLock);
    const Callback callback = m_callbacks[a_request.row.pipe][OS_USBCALLBACK_SIMULATION];
    guard.Unlock();
    if (callback.function == nullptr) {
        return LogFailure("no simulation for pipe", a_request.row.pipe);
    }
    // A write passes its data as input and has no output. The other actions pass the command as
    // input and receive their output in the data buffer.
    const bool isWrite = a_request.row.action == OsUsbAction::WRITE;
    void* const in = isWrite ? a_request.data : a_request.command;
    // The table stores callbacks under a common type. A function registered for simulation must
    // really have the type OsSimulationCallback, because calling it through another type is
    // undefined.
    const auto simulate =
        reinterpret_cast<OsSimulationCallback>(reinterpret_cast<void*>(callback.function));
    return simulate(a_request.row.code, 0, in, isWrite ? a_request.dataSize : a_request.commandSize,
                    isWrite ? nullptr : a_request.data, isWrite ? 0 : a_request.dataSize,
                    a_transferred, a_request.milliseconds, nullptr, nullptr);
}

// Interrupt reads are run by m_interrupt and not by the port, so they are cancelled there. For
// other pipes, nothing happens without a port.
void COsUsbImpl::Cancel(EOSUSBPIPE a_pipe)
{
    if (a_pipe == OS_USBPIPE_INTERRUPT) {
        m_interrupt.Cancel();
    } else if (const std::shared_ptr<OsUsbPort> port = GetPort()) {
        port->Cancel(a_pipe);
    }
}

// Returns the previous time-out. 0 is also returned for an invalid pipe or a missing scanner, and
// then nothing is changed.
int COsUsbImpl::ExchangePipeTimeout(EOSUSBPIPE a_pipe, int a_timeoutMs)
{
    OS_LOG_DEBUG("usb>>> COsUsbImpl::SetTimeout(%d,%d)", a_pipe, a_timeoutMs);
    if (!OsUsbIsValidPipe(a_pipe)) {
        return 0;
    }
    if (!m_hasScanner) {
        OS_LOG_ERROR("usb>>> COsUsbImpl::SetTimeout: must call init first...");
        return 0;
    }
    return static_cast<int>(
        m_settings[a_pipe].timeout.exchange(static_cast<unsigned>(a_timeoutMs)));
}

// Sets the time-out of a pipe. For network scanners, a value of the wrong size is ignored and isn't
// reported as a failure.
EOSSTS COsUsbImpl::SetTimeout(const IoctlRequest& a_request, unsigned* a_transferred)
{
    // Both buffers are optional: without a command the default time-out is restored, and without
    // data the previous value isn't returned.
    const bool isRight = (a_request.command == nullptr || a_request.commandSize == 4) &&
                         (a_request.data == nullptr || a_request.dataSize == 4);
    if (!isRight) {
        const EOSSTS status = LogFailure("timeout values must be exactly four bytes in size",
                                         static_cast<int>(a_request.commandSize));
        return m_isNetworkScanner ? OS_STS_SUCCESS : status;
    }
    const unsigned timeout = a_request.command == nullptr
                                 ? GetDefaultTimeoutMs(a_request.row.pipe)
                                 : OsReadLittleEndian<uint32_t>(a_request.command);
    // The new value has been read from the command before the old one is written to data, so both
    // may be the same buffer.
    const unsigned before = m_settings[a_request.row.pipe].timeout.exchange(timeout);
    if (a_request.data != nullptr) {
        OsWriteLittleEndian<uint32_t>(a_request.data, before);
        *a_transferred = 4;
    }
    return OS_STS_SUCCESS;
}

// Stores the number of attempts that TransferWithRetries reads at the next transfer on this pipe.
EOSSTS COsUsbImpl::SetRetry(const IoctlRequest& a_request, unsigned* a_transferred)
{
    const bool isRight = (a_request.command == nullptr || a_request.commandSize == 8) &&
                         (a_request.data == nullptr || a_request.dataSize == 8);
    if (!isRight) {
        const EOSSTS status = LogFailure("retry values must be exactly eight bytes in size",
                                         static_cast<int>(a_request.commandSize));
        return m_isNetworkScanner ? OS_STS_SUCCESS : status;
    }
    std::atomic<uint64_t>& retry = m_settings[a_request.row.pipe].retry;
    retry = a_request.command == nullptr ? 0 : OsReadLittleEndian<uint64_t>(a_request.command);
    // A request without a command restores the default number of attempts for a transfer. For a
    // network scanner, it also sets the time-out of the pipe to the configured value.
    if (a_request.command == nullptr && m_isNetworkScanner) {
        m_settings[a_request.row.pipe].timeout = static_cast<unsigned>(
            COsCfg::GetLong(OS_CFGTAG_FORCE_NET_TIMEOUT_LOCK_IN_READ, 10'000));
    }
    if (a_request.data != nullptr) {
        OsWriteLittleEndian<uint64_t>(a_request.data, retry);
    }
    *a_transferred = 8;
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::GetChunkSize(const IoctlRequest& a_request, unsigned* a_chunkSize)
{
    constexpr unsigned packetSizeIsMeant = 63; // a buffer of this size requests the packet size
    if (a_request.data == nullptr) {
        *a_chunkSize = a_request.dataSize;
        return OS_STS_SUCCESS;
    }
    OsGuard guard(m_lock);
    if (a_request.row.code == OS_USBIOCTL_GETCHUNKSIZEBULKOUT &&
        a_request.dataSize == packetSizeIsMeant) {
        // These are the largest bulk packets for each USB speed, for example 512 bytes for USB
        // 2.0. A network scanner has no such packets and gets 0.
        const int speed = m_scannerInfo.device.speed;
        const unsigned size = IsNetworkScanner()          ? 0
                              : speed <= OS_USBVERSION_11 ? 64
                              : speed == OS_USBVERSION_20 ? 512
                                                          : 1024;
        OsWriteLittleEndian<uint32_t>(a_request.data, size);
        return OS_STS_SUCCESS;
    }
    // Determined while m_lock is held, because it comes from m_scannerInfo. The lock isn't needed
    // for m_maxChunkSize, which is atomic.
    const unsigned control = IsNetworkScanner() ? 4096 : m_scannerInfo.u32MaxCtrlXfer;
    guard.Unlock();
    // Pipes other than control and interrupt get the limit that Ioctl enforces.
    const unsigned size = a_request.row.pipe == OS_USBPIPE_CONTROL     ? control
                          : a_request.row.pipe == OS_USBPIPE_INTERRUPT ? 8
                                                                       : m_maxChunkSize.load();
    if (a_request.dataSize != 4 && a_request.dataSize != 8) {
        return LogFailure("getchunksize data return must be 4 or 8 bytes in size",
                          static_cast<int>(a_request.dataSize));
    }
    // Clears the upper half of an 8-byte buffer, so that the caller reads the same number with
    // either width. 2 MiB becomes 00 00 20 00, followed by four zero bytes if there is room.
    std::memset(a_request.data, 0, a_request.dataSize);
    OsWriteLittleEndian<uint32_t>(a_request.data, size);
    *a_chunkSize = a_request.dataSize;
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::GetDeviceInfo(const IoctlRequest& a_request, unsigned* a_transferred)
{
    // Reported when the caller asks for the size without a buffer. It is a fixed suggestion and
    // not the length of the current text.
    constexpr unsigned enough = 8192;
    if (a_request.data == nullptr || a_request.dataSize == 0) {
        *a_transferred = enough;
        return OS_STS_SUCCESS;
    }
    OsGuard guard(m_lock);
    // Works on a copy, so the lock isn't held while the text is created.
    OsUsbFind device = m_scannerInfo.device;
    guard.Unlock();
    device.complete = true;
    std::string text = COsDeviceList::CreateDeviceList(device);
    // Keeps the line break and removes one tab after it: "a\n\tb" becomes "a\nb". The search
    // continues behind the line break, so a second tab would stay.
    for (size_t at = text.find("\n\t"); at != std::string::npos; at = text.find("\n\t", at + 1)) {
        text.erase(at + 1, 1); // removes the indentation inside a list
    }
    // The count includes the terminating null character, so a text of 100 characters gives 101. If
    // copying fails, the count is 0.
    const EOSSTS status =
        OsStrCopyToBuffer(reinterpret_cast<char*>(a_request.data), a_request.dataSize, text);
    *a_transferred = status == OS_STS_SUCCESS ? static_cast<unsigned>(text.size() + 1) : 0;
    return status;
}

// Resets the interface of a USB scanner that hangs. Does nothing if a_request.command isn't the
// single byte 1.
EOSSTS COsUsbImpl::Reset(const IoctlRequest& a_request)
{
    const bool isMeant =
        a_request.command != nullptr && a_request.commandSize == 1 && a_request.command[0] == 1;
    const PortInUseScope use(*this);
    if (isMeant && !m_isNetworkScanner && use.port != nullptr) {
        OS_LOG_ERROR("usb>>> IOCTL_RESET_PIPE is running for the scanlld...");
        // The cast requires that the port of a scanner that isn't a network scanner is an
        // OsUsbCable. The scope keeps the port in use during the reset.
        static_cast<OsUsbCable&>(*use.port).ResetInterface();
    }
    return OS_STS_SUCCESS;
}

// Without this, a mark from an old port would make the next transfer on a new one fail as
// disconnected.
void COsUsbImpl::ForgetUnreadData()
{
    for (PipeSettings& pipe : m_settings) {
        pipe.portWithUnreadData = 0;
    }
}

// Without a port, the general default applies instead of the value for the pipe.
unsigned COsUsbImpl::GetDefaultTimeoutMs(EOSUSBPIPE a_pipe)
{
    const std::shared_ptr<OsUsbPort> port = GetPort();
    return port == nullptr ? OsUsbPort::ms_defaultTimeoutMs : port->Timeout(a_pipe);
}

// Returns the configured size of chunks, or 0. Small sizes are increased: any user can configure
// them, and the log shows the first bytes of each chunk. With small chunks, all users could read
// complete pages there.
static long GetConfiguredChunkSize(EOSCFGTAG a_tag)
{
    constexpr long minimum = 0x4000;
    // The mask keeps the result from being negative: -1 becomes 2147483647.
    const long size = COsCfg::GetLong(a_tag, 0) & INT32_MAX;
    // 0 means not configured and must stay 0, so that the caller chooses a size. A configured 1000
    // becomes 16384.
    return size == 0 ? 0 : std::max(size, minimum);
}

void COsUsbImpl::CalculateMaxChunkSize()
{
    constexpr unsigned kib = 1024;
    long chunk = 0;
    if (IsNetworkScanner()) {
        chunk = GetConfiguredChunkSize(OS_CFGTAG_FORCE_MAX_CHUNK_SOCKET);
        constexpr long isExact = 0x08000000; // don't adapt the size to the buffer of the socket
        const std::shared_ptr<OsUsbPort> port = GetPort();
        if ((chunk & isExact) == 0 && port != nullptr) {
            // Without a configured size, 1 MiB is proposed. The answer of the port replaces the
            // proposal.
            chunk =
                port->NegotiateTransferSize(chunk == 0 ? 1024 * kib : static_cast<unsigned>(chunk));
        }
    } else {
        const bool hasBothSides = m_pipes[OS_USBPIPE_IMAGEFRONT].endpoint != 0 &&
                                  m_pipes[OS_USBPIPE_IMAGEREAR].endpoint != 0;
        chunk = GetConfiguredChunkSize(OS_CFGTAG_FORCE_MAX_CHUNK_USB);
        // A configured size wins over the speed. Otherwise slow connections get 256 KiB, and
        // faster ones 4 MiB, or 2 MiB if front and rear images have their own endpoints.
        chunk = chunk != 0                                       ? chunk
                : m_scannerInfo.device.speed <= OS_USBVERSION_11 ? 256 * kib
                : hasBothSides                                   ? 2048 * kib
                                                                 : 4096 * kib;
    }
    OS_LOG_DEBUG("usb>>> chunk size...%ld", chunk);
    m_maxChunkSize = static_cast<unsigned>(chunk);
    // GetDeviceInfo copies this record, so it has to change together with m_maxChunkSize.
    m_scannerInfo.device.sizetMaxChunkSize = m_maxChunkSize;
}
