// The environment of the process. It is the host's, whose threads read it at any moment, as each
// localtime does; and the libraries of several models change it.

#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Its entries, NAME=value. Their texts stay.
std::vector<const char*> OsEnvironment();

bool OsIsVariable(std::string_view a_entry, std::string_view a_name);

// Change it under the feet of those who read it. False, with errno, when the system refuses.
bool OsSetVariable(const char* a_name, const char* a_value);
void OsRemoveVariable(const char* a_name);

// A variable as we need it, for as long as this lives. Then it is again as the host had it.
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
