// Runs an imaging component outside of the driver's process, so that the driver survives if the
// component crashes or runs out of memory:
//     ravexe dll:LIBRARY entry:FUNCTION addr:ADDRESS port:PORT pid:DRIVER maxmemory:BYTES
// The program ignores maxmemory.

#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <netinet/tcp.h>
#include <string>
#include <string_view>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

using Entry = const char*(const char*);

static constexpr std::string_view s_end = "</task>";

static std::string FindArgument(int a_count, char** a_arguments, std::string_view a_name)
{
    for (int i = 1; i < a_count; ++i) {
        const std::string_view argument = a_arguments[i];
        if (argument.starts_with(a_name) && argument.substr(a_name.size()).starts_with(':')) {
            return std::string(argument.substr(a_name.size() + 1));
        }
    }
    return {};
}

static int Connect(const std::string& a_address, const std::string& a_port)
{
    sockaddr_in driver = {};
    driver.sin_family = AF_INET;
    driver.sin_port = htons(static_cast<uint16_t>(atoi(a_port.c_str())));
    const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const int on = 1;
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on); // send replies without delay
    const bool isConnected =
        inet_pton(AF_INET, a_address.c_str(), &driver.sin_addr) == 1 &&
        connect(connection, reinterpret_cast<const sockaddr*>(&driver), sizeof driver) == 0;
    return isConnected ? connection : -1;
}

static bool Send(int a_connection, std::string_view a_text)
{
    while (!a_text.empty()) {
        const ssize_t sent = send(a_connection, a_text.data(), a_text.size(), MSG_NOSIGNAL);
        if (sent <= 0) {
            return false;
        }
        a_text.remove_prefix(static_cast<size_t>(sent));
    }
    return true;
}

// Sends a reply in two pieces, and divides it within the end tag. This tests whether the driver can
// read a reply that arrives in pieces.
static bool SendReplyInPieces(int a_connection, std::string_view a_reply)
{
    const size_t middle = a_reply.size() - std::min(a_reply.size(), s_end.size() / 2);
    return Send(a_connection, a_reply.substr(0, middle)) &&
           Send(a_connection, a_reply.substr(middle));
}

static void ProcessTasks(int a_socket, Entry* a_entryFunction)
{
    static char piece[0x10000];
    std::string task;
    for (ssize_t size; (size = read(a_socket, piece, sizeof piece)) > 0;) {
        task.append(piece, static_cast<size_t>(size));
        if (task.find(s_end) == task.npos) {
            continue;
        }
        const char* const reply = a_entryFunction(task.c_str());
        if (reply != nullptr && !SendReplyInPieces(a_socket, reply)) {
            return;
        }
        task.clear();
    }
}

int main(int a_argc, char** a_argv)
{
    const auto argument = [&](std::string_view a_name) {
        return FindArgument(a_argc, a_argv, a_name);
    };
    std::thread([driver = atoi(argument("pid").c_str())] {
        // Ends this process when the driver has ended, even if the component hangs.
        while (kill(driver, 0) == 0) {
            sleep(1);
        }
        _exit(1);
    }).detach();
    const std::string name = argument("dll");
    void* const library = dlopen((name.ends_with(".so") ? name : name + ".so").c_str(), RTLD_NOW);
    void* const entry = library == nullptr ? nullptr : dlsym(library, argument("entry").c_str());
    if (entry == nullptr) {
        fprintf(stderr, "ravexe: %s\n", dlerror());
        return 1;
    }
    const int connection = Connect(argument("addr"), argument("port"));
    if (getppid() != atoi(argument("pid").c_str())) {
        return 1; // the driver has ended, so another user could have taken over the port
    }
    if (connection < 0) {
        perror("ravexe");
        return 1;
    }
    ProcessTasks(connection, reinterpret_cast<Entry*>(entry));
    return 0;
}
