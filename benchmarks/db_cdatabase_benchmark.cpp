// Benchmarks of the database: loading it, adapting it to a model, and changing settings. For
// comparison, other benchmarks only parse XML texts.

#include <benchmark/benchmark.h>
#include <pugixml.hpp>

#include <dlfcn.h>
#include <string>
#include <string_view>
#include <vector>

#include "db/model/db_cdblabel.h"
#include "db/values/db_cdbenum.h"
#include "os/document/os_cosxml.h"
#include "os/document/os_cosxmltask.h"
#include "tests/support/loaded_database.h"

static void CDatabaseSet(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    const DbSetting source = DbGetSetting(DB_ID_PAPERSOURCE);
    const int values[] = {source.GetValueList()[0], source.GetValueList()[1]};
    size_t turn = 0;
    for (auto _ : a_state) {
        if (source.Set(values[++turn % 2]) != DB_STS_SUCCESS) {
            a_state.SkipWithError("refused");
        }
    }
}
BENCHMARK(CDatabaseSet);

// Handlers for the benchmark DispatchSetTask, which parses a task, calls these handlers and writes
// a reply. The handlers don't change any setting.
class SetBenchmarkHandlers {
public:
    OS_XML_HANDLER(SetBenchmarkHandlers, Enter)
    {
        m_seen += a_callback->content[0];
        return OS_STS_SUCCESS;
    }
    size_t m_seen = 0;
};

static void DispatchSetTask(benchmark::State& a_state)
{
    const std::string task = "<task bytes='00000000000000000191' id='00000000000000000007' "
                             "reply='00000000000000000000'>\n\t<set>\n\t\t<id>papersource</id>\n"
                             "\t\t<value>adf</value>\n\t</set>\n</task>\n";
    LoadedDatabase model("tav900");
    CDatabase& db = model.db;
    COsXml xml;
    SetBenchmarkHandlers handlers;
    if (xml.DispatchAddObject("this", "SetBenchmarkHandlers", &handlers) != OS_STS_SUCCESS ||
        xml.DispatchLoad("<task enter='this.Enter'><set enter='this.Enter'><id enter='this.Enter'/>"
                         "<value enter='this.Enter'/></set></task>",
                         dlopen(nullptr, RTLD_NOW)) != OS_STS_SUCCESS) {
        a_state.SkipWithError("not loaded");
    }
    for (auto _ : a_state) {
        if (xml.DocumentLoadAndDispatch(task.c_str(), task.size(), nullptr) != OS_STS_SUCCESS) {
            a_state.SkipWithError("not dispatched");
        }
        db.CreateTaskReportStatus("success", nullptr, true);
    }
    benchmark::DoNotOptimize(handlers.m_seen);
}
BENCHMARK(DispatchSetTask);

static void CDatabaseFixDefaultAll(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    // Create the sound file for which FixDefaultAll searches.
    const TemporaryRoot& tree = model.Tree();
    TemporaryRoot::Write(tree.Path("opt/morva/tav100/lib/profiles/sounds/multifeed.wav"), "RIFF");
    for (auto _ : a_state) {
        model.db.FixDefaultAll();
    }
}
BENCHMARK(CDatabaseFixDefaultAll)->Unit(benchmark::kMicrosecond);

// Changes one setting after the other. Uses only settings that offer several values. The argument
// is the number of changes.
static void CDatabaseSetInTurn(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    std::vector<CDbEnum*> choices;
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum != nullptr;
         datum = CDbDatum::DbDatumFindNext(datum)) {
        if (datum->GetContainerType() == DB_CONTAINERTYPE_ENUM && datum->IsModifiable() &&
            datum->GetId() != DB_ID_LANGUAGE) {
            auto* const list = static_cast<CDbEnum*>(datum);
            if (list->GetCurrentItemCount() > 1 &&
                DbSetting(list).Set(list->GetCurrentItem(1)) == DB_STS_SUCCESS) {
                choices.push_back(list);
            }
        }
    }
    size_t turn = 0;
    for (auto _ : a_state) {
        for (int i = 0; i < a_state.range(0); ++i, ++turn) {
            CDbEnum* const datum = choices[turn % choices.size()];
            const int other = static_cast<int>(turn / choices.size() % 2);
            benchmark::DoNotOptimize(DbSetting(datum).Set(datum->GetCurrentItem(other)));
        }
    }
}
BENCHMARK(CDatabaseSetInTurn)->Arg(300)->Arg(1000)->Unit(benchmark::kMicrosecond);

static void CDatabaseLoad(benchmark::State& a_state)
{
    RunningServices services;
    for (auto _ : a_state) {
        CDatabase db;
        LoadModelSettings(db, "tav900");
    }
}
BENCHMARK(CDatabaseLoad)->Unit(benchmark::kMicrosecond);

// Removes all languages except English from the text of the resource LABELS.
static std::string RemoveOtherLanguages(std::string_view a_labels)
{
    std::string text;
    while (!a_labels.empty()) {
        const char letter = a_labels.size() > 3 && a_labels[2] == '>' ? a_labels[1] : '\0';
        const bool isOther = a_labels[0] == '<' && letter >= 'd' && letter <= 'u';
        const size_t end = isOther ? a_labels.find(std::string{'<', '/', letter, '>'}) + 4 : 1;
        text += isOther ? "" : a_labels.substr(0, end);
        a_labels.remove_prefix(end);
    }
    return text;
}

// Loads the English labels from the text of the resource LABELS. The argument is the number of
// languages in this text.
static void CDbLabelOpen(benchmark::State& a_state)
{
    RunningServices services;
    COsResource resource;
    if (resource.Open(g_osResourceLocal, "LABELS") != OS_STS_SUCCESS) {
        a_state.SkipWithError("LABELS");
    }
    const std::string one = a_state.range(0) == 1 ? RemoveOtherLanguages(resource.GetText()) : "";
    for (auto _ : a_state) {
        CDbLabel labels;
        if (labels.Open(one) != OS_STS_SUCCESS) {
            a_state.SkipWithError("not loaded");
        }
    }
}
BENCHMARK(CDbLabelOpen)->ArgName("languages")->Arg(1)->Arg(19)->Unit(benchmark::kMicrosecond);

static void PugixmlLoadResources(benchmark::State& a_state)
{
    RunningServices services;
    std::vector<std::string> texts;
    for (const char* name : {"LOOKUP", "DATABASE", "LABELS", "DBCONFIG"}) {
        COsResource resource;
        if (resource.Open(g_osResourceLocal, name) != OS_STS_SUCCESS) {
            a_state.SkipWithError(name);
        }
        texts.emplace_back(resource.GetText());
    }
    std::vector<pugi::xml_document> documents(texts.size());
    const auto load = [&] {
        for (size_t i = 0; i < texts.size(); ++i) {
            if (!documents[i].load_buffer(texts[i].data(), texts[i].size())) {
                a_state.SkipWithError("not loaded");
            }
        }
    };
    load();
    // This vector is allocated behind the documents, so the heap can't return their memory to the
    // system after each pass. See PugixmlLoad.
    const std::vector<char> behind(100000);
    for (auto _ : a_state) {
        load();
    }
}
BENCHMARK(PugixmlLoadResources)->Unit(benchmark::kMicrosecond);
