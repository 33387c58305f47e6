// Benchmarks of the USB transport, compared with libusb and lsusb. They are a separate program,
// because the library that simulates the USB devices must be loaded before all others (LD_PRELOAD).

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <libusb-1.0/libusb.h>
#include <memory>
#include <unistd.h>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/usb/os_cosusb.h"
#include "tests/openusb/fake_scanner.h"
#include "tests/support/running_services.h"

namespace {

constexpr unsigned s_requestBytes = 64 * 1024;
constexpr unsigned s_requests = 256 * 1024 * 1024 / s_requestBytes;

constexpr const char* s_devices =
    "<devicelist><device><group>models</group><devicetype>adf</devicetype><model>tav100</model>"
    "<usb><vid>0x1209</vid><pid>0x0001</pid></usb></device></devicelist>";

template <class Work>
double MeasureSeconds(Work a_work)
{
    const auto begin = std::chrono::steady_clock::now();
    a_work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

void ExitUnless(bool a_isTrue, const char* a_what)
{
    if (!a_isTrue) {
        fprintf(stderr, "%s\n", a_what);
        exit(EXIT_FAILURE);
    }
}

// Reads into a_buffer by calling libusb directly. Like the transport, reads a_pieceBytes bytes at a
// time. Returns the duration in seconds.
double ReadDirectly(std::vector<uint8_t>& a_buffer, int a_pieceBytes)
{
    libusb_context* context = nullptr;
    libusb_init(&context);
    libusb_device_handle* const device = libusb_open_device_with_vid_pid(context, 0x1209, 1);
    ExitUnless(device != nullptr && libusb_claim_interface(device, 0) == 0, "no device for libusb");
    const double seconds = MeasureSeconds([&] {
        for (unsigned i = 0; i < s_requests; ++i) {
            for (int done = 0; done < static_cast<int>(s_requestBytes); done += a_pieceBytes) {
                int read = 0;
                libusb_bulk_transfer(device, 0x81, &a_buffer[done], a_pieceBytes, &read, 0);
                ExitUnless(read == a_pieceBytes, "libusb read less");
            }
        }
    });
    libusb_release_interface(device, 0);
    libusb_close(device);
    libusb_exit(context);
    return seconds;
}

double ReadThroughTransport(std::vector<uint8_t>& a_buffer)
{
    COsUsb usb;
    OsUsbFind found;
    OsUsbOpen request = {};
    request.configuration = 1;
    request.pipes[0] = {OS_USBPIPE_BULKIN, 1, 0, ""};
    request.pvHandle = &found;
    ExitUnless(usb.Init(OS_USBWIRE_USB, s_devices, nullptr, nullptr) == OS_STS_SUCCESS &&
                   usb.FindFirstConnected(&found, nullptr) == OS_STS_SUCCESS &&
                   usb.OpenAndLock(&request, true) == OS_STS_SUCCESS,
               "no device for the transport");
    return MeasureSeconds([&] {
        for (unsigned i = 0; i < s_requests; ++i) {
            unsigned read = 0;
            std::ignore = usb.Ioctl(OS_USBIOCTL_BULKIN, nullptr, 0, a_buffer.data(), s_requestBytes,
                                    &read, 0);
            ExitUnless(read == s_requestBytes, "the transport read less");
        }
    });
}

void CompareReadSpeed(FakeUsbBus& a_bus)
{
    FakeUsbScanner scanner(a_bus);
    scanner.Plug();
    scanner.SendForever('s');
    std::vector<uint8_t> buffer(s_requestBytes);
    for (const char* const limit : {"1", "0"}) {
        std::ignore = g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_OPEN_USB16K, limit);
        const int piece = *limit == '1' ? 16 * 1024 : static_cast<int>(s_requestBytes);
        const double ours = ReadThroughTransport(buffer);
        const double theirs = ReadDirectly(buffer, piece);
        printf("256 MiB in pieces of %d KiB: COsUsb %.2f s, libusb %.2f s, %.2f times\n",
               piece / 1024, ours, theirs, ours / theirs);
    }
}

void CompareSearchSpeed(FakeUsbBus& a_bus)
{
    std::vector<std::unique_ptr<FakeUsbScanner>> devices;
    for (int i = 0; i < 64; ++i) {
        const uint16_t product = i % 8 == 0 ? 1 : 2;
        devices.push_back(std::make_unique<FakeUsbScanner>(
            a_bus, FakeUsbScanner::Properties{.product = product, .descriptors = ""}));
        devices.back()->Plug();
    }
    const double ours = MeasureSeconds([] {
        COsUsb usb;
        OsUsbFind found;
        int count = 0;
        std::ignore = usb.Init(OS_USBWIRE_USB, s_devices, nullptr, nullptr);
        for (EOSSTS status = usb.FindFirstConnected(&found, nullptr); status == OS_STS_SUCCESS;
             status = usb.FindNextConnected(&found, nullptr)) {
            count++;
        }
        ExitUnless(count == 8, "the transport doesn't find 8 scanners");
    });
    const double theirs = MeasureSeconds(
        [] { ExitUnless(system("/usr/bin/lsusb -v >/dev/null 2>&1") == 0, "lsusb failed"); });
    printf("8 scanners among 64 devices: COsUsb %.1f ms, lsusb -v %.1f ms\n", ours * 1e3,
           theirs * 1e3);
}

} // namespace

int main(int, char** a_arguments)
{
    if (getenv("LD_PRELOAD") == nullptr) {
        setenv("LD_PRELOAD", USB_TESTS_PRELOAD, 1);
        execv("/proc/self/exe", a_arguments);
        return EXIT_FAILURE;
    }
    FakeUsbBus bus;
    const RunningServices services;
    CompareSearchSpeed(bus);
    CompareReadSpeed(bus);
    return EXIT_SUCCESS;
}
