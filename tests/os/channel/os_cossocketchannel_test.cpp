#include "os/channel/os_cossocket.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <linux/sched.h>
#include <mqueue.h>
#include <netinet/in.h>
#include <numeric>
#include <optional>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

#include "os/base/os_fd.h"
#include "os/channel/os_tcppeer.h"
#include "os/process/os_costhread.h"
#include "tests/support/installed_tree.h"
#include "tests/support/meeting_place.h"
#include "tests/support/scarce_memory.h"
#include "tests/support/second_process.h"
#include "tests/support/socket_text.h"

namespace {

using namespace std::chrono_literals;
using testing::MatchesRegex;
using Clock = std::chrono::steady_clock;

// Connects to a_args (folder, address, port) and sends all received data back until the channel is
// closed.
SECOND_PROCESS(Echo)
{
    const SharedObjectFolder place(a_args[0]);
    COsSocket socket;
    EOSSTS status = socket.Connect(a_args[1].c_str(), a_args[2].c_str());
    std::string text;
    while (status == OS_STS_SUCCESS) {
        status = ReadText(socket, COsSocket::ms_forever, &text);
        if (status == OS_STS_SUCCESS) {
            status = WriteText(socket, text);
        }
    }
    return status;
}

class Channel : public testing::TestWithParam<EOSSOCKETTYPE> {
protected:
    void Create(EOSSOCKETTYPE a_type)
    {
        ASSERT_EQ(OS_STS_SUCCESS, server.Create(nullptr, "", a_type, "TEST"));
        ASSERT_EQ(OS_STS_SUCCESS, server.GetAddress(address, sizeof address, port, sizeof port));
        ASSERT_EQ(OS_STS_SUCCESS, server.Listen(1));
    }
    bool IsTcp() const { return GetParam() == OS_SOCKETTYPE_TCP; }

    TemporaryRoot tree;
    const SharedObjectFolder place{tree.Path("log")};
    COsSocket server;
    COsSocket client;
    char address[64] = {};
    char port[512] = {};
    std::string text;
};

TEST_P(Channel, SendsAStreamToASecondProcessAndBack)
{
    Create(GetParam());
    SecondProcess echo("Echo", {place.Path(), address, port});
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(10'000, nullptr, nullptr));

    // Some of the pieces are smaller than a message and the ring buffer, and others are larger.
    std::string sent(3'000'000, ' ');
    std::iota(sent.begin(), sent.end(), '\0');
    std::thread writer([&] {
        for (size_t start = 0, length = 1; start < sent.size(); start += length, length += 1021) {
            ASSERT_EQ(OS_STS_SUCCESS, WriteText(server, sent.substr(start, length)));
        }
    });
    std::string received;
    while (received.size() < sent.size() && ReadText(server, 10'000, &text) == OS_STS_SUCCESS) {
        received += text;
    }
    writer.join();
    EXPECT_TRUE(sent == received) << received.size();
}

// Connects to a_args (folder, address, port), writes a text, prints the status, and waits until it
// is killed.
SECOND_PROCESS(DyingClient)
{
    const SharedObjectFolder place(a_args[0]);
    COsSocket socket;
    const EOSSTS status = socket.Connect(a_args[1].c_str(), a_args[2].c_str());
    std::printf("%d\n", status == OS_STS_SUCCESS ? WriteText(socket, "last words") : status);
    return pause();
}

TEST_P(Channel, NoticesThatThePeerWasKilled)
{
    Create(GetParam());
    SecondProcess dying("DyingClient", {place.Path(), address, port});
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(10'000, nullptr, nullptr));
    server.MonitorChildProcess(dying.Pid());
    ASSERT_EQ("0", dying.ReadLine());
    dying.Kill();
    const auto start = Clock::now();
    EXPECT_EQ(OS_STS_SUCCESS, ReadText(server, COsSocket::ms_forever, &text));
    EXPECT_EQ("last words", text);
    EXPECT_EQ(OS_STS_PEERDIED, ReadText(server, COsSocket::ms_forever, &text));
    EXPECT_NE(OS_STS_SUCCESS, WriteText(server, std::string(10'000'000, 'x')));
    EXPECT_LT(Clock::now() - start, 10s) << "it would wait so long for one that lives";
}

// Starts a process with the id a_pid, which no other process may have. Returns a negative number if
// this isn't permitted.
pid_t ForkWithId(pid_t a_pid)
{
    clone_args arguments{};
    arguments.exit_signal = SIGCHLD;
    arguments.set_tid = reinterpret_cast<uintptr_t>(&a_pid);
    arguments.set_tid_size = 1;
    const long child = syscall(SYS_clone3, &arguments, sizeof arguments);
    while (child == 0) {
        pause();
    }
    return static_cast<pid_t>(child);
}

TEST_P(Channel, DetectsThatAnotherProcessHasThePeersId)
{
    Create(GetParam());
    SecondProcess dying("DyingClient", {place.Path(), address, port});
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(10'000, nullptr, nullptr));
    server.MonitorChildProcess(dying.Pid());
    ASSERT_EQ("0", dying.ReadLine());
    const pid_t number = dying.Pid();
    dying.Kill();
    dying.WaitForExit();
    std::this_thread::sleep_for(20ms); // start times of processes are measured in units of 10 ms
    const pid_t other = ForkWithId(number);
    if (other < 0) {
        GTEST_SKIP() << "only root can choose the number of a process";
    }
    EXPECT_EQ(OS_STS_SUCCESS, ReadText(server, 5000, &text));
    EXPECT_EQ(OS_STS_PEERDIED, ReadText(server, 5000, &text));
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
}

// Listens at a new channel of type a_args[1] and prints its address and port. Accepts a client and
// waits until it is killed.
SECOND_PROCESS(DyingServer)
{
    const SharedObjectFolder place(a_args[0]);
    COsSocket socket;
    char address[64];
    char port[512];
    const auto type = static_cast<EOSSOCKETTYPE>(std::stoi(a_args[1]));
    if (socket.Create(nullptr, "", type, "TEST") != OS_STS_SUCCESS ||
        socket.GetAddress(address, sizeof address, port, sizeof port) != OS_STS_SUCCESS ||
        socket.Listen(1) != OS_STS_SUCCESS) {
        return 1;
    }
    std::printf("%s\n%s\n", address, port);
    return socket.Accept(COsSocket::ms_forever, nullptr, nullptr) + pause();
}

TEST_P(Channel, ClientNoticesThatItsServerWasKilled)
{
    SecondProcess dying("DyingServer", {place.Path(), std::to_string(GetParam())});
    const std::string serverAddress = dying.ReadLine();
    ASSERT_EQ(OS_STS_SUCCESS, client.Connect(serverAddress.c_str(), dying.ReadLine().c_str()));
    std::thread reader(
        [&] { EXPECT_EQ(OS_STS_PEERDIED, ReadText(client, COsSocket::ms_forever, &text)); });
    std::this_thread::sleep_for(100ms);
    dying.Kill();
    dying.WaitForExit();
    reader.join();
}

TEST_P(Channel, ReadsDataOfAClientThatHasClosed)
{
    Create(GetParam());
    ASSERT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
    EXPECT_EQ(OS_STS_SUCCESS, WriteText(client, "last words"));
    client.Close(false);
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(1000, nullptr, nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, ReadText(server, 1000, &text));
    EXPECT_EQ("last words", text);
}

// If the child process ends before it has connected, Accept returns instead of waiting forever.
TEST_P(Channel, AcceptReturnsIfTheChildProcessHasEnded)
{
    Create(GetParam());
    COsThread own; // has started no program
    EXPECT_EQ(OS_STS_TIMEOUT, server.Accept(10, &own, nullptr));
    COsThread hasty;
    ASSERT_EQ(OS_STS_SUCCESS, hasty.Spawn(0, "/bin/true", "/bin/true", nullptr));
    ASSERT_EQ(OS_STS_SUCCESS, hasty.SpawnWait(10'000));
    EXPECT_EQ(OS_STS_PEERDIED, server.Accept(10'000, &hasty, nullptr));
    COsThread child;
    ASSERT_EQ(OS_STS_SUCCESS, child.Spawn(0, "/bin/sleep", "/bin/sleep", "0.3", nullptr));
    EXPECT_EQ(OS_STS_PEERDIED, server.Accept(COsSocket::ms_forever, &child, nullptr));
    EXPECT_EQ(OS_STS_PEERDIED, server.Accept(COsSocket::ms_forever, &child, nullptr));
}

TEST_P(Channel, CancelSelectEndsOnlyItsOwnWaits)
{
    Create(GetParam());
    const auto start = Clock::now();
    std::thread accepting([&] {
        EXPECT_EQ(OS_STS_CANCELLED, server.Accept(COsSocket::ms_forever, nullptr, nullptr));
    });
    std::this_thread::sleep_for(50ms);
    server.CancelSelect();
    accepting.join();

    ASSERT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(1000, nullptr, nullptr));
    const EOSSTS cancelled = IsTcp() ? OS_STS_DISCONNECTED : OS_STS_CANCELLED;
    std::thread waiting([&] {
        std::string received;
        EXPECT_EQ(cancelled, ReadText(client, COsSocket::ms_forever, &received));
    });
    std::thread undisturbed(
        [&] { EXPECT_EQ(OS_STS_SUCCESS, ReadText(server, COsSocket::ms_forever, &text)); });
    std::this_thread::sleep_for(50ms);
    client.CancelSelect();
    waiting.join();
    EXPECT_EQ(OS_STS_SUCCESS, WriteText(client, "hello"));
    undisturbed.join();
    EXPECT_EQ("hello", text);
    EXPECT_LT(Clock::now() - start, 5s);
}

class LocalChannel : public Channel {
protected:
    // Returns true if a file or a message queue with the name of the process's channel still
    // exists.
    bool HasNamedFiles(pid_t a_pid, const std::string& a_port) const
    {
        const std::string mark = "_pid" + std::to_string(a_pid);
        const std::filesystem::recursive_directory_iterator files(place.Path());
        const mqd_t queue = mq_open(("/" + a_port.substr(0, a_port.find(';'))).c_str(), O_RDONLY);
        return mq_close(queue) == 0 ||
               std::any_of(begin(files), end(files), [&mark](const auto& a_file) {
                   return a_file.path().string().find(mark) != std::string::npos;
               });
    }
};

TEST_P(LocalChannel, DeletesItsNamedFiles)
{
    SecondProcess killed("DyingServer", {place.Path(), std::to_string(GetParam())});
    killed.ReadLine();
    const std::string killedPort = killed.ReadLine();
    const pid_t pid = killed.Pid();
    killed.Kill();
    killed.WaitForExit();
    EXPECT_TRUE(HasNamedFiles(pid, killedPort));
    Create(GetParam());
    EXPECT_FALSE(HasNamedFiles(pid, killedPort)) << "the next server removes them";

    EXPECT_TRUE(HasNamedFiles(getpid(), port));
    ASSERT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(1000, nullptr, nullptr));
    EXPECT_FALSE(HasNamedFiles(getpid(), port)) << "both ends are open";
}

TEST_P(LocalChannel, SurvivesALackOfMemory)
{
    std::filesystem::create_directories(place.Path());
    int good = 0;
    do {
        {
            COsSocket socket;
            const FailingAllocations scarce(good++, 1);
            std::ignore = socket.Create(nullptr, "", GetParam(), "TEST");
        }
        ASSERT_FALSE(HasNamedFiles(getpid(), "")) << good;
    } while (FailingAllocations::HasFailed());
    // In this loop, only the first `good` allocations succeed, and all later ones fail.
    while (good-- > 0) {
        const FailingAllocations scarce(good);
        COsSocket socket;
        std::ignore = socket.Create(nullptr, "", GetParam(), "TEST");
    }
}

// The peer is running, but doesn't read. Write must time out.
TEST_P(LocalChannel, WriteTimesOutIfThePeerDoesNotRead)
{
    Create(GetParam());
    ASSERT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(1000, nullptr, nullptr));
    const auto start = Clock::now();
    EXPECT_EQ(OS_STS_TIMEOUT, WriteText(server, std::string(1'000'000, 'x')));
    EXPECT_GE(Clock::now() - start, 10s);
    EXPECT_LT(Clock::now() - start, 15s);
}

// Connects as a user who isn't permitted to delete the files of the server.
SECOND_PROCESS(ClientOfAnotherUser)
{
    const SharedObjectFolder place(a_args[0]);
    COsSocket socket;
    std::string text;
    EOSSTS status =
        setuid(65'534) == 0 ? socket.Connect(a_args[1].c_str(), a_args[2].c_str()) : OS_STS_FAILED;
    status = status == OS_STS_SUCCESS ? ReadText(socket, 10'000, &text) : status;
    std::printf("%d %s\n", status, text.c_str());
    return 0;
}

static void ExpectPeerUser(EOSSOCKETTYPE a_type, long a_user)
{
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root can be somebody else";
    }
    umask(0); // as in a service for all users
    const TemporaryRoot tree;
    const SharedObjectFolder place(tree.Path("log"));
    COsSocket server;
    char address[64];
    char port[512];
    const char* const anyPort = a_type == OS_SOCKETTYPE_TCP ? "0" : "";
    ASSERT_EQ(OS_STS_SUCCESS, server.Create(nullptr, anyPort, a_type, "TEST"));
    ASSERT_EQ(OS_STS_SUCCESS, server.GetAddress(address, sizeof address, port, sizeof port));
    ASSERT_EQ(OS_STS_SUCCESS, server.Listen(1));
    EXPECT_EQ(-1, server.GetPeerUser());
    SecondProcess client("ClientOfAnotherUser", {place.Path(), address, port});
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(10'000, nullptr, nullptr));
    EXPECT_EQ(a_user, server.GetPeerUser());
    EXPECT_EQ(OS_STS_SUCCESS, WriteText(server, "hello"));
    EXPECT_EQ("0 hello", client.ReadLine());
    client.WaitForExit();
    EXPECT_EQ(-1, server.GetPeerUser()) << "the system may report that root owns a closed socket";
}
TEST(MessageQueue, DetectsTheUserOfItsClient) { ExpectPeerUser(OS_SOCKETTYPE_MESSAGEQUEUE, -1); }
TEST(TcpPeer, IsTheUserWhoHasConnected) { ExpectPeerUser(OS_SOCKETTYPE_TCP, 65'534); }

// A socket that is bound to a network interface can use the same port as a server of another user.
// The system then returns the server's user.
TEST(TcpPeer, IsNotAServerOnTheSamePort)
{
    const auto bindTo = [](const OsFd& a_socket, sockaddr_in* a_address) {
        constexpr int yes = 1;
        socklen_t size = sizeof *a_address;
        setsockopt(a_socket.Get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
        auto* const address = reinterpret_cast<sockaddr*>(a_address);
        return bind(a_socket.Get(), address, size) == 0 &&
               getsockname(a_socket.Get(), address, &size) == 0;
    };
    const OsFd driver(socket(AF_INET, SOCK_STREAM, 0));
    const OsFd client(socket(AF_INET, SOCK_STREAM, 0));
    const OsFd other(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in port = {};
    port.sin_family = AF_INET;
    port.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    sockaddr_in shared = port;
    ASSERT_TRUE(bindTo(driver, &port) && listen(driver.Get(), 1) == 0);
    ASSERT_EQ(0, setsockopt(client.Get(), SOL_SOCKET, SO_BINDTODEVICE, "lo", 2));
    ASSERT_TRUE(bindTo(client, &shared) && bindTo(other, &shared) && listen(other.Get(), 1) == 0);
    ASSERT_EQ(0, connect(client.Get(), reinterpret_cast<sockaddr*>(&port), sizeof port));
    const OsFd accepted(accept(driver.Get(), nullptr, nullptr));
    EXPECT_EQ(std::nullopt, OsGetTcpPeerUser(accepted.Get()));
}

// Connects as another user again and again.
SECOND_PROCESS(IntrusiveClient)
{
    std::string text;
    for (EOSSTS status = setuid(65'534) == 0 ? OS_STS_SUCCESS : OS_STS_FAILED;
         status == OS_STS_SUCCESS;) {
        COsSocket socket;
        status = socket.Connect(a_args[0].c_str(), a_args[1].c_str());
        std::printf("%d\n", ReadText(socket, 10'000, &text));
        std::fflush(stdout);
    }
    return 0;
}

TEST(PrivateTcp, KeepsItsPortUntilAClientOfTheSameUserConnects)
{
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root can be somebody else";
    }
    COsSocket server;
    COsSocket client;
    char address[64];
    char port[16];
    ASSERT_EQ(OS_STS_SUCCESS, server.Create(nullptr, "0", OS_SOCKETTYPE_PRIVATETCP, "TEST"));
    ASSERT_EQ(OS_STS_SUCCESS, server.GetAddress(address, sizeof address, port, sizeof port));
    ASSERT_EQ(OS_STS_SUCCESS, server.Listen(3));
    ASSERT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
    client.Close(false); // the user of a closed connection is unknown
    SecondProcess intruder("IntrusiveClient", {address, port});
    EXPECT_EQ(OS_STS_TIMEOUT, server.Accept(500, nullptr, nullptr));
    EXPECT_EQ(std::to_string(OS_STS_PEERDIED), intruder.ReadLine());
    EXPECT_EQ(std::to_string(OS_STS_PEERDIED), intruder.ReadLine());

    ASSERT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
    ASSERT_EQ(OS_STS_SUCCESS, server.Accept(10'000, nullptr, nullptr));
    EXPECT_EQ(OS_STS_SUCCESS, WriteText(client, "hello"));
    std::string text;
    EXPECT_EQ(OS_STS_SUCCESS, ReadText(server, 10'000, &text));
    EXPECT_EQ("hello", text);
}

// The settings window gets the names of the driver's queues in TAV_UISOCKETS.
TEST(MessageQueue, OfTheDriverMustNotBelongToAnotherUser)
{
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root can give a queue to another user";
    }
    const TemporaryRoot tree;
    const SharedObjectFolder place(tree.Path("log"));
    COsSocket server;
    COsSocket client;
    char port[512];
    ASSERT_EQ(OS_STS_SUCCESS,
              server.Create(nullptr, "", OS_SOCKETTYPE_MESSAGEQUEUE_READONLY, "TEST"));
    ASSERT_EQ(OS_STS_SUCCESS, server.GetAddress(nullptr, 0, port, sizeof port));
    const OsFd queue(mq_open(("/" + std::string(port)).c_str(), O_RDONLY));
    ASSERT_EQ(0, fchown(queue.Get(), 65'534, 65'534));
    setenv("TAV_UISOCKETS", ("<port>" + std::string(port) + "</port>").c_str(), 1);
    EXPECT_EQ(OS_STS_FAILED, client.Connect("@MESSAGEQUEUE", port));
    setenv("TAV_UISOCKETS", "<port>wOther</port>", 1);
    EXPECT_EQ(OS_STS_SUCCESS, client.Connect("@MESSAGEQUEUE", port));
}

// Tests channels for one direction. The first letter of the port tells the client whether the
// server reads ("r") or writes ("w").
TEST_P(LocalChannel, CanTransferInOneDirectionOnly)
{
    const bool isShared = GetParam() == OS_SOCKETTYPE_SHAREDMEMORY;
    const int readOnly =
        isShared ? OS_SOCKETTYPE_SHAREDMEMORY_READONLY : OS_SOCKETTYPE_MESSAGEQUEUE_READONLY;
    for (const bool serverReads : {true, false}) {
        Create(static_cast<EOSSOCKETTYPE>(serverReads ? readOnly : readOnly + 1));
        EXPECT_STREQ(isShared ? "@SHAREDMEMORY" : "@MESSAGEQUEUE", address);
        EXPECT_THAT(port, MatchesRegex((serverReads ? "r" : "w") + std::string("[0-9]+TEST_pid") +
                                       std::to_string(getpid()) + "[.](socket|messagequeue)"));
        EXPECT_EQ(OS_STS_TIMEOUT, server.Accept(20, nullptr, nullptr));
        EXPECT_EQ(OS_STS_TIMEOUT, server.Accept(0, nullptr, nullptr)) << "it only looks";
        ASSERT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
        ASSERT_EQ(OS_STS_SUCCESS, server.Accept(1000, nullptr, nullptr));

        COsSocket& reader = serverReads ? server : client;
        COsSocket& writer = serverReads ? client : server;
        EXPECT_EQ(OS_STS_SUCCESS, WriteText(writer, "hello"));
        char piece[3];
        unsigned got = 0;
        EXPECT_EQ(OS_STS_SUCCESS, reader.ReadString(piece, sizeof piece, &got, 1000));
        EXPECT_EQ("hel", std::string(piece, got)) << "a small buffer loses nothing";
        EXPECT_EQ(OS_STS_SUCCESS, ReadText(reader, 1000, &text));
        EXPECT_EQ("lo", text);
        EXPECT_EQ(OS_STS_FAILED, WriteText(reader, "back"));
        EXPECT_EQ(OS_STS_FAILED, ReadText(writer, 0, &text));
    }
    if (isShared) {
        EXPECT_EQ(OS_STS_NOTOPEN, ReadText(client, 20, &text)) << "silence, for who reads texts";
        server.Close(false);
        EXPECT_EQ(OS_STS_PEERDIED, ReadText(client, 5000, &text)) << "it lives, but has closed";
    }
}

TEST_P(LocalChannel, RefusesBadNames)
{
    Create(GetParam());
    const std::string good = port;
    for (const std::string& bad :
         {std::string(), std::string("x1.socket"), "../socket/" + good, "r" + good, "w" + good}) {
        EXPECT_EQ(OS_STS_FAILED, client.Connect(address, bad.c_str())) << bad;
    }
    EXPECT_EQ(OS_STS_FAILED, client.Create(nullptr, "alone", GetParam(), "TEST"));
    EXPECT_EQ(OS_STS_FAILED, client.Connect("@SHAREDMEMORY2", "1")) << "the name of a host";
    EXPECT_EQ(OS_STS_SUCCESS, client.Connect(address, port));
}

std::string GetSocketTypeName(const testing::TestParamInfo<EOSSOCKETTYPE>& a_info)
{
    return a_info.param == OS_SOCKETTYPE_TCP            ? "Tcp"
           : a_info.param == OS_SOCKETTYPE_SHAREDMEMORY ? "SharedMemory"
                                                        : "MessageQueue";
}

INSTANTIATE_TEST_SUITE_P(, Channel,
                         testing::Values(OS_SOCKETTYPE_TCP, OS_SOCKETTYPE_SHAREDMEMORY,
                                         OS_SOCKETTYPE_MESSAGEQUEUE),
                         GetSocketTypeName);
INSTANTIATE_TEST_SUITE_P(, LocalChannel,
                         testing::Values(OS_SOCKETTYPE_SHAREDMEMORY, OS_SOCKETTYPE_MESSAGEQUEUE),
                         GetSocketTypeName);

} // namespace
