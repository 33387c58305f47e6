// OsSyncGroup: the content of a file in which processes share events and mutexes. An event without
// a name uses the same structure in private memory.

#pragma once

#include <cstddef>
#include <cstdint>
#include <pthread.h>

#include "os/process/os_cossync.h"

// Where an OsSyncGroup is stored, and whether it can contain several events and mutexes.
enum EOSSYNCSTRUCT : int {
    OS_SYNCSTRUCT_UNDEFINED,
    OS_SYNCSTRUCT_UNNAMED, // a single event in private memory
    OS_SYNCSTRUCT_NAMED,   // a single event or mutex in a file
    OS_SYNCSTRUCT_GROUP,   // up to eight events and mutexes in one file
};
// Whether a COsSync object has created or opened its event or mutex.
enum EOSSYNCMODE : int { OS_SYNCMODE_UNDEFINED, OS_SYNCMODE_CREATE, OS_SYNCMODE_OPEN };

// An entry of OsSyncGroup::objects: one COsSync object that uses the group. All members are 0 if
// the entry is free.
struct OsSyncObject {
    uint64_t mode;      // an EOSSYNCMODE
    uint64_t pid;       // the process that contains the COsSync object
    uint64_t tid;       // the thread that last claimed a mutex; before that, the process id
    uint64_t object;    // the OsProcessIdentity of the process
    uint64_t flagIndex; // index of OsSyncGroup::flags: the event or mutex that is used
};

// An entry of OsSyncGroup::flags: an event or a mutex. All members are 0 if the entry is free.
struct OsSyncFlag {
    uint64_t type; // an EOSSYNCTYPE
    char name[512];
    uint64_t referenceCount; // number of COsSync objects that use the event or mutex
    uint64_t condition;      // 1 if the event is set, or if the mutex was released
    uint64_t manualReset;    // unused, always 0
    uint64_t mutex;          // owner of the mutex: index of OsSyncGroup::objects plus 1; 0: none
};

// A group of events and mutexes, and the COsSync objects that use them. Lock the group with an
// OsSyncGroupLock before you change it.
//
// Waiting threads sleep in futex(2) until another thread increments `changes`. They don't use a
// condition variable: if a process was killed while it waited for one, all other processes might
// hang.
//
// Two programs can share a group only if pthread_mutex_t has the same size in both.
struct OsSyncGroup {
    static constexpr unsigned ms_maxObjects = 16;
    static constexpr unsigned ms_maxFlags = 8;

    uint64_t size;      // written last: shows that the group is initialized
    uint64_t structure; // an EOSSYNCSTRUCT
    OsSyncObject objects[ms_maxObjects];
    OsSyncFlag flags[ms_maxFlags];
    union {
        pthread_mutex_t mutex;
        unsigned char mutexArea[120];
    };
    uint64_t mutexSize;
    uint32_t changes;
    unsigned char reserved[124];

    // Initializes the group, whose memory must be filled with zeros. Returns false if the lock of
    // the group can't be created.
    bool Initialise(EOSSYNCSTRUCT a_structure);
    // Returns true if the group is initialized and has the memory layout that this program uses.
    bool HasExpectedLayout() const
    {
        return size == sizeof(OsSyncGroup) && mutexSize == sizeof(mutex);
    }
    // Returns true if any process that uses the group is still running.
    bool IsUsedByRunningProcess() const;

    // Hold an OsSyncGroupLock while you call any of the following functions.

    // Adds an entry to `objects` for a COsSync object that uses the event or mutex a_name.
    // *a_objectIndex receives the index of this entry.
    //
    // If the event or mutex doesn't exist, OS_SYNCMODE_CREATE creates it, and OS_SYNCMODE_OPEN
    // returns OS_STS_FILENOTFOUND.
    //
    // If the event or mutex exists, both modes use it. Exception: in a group of the type
    // OS_SYNCSTRUCT_GROUP, OS_SYNCMODE_CREATE returns OS_STS_ALREADYEXISTS.
    EOSSTS Register(EOSSYNCMODE a_mode, EOSSYNCTYPE a_type, const char* a_name,
                    unsigned* a_objectIndex);
    // Removes the COsSync object with the index a_objectIndex from `objects`, and releases the
    // mutexes that this object owns.
    void Unregister(unsigned a_objectIndex);
    // Returns the event or mutex with this name, or null if there is none.
    OsSyncFlag* FindEventOrMutex(EOSSYNCTYPE a_type, const char* a_name);
    // Removes the entries of ended processes from the member `objects`. Then removes the events and
    // mutexes that are no longer used.
    void RemoveEndedProcesses();
    // Returns true if `objects` contains an object that has created its event or mutex, not just
    // opened it.
    bool HasCreator() const;
    // Makes the COsSync object with the index a_ownerIndex the owner of the mutex a_flag. Returns
    // false if another object owns the mutex and its thread is still running.
    bool ClaimMutex(OsSyncFlag& a_flag, unsigned a_ownerIndex);
    // Releases the mutex a_flag if the COsSync object with the index a_ownerIndex owns it.
    // Otherwise does nothing.
    void ReleaseMutex(OsSyncFlag& a_flag, unsigned a_ownerIndex);

private:
    void UpdateFlagReferenceCounts();
};
static_assert(sizeof(OsSyncObject) == 40 && sizeof(OsSyncFlag) == 552);
static_assert(offsetof(OsSyncGroup, flags) == 656 && offsetof(OsSyncGroup, mutex) == 5072);
static_assert(offsetof(OsSyncGroup, changes) == 5200 && sizeof(OsSyncGroup) == 5328);

// Locks an OsSyncGroup as long as this object exists. The object converts to false if the lock
// couldn't be acquired within 10 seconds, for example because another process was suspended while
// it held the lock.
class OsSyncGroupLock {
public:
    explicit OsSyncGroupLock(OsSyncGroup& a_group) : m_group(a_group) { Lock(); }
    ~OsSyncGroupLock() { Unlock(); }
    OsSyncGroupLock(const OsSyncGroupLock&) = delete;
    OsSyncGroupLock& operator=(const OsSyncGroupLock&) = delete;
    explicit operator bool() const { return m_isHeld; }

    // Releases the lock, and waits until another thread or process calls UnlockAndWakeWaiters, or
    // until a_milliseconds have passed. Then acquires the lock again. Returns false if the time has
    // passed.
    //
    // If the waiting thread is cancelled, it ends in this function.
    bool WaitUntilWoken(int a_milliseconds);
    // Releases the lock, and wakes all threads of all processes that wait in WaitUntilWoken.
    void UnlockAndWakeWaiters();

private:
    void Lock();
    void Unlock();

    OsSyncGroup& m_group;
    bool m_isHeld = false;
};
