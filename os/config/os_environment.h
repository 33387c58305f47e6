// Reads and changes the environment of the process while other threads use it. Host threads may
// read the environment at any time, for example in localtime(). The libraries of several scanner
// models may change it.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Returns all variables as "NAME=value". The strings remain valid, even if a variable changes.
std::vector<const char*> OsEnvironment();

// Returns whether a_entry, in the form "NAME=value", is the variable a_name.
bool OsIsVariable(std::string_view a_entry, std::string_view a_name);

// Set or delete a variable while other threads may be reading the environment. OsSetVariable
// returns false and sets errno on failure.
bool OsSetVariable(const char* a_name, const char* a_value);
void OsRemoveVariable(const char* a_name);

// Sets an environment variable while this object exists. The destructor restores the old value. The
// string a_name must exist as long as the object.
class OsTemporaryVariable {
public:
    OsTemporaryVariable(const char* a_name, const std::string& a_value);
    ~OsTemporaryVariable();
    OsTemporaryVariable(const OsTemporaryVariable&) = delete;
    OsTemporaryVariable& operator=(const OsTemporaryVariable&) = delete;

private:
    const char* const m_name;
    std::optional<std::string> m_before;
};
