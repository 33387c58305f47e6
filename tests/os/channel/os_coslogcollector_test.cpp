#include "os/channel/os_coslogcollector.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/channel/os_cossocket.h"
#include "os/document/os_xmlelement.h"
#include "os/start/os_services.h"
#include "tests/support/disk_faults.h"
#include "tests/support/installed_tree.h"
#include "tests/support/meeting_place.h"
#include "tests/support/second_process.h"
#include "tests/support/socket_text.h"

namespace {

// Returns an address with a free port, because several tests may run at the same time.
std::string FindFreeAddress()
{
    COsSocket socket;
    char port[16];
    EXPECT_EQ(OS_STS_SUCCESS, socket.Create(nullptr, "0", OS_SOCKETTYPE_TCP, ""));
    EXPECT_EQ(OS_STS_SUCCESS, socket.GetAddress(nullptr, 0, port, sizeof port));
    return "<ip>127.0.0.1</ip><port>" + std::string(port) + "</port>";
}

SECOND_PROCESS(SecondCollector)
{
    const SharedObjectFolder place(a_args[1]);
    COsLogCollector collector(a_args[0].c_str());
    const EOSSTS status = collector.Start();
    std::printf("%d %s\n", status, collector.Show(false));
    return 0;
}

// Sends a text for its own log to the collector at a_args[0]. Because this program has another
// name, it also has another log folder.
SECOND_PROCESS(ProgramOfAnotherName)
{
    g_szOsXml = "<arguments>\n\t<uniquename>setup</uniquename>\n\t<entity>utility</entity>\n"
                "</arguments>";
    const std::string text = "from another program";
    OsServicesStart(nullptr);
    const std::string log = std::string(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY)) + "/sent.log";
    COsLogCollector collector(a_args[0].c_str());
    const EOSSTS status = collector.Send(log.c_str(), text.data(), text.size());
    OsServicesStop();
    std::printf("%d\n%s\n", status, log.c_str());
    return 0;
}

// Sends data for the log files a_args[1] and a_args[2] as another user.
SECOND_PROCESS(SenderOfAnotherUser)
{
    COsLogCollector collector(a_args[0].c_str());
    const bool isOther = setuid(65'534) == 0;
    for (const std::string& log : {a_args[1], a_args[2]}) {
        std::printf("%d\n", isOther ? collector.Send(log.c_str(), "theirs", 6) : -1);
    }
    return 0;
}

// Runs a collector in a process that has also forked a child. The child does nothing.
SECOND_PROCESS(ForkingCollector)
{
    const SharedObjectFolder place(a_args[1]);
    COsLogCollector collector(a_args[0].c_str());
    std::printf("%d\n", collector.Start());
    if (fork() == 0) {
        std::printf("%d\n", getpid());
    }
    return pause();
}

class LogCollector : public testing::Test {
protected:
    LogCollector() { std::filesystem::create_directories(folder); }

    // Sends a_data for the log file a_path, and returns the content of the file afterwards.
    std::string SendAndRead(const std::string& a_path, const std::string& a_data)
    {
        EXPECT_EQ(OS_STS_SUCCESS, collector.Send(a_path.c_str(), a_data.data(), a_data.size()));
        return TemporaryRoot::Read(a_path);
    }

    TemporaryRoot tree;
    const std::string folder = tree.Path("logs/log.1");
    const SharedObjectFolder place{folder};
    const std::string address = FindFreeAddress();
    COsLogCollector collector{address.c_str()};
};

TEST_F(LogCollector, AppendsReceivedData)
{
    EXPECT_STREQ("notavailable", collector.Show(false));
    ASSERT_EQ(OS_STS_SUCCESS, collector.Start());
    EXPECT_EQ(OS_STS_SUCCESS, collector.Start());
    EXPECT_STREQ("success", collector.Show(false));

    const std::string other = tree.Path("logs/log.2/gui/gui.log");
    EXPECT_EQ("one\r\n", SendAndRead(other, "one\r\n"));
    EXPECT_EQ("one\r\ntwo\r\n", SendAndRead(other, std::string("two\r\n\0", 6)));
    const std::string large(1'000'000, 'x');
    EXPECT_EQ(large, SendAndRead(folder + "/tav.log", large));

    // A collector with another log folder detects the running one, because both use the same
    // address.
    const std::string elsewhere = tree.Path("logs/log.2");
    SecondProcess second("SecondCollector", {address, elsewhere});
    EXPECT_EQ("4 notowner", second.ReadLine());
    collector.Stop();
    SecondProcess nowhere("SecondCollector", {address, ""});
    EXPECT_EQ("1 notavailable", nowhere.ReadLine()) << "there is no folder for its lock";
    SecondProcess next("SecondCollector", {address, elsewhere});
    EXPECT_EQ("0 success", next.ReadLine());
}

TEST_F(LogCollector, AcceptsTheLogsOfEveryProgram)
{
    const std::string root = tree.Path("var/morva");
    EXPECT_EQ(OS_STS_SUCCESS,
              g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ROOT_PATH, root.c_str()));
    ASSERT_EQ(OS_STS_SUCCESS, collector.Start());
    SecondProcess other("ProgramOfAnotherName", {address});
    EXPECT_EQ("0", other.ReadLine());
    const std::string log = other.ReadLine();
    EXPECT_EQ(root + "/tav100/isis/log/setup/sent.log", log);
    EXPECT_EQ("from another program", TemporaryRoot::Read(log));
}

TEST_F(LogCollector, LetsOtherUsersWriteOnlyBelowTheSharedFolder)
{
    const std::string root = tree.Path("var/morva");
    const std::string shared = root + "/x.log";
    std::filesystem::create_directories(root);
    tree.SetFolderPermissions(root, 0755);
    EXPECT_EQ(OS_STS_SUCCESS,
              g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ROOT_PATH, root.c_str()));
    const std::string own = folder + "/tav.log";
    for (const bool isShared : {true, false}) {
        // If the configuration says so, the data folder is in the user's home folder.
        std::filesystem::permissions(root, std::filesystem::perms::all);
        std::filesystem::permissions(tree.Path("var"), isShared
                                                           ? std::filesystem::perms::all
                                                           : std::filesystem::perms::owner_all);
        ASSERT_EQ(OS_STS_SUCCESS, collector.Start());
        SecondProcess other("SenderOfAnotherUser", {address, own, shared});
        EXPECT_EQ("0", other.ReadLine());
        EXPECT_EQ("0", other.ReadLine());
        EXPECT_FALSE(std::filesystem::exists(own));
        EXPECT_EQ(isShared, std::filesystem::remove(shared));
        collector.Stop();
    }
}

TEST_F(LogCollector, AcceptsClientsInSpiteOfIdleConnections)
{
    ASSERT_EQ(OS_STS_SUCCESS, collector.Start());
    const std::string port = OsXmlReadElement(address, "port");
    COsSocket idle[70];
    for (COsSocket& socket : idle) {
        ASSERT_EQ(OS_STS_SUCCESS, socket.Connect("127.0.0.1", port.c_str()));
    }
    EXPECT_EQ("heard", SendAndRead(folder + "/tav.log", "heard"));
}

TEST_F(LogCollector, CanStartAfterAnotherOneWasKilledWithAForkedChild)
{
    SecondProcess host("ForkingCollector", {address, folder});
    ASSERT_EQ("0", host.ReadLine());
    const pid_t child = std::stoi(host.ReadLine());
    EXPECT_EQ(OS_STS_BUSY, collector.Start());
    host.Kill();
    host.WaitForExit();
    EXPECT_EQ(OS_STS_SUCCESS, collector.Start());
    kill(child, SIGKILL);
}

// Any program on the computer can send a path to the collector, which may run as root. The
// collector must therefore write only to log files.
TEST_F(LogCollector, WritesOnlyToLogFiles)
{
    const std::string outside = tree.Path("outside.log");
    TemporaryRoot::Write(outside, "mine");
    std::filesystem::create_symlink(outside, folder + "/link.log");
    std::filesystem::create_hard_link(outside, folder + "/second.log");
    std::filesystem::create_directory_symlink(tree.RootPath(), folder + "/out");
    mkfifo((folder + "/pipe.log").c_str(), 0666);
    ASSERT_EQ(OS_STS_SUCCESS, collector.Start());
    for (const std::string& path :
         {outside, folder + "/../../outside.log", folder + "/link.log", folder + "/second.log",
          folder + "/out/outside.log", folder + "/out/new/x.log", folder + "/const.ini",
          folder + "/pipe.log", std::string("x.log"), std::string()}) {
        EXPECT_EQ(OS_STS_SUCCESS, collector.Send(path.c_str(), "bad", 3));
    }
    std::string deep = folder;
    for (int i = 0; i < 600; ++i) {
        deep += "/d";
    }
    for (const std::string& path : {folder + "/const.ini" + '\0' + ".log", deep + "/x.log"}) {
        COsSocket socket;
        ASSERT_EQ(OS_STS_SUCCESS,
                  socket.Connect("127.0.0.1", OsXmlReadElement(address, "port").c_str()));
        EXPECT_EQ(OS_STS_SUCCESS,
                  WriteText(socket, "<log><logfile><![CDATA[" + path + "]]></logfile></log>bad"));
        socket.Close(true);
    }
    // Another user may replace a new folder by a link before it gets its permissions.
    const unsigned before = TemporaryRoot::GetPermissions(tree.RootPath());
    CallBeforePermissionChange([this] {
        std::filesystem::remove(folder + "/new");
        std::filesystem::rename(folder + "/out", folder + "/new");
    });
    EXPECT_EQ(OS_STS_SUCCESS, collector.Send((folder + "/new/x.log").c_str(), "bad", 3));
    EXPECT_EQ("good", SendAndRead(folder + "/good.log", "good")) << "the service goes on";
    EXPECT_EQ(before, TemporaryRoot::GetPermissions(tree.RootPath()));
    EXPECT_EQ("mine", TemporaryRoot::Read(outside));
    EXPECT_FALSE(std::filesystem::exists(tree.Path("new")));
    EXPECT_FALSE(std::filesystem::exists(folder + "/const.ini"));
    EXPECT_FALSE(std::filesystem::exists(folder + "/d"));
}

} // namespace
