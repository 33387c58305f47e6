// COsLnkImpl, the implementation of COsLnk: a doubly linked list whose nodes are allocated in
// pools.

#include "os/base/os_coslnk.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <pthread.h>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_cosspin.h"
#include "os/base/text/os_strgive.h"

int OsLnkCompareCallback(const void* a_first, const void* a_second, unsigned a_size)
{
    if (a_first == nullptr || a_second == nullptr) {
        return -999;
    }
    const int order = std::memcmp(a_first, a_second, a_size);
    return (order > 0) - (order < 0);
}

class COsLnkImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_poslnkimpl is null...";

    COsLnkImpl(unsigned a_elementSize, unsigned a_poolSize, COsLnk::Compare a_compare);
    ~COsLnkImpl();

    bool Add(const void* a_data, const void* a_after, bool a_newHead);
    void* AddAndLock(const void* a_data, const void* a_after, bool a_lock, bool a_newHead);
    void* GetFirstAndLock(const char* a_function, const char* a_file, int a_line, bool a_lock,
                          bool a_warn);
    void* GetNext(const void* a_element) const;
    void* FindAndLock(const char* a_function, const char* a_file, int a_line, const void* a_key);
    void Remove(const void* a_key, bool a_all, bool a_lock);
    void Unlock();
    bool IsEmpty();

private:
    // The header in front of each record. It is aligned so that a record of any type can follow.
    struct alignas(std::max_align_t) Node {
        Node* next;     // null in a free node
        Node* previous; // in a free node: the next free node of the pool
        bool inUse;
    };
    struct Pool {
        OsBuffer<unsigned char> memory;
        Node* free = nullptr;
        unsigned usedCount = 0;
    };

    static void* GetRecord(Node* a_node) { return a_node == nullptr ? nullptr : a_node + 1; }

    bool AddPool();
    void ResetPool(Pool& a_pool);
    Node* AllocateNode();
    void ReleaseNode(Node* a_node);
    void Link(Node* a_node, Node* a_previous);
    void Unlink(Node* a_node);
    Pool* FindPool(const void* a_address);
    Node* FindNodeByRecord(const void* a_record);
    Node* FindNodeByKey(const void* a_key) const;

    const unsigned m_elementSize;
    const unsigned m_poolSize;
    const size_t m_nodeSize;
    const COsLnk::Compare m_compare;

    OsRawSpinLock m_lock; // protects all members below; callers may keep it locked between calls
    std::vector<Pool> m_pools;
    size_t m_freeNodeCount = 0; // number of free nodes in all pools
    Node* m_first = nullptr;
    Node* m_last = nullptr;

    // The caller of GetFirstAndLock or FindAndLock that has locked m_lock. Only for use in a
    // debugger, to find a missing Unlock.
    struct LockHolder {
        const char* function;
        const char* file;
        int line;
        pthread_t thread;
    };
    LockHolder m_lockedBy = {};
};

COsLnkImpl::COsLnkImpl(unsigned a_elementSize, unsigned a_poolSize, COsLnk::Compare a_compare)
    : m_elementSize(a_elementSize), m_poolSize(a_poolSize),
      m_nodeSize(sizeof(Node) +
                 (a_elementSize + alignof(Node) - 1) / alignof(Node) * alignof(Node)),
      m_compare(a_compare == nullptr ? OsLnkCompareCallback : a_compare)
{
    if (m_elementSize == 0 || m_poolSize == 0) {
        OS_LOG_SEVERE("size is == 0, or chunk is < 32, or we didn't get a compare function...");
    }
}

COsLnkImpl::~COsLnkImpl()
{
    const std::lock_guard guard(m_lock);
    m_pools.clear();
}

bool COsLnkImpl::Add(const void* a_data, const void* a_after, bool a_newHead)
{
    const auto add = [&] { return AddAndLock(a_data, a_after, true, a_newHead) != nullptr; };
    const bool added = OsCatchExceptions(add, false); // an exception must not leave the list locked
    Unlock();
    return added;
}

void* COsLnkImpl::AddAndLock(const void* a_data, const void* a_after, bool a_lock, bool a_newHead)
{
    if (a_after != nullptr || a_newHead) {
        if (!m_lock.IsHeld()) {
            OS_LOG_ERROR("AddAndLock: a_pvAfterItem or a_blNewHead set on an unlocked list!!!");
        }
    } else if (a_lock) {
        m_lock.lock();
    }
    // The new record is inserted after the record a_after. Search for a_after before AllocateNode:
    // if a_after has been removed, AllocateNode may reuse its memory for the new record.
    Node* const after = FindNodeByRecord(a_after);
    Node* const node = AllocateNode();
    if (node == nullptr) {
        return nullptr;
    }
    if (a_data == nullptr) {
        std::memset(GetRecord(node), 0, m_elementSize);
    } else {
        std::memcpy(GetRecord(node), a_data, m_elementSize);
    }
    Link(node, a_newHead ? nullptr : after != nullptr ? after : m_last);
    return GetRecord(node);
}

void* COsLnkImpl::GetFirstAndLock(const char* a_function, const char* a_file, int a_line,
                                  bool a_lock, bool a_warn)
{
    const char* const function = OsStrOrDefault(a_function);
    const char* const file = OsStrOrDefault(a_file);
    if (*function == '\0' || *file == '\0' || a_line == 0) {
        OS_LOG_ERROR("null argument...<%s> <%s> %d", function, file, a_line);
        return nullptr;
    }
    if (a_lock) {
        m_lock.lock();
    } else if (a_warn && !m_lock.IsHeld()) {
        OS_LOG_ERROR("somebody forgot to lock...<%s> <%s> %d", function, file, a_line);
    }
    m_lockedBy = {function, file, a_line, pthread_self()};
    return GetRecord(m_first);
}

void* COsLnkImpl::GetNext(const void* a_element) const
{
    return a_element == nullptr ? nullptr
                                : GetRecord((static_cast<const Node*>(a_element) - 1)->next);
}

void* COsLnkImpl::FindAndLock(const char* a_function, const char* a_file, int a_line,
                              const void* a_key)
{
    m_lock.lock();
    Node* const node = FindNodeByKey(a_key);
    if (node == nullptr) {
        m_lock.unlock();
        return nullptr;
    }
    m_lockedBy = {a_function, a_file, a_line, pthread_self()};
    return GetRecord(node);
}

void COsLnkImpl::Remove(const void* a_key, bool a_all, bool a_lock)
{
    std::unique_lock guard(m_lock, std::defer_lock);
    if (a_lock) {
        guard.lock();
    }
    if (a_all) {
        m_first = m_last = nullptr;
        m_freeNodeCount = 0;
        for (Pool& pool : m_pools) {
            ResetPool(pool);
        }
        return;
    }
    Node* node = FindNodeByRecord(a_key);
    if (node == nullptr) {
        node = FindNodeByKey(a_key);
    }
    if (node != nullptr) {
        Unlink(node);
        ReleaseNode(node);
    }
}

// Does nothing if the list isn't locked. Callers call Unlock after each GetFirstAndLock, even if
// GetFirstAndLock has rejected its arguments and hasn't locked the list.
void COsLnkImpl::Unlock()
{
    if (m_lock.IsHeld()) {
        m_lockedBy = {};
        m_lock.unlock();
    }
}

bool COsLnkImpl::IsEmpty()
{
    const std::lock_guard guard(m_lock);
    return m_first == nullptr;
}

bool COsLnkImpl::AddPool()
{
    if (m_elementSize == 0 || m_poolSize == 0) {
        return false;
    }
    Pool pool;
    if (!pool.memory.Alloc(m_nodeSize * m_poolSize, OS_SOURCE, __LINE__)) {
        OS_LOG_SEVERE("OsMemAlloc failed...");
        return false;
    }
    m_pools.push_back(std::move(pool));
    ResetPool(m_pools.back());
    return true;
}

void COsLnkImpl::ResetPool(Pool& a_pool)
{
    a_pool.usedCount = 0;
    a_pool.free = nullptr;
    for (unsigned i = m_poolSize; i-- > 0;) {
        Node* const node = reinterpret_cast<Node*>(a_pool.memory.Get() + i * m_nodeSize);
        *node = {nullptr, a_pool.free, false};
        a_pool.free = node;
    }
    m_freeNodeCount += m_poolSize;
}

COsLnkImpl::Node* COsLnkImpl::AllocateNode()
{
    if (m_freeNodeCount == 0 && !AddPool()) {
        return nullptr;
    }
    // Search from the last pool, because a list that only grows has its free nodes there.
    const auto pool = std::find_if(m_pools.rbegin(), m_pools.rend(),
                                   [](const Pool& a_pool) { return a_pool.free != nullptr; });
    Node* const node = pool->free;
    pool->free = node->previous;
    pool->usedCount++;
    m_freeNodeCount--;
    node->inUse = true;
    return node;
}

// Returns a node to its pool. If many nodes are free, also looks for an unused pool and frees it.
void COsLnkImpl::ReleaseNode(Node* a_node)
{
    Pool* const pool = FindPool(a_node);
    *a_node = {nullptr, pool->free, false};
    pool->free = a_node;
    pool->usedCount--;
    m_freeNodeCount++;
    if (m_pools.size() > 1 && m_freeNodeCount > m_poolSize + size_t{2}) {
        const auto empty = std::find_if(m_pools.begin(), m_pools.end(),
                                        [](const Pool& a_pool) { return a_pool.usedCount == 0; });
        if (empty != m_pools.end()) {
            m_pools.erase(empty);
            m_freeNodeCount -= m_poolSize;
        }
    }
}

// Inserts a node after a_previous, or at the front if a_previous is null.
void COsLnkImpl::Link(Node* a_node, Node* a_previous)
{
    Node*& place = a_previous == nullptr ? m_first : a_previous->next;
    a_node->previous = a_previous;
    a_node->next = place;
    (place == nullptr ? m_last : place->previous) = a_node;
    place = a_node;
}

void COsLnkImpl::Unlink(Node* a_node)
{
    (a_node->previous == nullptr ? m_first : a_node->previous->next) = a_node->next;
    (a_node->next == nullptr ? m_last : a_node->next->previous) = a_node->previous;
}

COsLnkImpl::Pool* COsLnkImpl::FindPool(const void* a_address)
{
    for (Pool& pool : m_pools) {
        const auto offset =
            reinterpret_cast<uintptr_t>(a_address) - reinterpret_cast<uintptr_t>(pool.memory.Get());
        if (offset < pool.memory.GetElementCount()) {
            return &pool;
        }
    }
    return nullptr;
}

// Returns the node of a record, or null if a_record isn't the address of a record in the list.
COsLnkImpl::Node* COsLnkImpl::FindNodeByRecord(const void* a_record)
{
    Pool* const pool = FindPool(a_record);
    if (pool == nullptr) {
        return nullptr;
    }
    const size_t offset = static_cast<const unsigned char*>(a_record) - pool->memory.Get();
    if (offset % m_nodeSize != sizeof(Node)) {
        return nullptr;
    }
    Node* const node = reinterpret_cast<Node*>(pool->memory.Get() + offset - sizeof(Node));
    return node->inUse ? node : nullptr;
}

COsLnkImpl::Node* COsLnkImpl::FindNodeByKey(const void* a_key) const
{
    Node* node = a_key == nullptr ? nullptr : m_first;
    while (node != nullptr && m_compare(GetRecord(node), a_key, m_elementSize) != 0) {
        node = node->next;
    }
    return node;
}

COsLnk::COsLnk(unsigned a_elementSize, unsigned a_poolSize, Compare a_compare)
    : m_impl(OS_NEW(COsLnkImpl, a_elementSize, a_poolSize, a_compare))
{
}

COsLnk::~COsLnk() = default;

bool COsLnk::Add(const void* a_data, const void* a_after, bool a_newHead)
{
    return OsCallImpl(m_impl, &COsLnkImpl::Add, a_data, a_after, a_newHead);
}

void* COsLnk::AddAndLock(const void* a_data, const void* a_after, bool a_lock, bool a_newHead)
{
    return OsCallImpl(m_impl, &COsLnkImpl::AddAndLock, a_data, a_after, a_lock, a_newHead);
}

void* COsLnk::GetFirstAndLock(const char* a_function, const char* a_file, int a_line, bool a_lock,
                              bool a_warn)
{
    return OsCallImpl(m_impl, &COsLnkImpl::GetFirstAndLock, a_function, a_file, a_line, a_lock,
                      a_warn);
}

void* COsLnk::GetNext(const void* a_element)
{
    return OsCallImpl(m_impl, &COsLnkImpl::GetNext, a_element);
}

void* COsLnk::FindAndLock(const char* a_function, const char* a_file, int a_line, const void* a_key)
{
    return OsCallImpl(m_impl, &COsLnkImpl::FindAndLock, a_function, a_file, a_line, a_key);
}

void COsLnk::Remove(const void* a_key, bool a_all, bool a_lock)
{
    OsCallImpl(m_impl, &COsLnkImpl::Remove, a_key, a_all, a_lock);
}

void COsLnk::Unlock() { OsCallImpl(m_impl, &COsLnkImpl::Unlock); }

bool COsLnk::IsEmpty() { return OsCallImplOr(true, m_impl, &COsLnkImpl::IsEmpty); }
