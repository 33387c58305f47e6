// Prints the vendor and product identifiers of the USB devices, for scripts and installers:
//     brevant ["VENDOR,PRODUCT;VENDOR,PRODUCT..."]
// The argument restricts the output to these devices. Its numbers are hexadecimal, those in the
// output are decimal.

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <sched.h>
#include <string>
#include <string_view>
#include <vector>

#include "openusb/openusb.h"

namespace {

constexpr std::string_view s_end = "@END@";
constexpr size_t s_outputSize = 1024;
constexpr size_t s_maximumPairs = 32;

struct UsbIds {
    uint16_t vendor;
    uint16_t product;
    bool operator==(const UsbIds&) const = default;
};

bool s_isDebugging = false;

// Prints a line to stderr. The line ends with CR LF, as the scripts that read the output expect.
template <class... Args>
void PrintLine(const char* a_format, Args... a_args)
{
    fprintf(stderr, a_format, a_args...);
    fputs("\r\n", stderr);
    fflush(stderr);
}
template <class... Args>
void Debug(const char* a_format, Args... a_args)
{
    if (s_isDebugging) {
        PrintLine(a_format, a_args...);
    }
}

bool IsEnvironmentFlagSet(const char* a_name)
{
    const char* const value = getenv(a_name);
    return value != nullptr && strcmp(value, "0") != 0;
}

uint16_t ParseHex(std::string_view a_digits)
{
    return static_cast<uint16_t>(strtoul(std::string(a_digits).c_str(), nullptr, 16));
}

std::vector<UsbIds> ParseFilter(const char* a_text)
{
    std::vector<UsbIds> filter;
    std::string_view rest = a_text;
    while (!rest.empty() && filter.size() < s_maximumPairs) {
        if (rest.front() == ';') {
            rest.remove_prefix(1);
        }
        const std::string_view pair = rest.substr(0, rest.find(';'));
        const size_t comma = pair.find(',');
        if (comma == std::string_view::npos) {
            PrintLine("brevant>>> discarding pair...<%s>", a_text);
        } else {
            filter.push_back({ParseHex(pair.substr(0, comma)), ParseHex(pair.substr(comma + 1))});
        }
        rest.remove_prefix(pair.size());
    }
    return filter;
}

// The library libopenusb.so. The destructor closes an open library only if a_unloadsLibrary is
// true. Closing could hang, and would then block an installer that runs this program.
class OpenUsb {
public:
    explicit OpenUsb(bool a_unloadsLibrary) : m_unloadsLibrary(a_unloadsLibrary) {}
    ~OpenUsb()
    {
        if (m_isOpen && m_unloadsLibrary) {
            m_fini(m_handle);
        }
        if (m_library != nullptr && (m_unloadsLibrary || !m_isOpen)) {
            dlclose(m_library);
        }
    }
    OpenUsb(const OpenUsb&) = delete;
    OpenUsb& operator=(const OpenUsb&) = delete;

    bool Open()
    {
        m_library = dlopen("/usr/local/lib/libopenusb.so", RTLD_LAZY);
        if (m_library == nullptr) {
            Debug("brevant>>> dlopen failed...");
            return false;
        }
        if (!Find("openusb_init", m_init) || !Find("openusb_fini", m_fini) ||
            !Find("openusb_free_devid_list", m_freeList) ||
            !Find("openusb_get_devids_by_bus", m_getList) ||
            !Find("openusb_parse_device_desc", m_describe)) {
            Debug("brevant>>> dlsym failed...");
            return false;
        }
        m_isOpen = m_init(0, &m_handle) == OPENUSB_SUCCESS;
        if (!m_isOpen) {
            Debug("brevant>>> openusb_init failed...");
        }
        return m_isOpen;
    }

    // Calls a_use with the identifiers of each device. Returns false if the devices can't be
    // listed.
    template <class Use>
    bool ForEachDevice(Use a_use)
    {
        openusb_devid_t* list = nullptr;
        uint32_t count = 0;
        if (m_getList(m_handle, 0, &list, &count) != OPENUSB_SUCCESS) {
            Debug("brevant>>> openusb_get_devids_by_bus failed...");
            return false;
        }
        Debug("brevant>>> u32NumDevices=%u (before)", count);
        for (uint32_t i = 0; i < count; ++i) {
            usb_device_desc device = {};
            if (m_describe(m_handle, list[i], nullptr, 0, &device) != OPENUSB_SUCCESS) {
                PrintLine("brevant>>> openusb_parse_device_desc failed...");
                continue;
            }
            Debug("%u>>> 0x%04x/0x%04x", i, device.idVendor, device.idProduct);
            a_use(UsbIds{device.idVendor, device.idProduct});
        }
        if (list != nullptr) {
            m_freeList(list);
        }
        return true;
    }

private:
    template <class Function>
    bool Find(const char* a_name, Function& a_function)
    {
        a_function = reinterpret_cast<Function>(dlsym(m_library, a_name));
        return a_function != nullptr;
    }

    const bool m_unloadsLibrary;
    bool m_isOpen = false;
    void* m_library = nullptr;
    openusb_handle_t m_handle = 0;
    decltype(&openusb_init) m_init = nullptr;
    decltype(&openusb_fini) m_fini = nullptr;
    decltype(&openusb_free_devid_list) m_freeList = nullptr;
    decltype(&openusb_get_devids_by_bus) m_getList = nullptr;
    decltype(&openusb_parse_device_desc) m_describe = nullptr;
};

// Adds the identifiers of the devices to a_output. Returns false if the devices can't be listed.
bool ListDevices(const std::vector<UsbIds>& a_filter, bool a_unloadsLibrary, std::string& a_output)
{
    OpenUsb usb(a_unloadsLibrary);
    unsigned kept = 0;
    const auto add = [&](const UsbIds& a_device) {
        if (a_device.vendor == 0 || a_device.product == 0 ||
            (!a_filter.empty() && std::ranges::count(a_filter, a_device) == 0)) {
            return;
        }
        const std::string entry =
            std::to_string(a_device.vendor) + ',' + std::to_string(a_device.product) + ' ';
        if (a_output.size() + entry.size() + s_end.size() < s_outputSize) {
            a_output += entry;
            kept++;
        }
    };
    if (!usb.Open() || !usb.ForEachDevice(add)) {
        return false;
    }
    Debug("brevant>>> u32NumDevices=%u (after)", kept);
    return true;
}

// Restricts this process to the first processor, because some USB libraries rely on that.
void BindToFirstProcessor()
{
    cpu_set_t first;
    CPU_ZERO(&first);
    CPU_SET(0, &first);
    const int result = sched_setaffinity(0, sizeof first, &first);
    if (result != 0) {
        Debug("brevant>>> sched_setaffinity failed (wer're going to keep going)...%d", result);
    }
    sched_yield();
}

} // namespace

int main(int a_count, char** a_arguments)
{
    s_isDebugging = IsEnvironmentFlagSet("TAV_DEBUG");
    Debug("brevant>>> debugger is on...");
    const bool isFiltered = a_count > 1;
    std::vector<UsbIds> filter;
    if (isFiltered) {
        Debug("brevant>>> filtering...<%s>", a_arguments[1]);
        filter = ParseFilter(a_arguments[1]);
    }
    const bool cleansUp = IsEnvironmentFlagSet("TAV_BREVANT_CLEANUP");
    if (cleansUp) {
        PrintLine("brevant>>> cleanup is on...");
    }
    BindToFirstProcessor();

    std::string output;
    const bool isListed = ListDevices(filter, cleansUp, output);
    const bool isNothing = output.empty();
    output += s_end;
    fwrite(output.data(), 1, output.size(), stdout);
    fflush(stdout);
    return isListed && !(isFiltered && isNothing) ? EXIT_SUCCESS : EXIT_FAILURE;
}
