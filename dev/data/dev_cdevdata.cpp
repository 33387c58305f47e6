// Stores the results of scans, and shows other programs which scanners are open.

#include "dev/data/dev_cdevdata.h"

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "dev/data/dev_cdevdatacounts.h"
#include "dev/data/dev_cdevdatahistory.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"

bool CDevData::DataEntry(const char* a_task, const char** a_reply, CDev* a_driverSession)
{
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<CALLER2DRV>%s</CALLER2DRV>", a_task);
    const bool isLast = m_taskProcessor.ProcessTaskAndCheckIfClosing(a_task, a_driverSession);
    *a_reply = m_taskProcessor.GetReply();
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2CALLER>%s</DRV2CALLER>", *a_reply);
    return isLast;
}

static std::string GetReportedSerialNumber(CDatabase& a_database, EDBID_FIRMWARE a_device)
{
    const DbDeviceScope part(a_database, a_device);
    return DbGetSetting(DB_ID_SERIALNUMBER).GetString();
}

void CDevData::CreateOnlineFile(EDBID_FIRMWARE a_device, CDatabase& a_database)
{
    constexpr int tries = 10;
    CDbConfig& config = a_database.Config();
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    const std::string number = GetReportedSerialNumber(a_database, a_device);
    m_serialNumbers.at(a_device) = number;
    if (!OsIsSafeFileName(number)) {
        OS_LOG_ERROR("Bad serial number...<%s>", number.c_str());
        return;
    }
    config.EnumAdd("serialnumber", number,
                   isFlatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF);
    const std::string folder =
        std::string(COsCfg::GetText(OS_CFGTAG_ROOT_PATH)) + "/" +
        (isFlatbed ? OsStrOrDefault(config.GetString("modeldirectoryflatbed"))
                   : COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL)) +
        "/data/" + number;
    // Ignore errors: if the folder is missing, creating the file `online` below fails, too.
    std::ignore = COsFile::Create(folder.c_str());
    const char* const caller =
        config.Exists("callername") ? config.GetString("callername") : nullptr;
    // The file `online` is only created for WIA, and for front ends that monitor buttons and have
    // no `callername`.
    if (caller == nullptr ? !config.Exists("monitorbuttonevents")
                          : std::string_view(caller) != "wia") {
        return;
    }
    const std::string path = folder + "/online";
    OsPtr<COsFile>& file = m_onlineFiles.at(a_device);
    file = OS_NEW(COsFile);
    for (int i = 0; file != nullptr && i < tries; ++i) {
        if (file->Open(path.c_str(), OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_WRITE,
                       OS_FILESHARE_NONE) == OS_STS_SUCCESS) {
            return;
        }
    }
    OS_LOG_ERROR("Failed to create 'online' file...<%s>", path.c_str());
    file.reset();
}

void CDevData::DestroyOnlineFile(EDBID_FIRMWARE a_device) { m_onlineFiles.at(a_device).reset(); }

static void WriteMetricsFile(const DevScanResult& a_scan)
{
    const std::string path = std::string(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY)) + "/metrics.txt";
    const std::string text = "<metrics><sheetcount>" + std::to_string(a_scan.sheets) +
                             "</sheetcount><imagecount>" + std::to_string(a_scan.images) +
                             "</imagecount></metrics>";
    std::ignore = COsFile::WriteFile(path.c_str(), text.c_str()); // failures are logged
}

void CDevData::SaveScanResult(EDBID_FIRMWARE a_device, CDatabase& a_database,
                              const DevScanResult& a_result) const
{
    WriteMetricsFile(a_result);
    const bool isHistoryOff =
        COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_HISTORY_OFF, 0) != 0;
    const bool isFailure = a_result.multifeeds != 0 || a_result.isPaperJam || a_result.isOtherError;
    if (isHistoryOff) {
        OS_LOG_DEBUG("CreateScanHistory has been disabled...");
        if (!isFailure) {
            return;
        }
    }
    // Collect all data before the folder is locked, so that other processes don't have to wait
    // longer than necessary.
    const DevScannerNames scanner(a_device, a_database, m_serialNumbers.at(a_device));
    const DevScanSettings settings(a_database);
    DevDataFolderLock folder;
    if (folder.Open(scanner.folder, scanner.serialNumber) != OS_STS_SUCCESS) {
        return;
    }
    if (isFailure &&
        DevWriteFailureCounts(folder,
                              {static_cast<int32_t>(a_result.multifeeds),
                               a_result.isPaperJam ? 1 : 0, a_result.isOtherError ? 1 : 0},
                              true) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to increment the accumulators...<%s>", scanner.serialNumber.c_str());
    }
    if (!isHistoryOff) {
        std::ignore =
            DevAddHistoryRecord(folder, scanner, a_result, settings); // failures are logged
    }
}
