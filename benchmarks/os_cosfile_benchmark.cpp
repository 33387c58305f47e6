// Benchmarks of compressing logs and packing folders, compared with bzip2 and tar. They measure
// processor time, including that of bzip2 and tar, so that a busy computer doesn't change the
// results.

#include <benchmark/benchmark.h>
#include <cstdio>
#include <random>
#include <string>

#include "benchmarks/processor_time.h"
#include "os/file/package/os_filecompressor.h"
#include "tests/support/installed_tree.h"

namespace {

constexpr size_t s_megabyte = 1024 * 1024;

// Returns a text like the log of a driver during a scan. Some of its lines are frequent, others
// rare.
std::string CreateLogText(size_t a_size)
{
    struct Kind {
        const char* source;
        int line;
        char letter;
        const char* format;
    };
    static constexpr Kind kinds[] = {
        {"os_cosmem", 212, '.', "mem>>> addr:0x7f%06x%04x  size:%7d  new COsFileImpl"},
        {"os_cosmem", 231, '.', "mem>>> addr:0x7f%06x%04x delete-object %d"},
        {"os_cosfile", 118, '.', "FindFirst...</opt/morva/tav100/data/%06x/%04x/%d.xml>"},
        {"db_cdatabase", 1450, '.', "SetCurrentLong: id=%x window=%x value=%d"},
        {"db_cdbdatum", 388, '.', "FixCurrent %06x %04x %d"},
        {"dev_cdevice", 904, 'P', "<task bytes='%020d' id='%020d' reply='%020d'><set/></task>"},
        {"dev_cdevlink", 277, '.', "read block %d of %d bytes, image %d"},
        {"os_cossync", 640, '.', "spin lock %06x taken by %04x after %d us"},
        {"dev_cimgqueue", 73, '.', "image %d side %d waits behind %d others"},
        {"os_cosfile", 402, 'E', "Open failed...</var/log/tav/%06x-%04x.lock> %d"},
    };
    std::mt19937 random(3);
    std::string text;
    unsigned clock = 91'500'000;
    for (unsigned number = 0; text.size() < a_size; ++number) {
        const unsigned dice = random();
        // The first kinds are the most frequent.
        const Kind& kind = kinds[dice % 100 * (dice % 100) / 1000];
        clock += dice >> 28;
        char line[400];
        int length = std::snprintf(line, sizeof(line), "%05u %09u %-32s %5d     2 T%05u S%u V%c ",
                                   number % 100'000, clock, kind.source, kind.line,
                                   4711 + (dice >> 20) % 5, 4 + (dice >> 24) % 4, kind.letter);
        length += std::snprintf(line + length, sizeof(line) - length, kind.format, random() % 4096,
                                random() % 256, random() % 20'000);
        text.append(line, length) += "\r\n";
    }
    text.resize(a_size);
    return text;
}

bool Compress(const std::string& a_from, const std::string& a_to)
{
    OsFileCompressor compressor;
    OsFilePackageProgress record;
    OsFileProgress progress(nullptr, &record);
    COsFile from;
    COsFile to;
    uint64_t written = 0;
    return from.Open(a_from.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                     OS_FILESHARE_READWRITE) == OS_STS_SUCCESS &&
           to.Open(a_to.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE) ==
               OS_STS_SUCCESS &&
           compressor.Compress(to, &written, from, OS_FILECOMPRESSION_TEXT, progress) ==
               OS_STS_SUCCESS;
}

bool Decompress(const std::string& a_from, const std::string& a_to)
{
    OsFileCompressor compressor;
    OsFilePackageProgress record;
    OsFileProgress progress(nullptr, &record);
    COsFile from;
    uint64_t written = 0;
    return from.Open(a_from.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                     OS_FILESHARE_READWRITE) == OS_STS_SUCCESS &&
           compressor.Decompress(a_to.c_str(), &written, from, progress) == OS_STS_SUCCESS;
}

const TemporaryRoot& CreateLargeLog()
{
    static const TemporaryRoot tree;
    [[maybe_unused]] static const bool isMade = [] {
        TemporaryRoot::Write(tree.Path("driver.log"), CreateLogText(64 * s_megabyte));
        return true;
    }();
    return tree;
}

void CompressLog(benchmark::State& a_state)
{
    const TemporaryRoot& tree = CreateLargeLog();
    MeasureProcessorTime(a_state, 64 * s_megabyte,
                         [&] { return Compress(tree.Path("driver.log"), tree.Path("packed")); });
}
BENCHMARK(CompressLog)->UseManualTime()->Unit(benchmark::kMillisecond);

void CompressLogBzip2(benchmark::State& a_state)
{
    const TemporaryRoot& tree = CreateLargeLog();
    MeasureProcessorTime(a_state, 64 * s_megabyte, [&] {
        return RunProgramAndCheckExitCode({"bzip2", "-9", "-k", "-f", tree.Path("driver.log")});
    });
}
BENCHMARK(CompressLogBzip2)->UseManualTime()->Unit(benchmark::kMillisecond);

void DecompressLog(benchmark::State& a_state)
{
    const TemporaryRoot& tree = CreateLargeLog();
    Compress(tree.Path("driver.log"), tree.Path("packed"));
    MeasureProcessorTime(a_state, 64 * s_megabyte,
                         [&] { return Decompress(tree.Path("packed"), tree.Path("back")); });
}
BENCHMARK(DecompressLog)->UseManualTime()->Unit(benchmark::kMillisecond);

void DecompressLogBzip2(benchmark::State& a_state)
{
    const TemporaryRoot& tree = CreateLargeLog();
    RunProgramAndCheckExitCode({"bzip2", "-9", "-k", "-f", tree.Path("driver.log")});
    MeasureProcessorTime(a_state, 64 * s_megabyte, [&] {
        return RunProgramAndCheckExitCode({"bzip2", "-d", "-k", "-f", tree.Path("driver.log.bz2")});
    });
}
BENCHMARK(DecompressLogBzip2)->UseManualTime()->Unit(benchmark::kMillisecond);

// Compresses 1 MiB of text that repeats a_pattern. Such texts are difficult for compressors that
// sort strings, because long parts of the strings are equal.
void CompressMegabyte(benchmark::State& a_state, const std::string& a_pattern)
{
    const TemporaryRoot tree;
    std::string text;
    while (text.size() < s_megabyte) {
        text += a_pattern;
    }
    text.resize(s_megabyte);
    TemporaryRoot::Write(tree.Path("text"), text);
    MeasureProcessorTime(a_state, s_megabyte,
                         [&] { return Compress(tree.Path("text"), tree.Path("packed")); });
}
BENCHMARK_CAPTURE(CompressMegabyte, Log, CreateLogText(s_megabyte))->UseManualTime();
BENCHMARK_CAPTURE(CompressMegabyte, Letter, std::string("a"))->UseManualTime();
BENCHMARK_CAPTURE(CompressMegabyte, Pattern, CreateLogText(1000))->UseManualTime();

constexpr size_t s_files = 10'000;
constexpr size_t s_fileSize = 2000;

const TemporaryRoot& CreateSmallLogs()
{
    static const TemporaryRoot tree;
    [[maybe_unused]] static const bool isMade = [] {
        const std::string log = CreateLogText(s_files * s_fileSize);
        for (size_t file = 0; file < s_files; ++file) {
            TemporaryRoot::Write(tree.Path("tree/" + std::to_string(file / 100) + '/' +
                                           std::to_string(file) + ".log"),
                                 log.substr(file * s_fileSize, s_fileSize));
        }
        return true;
    }();
    return tree;
}

void PackageTree(benchmark::State& a_state)
{
    const TemporaryRoot& tree = CreateSmallLogs();
    MeasureProcessorTime(a_state, s_files * s_fileSize, [&] {
        return COsFile::Package(tree.Path("package").c_str(), tree.Path("tree").c_str(), true,
                                OS_FILEPACKAGE_NEW, true, OS_FILECOMPRESSION_AUTOMATIC, nullptr,
                                nullptr) == OS_STS_SUCCESS;
    });
}
BENCHMARK(PackageTree)->UseManualTime()->Unit(benchmark::kMillisecond);

void PackageTreeTar(benchmark::State& a_state)
{
    const TemporaryRoot& tree = CreateSmallLogs();
    MeasureProcessorTime(a_state, s_files * s_fileSize, [&] {
        return RunProgramAndCheckExitCode(
            {"tar", "-C", tree.Path(""), "-cjf", tree.Path("tar"), "tree"});
    });
}
BENCHMARK(PackageTreeTar)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace
