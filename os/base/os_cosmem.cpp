// COsMem: taking and releasing tracked blocks.

#include "os/base/os_cosmem.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <sys/mman.h>
#include <unistd.h>

#include "os/base/os_cosmemimpl.h"
#include "os/base/os_object.h"
#include "os/config/os_coscfg.h"

namespace {

constexpr size_t g_slack = 64;          // behind every heap block
constexpr size_t g_manyBlocks = 2048;   // more at a time look like a leak
constexpr unsigned g_kindBits = 0x7FFF; // of a flag, without the mark of foreign memory
constexpr char g_typeLetters[] = ".mgvfed";

size_t RoundToPages(size_t a_size)
{
    const size_t page = COsMem::GetPageSize();
    return (a_size + page - 1) / page * page;
}

void Trace(OsMemPlace a_place, unsigned a_flag, EOSMEMTYPE a_type, const char* a_mark,
           const void* a_address, size_t a_size, const OsMemCounters& a_counters,
           const char* a_name)
{
    if (g_poslog == nullptr || g_poslog->GetDebugLevel() == 0) {
        return;
    }
    g_poslog->Message(
        a_place.file, a_place.line, a_flag,
        "mem>>> %c%s AD:%p   SZ:%-9zu  AC:%-6u  FC:%-6u  CC:%-6u  CB:%-9llu  "
        "PB:%-9llu  FN:%s",
        g_typeLetters[a_type], a_mark, a_address, a_size, a_counters.allocated, a_counters.freed,
        a_counters.current, static_cast<unsigned long long>(a_counters.bytes),
        static_cast<unsigned long long>(a_counters.peak), a_name == nullptr ? "" : a_name);
}

void SayWhere(OsMemPlace a_place)
{
    OS_LOG_AT(a_place.file, a_place.line, OS_LOGFLAG_ERROR, "mem>>> The error occurred here...");
}

} // namespace

OsMemCounters COsMemImpl::Add(const void* a_address, EOSMEMTYPE a_type, size_t a_size)
{
    bool isMany = false;
    OsMemCounters counters;
    {
        std::lock_guard guard(m_lock);
        OsMemBlock* block = nullptr;
        if (m_spare.empty()) {
            block = &m_blocks[a_address];
            block->slot = static_cast<uint32_t>(m_blocks.size() - 1);
        } else {
            m_spare.back().key() = a_address;
            block = &m_blocks.insert(std::move(m_spare.back())).position->second;
            m_spare.pop_back();
        }
        block->type = a_type;
        block->size = a_size;
        m_counters.allocated++;
        m_counters.current++;
        m_counters.bytes += a_size;
        m_counters.peak = std::max(m_counters.peak, m_counters.bytes);
        counters = m_counters;
        isMany = m_blocks.size() > g_manyBlocks && !std::exchange(m_saidMany, true);
    }
    if (isMany) {
        OS_LOG_SEVERE("mem>>> No free slots...");
    }
    return counters;
}

bool COsMemImpl::Take(const void* a_address, OsMemBlock* a_block, OsMemCounters* a_counters)
{
    std::lock_guard guard(m_lock);
    Blocks::node_type node = m_blocks.extract(a_address);
    if (node.empty()) {
        return false;
    }
    const uint32_t slot = node.mapped().slot;
    *a_block = std::move(node.mapped());
    node.mapped().slot = slot;
    m_spare.push_back(std::move(node));
    m_counters.freed++;
    m_counters.current--;
    m_counters.bytes -= a_block->size;
    *a_counters = m_counters;
    return true;
}

void* COsMemImpl::Obtain(size_t a_size, unsigned a_flag, EOSMEMTYPE* a_type, size_t* a_recorded)
{
    if ((a_flag & OS_LOGFLAG_FOREIGN) != 0 && m_hostAlloc != nullptr) {
        *a_type = OS_MEMTYPE_DSM;
        *a_recorded = a_size;
        void* block = m_hostAlloc(static_cast<unsigned>(a_size));
        return block == nullptr ? nullptr : std::memset(block, 0, a_size);
    }
    if (a_size > SIZE_MAX / 2) {
        return nullptr;
    }
    if ((a_flag & g_kindBits) == OS_LOGFLAG_PAGES) {
        *a_type = OS_MEMTYPE_VIRTUAL;
        *a_recorded = RoundToPages(a_size);
        void* pages =
            mmap(nullptr, *a_recorded, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
        return pages == MAP_FAILED ? nullptr : pages;
    }
    if (m_method != OS_MEM_METHOD_MALLOC && m_method != OS_MEM_METHOD_GLOBALALLOC) {
        OS_LOG_SEVERE("mem>>> Unrecognized method...%d", m_method);
        return nullptr;
    }
    *a_type = static_cast<EOSMEMTYPE>(m_method);
    *a_recorded = a_size + g_slack;
    return std::calloc(1, *a_recorded);
}

void* COsMemImpl::Alloc(size_t a_size, OsMemPlace a_place, unsigned a_flag, const char* a_name)
{
    if (a_size == 0) {
        OS_LOG_ERROR("mem>>> a_sizetBytes is 0...");
        OS_LOG_AT(a_place.file, a_place.line, OS_LOGFLAG_SEVERE,
                  "mem>>> Error occurred here (we're going to keep going)...");
    }
    EOSMEMTYPE type = OS_MEMTYPE_UNDEFINED;
    size_t recorded = 0;
    void* block = Obtain(a_size, a_flag, &type, &recorded);
    if (block == nullptr) {
        OS_LOG_AT(a_place.file, a_place.line, OS_LOGFLAG_SEVERE, "mem>>> Error occurred here...");
        return nullptr;
    }
    Trace(a_place, a_flag & 0xFFFF, type, "+  ", block, recorded, Add(block, type, recorded),
          a_name);
    return block;
}

void COsMemImpl::Free(const void* a_block, OsMemPlace a_place, unsigned a_flag)
{
    if (a_block == nullptr) {
        OS_LOG_SEVERE("mem>>> Attempt to free a NULL value...");
        SayWhere(a_place);
        return;
    }
    OsMemBlock block;
    OsMemCounters counters;
    if (!Take(a_block, &block, &counters)) {
        OS_LOG_SEVERE("mem>>> Can't find managed item...%p", a_block);
        SayWhere(a_place);
        return;
    }
    Trace(a_place, a_flag & 0xFFF, block.type, "-  ", a_block, block.size, counters,
          block.details == nullptr ? "" : block.details->name.c_str());
    Release(const_cast<void*>(a_block), block, a_place);
}

void COsMemImpl::Release(void* a_address, OsMemBlock& a_block, OsMemPlace a_place)
{
    switch (a_block.type) {
    case OS_MEMTYPE_MALLOC:
    case OS_MEMTYPE_GLOBALALLOC:
        std::free(a_address);
        return;
    case OS_MEMTYPE_VIRTUAL:
        munmap(a_address, a_block.size);
        return;
    default:
        OS_LOG_SEVERE("mem>>> Unrecognized eosmemtype...%d", a_block.type);
        SayWhere(a_place);
    }
}

COsMem::COsMem(EOSMEMMETHOD a_method, int)
{
    g_posmem = this;
    m_impl.reset(OS_NEW(COsMemImpl, a_method).release());
}

COsMem::~COsMem() { g_posmem = nullptr; }

void* COsMem::Alloc(size_t a_size, const char* a_file, int a_line, unsigned a_flag, bool,
                    const char* a_name)
{
    return Forward(m_impl, &COsMemImpl::Alloc, a_size, OsMemPlace{a_file, a_line}, a_flag, a_name);
}

void COsMem::Free(const void* a_block, const char* a_file, long a_line, unsigned a_flag, bool)
{
    Forward(m_impl, &COsMemImpl::Free, a_block, OsMemPlace{a_file, static_cast<int>(a_line)},
            a_flag);
}

uint64_t COsMem::GetPageSize()
{
    static const uint64_t size = static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
    return size;
}
