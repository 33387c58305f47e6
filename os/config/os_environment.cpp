// Changes the environment while others read it.
//
// When a name is new, setenv frees the table that they are reading; when one goes, unsetenv moves
// all that follow it, and a reader misses one. So here new names go into tables that stay for ever,
// where setenv finds them, and a name that goes leaves an empty place for the next.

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

// Several copies of this library share nothing but the system: they wait for each other at a file
// that is the process's own.
class OtherLibraries {
public:
    OtherLibraries() : m_file(open("/proc/self/environ", O_RDONLY | O_CLOEXEC))
    {
        while (flock(m_file.Get(), LOCK_EX) != 0 && errno == EINTR) {
        }
    }
    ~OtherLibraries() { flock(m_file.Get(), LOCK_UN); } // a forked process may have the file, too
    OtherLibraries(const OtherLibraries&) = delete;
    OtherLibraries& operator=(const OtherLibraries&) = delete;

private:
    const OsFd m_file;
};

OsMutex s_lock; // held before the others' file

// What the environment points to outlives this library.
struct Kept {
    std::set<std::string> names;
    std::list<std::vector<char*>> tables;
    char empty[8] = {}; // readers look at two bytes at once
};
Kept& Ours() OS_REQUIRES(s_lock)
{
    static Kept& s_kept = *std::make_unique<Kept>().release();
    return s_kept;
}

char* Read(char*& a_place) { return std::atomic_ref(a_place).load(); }
void Write(char*& a_place, char* a_entry) { std::atomic_ref(a_place).store(a_entry); }

// The places of the environment that are taken, or were.
std::span<char*> Places()
{
    char** const table = std::atomic_ref(environ).load();
    size_t count = 0;
    while (table != nullptr && Read(table[count]) != nullptr) {
        ++count;
    }
    return {table, count};
}

void AddName(const char* a_name) OS_REQUIRES(s_lock)
{
    Kept& kept = Ours();
    char* const entry =
        const_cast<char*>(kept.names.insert(std::string(a_name) + '=').first->c_str());
    const std::span<char*> places = Places();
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

std::vector<const char*> OsEnvironment()
{
    std::vector<const char*> entries;
    for (char*& place : Places()) {
        if (const char* const entry = Read(place); entry != nullptr && *entry != '\0') {
            entries.push_back(entry);
        }
    }
    return entries;
}

bool OsIsVariable(std::string_view a_entry, std::string_view a_name)
{
    const size_t end = a_entry.find('=');
    return end != std::string_view::npos && a_entry.substr(0, end) == a_name;
}

bool OsSetVariable(const char* a_name, const char* a_value)
{
    const OsGuard guard(s_lock);
    const OtherLibraries wait;
    if (getenv(a_name) == nullptr && std::string_view(a_name).find('=') == std::string_view::npos) {
        AddName(a_name);
    }
    return setenv(a_name, a_value, 1) == 0;
}

void OsRemoveVariable(const char* a_name)
{
    const OsGuard guard(s_lock);
    const OtherLibraries wait;
    for (char*& place : Places()) {
        if (OsIsVariable(Read(place), a_name)) {
            Write(place, Ours().empty);
        }
    }
}
