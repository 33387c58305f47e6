// Changes the environment of the process while other threads read it.
//
// setenv and unsetenv alone aren't safe in this case. For a new variable, setenv may free the table
// that another thread is reading. unsetenv moves the variables after the deleted one, so that
// another thread may miss a variable.
//
// Therefore this code adds new variables to tables that are never freed, and calls setenv only for
// existing variables. A deleted variable leaves an empty entry, which is used for the next new
// variable.

#include "os/config/os_environment.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <list>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <sys/file.h>
#include <unistd.h>

#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"

namespace {

// Prevents the drivers of two scanner models from changing the environment of the same process at
// the same time.
class EnvironmentLock {
public:
    EnvironmentLock() : m_file(open("/proc/self/environ", O_RDONLY | O_CLOEXEC))
    {
        while (flock(m_file.Get(), LOCK_EX) != 0 && errno == EINTR) {
        }
    }
    // Closing the file isn't enough. If the process has forked, the child has the file open, too,
    // and the lock would remain.
    ~EnvironmentLock() { flock(m_file.Get(), LOCK_UN); }
    EnvironmentLock(const EnvironmentLock&) = delete;
    EnvironmentLock& operator=(const EnvironmentLock&) = delete;

private:
    const OsFd m_file;
};

// Protects GetPermanentData(). Lock s_lock before you create an EnvironmentLock.
OsMutex s_lock;

// The strings and tables to which the environment points. They are never freed, because the process
// still uses the environment after this library has been unloaded.
struct PermanentData {
    std::set<std::string> names;
    std::list<std::vector<char*>> tables;
    // The entry that replaces a deleted variable. It has more than one byte, because getenv may
    // read two bytes at once.
    char empty[8] = {};
};
PermanentData& GetPermanentData() OS_REQUIRES(s_lock)
{
    static PermanentData& s_kept = *std::make_unique<PermanentData>().release();
    return s_kept;
}

char* Read(char*& a_place) { return std::atomic_ref(a_place).load(); }
void Write(char*& a_place, char* a_entry) { std::atomic_ref(a_place).store(a_entry); }

// Returns all entries of the environment. Some may be empty strings, with which OsRemoveEnvVariable
// has replaced deleted variables.
std::span<char*> GetEnvironmentEntries()
{
    char** const table = std::atomic_ref(environ).load();
    size_t count = 0;
    while (table != nullptr && Read(table[count]) != nullptr) {
        ++count;
    }
    return {table, count};
}

// Adds a variable with an empty value to the environment.
void AddEmptyVariable(const char* a_name) OS_REQUIRES(s_lock)
{
    PermanentData& kept = GetPermanentData();
    char* const entry =
        const_cast<char*>(kept.names.insert(std::string(a_name) + '=').first->c_str());
    const std::span<char*> places = GetEnvironmentEntries();
    const auto isEmpty = [](char*& a_place) { return *Read(a_place) == '\0'; };
    if (const auto empty = std::ranges::find_if(places, isEmpty); empty != places.end()) {
        Write(*empty, entry);
        return;
    }
    const bool isOurs = !kept.tables.empty() && places.data() == kept.tables.back().data();
    if (isOurs && places.size() + 1 < kept.tables.back().size()) {
        Write(places.data()[places.size()], entry);
        return;
    }
    constexpr size_t spare = 64;
    std::vector<char*>& table = kept.tables.emplace_back(places.size() + spare);
    *std::ranges::transform(places, table.begin(), Read).out = entry;
    std::atomic_ref(environ).store(table.data());
}

} // namespace

std::vector<const char*> OsGetEnvironment()
{
    std::vector<const char*> entries;
    for (char*& place : GetEnvironmentEntries()) {
        if (const char* const entry = Read(place); entry != nullptr && *entry != '\0') {
            entries.push_back(entry);
        }
    }
    return entries;
}

bool OsIsEnvVariableNamed(std::string_view a_nameAndValue, std::string_view a_name)
{
    const size_t end = a_nameAndValue.find('=');
    return end != std::string_view::npos && a_nameAndValue.substr(0, end) == a_name;
}

bool OsSetEnvVariable(const char* a_name, const char* a_value)
{
    const OsGuard guard(s_lock);
    const EnvironmentLock wait;
    if (getenv(a_name) == nullptr && std::string_view(a_name).find('=') == std::string_view::npos) {
        AddEmptyVariable(a_name);
    }
    return setenv(a_name, a_value, 1) == 0;
}

void OsRemoveEnvVariable(const char* a_name)
{
    const OsGuard guard(s_lock);
    const EnvironmentLock wait;
    for (char*& place : GetEnvironmentEntries()) {
        if (OsIsEnvVariableNamed(Read(place), a_name)) {
            Write(place, GetPermanentData().empty);
        }
    }
}
