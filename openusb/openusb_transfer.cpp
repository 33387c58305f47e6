// libopenusb: transfers.

#include <algorithm>
#include <vector>

#include "openusb/openusb_inside.h"

namespace {

// Members that all types of requests have in common.
struct TransferRequest {
    uint8_t* payload;
    uint32_t length;
    uint32_t timeout;
    openusb_request_result* result;
};

template <class T>
TransferRequest ToRequest(T& a_request)
{
    return {a_request.payload, a_request.length, a_request.timeout, &a_request.result};
}

TransferRequest GetRequest(const openusb_request_handle& a_handle)
{
    switch (a_handle.type) {
    case USB_TYPE_CONTROL:
        return ToRequest(*a_handle.req.ctrl);
    case USB_TYPE_INTERRUPT:
        return ToRequest(*a_handle.req.intr);
    default:
        return ToRequest(*a_handle.req.bulk);
    }
}

int32_t ToTransferResult(libusb_transfer_status a_status)
{
    switch (a_status) {
    case LIBUSB_TRANSFER_COMPLETED:
        return OPENUSB_SUCCESS;
    case LIBUSB_TRANSFER_TIMED_OUT:
        return OPENUSB_IO_TIMEOUT;
    case LIBUSB_TRANSFER_CANCELLED:
        return OPENUSB_IO_CANCELED;
    case LIBUSB_TRANSFER_STALL:
        return OPENUSB_IO_STALL;
    case LIBUSB_TRANSFER_NO_DEVICE:
        return OPENUSB_UNKNOWN_DEVICE;
    case LIBUSB_TRANSFER_OVERFLOW:
        return OPENUSB_IO_DATA_OVERRUN;
    default:
        return OPENUSB_PLATFORM_FAILURE;
    }
}

} // namespace

struct OpenDevice::PendingTransfer {
    OpenDevice& device;
    openusb_request_handle& request;
    bool* hasEnded;    // set to true when the transfer ends; null if no caller waits for this
    unsigned releases; // Interface::releases at the start of the transfer
    libusb_transfer* transfer;
    std::vector<uint8_t> control; // the setup packet and the data of a control transfer

    ~PendingTransfer() { libusb_free_transfer(transfer); }
};

uint32_t OpenDevice::GetTimeoutMs(openusb_transfer_type a_type, uint32_t a_requestedMs) const
{
    const uint32_t timeout =
        a_requestedMs != 0 ? a_requestedMs : m_library->defaultTimeoutsMs[a_type].load();
    return timeout == UINT32_MAX ? 0 : timeout;
}

void OpenDevice::SetInterfaceReleased(uint8_t a_interface)
{
    const std::lock_guard guard(m_lock); // so that no transfer starts between the two changes
    ++interfaces[a_interface].releases;
    interfaces[a_interface].isClaimed = false;
}

int32_t OpenDevice::Transfer(openusb_request_handle& a_request, bool a_waitsForEnd)
{
    if (a_request.type < USB_TYPE_CONTROL || a_request.type > USB_TYPE_BULK ||
        a_request.interface >= ms_interfaces) {
        return OPENUSB_BADARG;
    }
    const TransferRequest request = GetRequest(a_request);
    const int length = static_cast<int>(request.length);
    if (length < 0 || (a_request.type == USB_TYPE_CONTROL && length > UINT16_MAX)) {
        return OPENUSB_BADARG;
    }
    bool hasEnded = false;
    std::unique_ptr<PendingTransfer> running(new PendingTransfer{
        .device = *this,
        .request = a_request,
        .hasEnded = a_waitsForEnd ? &hasEnded : nullptr,
        .releases = interfaces[a_request.interface].releases,
        .transfer = libusb_alloc_transfer(0),
        .control = {},
    });
    libusb_transfer* const transfer = running->transfer;
    if (transfer == nullptr) {
        return OPENUSB_NO_RESOURCES;
    }
    const uint32_t timeout = GetTimeoutMs(a_request.type, request.timeout);
    if (a_request.type == USB_TYPE_CONTROL) {
        const openusb_ctrl_setup& setup = a_request.req.ctrl->setup;
        running->control.resize(LIBUSB_CONTROL_SETUP_SIZE + request.length);
        libusb_fill_control_setup(running->control.data(), setup.bmRequestType, setup.bRequest,
                                  setup.wValue, setup.wIndex,
                                  static_cast<uint16_t>(request.length));
        std::copy_n(request.payload, request.length,
                    running->control.data() + LIBUSB_CONTROL_SETUP_SIZE);
        libusb_fill_control_transfer(transfer, m_handle, running->control.data(), OnTransferEnded,
                                     running.get(), timeout);
    } else {
        libusb_fill_bulk_transfer(transfer, m_handle, a_request.endpoint, request.payload, length,
                                  OnTransferEnded, running.get(), timeout);
        transfer->type = a_request.type == USB_TYPE_INTERRUPT ? LIBUSB_TRANSFER_TYPE_INTERRUPT
                                                              : LIBUSB_TRANSFER_TYPE_BULK;
    }

    // OnTransferEnded needs this lock, so it waits until this function has updated the members.
    std::unique_lock guard(m_lock);
    if (m_isClosing) {
        return OPENUSB_INVALID_HANDLE;
    }
    // Refuse interrupt transfers on a released interface, because Linux would claim the interface
    // again.
    if (const Interface& interface = interfaces[a_request.interface];
        a_request.type == USB_TYPE_INTERRUPT && interface.releases > 0 && !interface.isClaimed) {
        return OPENUSB_IO_CANCELED;
    }
    // Add the transfer to the map before it is submitted, because adding it can fail for lack of
    // memory.
    m_running[&a_request] = transfer;
    const int32_t result = ToOpenUsbResult(libusb_submit_transfer(transfer));
    if (result != OPENUSB_SUCCESS) {
        m_running.erase(&a_request);
        return result;
    }
    running.release(); // OnTransferEnded deletes the object
    m_unfinished++;
    if (!a_waitsForEnd) {
        return OPENUSB_SUCCESS;
    }
    m_ended.wait(guard, [&] { return hasEnded; });
    return request.result->status;
}

// Called by libusb when a transfer has ended. The calling thread handles all transfers, so this
// function must not block.
void OpenDevice::OnTransferEnded(libusb_transfer* a_transfer)
{
    const std::unique_ptr<PendingTransfer> self(
        static_cast<PendingTransfer*>(a_transfer->user_data));
    OpenDevice& device = self->device;
    openusb_request_handle& handle = self->request;
    const TransferRequest request = GetRequest(handle);
    int32_t status = ToTransferResult(a_transfer->status);
    // When an interface is released, its transfers end with the same status as when the device is
    // unplugged. Report them as cancelled.
    if (status == OPENUSB_UNKNOWN_DEVICE &&
        self->releases != device.interfaces[handle.interface].releases) {
        status = OPENUSB_IO_CANCELED;
    }
    const auto length = static_cast<uint32_t>(a_transfer->actual_length);
    if (!self->control.empty() && (self->control[0] & LIBUSB_ENDPOINT_IN) != 0) {
        std::copy_n(self->control.data() + LIBUSB_CONTROL_SETUP_SIZE, length, request.payload);
    }
    *request.result = {status, length};

    std::unique_lock guard(device.m_lock);
    device.m_running.erase(&handle);
    if (self->hasEnded != nullptr) {
        *self->hasEnded = true;
    } else if (handle.cb != nullptr) {
        guard.unlock();
        handle.cb(&handle);
        guard.lock();
    }
    device.m_unfinished--;
    // Notify before the lock is released, because the device may be deleted immediately afterwards.
    device.m_ended.notify_all();
}

int32_t OpenDevice::Abort(const openusb_request_handle* a_request)
{
    const std::lock_guard guard(m_lock);
    const auto found = m_running.find(a_request);
    return found == m_running.end() ? OPENUSB_BADARG
                                    : ToOpenUsbResult(libusb_cancel_transfer(found->second));
}

void OpenDevice::CancelTransfersAndWait()
{
    std::unique_lock guard(m_lock);
    m_isClosing = true;
    for (const auto& [request, transfer] : m_running) {
        libusb_cancel_transfer(transfer);
    }
    m_ended.wait(guard, [this] { return m_unfinished == 0; });
}

int32_t openusb_xfer_aio(openusb_request_handle* a_request)
{
    const auto device = g_devices.Find(a_request->dev);
    return device == nullptr ? OPENUSB_INVALID_HANDLE : device->Transfer(*a_request, false);
}

int32_t openusb_xfer_wait(openusb_request_handle* a_request)
{
    const auto device = g_devices.Find(a_request->dev);
    return device == nullptr ? OPENUSB_INVALID_HANDLE : device->Transfer(*a_request, true);
}

int32_t openusb_abort(openusb_request_handle* a_request)
{
    const auto device = g_devices.Find(a_request->dev);
    return device == nullptr ? OPENUSB_BADARG : device->Abort(a_request);
}
