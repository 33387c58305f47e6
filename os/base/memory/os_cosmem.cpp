// Allocates and frees the blocks of COsMem, and maintains the table of all blocks.

#include "os/base/memory/os_cosmem.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>
#include <sys/mman.h>

#include "os/base/memory/os_cosmemimpl.h"
#include "os/base/os_object.h"

namespace {

constexpr size_t s_paddingSize = 64;        // additional bytes at the end of each heap block
constexpr size_t s_leakWarningCount = 2048; // if more blocks exist, there is probably a memory leak
// Also drops g_osMemUncleared (0x10000), so a request that combines it with OS_LOGFLAG_PAGES still
// compares equal to OS_LOGFLAG_PAGES in AllocateMemory.
constexpr unsigned s_typeMask = 0x7FFF;     // all bits of EOSLOGFLAG except OS_LOGFLAG_FOREIGN

size_t RoundToPages(size_t a_size)
{
    const size_t page = COsMem::GetPageSize();
    // With 4096-byte pages, 4097 gives 2 pages, so 8192 bytes. 0 gives one page, because mmap
    // fails for a length of 0. The sum can't overflow, because AllocateMemory has already refused
    // sizes above SIZE_MAX / 2.
    return std::max<size_t>((a_size + page - 1) / page, 1) * page;
}

} // namespace

size_t OsMemGetUsableSize(const OsMemBlock& a_block)
{
    const bool isHeap = a_block.type == OS_MEMTYPE_MALLOC || a_block.type == OS_MEMTYPE_GLOBALALLOC;
    return isHeap ? a_block.size - s_paddingSize : a_block.size;
}

// On success the table takes over a_block, including its details. On failure a_block is unchanged,
// so Create can still release the memory through it. Create also reads the address and size after
// success, so moving an OsMemBlock must leave these values in place.
bool COsMemImpl::Add(OsMemBlock& a_block, OsMemCounters* a_counters)
{
    bool isMany = false;
    try {
        const OsGuard guard(m_lock);
        if (m_freeRows.empty()) {
            m_blocks.emplace_back();
            // Reserve memory now, so that freeing a block never allocates memory.
            m_freeRows.reserve(m_blocks.capacity());
            m_freeRows.push_back(static_cast<uint32_t>(m_blocks.size() - 1));
        }
        const uint32_t slot = m_freeRows.back();
        // The steps that may run out of memory come before pop_back. If emplace throws, the slot
        // is still in m_freeRows, and the index and the counters haven't changed.
        m_index.ReserveEntry();
        if (a_block.details != nullptr) {
            m_namedRows.emplace(a_block.details->name, slot);
        }
        m_freeRows.pop_back();
        m_index.Add(a_block.address, slot);
        m_counters.allocated++;
        m_counters.current++;
        m_counters.bytes += a_block.size;
        m_counters.peak = std::max(m_counters.peak, m_counters.bytes);
        m_blocks[slot] = std::move(a_block);
        if (a_counters != nullptr) {
            *a_counters = m_counters;
        }
        // std::exchange runs only when the count is above the limit, so the flag is set at the
        // first excess and the message appears once. It is logged below, after the guard has
        // released m_lock.
        isMany = m_index.GetCount() > s_leakWarningCount && !std::exchange(m_isLeakLogged, true);
    } catch (const std::bad_alloc&) {
        OsMemoryShortageDetector::RecordShortage();
        return false;
    }
    if (isMany) {
        OS_LOG_SEVERE("mem>>> No free slots...");
    }
    return true;
}

bool COsMemImpl::RemoveFromTable(const void* a_address, OsMemBlock* a_block,
                                 OsMemCounters* a_counters)
{
    const OsGuard guard(m_lock);
    return RemoveFromTableLocked(a_address, a_block, a_counters);
}

// The caller must hold m_lock. On success, *a_block owns the details and the caller must release
// the memory; this function only updates the table.
bool COsMemImpl::RemoveFromTableLocked(const void* a_address, OsMemBlock* a_block,
                                       OsMemCounters* a_counters)
{
    const uint32_t slot = m_index.Remove(a_address);
    if (slot == OsMemIndex::ms_notFound) {
        return false;
    }
    *a_block = std::move(m_blocks[slot]);
    m_blocks[slot].address = nullptr;
    // Needs no new memory, because Add has reserved room for as many free rows as m_blocks can
    // hold.
    m_freeRows.push_back(slot);
    if (a_block->details != nullptr) {
        // Several blocks can have the same name, so the entry is identified by its slot. Add has
        // created an entry for each block with details, so the search succeeds as long as the name
        // doesn't change while the block is in the table.
        const auto [begin, end] = m_namedRows.equal_range(a_block->details->name);
        m_namedRows.erase(
            std::find_if(begin, end, [&](auto& a_row) { return a_row.second == slot; }));
    }
    m_counters.freed++;
    m_counters.current--;
    m_counters.bytes -= a_block->size;
    if (a_counters != nullptr) {
        *a_counters = m_counters;
    }
    return true;
}

// Call this with m_lock held, and don't use the result after releasing the lock: another thread
// can then clear the row, or move all rows by adding a block.
OsMemBlock* COsMemImpl::Find(const void* a_address)
{
    const uint32_t slot = m_index.Find(a_address);
    return slot == OsMemIndex::ms_notFound ? nullptr : &m_blocks[slot];
}

// Allocates the memory for a block, and sets the type and size of *a_block. Returns null if there
// isn't enough memory.
void* COsMemImpl::AllocateMemory(size_t a_size, unsigned a_memoryFlags, OsMemBlock* a_block)
{
    const bool isForeign = (a_memoryFlags & OS_LOGFLAG_FOREIGN) != 0;
    // Leaves enough room for adding the padding or rounding up to pages without an overflow.
    if (a_size > SIZE_MAX / 2) {
        return nullptr;
    }
    if (isForeign && m_moduleAlloc != nullptr) {
        a_block->type = OS_MEMTYPE_DSM;
        a_block->size = a_size;
        // The module's function takes an unsigned. Without the check, a request for 4 GiB + 16
        // bytes would be cut to 16 bytes, and memset would write far beyond them.
        void* block = a_size > UINT_MAX ? nullptr : m_moduleAlloc(static_cast<unsigned>(a_size));
        return block == nullptr ? nullptr : std::memset(block, 0, a_size);
    }
    // Memory that another module will free (isForeign) can't come from mmap, because the module
    // releases it with free().
    if (!isForeign && (a_memoryFlags & s_typeMask) == OS_LOGFLAG_PAGES) {
        a_block->type = OS_MEMTYPE_VIRTUAL;
        a_block->size = RoundToPages(a_size);
        // The system fills anonymous pages with zeros, so g_osMemUncleared makes no difference
        // here. Because of MAP_SHARED, a child process created with fork shares the pages instead
        // of getting a copy.
        void* pages =
            mmap(nullptr, a_block->size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        return pages == MAP_FAILED ? nullptr : pages;
    }
    if (m_method != OS_MEM_METHOD_MALLOC && m_method != OS_MEM_METHOD_GLOBALALLOC) {
        OS_LOG_SEVERE("mem>>> Unrecognized method...%d", m_method);
        return nullptr;
    }
    // The cast relies on both enums using the same numbers for the two heap methods.
    // OsMemGetUsableSize and ReleaseBlock recognize heap blocks by this type.
    a_block->type = static_cast<EOSMEMTYPE>(m_method);
    // The stored size includes the padding: a request for 100 bytes is stored as 164, and
    // OsMemGetUsableSize returns 100 again. A request for 0 bytes still gets a block of 64.
    a_block->size = a_size + s_paddingSize;
    return (a_memoryFlags & g_osMemUncleared) != 0 ? std::malloc(a_block->size)
                                                   : std::calloc(1, a_block->size);
}

void* COsMemImpl::Create(size_t a_size, OsMemCaller a_caller, unsigned a_flag, const char* a_name,
                         std::unique_ptr<OsMemExtraData> a_details)
{
    if (a_size == 0) {
        OS_LOG_ERROR("mem>>> a_sizetBytes is 0...");
        OS_LOG_AT(a_caller.file, a_caller.line, OS_LOGFLAG_SEVERE,
                  "mem>>> Error occurred here (we're going to keep going)...");
    }
    OsMemBlock block;
    block.address = AllocateMemory(a_size, a_flag, &block);
    block.details = std::move(a_details);
    if (block.address == nullptr) {
        OsMemoryShortageDetector::RecordShortage();
        LogFailedAllocation(a_caller);
        return nullptr;
    }
    const bool isTraced = OsMemIsLoggingEnabled();
    OsMemCounters counters;
    if (!Add(block, isTraced ? &counters : nullptr)) {
        OS_LOG_SEVERE("mem>>> memory manager failed to allocate...");
        // The block isn't in the table, so nothing else could free it later.
        ReleaseBlock(block, a_caller);
        return nullptr;
    }
    void* const address = const_cast<void*>(block.address);
    if (isTraced) {
        // The mask keeps g_osMemUncleared, which isn't a log flag, out of the log call.
        OsMemLogBlock(a_caller, a_flag & 0xFFFF, "+", block, counters, "  FN:", a_name);
    }
    // A block with OS_LOGFLAG_FOREIGN belongs to another module from now on. Remove it from the
    // table.
    if ((a_flag & OS_LOGFLAG_FOREIGN) != 0) {
        // Adding the block and removing it at once counts it as both allocated and freed, and
        // leaves the current number of blocks and bytes as before. The memory itself isn't
        // released.
        RemoveFromTable(address, &block, &counters);
        if (isTraced) {
            OsMemLogBlock(a_caller, a_flag & 0xFFFF, "-*", block, counters, "  FN:", a_name);
        }
    }
    return address;
}

void* COsMemImpl::Alloc(size_t a_size, OsMemCaller a_caller, unsigned a_flag, const char* a_name)
{
    return Create(a_size, a_caller, a_flag, a_name, nullptr);
}

void COsMemImpl::Free(const void* a_block, OsMemCaller a_caller, unsigned a_flag)
{
    if (a_block == nullptr) {
        OS_LOG_SEVERE("mem>>> Attempt to free a NULL value...");
        OsMemLogErrorLocation(a_caller, OS_LOGFLAG_ERROR);
        return;
    }
    // Without registered module functions, foreign memory comes from the heap, and Create has
    // already removed it from the table. A lookup would fail, so the memory goes straight to
    // free().
    if ((a_flag & OS_LOGFLAG_FOREIGN) != 0 && m_moduleFree == nullptr) {
        OS_LOG_DEBUG("mem>>> freeing value given to us by another DLL...%p", a_block);
        std::free(const_cast<void*>(a_block));
        return;
    }
    OsMemBlock block;
    OsMemCounters counters;
    // The block must leave the table before its memory is released. Otherwise another thread could
    // get the same address from the system and add it while the old row still exists. An address
    // that isn't in the table is only logged, never passed to free().
    if (!RemoveFromTable(a_block, &block, OsMemIsLoggingEnabled() ? &counters : nullptr)) {
        OS_LOG_SEVERE("mem>>> Can't find managed item...%p", a_block);
        OsMemLogErrorLocation(a_caller, OS_LOGFLAG_ERROR);
        return;
    }
    LogAndReleaseBlock(block, counters, a_caller, a_flag);
}

// Unlike Free, treats an address that isn't in the table as ordinary malloc memory and not as an
// error.
void COsMemImpl::FreeHeap(void* a_block, OsMemCaller a_caller)
{
    OsMemBlock block;
    OsMemCounters counters;
    if (RemoveFromTable(a_block, &block, OsMemIsLoggingEnabled() ? &counters : nullptr)) {
        LogAndReleaseBlock(block, counters, a_caller, OS_LOGFLAG_MEMORY);
    } else {
        std::free(a_block);
    }
}

void COsMemImpl::LogAndReleaseBlock(OsMemBlock& a_block, const OsMemCounters& a_counters,
                                    OsMemCaller a_caller, unsigned a_logFlags)
{
    const bool isForeign = (a_logFlags & OS_LOGFLAG_FOREIGN) != 0;
    if (OsMemIsLoggingEnabled()) {
        OsMemLogBlock(a_caller, a_logFlags & 0xFFF, isForeign ? "-**" : "-", a_block, a_counters,
                      "  FN:", a_block.details == nullptr ? "" : a_block.details->name.c_str());
    }
    // A block freed with OS_LOGFLAG_FOREIGN is only logged and forgotten here; its memory stays
    // allocated.
    if (!isForeign) {
        ReleaseBlock(a_block, a_caller);
    }
}

// Expects a block that is not, or no longer, in the table. The type decides how the memory is
// released, so it must match the way the memory was obtained.
void COsMemImpl::ReleaseBlock(OsMemBlock& a_block, OsMemCaller a_caller)
{
    void* const address = const_cast<void*>(a_block.address);
    switch (a_block.type) {
    case OS_MEMTYPE_MALLOC:
    case OS_MEMTYPE_GLOBALALLOC:
        std::free(address);
        break;
    case OS_MEMTYPE_VIRTUAL:
        // The size is the one that AllocateMemory has rounded to complete pages, so the whole
        // mapping is removed.
        munmap(address, a_block.size);
        break;
    case OS_MEMTYPE_MEMORYMAP:
        UnmapSharedBlock(a_block);
        break;
    // The code that called AddExternal still owns this memory.
    case OS_MEMTYPE_EXTERNAL:
        break;
    case OS_MEMTYPE_DSM:
        if (m_moduleFree != nullptr) {
            m_moduleFree(address);
        } else {
            OS_LOG_SEVERE("m_pfnfree is null...");
        }
        break;
    default:
        OS_LOG_SEVERE("mem>>> Unrecognized eosmemtype...%d", a_block.type);
        OsMemLogErrorLocation(a_caller, OS_LOGFLAG_ERROR);
    }
}

EOSSTS COsMemImpl::AddExternal(const void* a_address, size_t a_size)
{
    OsMemBlock block;
    block.address = a_address;
    block.type = OS_MEMTYPE_EXTERNAL;
    block.size = a_size;
    OsMemCounters counters;
    // The null check comes first, so that null never gets into the table. The size of an external
    // block counts in the byte totals like that of any other block.
    if (a_address == nullptr || !Add(block, &counters)) {
        OS_LOG_SEVERE("mem>>> Manage failed...<%p>", a_address);
        return OS_STS_FAILED;
    }
    if (OsMemIsLoggingEnabled()) {
        OsMemLogBlock({OS_SOURCE, __LINE__}, OS_LOGFLAG_PAGES, "+", block, counters, "", "");
    }
    return OS_STS_SUCCESS;
}

// Only blocks that consist of complete pages can be protected. The function fails for heap blocks,
// because their pages also contain other blocks.
EOSSTS COsMemImpl::SetAccess(const void* a_address, EOSMEMACCESS a_access)
{
    if (a_access != OS_MEM_ACCESS_READONLY && a_access != OS_MEM_ACCESS_READWRITE) {
        OS_LOG_SEVERE("mem>>> Unrecognized a_eosmemaccess...%d", a_access);
        return OS_STS_FAILED;
    }
    void* pages = const_cast<void*>(a_address);
    size_t size = 0;
    // Keeps this value if the address isn't in the table, which is how the code below recognizes
    // an unknown block.
    EOSMEMTYPE type = OS_MEMTYPE_UNDEFINED;
    {
        // Copies what is needed while the lock is held, because the row may change afterwards.
        // mprotect runs without the lock, so the caller must not free or remap the block during
        // this call.
        const OsGuard guard(m_lock);
        if (const OsMemBlock* block = Find(a_address)) {
            type = block->type;
            size = block->size;
            if (type == OS_MEMTYPE_MEMORYMAP) {
                // mprotect needs an address at the start of a page. The address of a shared block
                // may lie inside a page, so the mapped window is used instead of the block's own
                // address and size.
                pages = block->details->window.pages;
                size = block->details->window.mapped;
            }
        }
    }
    if (type == OS_MEMTYPE_UNDEFINED) {
        OS_LOG_SEVERE("mem>>> SetAccess on unmanaged handle...");
        return OS_STS_FAILED;
    }
    if (type != OS_MEMTYPE_VIRTUAL && type != OS_MEMTYPE_MEMORYMAP) {
        OS_LOG_SEVERE("mem>>> Unrecognized memtype...%d", type);
        return OS_STS_FAILED;
    }
    // Affects complete pages: with 4096-byte pages, a block requested with 5000 bytes has a stored
    // size of 8192, and both pages change.
    if (mprotect(pages, size,
                 a_access == OS_MEM_ACCESS_READONLY ? PROT_READ : PROT_READ | PROT_WRITE) != 0) {
        OS_LOG_SEVERE("mem>>> mprotect failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
