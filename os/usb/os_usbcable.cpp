// OsUsbCable: transfers over USB. Large transfers are split into parts. Any thread can cancel them.

#include "os/usb/os_usbcable.h"

#include <algorithm>

#include "os/base/os_bytes.h"
#include "os/usb/os_usbdescriptors.h"

OsUsbCable::~OsUsbCable()
{
    if (m_device != 0) {
        OS_LOG_DEBUG("usb>>> CloseDevice=%llu", static_cast<unsigned long long>(m_device));
        m_usb.openusb_close_device(m_device);
    }
}

// Called by OpenUSB when a transfer has ended. The calling thread handles all transfers, so this
// function must not block.
int32_t OsUsbCable::OnTransferEnded(openusb_request_handle* a_request)
{
    Pipe& pipe = *static_cast<Pipe*>(a_request->arg);
    const OsGuard guard(pipe.lock);
    pipe.hasEnded = true;
    pipe.ended.NotifyAll();
    return 0;
}

// A running transfer, which uses the caller's buffer. The destructor ends the transfer, so that the
// caller can free the buffer.
class OsUsbCable::RunningTransfer {
public:
    RunningTransfer(const COpenUsb& a_usb, Pipe& a_pipe) : m_usb(a_usb), m_pipe(a_pipe) {}
    ~RunningTransfer()
    {
        const OsBlockCancelScope whole;
        const OsGuard guard(m_pipe.lock);
        if (!m_pipe.hasEnded) {
            m_usb.openusb_abort(&m_pipe.request);
            Wait();
        }
    }
    RunningTransfer(const RunningTransfer&) = delete;
    RunningTransfer& operator=(const RunningTransfer&) = delete;

    void WaitForEnd()
    {
        const OsGuard guard(m_pipe.lock);
        Wait();
    }

private:
    void Wait() OS_REQUIRES(m_pipe.lock)
    {
        while (!m_pipe.hasEnded) {
            m_pipe.ended.Wait(m_pipe.lock);
        }
    }

    const COpenUsb& m_usb;
    Pipe& m_pipe;
};

EOSSTS OsUsbCable::Run(Pipe& a_pipe, const openusb_request_result& a_result)
{
    const auto isCancelled = [&] { return a_pipe.isCancelled || m_isEnding; };
    if (isCancelled()) {
        return OS_STS_CANCELLED;
    }
    {
        const OsGuard guard(a_pipe.lock);
        a_pipe.hasEnded = false;
    }
    int32_t result = m_usb.openusb_xfer_aio(&a_pipe.request);
    if (result == OPENUSB_SUCCESS) {
        RunningTransfer transfer(m_usb, a_pipe);
        // Cancel has no effect before the transfer is started, so check again whether it was
        // called.
        if (isCancelled()) {
            m_usb.openusb_abort(&a_pipe.request);
        }
        transfer.WaitForEnd();
        result = a_result.status;
    } else {
        const OsGuard guard(a_pipe.lock);
        a_pipe.hasEnded = true;
        if (result != OPENUSB_UNKNOWN_DEVICE && result != OPENUSB_IO_CANCELED) {
            return OsLogUsbError(m_usb, "openusb_xfer_aio", result);
        }
    }
    switch (result) {
    case OPENUSB_SUCCESS:
        return OS_STS_SUCCESS;
    case OPENUSB_IO_TIMEOUT:
        return OS_STS_TIMEOUT;
    case OPENUSB_IO_CANCELED:
        return OS_STS_CANCELLED;
    case OPENUSB_UNKNOWN_DEVICE:
        return OS_STS_DISCONNECTED;
    case OPENUSB_IO_STALL:
        if (a_pipe.request.type == USB_TYPE_CONTROL) {
            // The scanner has refused the request, but it is still connected.
            return OsLogUsbError(m_usb, "control transfer", result);
        }
        [[fallthrough]];
    default:
        OS_LOG_ERROR("Unhandled IO Status: %d (we're going to report it as offline)", result);
        return OS_STS_DISCONNECTED;
    }
}

EOSSTS OsUsbCable::TransferChunk(Pipe& a_pipe, uint8_t* a_data, unsigned a_size,
                                 unsigned* a_transferred, unsigned a_timeoutMs)
{
    const auto run = [&](auto& a_request, auto*& a_place) {
        a_request.payload = a_data;
        a_request.length = a_size;
        a_request.timeout = a_timeoutMs == 0 ? UINT32_MAX : a_timeoutMs;
        a_place = &a_request;
        const EOSSTS status = Run(a_pipe, a_request.result);
        *a_transferred = a_request.result.transferred_bytes;
        return status;
    };
    if (a_pipe.isInterrupt) {
        openusb_intr_request request = {};
        return run(request, a_pipe.request.req.intr);
    }
    openusb_bulk_request request = {};
    return run(request, a_pipe.request.req.bulk);
}

// Transfers a_size bytes, or fewer if the device sends or accepts no more. From an interrupt pipe,
// reads only one event, because a larger transfer would wait for the next event.
EOSSTS OsUsbCable::Transfer(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size,
                            unsigned* a_transferred, unsigned a_timeoutMs)
{
    Pipe& pipe = m_pipes[a_pipe];
    *a_transferred = 0;
    pipe.isCancelled = false;
    if (pipe.endpoint == 0) {
        OS_LOG_ERROR("usb>>> the device has no pipe %d...", a_pipe);
        return OS_STS_FAILED;
    }
    constexpr unsigned event = 8; // bytes
    a_size = pipe.isInterrupt ? std::min(a_size, event) : a_size;
    for (;;) {
        const unsigned chunk = std::min(a_size - *a_transferred, m_maxTransferSize);
        unsigned moved = 0;
        const EOSSTS status =
            TransferChunk(pipe, a_data + *a_transferred, chunk, &moved, a_timeoutMs);
        *a_transferred += moved;
        if (status != OS_STS_SUCCESS || moved < chunk || *a_transferred >= a_size) {
            return status;
        }
    }
}

EOSSTS OsUsbCable::Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                        unsigned a_timeoutMs, bool)
{
    return Transfer(a_pipe, a_data, a_size, a_read, a_timeoutMs);
}

// Writes data. After a time-out, continues with the remaining data, with three attempts in total.
EOSSTS OsUsbCable::Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size,
                         unsigned* a_written, unsigned a_timeoutMs)
{
    EOSSTS status = OS_STS_TIMEOUT;
    *a_written = 0;
    for (int attempt = 0; status == OS_STS_TIMEOUT && attempt < 3; ++attempt) {
        unsigned written = 0;
        status = Transfer(a_pipe, const_cast<uint8_t*>(a_data) + *a_written, a_size - *a_written,
                          &written, a_timeoutMs);
        *a_written += written;
    }
    return status;
}

EOSSTS OsUsbCable::Control(const uint8_t* a_setup, uint8_t* a_data, unsigned* a_transferred,
                           unsigned a_timeoutMs)
{
    openusb_ctrl_request request = {};
    request.setup = {a_setup[0], a_setup[1], OsReadLittleEndian<uint16_t>(a_setup + 2),
                     OsReadLittleEndian<uint16_t>(a_setup + 4)};
    request.payload = a_data;
    request.length = OsReadLittleEndian<uint16_t>(a_setup + 6);
    request.timeout = a_timeoutMs == 0 ? UINT32_MAX : a_timeoutMs;
    // A request that is too large is only logged, because the device may accept it anyway.
    if (m_maxControlSize != 0 && request.length > m_maxControlSize) {
        OS_LOG_ERROR("usb>>> Control endpoint request must be less than %u (is %u) bytes",
                     m_maxControlSize, request.length);
    }
    Pipe& pipe = m_pipes[OS_USBPIPE_CONTROL];
    pipe.isCancelled = false;
    pipe.request.req.ctrl = &request;
    const EOSSTS status = Run(pipe, request.result);
    *a_transferred = request.result.transferred_bytes;
    return status;
}

void OsUsbCable::Cancel(EOSUSBPIPE a_pipe)
{
    m_pipes[a_pipe].isCancelled = true;
    m_usb.openusb_abort(&m_pipes[a_pipe].request);
}

void OsUsbCable::CancelAllTransfers()
{
    m_isEnding = true;
    for (Pipe& pipe : m_pipes) {
        m_usb.openusb_abort(&pipe.request);
    }
}
