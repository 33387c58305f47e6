// The functions of COsMem, which call the functions of COsMemImpl. Also the functions that allocate
// and free memory with the global object g_posmem.

#include <unistd.h>

#include "os/base/memory/os_cosmemimpl.h"
#include "os/base/os_object.h"

// Gives the process one memory manager, reached through g_posmem, and passes its calls on to the
// object in m_impl, which keeps the blocks and their lock. OsMemAllocAt, for example, takes a
// reference to the global object and runs Alloc on it; from there OsCallImpl calls
// COsMemImpl::Alloc, with the caller's file and line packed into an OsMemCaller. The constructor
// puts an object into g_posmem and the destructor takes it out. While g_posmem is empty,
// OsMemAllocAt returns null, but OsMemTakeHeap and OsMemGiveHeap go on working with the C heap.
OS_GLOBAL_DEFINE(COsMem, g_posmem)

void* OsMemAllocAt(const char* a_file, int a_line, size_t a_size, const char* a_name)
{
    const OsGlobal<COsMem>::Reference memory(g_posmem);
    return memory ? memory->Alloc(a_size, a_file, a_line, OS_LOGFLAG_MEMORY, true, a_name)
                  : nullptr;
}

void OsMemFreeAt(const char* a_file, int a_line, const void* a_block)
{
    const OsGlobal<COsMem>::Reference memory(g_posmem);
    // A null block ends here and doesn't reach COsMem::Free.
    if (a_block != nullptr && memory) {
        memory->Free(a_block, a_file, a_line);
    }
}

// Unlike OsMemAllocAt, this also works without a COsMem object, through calloc. That fallback
// clears the memory even if a_isCleared is false, so callers who pass false can't rely on the
// content either way.
void* OsMemTakeHeap(const char* a_file, int a_line, size_t a_size, const char* a_name,
                    bool a_isCleared)
{
    const unsigned flag = OS_LOGFLAG_MEMORY | (a_isCleared ? 0 : g_osMemUncleared);
    const OsGlobal<COsMem>::Reference memory(g_posmem);
    return memory ? memory->Alloc(a_size, a_file, a_line, flag, true, a_name)
                  : std::calloc(1, a_size);
}

void OsMemGiveHeap(const char* a_file, int a_line, void* a_block)
{
    // A block from the calloc fallback of OsMemTakeHeap can arrive here after a COsMem object has
    // been created. It then goes to FreeHeap, which is declared to accept blocks that aren't in
    // the table.
    if (const OsGlobal<COsMem>::Reference memory(g_posmem); memory) {
        memory->FreeHeap(a_block, a_file, a_line);
    } else {
        std::free(a_block);
    }
}

COsMem::COsMem(EOSMEMMETHOD a_method, int)
{
    // The ownership of the new object passes from the result of OS_NEW to m_impl, so the
    // destructor needs no delete.
    m_impl.reset(OS_NEW(COsMemImpl, a_method).release());
    g_posmem = this;
}

COsMem::~COsMem()
{
    OS_LOG_DEBUG("mem>>> addr:%p delete-object", static_cast<void*>(m_impl.get()));
    // Each constructor overwrites g_posmem: if A is created and then B, it refers to B. Destroying
    // A must leave it alone, or the OsMem functions could no longer reach B. The member m_impl is
    // destroyed only after this body, so the implementation still exists while the global is
    // cleared.
    if (g_posmem == this) {
        g_posmem = nullptr;
    }
}

void* COsMem::Alloc(size_t a_size, const char* a_file, int a_line, unsigned a_flag, bool,
                    const char* a_name)
{
    return OsCallImpl(m_impl, &COsMemImpl::Alloc, a_size, OsMemCaller{a_file, a_line}, a_flag,
                      a_name);
}

void COsMem::Free(const void* a_block, const char* a_file, long a_line, unsigned a_flag, bool)
{
    // The cast is needed because OsMemCaller stores the line as an int, and initialization with
    // braces doesn't allow the narrowing from long.
    OsCallImpl(m_impl, &COsMemImpl::Free, a_block, OsMemCaller{a_file, static_cast<int>(a_line)},
               a_flag);
}

void COsMem::FreeHeap(void* a_block, const char* a_file, int a_line)
{
    OsCallImpl(m_impl, &COsMemImpl::FreeHeap, a_block, OsMemCaller{a_file, a_line});
}

EOSSTS COsMem::RegisterNotOwnerFunctions(void* (*a_alloc)(unsigned), void (*a_free)(void*),
                                         void* (*a_lock)(void*), void (*a_unlock)(void*))
{
    return OsCallImpl(m_impl, &COsMemImpl::RegisterNotOwnerFunctions, a_alloc, a_free, a_lock,
                      a_unlock);
}

void* COsMem::AllocNotOwner(size_t a_size, const char* a_file, int a_line, unsigned a_flag,
                            bool a_lock, const char* a_name)
{
    // COsMemImpl has no separate function for this. The flags pass through unchanged, so nothing
    // here marks the block as belonging to another module; FreeNotOwner, in contrast, has its own
    // implementation.
    return Alloc(a_size, a_file, a_line, a_flag, a_lock, a_name);
}

void COsMem::FreeNotOwner(const void* a_block, const char* a_file, long a_line, unsigned a_flag,
                          bool)
{
    OsCallImpl(m_impl, &COsMemImpl::FreeNotOwner, a_block,
               OsMemCaller{a_file, static_cast<int>(a_line)}, a_flag);
}

void* COsMem::Lock(void* a_handle) { return OsCallImpl(m_impl, &COsMemImpl::Lock, a_handle); }
void COsMem::Unlock(void* a_handle) { OsCallImpl(m_impl, &COsMemImpl::Unlock, a_handle); }

void* COsMem::ThreadSafeAlloc(const char* a_name, uint64_t a_bytes, const char* a_file, int a_line,
                              unsigned a_flag)
{
    return OsCallImpl(m_impl, &COsMemImpl::ThreadSafeAlloc, a_name, a_bytes,
                      OsMemCaller{a_file, a_line}, a_flag);
}

void COsMem::ThreadSafeFree(const char* a_name, const char* a_file, int a_line, unsigned a_flag)
{
    OsCallImpl(m_impl, &COsMemImpl::ThreadSafeFree, a_name, OsMemCaller{a_file, a_line}, a_flag);
}

void COsMem::GlobalStart() { OsCallImpl(m_impl, &COsMemImpl::GlobalStart); }
void COsMem::GlobalStop() { OsCallImpl(m_impl, &COsMemImpl::GlobalStop); }
void* COsMem::GlobalGet(const char* a_name)
{
    return OsCallImpl(m_impl, &COsMemImpl::GlobalGet, a_name);
}
bool COsMem::GlobalSet(const char* a_name, void* a_value, void (*a_release)(void*))
{
    return OsCallImpl(m_impl, &COsMemImpl::GlobalSet, a_name, a_value, a_release);
}

void* COsMem::SharedAlloc(EOSSHAREDALLOC a_openMode, const char* a_path, size_t a_size,
                          size_t a_offset, size_t a_mappedSize, EOSSHAREDLOCK a_lock, int a_options,
                          const char* a_file, int a_line)
{
    return OsCallImpl(m_impl, &COsMemImpl::SharedAlloc, a_openMode, a_path, a_size, a_offset,
                      a_mappedSize, a_lock, a_options, OsMemCaller{a_file, a_line});
}

void* COsMem::SharedRemap(const void* a_address, size_t a_offset, size_t a_size, const char* a_file,
                          int a_line, EOSSHAREDLOCK, int64_t a_length)
{
    return OsCallImpl(m_impl, &COsMemImpl::SharedRemap, a_address, a_offset, a_size,
                      OsMemCaller{a_file, a_line}, a_length);
}

EOSSTS COsMem::SharedLock(const void* a_address, const char* a_file, int a_line)
{
    return OsCallImpl(m_impl, &COsMemImpl::SharedLock, a_address, OsMemCaller{a_file, a_line});
}
EOSSTS COsMem::SharedTestLock(const void* a_address, const char* a_file, int a_line)
{
    return OsCallImpl(m_impl, &COsMemImpl::SharedTestLock, a_address, OsMemCaller{a_file, a_line});
}
EOSSTS COsMem::SharedUnlock(const void* a_address, const char* a_file, int a_line)
{
    return OsCallImpl(m_impl, &COsMemImpl::SharedUnlock, a_address, OsMemCaller{a_file, a_line});
}
EOSSTS COsMem::SharedSync(const void* a_address)
{
    // The argument true also invalidates other mappings of the file. This is the only difference
    // from SharedFlush.
    return OsCallImpl(m_impl, &COsMemImpl::FlushSharedBlock, a_address, true);
}
EOSSTS COsMem::SharedFlush(const void* a_address)
{
    return OsCallImpl(m_impl, &COsMemImpl::FlushSharedBlock, a_address, false);
}

EOSSHAREDMODE COsMem::SetSharedMode(EOSSHAREDMODE a_mode)
{
    return OsCallImpl(m_impl, &COsMemImpl::SetSharedMode, a_mode, true);
}
EOSSTS COsMem::SharedSetMode(EOSSHAREDMODE a_mode, const char*, int)
{
    OsCallImpl(m_impl, &COsMemImpl::SetSharedMode, a_mode, false);
    // The mode that the implementation returns is dropped. Success means only that there is an
    // implementation, not that a_mode was accepted.
    return m_impl == nullptr ? OS_STS_FAILED : OS_STS_SUCCESS;
}

// The pointer type selects the overload. An address of type char* would be taken as a path, so
// convert it to const void* first.
EOSSTS COsMem::GetSettings(const char* a_path, OsMemSettings* a_settings, int a_quiet)
{
    return OsCallImpl(m_impl, &COsMemImpl::GetSettings, nullptr, a_path, a_settings, a_quiet != 0);
}
EOSSTS COsMem::GetSettings(const void* a_address, OsMemSettings* a_settings, int a_quiet)
{
    return OsCallImpl(m_impl, &COsMemImpl::GetSettings, a_address, nullptr, a_settings,
                      a_quiet != 0);
}

EOSSTS COsMem::SetAccess(const void* a_address, EOSMEMACCESS a_access)
{
    return OsCallImpl(m_impl, &COsMemImpl::SetAccess, a_address, a_access);
}
EOSSTS COsMem::AddExternal(const void* a_address, size_t a_size)
{
    return OsCallImpl(m_impl, &COsMemImpl::AddExternal, a_address, a_size);
}

void COsMem::Dump(const void* a_block)
{
    // If a_block is null, the implementation logs every used row of the table.
    OsCallImpl(m_impl, &COsMemImpl::Dump, a_block, OS_LOGFLAG_DEBUG);
}
void COsMem::DumpSystem(const char* a_fileName)
{
    // A null or empty name becomes TavMem.txt, and the time goes before the last dot: at
    // 09:30:05.007 the file is TavMem_093005007.txt.
    OsCallImpl(m_impl, &COsMemImpl::DumpSystem, a_fileName);
}

int COsMem::Validate(const char* a_file, int a_line)
{
    constexpr unsigned validates = 0x200; // bit of the debug level that turns on this message
    // Tests a single bit, not the height of the level: 0x201 logs the message, but 0x400 doesn't.
    if ((OsLogLevel() & validates) != 0) {
        OS_LOG_AT(a_file, a_line, OS_LOGFLAG_DEBUG,
                  "mem>>> if validation worked, you'd see a message here...");
    }
    return 1;
}

// Allocates only a single byte instead of a_size bytes, because callers just need a pointer that
// isn't null.
void* COsMem::ReserveVirtualMemory(uint64_t a_size)
{
    // The size isn't used below, so without this check a size of 0 would also get a valid pointer.
    if (a_size == 0) {
        OS_LOG_SEVERE("a_u64Size is 0...");
        return nullptr;
    }
    // This byte isn't entered in the table of blocks, so release it with ReleaseVirtualMemory. The
    // result is still null if calloc fails.
    return std::calloc(1, 1);
}

void COsMem::ReleaseVirtualMemory(void* a_block) { std::free(a_block); }

uint64_t COsMem::GetPageSize()
{
    // The page size doesn't change while the process runs, so one sysconf call is enough. The
    // initialization of a static local variable is thread-safe.
    static const uint64_t size = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    return size;
}
