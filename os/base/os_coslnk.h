// COsLnk: a list of fixed-size records in pools of nodes, behind one spin lock.

#pragma once

#include "os/base/os_object.h"

int OsLnkCompareCallback(const void* a_first, const void* a_second, unsigned a_size);

class COsLnkImpl;

// Walk:    GetFirstAndLock(..., true, ...), GetNext until null, then Unlock, also when empty.
// Look up: FindAndLock; Unlock only when it found something.
// Add:     Add, or AddAndLock(..., true, false) and Unlock, also when it gave null. To add after
//          a record or at the front, hold the lock before; Add releases it.
// Records are copied in; the pointers handed out point into the list. The lock is not recursive.
class COsLnk {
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
