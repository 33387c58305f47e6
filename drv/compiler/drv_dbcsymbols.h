// CDbcSymbols: the constants that sources contain, with their values from the C++ headers.

#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "os/base/os_status.h"

class CDbcSymbols {
public:
    // Reads the constants from the C++ headers in a_folder, such as db_def.h.
    EOSSTS LoadLookupTable(const std::filesystem::path& a_folder);

    // Returns the value of the constant a_name, which a .dbc file uses. If the constant is unknown,
    // prints a_message, logs a_logMessage unless it is null, and returns an empty value. Both
    // messages contain "%s" for the name of the constant.
    std::optional<int> Find(const std::string& a_name, const char* a_message,
                            const char* a_logMessage = nullptr) const;
    // Returns the value of a constant that the compiler's own code needs, such as DB_BIN_MACHINE.
    // If the constant is unknown, logs an error and returns -1.
    int LookupString(const std::string& a_name) const;

private:
    EOSSTS LoadHeader(const std::filesystem::path& a_path);
    bool ReadLine(std::string_view a_line, int* a_value);

    std::unordered_map<std::string, int> m_values;
};
