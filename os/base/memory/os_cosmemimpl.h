// COsMemImpl, the implementation of COsMem: the table of all blocks, and the data for each type of
// block.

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
    OS_MEMTYPE_VIRTUAL = 3,   // anonymous memory pages
    OS_MEMTYPE_MEMORYMAP = 4, // shared block, mapped from a file
    OS_MEMTYPE_EXTERNAL = 5,  // added with AddExternal
    OS_MEMTYPE_DSM = 6,       // from the functions of another module (RegisterNotOwnerFunctions)
    OS_MEMTYPE_LAST = 7,
};

// The caller's source file and line, for messages about a block.
struct OsMemPlace {
    const char* file;
    int line;
};

// The window of a block: the part of its file that is mapped into memory. The mapping starts at a
// page boundary of the file. The window can start anywhere in the first page of the mapping.
struct OsMemView {
    char* pages = nullptr;   // start of the mapping; null: not mapped
    size_t mapped = 0;       // length of the mapping in bytes
    char* address = nullptr; // start of the window
    size_t offset = 0;       // position of the window in the file
    size_t size = 0;         // length of the window in bytes
};

// Additional data of a named block or a shared block.
struct OsMemDetails {
    std::string name; // path of a shared block, or key of a thread's named block
    OsMemView view;
    OsFd file;
    bool isReadOnly = false;
    bool isPrivate = false;
    bool isTemporary = false;
    bool isCutAtRelease = false;
    bool isLocked = false; // this block has the lock on the first byte of the file
};

// A row in the table of blocks.
struct OsMemBlock {
    const void* address = nullptr; // null: the row is free
    EOSMEMTYPE type = OS_MEMTYPE_UNDEFINED;
    size_t size = 0;                       // in bytes, including s_slack of a heap block
    std::unique_ptr<OsMemDetails> details; // null for most heap blocks
};

struct OsMemCounters {
    uint32_t allocated = 0; // number of allocations so far
    uint32_t freed = 0;     // number of releases so far
    uint32_t current = 0;   // number of blocks in the table
    uint64_t bytes = 0;     // total size of these blocks
    uint64_t peak = 0;      // highest value of bytes so far
};

// Returns whether allocations are logged: only if the debug level isn't 0.
inline bool OsMemIsTraced() { return OsLogLevel() != 0; }
// Logs an operation on a block. a_what is "+" for an allocation and "-" for a release. The line
// ends with a_label and a_name, the name of the block; a_name may be null.
void OsMemTrace(OsMemPlace a_place, unsigned a_flag, const char* a_what, const OsMemBlock& a_block,
                const OsMemCounters& a_counters, const char* a_label, const char* a_name);
// Returns how many bytes of a block the caller can use.
size_t OsMemUsableSize(const OsMemBlock& a_block);
bool OsMemSetLock(int a_file, short a_type); // a_type: F_WRLCK or F_UNLCK
// Logs the source file and line of a call that has failed.
void OsMemSayWhere(OsMemPlace a_place, unsigned a_flag = OS_LOGFLAG_SEVERE);

// A pointer that was added with COsMem::GlobalSet.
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
    void FreeHeap(void* a_block, OsMemPlace a_place); // also blocks that aren't in the table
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
    // Finds the block by its address or by its path. The other argument is null.
    EOSSTS GetSettings(const void* a_address, const char* a_path, OsMemSettings* a_settings,
                       bool a_isQuiet);
    EOSSTS SetAccess(const void* a_address, EOSMEMACCESS a_access);

    void Dump(const void* a_block, unsigned a_flag);
    void DumpSystem(const char* a_name);

private:
    void* Create(size_t a_size, OsMemPlace a_place, unsigned a_flag, const char* a_name,
                 std::unique_ptr<OsMemDetails> a_details);

    // Add adds a block to the table. Take and TakeOfThread remove a block from the table and move
    // it to *a_block; they return false if there is no such block. *a_counters receives the new
    // counters; a_counters may be null.
    bool Add(OsMemBlock& a_block, OsMemCounters* a_counters); // a_block is moved, except on failure
    bool Take(const void* a_address, OsMemBlock* a_block, OsMemCounters* a_counters);
    bool TakeOfThread(const std::string& a_key, OsMemBlock* a_block, OsMemCounters* a_counters);
    // Like Take, but for callers that have locked m_lock.
    bool TakeLocked(const void* a_address, OsMemBlock* a_block, OsMemCounters* a_counters)
        OS_REQUIRES(m_lock);
    // Return null if the block isn't in the table. If the block isn't a shared block, FindShared
    // also returns null. *a_fault receives the message for the log.
    OsMemBlock* Find(const void* a_address) OS_REQUIRES(m_lock);
    OsMemBlock* FindShared(const void* a_address, const char** a_fault) OS_REQUIRES(m_lock);
    OsMemSettings Describe(const OsMemBlock& a_block) const OS_REQUIRES(m_lock);

    void* Obtain(size_t a_size, unsigned a_flag, OsMemBlock* a_block);
    void Release(OsMemBlock& a_block, OsMemPlace a_place);
    // Logs and releases a block that has been removed from the table. Call it without m_lock.
    void Drop(OsMemBlock& a_block, const OsMemCounters& a_counters, OsMemPlace a_place,
              unsigned a_flag);

    void ChooseSharedMode();
    bool MapShared(OsMemBlock& a_block, EOSSHAREDALLOC a_kind, size_t a_offset, size_t a_view,
                   int a_options);
    void ReleaseShared(OsMemBlock& a_block);
    template <class Change>
    EOSSTS ChangeLock(const void* a_address, OsMemPlace a_place, Change a_change);
    void Fail(OsMemPlace a_place); // after a failed allocation: logs all blocks

    const EOSMEMMETHOD m_method;

    OsMutex m_lock;
    OsMemIndex m_index OS_GUARDED_BY(m_lock);
    std::vector<OsMemBlock> m_blocks OS_GUARDED_BY(m_lock);
    std::vector<uint32_t> m_free OS_GUARDED_BY(m_lock); // free rows in m_blocks
    // The rows of the named blocks.
    std::multimap<std::string, uint32_t, std::less<>> m_names OS_GUARDED_BY(m_lock);
    OsMemCounters m_counters OS_GUARDED_BY(m_lock);
    bool m_saidMany OS_GUARDED_BY(m_lock) = false;   // a possible memory leak was logged
    bool m_hasGlobals OS_GUARDED_BY(m_lock) = false; // GlobalStart was called
    std::vector<OsMemGlobal> m_globals OS_GUARDED_BY(m_lock);

    std::atomic<EOSSHAREDMODE> m_sharedMode{OS_SHAREDMODE_UNDEFINED};

    // The memory functions that another module has registered, or null. They need no lock, because
    // they are registered before any memory is exchanged with the module.
    void* (*m_hostAlloc)(unsigned) = nullptr;
    void (*m_hostFree)(void*) = nullptr;
    void* (*m_hostLock)(void*) = nullptr;
    void (*m_hostUnlock)(void*) = nullptr;
};
