// Benchmark of moving data from one process to another: with the channels of COsSocket, compared
// with a pipe. The argument is the size of the buffers in bytes.

#include <benchmark/benchmark.h>
#include <csignal>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "os/channel/os_cossocket.h"
#include "tests/support/installed_tree.h"
#include "tests/support/meeting_place.h"

namespace {

constexpr size_t s_total = 256 << 20;

// Measures how fast a second process can send data to this process. The second process calls
// a_write. This process calls a_read, which returns the number of bytes, or 0 on failure.
template <class Write, class Read>
void Move(benchmark::State& a_state, Write a_write, Read a_read)
{
    std::vector<unsigned char> buffer(static_cast<size_t>(a_state.range(0)), 'x');
    const pid_t writer = fork();
    if (writer == 0) {
        while (a_write(buffer)) {
        }
        _exit(0);
    }
    for (auto _ : a_state) {
        for (size_t moved = 0; moved < s_total;) {
            const size_t count = a_read(buffer);
            if (count == 0) {
                a_state.SkipWithError("the writer has gone");
                break;
            }
            moved += count;
        }
    }
    a_state.SetBytesProcessed(static_cast<int64_t>(a_state.iterations() * s_total));
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
}

void Pipe(benchmark::State& a_state)
{
    int ends[2];
    if (pipe(ends) != 0) {
        return a_state.SkipWithError("no pipe");
    }
    const auto write = [&](const auto& a_piece) {
        return ::write(ends[1], a_piece.data(), a_piece.size()) > 0;
    };
    const auto read = [&](auto& a_buffer) {
        return static_cast<size_t>(::read(ends[0], a_buffer.data(), a_buffer.size()));
    };
    Move(a_state, write, read);
    close(ends[0]);
    close(ends[1]);
}

void Channel(benchmark::State& a_state, EOSSOCKETTYPE a_type)
{
    const TemporaryRoot tree;
    const SharedObjectFolder place(tree.RootPath());
    COsSocket server;
    COsSocket client;
    char address[64];
    char port[512];
    if (server.Create(nullptr, "", a_type, "BENCHMARK") != OS_STS_SUCCESS ||
        server.GetAddress(address, sizeof address, port, sizeof port) != OS_STS_SUCCESS ||
        client.Connect(address, port) != OS_STS_SUCCESS ||
        server.Accept(1000, nullptr, nullptr) != OS_STS_SUCCESS) {
        return a_state.SkipWithError("no channel");
    }
    const auto write = [&](const auto& a_piece) {
        return client.Write(a_piece.data(), a_piece.size(), nullptr) == OS_STS_SUCCESS;
    };
    const auto read = [&](auto& a_buffer) {
        unsigned count = 0;
        // If this fails, count is 0.
        std::ignore = server.Read(a_buffer.data(), a_buffer.size(), &count, 10'000);
        return static_cast<size_t>(count);
    };
    Move(a_state, write, read);
}

void SharedMemory(benchmark::State& a_state)
{
    Channel(a_state, OS_SOCKETTYPE_SHAREDMEMORY_READONLY);
}
void MessageQueue(benchmark::State& a_state)
{
    Channel(a_state, OS_SOCKETTYPE_MESSAGEQUEUE_READONLY);
}

void SetBufferSizes(benchmark::internal::Benchmark* a_benchmark)
{
    a_benchmark->Arg(1 << 10)->Arg(64 << 10)->UseRealTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK(Pipe)->Apply(SetBufferSizes);
BENCHMARK(SharedMemory)->Apply(SetBufferSizes);
BENCHMARK(MessageQueue)->Apply(SetBufferSizes);

} // namespace
