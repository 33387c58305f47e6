// Determines the folders of the installed files and of the data, for this process or for another
// user.

#include "os/start/os_coscfgroots.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <pwd.h>
#include <unistd.h>
#include <vector>

#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_coscfgbrand.h"
#include "os/start/os_servicesstate.h"

namespace fs = std::filesystem;

namespace {

std::string GetEnvVariable(const char* a_name) { return OsStrOrDefault(getenv(a_name)); }

// Returns a root path without a slash at its end, so that an absolute path can be appended. "/"
// becomes an empty string.
std::string NormalizeRootPath(std::string a_path)
{
    std::replace(a_path.begin(), a_path.end(), '\\', '/');
    while (a_path.ends_with('/')) {
        a_path.pop_back();
    }
    return a_path;
}

std::string ReadRootPath(const std::string& a_iniPath, const char* a_key)
{
    char value[g_osPathSize];
    if (!COsFile::Exists(a_iniPath.c_str()) ||
        COsCfg::ProfileGet(a_iniPath.c_str(), "main", a_key, value, sizeof value) !=
            OS_STS_SUCCESS) {
        return {};
    }
    return NormalizeRootPath(value);
}

// Root paths, which replace "/" at the beginning of "/opt/..." and "/var/...". Developers and
// testers can set them. Usually they are empty.
struct RootOverrides {
    std::string root;            // for the installed files and the data
    std::string dataRoot;        // only for the data
    bool isUserSpecific = false; // TAV_SHGETFOLDERPATH has set dataRoot to a user's folder
};

RootOverrides FindRootOverrides()
{
    constexpr const char* variable = "TAV_OVERRIDEINI";
    // Build the path as a string. In some C++ libraries, replacing the file name in an fs::path
    // leaves a wrong path if there isn't enough memory.
    const std::string own = OsGetOwnLibraryPath();
    const fs::path file = own.substr(0, own.rfind('.')) + "_override.ini";

    RootOverrides found;
    found.root = ReadRootPath(file, "root");
    if (!found.root.empty()) {
        std::ignore = COsCfg::SetEnv(variable, found.root.c_str()); // for child processes
        return found;
    }
    // TAV_OVERRIDEINI is the path of a folder that the driver uses instead of "/", or the path of
    // an INI file that names this folder.
    const std::string inherited = GetEnvVariable(variable);
    std::error_code ignored;
    found.root = fs::is_directory(inherited, ignored) ? NormalizeRootPath(inherited)
                                                      : ReadRootPath(inherited, "root");
    if (!found.root.empty()) {
        return found;
    }
    found.dataRoot = ReadRootPath(file, "writeable");
    if (found.dataRoot.empty()) {
        found.dataRoot = NormalizeRootPath(GetEnvVariable("TAV_SHGETFOLDERPATH"));
        found.isUserSpecific = !found.dataRoot.empty();
    }
    return found;
}

// Returns the folder in which the driver stores its data. The folder is in one of these places, in
// order of preference:
// - below a root path in a_overrides
// - in the home folder a_home, if a_useHome is true
// - in /var
std::string GetDataFolder(const RootOverrides& a_overrides, const std::string& a_home,
                          bool a_useHome)
{
    std::string root = a_overrides.root;
    if (root.empty() && COsFile::Exists(a_overrides.dataRoot.c_str())) {
        root = a_overrides.dataRoot;
    }
    const bool isInHome = root.empty() && a_useHome && !a_home.empty();
    return (isInHome ? a_home + "/.scannerlogs/" : root + "/var/") + OsGetBrandFolderName();
}

std::string GetHomeFolder(const char* a_userName)
{
    passwd entry{};
    passwd* found = nullptr;
    std::vector<char> texts(16384);
    getpwnam_r(a_userName, &entry, texts.data(), texts.size(), &found);
    return found == nullptr ? std::string() : found->pw_dir;
}

struct UsersFolderOptions {
    int flags = 0; // the result of COsCfg::UseUsersFolder(true)
    int useLocal = 0;
};

UsersFolderOptions ReadUsersFolderOptions()
{
    const OsMemoryShortageDetector shortage;
    UsersFolderOptions folder;
    folder.flags = COsCfg::IsService(true) ? 2 : 0;
    folder.useLocal = static_cast<int>(COsCfg::GetEnvLong("TAV_USEUSERSFOLDERLOCAL", 0));
    if (!GetEnvVariable("TAV_USEUSERSFOLDER").empty()) {
        folder.flags |= static_cast<int>(COsCfg::GetEnvLong("TAV_USEUSERSFOLDER", 0));
        return folder;
    }
    const std::string useLocal = OsGetBrandConfigValue("uselocal");
    if (!useLocal.empty()) {
        folder.useLocal = useLocal.front() == '1' ? 1 : 0;
    }
    folder.flags |= OsGetBrandConfigValue("useusersfolder").starts_with('1') ? 1 : 0;
    // If memory was short, some options may not have been read. Throw an exception then, so that
    // the next call of UseUsersFolder reads all options again.
    shortage.ThrowIfOccurred();
    return folder;
}

} // namespace

// Throws std::bad_alloc if there isn't enough memory to determine the folders. The default data
// folder can't be used instead, because it contains the data of other users.
OsRootFolders OsFindInstallAndDataFolders()
{
    const OsMemoryShortageDetector shortage;
    const RootOverrides overrides = FindRootOverrides();
    const std::string& inherited = OsGetServicesState().inheritedRoot;
    OsRootFolders roots = {overrides.root + "/opt/" + OsGetBrandFolderName(),
                           inherited.empty() ? GetDataFolder(overrides, GetEnvVariable("HOME"),
                                                             COsCfg::UseUsersFolder() != 0)
                                             : inherited,
                           !overrides.root.empty(), overrides.isUserSpecific};
    shortage.ThrowIfOccurred();
    return roots;
}

std::string OsGetInstallationFolder()
{
    const OsMemoryShortageDetector shortage;
    std::string folder = FindRootOverrides().root + "/opt/" + OsGetBrandFolderName();
    shortage.ThrowIfOccurred();
    return folder;
}

std::string OsGetModelFromLibraryPath()
{
    const fs::path folder = fs::path(OsGetOwnLibraryPath()).parent_path();
    const bool isLib = OsToLower(folder.filename().string()) == "lib";
    return (isLib ? folder.parent_path() : folder).filename();
}

int COsCfg::UseUsersFolder(bool a_raw, int* a_useLocal)
try {
    static const UsersFolderOptions s_folder = ReadUsersFolderOptions();
    if (a_useLocal != nullptr) {
        *a_useLocal = s_folder.useLocal;
    }
    return a_raw || s_folder.flags == 1 ? s_folder.flags : 0;
}
OS_CATCH(0)

bool COsCfg::GetUsersFolder(const char* a_user, char* a_buffer, size_t a_size, bool a_model)
try {
    if (a_buffer == nullptr || a_size == 0) {
        return false;
    }
    *a_buffer = '\0';
    std::string folder;
    const OsMemoryShortageDetector shortage;
    if (a_user == nullptr || *a_user == '\0') {
        folder = OsFindInstallAndDataFolders().data;
    } else {
        const std::string home = GetHomeFolder(a_user);
        if (home.empty()) {
            OS_LOG_ERROR("unknown user...<%s>", a_user);
            return false;
        }
        // Check only bit 0, which shows that home folders are configured. Bit 1 shows that this
        // process is a service, which doesn't matter for the folder of a_user.
        folder = GetDataFolder(FindRootOverrides(), home, (UseUsersFolder(true) & 1) != 0);
    }
    shortage.ThrowIfOccurred();
    if (a_model) {
        folder += std::string("/") + GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    }
    COsFile::PathSet(a_buffer, a_size, folder.c_str());
    return *a_buffer != '\0' && COsFile::Exists(a_buffer);
}
OS_CATCH(false)
