// Reads and changes the environment of the process while other threads use it. Host threads may
// read the environment at any time, for example in localtime(). The libraries of several scanner
// models may change it.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Returns all environment variables as "NAME=value". The strings remain valid, even if a variable
// changes.
std::vector<const char*> OsGetEnvironment();

// Returns whether a_nameAndValue is the environment variable a_name. a_nameAndValue has the form
// "NAME=value".
bool OsIsEnvVariableNamed(std::string_view a_nameAndValue, std::string_view a_name);

// Sets an environment variable. This is safe while other threads read the environment. Returns
// false and sets errno on failure.
bool OsSetEnvVariable(const char* a_name, const char* a_value);
// Deletes an environment variable. This is safe while other threads read the environment.
void OsRemoveEnvVariable(const char* a_name);

// Sets an environment variable while this object exists. The destructor restores the old value. The
// string a_name must exist as long as the object.
class OsEnvironmentScope {
public:
    OsEnvironmentScope(const char* a_name, const std::string& a_value);
    ~OsEnvironmentScope();
    OsEnvironmentScope(const OsEnvironmentScope&) = delete;
    OsEnvironmentScope& operator=(const OsEnvironmentScope&) = delete;

private:
    const char* const m_name;
    std::optional<std::string> m_oldValue;
};
