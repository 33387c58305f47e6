// Benchmark of writing a reply with 1,000 values, compared with writing the same text with
// snprintf.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "os/document/os_cosxmltask.h"

namespace {

// An element of the reply. Its value is a keyword or a number.
struct Value {
    // Names repeat after 300 values: values 0 and 300 are both capability0.
    std::string name;
    std::string word; // empty if the value is a number
    int number;
};

std::vector<Value> CreateValues()
{
    std::vector<Value> values;
    for (int i = 0; i < 1000; ++i) {
        // Even values are numbers and odd ones are words. Value 2 is the number 15838; value 1 is
        // bitonalfront, and its number 7919 isn't written.
        values.push_back(
            {"capability" + std::to_string(i % 300), i % 2 == 0 ? "" : "bitonalfront", i * 7919});
    }
    return values;
}

constexpr size_t s_size = 0x60000; // buffer size for the driver's replies

// Writes the whole reply into the task's own buffer. The ID 1 and the reply number 2 must match
// those in WriteWithPrintf, or the comparison of the texts fails.
void WriteWithTask(COsXmlTask& a_task, const std::vector<Value>& a_values)
{
    a_task.StartTask(1, 2, nullptr);
    a_task.StartCommand("reportvalues", 1);
    for (const Value& value : a_values) {
        if (value.word.empty()) {
            a_task.AddArgument(value.name.c_str(), value.number);
        } else {
            a_task.AddArgument(value.name.c_str(), value.word.c_str());
        }
    }
    a_task.FinalizeCommand("reportvalues");
    a_task.FinalizeTask();
}

// Writes the envelope twice: first with 0 bytes as a placeholder, then with the total length once
// that is known. Returns the length without the terminating null.
size_t WriteWithPrintf(char* a_buffer, const std::vector<Value>& a_values)
{
    static constexpr const char* envelope = "<task bytes='%020d' id='%020d' reply='%020d'>\n";
    size_t length = std::snprintf(a_buffer, s_size, envelope, 0, 1, 2);
    const auto add = [&](const char* a_format, auto... a_args) {
        // Appends at the current end. snprintf returns the length that the text needs, even if it
        // was cut, so this relies on the buffer being large enough. A value takes at most 46
        // bytes, so 1,000 of them stay far below s_size.
        length += std::snprintf(a_buffer + length, s_size - length, a_format, a_args...);
    };
    add("\t<%s>\n", "reportvalues");
    for (const Value& value : a_values) {
        const char* const name = value.name.c_str();
        if (value.word.empty()) {
            add("\t\t<%s>%d</%s>\n", name, value.number, name);
        } else {
            add("\t\t<%s>%s</%s>\n", name, value.word.c_str(), name);
        }
    }
    add("\t</%s>\n", "reportvalues");
    add("%s", "</task>\n");
    // The envelope is 91 characters long, whatever the numbers are, because each is padded to 20
    // digits. It fits here with its null.
    char first[96];
    std::snprintf(first, sizeof(first), envelope, static_cast<int>(length), 1, 2);
    // Copies without the null, which would otherwise end the text right after the envelope.
    std::memcpy(a_buffer, first, std::strlen(first));
    return length;
}

void Reply_COsXmlTask(benchmark::State& a_state)
{
    const std::vector<Value> values = CreateValues();
    COsXmlTask task(nullptr, s_size);
    std::vector<char> expected(s_size);
    WriteWithPrintf(expected.data(), values);
    WriteWithTask(task, values);
    // The times are only comparable if both ways produce the same text, so this is checked before
    // the timing.
    if (std::strcmp(expected.data(), task.GetTaskBuffer()) != 0) {
        a_state.SkipWithError("the texts differ");
    }
    for (auto _ : a_state) {
        WriteWithTask(task, values);
        benchmark::DoNotOptimize(task.GetTaskBuffer());
    }
    a_state.SetBytesProcessed(a_state.iterations() * task.Size());
}
BENCHMARK(Reply_COsXmlTask);

void Reply_snprintf(benchmark::State& a_state)
{
    const std::vector<Value> values = CreateValues();
    std::vector<char> buffer(s_size);
    size_t length = 0;
    for (auto _ : a_state) {
        length = WriteWithPrintf(buffer.data(), values);
        benchmark::DoNotOptimize(buffer.data());
    }
    a_state.SetBytesProcessed(a_state.iterations() * length);
}
BENCHMARK(Reply_snprintf);

} // namespace
