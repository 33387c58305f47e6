// Profiles: applying one, beside CDatabaseSets/300, and finding a thousand at the start, beside
// reading their files.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "tests/support/loaded_database.h"

namespace fs = std::filesystem;

static fs::path Folder()
{
    return fs::path(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) / "profiles";
}

static void ProfileSetCurrent(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    if (model.db.ProfileCreate("Invoices", "") != DB_STS_SUCCESS) {
        a_state.SkipWithError("not saved");
    }
    for (auto _ : a_state) {
        if (model.db.ProfileSetCurrent(nullptr) != DB_STS_SUCCESS) {
            a_state.SkipWithError("not applied");
        }
    }
}
BENCHMARK(ProfileSetCurrent)->Unit(benchmark::kMicrosecond);

static constexpr int s_count = 1000;

// Copies of a whole profile, each with a name of its own.
static void MakeProfiles(CDatabase& a_db)
{
    std::ignore = a_db.ProfileCreate("Invoices", "");
    const std::string one = fs::directory_iterator(Folder())->path();
    const std::string text = InstalledTree::Read(one);
    for (int i = 1; i < s_count; ++i) {
        const std::string name = std::to_string(i);
        std::string other = text;
        other.replace(other.find("Invoices"), 8, name);
        InstalledTree::Write(Folder() / (name + ".profile"), other);
    }
}

static void ProfileListLoad(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    if (a_state.range(0) != 0) {
        MakeProfiles(model.db);
    }
    for (auto _ : a_state) {
        std::ignore = model.db.Load(DB_API_1, DB_LOADMETHOD_RESOURCE, g_osResourceLocal);
    }
}
BENCHMARK(ProfileListLoad)->Arg(0)->Arg(s_count)->Unit(benchmark::kMicrosecond);

static void ReadProfileFiles(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    MakeProfiles(model.db);
    std::vector<char> buffer(1'000'000);
    for (auto _ : a_state) {
        for (const auto& entry : fs::directory_iterator(Folder())) {
            FILE* const file = fopen(entry.path().c_str(), "rb");
            setvbuf(file, nullptr, _IONBF, 0);
            benchmark::DoNotOptimize(fread(buffer.data(), 1, buffer.size(), file));
            fclose(file);
        }
    }
}
BENCHMARK(ReadProfileFiles)->Unit(benchmark::kMicrosecond);
