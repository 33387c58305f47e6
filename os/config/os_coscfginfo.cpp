// Collects data about the computer from the operating system.

#include "os/config/os_coscfginfo.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <pwd.h>
#include <sys/utsname.h>
#include <unistd.h>

#include "os/base/os_object.h"

namespace {

// These numbers are defined by Windows. They are used here, too, so that the logs of all platforms
// contain the same numbers.
constexpr int s_architectureX86 = 0;
constexpr int s_architectureX64 = 9;
constexpr int s_typeX86 = 586;
constexpr int s_typeX64 = 8664;

constexpr int s_platformLinux = 3;

// Cuts blanks, tabs and quotes from both ends only, so "Debian GNU/Linux" in quotes keeps its
// inner blank. A text of nothing else gives an empty string; the check for npos is needed because
// substr throws if it starts past the end.
std::string TrimBlanksAndQuotes(const std::string& a_text)
{
    constexpr const char* around = " \t\"";
    const size_t first = a_text.find_first_not_of(around);
    return first == std::string::npos
               ? std::string()
               : a_text.substr(first, a_text.find_last_not_of(around) - first + 1);
}

// Reads a file with lines such as "name: value" or NAME="value". Calls a_callback(name, value) for
// each line that contains a_separator.
template <class Callback>
void ForEachNameAndValue(const char* a_path, char a_separator, Callback a_callback)
{
    // If the file can't be opened, the first getline fails and a_callback isn't called, so callers
    // keep the defaults they set before.
    std::ifstream file(a_path);
    for (std::string line; std::getline(file, line);) {
        // Splits at the first separator only, so the value may contain more of them: A="b=c" gives
        // the name A and the value b=c.
        const size_t end = line.find(a_separator);
        if (end != std::string::npos) {
            a_callback(TrimBlanksAndQuotes(line.substr(0, end)),
                       TrimBlanksAndQuotes(line.substr(end + 1)));
        }
    }
}

// Converts the release of the kernel to a number. For example, "6.12.3" becomes 6120300.
int ConvertKernelReleaseToNumber(const char* a_release)
{
    int major = 0;
    int minor = 0;
    int patch = 0;
    // sscanf stops at the first mismatch and leaves the remaining numbers 0, so "6.12-rc1" becomes
    // 6120000.
    std::sscanf(a_release, "%d.%d.%d", &major, &minor, &patch);
    // Without the limit of 99, a large patch number would spill into the digits of minor: 5.15.167
    // would give 5166700, the same as 5.16.67. With it, the result is 5159900.
    return major * 1'000'000 + minor * 10'000 + std::min(patch, 99) * 100;
}

std::string GetUserName()
{
    passwd entry{};
    passwd* found = nullptr;
    // getpwuid_r stores the strings of entry in this buffer, so it must exist until pw_name has
    // been copied into the result.
    std::vector<char> texts(16 * 1024);
    getpwuid_r(geteuid(), &entry, texts.data(), texts.size(), &found);
    return found == nullptr ? std::string() : found->pw_name;
}

std::string GetHostName()
{
    char name[256] = {};
    // The array is zeroed and its last byte is withheld, so name ends with a zero byte even if a
    // long host name is cut off.
    gethostname(name, sizeof(name) - 1);
    return name;
}

struct MemorySizes {
    int64_t physicalFree = 0;
    int64_t physicalTotal = 0;
    int64_t swapFree = 0;
    int64_t swapTotal = 0;
};

MemorySizes ReadMemorySizes()
{
    MemorySizes memory;
    ForEachNameAndValue("/proc/meminfo", ':',
                        [&](const std::string& a_name, const std::string& a_value) {
                            // The values look like "16384 kB". atoll stops at the blank, and the
                            // factor converts to bytes: 16384 becomes 16777216.
                            const int64_t bytes = std::atoll(a_value.c_str()) * 1024;
                            if (a_name == "MemTotal") {
                                memory.physicalTotal = bytes;
                            } else if (a_name == "MemAvailable") {
                                memory.physicalFree = bytes;
                            } else if (a_name == "SwapTotal") {
                                memory.swapTotal = bytes;
                            } else if (a_name == "SwapFree") {
                                memory.swapFree = bytes;
                            }
                        });
    return memory;
}

int64_t GetMemoryItem(EOSCFGINFO a_item)
{
    const MemorySizes memory = ReadMemorySizes();
    switch (a_item) {
    case OS_CFGINFO_MEM_PHYSICALFREE:
        return memory.physicalFree;
    case OS_CFGINFO_MEM_PHYSICALTOTAL:
        return memory.physicalTotal;
    case OS_CFGINFO_MEM_VIRTUALFREE:
        return memory.physicalFree + memory.swapFree;
    case OS_CFGINFO_MEM_VIRTUALTOTAL:
        return memory.physicalTotal + memory.swapTotal;
    // The rest of the range is the memory load in percent. With 4000 of 16000 bytes free, it is
    // 100 - 25 = 75. An unreadable file leaves the total 0, which must not become the divisor.
    default:
        return memory.physicalTotal == 0 ? 0
                                         : 100 - 100 * memory.physicalFree / memory.physicalTotal;
    }
}

// Depends on the order of EOSCFGINFO: a new item between these two is treated as a memory item,
// and GetMemoryItem returns the load for it unless it gets its own case.
bool IsMemoryItem(EOSCFGINFO a_item)
{
    return a_item >= OS_CFGINFO_MEM_PHYSICALFREE && a_item <= OS_CFGINFO_MEM_LOAD;
}

// Find reads the processor data only for these items, so each item that AddProcessorInfo fills
// must be accepted here.
bool IsProcessorItem(EOSCFGINFO a_item)
{
    return a_item == OS_CFGINFO_CPU_TOTAL || a_item == OS_CFGINFO_CPU_MASK ||
           (a_item >= OS_CFGINFO_CPU_LEVEL && a_item <= OS_CFGINFO_CPU_SPEED);
}

} // namespace

COsCfgInfo::COsCfgInfo() { AddOperatingSystemInfo(); }

void COsCfgInfo::AddOperatingSystemInfo()
{
    utsname system{};
    uname(&system);
    // The data from uname is the fallback for systems whose os-release file is missing or lacks
    // these names.
    std::string name = system.sysname;
    std::string version = system.release;
    ForEachNameAndValue("/etc/os-release", '=',
                        [&](const std::string& a_key, const std::string& a_value) {
                            if (a_key == "PRETTY_NAME") {
                                name = a_value;
                            } else if (a_key == "VERSION") {
                                version = a_value;
                            }
                        });
    // Describes the machine that the kernel reports, for example "x86_64". OS_CFGINFO_PROCESS_BITS
    // comes from the pointer size instead, so the two can differ for a 32-bit process.
    const bool is64 = std::string(system.machine).find("64") != std::string::npos;

    Add(OS_CFGINFO_OS_NAME, name);
    Add(OS_CFGINFO_OS_KERNEL, system.release);
    Add(OS_CFGINFO_OS_BUILD, system.version);
    Add(OS_CFGINFO_OS_KERNELNUMBER, ConvertKernelReleaseToNumber(system.release));
    Add(OS_CFGINFO_OS_VERSION, version);
    Add(OS_CFGINFO_OS_PLATFORMNAME, system.sysname);
    Add(OS_CFGINFO_OS_PLATFORM, s_platformLinux);
    Add(OS_CFGINFO_OS_BITS, is64 ? 64 : 32);
    Add(OS_CFGINFO_OS_USERNAME, GetUserName());
    Add(OS_CFGINFO_OS_CALLERKIND, 0);
    Add(OS_CFGINFO_NET_HOSTNAME, GetHostName());
    Add(OS_CFGINFO_CPU_ARCHITECTURE, is64 ? s_architectureX64 : s_architectureX86);
    Add(OS_CFGINFO_CPU_TYPE, is64 ? s_typeX64 : s_typeX86);
    Add(OS_CFGINFO_PROCESS_BITS, 8 * static_cast<int>(sizeof(void*)));
}

void COsCfgInfo::AddProcessorInfo() const
{
    const long total = std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L);
    Add(OS_CFGINFO_CPU_TOTAL, total);
    // One bit for each processor: 8 processors give 255. From 63 on, the calculation would no
    // longer fit into int64_t, so the largest value is used.
    Add(OS_CFGINFO_CPU_MASK, total >= 63 ? INT64_MAX : (int64_t{1} << total) - 1);

    // The model is kept until the stepping line, which follows it in the block of the same
    // processor. Model 158 and stepping 10 give 158 * 256 + 10 = 40458.
    int model = 0;
    ForEachNameAndValue("/proc/cpuinfo", ':',
                        [&](const std::string& a_name, const std::string& a_value) {
                            const int number = std::atoi(a_value.c_str());
                            if (a_name == "cpu family") {
                                // The file has a block for each processor. Each one appends
                                // another value, and so the index in the list becomes the index of
                                // the processor.
                                Add(OS_CFGINFO_CPU_LEVEL, number);
                            } else if (a_name == "model") {
                                model = number;
                            } else if (a_name == "stepping") {
                                Add(OS_CFGINFO_CPU_REVISION, model << 8 | number);
                            } else if (a_name == "cpu MHz") {
                                Add(OS_CFGINFO_CPU_SPEED, number);
                            }
                        });
}

void COsCfgInfo::Add(EOSCFGINFO a_item, const std::string& a_text) const
{
    m_items[a_item].push_back({a_text, std::atoll(a_text.c_str())});
}

void COsCfgInfo::Add(EOSCFGINFO a_item, int64_t a_number) const
{
    m_items[a_item].push_back({std::to_string(a_number), a_number});
}

const COsCfgInfo::Item* COsCfgInfo::Find(EOSCFGINFO a_item, int a_index) const
{
    if (IsProcessorItem(a_item)) {
        // Other threads wait in call_once until the lists are complete. After that, the lists
        // don't change, so they are read without a lock.
        OsCatchExceptions(
            [this] { std::call_once(m_processorsOnce, [this] { AddProcessorInfo(); }); }, 0);
    }
    // a_item must be checked before it is used as an index of m_items. An item without values has
    // an empty list and ends here, too.
    if (a_item < 0 || a_item >= OS_CFGINFO_LAST || a_index < 0 ||
        static_cast<size_t>(a_index) >= m_items[a_item].size()) {
        return nullptr;
    }
    return &m_items[a_item][a_index];
}

const char* COsCfgInfo::GetString(EOSCFGINFO a_item, int a_index) const
{
    const Item* fact = Find(a_item, a_index);
    return fact == nullptr ? "(nodata)" : fact->text.c_str();
}

int64_t COsCfgInfo::GetNumber(EOSCFGINFO a_item, int a_index) const
{
    // Memory items have no list in m_items, so any other index goes on to Find and gives 0.
    if (IsMemoryItem(a_item) && a_index == 0) {
        return GetMemoryItem(a_item);
    }
    const Item* fact = Find(a_item, a_index);
    return fact == nullptr ? 0 : fact->number;
}
