// COsSync: spin locks inside the process, and events and mutexes between processes.
//
// The order in which locks may nest, outermost first:
//   1. the start and stop of the services
//   2. the capability database
//   3. a list file of the scanner service that is being written
//   4. the cache of INI files, the arguments of the services, the lock of a COsLnk, the list of
//      the texts of a named COsXmlTask, the loading of an optional library
//   5. the folder of the named events and mutexes, then the file of one of them; the environment
//   6. the memory manager
//   7. the slots of the log
//   8. the text of the log
// Every other lock guards some members of one object: whoever holds it takes none but the last
// three. The log writer is the leaf: while it holds its locks it calls nobody who takes one. And
// no lock at all is held while calling out: not a callback, not a device library, not the end of
// a thread.

#pragma once

#include <cstddef>
#include <cstdint>

#include "os/base/os_cosspin.h"
#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

enum EOSSYNCTYPE : int { OS_SYNCTYPE_UNDEFINED, OS_SYNCTYPE_EVENT, OS_SYNCTYPE_MUTEX };

class COsSyncImpl;

class OS_EXPORT COsSync {
public:
    static constexpr unsigned ms_forever = 0xFFFFFFFF;

    static void SpinLock(OsSpinWord& a_word) { a_word.lock(); }
    static EOSSTS SpinLockNoWait(OsSpinWord& a_word)
    {
        return a_word.try_lock() ? OS_STS_SUCCESS : OS_STS_BUSY;
    }
    static void SpinUnlock(OsSpinWord& a_word) { a_word.unlock(); }

    COsSync();
    ~COsSync();

    // Without a name the event is private to the process. One wait takes one set.
    EOSSTS EventCreate(const char* a_name, const char* a_group = nullptr,
                       bool a_deleteFirst = false);
    EOSSTS EventOpen(const char* a_name);
    EOSSTS EventSet();
    EOSSTS EventReset();
    EOSSTS EventWait(unsigned a_milliseconds, char* a_name = nullptr, size_t a_nameSize = 0);
    EOSSTS EventIncludeProcessId(uint64_t a_pid, int a_reserved = 0);
    // Whoever has the event keeps it, and nobody else finds it.
    void EventRemoveName();
    void EventClose();

    EOSSTS MutexCreate(const char* a_name, const char* a_group = nullptr);
    EOSSTS MutexOpen(const char* a_name);
    EOSSTS MutexClaim(unsigned a_milliseconds, char* a_name = nullptr, size_t a_nameSize = 0);
    void MutexRelease(const char* a_name);
    EOSSTS MutexIncludeProcessId(uint64_t a_pid, int a_reserved = 0);
    void MutexClose();

    EOSSTS SimpleEventOpen(const char* a_name, bool a_create);
    EOSSTS SimpleEventSet();
    EOSSTS SimpleEventReset();
    EOSSTS SimpleEventWait(unsigned a_milliseconds);
    void SimpleEventClose();

    EOSSYNCTYPE GetType() const;
    EOSSTS GetName(char* a_buffer, size_t a_size) const;
    EOSSTS GetGroup(char* a_buffer, size_t a_size) const;
    void* EventGetNativeHandle() const { return nullptr; }
    void Dump();
    void DumpShare(const char* a_tag);

private:
    OsPtr<COsSyncImpl> m_impl;
};
