// COsLnk, a doubly linked list of records with a fixed size, which several threads can use.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"

// The default comparison of COsLnk. Returns 0 if the a_size bytes of both records are equal,
// otherwise -1 or 1. Returns -999 if a pointer is null.
OS_EXPORT int OsLnkCompareCallback(const void* a_first, const void* a_second, unsigned a_size);

class COsLnkImpl;

// A list of copies of records, protected by a lock that isn't recursive. The functions return
// pointers into the list. Use them only while the list is locked, and only until the record is
// removed.
//
// To iterate, use OsLockedLnkRange. Or call GetFirstAndLock, then GetNext until it returns null,
// then Unlock. Call Unlock even if the list is empty.
//
// To find a record, call FindAndLock. Call Unlock only if FindAndLock has returned a record.
//
// To add a record, call Add, or AddAndLock if you need a pointer to the new record.
class OS_EXPORT COsLnk {
public:
    using Compare = int (*)(const void* a_element, const void* a_key, unsigned a_size);

    // a_poolSize is the number of records for which memory is allocated at a time. a_compare
    // returns 0 if a record matches the key that was passed to FindAndLock or Remove. If a_compare
    // is null, OsLnkCompareCallback compares the complete records.
    COsLnk(unsigned a_elementSize, unsigned a_poolSize, Compare a_compare = nullptr);
    ~COsLnk();

    // Appends a copy of the record a_data to a list that isn't locked. Returns false on failure.
    //
    // To insert the copy at another position, first lock the list with GetFirstAndLock. Then pass
    // a_newHead = true to insert the copy at the front, or pass a_after to insert the copy after
    // the record at this address. Add unlocks the list afterwards.
    bool Add(const void* a_data, const void* a_after = nullptr, bool a_newHead = false);
    // Like Add, but returns a pointer to the new record, or null on failure. Always call Unlock
    // afterwards, even after a failure. Pass a_lock = false if you have already locked the list.
    void* AddAndLock(const void* a_data, const void* a_after, bool a_lock, bool a_newHead);
    // Locks the list and returns the first record, or null if the list is empty. The list stays
    // locked until you call Unlock. Pass a_lock = false if you have already locked the list.
    //
    // a_function, a_file and a_line name the caller and must be set. With a_lock = false and a_warn
    // = false, a missing lock isn't logged as an error.
    void* GetFirstAndLock(const char* a_function, const char* a_file, int a_line,
                          bool a_lock = true, bool a_warn = true);
    void* GetNext(const void* a_element);
    // Returns the first record that the list's compare function finds equal to *a_key, or null. The
    // list is locked only if a record is returned.
    void* FindAndLock(const char* a_function, const char* a_file, int a_line, const void* a_key);
    // Removes the record with the address a_key. If no record has this address, removes the first
    // record that the list's compare function finds equal to *a_key.
    //
    // With a_all = true, empties the list and ignores a_key. Pass a_lock = false if the list is
    // already locked.
    void Remove(const void* a_key, bool a_all, bool a_lock);
    void Unlock();
    bool IsEmpty();

private:
    OsPtr<COsLnkImpl> m_impl;
};

// Iterates over the records of a COsLnk. The list is locked while this object exists:
//     for (OsUsbFind& device : OsLockedLnkRange<OsUsbFind>(m_devices))
template <class T>
class OsLockedLnkRange {
public:
    explicit OsLockedLnkRange(COsLnk& a_list, const char* a_function = __builtin_FUNCTION(),
                              int a_line = __builtin_LINE())
        : m_list(a_list),
          m_first(static_cast<T*>(a_list.GetFirstAndLock(a_function, OS_SOURCE, a_line)))
    {
    }
    ~OsLockedLnkRange() { m_list.Unlock(); }
    OsLockedLnkRange(const OsLockedLnkRange&) = delete;
    OsLockedLnkRange& operator=(const OsLockedLnkRange&) = delete;

    class Iterator {
    public:
        Iterator(COsLnk& a_list, T* a_at) : m_list(a_list), m_record(a_at) {}
        T& operator*() const { return *m_record; }
        Iterator& operator++()
        {
            m_record = static_cast<T*>(m_list.GetNext(m_record));
            return *this;
        }
        bool operator!=(const Iterator& a_other) const { return m_record != a_other.m_record; }

    private:
        COsLnk& m_list;
        T* m_record;
    };
    Iterator begin() { return {m_list, m_first}; }
    Iterator end() { return {m_list, nullptr}; }

private:
    COsLnk& m_list;
    T* m_first;
};
