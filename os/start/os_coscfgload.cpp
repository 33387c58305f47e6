// Loads the configuration: folders, default values, const.ini, brand, and data about the system.

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <strings.h>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfgimpl.h"
#include "os/document/os_xmlelement.h"
#include "os/file/ini/os_initext.h"
#include "os/file/os_cosfile.h"
#include "os/start/os_coscfgbrand.h"
#include "os/start/os_logdirectories.h"
#include "os/start/os_servicesstate.h"

namespace fs = std::filesystem;

namespace {

unsigned CountRows(const OsCfgNamedId* a_list)
{
    unsigned count = 1; // counts the last row, which has no name
    for (; a_list->name != nullptr; ++a_list) {
        ++count;
    }
    return count;
}

// Returns whether another user could take over this process, or read its pages, with the value of a
// key. Such keys are used only if const.ini can't be changed by other users, except root.
bool IsDangerousKey(const std::string& a_key)
{
    constexpr const char* keys[] = {
        // the paths of programs and libraries that this process runs
        "ForceGUI", "ForcePellogui", "ForceTollmerenui", "ForcePlaySound", "ForceLibcurl",
        // can connect the settings window through shared memory, which is open to all users
        "ForceGuiSockets",
        // can connect the settings window to message queues of another user
        "ForcePortGui", "ForcePortTwain",
        // "vuscannerservice" lets this process start the programs of the scanner's buttons
        "ForceProgramName",
        // can write complete pages into the log folder, which all users can read
        "DebugDisplayLength", "ForceUsbEventDump"};
    return std::ranges::any_of(keys, [&a_key](const char* a_dangerous) {
        return strcasecmp(a_key.c_str(), a_dangerous) == 0;
    });
}

// Returns whether this line of const.ini only turns off the settings window or the assistant.
bool TurnsOffWindow(const std::string& a_key, std::string_view a_value)
{
    const std::string key = OsToLower(a_key);
    return OsToLower(a_value) == "none" &&
           (key == "forcegui" || key == "forcepellogui" || key == "forcetollmerenui");
}

// Returns a memory address that an element of a_xml contains as a hexadecimal number.
template <class T>
T ReadAddressElement(const char* a_xml, const char* a_element)
{
    return reinterpret_cast<T>(
        COsString::StrToFastHexIntPtr(OsXmlReadElement(a_xml, a_element).c_str()));
}

} // namespace

void COsCfgImpl::ParseCustomKeys(const char* a_configKeysXml)
{
    CustomKeys table;
    table.sections = ReadAddressElement<const OsCfgNamedId*>(a_configKeysXml, "cfgsectionptr");
    table.tags = ReadAddressElement<const OsCfgNamedId*>(a_configKeysXml, "cfgtagptr");
    table.values = ReadAddressElement<const char**>(a_configKeysXml, "cfgdataptr");
    if (table.sections == nullptr || table.tags == nullptr || table.values == nullptr) {
        return;
    }
    table.sectionCount = CountRows(table.sections);
    table.tagCount = CountRows(table.tags);
    m_customKeys = table;
}

// Restores the values that const.ini has replaced in the array CustomKeys::values. This array
// belongs to the caller of OsServicesStart, and may exist longer than the strings from const.ini.
void COsCfgImpl::RestoreValuesReplacedByConstIni()
{
    while (!m_replacedValues.empty()) {
        Write(*m_replacedValues.back().element, m_replacedValues.back().value);
        m_replacedValues.pop_back();
    }
}

// Called if the OS services are started again while they are running. Reads only the caller's own
// keys from const.ini, because the other keys have already been loaded.
void COsCfgImpl::AddCustomKeysAndReadValues(const char* a_configKeysXml)
{
    RestoreValuesReplacedByConstIni();
    ParseCustomKeys(a_configKeysXml);
    if (m_isLoaded) {
        std::ignore = LoadFile(GetFolder(OS_CFGTAG_CONST_INI)); // const.ini may not exist
    }
}

void COsCfgImpl::Load()
{
    m_isLoaded = false;
    if (SetDirectories() != OS_STS_SUCCESS) {
        OS_LOG_ERROR("SetDirectories failed...");
        Clear();
        return;
    }
    OS_LOG_DEBUG("Setting configuration defaults...");
    SetDefaults();
    SetProgramVersion();
    std::ignore = LoadFile(GetFolder(OS_CFGTAG_CONST_INI)); // const.ini may not exist
    OS_LOG_DEBUG("Done setting configuration defaults...");
    RestoreFolderValues();
    SetupLogFromConfig();
    SetBrandValues();
    SetLibraryVersion();
    SetFilePathIfMissing(OS_CFGTAG_SETUP001_INI, "setup001.ini");
    SetFilePathIfMissing(OS_CFGTAG_RAMSCAN_TXT, "ramscan.txt");
    SetSystemValues();
    SetHostProcessValues();
    m_isLoaded = true;
    OsLockLogFolder(GetFolder(OS_CFGTAG_LOG_DIRECTORY), GetLong(OS_CFGTAG_LOG_BACKUP),
                    OsGetServicesState().hasNoParentArguments);
}

void COsCfgImpl::SetProgramVersion()
{
    const struct {
        EOSCFGTAG tag;
        const char* value;
    } values[] = {
        {OS_CFGTAG_VERSION_MAJOR_NUM, m_version.major},
        {OS_CFGTAG_VERSION_MINOR_NUM, m_version.minor},
        {OS_CFGTAG_VERSION_PATCH_NUM, m_version.patch},
        {OS_CFGTAG_VERSION_BUILD_NUM, m_version.build},
        {OS_CFGTAG_VERSION_DAY, m_version.day},
        {OS_CFGTAG_VERSION_MONTH, m_version.month},
        {OS_CFGTAG_VERSION_YEAR, m_version.year},
    };
    for (const auto& [tag, value] : values) {
        CopyAndSetValue(OS_CFGSECTION_DSIDENTITY, tag, value);
    }
}

EOSSTS COsCfgImpl::LoadFile(const char* a_path)
{
    constexpr size_t maxSize = 65535; // maximum size in bytes; the rest of the file is ignored
    bool isProtected = false;
    std::optional<std::string> text = OsReadIniFile(a_path, maxSize, &isProtected);
    if (!text) {
        return OS_STS_FILENOTFOUND;
    }
    if (text->empty()) {
        OS_LOG_ERROR("fread failed...<%s>", a_path);
        return OS_STS_FAILED;
    }
    std::replace(text->begin(), text->end(), '\r', '\n'); // some editors end lines only with '\r'
    OsIniText(*text, maxSize)
        .ForEachKey([&](const auto& a_section, const auto& a_key, std::string_view a_value) {
            a_value.remove_prefix(std::min(a_value.find_first_not_of(" \t"), a_value.size()));
            if (!isProtected && IsDangerousKey(a_key) && !TurnsOffWindow(a_key, a_value)) {
                OS_LOG_ERROR("another user could have set this key...<%s> <%s>", a_key.c_str(),
                             a_path);
                return;
            }
            SetValueFromFile(a_section, a_key, StoreString(std::string(a_value)));
        });
    return OS_STS_SUCCESS;
}

// Sets the configuration values for folders again, because SetDefaults has cleared them.
void COsCfgImpl::RestoreFolderValues()
{
    // const.ini may contain another desktop folder.
    const std::string desktop = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DESKTOP_DIRECTORY);
    if (!desktop.empty()) {
        SetFolder({OS_CFGTAG_DESKTOP_DIRECTORY, OS_CFGTAG_DESKTOP_DIRECTORY_REAL}, desktop);
    }
    for (const auto& [tag, path] : m_folders) {
        SetMainSectionValue(tag, path);
    }
}

void COsCfgImpl::SetupLogFromConfig()
{
    if (g_poslog != nullptr) {
        const char* const filter = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEBUG_FILTER);
        g_poslog->Setup(GetFolder(OS_CFGTAG_TAV_LOG),
                        static_cast<unsigned>(GetLong(OS_CFGTAG_DEBUG)) | g_poslog->GetDebugLevel(),
                        *filter == '\0' ? OsGetServicesState().logFilter.c_str() : filter, nullptr);
    }
    const char* mirel = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MIREL_LOGPATH);
    if (m_entity == OS_CFGENTITY_DRIVER && *mirel == '\0') {
        CopyAndSetValue(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MIREL_LOGPATH,
                        std::string(GetFolder(OS_CFGTAG_LOG_DIRECTORY)) + "/mirel");
    }
}

void COsCfgImpl::SetBrandValues()
{
    static constexpr struct {
        EOSCFGTAG tag;
        const char* element;
    } texts[] = {
        {OS_CFGTAG_COMPANY_NAME, "companyname"},
        {OS_CFGTAG_COPYRIGHT, "copyright"},
        {OS_CFGTAG_PRODUCT_FAMILY, "productfamily"},
        {OS_CFGTAG_PRODUCT_NAME, "productname"},
        {OS_CFGTAG_URL_COMPANY, "urlcompany"},
        {OS_CFGTAG_URL_SUPPORT, "urlsupport"},
        {OS_CFGTAG_URL_SUPPORT_MODEL, "urlsupportmodel"},
        {OS_CFGTAG_MAC_MFG_IDENTITY, "macmfgidentity"},
        {OS_CFGTAG_SERVICE_NAME, "servicename"},
    };
    const auto set = [this](EOSCFGSECTION a_section, EOSCFGTAG a_tag, const std::string& a_value) {
        if (!a_value.empty()) {
            CopyAndSetValue(a_section, a_tag, a_value);
        }
    };
    for (const auto& [tag, element] : texts) {
        set(OS_CFGSECTION_BRAND, tag, OsGetBrandText(element));
    }
    set(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANY_NAME_SHORT, OsGetBrandShortName());
    set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MANUFACTURER, OsGetBrandText("companyname"));
}

// Sets the path of a file in the program's folder, unless const.ini contains another path.
void COsCfgImpl::SetFilePathIfMissing(EOSCFGTAG a_tag, const char* a_fileName)
{
    const EOSCFGTAG folder =
        m_entity == OS_CFGENTITY_UTILITY ? OS_CFGTAG_COMMON_DIRECTORY : OS_CFGTAG_USER_DIRECTORY;
    if (*Get(OS_CFGSECTION_DSIDENTITY, a_tag) == '\0') {
        CopyAndSetValue(OS_CFGSECTION_DSIDENTITY, a_tag,
                        std::string(GetFolder(folder)) + "/" + a_fileName);
    }
}

void COsCfgImpl::SetSystemValues()
{
    CopyAndSetValue(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_OS_NAME,
                    m_machineInfo.GetString(OS_CFGINFO_OS_NAME));
    if (!COsFile::Exists(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_RAMSCAN_TXT))) {
        CopyAndSetValue(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_RAMSCAN_TXT,
                        std::string(GetFolder(OS_CFGTAG_HOME_DIRECTORY)) + "/ramscan.txt");
    }
    if (GetLong(OS_CFGTAG_SANE_TWAIN_VERSION) == 0) {
        const std::string version = OsStrOrDefault(getenv("SANETWAIN_VERSION"));
        CopyAndSetValue(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SANE_TWAIN_VERSION,
                        version.empty() ? "00000000" : version);
    }
}

// Stores the path of the program that uses the driver, and sets flags for programs that need
// special treatment.
void COsCfgImpl::SetHostProcessValues()
{
    const auto flag = [this](EOSCFGTAG a_tag) { SetMainSectionValue(a_tag, "1"); };

    std::error_code ignored;
    const std::string self = fs::read_symlink("/proc/self/exe", ignored);
    const std::string host = OsToLower(fs::path(self).filename().string());
    if (host.find("driverravexe") != std::string::npos) {
        flag(OS_CFGTAG_APPLICATION_DRIVERRAVEXE);
    } else if (host.find("ravexe") != std::string::npos) {
        flag(OS_CFGTAG_APPLICATION_RAVEXE);
    }

    // The scanner service uses its own path, not the path of the program that has started it.
    const bool isOwn = m_application.empty() || host.find("vuscannerservice") != std::string::npos;
    std::string program = isOwn ? self : m_application;
    std::replace(program.begin(), program.end(), '\\', '/');
    const char* forced = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_PROGRAM_NAME);
    if (*forced != '\0') {
        OS_LOG_DEBUG("Real program is...<%s>", program.c_str());
        program = forced;
    }
    OS_LOG_DEBUG("Program is...<%s>", program.c_str());
    CopyAndSetValue(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_APPLICATION, program);

    const std::string name = fs::path(program).filename();
    if (name == "dbc") {
        flag(OS_CFGTAG_APPLICATION_DBC);
    } else if (name == "xsane") {
        flag(OS_CFGTAG_APPLICATION_XSANE);
    } else if (OsToLower(name) == "scantwain") {
        flag(OS_CFGTAG_APPLICATION_SCAN_TWAIN);
    } else if (program.find("TWAINBridge.app") != std::string::npos) {
        flag(OS_CFGTAG_APPLICATION_TWAIN_BRIDGE);
    }
}
