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

// The key of a thread's named block looks like ":name:1f3a:", with the id of the thread in
// hexadecimal.
std::string KeyOfName(std::string_view a_name) { return ":" + std::string(a_name) + ":"; }

std::string KeyOfThread(std::string_view a_name)
{
    char thread[32];
    std::snprintf(thread, sizeof(thread), "%llx:", static_cast<unsigned long long>(OsThreadId()));
    return KeyOfName(a_name) + thread;
}

uint64_t ThreadOfKey(const std::string& a_key)
{
    return std::strtoull(a_key.c_str() + a_key.find(':', 1) + 1, nullptr, 16);
}

const char* FindFault(const char* a_name, uint64_t a_bytes, unsigned a_flag)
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

void* COsMemImpl::ThreadSafeAlloc(const char* a_name, uint64_t a_bytes, OsMemPlace a_place,
                                  unsigned a_flag)
{
    if (const char* fault = FindFault(a_name, a_bytes, a_flag)) {
        OS_LOG_SEVERE("%s", fault);
        OsMemSayWhere(a_place);
        return nullptr;
    }
    // The key contains the id of this thread, so no other thread uses the block. The lock is
    // therefore needed only for the search.
    const std::string key = KeyOfThread(a_name);
    const void* old = nullptr;
    size_t oldSize = 0;
    {
        const OsGuard guard(m_lock);
        const auto found = m_names.find(key);
        if (found != m_names.end()) {
            old = m_blocks[found->second].address;
            oldSize = OsMemUsableSize(m_blocks[found->second]);
        }
    }
    if (oldSize >= a_bytes) {
        return const_cast<void*>(old);
    }
    auto details = std::make_unique<OsMemDetails>();
    details->name = key;
    void* const block = a_bytes > SIZE_MAX ? nullptr
                                           : Create(static_cast<size_t>(a_bytes), a_place, a_flag,
                                                    key.c_str(), std::move(details));
    if (block == nullptr) {
        OS_LOG_SEVERE("Alloc failed...");
        return nullptr;
    }
    if (old != nullptr) {
        std::memcpy(block, old, oldSize);
        Free(old, a_place, a_flag);
    }
    return block;
}

void COsMemImpl::ThreadSafeFree(const char* a_name, OsMemPlace a_place, unsigned a_flag)
{
    const std::string_view name = OsStrOr(a_name);
    if (name.find(':') != std::string_view::npos) {
        OS_LOG_SEVERE("mem>>> thread-safe names can't have colons in them...");
        OsMemSayWhere(a_place);
        return;
    }
    const std::string wanted = name.empty() ? "" : KeyOfName(name);
    OsMemBlock block;
    OsMemCounters counters;
    while (TakeOfThread(wanted, &block, &counters)) {
        Drop(block, counters, a_place, a_flag);
    }
}

// Removes one named block from the table and returns it in *a_block: a block whose key starts with
// a_key, or any block of a thread that has ended. If a_key is empty, only blocks of ended threads
// are removed. Returns false if there is no such block.
//
// The lock is held from the search until the removal, because several threads may search for the
// same block.
bool COsMemImpl::TakeOfThread(const std::string& a_key, OsMemBlock* a_block,
                              OsMemCounters* a_counters)
{
    const OsGuard guard(m_lock);
    for (auto row = m_names.lower_bound(":"); row != m_names.end() && row->first[0] == ':'; ++row) {
        const OsMemBlock& block = m_blocks[row->second];
        const bool isWanted = !a_key.empty() && row->first.starts_with(a_key);
        if (block.type != OS_MEMTYPE_MEMORYMAP &&
            (isWanted || !OsIsThreadRunning(ThreadOfKey(row->first)))) {
            return TakeLocked(block.address, a_block, a_counters);
        }
    }
    return false;
}

void COsMemImpl::GlobalStart()
{
    const OsGuard guard(m_lock);
    m_hasGlobals = true;
}

bool COsMemImpl::GlobalSet(const char* a_name, void* a_value, void (*a_release)(void*))
{
    if (a_name == nullptr) {
        return false;
    }
    {
        const OsGuard guard(m_lock);
        if (!m_hasGlobals) {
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
        m_hasGlobals = false;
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
    const long use = OsCfgLong(OS_CFGTAG_FORCE_USE_GLOBAL_ALLOC, 0);
    const bool isUsed = use == 1 || use == 2;
    m_hostAlloc = isUsed ? a_alloc : nullptr;
    m_hostFree = isUsed ? a_free : nullptr;
    m_hostLock = isUsed ? a_lock : nullptr;
    m_hostUnlock = isUsed ? a_unlock : nullptr;
    OS_LOG_DEBUG("%s",
                 isUsed ? "mem>>> using DSM..." : "mem>>> not using DSM (using GlobalAlloc)...");
    return OS_STS_SUCCESS;
}

void COsMemImpl::FreeNotOwner(const void* a_block, OsMemPlace a_place, unsigned a_flag)
{
    if (a_block == nullptr) {
        OS_LOG_SEVERE("mem>>> Attempt to free a NULL value...");
        OsMemSayWhere(a_place, OS_LOGFLAG_ERROR);
        return;
    }
    if (OsMemIsTraced()) {
        OS_LOG_AT(a_place.file, a_place.line, a_flag & 0xFFF, "mem>>> x   AD:%p ", a_block);
    }
    (m_hostFree == nullptr ? std::free : m_hostFree)(const_cast<void*>(a_block));
}

void* COsMemImpl::Lock(void* a_handle)
{
    if (a_handle == nullptr) {
        OS_LOG_SEVERE("mem>>> a_handle is null...");
        return nullptr;
    }
    return m_hostLock == nullptr ? a_handle : m_hostLock(a_handle);
}

void COsMemImpl::Unlock(void* a_handle)
{
    if (a_handle == nullptr) {
        OS_LOG_SEVERE("mem>>> a_handle is null...");
    } else if (m_hostUnlock != nullptr) {
        m_hostUnlock(a_handle);
    }
}
