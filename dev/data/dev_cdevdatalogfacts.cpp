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

static constexpr EDBID_FIRMWARE s_feeder = DB_ID_FIRMWARE_ENUM_ADF;
static constexpr EDBID_FIRMWARE s_flatbed = DB_ID_FIRMWARE_ENUM_FLATBED;

// ---- The database

static const char* Color(bool a_isWhite) { return a_isWhite ? "white" : "black"; }

// Returns the name of the flatbed for logs. If the flatbed isn't a separate device, this is the
// name that the scanner has reported, or else the name of the flatbed's type.
static std::string FlatbedName(CDatabase& a_database)
{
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
            OsStrOr(config.GetString("devicefriendlyname", DB_CONFIGTARGET_FLATBED));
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

static DevFacts FlatbedFacts(CDatabase& a_database)
{
    const CDbConfig& config = a_database.Config();
    CDbVersion& versions = *a_database.GetDbVersion();
    DevFacts facts;
    const bool isScanner = config.Exists("modeldirectoryflatbed");
    if (isScanner) {
        facts["model"] = OsStrOr(config.GetString("model", DB_CONFIGTARGET_FLATBED));
        facts["connection"] = a_database.GetWire(s_flatbed);
        facts["versionmirel"] = versions.GetVersionMirelFlatbed();
    }
    if (isScanner || config.Exists("inquiryflatbed")) {
        facts["versionfirmware"] = versions.GetVersionFirmwareFlatbed();
        facts["background"] = Color(DbAt(DB_ID_BACKGROUNDPLATEN).Number(DbOf::KEPT) ==
                                    DB_ID_BACKGROUNDPLATEN_ENUM_WHITE);
    }
    return facts;
}

static DevFacts FeederFacts(CDatabase& a_database)
{
    const CDbConfig& config = a_database.Config();
    CDbVersion& versions = *a_database.GetDbVersion();
    const bool isDuplex = config.Exists("duplex");
    const auto background = [](int a_bin) {
        return Color(DbAt(DB_ID_BACKGROUND, a_bin).Number(DbOf::KEPT) ==
                     DB_ID_BACKGROUND_ENUM_WHITE);
    };
    const auto count = [&](const char* a_key) {
        return config.Exists(a_key) ? std::to_string(config.GetNumber(a_key)) : "";
    };
    // The model is unknown if no driver is open.
    const bool isAsked = config.Exists("model", DB_CONFIGTARGET_ADF);
    DevFacts facts = {{"model", isAsked ? config.GetString("model", DB_CONFIGTARGET_ADF) : ""},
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
        facts["flatbedname"] = FlatbedName(a_database);
    }
    if (a_database.IsIdSupported(DB_ID_TOGGLEPATCH)) {
        facts["patchcountfront"] = count("patchcountfront");
        facts["patchcountrear"] = isDuplex ? count("patchcountrear") : "";
    }
    return facts;
}

DevScannerFacts DevKnownFacts(EDBID_FIRMWARE a_part, CDatabase& a_database)
{
    return a_part == s_flatbed ? DevScannerFacts{.device = FlatbedFacts(a_database)}
                               : DevScannerFacts{FeederFacts(a_database), FlatbedFacts(a_database)};
}

// ---- The scanner

// Returns true if the device has the meter. If the device has reported a list of its meters, it
// only has the meters in this list.
static bool HasMeter(EDBID_FIRMWARE a_part, CDatabase& a_database, EDBID a_meter)
{
    const CDbConfig& config = a_database.Config();
    const EDBCONFIGTARGET target =
        a_part == s_flatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF;
    const DbLookup2* const lookup = a_database.LookupEdbid(a_meter);
    if (lookup == nullptr || !a_database.IsIdSupported(a_meter)) {
        return false;
    }
    return config.Exists("metertypeenabled", target)
               ? config.EnumExists("metertype", lookup->lexicon, target)
               : a_database.IsIdSupportedAndNotHidden(a_meter);
}

bool DevAskMeters(EDBID_FIRMWARE a_part, CDatabase& a_database, CDev& a_device, DevFacts* a_facts)
{
    constexpr EDBID meters[] = {DB_ID_METERPOWER,    DB_ID_METERTRANSPORT, DB_ID_METERLAMPFRONT,
                                DB_ID_METERLAMPREAR, DB_ID_METERFIRSTSCAN, DB_ID_METERPAGECOUNT,
                                DB_ID_METERREAREXIT, DB_ID_METERTRAY};
    // Selects a_part in the database. This affects all threads, so it is only done if another
    // device is selected.
    std::optional<DbForPart> other;
    if (a_database.GetFirmware() != a_part) {
        other.emplace(a_database, a_part);
    }
    bool hasAnswered = false;
    for (const EDBID meter : meters) {
        if (!a_device.Events().IsOnline()) {
            // Don't query an offline scanner, because each query would take long.
            return false;
        }
        if (!HasMeter(a_part, a_database, meter) ||
            a_device.GetMeter(a_part, meter) != DEV_STS_SUCCESS) {
            continue;
        }
        const DbSetting setting = DbAt(meter);
        (*a_facts)[a_database.LookupEdbid(meter)->lexicon] =
            meter == DB_ID_METERFIRSTSCAN ? setting.Text(DbOf::KEPT)
                                          : std::to_string(setting.Number(DbOf::KEPT));
        hasAnswered = true;
    }
    std::string consumables;
    if (a_part == s_feeder && a_database.Config().EnumGetFirst("consumablemetertype") != nullptr &&
        a_device.GetConsumableMeters(&consumables) == DEV_STS_SUCCESS) {
        (*a_facts)["reportconsumablemeters"] = DevLinesOf(consumables);
    }
    return hasAnswered;
}

// ---- Installed software

static std::string VersionOf(const std::string& a_path)
{
    std::array<char, 64> version = {};
    for (const char* const resource : {"VERSION", "FWPKGVERSION"}) {
        if (COsResource::GetVersion(a_path.c_str(), version.data(), version.size(), resource,
                                    true) == OS_STS_SUCCESS) {
            break;
        }
    }
    return version.data();
}

static void AddPackage(const std::string& a_folder, DevFacts* a_facts)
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

// Adds the name of the package and the versions of the software in a_folder, the folder with the
// libraries of a device.
static void AddOfDevice(const std::string& a_folder, DevFacts* a_facts)
{
    AddPackage(a_folder, a_facts);
    (*a_facts)["versiondevice"] = VersionOf(a_folder + "/device.so");
    (*a_facts)["versiontesselin"] = VersionOf(a_folder + "/tesselin.so");
    const std::string host = a_folder + "/ravexe";
    const std::string version = VersionOf(host);
    (*a_facts)["versionravexe"] = version.empty() && OsIsThere(host) ? " " : version;
}

static std::string TwainVersion()
{
    const std::string company =
        OsStrLower(COsCfg::GetText(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANY_NAME_SHORT));
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const std::string folder =
        "/usr/local/lib/twain/" + (company.empty() ? "morva" : company) + "/" + model + "/";
    const std::string source = folder + "tav.ds";
    return VersionOf(OsIsThere(source) ? source : folder + model + ".ds");
}

void DevAddInstalled(EDBID_FIRMWARE a_part, const std::string& a_flatbedFolder,
                     DevScannerFacts* a_facts)
{
    static constexpr std::pair<const char*, const char*> s_programs[] = {
        {"versionui", "pellogui.exe"},
        {"versiontollmerenui", "tollmerenui.exe"},
        {"versiondriverravexe", "driverravexe"},
        {"versionpramux", "pramux.so"}};
    const std::string home = COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY);
    const bool isFlatbed = a_part == s_flatbed;
    DevFacts& facts = a_facts->device;
    if (!a_flatbedFolder.empty()) {
        AddOfDevice(std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                        a_flatbedFolder + "/lib",
                    isFlatbed ? &facts : &a_facts->flatbed);
    }
    if (isFlatbed) {
        if (facts["cdname"].empty()) { // the flatbed has no package of its own
            AddPackage(home, &facts);
        }
        return;
    }
    AddOfDevice(home, &facts);
    facts["versiontwain"] = TwainVersion();
    facts["versiondriver"] = g_poscfg->GetVersion();
    for (const auto& [element, program] : s_programs) {
        facts[element] = VersionOf(home + "/" + program);
    }
}

// ---- Stored description

DevFacts DevRememberedFacts(const std::string& a_folder)
{
    std::string text;
    uid_t owner = 0;
    // If the file doesn't exist, the text stays empty.
    std::ignore = OsReadOwnedFile(a_folder + "/device.xml", -1, &text, &owner);
    OS_LOG_DEBUG("device.xml: %s", text.c_str());
    DevFacts facts = DevReadDeviceXml(text);
    facts["accumulators"] = DevLinesOf(OsXmlElement(DevReadAccumulators(a_folder), "accumulators"));
    return facts;
}
