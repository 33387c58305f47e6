// DevIniFile: an INI file of the driver or another program. The file may not exist yet.

#pragma once

#include <optional>
#include <string>

#include "os/base/os_status.h"

class DevIniFile {
public:
    explicit DevIniFile(std::string a_path) : m_path(std::move(a_path)) {}

    std::string ReadText(const char* a_section,
                         const char* a_key) const;                  // empty if the key is missing
    int ReadNumber(const char* a_section, const char* a_key) const; // 0 if the key is missing

    // Changes a key, or deletes it if a_value is std::nullopt. Call WriteChanges afterwards.
    void Set(const char* a_section, const char* a_key, const std::optional<std::string>& a_value);
    // Writes all changes to the file. If Set has failed for one of them, writes the others and
    // returns the error of Set.
    EOSSTS WriteChanges();

private:
    const std::string m_path;
    EOSSTS m_status = OS_STS_SUCCESS;
};
