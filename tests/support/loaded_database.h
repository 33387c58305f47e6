// LoadedDatabase: the database of a model, with the settings that it has when the simulated scanner
// is open. No scanner is opened.

#pragma once

#include <filesystem>

#include "db/core/db_cdatabase.h"
#include "drv/drv_cfgtable.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/running_services.h"

// Returns the inquiry of the model's simulated scanner, which is stored in its device library.
inline std::string ReadModelInquiry(const char* a_model)
{
    std::array<char, g_osPathSize> own;
    COsCfg::GetCurrentBinaryPath(own.data(), own.size()); // .../MODEL/lib/scancore.so
    const auto models = std::filesystem::path(own.data()).parent_path() / "../..";
    COsResource report;
    std::ignore = report.Open((models / a_model / "lib/device.so").c_str(), "INQUIRY");
    return std::string(report.GetText());
}

// Loads the settings of the model into a_db.
inline void LoadModelSettings(CDatabase& a_db, const char* a_model)
{
    std::ignore = a_db.Load();
    a_db.Config().LoadReportInquiry(ReadModelInquiry(a_model), false, false,
                                    DB_ID_FIRMWARE_ENUM_ADF);
    a_db.ProcessReportInquiry(a_model, false);
    a_db.FixDefaultAll();
    a_db.NotifyResetAll();
}

class LoadedDatabase : public RunningServices {
public:
    explicit LoadedDatabase(const char* a_model)
        : RunningServices(DrvCreateOsServicesArguments().c_str())
    {
        LoadModelSettings(db, a_model);
    }

    CDatabase db;
};
