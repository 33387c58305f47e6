// Benchmark of starting a program that opens a driver and a session, and closes both. It is
// compared with scanimage, which opens and closes its test device (Debian package sane-utils).
//
// To compare the times, use --benchmark_repetitions=15. On a busy computer, also use
// --benchmark_enable_random_interleaving=true.

#include <benchmark/benchmark.h>

#include <fcntl.h>
#include <filesystem>
#include <spawn.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

#include "tests/support/installed_tree.h"

static void Run(benchmark::State& a_state, std::vector<std::string> a_command)
{
    std::vector<char*> arguments;
    for (std::string& argument : a_command) {
        arguments.push_back(argument.data());
    }
    arguments.push_back(nullptr);
    posix_spawn_file_actions_t silence; // hides scanimage's message that it has nothing to do
    posix_spawn_file_actions_init(&silence);
    posix_spawn_file_actions_addopen(&silence, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    for (auto step : a_state) {
        pid_t program = 0;
        int status = 0;
        if (posix_spawnp(&program, arguments[0], &silence, nullptr, arguments.data(), environ) !=
                0 ||
            waitpid(program, &status, 0) != program || status != 0) {
            a_state.SkipWithError((a_command.front() + " fails, or isn't installed").c_str());
            break;
        }
    }
    posix_spawn_file_actions_destroy(&silence);
}

// If a_isMirelOff is "1", the driver doesn't use the imaging component.
static void Opening_Driver(benchmark::State& a_state, const char* a_isMirelOff)
{
    static const TemporaryRoot tree; // shared, so that only the first start creates folders
    if (!std::filesystem::exists(tree.Path("opt"))) {
        std::filesystem::create_directory_symlink(STAGE_DIR "/opt", tree.Path("opt"));
    }
    TemporaryRoot::Write(tree.Path("var/morva/tav100/driver/const.ini"),
                         std::string("[dsIdentity]\nForceMirelOff=") + a_isMirelOff + "\n");
    Run(a_state, {OPENING_PROGRAM, tree.Path("opt/morva/tav100/lib/scancore.so")});
}
static void Opening_Scanimage(benchmark::State& a_state)
{
    Run(a_state, {"scanimage", "-d", "test", "-n"});
}

static void SetIterations(benchmark::internal::Benchmark* a_benchmark)
{
    a_benchmark->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);
}
BENCHMARK_CAPTURE(Opening_Driver, Bare, "1")->Apply(SetIterations);
BENCHMARK_CAPTURE(Opening_Driver, Mirel, "0")->Apply(SetIterations);
BENCHMARK(Opening_Scanimage)->Apply(SetIterations);
