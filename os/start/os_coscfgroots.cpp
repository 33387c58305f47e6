// Finds the installed tree and the root of the data, for this process or for another user.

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

std::string Variable(const char* a_name) { return OsStrOr(getenv(a_name)); }

// A root as the prefix of absolute paths: "/" is the empty one.
std::string Root(std::string a_path)
{
    std::replace(a_path.begin(), a_path.end(), '\\', '/');
    while (a_path.ends_with('/')) {
        a_path.pop_back();
    }
    return a_path;
}

std::string ReadMain(const std::string& a_file, const char* a_key)
{
    char value[g_osPathSize];
    if (!COsFile::Exists(a_file.c_str()) ||
        COsCfg::ProfileGet(a_file.c_str(), "main", a_key, value, sizeof value) != OS_STS_SUCCESS) {
        return {};
    }
    return Root(value);
}

// What the developers' and testers' switches say; mostly nothing.
struct Overrides {
    std::string root;      // of the installed tree and of the data
    std::string writeable; // of the data alone
    bool isOneUsers = false;
};

Overrides FindOverrides()
{
    constexpr const char* variable = "TAV_OVERRIDEINI";
    // As one text: short of memory, some C++ libraries spoil a path that replaces its file's name.
    const std::string own = OsCfgOwnFile();
    const fs::path file = own.substr(0, own.rfind('.')) + "_override.ini";

    Overrides found;
    found.root = ReadMain(file, "root");
    if (!found.root.empty()) {
        std::ignore = COsCfg::SetEnv(variable, found.root.c_str()); // for child processes
        return found;
    }
    // The path of another such file; or the root itself, which a parent has found.
    const std::string inherited = Variable(variable);
    std::error_code ignored;
    found.root =
        fs::is_directory(inherited, ignored) ? Root(inherited) : ReadMain(inherited, "root");
    if (!found.root.empty()) {
        return found;
    }
    found.writeable = ReadMain(file, "writeable");
    if (found.writeable.empty()) {
        found.writeable = Root(Variable("TAV_SHGETFOLDERPATH"));
        found.isOneUsers = !found.writeable.empty();
    }
    return found;
}

// Where the data lies: in that home, if homes are used and nothing else is wanted.
std::string DataRoot(const Overrides& a_overrides, const std::string& a_home, bool a_useHome)
{
    std::string root = a_overrides.root;
    if (root.empty() && COsFile::Exists(a_overrides.writeable.c_str())) {
        root = a_overrides.writeable;
    }
    const bool isInHome = root.empty() && a_useHome && !a_home.empty();
    return (isInHome ? a_home + "/.scannerlogs/" : root + "/var/") + OsBrandFolder();
}

std::string HomeOf(const char* a_user)
{
    passwd entry{};
    passwd* found = nullptr;
    std::vector<char> texts(16384);
    getpwnam_r(a_user, &entry, texts.data(), texts.size(), &found);
    return found == nullptr ? std::string() : found->pw_dir;
}

struct UsersFolder {
    int decision = 0; // bit 0: wanted; bit 1: this is a service, which has no user
    int useLocal = 0;
};

UsersFolder DecideUsersFolder()
{
    const OsShortage shortage;
    UsersFolder folder;
    folder.decision = COsCfg::IsService(true) ? 2 : 0;
    folder.useLocal = static_cast<int>(COsCfg::GetEnvLong("TAV_USEUSERSFOLDERLOCAL", 0));
    if (!Variable("TAV_USEUSERSFOLDER").empty()) {
        folder.decision |= static_cast<int>(COsCfg::GetEnvLong("TAV_USEUSERSFOLDER", 0));
        return folder;
    }
    const std::string useLocal = OsBrandSetting("uselocal");
    if (!useLocal.empty()) {
        folder.useLocal = useLocal.front() == '1' ? 1 : 0;
    }
    folder.decision |= OsBrandSetting("useusersfolder").starts_with('1') ? 1 : 0;
    shortage.ThrowIfAny(); // the decision holds for good
    return folder;
}

} // namespace

// What can't be read for want of memory isn't unset: below the default root lies the data of
// others.
OsCfgRoots OsCfgFindRoots()
{
    const OsShortage shortage;
    const Overrides overrides = FindOverrides();
    const std::string& inherited = OsServices().inheritedRoot;
    OsCfgRoots roots = {overrides.root + "/opt/" + OsBrandFolder(),
                        inherited.empty()
                            ? DataRoot(overrides, Variable("HOME"), COsCfg::UseUsersFolder() != 0)
                            : inherited,
                        !overrides.root.empty(), overrides.isOneUsers};
    shortage.ThrowIfAny();
    return roots;
}

std::string OsCfgSystemFolder()
{
    const OsShortage shortage;
    std::string folder = FindOverrides().root + "/opt/" + OsBrandFolder();
    shortage.ThrowIfAny();
    return folder;
}

std::string OsCfgModel()
{
    const fs::path folder = fs::path(OsCfgOwnFile()).parent_path();
    const bool isLib = OsStrLower(folder.filename().string()) == "lib";
    return (isLib ? folder.parent_path() : folder).filename();
}

int COsCfg::UseUsersFolder(bool a_raw, int* a_useLocal)
try {
    static const UsersFolder s_folder = DecideUsersFolder();
    if (a_useLocal != nullptr) {
        *a_useLocal = s_folder.useLocal;
    }
    return a_raw || s_folder.decision == 1 ? s_folder.decision : 0;
}
OS_CATCH(0)

bool COsCfg::GetUsersFolder(const char* a_user, char* a_buffer, size_t a_size, bool a_model)
try {
    if (a_buffer == nullptr || a_size == 0) {
        return false;
    }
    *a_buffer = '\0';
    std::string folder;
    const OsShortage shortage;
    if (a_user == nullptr || *a_user == '\0') {
        folder = OsCfgFindRoots().data;
    } else {
        const std::string home = HomeOf(a_user);
        if (home.empty()) {
            OS_LOG_ERROR("unknown user...<%s>", a_user);
            return false;
        }
        // That user is no service, even if this process is one.
        folder = DataRoot(FindOverrides(), home, (UseUsersFolder(true) & 1) != 0);
    }
    shortage.ThrowIfAny();
    if (a_model) {
        folder += std::string("/") + GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    }
    COsFile::PathSet(a_buffer, a_size, folder.c_str());
    return *a_buffer != '\0' && COsFile::Exists(a_buffer);
}
OS_CATCH(false)
