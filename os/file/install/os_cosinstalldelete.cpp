// The part of COsInstallImpl that deletes drivers. It runs as root on users' computers, so it must
// never delete files that may belong to others.

#include "os/file/install/os_cosinstallimpl.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <pwd.h>
#include <set>
#include <sys/stat.h>

#include "os/process/os_costhread.h"

// Returns true if another file system is mounted anywhere below a_folder.
static bool ContainsMountPoint(const std::string& a_folder)
{
    bool holdsOne = false;
    OsForEachEntry(a_folder, [&holdsOne](const OsFolderEntry& a_entry) {
        struct statx state = {};
        if (a_entry.type == OS_FILETYPE_FOLDER) {
            statx(AT_FDCWD, a_entry.path.c_str(), AT_SYMLINK_NOFOLLOW, 0, &state);
            holdsOne = (state.stx_attributes & STATX_ATTR_MOUNT_ROOT) != 0 ||
                       ContainsMountPoint(a_entry.path);
        }
        return !holdsOne;
    });
    return holdsOne;
}

// Returns true if a_folder contains the home folder of a user. Home folders of services are
// ignored, because they may be in a folder of the drivers.
static bool ContainsHomeFolder(const std::string& a_folder)
{
    constexpr uid_t firstPerson = 1000;
    bool holdsOne = false;
    setpwent();
    while (const passwd* user = getpwent()) {
        const std::string home = user->pw_dir + std::string("/");
        holdsOne = holdsOne || (user->pw_uid >= firstPerson && home.starts_with(a_folder + '/'));
    }
    endpwent();
    return holdsOne;
}

// Deletes folders when drivers are uninstalled, and records the steps. A dry run doesn't delete
// anything, but continues as if it had.
class OsDriverDeletion {
public:
    OsDriverDeletion(bool a_isDryRun, std::vector<std::string>* a_steps)
        : m_isDryRun(a_isDryRun), m_steps(a_steps)
    {
        m_steps->clear();
    }

    bool IsDryRun() const { return m_isDryRun; }
    // Returns false if a_driver was already visited. This prevents an endless recursion, because
    // drivers can name each other as accessories.
    bool MarkIfNotVisited(const OsInstallDriverItem* a_driver)
    {
        return m_visited.insert(a_driver).second;
    }
    void RecordStep(const std::string& a_description) { m_steps->push_back(a_description); }
    // Returns true if a_path exists. In a dry run, returns false for folders that would have been
    // deleted by now.
    bool Exists(const std::string& a_path) const
    {
        return !m_deleted.contains(a_path) && COsFile::Exists(a_path.c_str());
    }
    // Deletes a folder and its content. Fails if the folder contains another file system or the
    // home folder of a user. For a symbolic link, deletes the link but not its target.
    EOSSTS DeleteFolder(const std::string& a_path)
    {
        if (ContainsMountPoint(a_path) || ContainsHomeFolder(a_path)) {
            OS_LOG_ERROR("others have their files in it...<%s>", a_path.c_str());
            return OS_STS_BUSY;
        }
        if (m_isDryRun) {
            m_deleted.insert(a_path);
            return OS_STS_SUCCESS;
        }
        return COsFile::Delete(a_path.c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE);
    }

private:
    const bool m_isDryRun;
    std::vector<std::string>* const m_steps;
    std::set<const OsInstallDriverItem*> m_visited;
    std::set<std::string> m_deleted; // folders that the dry run would have deleted
};

namespace {

constexpr const char* s_brandFolders[] = {"/opt/morva", "/usr/local/lib/twain/morva", "/var/morva"};
constexpr const char* s_saneList = "/etc/sane.d/dll.conf";

// Combines the results of several steps into one status. A step that returns OS_STS_FILENOTFOUND
// has found nothing to delete, but hasn't failed.
class CombinedStatus {
public:
    void Add(EOSSTS a_status)
    {
        m_hasFailed =
            m_hasFailed || (a_status != OS_STS_SUCCESS && a_status != OS_STS_FILENOTFOUND);
        m_hasDeleted = m_hasDeleted || a_status == OS_STS_SUCCESS;
    }
    EOSSTS GetStatus() const
    {
        return m_hasFailed    ? OS_STS_INCOMPLETE
               : m_hasDeleted ? OS_STS_SUCCESS
                              : OS_STS_FILENOTFOUND;
    }

private:
    bool m_hasFailed = false;
    bool m_hasDeleted = false;
};

// Runs an uninstall program and waits up to 30 minutes until it has ended.
EOSSTS Run(const std::string& a_program)
{
    constexpr int limit = 30 * 60 * 1'000; // milliseconds
    COsThread child;
    const EOSSTS status = child.Spawn(0, a_program.c_str(), a_program.c_str(), nullptr);
    return status == OS_STS_SUCCESS ? child.SpawnWait(limit) : status;
}

// Runs the driver's uninstall commands that begin with a_commandPrefix. a_stepDescription is the
// start of the description that is recorded for each command.
EOSSTS RunUninstallCommands(OsDriverDeletion& a_deletion, const OsInstallDriverItem& a_driver,
                            const std::string& a_commandPrefix,
                            const std::string& a_stepDescription)
{
    CombinedStatus outcome;
    for (const std::string& command : a_driver.uninstallCommands) {
        if (OsEqualsIgnoringCase(command.substr(0, a_commandPrefix.size()), a_commandPrefix)) {
            const std::string program = command.substr(a_commandPrefix.size());
            a_deletion.RecordStep(a_stepDescription + a_driver.name + " - " + command);
            // A missing program isn't an error: it may have been deleted together with another
            // driver.
            outcome.Add(a_deletion.IsDryRun() || !OsPathExists(program) ? OS_STS_SUCCESS
                                                                        : Run(program));
        }
    }
    return outcome.GetStatus();
}

EOSSTS DeleteDriverFolders(OsDriverDeletion& a_deletion, const std::string& a_driverName,
                           const std::vector<std::string>& a_parentFolders)
{
    CombinedStatus outcome;
    for (const std::string& location : a_parentFolders) {
        const std::string folder = location + '/' + a_driverName;
        if (a_deletion.Exists(folder)) {
            a_deletion.RecordStep("delete modeldir folder..........." + a_driverName + " - " +
                                  folder);
            outcome.Add(a_deletion.DeleteFolder(folder));
        }
    }
    return outcome.GetStatus();
}

void DeleteSaneBackend(OsDriverDeletion& a_deletion, const std::string& a_driverName)
{
    const struct {
        std::string path;
        bool isPattern;
    } files[] = {
        {"/etc/sane.d/" + a_driverName + ".conf", false},
        {"/usr/lib/sane/libsane-" + a_driverName + ".*", true},
        {"/usr/lib64/sane/libsane-" + a_driverName + ".*", true},
    };
    for (const auto& [path, isPattern] : files) {
        a_deletion.RecordStep("delete sane......................" + a_driverName + " - " + path);
        if (!a_deletion.IsDryRun()) {
            // Errors are ignored: some of these files may not exist, and files that remain do no
            // harm.
            std::ignore = COsFile::Delete(path.c_str(), OS_FILETYPE_FILE, OS_BOOL_FALSE, isPattern);
        }
    }
}

// Removes a driver from SANE's list of backends, by deleting the lines that contain only the
// driver's name.
void RemoveFromSaneList(OsDriverDeletion& a_deletion, const std::string& a_driverName)
{
    const std::string list = OsReadFileOrEmpty(s_saneList);
    std::string rest;
    bool isLast = false;
    for (size_t begin = 0, end = 0; begin < list.size(); begin = end) {
        end = std::min(list.find('\n', begin), list.size() - 1) + 1;
        const std::string line = list.substr(begin, end - begin);
        isLast = line == a_driverName;
        rest += isLast || line == a_driverName + '\n' ? "" : line;
    }
    if (rest.size() == list.size()) {
        return;
    }
    a_deletion.RecordStep("clean /etc/sane.d/dll.conf of...." + a_driverName +
                          (isLast ? "" : " - \n" + a_driverName + '\n'));
    if (!a_deletion.IsDryRun()) {
        std::ignore = COsFile::ReplaceFile(s_saneList, rest.data(), rest.size()); // logs errors
    }
}

EOSSTS DeleteProgramGroups(OsDriverDeletion& a_deletion, const OsInstallDriverItem& a_driver)
{
    CombinedStatus outcome;
    for (const std::string& group : a_driver.programGroups) {
        if (a_deletion.Exists(group)) {
            a_deletion.RecordStep("delete program group folder......" + a_driver.name + " - " +
                                  group);
            outcome.Add(a_deletion.DeleteFolder(group));
        }
    }
    return outcome.GetStatus();
}

// Returns false if this process doesn't run as root.
bool CanDeleteDrivers()
{
    const char* host = std::getenv("PROCESSOR_ARCHITEW6432"); // only set on Windows
    return COsThread::IsProcessElevated() && (host == nullptr || *host == '\0');
}

} // namespace

bool COsInstallImpl::ContainsDriverOfBrand(const OsDriverDeletion& a_deletion,
                                           const std::string& a_folder,
                                           const std::string& a_driverKind) const
{
    const auto products = GetProductsOfBrand();
    return std::any_of(products.begin(), products.end(), [&](const OsFileProductList* a_product) {
        return (a_driverKind.empty() || OsEqualsIgnoringCase(a_product->kind, a_driverKind)) &&
               a_deletion.Exists(a_folder + '/' + a_product->folder);
    });
}

bool COsInstallImpl::ContainsUnlistedDriver(const std::string& a_folder) const
{
    std::set<std::string> known = {"vuscannerservice"}; // a program that all drivers use
    for (const OsFileProductList* product : GetProductsOfBrand()) {
        known.insert(product->folder);
    }
    bool hasOne = false;
    OsForEachEntry(a_folder, [&](const OsFolderEntry& a_entry) {
        hasOne =
            !known.contains(a_entry.name) && (COsFile::Exists((a_entry.path + "/lib").c_str()) ||
                                              COsFile::Exists((a_entry.path + "/install").c_str()));
        return !hasOne;
    });
    return hasOne;
}

EOSSTS COsInstallImpl::DeleteDriverAndAccessories(OsDriverDeletion& a_deletion,
                                                  OsInstallDriverItem* a_driver)
{
    if (a_driver == nullptr || !OsIsSafeFileName(a_driver->name)) {
        return OS_STS_BADARGUMENT;
    }
    if (!CanDeleteDrivers()) {
        return OS_STS_ACCESSDENIED;
    }
    if (!a_driver->processes.empty()) {
        return OS_STS_BUSY;
    }
    if (!a_deletion.MarkIfNotVisited(a_driver)) {
        return OS_STS_FILENOTFOUND;
    }
    const OsInstallDriverItem& driver = *a_driver;
    const auto isWanted = [&driver](unsigned a_flag) {
        return (driver.deletionFlags & a_flag) != 0;
    };
    CombinedStatus outcome;
    if (isWanted(OS_INSTALLDELETE_ISIS)) {
        outcome.Add(
            RunUninstallCommands(a_deletion, driver, "ISIS=", "delete isis......................"));
    }
    if (isWanted(OS_INSTALLDELETE_BRISKPANEL)) {
        outcome.Add(RunUninstallCommands(a_deletion, driver,
                                         "BRISKPANEL=", "delete briskpanel................"));
    }
    if (isWanted(OS_INSTALLDELETE_CD)) {
        outcome.Add(
            RunUninstallCommands(a_deletion, driver, "CD=", "delete cd........................"));
    }
    if (isWanted(OS_INSTALLDELETE_FOLDERS)) {
        outcome.Add(DeleteDriverFolders(a_deletion, driver.name, m_locations));
        DeleteSaneBackend(a_deletion, driver.name);
    }
    if (isWanted(OS_INSTALLDELETE_SANELIST)) {
        RemoveFromSaneList(a_deletion, driver.name);
    }
    if (isWanted(OS_INSTALLDELETE_PROGRAMGROUPS)) {
        outcome.Add(DeleteProgramGroups(a_deletion, driver));
    }
    outcome.Add(DeleteUnneededFlatbedDrivers(a_deletion, driver));
    if (isWanted(OS_INSTALLDELETE_FLATBEDS)) {
        outcome.Add(DeleteFlatbedDrivers(a_deletion));
    }
    if (isWanted(OS_INSTALLDELETE_BRAND)) {
        outcome.Add(DeleteBrandFolders(a_deletion));
    }
    return outcome.GetStatus();
}

// Deletes the flatbed drivers that belong to a_driver, unless another driver may need them.
EOSSTS COsInstallImpl::DeleteUnneededFlatbedDrivers(OsDriverDeletion& a_deletion,
                                                    const OsInstallDriverItem& a_driver)
{
    if (ContainsUnlistedDriver(OsGetDriversFolder())) {
        return OS_STS_FILENOTFOUND; // the unknown driver may need any of the flatbed drivers
    }
    const auto isNeeded = [&](const std::string& a_model) {
        return std::any_of(
            m_drivers.begin(), m_drivers.end(), [&](const OsInstallDriverItem& a_other) {
                return &a_other != &a_driver && OsEqualsIgnoringCase(a_other.kind, "adf") &&
                       std::any_of(a_other.models.begin(), a_other.models.end(),
                                   [&a_model](const std::string& a_its) {
                                       return OsEqualsIgnoringCase(a_its, a_model);
                                   });
            });
    };
    CombinedStatus outcome;
    for (const std::string& model : a_driver.models) {
        OsInstallDriverItem* accessory = isNeeded(model) ? nullptr : FindDriver(model.c_str());
        if (accessory != nullptr && accessory != &a_driver &&
            OsEqualsIgnoringCase(accessory->kind, "flatbed")) {
            accessory->deletionFlags = a_driver.deletionFlags;
            outcome.Add(DeleteDriverAndAccessories(a_deletion, accessory));
        }
    }
    return outcome.GetStatus();
}

EOSSTS COsInstallImpl::DeleteFlatbedDrivers(OsDriverDeletion& a_deletion)
{
    const std::string drivers = OsGetDriversFolder();
    if (ContainsDriverOfBrand(a_deletion, drivers, "adf") || ContainsUnlistedDriver(drivers)) {
        return OS_STS_FILENOTFOUND;
    }
    CombinedStatus outcome;
    for (OsInstallDriverItem& driver : m_drivers) {
        if (OsEqualsIgnoringCase(driver.kind, "flatbed")) {
            driver.deletionFlags = OS_INSTALLDELETE_ALL;
            outcome.Add(DeleteDriverAndAccessories(a_deletion, &driver));
        }
    }
    return outcome.GetStatus();
}

EOSSTS COsInstallImpl::DeleteBrandFolders(OsDriverDeletion& a_deletion)
{
    const auto hasDriver = [&](const std::string& a_folder) {
        return ContainsDriverOfBrand(a_deletion, a_folder, "") || ContainsUnlistedDriver(a_folder);
    };
    // Keep the folders of the brand if the caller's product list contains no product of this brand,
    // because they may belong to other software. Also keep them if a remaining driver needs the
    // shared files in them.
    if (GetProductsOfBrand().empty() || hasDriver(OsGetDriversFolder())) {
        return OS_STS_FILENOTFOUND;
    }
    CombinedStatus outcome;
    for (const std::string& folder : OsReplaceMorvaWithBrand(s_brandFolders)) {
        if (a_deletion.Exists(folder) && !hasDriver(folder)) {
            a_deletion.RecordStep("delete brand folder.............." + OsGetConfiguredBrandName() +
                                  " - " + folder);
            outcome.Add(a_deletion.DeleteFolder(folder));
        }
    }
    return outcome.GetStatus();
}

EOSSTS COsInstallImpl::DeleteDriver(OsInstallDriverItem* a_driver, bool a_isDryRun,
                                    const char* const** a_steps)
{
    OsDriverDeletion removal(a_isDryRun, &m_steps);
    const EOSSTS status = DeleteDriverAndAccessories(removal, a_driver);
    if (a_steps != nullptr) {
        m_stepPointers.clear();
        for (const std::string& step : m_steps) {
            m_stepPointers.push_back(step.c_str());
        }
        m_stepPointers.push_back(nullptr);
        *a_steps = m_stepPointers.data();
    }
    return status;
}

EOSSTS COsInstallImpl::DeleteFlatbeds(bool a_isDryRun)
{
    OsDriverDeletion removal(a_isDryRun, &m_steps);
    return DeleteFlatbedDrivers(removal);
}

EOSSTS COsInstallImpl::DeleteBrand(bool a_isDryRun)
{
    OsDriverDeletion removal(a_isDryRun, &m_steps);
    return DeleteBrandFolders(removal);
}

EOSSTS COsInstallImpl::DeleteProgramGroup(OsInstallDriverItem* a_driver, bool a_isDryRun)
{
    if (a_driver == nullptr) {
        return OS_STS_FAILED;
    }
    OsDriverDeletion removal(a_isDryRun, &m_steps);
    return DeleteProgramGroups(removal, *a_driver);
}
