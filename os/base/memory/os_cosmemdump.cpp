// Logs single blocks and the table of all blocks, and writes the memory map of the process to a
// file.

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include "os/base/memory/os_cosmemimpl.h"
#include "os/base/os_cfgvalue.h"
#include "os/base/os_costime.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_strgive.h"

namespace {

constexpr struct {
    char letter;
    const char* name;
} s_types[] = {
    {'.', "undefined"}, {'m', "malloc"},   {'g', "globalalloc"}, {'v', "virtual"},
    {'f', "memorymap"}, {'e', "external"}, {'d', "dsm"},         {'-', "last"},
};
static_assert(std::size(s_types) == OS_MEMTYPE_LAST + 1);

// Runs pmap for this process, without a shell, and writes its output to the file a_output. Returns
// false if pmap can't be started.
bool RunPmap(int a_output)
{
    char self[32];
    std::snprintf(self, sizeof(self), "%lld", static_cast<long long>(getpid()));
    char name[] = "pmap";
    char* const arguments[] = {name, self, nullptr};

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, a_output, STDOUT_FILENO);
    pid_t child = -1;
    const int error = posix_spawnp(&child, name, &actions, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&actions);
    if (error != 0) {
        return false;
    }
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return true;
}

// Returns the path of a new file in a_folder. The current time is added to the name:
// TavMemCrash.txt becomes TavMemCrash_hhmmssmmm.txt.
std::string CreateDumpPath(const std::string& a_folder, const char* a_fileName)
{
    const OsTimeRecord now = OsLocalTime();
    char time[32];
    std::snprintf(time, sizeof(time), "_%02d%02d%02d%03d", now.hour, now.minute, now.second,
                  now.milliseconds);
    std::string name = a_fileName == nullptr || *a_fileName == '\0' ? "TavMem.txt" : a_fileName;
    return a_folder + "/" + name.insert(std::min(name.rfind('.'), name.size()), time);
}

} // namespace

void OsMemLogBlock(OsMemCaller a_caller, unsigned a_logFlag, const char* a_operation,
                   const OsMemBlock& a_block, const OsMemCounters& a_counters,
                   const char* a_nameLabel, const char* a_blockName)
{
    OS_LOG_AT(a_caller.file, a_caller.line, a_logFlag,
              "mem>>> %c%-3s AD:%p   SZ:%-9zu  AC:%-6u  FC:%-6u  CC:%-6u  CB:%-9llu  PB:%-9llu%s%s",
              s_types[a_block.type].letter, a_operation, a_block.address, a_block.size,
              a_counters.allocated, a_counters.freed, a_counters.current,
              static_cast<unsigned long long>(a_counters.bytes),
              static_cast<unsigned long long>(a_counters.peak), a_nameLabel,
              OsStrOrDefault(a_blockName));
}

void OsMemLogErrorLocation(OsMemCaller a_caller, unsigned a_logFlag)
{
    OS_LOG_AT(a_caller.file, a_caller.line, a_logFlag,
              a_logFlag == OS_LOGFLAG_ERROR ? "mem>>> The error occurred here..."
                                            : "mem>>> Error occurred here...");
}

// Locks the table of blocks for one block at a time, so that other threads don't have to wait until
// all lines are written.
void COsMemImpl::Dump(const void* a_block, unsigned a_flag)
{
    OS_LOG(a_flag, "mem>>> OsMemDump begin...");
    for (size_t slot = 0;; slot++) {
        char text[1024];
        {
            const OsGuard guard(m_lock);
            if (slot >= m_blocks.size()) {
                break;
            }
            const OsMemBlock& block = m_blocks[slot];
            if (block.address == nullptr || (a_block != nullptr && block.address != a_block)) {
                continue;
            }
            const OsMemSettings settings = GetProperties(block);
            std::snprintf(text, sizeof(text),
                          "mem>>> %04zu %12s %p(%p) s:%zu o:%zu v:%zu f:%d <%s>", slot,
                          s_types[block.type].name, block.address, block.address, settings.size,
                          settings.offset, settings.view,
                          block.details == nullptr ? -1 : block.details->file.Get(), settings.name);
        }
        OS_LOG(a_flag, "%s", text);
    }
    OS_LOG(a_flag, "mem>>> OsMemDump end...");
}

void COsMemImpl::DumpSystem(const char* a_fileName)
{
    OS_LOG_DEBUG("mem>>> DumpSystem running...");
    const std::string folder = OsGetCfgText(OS_CFGTAG_LOG_DIRECTORY);
    if (folder.empty()) {
        return; // the configuration isn't loaded, so there is no log folder
    }
    const std::string path = CreateDumpPath(folder, a_fileName);
    const OsFd file = OsOpenFile(path, O_WRONLY | O_CREAT | O_TRUNC, 0666);
    if (!file) {
        OS_LOG_ERROR("mem>>> error creating...<%s>", path.c_str());
        return;
    }
    OS_LOG_DEBUG("mem>>> pmap %d > %s", getpid(), path.c_str());
    if (!RunPmap(file.Get())) {
        OS_LOG_DEBUG("mem>>> pmap is not there...");
    }
}

void COsMemImpl::LogFailedAllocation(OsMemCaller a_caller)
{
    OsMemLogErrorLocation(a_caller);
    // Use OS_LOGFLAG_MEMORY, because lines of this type are written even if the debug level is 0.
    Dump(nullptr, OS_LOGFLAG_MEMORY);
    DumpSystem("TavMemCrash.txt");
}
