// The capability database of a model, as after the opening of its scanner, but without one.

#pragma once

#include "db/core/db_cdatabase.h"
#include "os/file/resource/os_cosresource.h"
#include "tests/support/running_services.h"

class LoadedDatabase : public RunningServices {
public:
    explicit LoadedDatabase(const char* a_model)
    {
        std::ignore = db.Load(DB_API_1, DB_LOADMETHOD_RESOURCE, g_osResourceLocal);
        db.ConfigLoadReportInquiry("<supported><id>reported</id></supported>", false, false,
                                   DB_ID_FIRMWARE_ENUM_ADF);
        db.ConfigProcessReportInquiry(a_model, false);
        db.FixDefaultAll();
        db.NotifyResetAll();
    }

    CDatabase db;
};
