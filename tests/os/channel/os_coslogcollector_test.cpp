#include "os/channel/os_coslogcollector.h"

#include <filesystem>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "os/channel/os_cossocket.h"
#include "tests/support/installed_tree.h"
#include "tests/support/meeting_place.h"
#include "tests/support/second_process.h"

namespace {

// A service on a port of its own, since tests run at the same time.
std::string FreeAddress()
{
    COsSocket socket;
    char port[16];
    socket.Create(nullptr, "0", OS_SOCKETTYPE_TCP, "");
    socket.GetAddress(nullptr, 0, port, sizeof port);
    return "<ip>127.0.0.1</ip><port>" + std::string(port) + "</port>";
}

SECOND_PROCESS(SecondCollector)
{
    const MeetingPlace place(a_args[1]);
    COsLogCollector collector(a_args[0].c_str());
    const EOSSTS status = collector.Start();
    std::printf("%d %s\n", status, collector.Show(false));
    return 0;
}

class LogCollector : public testing::Test {
protected:
    LogCollector() { std::filesystem::create_directories(folder); }

    // What stands in the file once the collector has taken everything.
    std::string Collected(const std::string& a_path, const std::string& a_data)
    {
        EXPECT_EQ(OS_STS_SUCCESS, collector.Send(a_path.c_str(), a_data.data(), a_data.size()));
        return InstalledTree::Read(a_path);
    }

    InstalledTree tree;
    const std::string folder = tree.Path("logs/log.1");
    const MeetingPlace place{folder};
    const std::string address = FreeAddress();
    COsLogCollector collector{address.c_str()};
};

TEST_F(LogCollector, AppendsWhatOthersSend)
{
    EXPECT_STREQ("notavailable", collector.Show(false));
    ASSERT_EQ(OS_STS_SUCCESS, collector.Start());
    EXPECT_EQ(OS_STS_SUCCESS, collector.Start());
    EXPECT_STREQ("success", collector.Show(false));

    const std::string other = tree.Path("logs/log.2/gui/gui.log");
    EXPECT_EQ("one\r\n", Collected(other, "one\r\n"));
    EXPECT_EQ("one\r\ntwo\r\n", Collected(other, std::string("two\r\n\0", 6)));
    const std::string large(1'000'000, 'x');
    EXPECT_EQ(large, Collected(folder + "/tav.log", large));

    // One that logs elsewhere finds the collector by its address.
    const std::string elsewhere = tree.Path("logs/log.2");
    SecondProcess second("SecondCollector", {address, elsewhere});
    EXPECT_EQ("4 notowner", second.ReadLine());
    collector.Stop();
    SecondProcess nowhere("SecondCollector", {address, ""});
    EXPECT_EQ("1 notavailable", nowhere.ReadLine()) << "there is no folder for its lock";
    SecondProcess next("SecondCollector", {address, elsewhere});
    EXPECT_EQ("0 success", next.ReadLine());
}

// Anybody on the machine can name a path here, and the collector may be root.
TEST_F(LogCollector, RefusesFilesThatAreNoLogs)
{
    const std::string outside = tree.Path("outside.log");
    InstalledTree::Write(outside, "mine");
    std::filesystem::create_symlink(outside, folder + "/link.log");
    std::filesystem::create_hard_link(outside, folder + "/second.log");
    std::filesystem::create_directory_symlink(tree.Root(), folder + "/out");
    mkfifo((folder + "/pipe.log").c_str(), 0666);
    ASSERT_EQ(OS_STS_SUCCESS, collector.Start());
    for (const std::string& path :
         {outside, folder + "/../../outside.log", folder + "/link.log", folder + "/second.log",
          folder + "/out/outside.log", folder + "/out/new/x.log", folder + "/const.ini",
          folder + "/pipe.log", std::string("x.log"), std::string()}) {
        collector.Send(path.c_str(), "bad", 3);
    }
    EXPECT_EQ("good", Collected(folder + "/good.log", "good")) << "the service goes on";
    EXPECT_EQ("mine", InstalledTree::Read(outside));
    EXPECT_FALSE(std::filesystem::exists(tree.Path("new")));
    EXPECT_FALSE(std::filesystem::exists(folder + "/const.ini"));
}

} // namespace
