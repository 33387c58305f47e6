// The names that sources use, with their numbers in the capability database's headers.

#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "os/base/os_status.h"

class CDbcSymbols {
public:
    EOSSTS LoadLookupTable(const std::filesystem::path& a_folder);

    // A compile goes on without a name that nobody knows. The messages, for standard output and
    // for the log, show it.
    std::optional<int> Find(const std::string& a_name, const char* a_message,
                            const char* a_logMessage = nullptr) const;
    // For names that the compiler itself needs: -1, and a line in the log, for an unknown one.
    int LookupString(const std::string& a_name) const;

private:
    EOSSTS LoadHeader(const std::filesystem::path& a_path);
    bool ReadLine(std::string_view a_line, int* a_value);

    std::unordered_map<std::string, int> m_values;
};
