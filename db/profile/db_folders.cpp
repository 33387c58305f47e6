// Finds the folders of profiles, and copies files to them.

#include "db/profile/db_folders.h"

#include <array>
#include <fcntl.h>

#include "db/core/db_cdatabase.h"
#include "db/profile/db_cdbprofilelist.h"
#include "db/values/db_cdbtable.h"
#include "os/base/memory/os_mappedfile.h"
#include "os/base/os_coslog.h"
#include "os/base/os_openfile.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"

namespace fs = std::filesystem;

// The environment variable TAV_PROFILESDIR can specify another folder for the user's profiles.
DbProfileFolders DbProfileFolders::Find()
{
    std::array<char, g_osPathSize> user = {};
    std::ignore = COsCfg::GetEnv("TAV_PROFILESDIR", "", user.size(), user.data()); // logs failures
    return {.installed = std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                         COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY) + "/lib/profiles",
            // Remove a slash at the end of the path, because an import would fail with it.
            .user = user[0] != '\0' ? (fs::path(user.data()) / "").parent_path().string()
                                    : std::string(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY)) +
                                          "/profiles"};
}

static std::string FindFileInFolders(std::initializer_list<std::string> a_folders,
                                     const std::string& a_fileName)
{
    const std::string name = fs::path(a_fileName).filename();
    for (const std::string& folder : a_folders) {
        if (!name.empty() && OsPathExists(folder + "/" + name)) {
            return folder + "/" + name;
        }
    }
    return {};
}

std::string DbProfileFolders::FindGraphic(const std::string& a_path) const
{
    return FindFileInFolders({GetGraphicsPath(), installed}, a_path);
}

std::string DbProfileFolders::FindStamp(const std::string& a_path) const
{
    return FindFileInFolders({user + "/stamps", installed + "/stamps"}, a_path);
}

std::string DbProfileFolders::CopyGraphic(const std::string& a_path) const
{
    const std::string source = OsPathExists(a_path) ? a_path : FindGraphic(a_path);
    if (source.empty()) {
        return {};
    }
    const fs::path target = fs::path(GetGraphicsPath()) / fs::path(source).filename();
    std::error_code error; // set if the target doesn't exist yet, so it isn't the same file
    if (fs::equivalent(source, target, error)) {
        return target;
    }
    OsCreateFolderIfMissing(GetGraphicsPath());
    // Other users must not get a copy of a private file that they have linked or moved.
    const OsFd opened = OsOpenFile(source, O_RDONLY);
    const OsMappedFile picture(opened);
    const std::string kept = picture && !OsIsClosedSharedFile(source, opened)
                                 ? DbWriteToFreePath(target, picture.GetContent())
                                 : "";
    if (kept.empty()) {
        OS_LOG_ERROR("failed to copy graphic...");
        OS_LOG_ERROR("src: %s", source.c_str());
        OS_LOG_ERROR("dst: %s", target.c_str());
    }
    return kept;
}

std::string DbWriteToFreePath(const std::string& a_wantedPath, std::string_view a_content)
{
    for (fs::path path = a_wantedPath;;) {
        const EOSSTS status = OsWriteFileAtomically(path, a_content, false);
        if (status != OS_STS_ALREADYEXISTS) {
            return status == OS_STS_SUCCESS ? path.string() : "";
        }
        if (OsMappedFile(path.c_str()).GetContent() == a_content) {
            return path;
        }
        path.replace_filename(path.stem().string() + "_copy" + path.extension().string());
    }
}

// ---- Folders for stamps and sounds

static fs::path CreateFolderIfMissing(const fs::path& a_folder)
{
    if (!COsFile::Exists(a_folder.c_str()) && COsFile::Create(a_folder.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Create failed...<%s>", a_folder.c_str());
    }
    return a_folder;
}

fs::path DbInstalledFolderPath(const char* a_subfolder)
{
    return fs::path(DbGetDatabase().GetProfiles().Folders().installed) / a_subfolder;
}

fs::path DbUserFolderPath(const char* a_subfolder)
{
    return CreateFolderIfMissing(fs::path(DbGetDatabase().GetProfiles().Folders().user) /
                                 a_subfolder);
}

fs::path DbSharedFolderPath(const char* a_subfolder)
{
    return CreateFolderIfMissing(fs::path(COsCfg::GetText(OS_CFGTAG_ROOT_MODEL_DIRECTORY_SHARED)) /
                                 "profiles" / a_subfolder);
}
