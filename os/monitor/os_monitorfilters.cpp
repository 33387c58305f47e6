#include "os/monitor/os_monitorfilters.h"

#include <algorithm>
#include <filesystem>

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_devicelistfile.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/network/os_cosusbhttp.h"
#include "os/start/os_services.h"

namespace fs = std::filesystem;

static constexpr int s_timeout = 10'000; // milliseconds to wait while a file is being written
static constexpr const char* s_filter = ".filter";

std::string OsFilterFolderPath()
{
    std::string folder = OsScannerServiceFilePath("filters", "");
    folder.pop_back(); // removes the trailing slash
    return *OsStrOrDefault(getenv("TAV_MONITORFOLDER")) == '\0' ? folder : "";
}

bool OsAddToChosenDevices(COsDeviceList& a_chosenDevices, const std::string& a_deviceListXml)
{
    std::vector<OsUsbFind> devices;
    if (OsAppendDevicesFromXml(a_deviceListXml.c_str(), &devices) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...<%s>", a_deviceListXml.c_str());
        return false;
    }
    for (const OsUsbFind& device : devices) {
        if (!a_chosenDevices.LinkCreate(&device)) {
            OS_LOG_ERROR("usbpnp>>> LinkCreate failed...<%s>", a_deviceListXml.c_str());
            return false;
        }
    }
    return true;
}

std::set<std::string> OsGetChosenModelFolders(COsDeviceList& a_chosenDevices)
{
    std::set<std::string> models;
    for (const OsUsbFind& device : a_chosenDevices.Walk()) {
        if (OsIsSafeFileName(device.folder)) {
            models.insert(device.folder);
        }
    }
    return models;
}

void OsRemoveFromChosenDevices(COsDeviceList& a_chosenDevices, const char* a_deviceListXml)
{
    OS_LOG_DEBUG("usbpnp>>> FilterRemove: <%s>",
                 a_deviceListXml == nullptr ? "*whole list*" : a_deviceListXml);
    if (a_deviceListXml == nullptr) {
        return a_chosenDevices.LinkRemoveAll();
    }
    std::vector<OsUsbFind> devices;
    std::ignore = OsAppendDevicesFromXml(a_deviceListXml, &devices); // logs failures
    for (const OsUsbFind& device : devices) {
        a_chosenDevices.LinkRemove(&device, true);
    }
}

std::string OsReadFilterOfOwnModel()
{
    const std::string folder = OsFilterFolderPath();
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    std::string text;
    if (folder.empty() ||
        OsReadTextFile(folder + "/" + model + s_filter, s_timeout, &text) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("usbpnp>>> OsFileReadFile failed (this is okay if installing or "
                     "configuring)...");
    }
    return text;
}

// ---- The start of the service

static bool CopyFolder(const fs::path& a_from, const fs::path& a_to)
{
    std::error_code error;
    const EOSSTS status =
        fs::exists(a_from, error)
            ? COsFile::CopyDirectory(a_from.c_str(), a_to.c_str(), true, nullptr, nullptr)
            : OS_STS_SUCCESS;
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitor::FilterLoad: copy failed...%d", status);
    }
    return status == OS_STS_SUCCESS;
}

// Copies the folder "avatars", which contains pictures of the users for the scanner's panel, and
// then the filters. So if the new folder contains filters, the copy is complete. After a failure,
// deletes the filters in the new folder and returns false.
static bool CopyFilters(const fs::path& a_from, const fs::path& a_to)
{
    OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: copying legacy filter folder to the user's "
                 "filters folder...");
    const std::string pcId = a_to / "pcid.txt";
    std::string before;
    const bool hadPcId = OsReadTextFile(pcId, s_timeout, &before) == OS_STS_SUCCESS;
    if (CopyFolder(a_from.parent_path() / "avatars", a_to.parent_path() / "avatars") &&
        CopyFolder(a_from, a_to)) {
        return true;
    }
    OsDeleteFiles(a_to / "*");
    if (hadPcId) {
        std::ignore = OsReplaceTextFile(pcId, before);
    }
    return false;
}

static bool HasFilters(const std::string& a_folder)
{
    bool hasFilters = false;
    OsForEachEntry(a_folder, [&](const OsFolderEntry& a_entry) {
        hasFilters = a_entry.name != "pcid.txt";
        return !hasFilters;
    });
    return hasFilters;
}

// a_legacy is the folder in which earlier versions stored the filters.
static void MoveLegacyFilters(const fs::path& a_legacy, const fs::path& a_folder)
{
    std::error_code error;
    if (COsCfg::UseUsersFolder() == 0 || !fs::exists(a_legacy, error) ||
        fs::equivalent(a_legacy, a_folder, error)) {
        return;
    }
    if (!HasFilters(a_folder) && COsCfg::PcIsServerSystem() == 0 &&
        !CopyFilters(a_legacy, a_folder)) {
        return; // the old filters still exist, so the next start tries again
    }
    OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: deleting the legacy filters folder...");
    for (const char* const name : {"filters", "avatars", "lists", "ping"}) {
        const std::string folder = a_legacy.parent_path() / name;
        OsDeleteFolder(folder);
    }
}

static void RestoreFilters(const std::string& a_folder)
{
    OsForEachEntry(a_folder, [](const OsFolderEntry& a_entry) {
        const size_t end = a_entry.path.rfind(".pifilterset");
        if (end != a_entry.path.npos) {
            OsRestoreFilterAfterCrash(a_entry.path.substr(0, end));
        }
        return true;
    });
}

static bool IsServiceUsedInConfig(const std::string& a_deviceConfig)
{
    return a_deviceConfig.find("<vuscannerservice>true</vuscannerservice>") != a_deviceConfig.npos;
}

static void ForEachModel(const std::function<bool(const OsFolderEntry&)>& a_visit)
{
    OsForEachEntry(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY), [&](const OsFolderEntry& a_entry) {
        const bool isModel =
            a_entry.type == OS_FILETYPE_FOLDER && a_entry.name.find('.') == std::string::npos;
        return !isModel || a_visit(a_entry);
    });
}

// Adds USB scanners to the filters, so that users don't have to choose them. Only does this for
// models that have the library deviceevent.so.
static void AddUsbScannersToFilters(const std::string& a_folder)
{
    ForEachModel([&](const OsFolderEntry& a_model) {
        const std::string library = a_model.path + "/lib/deviceevent.so";
        const std::string config = OsPathExists(library) ? OsReadDeviceConfig(library.c_str()) : "";
        if (IsServiceUsedInConfig(config)) {
            const std::string filter = a_folder + "/" + a_model.name + s_filter;
            std::ignore = COsUsbHttp::PrimeFilterFile(false, filter.c_str(), config.c_str());
        }
        return true;
    });
}

// Whether the scanner service can use the device library in a model's folder. NOT_NOW: the library
// can't be loaded. This may be temporary, for example if another library is missing.
enum class ServiceSupport { NO, NOT_NOW, YES };
static ServiceSupport GetServiceSupport(const std::string& a_model)
{
    const std::string path = OsDeviceLibraryPath(a_model);
    if (!OsPathExists(path) || !COsDeviceList::IsVuScannerServiceSupported(path.c_str())) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: Device DLL doesn't use "
                     "vuscannerservice...<%s>",
                     path.c_str());
        return ServiceSupport::NO;
    }
    COsFile library;
    if (library.SharedLibraryLoad(path.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitor::FilterLoad: Open failed...<%s>", path.c_str());
        return ServiceSupport::NOT_NOW;
    }
    return library.SharedLibraryGetProc("DeviceEvent") != nullptr ? ServiceSupport::YES
                                                                  : ServiceSupport::NO;
}

static bool IsAnyModelSupported()
{
    bool isServed = false;
    ForEachModel([&](const OsFolderEntry& a_model) {
        isServed = GetServiceSupport(a_model.path) == ServiceSupport::YES;
        return !isServed;
    });
    return isServed;
}

static void DeleteModelFiles(const std::string& a_folder, const std::string& a_model)
{
    const std::string files = a_folder + "/" + a_model + ".*";
    OsDeleteFiles(files);
}

// Adds the scanners of a filter file to a_chosen. Returns false if the filter can't be used. If the
// scanner service doesn't support the model any more, deletes all files of the model in a_folder.
static bool LoadFilter(COsDeviceList& a_chosen, const fs::path& a_folder,
                       const OsFolderEntry& a_file)
{
    const std::string model = a_file.name.substr(0, a_file.name.find('.'));
    if (!OsIsSafeFileName(model)) {
        return false;
    }
    if (GetForceProbe(model.c_str()) == 0) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice is ignoring this scanner: ForceProbe=0 in <%s>",
                     model.c_str());
        DeleteModelFiles(a_folder, model);
        return false;
    }
    const ServiceSupport served =
        GetServiceSupport(std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" + model);
    if (served == ServiceSupport::NOT_NOW) {
        return false;
    }
    if (served == ServiceSupport::NO) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: Removing a stale filter (and related "
                     "files)...<%s>",
                     model.c_str());
        DeleteModelFiles(a_folder, model);
        return false;
    }
    OsServicesSetArguments(nullptr, model.c_str(), nullptr, nullptr, nullptr, false, false);
    std::ignore = OsReplaceTextFile(OsScannerServiceFilePath("lists", model + ".pnp.list"), "");
    std::string filter;
    if (OsReadTextFile(a_file.path, s_timeout, &filter) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitor::FilterLoad: OsFileReadFile failed: <%s>",
                     a_file.path.c_str());
        return false;
    }
    if (!OsAddToChosenDevices(a_chosen, filter)) {
        return false;
    }
    // Another user could have moved a private file here, so log only the content of real filters.
    OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: filter added: <%s> <%s>", a_file.path.c_str(),
                 filter.starts_with('<') ? filter.c_str() : "");
    return true;
}

bool OsLoadFilters(COsDeviceList& a_chosenDevices, bool a_ignoresFilters,
                   std::string* a_statusReport, std::string a_legacyFolder)
{
    constexpr int anyInstaller = 3;
    const std::string folder = OsFilterFolderPath();
    OsRemoveFromChosenDevices(a_chosenDevices, nullptr);
    std::ignore = COsDeviceList::UpdateFile("*.pnp.list", nullptr); // deletes old lists
    bool hasFilter = false;
    if (!folder.empty()) {
        if (a_legacyFolder.empty()) {
            a_legacyFolder = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_LEGACY) +
                             std::string("/vuscannerservice/filters");
        }
        MoveLegacyFilters(a_legacyFolder, folder);
        if (!OsIsInstallerRunning(anyInstaller, nullptr)) {
            RestoreFilters(folder);
            AddUsbScannersToFilters(folder);
        }
    }
    if (!folder.empty() && !a_ignoresFilters) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: begin scanning for stale filter data...");
        OsForEachEntry(folder, [&](const OsFolderEntry& a_entry) {
            hasFilter = (a_entry.name.ends_with(s_filter) &&
                         LoadFilter(a_chosenDevices, folder, a_entry)) ||
                        hasFilter;
            return true;
        });
    }
    const bool isUsed = hasFilter || IsAnyModelSupported();
    if (a_statusReport != nullptr) {
        const std::string status = hasFilter ? "success" : isUsed ? "notconfigured" : "uninstall";
        *a_statusReport =
            "\t<reportstatus>\n\t\t<status>" + status + "</status>\n\t</reportstatus>\n";
    }
    return isUsed;
}
