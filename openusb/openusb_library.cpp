// libopenusb: functions for the library itself and for the list of devices.

#include <algorithm>
#include <utility>

#include "openusb/openusb_inside.h"

HandleTable<OpenUsbLibrary>& g_libraries = *new HandleTable<OpenUsbLibrary>;

int32_t ToOpenUsbResult(int a_libusbError)
{
    switch (a_libusbError) {
    case LIBUSB_ERROR_INVALID_PARAM:
        return OPENUSB_BADARG;
    case LIBUSB_ERROR_ACCESS:
        return OPENUSB_INVALID_PERM;
    case LIBUSB_ERROR_NO_DEVICE:
        return OPENUSB_UNKNOWN_DEVICE;
    case LIBUSB_ERROR_NOT_FOUND:
        return OPENUSB_PARSE_ERROR;
    case LIBUSB_ERROR_BUSY:
        return OPENUSB_BUSY;
    case LIBUSB_ERROR_TIMEOUT:
        return OPENUSB_IO_TIMEOUT;
    case LIBUSB_ERROR_OVERFLOW:
        return OPENUSB_IO_DATA_OVERRUN;
    case LIBUSB_ERROR_PIPE:
        return OPENUSB_IO_STALL;
    case LIBUSB_ERROR_NO_MEM:
        return OPENUSB_NO_RESOURCES;
    case LIBUSB_ERROR_NOT_SUPPORTED:
        return OPENUSB_NOT_SUPPORTED;
    default:
        return a_libusbError < 0 ? OPENUSB_PLATFORM_FAILURE : OPENUSB_SUCCESS;
    }
}

OpenUsbLibrary::~OpenUsbLibrary()
{
    m_devices.clear();
    if (m_context != nullptr) {
        libusb_exit(m_context);
    }
}

int32_t OpenUsbLibrary::Init() { return ToOpenUsbResult(libusb_init(&m_context)); }

void OpenUsbLibrary::Start(openusb_handle_t a_handle)
{
    m_handle = a_handle;
    libusb_hotplug_register_callback(
        m_context, LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT, 0,
        LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY, OnHotplug,
        this, nullptr);
    m_transferThread = std::thread(&OpenUsbLibrary::RunTransferThread, this);
    m_hotplugThread = std::thread(&OpenUsbLibrary::RunHotplugThread, this);
}

void OpenUsbLibrary::Stop()
{
    {
        const std::lock_guard guard(m_lock);
        m_isEnding = true;
        m_changed.notify_all();
    }
    libusb_interrupt_event_handler(m_context);
    m_transferThread.join();
    m_hotplugThread.join();
}

void OpenUsbLibrary::RunTransferThread()
{
    while (!m_isEnding) {
        libusb_handle_events(m_context);
    }
}

int OpenUsbLibrary::OnHotplug(libusb_context*, libusb_device* a_device,
                              libusb_hotplug_event a_event, void* a_library)
{
    auto& self = *static_cast<OpenUsbLibrary*>(a_library);
    const auto event = a_event == LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED ? USB_ATTACH : USB_REMOVE;
    const std::lock_guard guard(self.m_lock);
    self.m_events.push_back({self.FindOrAddDevice(a_device), event});
    self.m_changed.notify_all();
    return 0;
}

void OpenUsbLibrary::RunHotplugThread()
{
    std::unique_lock guard(m_lock);
    for (;;) {
        m_changed.wait(guard, [this] { return m_isEnding || !m_events.empty(); });
        if (m_isEnding) {
            return;
        }
        const Event event = m_events.front();
        m_events.pop_front();
        const Callback callback = m_callbacks[event.event];
        if (callback.function != nullptr) {
            m_isCalling = true;
            guard.unlock();
            callback.function(m_handle, event.id, event.event, callback.argument);
            guard.lock();
            m_isCalling = false;
            m_changed.notify_all();
        }
        if (event.event == USB_REMOVE) {
            m_devices.erase(event.id);
        }
    }
}

void OpenUsbLibrary::SetEventCallback(openusb_event a_event, openusb_event_callback a_callback,
                                      void* a_argument)
{
    std::unique_lock guard(m_lock);
    m_callbacks[a_event] = {a_callback, a_argument};
    if (std::this_thread::get_id() != m_hotplugThread.get_id()) {
        m_changed.wait(guard, [this] { return !m_isCalling; });
    }
}

DeviceRef OpenUsbLibrary::Find(openusb_devid_t a_id)
{
    const std::lock_guard guard(m_lock);
    const auto found = m_devices.find(a_id);
    return DeviceRef(found == m_devices.end() ? nullptr : libusb_ref_device(found->second.get()));
}

openusb_devid_t OpenUsbLibrary::GetDeviceId(libusb_device* a_device)
{
    const std::lock_guard guard(m_lock);
    return FindOrAddDevice(a_device);
}

openusb_devid_t OpenUsbLibrary::FindOrAddDevice(libusb_device* a_device)
{
    const auto found = std::find_if(m_devices.begin(), m_devices.end(), [&](const auto& a_known) {
        return a_known.second.get() == a_device;
    });
    if (found != m_devices.end()) {
        return found->first;
    }
    m_devices[++m_lastId] = DeviceRef(libusb_ref_device(a_device));
    return m_lastId;
}

namespace {

void CallDebugCallback(openusb_debug_callback a_callback, openusb_handle_t a_handle,
                       const char* a_format, ...)
{
    va_list arguments;
    va_start(arguments, a_format);
    a_callback(a_handle, a_format, arguments);
    va_end(arguments);
}

// Passes a log message of libusb to the debug callback of the library. libusb reports only its
// context, so this function searches for the OpenUsbLibrary object that uses this context.
void LIBUSB_CALL OnLog(libusb_context* a_context, libusb_log_level, const char* a_text)
{
    const auto [handle, library] = g_libraries.FindIf(
        [&](const OpenUsbLibrary& a_library) { return a_library.GetContext() == a_context; });
    const openusb_debug_callback callback = library == nullptr ? nullptr : library->debug.load();
    if (callback != nullptr) {
        CallDebugCallback(callback, handle, "%s", a_text);
    }
}

} // namespace

int32_t openusb_init(uint32_t, openusb_handle_t* a_handle)
{
    const auto library = std::make_shared<OpenUsbLibrary>();
    const int32_t result = library->Init();
    if (result == OPENUSB_SUCCESS) {
        *a_handle = g_libraries.Add(library);
        library->Start(*a_handle);
    }
    return result;
}

void openusb_fini(openusb_handle_t a_handle)
{
    const auto library = g_libraries.Remove(a_handle);
    if (library == nullptr) {
        return;
    }
    const auto isOurs = [&](const OpenDevice& a_device) {
        return a_device.GetLibrary() == library.get();
    };
    while (const openusb_dev_handle_t device = g_devices.FindIf(isOurs).first) {
        openusb_close_device(device);
    }
    library->Stop();
}

void openusb_set_debug(openusb_handle_t a_handle, uint32_t a_level, uint32_t,
                       openusb_debug_callback a_callback)
{
    if (const auto library = g_libraries.Find(a_handle)) {
        library->debug = a_callback;
        const auto level = std::min<uint32_t>(a_level, LIBUSB_LOG_LEVEL_DEBUG);
        libusb_set_log_cb(library->GetContext(), OnLog, LIBUSB_LOG_CB_CONTEXT);
        libusb_set_option(library->GetContext(), LIBUSB_OPTION_LOG_LEVEL, static_cast<int>(level));
    }
}

const char* openusb_strerror(int32_t a_result)
{
    static constexpr std::pair<int32_t, const char*> texts[] = {
        {OPENUSB_SUCCESS, "Success"},
        {OPENUSB_PLATFORM_FAILURE, "Platform failure"},
        {OPENUSB_NO_RESOURCES, "No resources"},
        {OPENUSB_NOT_SUPPORTED, "Not supported"},
        {OPENUSB_INVALID_PERM, "No permission"},
        {OPENUSB_BUSY, "Busy"},
        {OPENUSB_BADARG, "Bad argument"},
        {OPENUSB_PARSE_ERROR, "No such descriptor"},
        {OPENUSB_UNKNOWN_DEVICE, "Unknown device, or unplugged"},
        {OPENUSB_INVALID_HANDLE, "Invalid handle"},
        {OPENUSB_IO_STALL, "Endpoint stalled"},
        {OPENUSB_IO_DATA_OVERRUN, "Data overrun"},
        {OPENUSB_IO_TIMEOUT, "Time-out"},
        {OPENUSB_IO_CANCELED, "Cancelled"},
    };
    const auto* const found = std::find_if(
        std::begin(texts), std::end(texts),
        [&](const std::pair<int32_t, const char*>& a_row) { return a_row.first == a_result; });
    return found == std::end(texts) ? "Unknown error" : found->second;
}

int32_t openusb_set_event_callback(openusb_handle_t a_handle, openusb_event a_event,
                                   openusb_event_callback a_callback, void* a_argument)
{
    const auto library = g_libraries.Find(a_handle);
    if (library == nullptr) {
        return OPENUSB_INVALID_HANDLE;
    }
    if (a_event != USB_ATTACH && a_event != USB_REMOVE) {
        return OPENUSB_BADARG;
    }
    library->SetEventCallback(a_event, a_callback, a_argument);
    return OPENUSB_SUCCESS;
}

int32_t openusb_set_default_timeout(openusb_handle_t a_handle, openusb_transfer_type a_type,
                                    uint32_t a_ms)
{
    const auto library = g_libraries.Find(a_handle);
    if (library == nullptr) {
        return OPENUSB_INVALID_HANDLE;
    }
    for (int type = 0; type < USB_TYPE_LAST; ++type) {
        if (a_type == USB_TYPE_ALL || a_type == type) {
            library->defaultTimeoutsMs[type] = a_ms;
        }
    }
    return OPENUSB_SUCCESS;
}

int32_t openusb_get_devids_by_bus(openusb_handle_t a_handle, uint64_t a_bus,
                                  openusb_devid_t** a_ids, uint32_t* a_count)
{
    const auto library = g_libraries.Find(a_handle);
    if (library == nullptr) {
        return OPENUSB_INVALID_HANDLE;
    }
    libusb_device** devices = nullptr;
    const ssize_t count = libusb_get_device_list(library->GetContext(), &devices);
    if (count < 0) {
        return ToOpenUsbResult(static_cast<int>(count));
    }
    auto* const end = std::stable_partition(devices, devices + count, [&](libusb_device* a_device) {
        return a_bus == 0 || libusb_get_bus_number(a_device) == a_bus;
    });
    *a_count = static_cast<uint32_t>(end - devices);
    *a_ids = *a_count == 0 ? nullptr : new openusb_devid_t[*a_count];
    std::transform(devices, end, *a_ids,
                   [&](libusb_device* a_device) { return library->GetDeviceId(a_device); });
    libusb_free_device_list(devices, 1);
    return OPENUSB_SUCCESS;
}

void openusb_free_devid_list(openusb_devid_t* a_ids) { delete[] a_ids; }
