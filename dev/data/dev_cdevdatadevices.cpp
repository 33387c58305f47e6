// Writes the list of scanners. Each scanner that was ever opened has a data folder, whose files
// contain the information for the list.

#include "dev/data/dev_cdevdatadevices.h"

#include <cstdlib>

#include "dev/data/dev_cdevdatafolder.h"
#include "dev/data/dev_cdevdatalogfacts.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicebusy.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_ownedfile.h"
#include "os/process/os_costhread.h"

// Returns true if a running program keeps the lock file a_path open. If a killed program has left
// the file behind, deletes the file and returns false.
static bool IsOnlineFileOpen(const std::string& a_path)
{
    COsFile mark; // OS_FILEOPEN_TEMPORARY: closing the file deletes it
    return mark.Open(a_path.c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_WRITE,
                     OS_FILESHARE_NONE) != OS_STS_SUCCESS;
}

// Returns true if a running program has the scanner open, according to the process ids in a_folder.
// Some programs write their process id to a file instead of keeping a lock file.
static bool HasRunningProcessId(const std::string& a_folder)
{
    bool isLiving = false;
    OsForEachEntry(a_folder, [&isLiving](const OsFolderEntry& a_entry) {
        std::string list;
        uid_t owner = 0;
        if (a_entry.name.ends_with(".pnp.list") &&
            OsReadFileAndOwner(a_entry.path, -1, &list, &owner) == OS_STS_SUCCESS) {
            const auto id = std::strtoull(OsXmlReadElement(list, "pid").c_str(), nullptr, 10);
            isLiving = id != 0 && COsThread::GetProcessStartTime(id) != 0;
        }
        return !isLiving;
    });
    return isLiving;
}

// Returns the XML element for a scanner. a_descriptionFolder contains the description of the
// scanner. a_usageFolder contains the files that show whether a program has the scanner open.
static std::string CreateDeviceElement(const std::string& a_descriptionFolder,
                                       const std::string& a_usageFolder,
                                       DevFacts a_installedVersions,
                                       const std::string& a_serialNumber)
{
    const std::string mark = a_usageFolder + "/online";
    const bool isOnline =
        OsPathExists(mark) ? IsOnlineFileOpen(mark) : HasRunningProcessId(a_usageFolder);
    const bool isBusy = isOnline && OsIsAnyScannerInUse(nullptr) != 0;
    const auto word = [](bool a_isTrue) { return a_isTrue ? "true" : "false"; };
    DevScannerFacts facts = {.device = DevReadScannerFactsFromFolder(a_descriptionFolder)};
    facts.device["serialnumber"] = a_serialNumber;
    facts.device.merge(a_installedVersions);
    return "\n\t<device>\n\t\t" + OsXmlCreateElement("deviceonline", word(isOnline)) + "\n\t\t" +
           OsXmlCreateElement("devicebusy", word(isBusy)) + "\n" +
           DevFormatScannerFacts(GLI_TYPE_LISTED, facts, nullptr) + "\n\t</device>";
}

EOSSTS DevWriteDeviceList(const std::string& a_path)
{
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string marks =
        std::string(COsCfg::GetText(OS_CFGTAG_ROOT_PATH)) + "/" + model + "/data";
    DevDataFolderLock folder;
    if (const EOSSTS status = folder.Open(model, ""); status != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Lock failed...");
        return status;
    }
    DevScannerFacts installed;
    DevAddSoftwareVersions(DB_ID_FIRMWARE_ENUM_ADF, "", &installed);
    std::string list = "<devicelist>";
    OsForEachEntry(marks, [&](const OsFolderEntry& a_entry) {
        const std::string scanner = folder.GetPath(a_entry.name);
        if (a_entry.type == OS_FILETYPE_FOLDER && !OsIsTemporaryFileName(a_entry.name) &&
            OsPathExists(scanner)) {
            list += CreateDeviceElement(scanner, a_entry.path, installed.device, a_entry.name);
        }
        return true;
    });
    list += "\n</devicelist>";
    const EOSSTS status = COsFile::ReplaceFile(a_path.c_str(), list.data(), list.size());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Open failed...<%s>", a_path.c_str());
    }
    return status;
}
