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
struct OsMemCaller {
    const char* file;
    int line;
};

// The part of a shared block's file that is mapped into memory. A mapping must start at a page
// boundary of the file, so it can start before the requested part.
struct OsMemMappedPart {
    char* pages = nullptr;   // start of the mapping; null: not mapped
    size_t mapped = 0;       // length of the mapping in bytes
    char* address = nullptr; // start of the requested part
    size_t offset = 0;       // position of the requested part in the file
    size_t size = 0;         // length of the requested part in bytes
};

// Additional data of a shared block, or of a block that ThreadSafeAlloc has created.
struct OsMemExtraData {
    std::string name; // path of a shared block; otherwise ":NAME:THREAD ID:" (see ThreadSafeAlloc)
    OsMemMappedPart window;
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
    size_t size = 0;                         // in bytes, including the padding of a heap block
    std::unique_ptr<OsMemExtraData> details; // null for most heap blocks
};

// Statistics about the blocks of the memory manager.
struct OsMemCounters {
    uint32_t allocated = 0; // number of allocations so far
    uint32_t freed = 0;     // number of releases so far
    uint32_t current = 0;   // number of blocks in the table
    uint64_t bytes = 0;     // total size of these blocks
    uint64_t peak = 0;      // highest value of bytes so far
};

// Returns true if allocations are logged, that is, if the debug level isn't 0.
inline bool OsMemIsLoggingEnabled() { return OsLogLevel() != 0; }
// Logs an operation on a block. a_operation begins with "+" for an allocation and with "-" for a
// release. The line ends with the label a_nameLabel, such as "  FN:", and the name of the block.
// a_blockName may be null.
void OsMemLogBlock(OsMemCaller a_caller, unsigned a_logFlag, const char* a_operation,
                   const OsMemBlock& a_block, const OsMemCounters& a_counters,
                   const char* a_nameLabel, const char* a_blockName);
// Returns how many bytes of a block the caller can use.
size_t OsMemGetUsableSize(const OsMemBlock& a_block);
bool OsMemSetFileLock(int a_file, short a_lockType); // a_lockType: F_WRLCK or F_UNLCK
// Logs the source file and line of a call that has failed.
void OsMemLogErrorLocation(OsMemCaller a_caller, unsigned a_logFlag = OS_LOGFLAG_SEVERE);

// A pointer that was added with COsMem::GlobalSet.
struct OsMemGlobal {
    std::string name;
    void* value;
    void (*release)(void*);
};

class COsMemImpl {
public:
    static constexpr const char* ms_noImplMessage = "mem>>> m_posmemimpl is null...";

    explicit COsMemImpl(EOSMEMMETHOD a_method) : m_method(a_method) {}

    void* Alloc(size_t a_size, OsMemCaller a_caller, unsigned a_flag, const char* a_name);
    void Free(const void* a_block, OsMemCaller a_caller, unsigned a_flag);
    void FreeHeap(void* a_block, OsMemCaller a_caller); // also blocks that aren't in the table
    EOSSTS AddExternal(const void* a_address, size_t a_size);

    EOSSTS RegisterNotOwnerFunctions(void* (*a_alloc)(unsigned), void (*a_free)(void*),
                                     void* (*a_lock)(void*), void (*a_unlock)(void*));
    void FreeNotOwner(const void* a_block, OsMemCaller a_caller, unsigned a_flag);
    void* Lock(void* a_handle);
    void Unlock(void* a_handle);

    void* ThreadSafeAlloc(const char* a_name, uint64_t a_bytes, OsMemCaller a_caller,
                          unsigned a_flag);
    void ThreadSafeFree(const char* a_name, OsMemCaller a_caller, unsigned a_flag);

    void GlobalStart();
    bool GlobalSet(const char* a_name, void* a_value, void (*a_release)(void*));
    void* GlobalGet(const char* a_name);
    void GlobalStop();

    void* SharedAlloc(EOSSHAREDALLOC a_openMode, const char* a_path, size_t a_size, size_t a_offset,
                      size_t a_mappedSize, EOSSHAREDLOCK a_lock, int a_options,
                      OsMemCaller a_caller);
    void* SharedRemap(const void* a_address, size_t a_offset, size_t a_size, OsMemCaller a_caller,
                      int64_t a_length);
    EOSSTS SharedLock(const void* a_address, OsMemCaller a_caller);
    EOSSTS SharedTestLock(const void* a_address, OsMemCaller a_caller);
    EOSSTS SharedUnlock(const void* a_address, OsMemCaller a_caller);
    EOSSTS FlushSharedBlock(const void* a_address, bool a_invalidatesOtherMappings);
    EOSSHAREDMODE SetSharedMode(EOSSHAREDMODE a_mode, bool a_isLogged);
    // Copies the properties of a block to *a_settings. Pass either the block's address or its path,
    // and null for the other argument.
    EOSSTS GetSettings(const void* a_address, const char* a_path, OsMemSettings* a_settings,
                       bool a_isQuiet);
    EOSSTS SetAccess(const void* a_address, EOSMEMACCESS a_access);

    void Dump(const void* a_block, unsigned a_flag);
    void DumpSystem(const char* a_fileName);

private:
    void* Create(size_t a_size, OsMemCaller a_caller, unsigned a_flag, const char* a_name,
                 std::unique_ptr<OsMemExtraData> a_details);

    // Moves a_block to the table. If there isn't enough memory, returns false and doesn't change
    // a_block. *a_counters receives the new statistics; a_counters may be null.
    bool Add(OsMemBlock& a_block, OsMemCounters* a_counters);
    // Moves a block from the table to *a_block. Returns false if the block isn't in the table.
    // *a_counters receives the new statistics; a_counters may be null.
    bool RemoveFromTable(const void* a_address, OsMemBlock* a_block, OsMemCounters* a_counters);
    // Searches the blocks that ThreadSafeAlloc has created. Selects a block whose thread has ended,
    // or whose OsMemExtraData::name starts with a_keyPrefix. Moves this block from the table to
    // *a_removedBlock. Returns false if there is no such block. An empty a_keyPrefix matches no
    // block.
    bool RemoveFreeableBlockFromTable(const std::string& a_keyPrefix, OsMemBlock* a_removedBlock,
                                      OsMemCounters* a_counters);
    // Like RemoveFromTable, but for callers that have locked m_lock.
    bool RemoveFromTableLocked(const void* a_address, OsMemBlock* a_block,
                               OsMemCounters* a_counters) OS_REQUIRES(m_lock);
    // Returns the block with this address, or null if it isn't in the table.
    OsMemBlock* Find(const void* a_address) OS_REQUIRES(m_lock);
    // Returns the block with this address if SharedAlloc has created it. Otherwise returns null,
    // and *a_errorMessage receives a message for the log.
    OsMemBlock* FindSharedBlock(const void* a_address, const char** a_errorMessage)
        OS_REQUIRES(m_lock);
    OsMemSettings GetProperties(const OsMemBlock& a_block) const OS_REQUIRES(m_lock);

    void* AllocateMemory(size_t a_size, unsigned a_memoryFlags, OsMemBlock* a_block);
    void ReleaseBlock(OsMemBlock& a_block, OsMemCaller a_caller);
    // Logs a block that has been removed from the table. Also releases the block, unless a_logFlags
    // contains OS_LOGFLAG_FOREIGN. Call this function without m_lock.
    void LogAndReleaseBlock(OsMemBlock& a_block, const OsMemCounters& a_counters,
                            OsMemCaller a_caller, unsigned a_logFlags);

    void InitializeSharedMemoryMode();
    bool MapSharedBlock(OsMemBlock& a_block, EOSSHAREDALLOC a_openMode, size_t a_mappedOffset,
                        size_t a_mappedSize, int a_sharedOptions);
    void UnmapSharedBlock(OsMemBlock& a_block);
    template <class Change>
    EOSSTS ChangeSharedFileLock(const void* a_address, OsMemCaller a_caller, Change a_change);
    void LogFailedAllocation(OsMemCaller a_caller); // after a failed allocation: logs all blocks

    const EOSMEMMETHOD m_method;

    OsMutex m_lock;
    OsMemIndex m_index OS_GUARDED_BY(m_lock);
    std::vector<OsMemBlock> m_blocks OS_GUARDED_BY(m_lock);
    std::vector<uint32_t> m_freeRows OS_GUARDED_BY(m_lock); // free rows in m_blocks
    // For finding blocks by OsMemExtraData::name. The numbers are indexes into m_blocks.
    std::multimap<std::string, uint32_t, std::less<>> m_namedRows OS_GUARDED_BY(m_lock);
    OsMemCounters m_counters OS_GUARDED_BY(m_lock);
    bool m_isLeakLogged OS_GUARDED_BY(m_lock) = false;   // a possible memory leak was logged
    bool m_acceptsGlobals OS_GUARDED_BY(m_lock) = false; // GlobalStart was called
    std::vector<OsMemGlobal> m_globals OS_GUARDED_BY(m_lock);

    std::atomic<EOSSHAREDMODE> m_sharedMode{OS_SHAREDMODE_UNDEFINED};

    // The memory functions that another module has registered, or null. They need no lock, because
    // they are registered before any memory is exchanged with the module.
    void* (*m_moduleAlloc)(unsigned) = nullptr;
    void (*m_moduleFree)(void*) = nullptr;
    void* (*m_moduleLock)(void*) = nullptr;
    void (*m_moduleUnlock)(void*) = nullptr;
};
