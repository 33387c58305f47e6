// Benchmarks of parsing a driver task, compared with another parser, and of calling its handlers.

#include <benchmark/benchmark.h>
#include <pugixml.hpp>

#include <dlfcn.h>
#include <string>
#include <vector>

#include "os/document/os_cosxml.h"

// Returns a task of 64 KiB that changes one setting after another.
static const std::string& GetLargeTask()
{
    static const std::string text = [] {
        std::string task = "<task bytes='00000000000000065536' id='00000000000000000007' "
                           "reply='00000000000000000000'>\n\t<setmany>\n";
        for (int number = 0; task.size() < 65536 - 200; ++number) {
            const std::string digits = std::to_string(number);
            task += "\t\t<set>\n\t\t\t<id>capability" + digits + "</id>\n\t\t\t<window>" +
                    std::to_string(number % 4) + "</window>\n\t\t\t<value>" + digits +
                    "00</value>\n\t\t</set>\n";
        }
        return task + "\t</setmany>\n</task>\n";
    }();
    return text;
}

class XmlBenchmarkHandlers {
public:
    OS_XML_HANDLER(XmlBenchmarkHandlers, Enter)
    {
        m_seen += a_callback->content[0];
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(XmlBenchmarkHandlers, Exit)
    {
        ++m_commands;
        return OS_STS_SUCCESS;
    }
    size_t m_seen = 0;
    size_t m_commands = 0;
};

// Returns a template that assigns handlers to 200 elements. Most of them are commands with three
// arguments.
static std::string CreateTemplate()
{
    const auto command = [](const std::string& a_name) {
        return "<" + a_name +
               " enter='this.Enter' exit='this.Exit'><id enter='this.Enter'/>"
               "<window enter='this.Enter'/><value enter='this.Enter'/></" +
               a_name + ">";
    };
    std::string text = "<task enter='this.Enter'>";
    for (int number = 0; number < 48; ++number) {
        text += command("command" + std::to_string(number));
    }
    return text + "<setmany exit='this.Exit'>" + command("set") +
           "</setmany><uiend exit='this.Exit'/><uibegin exit='this.Exit'/></task>";
}

static void COsXmlLoad(benchmark::State& a_state)
{
    COsXml xml;
    for (auto _ : a_state) {
        if (xml.DocumentLoad(GetLargeTask().data(), GetLargeTask().size()) != OS_STS_SUCCESS) {
            a_state.SkipWithError("not loaded");
        }
    }
    a_state.SetBytesProcessed(static_cast<int64_t>(a_state.iterations() * GetLargeTask().size()));
}
BENCHMARK(COsXmlLoad);

static void PugixmlLoad(benchmark::State& a_state)
{
    pugi::xml_document xml;
    xml.load_buffer(GetLargeTask().data(), GetLargeTask().size());
    // This vector is allocated behind the document, so the heap can't return the document's memory
    // to the system after each pass. Otherwise, the benchmark would mostly measure the system.
    const std::vector<char> behind(100000);
    for (auto _ : a_state) {
        if (!xml.load_buffer(GetLargeTask().data(), GetLargeTask().size())) {
            a_state.SkipWithError("not loaded");
        }
    }
    a_state.SetBytesProcessed(static_cast<int64_t>(a_state.iterations() * GetLargeTask().size()));
}
BENCHMARK(PugixmlLoad);

static void COsXmlDispatch(benchmark::State& a_state)
{
    COsXml xml;
    XmlBenchmarkHandlers handlers;
    if (xml.DispatchAddObject("this", "XmlBenchmarkHandlers", &handlers) != OS_STS_SUCCESS ||
        xml.DispatchLoad(CreateTemplate().c_str(), dlopen(nullptr, RTLD_NOW)) != OS_STS_SUCCESS ||
        xml.DocumentLoad(GetLargeTask().data(), GetLargeTask().size()) != OS_STS_SUCCESS) {
        a_state.SkipWithError("not loaded");
    }
    for (auto _ : a_state) {
        if (xml.Dispatch(nullptr) != OS_STS_SUCCESS) {
            a_state.SkipWithError("not dispatched");
        }
    }
    a_state.counters["commands"] =
        static_cast<double>(handlers.m_commands) / static_cast<double>(a_state.iterations());
    benchmark::DoNotOptimize(handlers.m_seen);
}
BENCHMARK(COsXmlDispatch);
