// Collects facts about a scanner from the database, the scanner, the installed files, and the
// stored description.

#include "dev/data/dev_cdevdatalogfacts.h"

#include <array>
#include <optional>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cdbversion.h"
#include "dev/data/dev_cdevdatacounts.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevevents.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_ownedfile.h"
#include "os/file/resource/os_cosresource.h"

// Fills the DevFacts maps from which logs are written, with one map for the device and one for the
// flatbed of a feeder. DevGetFactsFromDatabase creates both maps, and DevQueryMeters and
// DevAddSoftwareVersions add meters and file versions to maps that the caller passes in.
// DevReadScannerFactsFromFolder instead builds a map of its own from stored files. The keys must
// equal the element names in the table of the log writer, which looks facts up by them. A fact
// that isn't known is left out or stored as an empty string, and the writer treats both alike.
static constexpr EDBID_FIRMWARE s_feeder = DB_ID_FIRMWARE_ENUM_ADF;
static constexpr EDBID_FIRMWARE s_flatbed = DB_ID_FIRMWARE_ENUM_FLATBED;

// ---- The database

static const char* GetColorName(bool a_isWhite) { return a_isWhite ? "white" : "black"; }

// Returns the name of the flatbed for logs.
static std::string GetFlatbedName(CDatabase& a_database)
{
    // The first type that the configuration contains wins. These names are used only if the
    // flatbed has neither a model directory nor a friendly name.
    static constexpr std::pair<std::string_view, const char*> s_types[] = {
        {"a3", "A3 Flatbed"},
        {"a4", "A4 Flatbed"},
        {"velbrook", "Velbrook Flatbed"},
        {"integrated", "Integrated Flatbed"}};
    const CDbConfig& config = a_database.Config();
    if (config.Exists("modeldirectoryflatbed")) {
        return a_database.LabelGet("enum_accessorylist_platen", "platen");
    }
    if (config.Exists("devicefriendlyname", DB_CONFIGTARGET_FLATBED)) {
        const std::string name =
            OsStrOrDefault(config.GetString("devicefriendlyname", DB_CONFIGTARGET_FLATBED));
        // The key can exist with an empty name. The search then goes on with the flatbed types.
        if (!name.empty()) {
            return name;
        }
    }
    for (const auto& [type, name] : s_types) {
        if (config.EnumExists("flatbedtype", type)) {
            return name;
        }
    }
    return "platen";
}

// Returns an empty map if the configuration has no flatbed. A flatbed with just an inquiry gets
// only its firmware version and background, because model, connection and Mirel version need a
// model directory of its own. In a text log about a feeder, these values follow those of the
// feeder: firmware "1.2" and "3.4" become "1.2 / 3.4".
static DevFacts GetFlatbedFacts(CDatabase& a_database)
{
    const CDbConfig& config = a_database.Config();
    CDbVersion& versions = *a_database.GetDbVersion();
    DevFacts facts;
    const bool isScanner = config.Exists("modeldirectoryflatbed");
    if (isScanner) {
        facts["model"] = OsStrOrDefault(config.GetString("model", DB_CONFIGTARGET_FLATBED));
        facts["connection"] = a_database.GetWire(s_flatbed);
        facts["versionmirel"] = versions.GetVersionMirelFlatbed();
    }
    if (isScanner || config.Exists("inquiryflatbed")) {
        facts["versionfirmware"] = versions.GetVersionFirmwareFlatbed();
        facts["background"] =
            GetColorName(DbGetSetting(DB_ID_BACKGROUNDPLATEN).GetNumber(DbValueKind::STORED) ==
                         DB_ID_BACKGROUNDPLATEN_ENUM_WHITE);
    }
    return facts;
}

// Describes the feeder, with yes-or-no facts stored as "true" or an empty string, because the log
// writer only tests whether they are empty. Either simplex or backgroundrear is always filled.
// ListAccessories relies on this to recognize a feeder, for which it doesn't list a black
// background.
static DevFacts GetFeederFacts(CDatabase& a_database)
{
    const CDbConfig& config = a_database.Config();
    CDbVersion& versions = *a_database.GetDbVersion();
    const bool isDuplex = config.Exists("duplex");
    const auto background = [](int a_bin) {
        return GetColorName(DbGetSetting(DB_ID_BACKGROUND, a_bin).GetNumber(DbValueKind::STORED) ==
                            DB_ID_BACKGROUND_ENUM_WHITE);
    };
    // A missing counter gives an empty string and is left out of logs, whereas a counter that is 0
    // gives "0" and is written.
    const auto count = [&](const char* a_key) {
        return config.Exists(a_key) ? std::to_string(config.GetNumber(a_key)) : "";
    };
    // If no driver is open, the configuration doesn't contain the model.
    const bool isModelKnown = config.Exists("model", DB_CONFIGTARGET_ADF);
    DevFacts facts = {{"model", isModelKnown ? config.GetString("model", DB_CONFIGTARGET_ADF) : ""},
                      {"connection", a_database.GetWire(s_feeder)},
                      {"simplex", isDuplex ? "" : "true"},
                      {"printer", config.Exists("printer") ? "true" : ""},
                      {"background", background(DB_BIN_COLOR_FRONT)},
                      {"backgroundrear", isDuplex ? background(DB_BIN_COLOR_REAR) : ""},
                      {"versionmirel", versions.GetVersionMirelAdf()},
                      {"versionfirmware", versions.GetVersionFirmwareAdf()},
                      {"versionfirmwaretcm", versions.GetVersionFirmwareTcmAdf()},
                      {"multifeedcount", count("multifeedcount")}};
    if (config.Exists("modeldirectoryflatbed") || config.Exists("inquiryflatbed")) {
        facts["flatbed"] = "true";
        facts["flatbedname"] = GetFlatbedName(a_database);
    }
    // On a simplex scanner, the rear count stays empty, so a log in columns uses the label for one
    // side, such as "patch count: 5 Front", instead of the one for both sides.
    if (a_database.IsIdSupported(DB_ID_TOGGLEPATCH)) {
        facts["patchcountfront"] = count("patchcountfront");
        facts["patchcountrear"] = isDuplex ? count("patchcountrear") : "";
    }
    return facts;
}

DevScannerFacts DevGetFactsFromDatabase(EDBID_FIRMWARE a_device, CDatabase& a_database)
{
    // If the log is about the flatbed itself, the second map stays empty, so that its values
    // aren't written twice. Any device other than s_flatbed is treated as the feeder.
    return a_device == s_flatbed
               ? DevScannerFacts{.device = GetFlatbedFacts(a_database)}
               : DevScannerFacts{GetFeederFacts(a_database), GetFlatbedFacts(a_database)};
}

// ---- The scanner

// Returns true if the device has the meter. If the device has reported a list of its meters, it
// only has the meters in this list.
static bool HasMeter(EDBID_FIRMWARE a_device, CDatabase& a_database, EDBID a_meter)
{
    const CDbConfig& config = a_database.Config();
    const EDBCONFIGTARGET target =
        a_device == s_flatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    const DbLookup2* const lookup = a_database.LookupEdbid(a_meter);
    // DevQueryMeters uses the lookup of a meter without a null check once this function has
    // returned true, so this test must stay.
    if (lookup == nullptr || !a_database.IsIdSupported(a_meter)) {
        return false;
    }
    // A reported list decides alone, even for a meter that is hidden. Only without a list does
    // hiding a meter exclude it.
    return config.Exists("metertypeenabled", target)
               ? config.EnumExists("metertype", lookup->lexicon, target)
               : a_database.IsIdSupportedAndNotHidden(a_meter);
}

// Returns true if at least one meter has answered. If the scanner goes offline midway, returns
// false, but the meters read so far stay in a_facts. Consumable meters don't affect the result.
bool DevQueryMeters(EDBID_FIRMWARE a_device, CDatabase& a_database, CDev& a_session,
                    DevFacts* a_facts)
{
    constexpr EDBID meters[] = {DB_ID_METERPOWER,    DB_ID_METERTRANSPORT, DB_ID_METERLAMPFRONT,
                                DB_ID_METERLAMPREAR, DB_ID_METERFIRSTSCAN, DB_ID_METERPAGECOUNT,
                                DB_ID_METERREAREXIT, DB_ID_METERTRAY};
    // If another device is selected in the database, selects a_device until this function returns.
    std::optional<DbDeviceScope> other;
    if (a_database.GetFirmware() != a_device) {
        other.emplace(a_database, a_device);
    }
    bool hasAnswered = false;
    for (const EDBID meter : meters) {
        if (!a_session.Events().IsOnline()) {
            // Don't query an offline scanner, because each query would take long.
            return false;
        }
        // HasMeter comes first, so that the scanner isn't asked for a meter that it lacks. A
        // failed query skips only this meter.
        if (!HasMeter(a_device, a_database, meter) ||
            a_session.GetMeter(a_device, meter) != DEV_STS_SUCCESS) {
            continue;
        }
        // GetMeter returns just a status, so the value is read from the database setting. Times
        // remain in tenths of an hour, and the log writer splits them: 1234 is shown as 123.4
        // hours in columns.
        const DbSetting setting = DbGetSetting(meter);
        (*a_facts)[a_database.LookupEdbid(meter)->lexicon] =
            meter == DB_ID_METERFIRSTSCAN ? setting.GetString(DbValueKind::STORED)
                                          : std::to_string(setting.GetNumber(DbValueKind::STORED));
        hasAnswered = true;
    }
    std::string consumables;
    // Asks the scanner only if the configuration lists a type of consumable meter. The indentation
    // is removed because the log writer adds its own to each line.
    if (a_device == s_feeder &&
        a_database.Config().EnumGetFirst("consumablemetertype") != nullptr &&
        a_session.GetConsumableMeters(&consumables) == DEV_STS_SUCCESS) {
        (*a_facts)["reportconsumablemeters"] = DevRemoveIndentation(consumables);
    }
    return hasAnswered;
}

// ---- Installed software

static std::string GetFileVersion(const std::string& a_path)
{
    // Tries the two resources in turn and stops at the first one that can be read. The buffer
    // starts zeroed, so it is a valid empty string if nothing is written to it.
    std::array<char, 64> version = {};
    for (const char* const resource : {"VERSION", "FWPKGVERSION"}) {
        if (COsResource::GetVersion(a_path.c_str(), version.data(), version.size(), resource,
                                    true) == OS_STS_SUCCESS) {
            break;
        }
    }
    return version.data();
}

// Sets both facts even if setup.txt or its keys are missing. They are then empty and replace
// earlier values.
static void AddPackageFacts(const std::string& a_folder, DevFacts* a_facts)
{
    const std::string file = a_folder + "/setup.txt";
    const auto read = [&file](const char* a_section, const char* a_key) {
        std::array<char, 256> value = {};
        std::ignore = // the key may be missing
            COsCfg::ProfileGet(file.c_str(), a_section, a_key, value.data(), value.size());
        return std::string(value.data());
    };
    std::array<char, 64> version = {};
    if (const std::string medium = read("Versions", "CD"); !medium.empty()) {
        COsString::StrConvertVersion(version.data(), version.size(), true, medium.c_str());
    }
    (*a_facts)["cdname"] = read("Info", "Dialog");
    (*a_facts)["versioncd"] = version.data();
}

// Adds the name and version of the installation package, and the versions of the software in
// a_folder, which contains the libraries of a device.
static void AddDeviceSoftwareFacts(const std::string& a_folder, DevFacts* a_facts)
{
    AddPackageFacts(a_folder, a_facts);
    (*a_facts)["versiondevice"] = GetFileVersion(a_folder + "/device.so");
    (*a_facts)["versiontesselin"] = GetFileVersion(a_folder + "/tesselin.so");
    // The log writer skips empty values. A single blank therefore makes the element appear for a
    // host that is installed but has no readable version.
    const std::string host = a_folder + "/ravexe";
    const std::string version = GetFileVersion(host);
    (*a_facts)["versionravexe"] = version.empty() && OsPathExists(host) ? " " : version;
}

static std::string GetTwainVersion()
{
    const std::string company =
        OsToLower(COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANY_NAME_SHORT));
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string folder =
        "/usr/local/lib/twain/" + (company.empty() ? "morva" : company) + "/" + model + "/";
    // Prefers tav.ds and otherwise takes the file named after the model: for the model "x1", that
    // is x1.ds in the folder x1.
    const std::string source = folder + "tav.ds";
    return GetFileVersion(OsPathExists(source) ? source : folder + model + ".ds");
}

// Adds the versions to the maps in a_facts. The software in a_flatbedFolder belongs to the device
// itself in a log about the flatbed, but to the second map in a log about a feeder. An empty
// a_flatbedFolder skips this step.
void DevAddSoftwareVersions(EDBID_FIRMWARE a_device, const std::string& a_flatbedFolder,
                            DevScannerFacts* a_facts)
{
    static constexpr std::pair<const char*, const char*> s_programs[] = {
        {"versionui", "pellogui.exe"},
        {"versiontollmerenui", "tollmerenui.exe"},
        {"versiondriverravexe", "driverravexe"},
        {"versionpramux", "pramux.so"}};
    const std::string home = COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY);
    const bool isFlatbed = a_device == s_flatbed;
    DevFacts& facts = a_facts->device;
    if (!a_flatbedFolder.empty()) {
        AddDeviceSoftwareFacts(std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                                   a_flatbedFolder + "/lib",
                               isFlatbed ? &facts : &a_facts->flatbed);
    }
    if (isFlatbed) {
        // Also true if no flatbed folder was given, because operator[] then creates an empty
        // entry. The name and version of the package both come from the home directory in this
        // case.
        if (facts["cdname"].empty()) { // the flatbed has no package of its own
            AddPackageFacts(home, &facts);
        }
        // The software in the home directory, the TWAIN source and the driver version are added
        // only to logs about a feeder.
        return;
    }
    AddDeviceSoftwareFacts(home, &facts);
    facts["versiontwain"] = GetTwainVersion();
    facts["versiondriver"] = g_poscfg->GetVersion();
    for (const auto& [element, program] : s_programs) {
        facts[element] = GetFileVersion(home + "/" + program);
    }
}

// ---- Stored description

DevFacts DevReadScannerFactsFromFolder(const std::string& a_dataFolder)
{
    std::string text;
    uid_t owner = 0;
    // If the file doesn't exist, the text stays empty.
    std::ignore = OsReadFileAndOwner(a_dataFolder + "/device.xml", -1, &text, &owner);
    // Another user could have moved a private file here, so log only XML.
    OS_LOG_DEBUG("device.xml: %s", text.starts_with('<') ? text.c_str() : "");
    DevFacts facts = DevParseDeviceXmlFile(text);
    // The accumulators aren't part of the device.xml layout, so the parser above doesn't supply
    // them. Only the content of the element is stored, because the log writer puts the tags around
    // it again.
    facts["accumulators"] = DevRemoveIndentation(
        OsXmlReadElement(DevReadFailureCountsXml(a_dataFolder), "accumulators"));
    return facts;
}
