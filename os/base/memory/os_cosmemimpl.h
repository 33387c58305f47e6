// The inside of COsMem: the table of all live blocks, and what each kind of block needs.

#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/memory/os_cosmemindex.h"
#include "os/base/os_fd.h"
#include "os/base/os_mutex.h"

enum EOSMEMTYPE : uint32_t {
    OS_MEMTYPE_UNDEFINED = 0,
    OS_MEMTYPE_MALLOC = 1,
    OS_MEMTYPE_GLOBALALLOC = 2,
    OS_MEMTYPE_VIRTUAL = 3,   // an anonymous page mapping
    OS_MEMTYPE_MEMORYMAP = 4, // a shared, file-backed block
    OS_MEMTYPE_EXTERNAL = 5,
    OS_MEMTYPE_DSM = 6, // from the memory functions of a host module
    OS_MEMTYPE_LAST = 7,
};

// The caller's source and line, which every message about a block names.
struct OsMemPlace {
    const char* file;
    int line;
};

// A window of a file. The address that callers get lies anywhere in its first page.
struct OsMemView {
    char* pages = nullptr; // null: not mapped
    size_t mapped = 0;     // bytes from there
    char* address = nullptr;
    size_t offset = 0; // of the address in the file
    size_t size = 0;   // bytes from the address
};

// What a block of the heap doesn't have.
struct OsMemDetails {
    std::string name; // the key of a thread's block, the path of a shared one
    OsMemView view;
    OsFd file;
    bool isReadOnly = false;
    bool isPrivate = false;
    bool isTemporary = false;
    bool isCutAtRelease = false;
    bool isLocked = false; // this block holds the lock on the file's first byte
};

struct OsMemBlock {
    const void* address = nullptr; // null: the slot is free
    EOSMEMTYPE type = OS_MEMTYPE_UNDEFINED;
    size_t size = 0;
    std::unique_ptr<OsMemDetails> details;
};

struct OsMemCounters {
    uint32_t allocated = 0; // calls so far
    uint32_t freed = 0;
    uint32_t current = 0;
    uint64_t bytes = 0;
    uint64_t peak = 0;
};

// Traces are written only while debugging.
inline bool OsMemIsTraced() { return OsLogLevel() != 0; }
void OsMemTrace(OsMemPlace a_place, unsigned a_flag, const char* a_what, const OsMemBlock& a_block,
                const OsMemCounters& a_counters, const char* a_label, const char* a_name);
// What a caller may use of a block.
size_t OsMemUsableSize(const OsMemBlock& a_block);
bool OsMemSetLock(int a_file, short a_type); // on the first byte; one attempt
void OsMemSayWhere(OsMemPlace a_place, unsigned a_flag = OS_LOGFLAG_SEVERE);

struct OsMemGlobal {
    std::string name;
    void* value;
    void (*release)(void*);
};

class COsMemImpl {
public:
    static constexpr const char* ms_missing = "mem>>> m_posmemimpl is null...";

    explicit COsMemImpl(EOSMEMMETHOD a_method) : m_method(a_method) {}

    void* Alloc(size_t a_size, OsMemPlace a_place, unsigned a_flag, const char* a_name);
    void Free(const void* a_block, OsMemPlace a_place, unsigned a_flag);
    void FreeHeap(void* a_block, OsMemPlace a_place); // also one of an earlier manager
    EOSSTS AddExternal(const void* a_address, size_t a_size);

    EOSSTS RegisterNotOwnerFunctions(void* (*a_alloc)(unsigned), void (*a_free)(void*),
                                     void* (*a_lock)(void*), void (*a_unlock)(void*));
    void FreeNotOwner(const void* a_block, OsMemPlace a_place, unsigned a_flag);
    void* Lock(void* a_handle);
    void Unlock(void* a_handle);

    void* ThreadSafeAlloc(const char* a_name, uint64_t a_bytes, OsMemPlace a_place,
                          unsigned a_flag);
    void ThreadSafeFree(const char* a_name, OsMemPlace a_place, unsigned a_flag);

    void GlobalStart();
    bool GlobalSet(const char* a_name, void* a_value, void (*a_release)(void*));
    void* GlobalGet(const char* a_name);
    void GlobalStop();

    void* SharedAlloc(EOSSHAREDALLOC a_kind, const char* a_path, size_t a_size, size_t a_offset,
                      size_t a_view, EOSSHAREDLOCK a_lock, int a_options, OsMemPlace a_place);
    void* SharedRemap(const void* a_address, size_t a_offset, size_t a_size, OsMemPlace a_place,
                      int64_t a_length);
    EOSSTS SharedLock(const void* a_address, OsMemPlace a_place);
    EOSSTS SharedTestLock(const void* a_address, OsMemPlace a_place);
    EOSSTS SharedUnlock(const void* a_address, OsMemPlace a_place);
    EOSSTS SharedWrite(const void* a_address, bool a_invalidates);
    EOSSHAREDMODE SetSharedMode(EOSSHAREDMODE a_mode, bool a_says);
    // By address or by path; the other one is null.
    EOSSTS GetSettings(const void* a_address, const char* a_path, OsMemSettings* a_settings,
                       bool a_isQuiet);
    EOSSTS SetAccess(const void* a_address, EOSMEMACCESS a_access);

    void Dump(const void* a_block, unsigned a_flag);
    void DumpSystem(const char* a_name);

private:
    void* Create(size_t a_size, OsMemPlace a_place, unsigned a_flag, const char* a_name,
                 std::unique_ptr<OsMemDetails> a_details);

    // The table. The counters are copied for a trace alone: null leaves them out.
    bool Add(OsMemBlock& a_block, OsMemCounters* a_counters); // moves it in, unless it fails
    bool Take(const void* a_address, OsMemBlock* a_block, OsMemCounters* a_counters);
    bool TakeOfThread(const std::string& a_key, OsMemBlock* a_block, OsMemCounters* a_counters);
    // Null or false when there is none.
    bool TakeLocked(const void* a_address, OsMemBlock* a_block, OsMemCounters* a_counters)
        OS_REQUIRES(m_lock);
    OsMemBlock* Find(const void* a_address) OS_REQUIRES(m_lock);
    OsMemBlock* FindShared(const void* a_address, const char** a_fault) OS_REQUIRES(m_lock);
    OsMemSettings Describe(const OsMemBlock& a_block) const OS_REQUIRES(m_lock);

    void* Obtain(size_t a_size, unsigned a_flag, OsMemBlock* a_block);
    void Release(OsMemBlock& a_block, OsMemPlace a_place);
    // The end of every Free, without the lock.
    void Drop(OsMemBlock& a_block, const OsMemCounters& a_counters, OsMemPlace a_place,
              unsigned a_flag);

    void ChooseSharedMode();
    bool MapShared(OsMemBlock& a_block, EOSSHAREDALLOC a_kind, size_t a_offset, size_t a_view,
                   int a_options);
    void ReleaseShared(OsMemBlock& a_block);
    template <class Change>
    EOSSTS ChangeLock(const void* a_address, OsMemPlace a_place, Change a_change);
    void Fail(OsMemPlace a_place); // leaves a picture of the memory behind

    const EOSMEMMETHOD m_method;

    OsMutex m_lock;
    OsMemIndex m_index OS_GUARDED_BY(m_lock);
    std::vector<OsMemBlock> m_blocks OS_GUARDED_BY(m_lock);
    std::vector<uint32_t> m_free OS_GUARDED_BY(m_lock); // slots of blocks that have gone
    std::multimap<std::string, uint32_t, std::less<>> m_names OS_GUARDED_BY(m_lock);
    OsMemCounters m_counters OS_GUARDED_BY(m_lock);
    bool m_saidMany OS_GUARDED_BY(m_lock) = false;
    bool m_hasGlobals OS_GUARDED_BY(m_lock) = false;
    std::vector<OsMemGlobal> m_globals OS_GUARDED_BY(m_lock);

    std::atomic<EOSSHAREDMODE> m_sharedMode{OS_SHAREDMODE_UNDEFINED};

    // The memory functions of a host module; set before it uses them.
    void* (*m_hostAlloc)(unsigned) = nullptr;
    void (*m_hostFree)(void*) = nullptr;
    void* (*m_hostLock)(void*) = nullptr;
    void (*m_hostUnlock)(void*) = nullptr;
};
