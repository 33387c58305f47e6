// Locks shared blocks, writes them to the disk, and returns their properties.

#include <fcntl.h>
#include <sys/mman.h>

#include "os/base/memory/os_cosmemimpl.h"
#include "os/base/os_cfgvalue.h"
#include "os/base/text/os_cosstring.h"

namespace {

const char* GetSharedModeName(EOSSHAREDMODE a_mode)
{
    static constexpr const char* names[] = {
        "OS_SHAREDMODE_UNDEFINED",      "OS_SHAREDMODE_MAPFILEASNEEDED",
        "OS_SHAREDMODE_MAPFILEALL",     "OS_SHAREDMODE_MAPPAGEFILEASNEEDED",
        "OS_SHAREDMODE_MAPPAGEFILEALL", "OS_SHAREDMODE_LAST",
    };
    static_assert(std::size(names) == OS_SHAREDMODE_LAST + 1);
    return a_mode >= 0 && a_mode <= OS_SHAREDMODE_LAST ? names[a_mode] : nullptr;
}

void LogSharedMode(const char* a_label, EOSSHAREDMODE a_mode)
{
    if (const char* name = GetSharedModeName(a_mode)) {
        OS_LOG_DEBUG("mem>>> %s is %s", a_label, name);
    } else {
        OS_LOG_DEBUG("mem>>> %s is unknown...%d", a_label, a_mode);
    }
}

} // namespace

// Uses F_OFD_SETLK, because such a lock belongs to the open file. A lock that is set with F_SETLK
// would be released as soon as this process closes any other descriptor of the same file.
bool OsMemSetFileLock(int a_file, short a_lockType)
{
    struct flock lock = {};
    lock.l_type = a_lockType;
    lock.l_whence = SEEK_SET;
    lock.l_len = 1;
    return fcntl(a_file, F_OFD_SETLK, &lock) == 0;
}

OsMemBlock* COsMemImpl::FindSharedBlock(const void* a_address, const char** a_errorMessage)
{
    OsMemBlock* const block = Find(a_address);
    if (block == nullptr) {
        *a_errorMessage = "mem>>> Manage didn't find mapping...";
    } else if (block->type != OS_MEMTYPE_MEMORYMAP) {
        *a_errorMessage = "mem>>> This isn't a memory mapped pointer...";
    }
    return *a_errorMessage == nullptr ? block : nullptr;
}

template <class Change>
EOSSTS COsMemImpl::ChangeSharedFileLock(const void* a_address, OsMemCaller a_caller,
                                        Change a_change)
{
    const char* fault = a_address == nullptr ? "mem>>> a_pvMem is NULL..." : nullptr;
    bool isLocked = false;
    if (fault == nullptr) {
        const OsGuard guard(m_lock);
        if (OsMemBlock* block = FindSharedBlock(a_address, &fault)) {
            a_change(*block->details);
            isLocked = block->details->isLocked;
        }
    }
    if (fault != nullptr) {
        OS_LOG_SEVERE("%s", fault);
        OsMemLogErrorLocation(a_caller);
        return a_address == nullptr ? OS_STS_FAILED : OS_STS_UNLOCKED;
    }
    return isLocked ? OS_STS_LOCKED : OS_STS_UNLOCKED;
}

EOSSTS COsMemImpl::SharedLock(const void* a_address, OsMemCaller a_caller)
{
    return ChangeSharedFileLock(a_address, a_caller, [](OsMemExtraData& a_details) {
        a_details.isLocked = a_details.isLocked || OsMemSetFileLock(a_details.file.Get(), F_WRLCK);
    });
}

EOSSTS COsMemImpl::SharedTestLock(const void* a_address, OsMemCaller a_caller)
{
    return ChangeSharedFileLock(a_address, a_caller, [](OsMemExtraData&) {});
}

EOSSTS COsMemImpl::SharedUnlock(const void* a_address, OsMemCaller a_caller)
{
    return ChangeSharedFileLock(a_address, a_caller, [](OsMemExtraData& a_details) {
        a_details.isLocked = a_details.isLocked && !OsMemSetFileLock(a_details.file.Get(), F_UNLCK);
    });
}

// The table of blocks isn't locked while the data is written, so that other threads don't have to
// wait for the disk.
EOSSTS COsMemImpl::FlushSharedBlock(const void* a_address, bool a_invalidatesOtherMappings)
{
    const char* fault = nullptr;
    OsMemMappedPart view;
    {
        const OsGuard guard(m_lock);
        if (const OsMemBlock* block = FindSharedBlock(a_address, &fault)) {
            view = block->details->window;
        }
    }
    if (fault == nullptr &&
        msync(view.pages, view.mapped,
              MS_SYNC | (a_invalidatesOtherMappings ? MS_INVALIDATE : 0)) != 0) {
        fault = "mem>>> msync failed...";
    }
    if (fault != nullptr) {
        OS_LOG_SEVERE("%s", fault);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

OsMemSettings COsMemImpl::GetProperties(const OsMemBlock& a_block) const
{
    OsMemSettings settings;
    settings.slot = static_cast<uint32_t>(&a_block - m_blocks.data());
    settings.address = const_cast<void*>(a_block.address);
    settings.type = a_block.type;
    settings.size = a_block.size;
    settings.view = a_block.size;
    if (a_block.details != nullptr) {
        OsStrCopyOrTruncate(settings.name, sizeof(settings.name), a_block.details->name);
    }
    if (a_block.type == OS_MEMTYPE_MEMORYMAP) {
        settings.offset = a_block.details->window.offset;
        settings.view = a_block.details->window.size;
    }
    return settings;
}

EOSSTS COsMemImpl::GetSettings(const void* a_address, const char* a_path, OsMemSettings* a_settings,
                               bool a_isQuiet)
{
    if (a_address == nullptr && a_path == nullptr) {
        OS_LOG_SEVERE("mem>>> a_szFile is NULL...");
        return OS_STS_FAILED;
    }
    if (a_settings == nullptr) {
        OS_LOG_SEVERE("mem>>> a_posmemsettings is NULL...");
        return OS_STS_FAILED;
    }
    *a_settings = {};
    {
        const OsGuard guard(m_lock);
        const OsMemBlock* block = Find(a_address);
        if (a_path != nullptr) {
            const auto row = m_namedRows.find(std::string_view(a_path));
            block = row == m_namedRows.end() ? nullptr : &m_blocks[row->second];
        }
        if (block != nullptr) {
            *a_settings = GetProperties(*block);
            return OS_STS_SUCCESS;
        }
    }
    char what[512];
    if (a_path == nullptr) {
        std::snprintf(what, sizeof(what), "%p", a_address);
    } else {
        std::snprintf(what, sizeof(what), "<%s>", a_path);
    }
    if (!a_isQuiet) {
        OS_LOG_SEVERE("mem>>> Manage didn't find mapping...%s", what);
    } else {
        OS_LOG_DEBUG("mem>>> Manage didn't find mapping (this is okay)...%s", what);
    }
    return OS_STS_FAILED;
}

EOSSHAREDMODE COsMemImpl::SetSharedMode(EOSSHAREDMODE a_mode, bool a_isLogged)
{
    if (a_isLogged) {
        LogSharedMode("new shared mode", a_mode);
    }
    return m_sharedMode.exchange(a_mode);
}

// Sets m_sharedMode to the configured mode, unless m_sharedMode is already set. On this platform,
// the mode has no effect and only appears in the log. Called before a shared block is allocated.
void COsMemImpl::InitializeSharedMemoryMode()
{
    if (m_sharedMode != OS_SHAREDMODE_UNDEFINED) {
        return;
    }
    const long forced = OsGetCfgLong(OS_CFGTAG_FORCE_MEMORY_MAP, 0);
    m_sharedMode = forced == 0 ? OS_SHAREDMODE_MAPFILEASNEEDED : static_cast<EOSSHAREDMODE>(forced);
    LogSharedMode("shared mode", m_sharedMode);
}
