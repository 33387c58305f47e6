// Benchmarks of profiles: selecting a profile, compared with changing the same settings one by one,
// and loading a list of 1,000 profiles, compared with only reading their files.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <string>
#include <vector>

#include "db/profile/db_cdbprofilelist.h"
#include "db/profile/db_profilesettings.h"
#include "os/config/os_coscfg.h"
#include "tests/support/loaded_database.h"

namespace fs = std::filesystem;

static fs::path GetProfileFolderPath()
{
    return fs::path(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) / "profiles";
}

// A database with two saved profiles, which differ in many settings.
class TwoProfiles : public LoadedDatabase {
public:
    static constexpr const char* ms_names[] = {"Invoices", "Photos"};

    TwoProfiles() : LoadedDatabase("tav900")
    {
        std::vector<std::pair<CDbDatum*, int>> values[2];
        for (const int which : {0, 1}) {
            DbForEachSetting([which](CDbDatum& a_datum) {
                const DbSetting setting(&a_datum);
                if (a_datum.GetWindow() == 0 && a_datum.GetId() != DB_ID_LANGUAGE &&
                    setting.GetValueList().size() > 1) {
                    std::ignore = setting.Set(setting.GetValueList()[which]);
                }
            });
            isSaved = db.GetProfiles().Create(ms_names[which], "") == DB_STS_SUCCESS && isSaved;
            DbForEachSetting([&](CDbDatum& a_datum) {
                if (a_datum.GetDataType() == DB_DATATYPE_LONG && a_datum.GetWindow() == 0 &&
                    DbIsInAnyGroup(a_datum, g_dbProfileGroups)) {
                    values[which].emplace_back(&a_datum, a_datum.GetCurrentLongNoCallback());
                }
            });
        }
        for (const auto& [datum, first] : values[0]) {
            for (const auto& [other, second] : values[1]) {
                if (datum == other && first != second) {
                    differences.push_back({datum, {first, second}});
                }
            }
        }
    }

    struct Difference {
        DbSetting setting;
        int values[2];
    };
    std::vector<Difference> differences;
    bool isSaved = true;
};

static void ProfileSetCurrent(benchmark::State& a_state)
{
    TwoProfiles profiles;
    int turn = 0;
    for (auto _ : a_state) {
        if (!profiles.isSaved || profiles.db.GetProfiles().SetCurrent(
                                     TwoProfiles::ms_names[++turn % 2]) != DB_STS_SUCCESS) {
            a_state.SkipWithError("not applied");
        }
    }
}
BENCHMARK(ProfileSetCurrent)->Unit(benchmark::kMicrosecond);

// Changes only the settings in which the two profiles differ, one after the other.
static void ProfileSetOneByOne(benchmark::State& a_state)
{
    TwoProfiles profiles;
    int turn = 0;
    for (auto _ : a_state) {
        ++turn;
        for (const auto& [setting, values] : profiles.differences) {
            benchmark::DoNotOptimize(setting.Set(values[turn % 2]));
        }
    }
    a_state.SetLabel(std::to_string(profiles.differences.size()) + " settings");
}
BENCHMARK(ProfileSetOneByOne)->Unit(benchmark::kMicrosecond);

static constexpr int s_profileCount = 1000;

// Creates s_profileCount profiles, which differ only in their names.
static void CreateProfiles(CDatabase& a_db)
{
    std::ignore = a_db.GetProfiles().Create("Invoices", "");
    std::string text;
    for (const auto& entry : fs::directory_iterator(GetProfileFolderPath())) {
        if (entry.path().extension() == ".profile") { // the folder also contains other files
            text = TemporaryRoot::Read(entry.path());
        }
    }
    for (int i = 1; i < s_profileCount; ++i) {
        const std::string name = std::to_string(i);
        std::string other = text;
        other.replace(other.find("Invoices"), 8, name);
        TemporaryRoot::Write(GetProfileFolderPath() / (name + ".profile"), other);
    }
}

static void ProfileListLoad(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    if (a_state.range(0) != 0) {
        CreateProfiles(model.db);
    }
    for (auto _ : a_state) {
        std::ignore = model.db.Load();
    }
}
BENCHMARK(ProfileListLoad)->Arg(0)->Arg(s_profileCount)->Unit(benchmark::kMicrosecond);

static void ReadProfileFiles(benchmark::State& a_state)
{
    LoadedDatabase model("tav900");
    CreateProfiles(model.db);
    std::vector<char> buffer(1'000'000);
    for (auto _ : a_state) {
        for (const auto& entry : fs::directory_iterator(GetProfileFolderPath())) {
            FILE* const file = fopen(entry.path().c_str(), "rb");
            setvbuf(file, nullptr, _IONBF, 0);
            benchmark::DoNotOptimize(fread(buffer.data(), 1, buffer.size(), file));
            fclose(file);
        }
    }
}
BENCHMARK(ReadProfileFiles)->Unit(benchmark::kMicrosecond);
