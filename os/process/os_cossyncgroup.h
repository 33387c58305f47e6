// What the processes that share a file of events and mutexes see of each other: the layout of
// the file, the lock on it, its register of users, and the wait for a change. An unnamed event
// has the same in memory.

#pragma once

#include <cstddef>
#include <cstdint>
#include <pthread.h>

#include "os/process/os_cossync.h"

enum EOSSYNCSTRUCT : int {
    OS_SYNCSTRUCT_UNDEFINED,
    OS_SYNCSTRUCT_UNNAMED, // one event, private to the process
    OS_SYNCSTRUCT_NAMED,   // one object in a file of its own
    OS_SYNCSTRUCT_GROUP,   // up to eight objects in one file
};
enum EOSSYNCMODE : int { OS_SYNCMODE_UNDEFINED, OS_SYNCMODE_CREATE, OS_SYNCMODE_OPEN };

// One registered user of the file; all zero when free. It ends with its process.
struct OsSyncObject {
    uint64_t mode;
    uint64_t pid;
    uint64_t tid;       // of the thread that claimed a mutex last, else the process id
    uint64_t object;    // the OsProcessMark of the process
    uint64_t flagIndex; // what it uses
};

// One event or mutex; all zero when free.
struct OsSyncFlag {
    uint64_t type;
    char name[512];
    uint64_t referenceCount;
    uint64_t condition; // 1: an event that is set, a mutex that was released
    uint64_t manualReset;
    uint64_t mutex; // the owner's place among the objects, plus 1
};

// The mutex guards everything else. It is the system's own, so its size says which programs
// can share the file. Waiters sleep on `changes`, a plain counter: a condition variable of the
// system can hang everybody once a process was killed while it waited there.
struct OsSyncGroup {
    static constexpr unsigned ms_objects = 16;
    static constexpr unsigned ms_flags = 8;

    uint64_t size; // written last by the creator
    uint64_t structure;
    OsSyncObject objects[ms_objects];
    OsSyncFlag flags[ms_flags];
    union {
        pthread_mutex_t mutex;
        unsigned char mutexArea[120];
    };
    uint64_t mutexSize;
    uint32_t changes;
    unsigned char reserved[124];

    bool Initialise(EOSSYNCSTRUCT a_structure);
    bool IsUsable() const { return size == sizeof(OsSyncGroup) && mutexSize == sizeof(mutex); }
    bool HasLiveUser() const;

    // The rest is called with the lock held.

    // Gives the place of the new user among the objects.
    EOSSTS Register(EOSSYNCMODE a_mode, EOSSYNCTYPE a_type, const char* a_name, unsigned* a_object);
    void Unregister(unsigned a_object);
    // The event or mutex of that name, or null.
    OsSyncFlag* FindFlag(EOSSYNCTYPE a_type, const char* a_name);
    // Forgets the users whose process has ended, and what nobody uses any more.
    void Sweep();
    bool HasCreator() const;
    // A mutex whose owner has ended is free.
    bool ClaimMutex(OsSyncFlag& a_flag, unsigned a_object);
    void ReleaseMutex(OsSyncFlag& a_flag, unsigned a_object);

private:
    void CountReferences();
};
static_assert(sizeof(OsSyncObject) == 40 && sizeof(OsSyncFlag) == 552);
static_assert(offsetof(OsSyncGroup, flags) == 656 && offsetof(OsSyncGroup, mutex) == 5072);
static_assert(offsetof(OsSyncGroup, changes) == 5200 && sizeof(OsSyncGroup) == 5328);

// Holds the lock of a group.
class OsSyncGroupLock {
public:
    explicit OsSyncGroupLock(OsSyncGroup& a_group) : m_group(a_group) { Lock(); }
    ~OsSyncGroupLock() { Unlock(); }
    OsSyncGroupLock(const OsSyncGroupLock&) = delete;
    OsSyncGroupLock& operator=(const OsSyncGroupLock&) = delete;
    explicit operator bool() const { return m_isHeld; }

    // Lets go of the lock until the group changes; false when the time was over first. A
    // cancelled thread ends here.
    bool WaitForChange(int a_milliseconds);
    // Lets go of the lock and wakes everybody who waits.
    void UnlockAndWake();

private:
    void Lock();
    void Unlock();

    OsSyncGroup& m_group;
    bool m_isHeld = false;
};
