// The capability database of a model, as after the opening of its scanner, but without one.

#pragma once

#include "db/core/db_cdatabase.h"
#include "drv/drv_cfgtable.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/running_services.h"

// Makes it the model's, whose device has reported nothing of its own.
inline void LoadModel(CDatabase& a_db, const char* a_model)
{
    std::ignore = a_db.Load();
    a_db.Config().LoadReportInquiry("<reportinquiry></reportinquiry>", false, false,
                                    DB_ID_FIRMWARE_ENUM_ADF);
    a_db.ProcessReportInquiry(a_model, false);
    a_db.FixDefaultAll();
    a_db.NotifyResetAll();
}

class LoadedDatabase : public RunningServices {
public:
    explicit LoadedDatabase(const char* a_model) : RunningServices(DrvCfgTable().c_str())
    {
        LoadModel(db, a_model);
    }

    CDatabase db;
};
