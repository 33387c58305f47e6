// Benchmark of writing the tasks of a scan setup, compared with writing the same texts with
// snprintf.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "os/document/os_cosxmltask.h"
#include "tests/support/loaded_database.h"

namespace {

// A line of a task: a complete element with its value, or only a start tag or end tag.
struct Line {
    std::string indent;
    std::string name;
    std::string value;
    bool isElement;
};

std::vector<Line> ParseLines(std::string_view a_xml)
{
    std::vector<Line> lines;
    while (!a_xml.empty()) {
        const std::string_view line = a_xml.substr(0, a_xml.find('\n'));
        a_xml.remove_prefix(line.size() + 1);
        const size_t open = line.find('<');
        const size_t end = line.find('>');
        const size_t close = line.rfind("</");
        const bool isElement = close != line.npos && close > end;
        const std::string indent(line.substr(0, open));
        if (isElement) {
            lines.push_back({indent, std::string(line.substr(open + 1, end - open - 1)),
                             std::string(line.substr(end + 1, close - end - 1)), true});
        } else {
            lines.push_back({indent, std::string(line.substr(open)), "", false});
        }
    }
    return lines;
}

struct ScanSetup {
    EOSSTS StoreTask()
    {
        tasks.push_back(loaded.db.GetDbMakeXml()->GetTaskBuffer());
        return OS_STS_SUCCESS;
    }
    EOSSTS IgnoreTask()
    {
        benchmark::DoNotOptimize(loaded.db.GetDbMakeXml());
        return OS_STS_SUCCESS;
    }

    LoadedDatabase loaded{"tav900"};
    std::vector<std::string> tasks;
};

size_t Print(char* a_buffer, size_t a_size, const std::vector<Line>& a_lines)
{
    size_t length = 0;
    for (const Line& line : a_lines) {
        const char* const indent = line.indent.c_str();
        const char* const name = line.name.c_str();
        length += line.isElement
                      ? std::snprintf(a_buffer + length, a_size - length, "%s<%s>%s</%s>\n", indent,
                                      name, line.value.c_str(), name)
                      : std::snprintf(a_buffer + length, a_size - length, "%s%s\n", indent, name);
    }
    return length;
}

void Setup_MakeXmlAll(benchmark::State& a_state)
{
    ScanSetup scan;
    for (auto _ : a_state) {
        if (scan.loaded.db.MakeXmlAll(nullptr, [&] { return scan.IgnoreTask(); }) !=
            OS_STS_SUCCESS) {
            a_state.SkipWithError("the set-up failed");
        }
    }
}
BENCHMARK(Setup_MakeXmlAll);

void Setup_snprintf(benchmark::State& a_state)
{
    ScanSetup scan;
    std::vector<char> buffer(0x60000);
    std::vector<std::vector<Line>> all;
    if (scan.loaded.db.MakeXmlAll(nullptr, [&] { return scan.StoreTask(); }) != OS_STS_SUCCESS) {
        a_state.SkipWithError("the set-up failed");
    }
    for (const std::string& document : scan.tasks) {
        all.push_back(ParseLines(document));
        Print(buffer.data(), buffer.size(), all.back());
        if (document != buffer.data()) {
            a_state.SkipWithError("the texts differ");
        }
    }
    for (auto _ : a_state) {
        for (const std::vector<Line>& lines : all) {
            Print(buffer.data(), buffer.size(), lines);
            benchmark::DoNotOptimize(buffer.data());
        }
    }
}
BENCHMARK(Setup_snprintf);

} // namespace
