// COsSync: events and mutexes, which processes can share, and spin locks inside a process.
//
// Lock order of the code in os/: a thread that holds a lock may acquire only locks that come later
// in this list.
//   1. the lock for the start and stop of the OS services
//   2. the database lock
//   3. the lock of a device list, while the scanner service writes the list to its file
//   4. the locks of the INI file cache, of the arguments of the OS services, of a COsLnk, of the
//      thread buffers of a named COsXmlTask, and of the loading of an optional library
//   5. the lock of the folder for named events and mutexes, then the lock of one file in this
//      folder; the lock of the environment variables
//   6. the lock of the memory manager
//   7. the lock of the log's slots
//   8. the lock of the log's text
// Every other lock in os/ protects a single object or a few static variables. A thread that holds
// such a lock may acquire locks 4 to 8, and the locks of objects that the protected object uses.
// While the log holds its own locks, it calls no function that acquires another lock.
//
// Don't hold locks 2 to 8 while you call a callback or a device library, or while you wait for a
// thread to end. Avoid this with other locks, too.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_cosspin.h"
#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

enum EOSSYNCTYPE : int { OS_SYNCTYPE_UNDEFINED, OS_SYNCTYPE_EVENT, OS_SYNCTYPE_MUTEX };

class COsSyncImpl;

// An event or a mutex. An object can be reused after EventClose or MutexClose. The SpinLock
// functions are static and don't use the object.
class OS_EXPORT COsSync {
public:
    // The value of a_milliseconds for a wait without a time limit.
    static constexpr unsigned ms_forever = 0xFFFFFFFF;

    static void SpinLock(OsRawSpinLock& a_word) { a_word.lock(); }
    static EOSSTS SpinLockNoWait(OsRawSpinLock& a_word)
    {
        return a_word.try_lock() ? OS_STS_SUCCESS : OS_STS_BUSY;
    }
    static void SpinUnlock(OsRawSpinLock& a_word) { a_word.unlock(); }

    COsSync();
    ~COsSync();

    // Creates an event. An event without a name (a_name is null) can be used only through this
    // object. Other processes can open an event that has a name.
    //
    // Without a_group, the function opens an existing event with this name, or replaces it with a
    // new event if a_deleteFirst is true. If the existing event belongs to a group and isn't
    // replaced, the function returns OS_STS_ALREADYEXISTS.
    //
    // a_group is the name of a group of up to eight events. An object that has created an event in
    // a group can wait for any event of the group with a single EventWait. If the group already
    // contains an event with this name, the function returns OS_STS_ALREADYEXISTS.
    EOSSTS EventCreate(const char* a_name, const char* a_group = nullptr,
                       bool a_deleteFirst = false);
    EOSSTS EventOpen(const char* a_name);
    // Sets the event. This wakes one thread that waits in EventWait. If no thread is waiting, the
    // next call of EventWait returns at once.
    EOSSTS EventSet();
    EOSSTS EventReset();
    // Waits until the event is set, and resets it. If this object has created the event as a member
    // of a group (see EventCreate), the function waits for any event of this group. a_name receives
    // the name of the event that was set.
    //
    // Returns OS_STS_TIMEOUT if no event is set within a_milliseconds. Returns OS_STS_NOROOM, and
    // resets no event, if a_nameSize is too small for the longest name that the function might
    // return.
    EOSSTS EventWait(unsigned a_milliseconds, char* a_name = nullptr, size_t a_nameSize = 0);
    // Makes EventWait return OS_STS_PEERDIED when process a_pid has ended. If a_pid is 0, EventWait
    // no longer watches a process.
    EOSSTS EventIncludeProcessId(uint64_t a_pid, int a_reserved = 0);
    // Removes the name of the event, so that no other process can open the event any more.
    // Processes that have already opened the event can still use it. Use this only for an event
    // that was created without a_group (see EventCreate).
    void EventRemoveName();
    // Closes the event. Its name is removed when all objects that have called EventCreate for this
    // event have closed it.
    void EventClose();

    // Creates a mutex, or opens an existing one. The parameters are the same as for EventCreate,
    // but a_name must not be null.
    EOSSTS MutexCreate(const char* a_name, const char* a_group = nullptr);
    EOSSTS MutexOpen(const char* a_name);
    // Waits until the mutex is free, but at most a_milliseconds, and makes this object its owner. A
    // mutex is also free if its owner's thread or process has ended.
    //
    // Use a separate COsSync object in each thread. If two threads use the same object, they don't
    // exclude each other, because an object can claim its own mutex again.
    //
    // If this object has created the mutex as a member of a group (see MutexCreate), and a_name
    // isn't null, MutexClaim claims any free mutex of this group. a_name receives the name of the
    // claimed mutex.
    EOSSTS MutexClaim(unsigned a_milliseconds, char* a_name = nullptr, size_t a_nameSize = 0);
    // Releases the mutex a_name, which this object has claimed. a_name must not be null or empty.
    void MutexRelease(const char* a_name);
    // Makes MutexClaim return OS_STS_PEERDIED when process a_pid has ended. If a_pid is 0,
    // MutexClaim no longer watches a process.
    EOSSTS MutexIncludeProcessId(uint64_t a_pid, int a_reserved = 0);
    void MutexClose();

    // Opens the event a_name. If a_create is true, creates a new event instead, which replaces any
    // existing event with this name. A new event needs no name: a_name may then be null. Only
    // processes of the same user can share the event.
    EOSSTS SimpleEventOpen(const char* a_name, bool a_create);
    EOSSTS SimpleEventSet();   // does the same as EventSet
    EOSSTS SimpleEventReset(); // does the same as EventReset
    // Does the same as EventWait without a_name.
    EOSSTS SimpleEventWait(unsigned a_milliseconds);
    void SimpleEventClose(); // does the same as EventClose

    EOSSYNCTYPE GetType() const;
    EOSSTS GetName(char* a_buffer, size_t a_size) const;
    EOSSTS GetGroup(char* a_buffer, size_t a_size) const;
    void* EventGetNativeHandle() const { return nullptr; }
    // Writes the memory layout of the files for events and mutexes to ossync.txt in the log folder.
    void Dump();
    // Writes a report about this event or mutex into the log folder. If it belongs to a group (see
    // EventCreate), the report describes the whole group. a_tag becomes part of the report's file
    // name.
    void DumpShare(const char* a_tag);

private:
    OsPtr<COsSyncImpl> m_impl;
};
