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
static void KeepDeviceXml(const DevDataFolder& a_folder, const DevScannerFacts& a_facts)
{
    const std::string path = a_folder.Path("device.xml");
    const std::string text = DevWriteLog(GLI_TYPE_DEVICEXML, a_facts, nullptr);
    std::string before;
    uid_t owner = 0;
    if (OsReadOwnedFile(path, -1, &before, &owner) == OS_STS_SUCCESS && before == text) {
        return;
    }
    if (COsFile::ReplaceFile(path.c_str(), text.data(), text.size()) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Open failed...<%s>", path.c_str());
    }
}

void CDevData::UpdateDeviceXml(EDBID_FIRMWARE a_part, CDatabase& a_database, CDev& a_device) const
{
    const DevDataScanner scanner(a_part, a_database, m_serialNumbers.at(a_part));
    DevScannerFacts facts = DevKnownFacts(a_part, a_database);
    facts.device["serialnumber"] = scanner.serialNumber;
    if (scanner.serialNumber.empty() ||
        !DevAskMeters(a_part, a_database, a_device, &facts.device)) {
        OS_LOG_ERROR("Our device isn't online, so we're not going to write device.xml...<%s> <%s>",
                     scanner.serialNumber.c_str(),
                     DevWriteLog(GLI_TYPE_DEVICEXML, facts, nullptr).c_str());
        return;
    }
    DevDataFolder folder;
    if (folder.Open(scanner.folder, scanner.serialNumber) == OS_STS_SUCCESS) {
        KeepDeviceXml(folder, facts);
    }
}

// Queries the meters of the device for a log. Returns nothing if the query fails, or if the stored
// meters of the feeder are up to date. These are updated when the scanner is opened and after each
// scan, so they are only out of date if the driver has changed a meter since then.
static DevFacts MetersForLog(EDBID_FIRMWARE a_part, CDatabase& a_database, CDev& a_device)
{
    DevFacts meters;
    const bool isFlatbed = a_part == DB_ID_FIRMWARE_ENUM_FLATBED;
    if (!isFlatbed && !a_device.SetUpdateMeters(false)) {
        return {};
    }
    if (DevAskMeters(a_part, a_database, a_device, &meters)) {
        return meters;
    }
    if (!isFlatbed) {
        a_device.SetUpdateMeters(true); // the next log then queries the meters again
    }
    return {};
}

// Sets the name and version of the installed package in a_log. If the flatbed has its own package,
// adds the name and version of that package.
static void TellPackages(DeviceLog* a_log, const DevScannerFacts& a_facts)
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
                      CDev& a_device) const
{
    OS_LOG_DEBUG(">>> CDevData::GetLog(%d)", a_layout);
    const EDBID_FIRMWARE part = a_log->part;
    const DevDataScanner scanner(part, a_database, m_serialNumbers.at(part));
    DevFacts meters = MetersForLog(part, a_database, a_device);
    DevScannerFacts facts = DevKnownFacts(part, a_database);
    facts.device["serialnumber"] = scanner.serialNumber;
    if (a_layout == GLI_TYPE_COLUMNS) {
        facts.device["timedate"] = DbAt(DB_ID_TIMEDATE).Text();
    }
    const CDbConfig& config = a_database.Config();
    DevAddInstalled(part,
                    config.Exists("modeldirectoryflatbed")
                        ? OsStrOr(config.GetString("modeldirectoryflatbed"))
                        : "",
                    &facts);
    {
        DevDataFolder folder;
        if (folder.Open(scanner.folder, scanner.serialNumber) != OS_STS_SUCCESS) {
            return false;
        }
        DevFacts remembered = DevRememberedFacts(folder.Path());
        const bool isNews = std::ranges::any_of(meters, [&remembered](const auto& a_meter) {
            return remembered[a_meter.first] != a_meter.second;
        });
        facts.device.merge(meters);
        facts.device.merge(remembered); // adds the stored facts that are still missing
        if (isNews && !scanner.serialNumber.empty()) {
            KeepDeviceXml(folder, facts);
        }
    }
    a_log->text = DevWriteLog(a_layout, facts, &a_database);
    a_log->packageName = a_log->packageVersion = {};
    if (a_layout == GLI_TYPE_TEXT) {
        TellPackages(a_log, facts);
    }
    return true;
}
