// Finds, creates and locks the folders with data about scanners.

#include "dev/data/dev_cdevdatafolder.h"

#include <chrono>

#include "db/core/db_cdatabase.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"

// Returns true if a_device is a flatbed with its own model folder. The data about any other flatbed
// is stored in the folder of the scanner's model.
static bool HasFlatbedFolder(EDBID_FIRMWARE a_device, CDbConfig& a_config)
{
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    const bool hasFolder = a_config.Exists("modeldirectoryflatbed");
    if (isFlatbed && !hasFolder && !a_config.Exists("inquiryflatbed")) {
        OS_LOG_SEVERE("***creating a flatbed log, but do not have a modeldir for it***");
    }
    return isFlatbed && hasFolder;
}

DevScannerNames::DevScannerNames(EDBID_FIRMWARE a_device, CDatabase& a_database,
                                 std::string a_serialNumber)
    : serialNumber(std::move(a_serialNumber))
{
    CDbConfig& config = a_database.Config();
    const bool hasFolder = HasFlatbedFolder(a_device, config);
    folder = hasFolder ? OsStrOrDefault(config.GetString("modeldirectoryflatbed"))
                       : COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const EDBCONFIGTARGET part = hasFolder ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    if (config.Exists("model", part)) { // the model is unknown until the device has reported it
        model = config.GetString("model", part);
    }
}

// Returns true if the serial number is empty or can be used as the name of a folder. Devices and
// tasks specify the serial number, so it can contain any characters.
static bool IsValidFolderName(const std::string& a_serialNumber)
{
    if (!a_serialNumber.empty() && !OsIsSafeFileName(a_serialNumber)) {
        OS_LOG_ERROR("Bad serial number...<%s>", a_serialNumber.c_str());
        return false;
    }
    return true;
}

EOSSTS DevDataFolderLock::Find(const std::string& a_modelFolder, const std::string& a_serialNumber)
{
    constexpr std::chrono::seconds timeout(10);
    constexpr int step = 10;
    if (!IsValidFolderName(a_serialNumber)) {
        return OS_STS_BADARGUMENT;
    }
    m_path =
        std::string(COsCfg::GetText(OS_CFGTAG_ROOT_PATH_LEGACY)) + "/" + a_modelFolder + "/data";
    // If the folder can't be created, opening the lock file fails.
    std::ignore = COsFile::Create(m_path.c_str());
    const std::string lock = GetPath("data.lock");
    const auto last = std::chrono::steady_clock::now() + timeout;
    EOSSTS status = OS_STS_SUCCESS;
    while ((status = m_lock.Open(lock.c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_WRITE,
                                 OS_FILESHARE_NONE)) == OS_STS_FILEINUSE &&
           std::chrono::steady_clock::now() < last) {
        COsTime::Sleep(step);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("DataLock failed...%d <%s>", status, lock.c_str());
        return status;
    }
    if (!a_serialNumber.empty()) {
        m_path = GetPath(a_serialNumber);
    }
    return OS_STS_SUCCESS;
}

EOSSTS DevDataFolderLock::Open(const std::string& a_modelFolder, const std::string& a_serialNumber)
{
    const EOSSTS status = Find(a_modelFolder, a_serialNumber);
    if (status == OS_STS_SUCCESS) {
        // Errors are ignored here, because the caller notices them when it writes to the folder.
        std::ignore = COsFile::Create(m_path.c_str());
    }
    return status;
}
