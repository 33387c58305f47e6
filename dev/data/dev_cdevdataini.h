// The INI file of another program, which may not have one yet.

#pragma once

#include <optional>
#include <string>

#include "os/base/os_status.h"

class DevIni {
public:
    explicit DevIni(std::string a_path) : m_path(std::move(a_path)) {}

    std::string Text(const char* a_section, const char* a_key) const; // empty when it is missing
    int Number(const char* a_section, const char* a_key) const;

    // Without a value the key goes. Store writes all changes, and tells of the first that failed.
    void Set(const char* a_section, const char* a_key, const std::optional<std::string>& a_value);
    EOSSTS Store();

private:
    const std::string m_path;
    EOSSTS m_status = OS_STS_SUCCESS;
};
