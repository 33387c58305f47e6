// Stores the description of a scanner in the file `device.xml`, and writes logs about the scanner.

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/data/dev_cdevdatafolder.h"
#include "dev/data/dev_cdevdatalogfacts.h"
#include "dev/dev_cdev.h"
#include "dev/dev_devicelog.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/file/os_ownedfile.h"

// Stores the description of a scanner. The file is only written if its content changes, because
// each write has to wait for the disk.
static void WriteDeviceXmlIfChanged(const DevDataFolderLock& a_folder,
                                    const DevScannerFacts& a_facts)
{
    const std::string path = a_folder.GetPath("device.xml");
    const std::string text = DevFormatScannerFacts(GLI_TYPE_DEVICEXML, a_facts, nullptr);
    std::string before;
    uid_t owner = 0;
    if (OsReadFileAndOwner(path, -1, &before, &owner) == OS_STS_SUCCESS && before == text) {
        return;
    }
    if (COsFile::ReplaceFile(path.c_str(), text.data(), text.size()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Open failed...<%s>", path.c_str());
    }
}

void CDevData::UpdateDeviceXml(EDBID_FIRMWARE a_device, CDatabase& a_database,
                               CDev& a_session) const
{
    const DevScannerNames scanner(a_device, a_database, m_serialNumbers.at(a_device));
    DevScannerFacts facts = DevGetFactsFromDatabase(a_device, a_database);
    facts.device["serialnumber"] = scanner.serialNumber;
    if (scanner.serialNumber.empty() ||
        !DevQueryMeters(a_device, a_database, a_session, &facts.device)) {
        OS_LOG_ERROR("Our device isn't online, so we're not going to write device.xml...<%s> <%s>",
                     scanner.serialNumber.c_str(),
                     DevFormatScannerFacts(GLI_TYPE_DEVICEXML, facts, nullptr).c_str());
        return;
    }
    DevDataFolderLock folder;
    if (folder.Open(scanner.folder, scanner.serialNumber) == OS_STS_SUCCESS) {
        WriteDeviceXmlIfChanged(folder, facts);
    }
}

// Returns the current meters of a device. If the result is empty, use the meters in `device.xml`.
static DevFacts QueryMetersForLog(EDBID_FIRMWARE a_device, CDatabase& a_database, CDev& a_session)
{
    DevFacts meters;
    const bool isFlatbed = a_device == DB_ID_FIRMWARE_ENUM_FLATBED;
    if (!isFlatbed && !a_session.SetUpdateMeters(false)) {
        return {};
    }
    if (DevQueryMeters(a_device, a_database, a_session, &meters)) {
        return meters;
    }
    if (!isFlatbed) {
        a_session.SetUpdateMeters(true); // the next log then queries the meters again
    }
    return {};
}

// Sets the name and version of the installed package in a_log. If the flatbed has its own package,
// adds the name and version of that package.
static void SetPackageVersions(DeviceLog* a_log, const DevScannerFacts& a_facts)
{
    const auto tell = [&a_facts](const char* a_element) {
        const std::string& device = a_facts.device.at(a_element);
        const auto other = a_facts.flatbed.find("cdname");
        const bool isOne = other == a_facts.flatbed.end() || other->second.empty() ||
                           other->second == a_facts.device.at("cdname");
        return isOne ? device : device + " / " + a_facts.flatbed.at(a_element);
    };
    a_log->packageName = tell("cdname");
    a_log->packageVersion = tell("versioncd");
}

bool CDevData::GetLog(EGLI_TYPE a_layout, DeviceLog* a_log, CDatabase& a_database,
                      CDev& a_session) const
{
    OS_LOG_DEBUG(">>> CDevData::GetLog(%d)", a_layout);
    const EDBID_FIRMWARE part = a_log->part;
    const DevScannerNames scanner(part, a_database, m_serialNumbers.at(part));
    DevFacts meters = QueryMetersForLog(part, a_database, a_session);
    DevScannerFacts facts = DevGetFactsFromDatabase(part, a_database);
    facts.device["serialnumber"] = scanner.serialNumber;
    if (a_layout == GLI_TYPE_COLUMNS) {
        facts.device["timedate"] = DbGetSetting(DB_ID_TIMEDATE).GetString();
    }
    const CDbConfig& config = a_database.Config();
    DevAddSoftwareVersions(part,
                           config.Exists("modeldirectoryflatbed")
                               ? OsStrOrDefault(config.GetString("modeldirectoryflatbed"))
                               : "",
                           &facts);
    {
        DevDataFolderLock folder;
        if (folder.Open(scanner.folder, scanner.serialNumber) != OS_STS_SUCCESS) {
            return false;
        }
        DevFacts remembered = DevReadScannerFactsFromFolder(folder.GetPath());
        const bool isNews = std::ranges::any_of(meters, [&remembered](const auto& a_meter) {
            return remembered[a_meter.first] != a_meter.second;
        });
        facts.device.merge(meters);
        facts.device.merge(remembered); // adds the stored facts that are still missing
        if (isNews && !scanner.serialNumber.empty()) {
            WriteDeviceXmlIfChanged(folder, facts);
        }
    }
    a_log->text = DevFormatScannerFacts(a_layout, facts, &a_database);
    a_log->packageName = a_log->packageVersion = {};
    if (a_layout == GLI_TYPE_TEXT) {
        SetPackageVersions(a_log, facts);
    }
    return true;
}
