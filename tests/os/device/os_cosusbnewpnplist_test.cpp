// Tests of a client of the scanner service. A second process plays the service, and may be killed.

#include <gtest/gtest.h>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_cosusbnewpnplist.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_devicelistfile.h"
#include "tests/support/running_services.h"
#include "tests/support/scanner_record.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace {

// Plays the scanner service. A line of input contains the serial numbers of all connected scanners.
// A line that begins with "events " is written to the file for button events.
SECOND_PROCESS(ScannerService)
{
    OsServicesStart(nullptr);
    COsDeviceList::ms_isUpdateFileArmed = true;
    COsFile online;
    std::ignore = online.Open(OsScannerServiceFilePath("lists", "online").c_str(),
                              OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    std::ignore = online.Lock(0, 1, 3000, nullptr, false, false);
    char line[200];
    while (std::fgets(line, sizeof line, stdin) != nullptr) {
        std::string text(line, strcspn(line, "\n"));
        if (text.starts_with("events ")) {
            std::ignore = COsFile::WriteFile(OsFilePathForClients(".events").c_str(), text.c_str(),
                                             false, false, 1000);
            continue;
        }
        COsDeviceList list;
        for (char* number = strtok(text.data(), " "); number != nullptr;
             number = strtok(nullptr, " ")) {
            const OsUsbFind device = CreateScannerRecord(OS_USBWIRE_USB, number);
            list.LinkCreate(&device);
        }
        const std::string name = OsFilePathForClients(".pnp.list");
        std::ignore = COsDeviceList::UpdateFile(name.c_str() + name.rfind('/') + 1, &list);
    }
    return 0;
}

class ServiceClient : public testing::Test {
protected:
    // Appends a record to m_recordedChanges: the given event, then "+1" or "-1" for each scanner
    // that was connected or disconnected since the last call.
    void RecordChanges(std::string a_heard)
    {
        for (const OsUsbFind& device : m_client.Poll()) {
            a_heard += device.pnp == OS_USBMONITORACTION_ADDED ? "+" : "-";
            a_heard += device.serialnumber;
        }
        const std::lock_guard guard(m_lock);
        m_recordedChanges += a_heard + ";";
    }
    EOSSTS Start()
    {
        return m_client.MonitorStart(
            [this](const std::string& a_event) { RecordChanges(a_event); });
    }
    bool WaitForRecord(const std::string& a_text)
    {
        const bool isHeard = WaitUntil([&] {
            const std::lock_guard guard(m_lock);
            return m_recordedChanges.find(a_text) != m_recordedChanges.npos;
        });
        const std::lock_guard guard(m_lock);
        EXPECT_EQ(a_text, m_recordedChanges);
        m_recordedChanges.clear();
        return isHeard;
    }

    RunningServices m_services;
    std::mutex m_lock;
    std::string m_recordedChanges;
    COsUsbNewPnpList m_client;
};

TEST_F(ServiceClient, IsNotifiedOfScannersButtonsAndTheEndOfTheService)
{
    // The client detects the service by these names in its command line.
    auto service = std::make_unique<SecondProcess>(
        "ScannerService",
        std::vector<std::string>{"vuscannerservice",
                                 COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_SERVICE_NAME)});
    service->WriteLine("1 2");
    ASSERT_TRUE(WaitUntil([] { return OsPathExists(OsFilePathForClients(".pnp.list")); }));
    ASSERT_EQ(OS_STS_SUCCESS, Start());
    EXPECT_EQ(OS_STS_FAILED, Start());
    EXPECT_TRUE(WaitForRecord("+1;")) << "what is there at the start";
    service->WriteLine("events a");
    EXPECT_TRUE(WaitForRecord("events a;"));
    service->WriteLine("3 2");
    EXPECT_TRUE(WaitForRecord("-1+3;"));
    service->WriteLine("3 4");
    EXPECT_TRUE(WaitForRecord(";")) << "only the first one counts";
    EXPECT_TRUE(m_client.Poll().empty());
    service->Kill();
    service->WaitForExit();
    EXPECT_TRUE(WaitForRecord("-3;"));
    m_client.MonitorStop();
}

TEST_F(ServiceClient, IgnoresListsIfNoServiceRuns)
{
    TemporaryRoot::Write(OsFilePathForClients(".pnp.list"), "<devicelist></devicelist>");
    TemporaryRoot::Write(OsScannerServiceFilePath("lists", "online"), "");
    ASSERT_EQ(OS_STS_SUCCESS, Start());
    EXPECT_EQ("", m_recordedChanges);
}

} // namespace
