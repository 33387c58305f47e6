#include "db/profile/db_folders.h"

#include "db/core/db_cdatabase.h"
#include "db/values/db_cdbtable.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"

namespace fs = std::filesystem;

static fs::path Made(const fs::path& a_folder)
{
    if (!COsFile::Exists(a_folder.c_str()) && COsFile::Create(a_folder.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Create failed...<%s>", a_folder.c_str());
    }
    return a_folder;
}

fs::path DbFactoryFolder(const char* a_kind)
{
    return fs::path(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) /
           COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY) / "lib/profiles" / a_kind;
}

fs::path DbSharedFolder(const char* a_kind)
{
    return Made(fs::path(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY_SHARED)) / "profiles" /
                a_kind);
}

fs::path DbUserFolder(const char* a_kind)
{
    const std::string profiles = Db().ProfileGetUserProfileDirectory();
    return profiles.empty() ? DbSharedFolder(a_kind) : Made(fs::path(profiles) / a_kind);
}
