// Tests of the scanner service and its clients with simulated USB scanners. The service and each
// client run in separate processes, which may be killed at any moment.

#include <gtest/gtest.h>
#include <iostream>
#include <random>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_cosmonitoronline.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/usb/os_cosusb.h"
#include "tests/openusb/fake_scanner.h"
#include "tests/os/monitor/fake_model.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"

namespace {

void PrintLine(const std::string& a_text)
{
    std::puts(a_text.c_str());
    std::fflush(stdout);
}

// Runs the scanner service. Each line of input starts the service's monitor again, except "end",
// which ends the process.
SECOND_PROCESS(RealService)
{
    OsServicesStart(nullptr);
    {
        char report[200] = "";
        COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_SERVICE, nullptr,
                   nullptr, nullptr, nullptr, true, report, sizeof report);
        std::string line;
        do {
            PrintLine(OsXmlReadElement(report, "status") + " " +
                      std::to_string(usb.MonitorStart()));
        } while (std::getline(std::cin, line) && line != "end");
    }
    OsServicesStop();
    return 0;
}

int PrintScannerEvent(const char* a_message, void*)
{
    PrintLine(OsXmlReadElement(a_message, "event") + " " +
              OsXmlReadElement(a_message, "serialnumber"));
    return 0;
}
EOSSTS PrintConnection(void* a_record)
{
    PrintLine(static_cast<OsUsbCallback*>(a_record)->connection == 1 ? "there" : "gone");
    return OS_STS_SUCCESS;
}
// Runs a client of the scanner service, and prints when scanners are connected and disconnected.
// The argument is the monitor mode: a client with "3" receives messages about scanners, and a
// client with "4" only learns that the connection has changed.
SECOND_PROCESS(ServiceClient)
{
    OsServicesStart(nullptr);
    {
        const auto mode = static_cast<EOSUSBMONITORMODE>(std::stoi(a_args[0]));
        COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, mode, nullptr, nullptr,
                   PrintScannerEvent);
        if (mode == OS_USBMONITORMODE_NEWPNPLIST) {
            std::ignore = usb.RegisterCallback(
                OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED, PrintConnection, nullptr);
        }
        std::ignore = usb.MonitorStart();
        while (std::getchar() != EOF) {
        }
    }
    OsServicesStop();
    return 0;
}

class ScannerServiceProcesses : public testing::Test {
protected:
    void SetUp() override
    {
        TemporaryRoot::Write(OsScannerServiceFilePath("filters", "tav100.filter"),
                             "<devicelist><device>" + m_model.CreateDeviceElements("usb", "") +
                                 "</device></devicelist>");
        m_scanner.Plug();
    }
    static std::unique_ptr<SecondProcess> Start()
    {
        auto service = std::make_unique<SecondProcess>("RealService");
        EXPECT_EQ("success 0", service->ReadLine());
        return service;
    }

    FakeUsbBus m_bus;
    RunningServices m_services;
    FakeModel m_model{m_services.Tree(), "tav100"};
    FakeUsbScanner m_scanner{m_bus, {.product = 0xA0, .serialNumber = "1"}};
};

TEST_F(ScannerServiceProcesses, ReportConnectedAndDisconnectedScanners)
{
    auto service = Start();
    SecondProcess client("ServiceClient", {"3"});
    EXPECT_EQ("connected 1", client.ReadLine());
    SecondProcess other("ServiceClient", {"4"});
    EXPECT_EQ("there", other.ReadLine());

    m_scanner.Unplug();
    EXPECT_EQ("disconnected 1", client.ReadLine());
    EXPECT_EQ("gone", other.ReadLine());
    other.Kill();
    m_scanner.Plug();
    EXPECT_EQ("connected 1", client.ReadLine());

    service->Kill();
    service->WaitForExit();
    EXPECT_EQ("disconnected 1", client.ReadLine());
    m_scanner.Unplug(); // no service is running now
    service = Start();
    m_scanner.Plug();
    EXPECT_EQ("connected 1", client.ReadLine());
    client.Kill();

    service->WriteLine("again");
    EXPECT_EQ("success 0", service->ReadLine());
    SecondProcess last("ServiceClient", {"3"});
    EXPECT_EQ("connected 1", last.ReadLine());
    service->WriteLine("end");
    EXPECT_EQ(0, service->WaitForExit());
    EXPECT_EQ("disconnected 1", last.ReadLine());
    for (const char* const name : {"online", "usb.list", "tav100.pnp.list"}) {
        EXPECT_FALSE(OsPathExists(OsScannerServiceFilePath("lists", name))) << name;
    }
}

// Clients detect a running service only by the name of its program, and start the service if in
// doubt. A second service must therefore do nothing.
TEST_F(ScannerServiceProcesses, ASecondServiceDoesNothing)
{
    SecondProcess service("RealService", {"vuscannerservice"});
    EXPECT_EQ("success 0", service.ReadLine());
    EXPECT_TRUE(COsMonitorOnline::IsServiceRunning());
    SecondProcess client("ServiceClient", {"3"});
    EXPECT_EQ("connected 1", client.ReadLine());
    SecondProcess second("RealService", {"vuscannerservice"});
    EXPECT_EQ(" 1", second.ReadLine()) << "it has nothing to say, and doesn't start";
    second.WriteLine("end");
    EXPECT_EQ(0, second.WaitForExit());
    EXPECT_TRUE(COsMonitorOnline::IsServiceRunning());
    SecondProcess next("ServiceClient", {"3"});
    EXPECT_EQ("connected 1", next.ReadLine());
    m_scanner.Unplug();
    EXPECT_EQ("disconnected 1", client.ReadLine());
    m_scanner.Plug();
    EXPECT_EQ("connected 1", client.ReadLine()) << "it has heard of nothing else";
}

TEST_F(ScannerServiceProcesses, ReturnSnapshotsOfTheirLists)
{
    COsUsb usb(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_SERVICE);
    ASSERT_EQ(OS_STS_SUCCESS, usb.MonitorStart());
    const auto ask = [&](bool a_isFromFiles, bool a_isConnected, EOSUSBWIRE a_wire) {
        COsDeviceList* list = usb.MonitorGetSnapshot(a_isFromFiles, a_isConnected, a_wire);
        std::string numbers = list == nullptr ? "none" : "";
        if (list != nullptr) {
            for (const OsUsbFind& device : list->Walk()) {
                numbers += device.serialnumber + std::string(";");
            }
        }
        usb.MonitorFreeSnapshot(&list);
        return numbers;
    };
    EXPECT_EQ("1;", ask(false, true, OS_USBWIRE_USB));
    EXPECT_EQ("1;", ask(true, true, OS_USBWIRE_1394)) << "in no file";
    EXPECT_EQ("1;", ask(true, false, OS_USBWIRE_USB));
    EXPECT_EQ(";", ask(false, false, OS_USBWIRE_USB)) << "any of the model is chosen";
    EXPECT_EQ("none", ask(false, false, OS_USBWIRE_ETHER)) << "nobody looks there";
}

TEST_F(ScannerServiceProcesses, ClientsWorkAfterTheServiceWasKilled)
{
    SecondProcess client("ServiceClient", {"3"});
    std::minstd_rand random(1);
    for (int round = 0; round < 15; ++round) {
        const SecondProcess service("RealService");
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 150));
    }
    auto service = Start();
    FakeUsbScanner second(m_bus, {.product = 0xA0, .serialNumber = "2"});
    // A client uses only the first scanner in the list. The new scanner is listed before the old
    // one, so the client changes to the new one.
    second.Plug();
    std::string heard = "disconnected 1";
    while (heard != "connected 2") {
        const std::string next = client.ReadLine();
        ASSERT_NE("", next);
        EXPECT_NE(heard[0], next[0]) << "each scanner that comes has gone before";
        heard = next;
    }
}

} // namespace
