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

static constexpr int s_patience = 10'000; // milliseconds to wait while a file is being written
static constexpr const char* s_filter = ".filter";

std::string OsFilterFolder()
{
    std::string folder = OsServiceFile("filters", "");
    folder.pop_back(); // removes the trailing slash
    return *OsStrOr(getenv("TAV_MONITORFOLDER")) == '\0' ? folder : "";
}

bool OsFilterAdd(COsDeviceList& a_chosen, const std::string& a_devices)
{
    std::vector<OsUsbFind> devices;
    if (OsLoadDevices(a_devices.c_str(), &devices) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...<%s>", a_devices.c_str());
        return false;
    }
    for (const OsUsbFind& device : devices) {
        if (!a_chosen.LinkCreate(&device)) {
            OS_LOG_ERROR("usbpnp>>> LinkCreate failed...<%s>", a_devices.c_str());
            return false;
        }
    }
    return true;
}

std::set<std::string> OsFilterModels(COsDeviceList& a_chosen)
{
    std::set<std::string> models;
    for (const OsUsbFind& device : a_chosen.Walk()) {
        if (OsIsPlainName(device.folder)) {
            models.insert(device.folder);
        }
    }
    return models;
}

void OsFilterRemove(COsDeviceList& a_chosen, const char* a_devices)
{
    OS_LOG_DEBUG("usbpnp>>> FilterRemove: <%s>", a_devices == nullptr ? "*whole list*" : a_devices);
    if (a_devices == nullptr) {
        return a_chosen.LinkRemoveAll();
    }
    std::vector<OsUsbFind> devices;
    std::ignore = OsLoadDevices(a_devices, &devices); // logs failures
    for (const OsUsbFind& device : devices) {
        a_chosen.LinkRemove(&device, true);
    }
}

std::string OsFilterGet()
{
    const std::string folder = OsFilterFolder();
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    std::string text;
    if (folder.empty() ||
        OsReadListFile(folder + "/" + model + s_filter, s_patience, &text) != OS_STS_SUCCESS) {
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

// Copies the filters and the pictures of the users. The filters are copied last: if the new folder
// contains filters, the copy is complete. Returns false after a failure, and leaves no filters in
// the new folder.
static bool CopyFilters(const fs::path& a_from, const fs::path& a_to)
{
    OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: copying legacy filter folder to the user's "
                 "filters folder...");
    const std::string pcId = a_to / "pcid.txt";
    std::string before;
    const bool hadPcId = OsReadListFile(pcId, s_patience, &before) == OS_STS_SUCCESS;
    if (CopyFolder(a_from.parent_path() / "avatars", a_to.parent_path() / "avatars") &&
        CopyFolder(a_from, a_to)) {
        return true;
    }
    OsDropFiles(a_to / "*");
    if (hadPcId) {
        std::ignore = OsWriteListFile(pcId, before);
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

// Moves the filters to this user's folder. In earlier versions all users shared the filters in
// a_legacy.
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
        OsDropFolder(folder);
    }
}

static void PutBackFilters(const std::string& a_folder)
{
    OsForEachEntry(a_folder, [](const OsFolderEntry& a_entry) {
        const size_t end = a_entry.path.rfind(".pifilterset");
        if (end != a_entry.path.npos) {
            OsFilterPutBack(a_entry.path.substr(0, end));
        }
        return true;
    });
}

static bool HasService(const std::string& a_deviceConfig)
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

// Adds the USB scanners of all installed models to the filters. Users don't have to choose these
// scanners.
static void PrimeFilters(const std::string& a_folder)
{
    ForEachModel([&](const OsFolderEntry& a_model) {
        const std::string library = a_model.path + "/lib/deviceevent.so";
        const std::string config = OsIsThere(library) ? OsUsbDeviceConfig(library.c_str()) : "";
        if (HasService(config)) {
            const std::string filter = a_folder + "/" + a_model.name + s_filter;
            std::ignore = COsUsbHttp::PrimeFilterFile(false, filter.c_str(), config.c_str());
        }
        return true;
    });
}

// Whether the scanner service can use the device library in a model's folder. NOT_NOW: the library
// can't be loaded. This may be temporary, for example if another library is missing.
enum class Served { NO, NOT_NOW, YES };
static Served IsServed(const std::string& a_model)
{
    const std::string path = OsDeviceLibrary(a_model);
    if (!OsIsThere(path) || !COsDeviceList::IsVuScannerServiceSupported(path.c_str())) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: Device DLL doesn't use "
                     "vuscannerservice...<%s>",
                     path.c_str());
        return Served::NO;
    }
    COsFile library;
    if (library.SharedLibraryLoad(path.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitor::FilterLoad: Open failed...<%s>", path.c_str());
        return Served::NOT_NOW;
    }
    return library.SharedLibraryGetProc("DeviceEvent") != nullptr ? Served::YES : Served::NO;
}

static bool IsAnyServed()
{
    bool isServed = false;
    ForEachModel([&](const OsFolderEntry& a_model) {
        isServed = IsServed(a_model.path) == Served::YES;
        return !isServed;
    });
    return isServed;
}

static void DeleteFilesOf(const std::string& a_folder, const std::string& a_model)
{
    const std::string files = a_folder + "/" + a_model + ".*";
    OsDropFiles(files);
}

// Adds the scanners of a filter file to a_chosen. Returns false if the filter can't be used. If the
// scanner service doesn't support the model any more, deletes the model's files.
static bool LoadFilter(COsDeviceList& a_chosen, const fs::path& a_folder,
                       const OsFolderEntry& a_file)
{
    const std::string model = a_file.name.substr(0, a_file.name.find('.'));
    if (!OsIsPlainName(model)) {
        return false;
    }
    if (GetForceProbe(model.c_str()) == 0) {
        OS_LOG_DEBUG("usbpnp>>> vuscannerservice is ignoring this scanner: ForceProbe=0 in <%s>",
                     model.c_str());
        DeleteFilesOf(a_folder, model);
        return false;
    }
    const Served served =
        IsServed(std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" + model);
    if (served == Served::NOT_NOW) {
        return false;
    }
    if (served == Served::NO) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: Removing a stale filter (and related "
                     "files)...<%s>",
                     model.c_str());
        DeleteFilesOf(a_folder, model);
        return false;
    }
    OsServicesSetArguments(nullptr, model.c_str(), nullptr, nullptr, nullptr, false, false);
    std::ignore = OsWriteListFile(OsServiceFile("lists", model + ".pnp.list"), "");
    std::string filter;
    if (OsReadListFile(a_file.path, s_patience, &filter) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitor::FilterLoad: OsFileReadFile failed: <%s>",
                     a_file.path.c_str());
        return false;
    }
    if (!OsFilterAdd(a_chosen, filter)) {
        return false;
    }
    OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: filter added: <%s> <%s>", a_file.path.c_str(),
                 filter.c_str());
    return true;
}

bool OsFilterLoad(COsDeviceList& a_chosen, bool a_skipsStaleFilters, std::string* a_report,
                  std::string a_legacyFolder)
{
    constexpr int anyInstaller = 3;
    const std::string folder = OsFilterFolder();
    OsFilterRemove(a_chosen, nullptr);
    std::ignore = COsDeviceList::UpdateFile("*.pnp.list", nullptr); // deletes old lists
    bool hasFilter = false;
    if (!folder.empty()) {
        if (a_legacyFolder.empty()) {
            a_legacyFolder = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_LEGACY) +
                             std::string("/vuscannerservice/filters");
        }
        MoveLegacyFilters(a_legacyFolder, folder);
        if (!OsIsInstallerRunning(anyInstaller, nullptr)) {
            PutBackFilters(folder);
            PrimeFilters(folder);
        }
    }
    if (!folder.empty() && !a_skipsStaleFilters) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitor::FilterLoad: begin scanning for stale filter data...");
        OsForEachEntry(folder, [&](const OsFolderEntry& a_entry) {
            hasFilter =
                (a_entry.name.ends_with(s_filter) && LoadFilter(a_chosen, folder, a_entry)) ||
                hasFilter;
            return true;
        });
    }
    const bool isUsed = hasFilter || IsAnyServed();
    if (a_report != nullptr) {
        const std::string status = hasFilter ? "success" : isUsed ? "notconfigured" : "uninstall";
        *a_report = "\t<reportstatus>\n\t\t<status>" + status + "</status>\n\t</reportstatus>\n";
    }
    return isUsed;
}
