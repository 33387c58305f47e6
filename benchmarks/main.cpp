// Runs the benchmarks, or only those that a filter selects:
//     scancore_benchmarks --benchmark_filter='COsXml.*'
//
// Successive benchmarks whose names begin with the same word are a group. Each group runs in a
// separate process. It therefore doesn't affect the results of the others, and can open a driver of
// its own.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <memory>
#include <spawn.h>
#include <sstream>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

// Returns the names of the benchmarks that a_arguments select, one per line.
static std::stringstream ListBenchmarks(std::vector<char*> a_arguments)
{
    std::string list = "--benchmark_list_tests=true";
    a_arguments.push_back(list.data());
    int count = static_cast<int>(a_arguments.size());
    benchmark::Initialize(&count, a_arguments.data());
    std::stringstream names;
    benchmark::ConsoleReporter reporter;
    reporter.SetOutputStream(&names);
    benchmark::RunSpecifiedBenchmarks(&reporter);
    return names;
}

// Divides the benchmarks in a_names into groups, as described above. Returns a command-line
// argument for each group, which selects its benchmarks.
static std::vector<std::string> CreateGroupFilters(std::stringstream a_names)
{
    std::vector<std::string> groups;
    std::string last;
    for (std::string name; std::getline(a_names, name);) {
        const std::string word = name.substr(0, name.find_first_of("_/"));
        if (word == last) {
            groups.back().insert(groups.back().size() - 2, "|" + name);
        } else {
            groups.push_back("--benchmark_filter=^(" + name + ")$");
        }
        last = word;
    }
    return groups;
}

// Prints the same output as the default reporter, and remembers whether a benchmark has failed.
class Reporter : public benchmark::BenchmarkReporter {
public:
    bool ReportContext(const Context& a_context) override
    {
        return m_defaultReporter->ReportContext(a_context);
    }
    void ReportRuns(const std::vector<Run>& a_runs) override
    {
        m_hasFailed = m_hasFailed || std::ranges::any_of(a_runs, &Run::error_occurred);
        m_defaultReporter->ReportRuns(a_runs);
    }
    void Finalize() override { m_defaultReporter->Finalize(); }
    bool HasFailed() const { return m_hasFailed; }

private:
    const std::unique_ptr<BenchmarkReporter> m_defaultReporter{
        benchmark::CreateDefaultDisplayReporter()};
    bool m_hasFailed = false;
};

static bool Run(std::vector<char*> a_arguments, std::string a_filter)
{
    a_arguments.push_back(a_filter.data()); // overrides a filter in a_arguments
    a_arguments.push_back(nullptr);
    pid_t program = 0;
    int status = 0;
    return posix_spawn(&program, "/proc/self/exe", nullptr, nullptr, a_arguments.data(), environ) ==
               0 &&
           waitpid(program, &status, 0) == program && status == 0;
}

int main(int a_argc, char** a_argv)
{
    static constexpr const char* s_isGroup = "SCANCORE_BENCHMARK_GROUP";
    if (const char* const group = getenv(s_isGroup)) {
        if (*group != '0') {
            // Hides the description of the computer, which the process for the first group of
            // benchmarks has already printed.
            std::cerr.setstate(std::ios::failbit);
        }
        benchmark::Initialize(&a_argc, a_argv);
        Reporter reporter;
        benchmark::RunSpecifiedBenchmarks(&reporter);
        return reporter.HasFailed() ? EXIT_FAILURE : EXIT_SUCCESS;
    }
    const std::vector<char*> arguments(a_argv, a_argv + a_argc);
    const std::vector<std::string> groups = CreateGroupFilters(ListBenchmarks(arguments));
    bool isWell = !groups.empty();
    for (size_t i = 0; i < groups.size(); ++i) {
        setenv(s_isGroup, std::to_string(i).c_str(), 1);
        isWell = Run(arguments, groups[i]) && isWell;
    }
    return isWell ? EXIT_SUCCESS : EXIT_FAILURE;
}
