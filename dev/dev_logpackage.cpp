#include "dev/dev_logpackage.h"

#include <filesystem>
#include <strings.h>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_devicelog.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/document/os_xmlelement.h"
#include "os/file/package/os_cosfilepackage.h"

namespace fs = std::filesystem;

// ---- Begin

EDEVSTS DevLogPackage::Save(const DevLogPackageOptions& a_options)
{
    OS_LOG_DEBUG("QNLOG: start...<%s, %d>", a_options.file.c_str(), a_options.isWithImages);
    EDEVSTS status = Prepare(a_options, false);
    if (status == DEV_STS_SUCCESS) {
        status = OsCatchExceptions([this] { return CreatePackage(); }, DEV_STS_FAIL);
        Finish(status);
    }
    OS_LOG_DEBUG("QNLOG: completed (%d)", status);
    return status;
}

EDEVSTS DevLogPackage::Prepare(const DevLogPackageOptions& a_options, bool a_isInBackground)
{
    {
        const OsGuard guard(m_lock);
        if (m_state.status == DEV_STS_NOTCOMPLETE) {
            OS_LOG_ERROR("Already creating a package");
            return DEV_STS_BUSY;
        }
        m_state = {.status = DEV_STS_NOTCOMPLETE,
                   .isInBackground = a_isInBackground,
                   .package = a_options.file};
    }
    m_options = a_options;
    const EDEVSTS status = OsCatchExceptions([this] { return PrepareFolders(); }, DEV_STS_FAIL);
    if (status != DEV_STS_SUCCESS) {
        Finish(status);
    }
    return status;
}

// Replaces the characters in a_name that aren't safe in the name of a folder. a_name comes from a
// task, and must not lead out of the driver's data folder.
static std::string GetSafeFolderName(const std::string& a_name)
{
    std::string name(a_name.size() + 1, '\0');
    COsFile::GetSafeFileName(name.data(), name.size(), a_name.c_str());
    return name.c_str();
}

// Sets m_packedFolder to the folder that will be packed. Creates and locks m_collectedFolder, a
// folder for additional files.
EDEVSTS DevLogPackage::PrepareFolders()
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY);
    std::string name = GetSafeFolderName(m_options.folder);
    const bool isOwn =
        m_options.isFromDriver && (name.empty() || strcasecmp(name.c_str(), model.c_str()) == 0);
    if (isOwn) {
        name = model;
    } else if (name.empty()) {
        // Use the folder of the model or program with which this library was installed. The library
        // is usually in the subfolder `lib` of this folder.
        const fs::path home = COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY);
        name = home.filename() == "lib" ? home.parent_path().filename().string() : "";
    }
    if (name.empty()) {
        OS_LOG_ERROR("SaveLog: we don't know where we are...<%s>",
                     COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY));
        return DEV_STS_FAIL;
    }
    m_options.folder = name;
    m_packedFolder = std::string(COsCfg::GetText(OS_CFGTAG_ROOT_PATH)) + "/" + name;
    const std::string place = isOwn ? COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) : m_packedFolder;
    m_collectedFolder = place + "/qnlog_data";
    std::ignore = COsFile::Create(place.c_str()); // the folder usually exists
    if (OsAcquireLockFile(m_lockFile, m_collectedFolder + ".lock", 0) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("somebody else makes a package there...<%s>", place.c_str());
        return DEV_STS_BUSY;
    }
    // Delete the files of an earlier package.
    std::ignore = COsFile::Delete(m_collectedFolder.c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE);
    return COsFile::Create(m_collectedFolder.c_str()) == OS_STS_SUCCESS ? DEV_STS_SUCCESS
                                                                        : DEV_STS_FAIL;
}

EDEVSTS DevLogPackage::StartThread()
{
    if (m_options.isFromDriver) {
        if (const EDEVSTS status = m_session.ResourceLock(); status != DEV_STS_SUCCESS) {
            OS_LOG_ERROR("Unable to lock scanner %d", status);
            return DEV_STS_FAIL;
        }
        m_hasScannerLock = true;
    }
    const EOSSTS status =
        m_thread.Start("SaveLogProgress", OsThreadMethod<&DevLogPackage::Run>, this);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Unable to start thread %d", status);
        return DEV_STS_FAIL;
    }
    return DEV_STS_SUCCESS;
}

void DevLogPackage::Run()
{
    Finish(OsCatchExceptions([this] { return CreatePackage(); }, DEV_STS_FAIL));
}

// Releases the scanner and the lock file before it sets the status, so that a caller that reads the
// status can create another package immediately.
void DevLogPackage::Finish(EDEVSTS a_status)
{
    if (std::exchange(m_hasScannerLock, false)) {
        m_session.ResourceUnlock();
    }
    if (m_lockFile.IsOpen()) {
        std::ignore = m_lockFile.Close();
    }
    const OsGuard guard(m_lock);
    m_state.status = a_status;
    m_finished.NotifyAll();
}

void DevLogPackage::Stop()
{
    constexpr int timeout = 30'000; // milliseconds, in case a library doesn't reply
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout);
    {
        const OsGuard guard(m_lock);
        m_state.isCancelled = true;
    }
    if (m_thread.GetState() == OS_THREADSTATE_RUNNING) {
        m_parts.device.EndThreadOrAbandonLibrary(&m_thread, timeout);
        m_parts.mirel.EndHangingComponents(m_thread);
    }
    bool isStuck = false;
    {
        const OsGuard guard(m_lock);
        // If another thread is in Save, wait until it has finished.
        while (m_state.status == DEV_STS_NOTCOMPLETE && !m_state.isInBackground &&
               m_finished.WaitUntil(m_lock, end)) {
        }
        isStuck = m_state.status == DEV_STS_NOTCOMPLETE;
    }
    if (isStuck) {
        Finish(DEV_STS_CANCEL);
    }
}

// ---- Steps

void DevLogPackage::BeginStep(Step a_step, uint64_t a_itemCount)
{
    const OsGuard guard(m_lock);
    m_state.step = a_step;
    m_state.items = m_state.bytes = a_itemCount;
    m_state.itemsDone = m_state.bytesDone = 0;
    m_state.file.clear();
}

void DevLogPackage::CountFinishedItem()
{
    const OsGuard guard(m_lock);
    ++m_state.itemsDone;
    ++m_state.bytesDone;
}

bool DevLogPackage::IsCancelled()
{
    const OsGuard guard(m_lock);
    return m_state.isCancelled;
}

// Pauses for a second if the package is created in the background, so that a program that queries
// the progress can show each step. Returns DEV_STS_CANCEL if the package was cancelled.
EDEVSTS DevLogPackage::PauseToShowProgress()
{
    constexpr int milliseconds = 1000;
    bool isResting = false;
    {
        const OsGuard guard(m_lock);
        isResting = m_state.isInBackground && !m_state.isCancelled;
    }
    if (isResting) {
        m_thread.Rest(milliseconds);
    }
    return IsCancelled() ? DEV_STS_CANCEL : DEV_STS_SUCCESS;
}

EDEVSTS DevLogPackage::CreatePackage()
{
    EDEVSTS status = CollectFiles();
    if (status == DEV_STS_SUCCESS && !m_options.isWithoutPackage) {
        status = CollectScannerLogs();
    }
    if (status == DEV_STS_SUCCESS && !m_options.isWithoutPackage) {
        status = Pack();
    }
    if (status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR(status == DEV_STS_CANCEL ? "QNLOG: cancelled" : "QNLOG: failed");
        std::ignore = COsFile::Delete(m_collectedFolder.c_str(), OS_FILETYPE_FOLDER, OS_BOOL_TRUE);
        return status;
    }
    const OsGuard guard(m_lock);
    m_state.step = DONE;
    m_state.itemsDone = m_state.items;
    m_state.bytesDone = m_state.bytes;
    return DEV_STS_SUCCESS;
}

EDEVSTS DevLogPackage::CollectFiles()
{
    BeginStep(COLLECT, 2);
    const std::string text = m_collectedFolder + "/text.log";
    if (COsFile::WriteFile(text.c_str(), m_options.text.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("unable to collect files for log");
        return DEV_STS_FAIL;
    }
    CountFinishedItem();
    const std::string settings = m_parts.data.GetFileSetScanIni();
    const std::string copy = m_collectedFolder + "/isis_dbg_copy.log";
    if (!settings.empty() && COsFile::Copy(settings.c_str(), copy.c_str()) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Unable to copy setscan.ini <%s> <%s>", settings.c_str(), copy.c_str());
    }
    CountFinishedItem();
    return PauseToShowProgress();
}

// Collects the scanner's logs. Logs that aren't available are skipped, because packages are often
// created when something doesn't work.
EDEVSTS DevLogPackage::CollectScannerLogs()
{
    std::vector<int> kinds;
    {
        const OsGuard guard(g_dbLock);
        const std::span<const int> list =
            DbGetSetting(DB_ID_LOG).GetValueList(DbValueKind::DEFAULT);
        kinds.assign(list.begin(), list.end());
    }
    BeginStep(SCANNER, kinds.size());
    for (const int kind : kinds) {
        if (IsCancelled()) {
            return DEV_STS_CANCEL;
        }
        CopyScannerLog(kind);
        CountFinishedItem();
    }
    return PauseToShowProgress();
}

// Copies the files of a log into m_collectedFolder. Skips files that are already in m_packedFolder.
void DevLogPackage::CopyScannerLog(int a_logKind)
{
    DeviceLog log;
    log.part = m_parts.database.GetFirmware();
    log.kind = a_logKind;
    if (const EDEVSTS status = m_session.GetLog(&log, true); status != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Unable to get log: %d %d", a_logKind, status);
        return;
    }
    std::vector<std::string> files = std::move(log.otherFiles);
    files.push_back(log.file);
    for (const std::string& file : files) {
        if (file.starts_with(m_packedFolder + "/")) {
            continue;
        }
        const std::string copy =
            m_collectedFolder + "/" + log.type + "_" + fs::path(file).filename().string();
        std::ignore = COsFile::Copy(file.c_str(), copy.c_str()); // failures are logged
    }
}

// ---- Packing

namespace {

struct Package : OsFilePackageDetails {
    Package() = default;
    ~Package() { COsFile::PackageEnd(this); }
    Package(const Package&) = delete;
    Package& operator=(const Package&) = delete;
};

} // namespace

EOSSTS DevLogPackage::OnProgress(OsFilePackageProgress* a_progress)
{
    DevLogPackage& self = *static_cast<DevLogPackage*>(a_progress->argument);
    const OsGuard guard(self.m_lock);
    self.m_state.items = a_progress->totalFiles;
    self.m_state.bytes = a_progress->totalBytes;
    self.m_state.itemsDone = a_progress->filesDone;
    self.m_state.bytesDone = a_progress->bytesDone;
    self.m_state.file = a_progress->currentFile;
    return self.m_state.isCancelled ? OS_STS_CANCELLED : OS_STS_SUCCESS;
}

EOSSTS DevLogPackage::AddFolders(OsFilePackageDetails* a_package) const
{
    const std::string root = COsCfg::GetText(OS_CFGTAG_ROOT_PATH_SHARED);
    const std::string users = COsCfg::GetText(OS_CFGTAG_ROOT_PATH_USER);
    const std::string system = COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY);
    const struct {
        std::string path;
        const char* place; // the folder in the package that contains `path`; null: the top level
    } folders[] = {
        {m_packedFolder, nullptr},
        {users + "/pellogui", "UserFolders"},
        {users + "/tollmerenui", "UserFolders"},
        {users + "/lunefold", "UserFolders"},
        {users + "/driverravexe", "UserFolders"},
        {DevFindIsisSettingsFolder(""), "ISIS Drivers"},
        {DevFindIsisSettingsFolder("Presets/"), "ISIS Drivers/Presets"},
        {system + "/" + m_options.folder + "/install", nullptr},
        {root + "/common", nullptr}, // contains the lists of the scanner service
        {root + "/vuscannerservice", nullptr},
        {root + "/a3flatbed", nullptr},
        {root + "/a4flatbed", nullptr},
        {root + "/velbrookflatbed", nullptr},
        {root + "/tav900flatbed", nullptr},
        {std::string(COsCfg::GetText(OS_CFGTAG_TMP_DIRECTORY)) + "/_uninstall", nullptr},
    };
    EOSSTS result = OS_STS_SUCCESS;
    for (const auto& [path, place] : folders) {
        if (!OsPathExists(path)) {
            continue;
        }
        const EOSSTS status = COsFile::PackageAdd(a_package, path.c_str(), place, true, false);
        // Most errors are ignored, because logs may be created or deleted while their folder is
        // being listed.
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Package failed...%d", status);
            result = status == OS_STS_NOROOM ? status : result;
        }
    }
    return result;
}

EDEVSTS DevLogPackage::Pack()
{
    OS_LOG_DEBUG("QNLOG: Gather");
    BeginStep(PACK, 0);
    Package package;
    EOSSTS status = COsFile::PackageBegin(&package, m_options.isWithImages, OnProgress, this);
    // Folders named "tmp" contain earlier packages.
    package.exclusions[0] = {package.ms_everyLevel, "tmp"};
    if (status == OS_STS_SUCCESS) {
        status = AddFolders(&package);
    }
    if (status == OS_STS_SUCCESS) {
        OS_LOG_DEBUG("QNLOG: create");
        status = COsFile::PackageCreate(&package, m_options.file.c_str(), true);
    }
    if (status == OS_STS_SUCCESS) {
        return DEV_STS_SUCCESS;
    }
    if (status != OS_STS_CANCELLED) {
        OS_LOG_ERROR("Package creation failed...%d", status);
    }
    return status == OS_STS_CANCELLED ? DEV_STS_CANCEL : DEV_STS_FAIL;
}

std::string DevCreateFilePathReport(const char* a_fileType, const std::string& a_path)
{
    COsFile file;
    uint64_t size = 0;
    if (file.Open(a_path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                  OS_FILESHARE_READWRITE) == OS_STS_SUCCESS) {
        std::ignore = file.Size64(&size); // if this fails, the size is 0
    }
    return "<reportdatafile>" + OsXmlCreateElement("id", a_fileType) +
           OsXmlCreateElement("filename", a_path, true) +
           OsXmlCreateElement("size", std::to_string(size)) + "</reportdatafile>";
}

// ---- Progress

EDEVSTS DevLogPackage::BeginQueryOrCancelPackage(std::string_view a_action,
                                                 const DevLogPackageOptions& a_options,
                                                 std::string* a_report)
{
    if (a_action == "begin") {
        EDEVSTS status = Prepare(a_options, true);
        if (status == DEV_STS_SUCCESS) {
            status = StartThread();
            if (status != DEV_STS_SUCCESS) {
                Finish(status);
            }
        }
        return status;
    }
    if (a_action == "status") {
        *a_report = CreateProgressReport();
        return DEV_STS_SUCCESS;
    }
    if (a_action == "cancel") {
        const OsGuard guard(m_lock);
        m_state.isCancelled = m_state.status == DEV_STS_NOTCOMPLETE;
        OS_LOG_DEBUG(m_state.isCancelled ? "QNLOG: request cancel"
                                         : "QNLOG: cancel request ignored, not running");
        m_thread.SetEvent(1); // ends a pause of the thread
        return DEV_STS_SUCCESS;
    }
    OS_LOG_SEVERE("Unsupported action for export %s...", std::string(a_action).c_str());
    return DEV_STS_BADARG;
}

// The misspelled names of some elements must stay, because front ends depend on them.
std::string DevLogPackage::CreateProgressReport()
{
    static constexpr const char* steps[] = {"undefined", "pcinfo", "scannerlogs", "generate", ""};
    State state;
    {
        const OsGuard guard(m_lock);
        state = m_state;
    }
    const auto number = [](const char* a_name, uint64_t a_value) {
        return OsXmlCreateElement(a_name, std::to_string(a_value));
    };
    std::string report = "<reportqnlogprogress>" +
                         OsXmlCreateElement("proressstatus", CDev::GetLexiconStatus(state.status)) +
                         OsXmlCreateElement("proressstep", steps[state.step]) +
                         number("proressstepstotal", PACK) +
                         number("progressstepssofar", state.step == NONE ? 0 : state.step - 1) +
                         number("progressitemcounttotal", state.items) +
                         number("progressitemcountsofar", state.itemsDone) +
                         number("progressitemsizetotal", state.bytes) +
                         number("progressitemsizesofar", state.bytesDone) +
                         OsXmlCreateElement("filename", state.file) + "</reportqnlogprogress>";
    if (state.step == DONE && !state.package.empty()) {
        report += DevCreateFilePathReport("qnlog", state.package);
    }
    return report;
}
