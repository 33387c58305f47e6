// The inside of COsMem: the index of all live blocks, and what each kind of block needs.

#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "os/base/os_cosmem.h"
#include "os/base/os_fd.h"
#include "os/process/os_cossync.h"

enum EOSMEMTYPE : uint32_t {
    OS_MEMTYPE_UNDEFINED = 0,
    OS_MEMTYPE_MALLOC = 1,
    OS_MEMTYPE_GLOBALALLOC = 2,
    OS_MEMTYPE_VIRTUAL = 3,
    OS_MEMTYPE_MEMORYMAP = 4,
    OS_MEMTYPE_EXTERNAL = 5,
    OS_MEMTYPE_DSM = 6,
    OS_MEMTYPE_LAST = 7,
};

// The caller's source and line, which every message about a block names.
struct OsMemPlace {
    const char* file;
    int line;
};

// What a plain block doesn't have.
struct OsMemDetails {
    std::string name; // of a thread's block, or the path of a shared one
    size_t offset = 0;
    size_t view = 0;
    unsigned flags = 0;
    OsFd file;
};

struct OsMemBlock {
    uint32_t slot = 0; // a number for people; used again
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

class COsMemImpl {
public:
    static constexpr const char* ms_missing = "mem>>> m_posmemimpl is null...";

    explicit COsMemImpl(EOSMEMMETHOD a_method) : m_method(a_method) {}

    void* Alloc(size_t a_size, OsMemPlace a_place, unsigned a_flag, const char* a_name);
    void Free(const void* a_block, OsMemPlace a_place, unsigned a_flag);

    EOSSTS RegisterNotOwnerFunctions(void* (*a_alloc)(unsigned), void (*a_free)(void*),
                                     void* (*a_lock)(void*), void (*a_unlock)(void*));
    void FreeNotOwner(const void* a_block, OsMemPlace a_place, unsigned a_flag);
    void* Lock(void* a_handle);
    void Unlock(void* a_handle);

private:
    using Blocks = std::unordered_map<const void*, OsMemBlock>;

    // The index. Add gives the counters as they stand with the new block.
    OsMemCounters Add(const void* a_address, EOSMEMTYPE a_type, size_t a_size);
    bool Take(const void* a_address, OsMemBlock* a_block, OsMemCounters* a_counters);

    void* Obtain(size_t a_size, unsigned a_flag, EOSMEMTYPE* a_type, size_t* a_recorded);
    void Release(void* a_address, OsMemBlock& a_block, OsMemPlace a_place);

    const EOSMEMMETHOD m_method;

    OsSpinWord m_lock; // guards the index and the counters
    Blocks m_blocks;
    std::vector<Blocks::node_type> m_spare; // used again: an entry costs no allocation
    OsMemCounters m_counters;
    bool m_saidMany = false;

    // The memory functions of a host module; set before it uses them.
    void* (*m_hostAlloc)(unsigned) = nullptr;
    void (*m_hostFree)(void*) = nullptr;
    void* (*m_hostLock)(void*) = nullptr;
    void (*m_hostUnlock)(void*) = nullptr;
};
