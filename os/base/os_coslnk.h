// COsLnk: a list of fixed-size records in pools of nodes, behind one spin lock.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"

OS_EXPORT int OsLnkCompareCallback(const void* a_first, const void* a_second, unsigned a_size);

class COsLnkImpl;

// Walk:    GetFirstAndLock(..., true, ...), GetNext until null, then Unlock, also when empty.
// Look up: FindAndLock; Unlock only when it found something.
// Add:     Add, or AddAndLock(..., true, false) and Unlock, also when it gave null. To add after
//          a record or at the front, hold the lock before; Add releases it.
// Records are copied in; the pointers handed out point into the list. The lock is not recursive.
class OS_EXPORT COsLnk {
public:
    using Compare = int (*)(const void* a_element, const void* a_key, unsigned a_size);

    COsLnk(unsigned a_elementSize, unsigned a_poolSize, Compare a_compare = nullptr);
    ~COsLnk();

    bool Add(const void* a_data, const void* a_after = nullptr, bool a_newHead = false);
    void* AddAndLock(const void* a_data, const void* a_after, bool a_lock, bool a_newHead);
    void* GetFirstAndLock(const char* a_function, const char* a_file, int a_line,
                          bool a_lock = true, bool a_warn = true);
    void* GetNext(const void* a_element);
    void* FindAndLock(const char* a_function, const char* a_file, int a_line, const void* a_key);
    // A pointer into the list removes that record, any other key the first equal one.
    void Remove(const void* a_key, bool a_all, bool a_lock);
    void Unlock();
    bool IsEmpty();

private:
    OsPtr<COsLnkImpl> m_impl;
};

// The records of a list, which stays locked as long as this lives:
//     for (OsUsbFind& device : OsLnkWalk<OsUsbFind>(m_devices))
template <class T>
class OsLnkWalk {
public:
    explicit OsLnkWalk(COsLnk& a_list, const char* a_function = __builtin_FUNCTION(),
                       int a_line = __builtin_LINE())
        : m_list(a_list),
          m_first(static_cast<T*>(a_list.GetFirstAndLock(a_function, OS_SOURCE, a_line)))
    {
    }
    ~OsLnkWalk() { m_list.Unlock(); }
    OsLnkWalk(const OsLnkWalk&) = delete;
    OsLnkWalk& operator=(const OsLnkWalk&) = delete;

    class Iterator {
    public:
        Iterator(COsLnk& a_list, T* a_at) : m_list(a_list), m_at(a_at) {}
        T& operator*() const { return *m_at; }
        Iterator& operator++()
        {
            m_at = static_cast<T*>(m_list.GetNext(m_at));
            return *this;
        }
        bool operator!=(const Iterator& a_other) const { return m_at != a_other.m_at; }

    private:
        COsLnk& m_list;
        T* m_at;
    };
    Iterator begin() { return {m_list, m_first}; }
    Iterator end() { return {m_list, nullptr}; }

private:
    COsLnk& m_list;
    T* m_first;
};
