// The functions of COsMem for the named blocks of threads, for the named pointers that modules
// share, and for memory that other modules own.

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "os/base/memory/os_cosmemimpl.h"
#include "os/base/os_cfgvalue.h"
#include "os/base/os_threadid.h"
#include "os/base/text/os_strgive.h"

namespace {

// Returns the beginning of the key of a thread's named block, such as ":name:". The complete key
// also contains the id of the thread in hexadecimal, such as ":name:1f3a:".
std::string CreateKeyPrefix(std::string_view a_blockName)
{
    return ":" + std::string(a_blockName) + ":";
}

std::string CreateThreadKey(std::string_view a_blockName)
{
    char thread[32];
    std::snprintf(thread, sizeof(thread),
                  "%llx:", static_cast<unsigned long long>(OsGetThreadId()));
    return CreateKeyPrefix(a_blockName) + thread;
}

uint64_t GetThreadIdFromKey(const std::string& a_key)
{
    return std::strtoull(a_key.c_str() + a_key.find(':', 1) + 1, nullptr, 16);
}

const char* GetArgumentError(const char* a_name, uint64_t a_bytes, unsigned a_flag)
{
    if (a_name == nullptr || *a_name == '\0') {
        return "mem>>> a_szName is null or an empty string...";
    }
    if (a_bytes == 0) {
        return "mem>>> a_u64Bytes is 0...";
    }
    if (a_flag != OS_LOGFLAG_MEMORY && a_flag != OS_LOGFLAG_PAGES) {
        return "mem>>> a_eoslogflag must be normal or virtual...";
    }
    return std::strchr(a_name, ':') == nullptr
               ? nullptr
               : "mem>>> thread-safe names can't have colons in them...";
}

} // namespace

void* COsMemImpl::ThreadSafeAlloc(const char* a_name, uint64_t a_bytes, OsMemCaller a_caller,
                                  unsigned a_flag)
{
    if (const char* fault = GetArgumentError(a_name, a_bytes, a_flag)) {
        OS_LOG_SEVERE("%s", fault);
        OsMemLogErrorLocation(a_caller);
        return nullptr;
    }
    // The key contains the id of this thread, so no other thread uses the block. The lock is
    // therefore needed only for the search.
    const std::string key = CreateThreadKey(a_name);
    const void* old = nullptr;
    size_t oldSize = 0;
    {
        const OsGuard guard(m_lock);
        const auto found = m_namedRows.find(key);
        if (found != m_namedRows.end()) {
            old = m_blocks[found->second].address;
            oldSize = OsMemGetUsableSize(m_blocks[found->second]);
        }
    }
    if (oldSize >= a_bytes) {
        return const_cast<void*>(old);
    }
    auto details = std::make_unique<OsMemExtraData>();
    details->name = key;
    void* const block = a_bytes > SIZE_MAX ? nullptr
                                           : Create(static_cast<size_t>(a_bytes), a_caller, a_flag,
                                                    key.c_str(), std::move(details));
    if (block == nullptr) {
        OS_LOG_SEVERE("Alloc failed...");
        return nullptr;
    }
    if (old != nullptr) {
        std::memcpy(block, old, oldSize);
        Free(old, a_caller, a_flag);
    }
    return block;
}

void COsMemImpl::ThreadSafeFree(const char* a_name, OsMemCaller a_caller, unsigned a_flag)
{
    const std::string_view name = OsStrOrDefault(a_name);
    if (name.find(':') != std::string_view::npos) {
        OS_LOG_SEVERE("mem>>> thread-safe names can't have colons in them...");
        OsMemLogErrorLocation(a_caller);
        return;
    }
    const std::string wanted = name.empty() ? "" : CreateKeyPrefix(name);
    OsMemBlock block;
    OsMemCounters counters;
    while (RemoveFreeableBlockFromTable(wanted, &block, &counters)) {
        LogAndReleaseBlock(block, counters, a_caller, a_flag);
    }
}

// m_lock is held from the search until the block is removed, because several threads may search for
// the same block.
bool COsMemImpl::RemoveFreeableBlockFromTable(const std::string& a_keyPrefix,
                                              OsMemBlock* a_removedBlock, OsMemCounters* a_counters)
{
    const OsGuard guard(m_lock);
    for (auto row = m_namedRows.lower_bound(":"); row != m_namedRows.end() && row->first[0] == ':';
         ++row) {
        const OsMemBlock& block = m_blocks[row->second];
        const bool isWanted = !a_keyPrefix.empty() && row->first.starts_with(a_keyPrefix);
        if (block.type != OS_MEMTYPE_MEMORYMAP &&
            (isWanted || !OsIsThreadRunning(GetThreadIdFromKey(row->first)))) {
            return RemoveFromTableLocked(block.address, a_removedBlock, a_counters);
        }
    }
    return false;
}

void COsMemImpl::GlobalStart()
{
    const OsGuard guard(m_lock);
    m_acceptsGlobals = true;
}

bool COsMemImpl::GlobalSet(const char* a_name, void* a_value, void (*a_release)(void*))
{
    if (a_name == nullptr) {
        return false;
    }
    {
        const OsGuard guard(m_lock);
        if (!m_acceptsGlobals) {
            return false;
        }
        const auto isSame = [&](const OsMemGlobal& a_global) { return a_global.name == a_name; };
        if (std::none_of(m_globals.begin(), m_globals.end(), isSame)) {
            m_globals.push_back({a_name, a_value, a_release});
            return true;
        }
    }
    OS_LOG_SEVERE("duplicate global name...<%s>", a_name);
    return false;
}

void* COsMemImpl::GlobalGet(const char* a_name)
{
    const OsGuard guard(m_lock);
    for (const OsMemGlobal& global : m_globals) {
        if (a_name != nullptr && global.name == a_name) {
            return global.value;
        }
    }
    return nullptr;
}

void COsMemImpl::GlobalStop()
{
    std::vector<OsMemGlobal> globals;
    {
        const OsGuard guard(m_lock);
        m_acceptsGlobals = false;
        globals.swap(m_globals);
    }
    for (const OsMemGlobal& global : globals) {
        if (global.release != nullptr) {
            global.release(global.value);
        }
    }
}

EOSSTS COsMemImpl::RegisterNotOwnerFunctions(void* (*a_alloc)(unsigned), void (*a_free)(void*),
                                             void* (*a_lock)(void*), void (*a_unlock)(void*))
{
    if (a_alloc == nullptr || a_free == nullptr || a_lock == nullptr || a_unlock == nullptr) {
        OS_LOG_ERROR("mem>>> null argument...");
        return OS_STS_FAILED;
    }
    const long use = OsGetCfgLong(OS_CFGTAG_FORCE_USE_GLOBAL_ALLOC, 0);
    const bool isUsed = use == 1 || use == 2;
    m_moduleAlloc = isUsed ? a_alloc : nullptr;
    m_moduleFree = isUsed ? a_free : nullptr;
    m_moduleLock = isUsed ? a_lock : nullptr;
    m_moduleUnlock = isUsed ? a_unlock : nullptr;
    OS_LOG_DEBUG("%s",
                 isUsed ? "mem>>> using DSM..." : "mem>>> not using DSM (using GlobalAlloc)...");
    return OS_STS_SUCCESS;
}

void COsMemImpl::FreeNotOwner(const void* a_block, OsMemCaller a_caller, unsigned a_flag)
{
    if (a_block == nullptr) {
        OS_LOG_SEVERE("mem>>> Attempt to free a NULL value...");
        OsMemLogErrorLocation(a_caller, OS_LOGFLAG_ERROR);
        return;
    }
    if (OsMemIsLoggingEnabled()) {
        OS_LOG_AT(a_caller.file, a_caller.line, a_flag & 0xFFF, "mem>>> x   AD:%p ", a_block);
    }
    (m_moduleFree == nullptr ? std::free : m_moduleFree)(const_cast<void*>(a_block));
}

void* COsMemImpl::Lock(void* a_handle)
{
    if (a_handle == nullptr) {
        OS_LOG_SEVERE("mem>>> a_handle is null...");
        return nullptr;
    }
    return m_moduleLock == nullptr ? a_handle : m_moduleLock(a_handle);
}

void COsMemImpl::Unlock(void* a_handle)
{
    if (a_handle == nullptr) {
        OS_LOG_SEVERE("mem>>> a_handle is null...");
    } else if (m_moduleUnlock != nullptr) {
        m_moduleUnlock(a_handle);
    }
}
