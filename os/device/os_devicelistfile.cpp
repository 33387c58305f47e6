// Reads and writes the list files through which the scanner service informs other processes about
// scanners.

#include "os/device/os_devicelistfile.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_mutex.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"

std::atomic<bool> COsDeviceList::ms_isUpdateFileArmed{false};

static constexpr std::string_view s_pnpList = ".pnp.list";

namespace {

// The text that this process has last written to a list file. Hold the lock while you read the
// device list and write the file. Otherwise, an older list could replace a newer one.
struct ListFile {
    OsMutex lock;
    std::string content OS_GUARDED_BY(lock); // without white space
};

ListFile& GetListFile(const std::string& a_name)
{
    static OsMutex s_lock;
    static std::map<std::string, ListFile> s_files;
    const OsGuard guard(s_lock);
    return s_files[OsToLower(a_name)];
}

} // namespace

std::string OsRemoveWhiteSpace(std::string a_text)
{
    std::erase_if(a_text, [](char a_character) {
        return a_character == ' ' || a_character == '\t' || a_character == '\r' ||
               a_character == '\n';
    });
    return a_text;
}

EOSSTS OsReadTextFile(const std::string& a_path, int a_lockTimeoutMs, std::string* a_text)
{
    char* text = nullptr;
    uint32_t length = 0;
    const EOSSTS status =
        COsFile::ReadFile(a_path.c_str(), &text, true, 0, &length, a_lockTimeoutMs);
    a_text->assign(OsStrOrDefault(text), length);
    OsMemFree(text);
    return status;
}

EOSSTS OsAppendDevicesFromXml(const char* a_deviceListXml, std::vector<OsUsbFind>* a_devices)
{
    COsDeviceList list;
    const EOSSTS status = list.Load(a_deviceListXml == nullptr, a_deviceListXml);
    for (const OsUsbFind& device : list.Walk()) {
        a_devices->push_back(device);
    }
    return status;
}

EOSSTS OsAppendDevicesFromFile(const std::string& a_path, int a_lockTimeoutMs,
                               std::vector<OsUsbFind>* a_devices)
{
    std::string text;
    const EOSSTS status = OsReadTextFile(a_path, a_lockTimeoutMs, &text);
    return status == OS_STS_SUCCESS ? OsAppendDevicesFromXml(text.c_str(), a_devices) : status;
}

std::string OsFilePathForClients(const char* a_extension)
{
    return OsScannerServiceFilePath("lists", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL) +
                                                 std::string(a_extension));
}

EOSSTS OsReplaceTextFile(const std::string& a_path, const std::string& a_text)
{
    const EOSSTS status = COsFile::ReplaceFile(a_path.c_str(), a_text.data(), a_text.size());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> OsFileWriteFile failed...<%s> %d", a_path.c_str(), status);
    }
    return status;
}

static std::string GetUserListName()
{
    return COsCfg::GetText(OS_CFGTAG_USERNAME) + std::string(s_pnpList);
}

// These folders don't belong to models, although they are in the same folder as those of the
// models.
static constexpr std::string_view s_otherFolders[] = {
    "common", "vuscannerservice", "morvasetup", "morvasetupwizard", "morvaservice",
};

void COsDeviceList::ClearUserPnpListFiles()
try {
    const std::string name = GetUserListName();
    const auto forEachFolder = [](const std::string& a_path, const auto& a_visit) {
        OsForEachEntry(a_path, [&](const OsFolderEntry& a_entry) {
            if (a_entry.type == OS_FILETYPE_FOLDER && !a_entry.name.starts_with('.')) {
                a_visit(a_entry);
            }
            return true;
        });
    };
    forEachFolder(COsCfg::GetText(OS_CFGTAG_ROOT_PATH_LEGACY), [&](const OsFolderEntry& a_model) {
        if (std::ranges::find(s_otherFolders, a_model.name) != std::end(s_otherFolders)) {
            return;
        }
        forEachFolder(a_model.path + "/data", [&](const OsFolderEntry& a_device) {
            const std::string file = a_device.path + "/" + name;
            if (OsPathExists(file)) {
                std::ignore = OsReplaceTextFile(file, "");
            }
        });
    });
}
OS_CATCH()

// Writes the device list a_text to a file for the current user, in the data folder of the first
// scanner in the list. If a_text contains no serial number, calls ClearUserPnpListFiles instead.
static EOSSTS WriteUserPnpList(const std::string& a_model, const std::string& a_text)
{
    const std::string serialNumber = OsXmlReadElement(a_text, "serialnumber");
    if (serialNumber.empty()) {
        COsDeviceList::ClearUserPnpListFiles();
        return OS_STS_SUCCESS;
    }
    if (!OsIsSafeFileName(serialNumber)) {
        OS_LOG_ERROR("usbpnp>>> this serial number names no folder...<%s>", serialNumber.c_str());
        return OS_STS_BADARGUMENT;
    }
    const std::string folder = std::string(COsCfg::GetText(OS_CFGTAG_ROOT_PATH_LEGACY)) + "/" +
                               a_model + "/data/" + serialNumber;
    OsCreateFolderIfMissing(folder);
    return OsReplaceTextFile(folder + "/" + GetUserListName(), a_text);
}

static void DeleteMatchingLists(const std::string& a_name, COsDeviceList* a_online)
{
    OS_LOG_DEBUG("usbpnp>>> COsDeviceList::UpdateFile: we've been told to delete the file...<%s>",
                 a_name.c_str());
    const std::string path = OsScannerServiceFilePath("lists", a_name);
    OsDeleteFiles(path);
    if (a_name.find(s_pnpList) == a_name.npos) {
        return;
    }
    if (a_online != nullptr) {
        const std::string model = a_name.substr(0, a_name.find(s_pnpList));
        for (OsUsbFind& device : a_online->Walk("COsMonitor::UpdatePnpListFiles")) {
            if (device.eosusbwire == OS_USBWIRE_STATICIP &&
                (model.starts_with('*') || model == device.folder)) {
                device.online = false;
            }
        }
    }
    COsDeviceList::ClearUserPnpListFiles();
}

EOSSTS COsDeviceList::UpdateFile(const char* a_name, COsDeviceList* a_list,
                                 const OsDeviceListForm& a_form, COsDeviceList* a_online,
                                 const char* a_function, int a_line)
try {
    const std::string name = a_name;
    if (name.find('/') != name.npos) {
        OS_LOG_ERROR("usbpnp>>> this is no name of a list...<%s>", a_name);
        return OS_STS_BADARGUMENT;
    }
    if (a_list == nullptr) {
        DeleteMatchingLists(name, a_online);
        return OS_STS_SUCCESS;
    }
    if (!ms_isUpdateFileArmed) {
        OS_LOG_DEBUG("usbpnp>>> COsDeviceList::UpdateFile: disarmed...<%s>", a_name);
        return OS_STS_SUCCESS;
    }
    ListFile& file = GetListFile(name);
    const OsGuard guard(file.lock);
    const std::string text = CreateDeviceList(*a_list, a_form);
    const std::string content = OsRemoveWhiteSpace(text);
    const std::string path = OsScannerServiceFilePath("lists", name);
    // Don't write the same content again, unless the file has been deleted or emptied since.
    std::error_code error;
    if (content == file.content && std::filesystem::file_size(path, error) > 0 && !error) {
        return OS_STS_SUCCESS;
    }
    OS_LOG_DEBUG("usbpnp>>> COsDeviceList::UpdateFile: %s %s %d %s", a_name, a_function, a_line,
                 text.c_str());
    EOSSTS status = OsReplaceTextFile(path, text);
    if (status == OS_STS_SUCCESS && name.ends_with(s_pnpList)) {
        OsDeviceListForm form = a_form;
        form.includesProcessId = true;
        status = WriteUserPnpList(name.substr(0, name.size() - s_pnpList.size()),
                                  CreateDeviceList(*a_list, form));
    }
    if (status == OS_STS_SUCCESS) {
        file.content = content; // only on success, so that the next call tries again
    }
    return status;
}
OS_CATCH(OS_STS_FAILED)
