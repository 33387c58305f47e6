// CDbcSymbols: reads constants from C++ headers. Each constant must be on a separate line, such as
// "NAME = 1,".

#include "drv/compiler/drv_dbcsymbols.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "os/base/memory/os_mappedfile.h"
#include "os/base/os_coslog.h"
#include "os/file/os_cosfile.h"

namespace fs = std::filesystem;

namespace {

// A group of constants whose names have the same prefix. Constants with prefixes that aren't in
// s_constantGroups are ignored.
struct ConstantGroup {
    std::string_view prefix;
    int base; // base of the numbers; 0: numbers that begin with "0x" are hexadecimal
};
constexpr ConstantGroup s_constantGroups[] = {
    {"OS_LANGUAGE_", 10},      {"DB_ID_", 10},       {"DB_BIN_", 10},  {"DB_ACCESS_", 10},
    {"DB_CONTAINERTYPE_", 10}, {"DB_DATATYPE_", 10}, {"DB_GROUP_", 0}, {"DB_DEVICEDATA_", 16},
};

constexpr const char* s_blanks = " \t";

// Words end at a blank, a comma or an equals sign.
std::string GetFirstWord(std::string_view a_line)
{
    a_line.remove_prefix(std::min(a_line.find_first_not_of(s_blanks), a_line.size()));
    return std::string(a_line.substr(0, a_line.find_first_of(" \t,=")));
}

EOSSTS PrintFailure(const char* a_operation)
{
    printf("%s failed...\r\n", a_operation);
    return OS_STS_FAILED;
}

} // namespace

EOSSTS CDbcSymbols::LoadLookupTable(const fs::path& a_folder)
{
    m_values = {{"TRUE", 1}, {"FALSE", 0}};
    for (const char* word :
         {"ACCESS", "DATATYPE", "FAMILY", "INTERFACE", "DEVICEDATA", "SET", "CURRENTVALUE",
          "DEFAULTVALUE", "CURRENTRANGE", "DEFAULTRANGE", "CURRENTENUM", "DEFAULTENUM",
          "CURRENTSTRING", "DEFAULTSTRING", "MAXSTRINGSIZE"}) {
        m_values.emplace(word, 0);
    }
    const fs::path built = a_folder / "../../os/built/os_coslocale.h";
    const bool isBuilt = COsFile::Exists(built.c_str());
    const EOSSTS status = LoadHeader(isBuilt ? built : a_folder / "os_coslocale.h");
    return status == OS_STS_SUCCESS ? LoadHeader(a_folder / "db_def.h") : status;
}

EOSSTS CDbcSymbols::LoadHeader(const fs::path& a_path)
{
    const OsMappedFile file(a_path.c_str());
    if (!file) {
        printf("File not found...<%s>\r\n", a_path.c_str());
        OS_LOG_DEBUG("File not found...<%s>", a_path.c_str());
        return OS_STS_FAILED;
    }
    if (file.GetContent().empty()) {
        return PrintFailure("ReadFile");
    }
    int value = 0;
    for (std::string_view text = file.GetContent(); !text.empty();) {
        const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        if (!ReadLine(line, &value)) {
            OS_LOG_DEBUG("LookupLoadCDatabase: could not find OS_LANGUAGE_*");
            return PrintFailure("ReadFile");
        }
    }
    return OS_STS_SUCCESS;
}

// Reads a constant from a line such as "DB_ID_UNITS = 312,". Ignores other lines. Returns false if
// the value is an unknown OS_LANGUAGE_ constant.
//
// Pass the same a_value for all lines of a file. It contains the number of the previous constant.
bool CDbcSymbols::ReadLine(std::string_view a_line, int* a_value)
{
    const std::string name = GetFirstWord(a_line);
    const auto kind =
        std::find_if(std::begin(s_constantGroups), std::end(s_constantGroups),
                     [&](const ConstantGroup& a) { return name.starts_with(a.prefix); });
    if (kind == std::end(s_constantGroups)) {
        return true;
    }
    const size_t equals = a_line.find('=');
    if (equals != a_line.npos) {
        const std::string value = GetFirstWord(a_line.substr(equals + 1));
        if (!value.starts_with("OS_LANGUAGE_")) {
            *a_value = static_cast<int>(strtoll(value.c_str(), nullptr, kind->base));
        } else if (const auto language = m_values.find(value); language != m_values.end()) {
            *a_value = language->second;
        } else {
            return false;
        }
    } else if (name == "DB_BIN_LAST") {
        ++*a_value;
    } else {
        return true;
    }
    m_values.emplace(name, *a_value);
    return true;
}

std::optional<int> CDbcSymbols::Find(const std::string& a_name, const char* a_message,
                                     const char* a_logMessage) const
{
    const auto found = m_values.find(a_name);
    if (found != m_values.end()) {
        return found->second;
    }
    printf("\r\n");
    printf(a_message, a_name.c_str());
    if (a_logMessage != nullptr) {
        OS_LOG_SEVERE(a_logMessage, a_name.c_str());
    }
    return std::nullopt;
}

int CDbcSymbols::LookupString(const std::string& a_name) const
{
    const auto found = m_values.find(a_name);
    if (found == m_values.end()) {
        OS_LOG_SEVERE("<%s> not found...", a_name.c_str());
        return -1;
    }
    return found->second;
}
