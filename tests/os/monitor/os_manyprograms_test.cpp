// Tests of the programs that run together on a computer: the scanner service, drivers, and clients
// that wait for a scanner. Each is a separate process with its own copy of the library, and may be
// killed.

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/process/os_costhread.h"
#include "os/usb/os_cosusb.h"
#include "tests/support/running_services.h"
#include "tests/support/second_process.h"
#include "tests/support/wait_until.h"

namespace fs = std::filesystem;

namespace {

int Print(const char* a_message, void*)
{
    std::puts(OsXmlReadElement(a_message, "event").c_str());
    return 0;
}

// Runs a client of the scanner service, and prints the events that it receives.
SECOND_PROCESS(ScannerClient)
{
    OsServicesStart(nullptr);
    {
        COsUsb client(nullptr, nullptr, nullptr, nullptr, false, OS_USBMONITORMODE_CALLBACK,
                      nullptr, nullptr, Print);
        std::puts(client.MonitorStart() == OS_STS_SUCCESS ? "ready" : "failed");
        while (std::getchar() != EOF) {
        }
    }
    OsServicesStop();
    return 0;
}

class SeveralPrograms : public testing::Test {
protected:
    SeveralPrograms()
    {
        SimulateUsbScanner();
        // Each model needs its own copies of the libraries, because the loader treats links to the
        // same file as a single library.
        for (const std::string model : {"tav100", "tav900", "vuscannerservice"}) {
            fs::create_directories(GetSystemFolder() / model);
            const bool isModel = model != "vuscannerservice";
            fs::copy(fs::path(STAGE_DIR "/opt/morva") / (isModel ? model : "tav100") / "lib",
                     GetSystemFolder() / model / "lib",
                     fs::copy_options::recursive | fs::copy_options::skip_symlinks);
        }
        fs::copy_file(BUILD_DIR "/tests/vuscannerservice", m_program);
    }
    ~SeveralPrograms() override
    {
        for (const pid_t service : FindServices()) {
            kill(service, SIGKILL);
        }
    }

    // Simulates a scanner of the model tav100 on USB. Only this process and its children see it.
    static void SimulateUsbScanner()
    {
        const fs::path device = "/sys/bus/usb/devices/1-1";
        ASSERT_EQ(0, unshare(CLONE_NEWNS));
        ASSERT_EQ(0, mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr));
        ASSERT_EQ(0, mount("none", "/sys/bus", "tmpfs", 0, nullptr));
        TemporaryRoot::Write(
            device / "descriptors",
            std::string("\x12\x01\0\x02\0\0\0\x40\x09\x12\x01\0\0\x01\0\0\x01\x01", 18));
        TemporaryRoot::Write(device / "serial", "42\n");
    }
    fs::path GetSystemFolder() const { return m_services.Tree().Path("opt/morva"); }
    // Returns the ids of all processes with a_text in their file /proc/ID/a_file, such as "cmdline"
    // or "environ".
    static std::vector<pid_t> Find(const char* a_file, const std::string& a_text)
    {
        std::vector<pid_t> found;
        for (const auto& process : fs::directory_iterator("/proc")) {
            const pid_t id = std::atoi(process.path().filename().c_str()); // 0 for other files
            if (id != 0 &&
                TemporaryRoot::Read(process.path() / a_file).find(a_text) != std::string::npos) {
                found.push_back(id);
            }
        }
        return found;
    }
    std::vector<pid_t> FindServices() const { return Find("cmdline", m_program); }
    void KillService(int a_signal) const
    {
        std::vector<pid_t> services;
        ASSERT_TRUE(WaitUntil([&] {
            services = FindServices();
            return services.size() == 1;
        }));
        kill(services.front(), a_signal);
    }
    // Returns how many udevadm processes the scanner services of this test have started.
    size_t CountUdevadmProcesses() const
    {
        const std::vector<pid_t> ours = Find("environ", m_services.Tree().RootPath());
        return static_cast<size_t>(
            std::ranges::count_if(Find("cmdline", "udevadm"), [&](pid_t a_process) {
                return std::ranges::count(ours, a_process) != 0;
            }));
    }
    // Starts a front end that scans a_sheets sheets with a scanner of a_model. WaitForSuccess waits
    // for the front end and returns true if the scan was successful.
    std::unique_ptr<COsThread> StartScan(const std::string& a_model, const char* a_sheets = "1")
    {
        auto driver = std::make_unique<COsThread>();
        EXPECT_EQ(OS_STS_SUCCESS,
                  driver->Spawn(0, BUILD_DIR "/scan", "scan",
                                (GetSystemFolder() / a_model / "lib/scancore.so").c_str(),
                                m_services.Tree().Path("pages " + a_model).c_str(), a_sheets,
                                static_cast<char*>(nullptr)));
        return driver;
    }
    static bool WaitForSuccess(COsThread& a_driver)
    {
        return a_driver.SpawnWait(60'000) == OS_STS_SUCCESS && a_driver.SpawnExitCode() == 0;
    }
    std::string ReadClientList() const
    {
        return TemporaryRoot::Read(OsScannerServiceFilePath("lists", "tav100.pnp.list"));
    }
    bool IsListed() const { return OsXmlReadElement(ReadClientList(), "serialnumber") == "42"; }

    const RunningServices m_services;
    const fs::path m_program = GetSystemFolder() / "vuscannerservice/vuscannerservice";
};

TEST_F(SeveralPrograms, CanStartEndAndBeKilledAtAnyTime)
{
    // The first drivers start the scanner service. It is started only once.
    const auto first = StartScan("tav100");
    const auto second = StartScan("tav900");
    EXPECT_TRUE(WaitForSuccess(*first));
    EXPECT_TRUE(WaitForSuccess(*second));
    EXPECT_TRUE(WaitUntil([&] { return FindServices().size() == 1; }));

    // When a user chooses the scanner on USB, the clients are notified.
    const std::string wizard = GetSystemFolder() / "tav100/lib/morvasetupwizard";
    fs::copy_file(BUILD_DIR "/morvasetupwizard", wizard);
    COsThread chooser;
    ASSERT_EQ(OS_STS_SUCCESS,
              chooser.Spawn(0, wizard.c_str(), wizard.c_str(), static_cast<char*>(nullptr)));
    EXPECT_TRUE(WaitForSuccess(chooser));
    EXPECT_TRUE(WaitUntil([&] { return IsListed(); })) << ReadClientList();
    SecondProcess client("ScannerClient");
    SecondProcess killed("ScannerClient");
    EXPECT_EQ(1u, CountUdevadmProcesses());
    for (SecondProcess* const each : {&client, &killed}) {
        EXPECT_EQ("connected", each->ReadLine());
        EXPECT_EQ("ready", each->ReadLine());
    }

    // A second service ends without changing anything.
    const std::string list = ReadClientList();
    COsThread another;
    ASSERT_EQ(OS_STS_SUCCESS,
              another.Spawn(0, m_program.c_str(), m_program.c_str(), "-d", nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, another.SpawnWait(20'000));
    EXPECT_EQ(list, ReadClientList());

    // Kill a client, then the service, and then a driver during a scan.
    const auto batch = StartScan("tav900", "5000");
    const std::string page = m_services.Tree().Path("pages tav900/page0009.tif");
    ASSERT_TRUE(WaitUntil([&] { return fs::exists(page); }));
    killed.Kill();
    KillService(SIGKILL);
    EXPECT_EQ("disconnected", client.ReadLine());
    EXPECT_TRUE(WaitUntil([&] { return CountUdevadmProcesses() == 0; }));
    kill(static_cast<pid_t>(batch->SpawnProcessId()), SIGKILL);
    EXPECT_TRUE(WaitForSuccess(*StartScan("tav100"))) << "the next driver starts the service again";
    EXPECT_EQ("connected", client.ReadLine());
    EXPECT_TRUE(IsListed()) << ReadClientList();

    // When the service ends, it deletes its device lists.
    KillService(SIGTERM);
    EXPECT_EQ("disconnected", client.ReadLine());
    EXPECT_TRUE(WaitUntil([&] { return FindServices().empty(); }));
    std::vector<std::string> left;
    for (const auto& file : fs::directory_iterator(OsScannerServiceFilePath("lists", ""))) {
        left.push_back(file.path().filename());
    }
    EXPECT_THAT(left, testing::Each(testing::AnyOf("user.list", testing::EndsWith(".started"))));
}

} // namespace
