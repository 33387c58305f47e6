// Loads the configuration: folders, default values, const.ini, brand, and data about the system.

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <strings.h>
#include <unistd.h>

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

unsigned CountNames(const OsCfgName* a_names)
{
    unsigned count = 1; // counts the last row, which has no name
    for (; a_names->name != nullptr; ++a_names) {
        ++count;
    }
    return count;
}

// Returns whether the value of a key is the path of a program that the library starts. If the
// process runs as root, such keys are ignored unless only root can write to const.ini. Otherwise
// other users could run any program as root.
bool NamesProgram(const std::string& a_key)
{
    constexpr const char* keys[] = {"ForceGUI", "ForcePellogui", "ForceTollmerenui",
                                    "ForcePlaySound"};
    return std::ranges::any_of(keys, [&a_key](const char* a_program) {
        return strcasecmp(a_key.c_str(), a_program) == 0;
    });
}

// Returns an address that an element of a_arguments contains as a hexadecimal number.
template <class T>
T ReadAddress(const char* a_arguments, const char* a_element)
{
    return reinterpret_cast<T>(
        COsString::StrToFastHexIntPtr(OsXmlElement(a_arguments, a_element).c_str()));
}

} // namespace

void COsCfgImpl::ReadCallerTable(const char* a_arguments)
{
    CallerTable table;
    table.sections = ReadAddress<const OsCfgName*>(a_arguments, "cfgsectionptr");
    table.tags = ReadAddress<const OsCfgName*>(a_arguments, "cfgtagptr");
    table.values = ReadAddress<const char**>(a_arguments, "cfgdataptr");
    if (table.sections == nullptr || table.tags == nullptr || table.values == nullptr) {
        return;
    }
    table.sectionCount = CountNames(table.sections);
    table.tagCount = CountNames(table.tags);
    m_caller = table;
}

// Restores the original values in the caller's array, which values from const.ini have replaced.
// The array exists longer than the strings from const.ini, so it must not refer to them.
void COsCfgImpl::RestoreCallerValues()
{
    while (!m_replaced.empty()) {
        Write(*m_replaced.back().place, m_replaced.back().value);
        m_replaced.pop_back();
    }
}

// Adds the configuration keys of a driver that starts while another part of the process already
// uses the OS services. The configuration has already been loaded, so only the driver's own keys
// are read from const.ini. They are read again at each start, because the file may have changed.
void COsCfgImpl::AddCallerTable(const char* a_arguments)
{
    RestoreCallerValues();
    ReadCallerTable(a_arguments);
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
    SetStartValues();
    std::ignore = LoadFile(GetFolder(OS_CFGTAG_CONST_INI)); // const.ini may not exist
    OS_LOG_DEBUG("Done setting configuration defaults...");
    SetFolders();
    SetupLog();
    SetBrand();
    SetVersion();
    SetFile(OS_CFGTAG_SETUP001_INI, "setup001.ini");
    SetFile(OS_CFGTAG_RAMSCAN_TXT, "ramscan.txt");
    SetSystem();
    SetApplication();
    m_isLoaded = true;
    OsLogDirectoriesStart(GetFolder(OS_CFGTAG_LOG_DIRECTORY), GetLong(OS_CFGTAG_LOG_BACKUP),
                          OsServices().isTopMost);
}

void COsCfgImpl::SetStartValues()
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
        SetOwn(OS_CFGSECTION_DSIDENTITY, tag, value);
    }
}

EOSSTS COsCfgImpl::LoadFile(const char* a_path)
{
    constexpr size_t most = 65535; // maximum size in bytes; the rest of the file is ignored
    bool isRoots = false;
    std::optional<std::string> text = OsIniRead(a_path, most, &isRoots);
    if (!text) {
        return OS_STS_FILENOTFOUND;
    }
    if (text->empty()) {
        OS_LOG_ERROR("fread failed...<%s>", a_path);
        return OS_STS_FAILED;
    }
    std::replace(text->begin(), text->end(), '\r', '\n'); // some editors end lines only with '\r'
    OsIniText(*text, most)
        .ForEachKey([&](const auto& a_section, const auto& a_key, std::string_view a_value) {
            if (geteuid() == 0 && !isRoots && NamesProgram(a_key)) {
                OS_LOG_ERROR("only root may name a program for root...<%s> <%s>", a_key.c_str(),
                             a_path);
                return;
            }
            a_value.remove_prefix(std::min(a_value.find_first_not_of(" \t"), a_value.size()));
            LoadKey(a_section, a_key, Keep(std::string(a_value)));
        });
    return OS_STS_SUCCESS;
}

// Restores the folders that const.ini has changed. Only the desktop folder may be changed there.
void COsCfgImpl::SetFolders()
{
    const std::string desktop = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DESKTOP_DIRECTORY);
    if (!desktop.empty()) {
        SetFolder({OS_CFGTAG_DESKTOP_DIRECTORY, OS_CFGTAG_DESKTOP_DIRECTORY_REAL}, desktop);
    }
    for (const auto& [tag, path] : m_folders) {
        Put(tag, path);
    }
}

void COsCfgImpl::SetupLog()
{
    if (g_poslog != nullptr) {
        const char* const filter = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DEBUG_FILTER);
        g_poslog->Setup(GetFolder(OS_CFGTAG_TAV_LOG),
                        static_cast<unsigned>(GetLong(OS_CFGTAG_DEBUG)) | g_poslog->GetDebugLevel(),
                        *filter == '\0' ? OsServices().logFilter.c_str() : filter, nullptr);
    }
    const char* mirel = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MIREL_LOGPATH);
    if (m_entity == OS_CFGENTITY_DRIVER && *mirel == '\0') {
        SetOwn(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MIREL_LOGPATH,
               std::string(GetFolder(OS_CFGTAG_LOG_DIRECTORY)) + "/mirel");
    }
}

void COsCfgImpl::SetBrand()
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
            SetOwn(a_section, a_tag, a_value);
        }
    };
    for (const auto& [tag, element] : texts) {
        set(OS_CFGSECTION_BRAND, tag, OsBrandGet(element));
    }
    set(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANY_NAME_SHORT, OsBrandShortName());
    set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MANUFACTURER, OsBrandGet("companyname"));
}

// Sets the path of a file in the program's folder, unless const.ini contains another path.
void COsCfgImpl::SetFile(EOSCFGTAG a_tag, const char* a_name)
{
    const EOSCFGTAG folder =
        m_entity == OS_CFGENTITY_UTILITY ? OS_CFGTAG_COMMON_DIRECTORY : OS_CFGTAG_USER_DIRECTORY;
    if (*Get(OS_CFGSECTION_DSIDENTITY, a_tag) == '\0') {
        SetOwn(OS_CFGSECTION_DSIDENTITY, a_tag, std::string(GetFolder(folder)) + "/" + a_name);
    }
}

void COsCfgImpl::SetSystem()
{
    SetOwn(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_OS_NAME, m_info.GetString(OS_CFGINFO_OS_NAME));
    if (!COsFile::Exists(Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_RAMSCAN_TXT))) {
        SetOwn(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_RAMSCAN_TXT,
               std::string(GetFolder(OS_CFGTAG_HOME_DIRECTORY)) + "/ramscan.txt");
    }
    if (GetLong(OS_CFGTAG_SANE_TWAIN_VERSION) == 0) {
        const std::string version = OsStrOr(getenv("SANETWAIN_VERSION"));
        SetOwn(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_SANE_TWAIN_VERSION,
               version.empty() ? "00000000" : version);
    }
}

// Stores the path of the program that uses the driver, and sets flags for programs that need
// special treatment.
void COsCfgImpl::SetApplication()
{
    const auto flag = [this](EOSCFGTAG a_tag) { Put(a_tag, "1"); };

    std::error_code ignored;
    const std::string self = fs::read_symlink("/proc/self/exe", ignored);
    const std::string host = OsStrLower(fs::path(self).filename().string());
    if (host.find("driverravexe") != std::string::npos) {
        flag(OS_CFGTAG_APPLICATION_DRIVERRAVEXE);
    } else if (host.find("ravexe") != std::string::npos) {
        flag(OS_CFGTAG_APPLICATION_RAVEXE);
    }

    // For the scanner service, always use its own path, even if another program has started the
    // service.
    const bool isOwn = m_application.empty() || host.find("vuscannerservice") != std::string::npos;
    std::string program = isOwn ? self : m_application;
    std::replace(program.begin(), program.end(), '\\', '/');
    const char* forced = Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCE_PROGRAM_NAME);
    if (*forced != '\0') {
        OS_LOG_DEBUG("Real program is...<%s>", program.c_str());
        program = forced;
    }
    OS_LOG_DEBUG("Program is...<%s>", program.c_str());
    SetOwn(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_APPLICATION, program);

    const std::string name = fs::path(program).filename();
    if (name == "dbc") {
        flag(OS_CFGTAG_APPLICATION_DBC);
    } else if (name == "xsane") {
        flag(OS_CFGTAG_APPLICATION_XSANE);
    } else if (OsStrLower(name) == "scantwain") {
        flag(OS_CFGTAG_APPLICATION_SCAN_TWAIN);
    } else if (program.find("TWAINBridge.app") != std::string::npos) {
        flag(OS_CFGTAG_APPLICATION_TWAIN_BRIDGE);
    }
}
