// Tests of transports in several processes. Each transport adds its device to a list that the other
// processes read. Only one transport at a time can lock a scanner.

#include <gtest/gtest.h>

#include <unistd.h>

#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"
#include "os/usb/os_cosusb.h"
#include "tests/simulator/device_library.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"

namespace {

constexpr const char* s_scannerWithFlatbed =
    "<device><group>models</group><model>tav100</model><devicefilename>scanner</devicefilename>"
    "<resourcedevicefilename>flat</resourcedevicefilename></device>";

// Opens a simulated scanner, which every process finds.
EOSSTS OpenSimulated(COsUsb& a_usb, COsFile* a_library = nullptr)
{
    constexpr const char* devices =
        "<devicelist><device><group>models</group><devicetype>adf</devicetype>"
        "<model>tav100</model><usb><vid>0x1209</vid><pid>0x0001</pid></usb></device></devicelist>";
    OsUsbFind device;
    EOSSTS status = a_usb.Init(OS_USBWIRE_USB, devices, "<simulation>true</simulation>", a_library);
    if (status == OS_STS_SUCCESS) {
        status = a_usb.FindFirstConnected(&device, "models");
    }
    OsUsbOpen request = {};
    request.pvHandle = &device;
    return status == OS_STS_SUCCESS ? a_usb.OpenAndLock(&request, true) : status;
}

// Forks a child process that runs until its input is closed.
EOSSTS ForkIdleChild()
{
    if (fork() == 0) {
        for (char c; read(STDIN_FILENO, &c, 1) > 0;) {
        }
        _exit(0);
    }
    return OS_STS_SUCCESS;
}

// Uses a device of the library a_args[0]. Each line of input is a command, and an empty line ends
// the process.
SECOND_PROCESS(UsbClient)
{
    OsServicesStart(nullptr);
    {
        COsResource config;
        std::ignore = config.Open(a_args[0].c_str(), "DEVICECONFIG");
        COsUsb usb(&config, "flat", "Morva flat", "0815");
        std::string line = "start";
        for (int c = 0; !line.empty() && c != EOF;) {
            const EOSSTS status = line == "flatbed" ? usb.PnpAdd(s_scannerWithFlatbed)
                                  : line == "open"  ? OpenSimulated(usb)
                                  : line == "fork"  ? ForkIdleChild()
                                                    : OS_STS_SUCCESS;
            std::puts(std::to_string(status).c_str());
            std::fflush(stdout);
            line.clear();
            while ((c = std::getchar()) != '\n' && c != EOF) {
                line += static_cast<char>(c);
            }
        }
    }
    OsServicesStop();
    return 0;
}

class UsbProcesses : public testing::Test {
protected:
    UsbProcesses()
    {
        std::string config =
            "<devdevicelist><devicelist>"
            "<device><group>models</group><model>untold</model>"
            "<devicefriendlyname>Morva untold</devicefriendlyname></device>"
            "<device><group>flatbed</group><devicetype>flatbedaccessory</devicetype>"
            "<model>flat</model><devicefriendlyname>Morva flat</devicefriendlyname>"
            "<usb><vid>0x1209</vid><pid>0x0002</pid></usb></device>"
            "</devicelist></devdevicelist>";
        TemporaryRoot::Write(m_library, "library");
        EXPECT_EQ(OS_STS_SUCCESS,
                  COsResource::Update(m_library.c_str(), "DEVICECONFIG", OS_RESOURCETYPE_TEXT,
                                      config.size(), config.data(), false, nullptr));
    }

    // Sends a command to the process, and returns the status that the process prints.
    static std::string SendCommand(SecondProcess& a_process, const std::string& a_what)
    {
        a_process.WriteLine(a_what);
        return a_process.ReadLine();
    }
    static void KillAndWait(SecondProcess& a_process)
    {
        a_process.Kill();
        a_process.WaitForExit();
    }

    RunningServices m_services;
    const std::string m_library = m_services.Tree().Path("device.so");
};

TEST_F(UsbProcesses, ListTheirDevices)
{
    COsUsb usb(nullptr, nullptr, nullptr, nullptr, true);
    EXPECT_EQ(OS_STS_FAILED, usb.PnpAdd(s_scannerWithFlatbed)) << "nothing was listed";
    EXPECT_EQ(OS_STS_FILENOTFOUND, usb.IsResourceAvailable("flat"));
    {
        SecondProcess flatbed("UsbClient", {m_library});
        ASSERT_EQ("0", flatbed.ReadLine());
        EXPECT_EQ(OS_STS_SUCCESS, usb.IsResourceAvailable("flat"));
        char numbers[16];
        EXPECT_EQ(OS_STS_SUCCESS, usb.PnpGetSerialNumbers(numbers, sizeof numbers));
        EXPECT_EQ(std::string("0815\0", 6), std::string(numbers, 6));
        EXPECT_EQ(OS_STS_NOROOM, usb.PnpGetSerialNumbers(numbers, 5));
        // Transports with a monitor can query the list, too.
        for (const int mode : {1, 2, 3, 4}) {
            COsUsb watcher(nullptr, nullptr, nullptr, nullptr, true,
                           static_cast<EOSUSBMONITORMODE>(mode), "<devicelist></devicelist>");
            EXPECT_EQ(OS_STS_SUCCESS, watcher.IsResourceAvailable("flat")) << mode;
            EXPECT_EQ(OS_STS_FILENOTFOUND, watcher.IsResourceAvailable("other")) << mode;
            EXPECT_EQ(OS_STS_SUCCESS, watcher.PnpGetSerialNumbers(numbers, sizeof numbers)) << mode;
        }

        SecondProcess scanner("UsbClient", {m_library});
        ASSERT_EQ("0", scanner.ReadLine());
        EXPECT_EQ("0", SendCommand(scanner, "flatbed"));
        EXPECT_EQ(OS_STS_BUSY, usb.IsResourceAvailable("flat"));
        KillAndWait(scanner);
        EXPECT_EQ(OS_STS_SUCCESS, usb.IsResourceAvailable("flat"));
        flatbed.WriteLine("");
        EXPECT_EQ(0, flatbed.WaitForExit());
    }
    EXPECT_EQ(OS_STS_FILENOTFOUND, usb.IsResourceAvailable("flat"));

    // These devices aren't listed. The first one has no device type, and the second one isn't in
    // the list of supported devices.
    COsResource config;
    ASSERT_EQ(OS_STS_SUCCESS, config.Open(m_library.c_str(), "DEVICECONFIG"));
    for (const char* const name : {"Morva untold", "Morva"}) {
        COsUsb unlisted(&config, "flat", name, "0815");
        EXPECT_EQ(OS_STS_FILENOTFOUND, usb.IsResourceAvailable("flat")) << name;
    }
}

TEST_F(UsbProcesses, ReleaseTheScannerLockWhenTheyAreKilled)
{
    COsUsb usb;
    ASSERT_EQ(OS_STS_SUCCESS, OpenSimulated(usb));
    ASSERT_EQ(OS_STS_SUCCESS, usb.Unlock());
    for (int round = 0; round < 3; ++round) {
        SecondProcess other("UsbClient", {m_library});
        ASSERT_EQ("0", other.ReadLine());
        ASSERT_EQ("0", SendCommand(other, "open"));
        ASSERT_EQ("0", SendCommand(other, "fork")) << "what it leaves behind has no lock";
        EXPECT_EQ(OS_STS_BUSY, usb.Lock(10));
        EXPECT_EQ(0, usb.IsLocked());
        KillAndWait(other);
        EXPECT_EQ(OS_STS_SUCCESS, usb.Lock(0));
        EXPECT_EQ(OS_STS_SUCCESS, usb.Unlock());
    }
}

TEST(SimulatedUsb, TransfersDataToTheSimulator)
{
    const RunningServices services;
    COsFile library;
    COsFile other;
    ASSERT_EQ(OS_STS_SUCCESS, library.SharedLibraryLoad(DeviceLibrary::GetPath("tav100").c_str()));
    EXPECT_EQ(OS_STS_FAILED, OpenSimulated(*OS_NEED(COsUsb), &other)) << "it isn't loaded";
    COsUsb usb;
    ASSERT_EQ(OS_STS_SUCCESS, OpenSimulated(usb, &library));
    std::string text = "a line of a page";
    const auto transfer = [&](EOSUSBIOCTL a_code) {
        unsigned count = 0;
        EXPECT_EQ(OS_STS_SUCCESS,
                  usb.Ioctl(a_code, nullptr, 0, reinterpret_cast<unsigned char*>(text.data()),
                            static_cast<unsigned>(text.size()), &count, 1000));
        return count;
    };
    EXPECT_EQ(text.size(), transfer(OS_USBIOCTL_BULKOUT));
    text.assign(text.size(), '-');
    EXPECT_EQ(text.size(), transfer(OS_USBIOCTL_BULKIN));
    EXPECT_EQ("a line of a page", text);
}

} // namespace
