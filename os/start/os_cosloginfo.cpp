// Writes the first lines of a log file. They contain the time, the program, its versions, and data
// about the computer.
//
// Code that logs may hold locks of other classes. To avoid deadlocks, the code in this file must
// not acquire such locks.

#include <cstdlib>
#include <dlfcn.h>
#include <mutex>

#include "os/base/memory/os_mappedfile.h"
#include "os/base/os_coslogimpl.h"
#include "os/base/text/os_cosstring.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_coscfginfo.h"
#include "os/file/ini/os_initext.h"
#include "os/file/resource/os_cosresource.h"
#include "os/process/os_costhread.h"

namespace {

constexpr const char* s_builtInVersion = "12.29.0.0";
constexpr size_t s_lineSize = 4096;

std::string FormatMachineLine(const COsCfgInfo& a_info)
{
    static constexpr const char* integrities[] = {"undefined", "unknown", "untrusted", "low",
                                                  "medium",    "high",    "system"};
    const auto number = [&](EOSCFGINFO a_item) {
        return static_cast<long long>(a_info.GetNumber(a_item));
    };
    char line[s_lineSize];
    LogSStrPrintf(
        line, sizeof(line),
        "### systemInfo <arch:%lld ps:%d pmask:0x%08llx ncpu:%lld cputype:%lld cpulevel:%lld "
        "cpurev:%lld bits:proc-%lld/mach-%lld spd:~%lld pid:%llu pmem:%lld/%lld vmem:%lld/%lld "
        "memload:%lld integrity:%s>",
        number(OS_CFGINFO_CPU_ARCHITECTURE), getpagesize(), number(OS_CFGINFO_CPU_MASK),
        number(OS_CFGINFO_CPU_TOTAL), number(OS_CFGINFO_CPU_TYPE), number(OS_CFGINFO_CPU_LEVEL),
        number(OS_CFGINFO_CPU_REVISION), number(OS_CFGINFO_PROCESS_BITS),
        number(OS_CFGINFO_OS_BITS), number(OS_CFGINFO_CPU_SPEED),
        static_cast<unsigned long long>(COsThread::GetProcessId()),
        number(OS_CFGINFO_MEM_PHYSICALFREE), number(OS_CFGINFO_MEM_PHYSICALTOTAL),
        number(OS_CFGINFO_MEM_VIRTUALFREE), number(OS_CFGINFO_MEM_VIRTUALTOTAL),
        number(OS_CFGINFO_MEM_LOAD), integrities[COsThread::GetProcessIntegrity()]);
    return line;
}

std::string FormatSystemLine(const COsCfgInfo& a_info)
{
    return std::string("### osInfo <Os:") + a_info.GetString(OS_CFGINFO_OS_NAME) +
           " Kernel:" + a_info.GetString(OS_CFGINFO_OS_KERNEL) + ">";
}

// Returns the version of the installation medium, which is in the file setup.txt of the model.
// Doesn't use COsCfg::ProfileGet, because that function acquires a lock.
std::string GetInstallationMediumVersion()
{
    const std::string path = std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" +
                             COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY) + "/lib/setup.txt";
    const OsMappedFile file(path.c_str());
    const OsIniText text(file.GetContent());
    const std::string_view version = text.Get("versions", "CD").value_or("");
    return version.empty() ? "(n/a)" : std::string(version);
}

std::string GetConfiguredVersion()
{
    char text[32] = "";
    const auto number = [](EOSCFGTAG a_tag) { return static_cast<int>(COsCfg::GetLong(a_tag, 0)); };
    COsString::StrConvertVersionFromFields(
        text, sizeof(text), true, number(OS_CFGTAG_VERSION_MAJOR_NUM),
        number(OS_CFGTAG_VERSION_MINOR_NUM), number(OS_CFGTAG_VERSION_PATCH_NUM),
        number(OS_CFGTAG_VERSION_BUILD_NUM));
    return *text == '\0' ? "(n/a)" : text;
}

std::string GetResourceVersion(const char* a_file, const char* a_resource)
{
    char text[32] = "";
    const EOSSTS status = COsResource::GetVersion(a_file, text, sizeof(text), a_resource, true);
    return status != OS_STS_SUCCESS || *text == '\0' ? "(none)" : text;
}

// Returns a line for the log with the path and the versions of this library or program.
std::string FormatProgramOrLibraryLine()
{
    const bool isLibrary = COsCfg::IsLibrary();
    char line[s_lineSize];
    std::string file = g_osResourceLocal;
    if (isLibrary) {
        Dl_info library = {};
        dladdr(reinterpret_cast<void*>(&FormatProgramOrLibraryLine), &library);
        LogSStrPrintf(line, sizeof(line), "### dllInfo <%s> %p ", library.dli_fname,
                      library.dli_fbase);
    } else {
        char program[512] = "";
        const ssize_t length = readlink("/proc/self/exe", program, sizeof(program) - 1);
        program[std::max<ssize_t>(length, 0)] = '\0';
        file = program;
        LogSStrPrintf(line, sizeof(line), "### appInfo <%s> ", program);
    }
    LogSStrCatf(line, sizeof(line), "cd=%s versioncfg=%s versionresource=%s versionsimple=%s",
                GetInstallationMediumVersion().c_str(), GetConfiguredVersion().c_str(),
                GetResourceVersion(file.c_str(), "VERSION").c_str(),
                GetResourceVersion(file.c_str(), "VERSIONSIMPLE").c_str());
    return line;
}

} // namespace

std::vector<std::string> COsLogImpl::CreateFirstLines(const OsLogLine& a_slot) const
{
    // `config` prevents the deletion of the configuration, because another thread may be stopping
    // the OS services.
    const OsGlobal<COsCfg>::Reference config(g_poscfg);
    const OsTimeRecord& time = a_slot.time;
    const COsCfgInfo info;
    char start[s_lineSize];
    LogSStrPrintf(start, sizeof(start),
                  "### (%04d/%02d/%02d %02d:%02d:%02d.%03d) Debug=%ld DebugFilter=<%s> Version=~%s",
                  time.year, time.month, time.day, time.hour, time.minute, time.second,
                  time.milliseconds, static_cast<long>(m_requestedLevel),
                  m_settings.load()->filter.c_str(), s_builtInVersion);
    return {start, FormatMachineLine(info), FormatSystemLine(info), FormatProgramOrLibraryLine()};
}

// Deletes the old content of the log file, unless OS_LOGLEVEL_PRESERVE is set, and writes the first
// lines. If several threads call this function at the same time, only one of them does this, and
// the others wait.
void COsLogImpl::WriteFirstLines(int a_fd, const OsLogLine& a_slot)
{
    const std::vector<std::string> lines = CreateFirstLines(a_slot);
    std::string block;
    for (size_t i = 0; i < lines.size(); i++) {
        char header[256];
        FormatLineHeader(a_slot, static_cast<long>(i), header, sizeof(header));
        block += header + lines[i] + "\r\n";
    }

    std::lock_guard guard(m_fileStartLock);
    if (!m_isNewFile) {
        return;
    }
    // Ignore a failure: an append-only file, or a device file such as /dev/stderr, can't be
    // emptied.
    [[maybe_unused]] const bool isEmptied = !m_isFilePreserved && ftruncate(a_fd, 0) == 0;
    OsWriteAll(a_fd, block.data(), block.size());
    m_lastLineNumber = static_cast<long>(lines.size()) - 1;
    m_isNewFile = false;
}
