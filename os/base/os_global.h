// OsGlobal, a pointer to a global object of the OS services, such as g_poslog, g_posmem or
// g_poscfg.

#pragma once

#include <atomic>
#include <sched.h>
#include <sys/single_threaded.h>
#include <tuple>

#include "os/base/os_deadline.h"
#include "os/base/os_export.h"

// A pointer to a global object that another thread may delete while the OS services stop. The
// object isn't deleted while a Reference exists. A Reference is false if there is no object:
//     if (const OsGlobal<COsMem>::Reference memory(g_posmem); memory) { memory->Dump(); }
// If the OS services are certainly running, call g_posmem->Dump() instead.
template <class T>
class OsGlobal {
public:
    class Reference {
    public:
        explicit Reference(OsGlobal& a_global) : m_uses(a_global.m_useCount)
        {
            ChangeUseCount(1);
            m_object = a_global.m_object;
        }
        ~Reference() { ChangeUseCount(-1); }
        Reference(const Reference&) = delete;
        Reference& operator=(const Reference&) = delete;

        T* operator->() const { return m_object; }
        explicit operator bool() const { return m_object != nullptr; }

    private:
        // Adds a_change to the number of Reference objects. While the process has only one thread,
        // a non-atomic addition is sufficient, and faster.
        void ChangeUseCount(int a_change)
        {
            if (__libc_single_threaded != 0) {
                m_uses.store(m_uses.load(std::memory_order_relaxed) + a_change,
                             std::memory_order_relaxed);
            } else {
                m_uses += a_change;
            }
        }

        std::atomic<int>& m_uses;
        T* m_object;
    };

    Reference operator->() { return Reference(*this); }
    operator T*() const { return m_object; }

    OsGlobal& operator=(T* a_object)
    {
        std::ignore = Exchange(a_object);
        return *this;
    }
    // Removes the object and returns it to the caller, who deletes it. Waits until no Reference
    // exists any more. Returns null if there is no object.
    //
    // Also returns null if a Reference still exists after 5 seconds, for example because its thread
    // hangs, or was lost when the process forked. The object is then never deleted.
    T* Remove() { return Exchange(nullptr); }

private:
    T* Exchange(T* a_object)
    {
        constexpr int timeout = 5000;
        T* const old = m_object.exchange(a_object); // new References no longer get the old object
        const OsDeadline deadline(timeout);
        while (old != nullptr && old != a_object && m_useCount != 0) {
            if (deadline.GetWaitMs() == 0) {
                return nullptr;
            }
            sched_yield();
        }
        return old;
    }

    std::atomic<T*> m_object{nullptr};
    std::atomic<int> m_useCount{0};
};

// Returns the library's variable for the global object of class T, such as g_poslog for COsLog.
//
// Code outside the library can't access this variable. In such code, the name g_poslog stands for
// an OsImportedGlobal, which calls this function.
template <class T>
OS_EXPORT OsGlobal<T>& OsGlobalOf();

template <class T>
struct OsImportedGlobal {
    auto operator->() const { return OsGlobalOf<T>().operator->(); }
    operator OsGlobal<T>&() const { return OsGlobalOf<T>(); }
    operator T*() const { return OsGlobalOf<T>(); }
};

// OS_GLOBAL declares a global object in a header, and OS_GLOBAL_DEFINE defines it in the library.
// SCANCORE_INSIDE is defined while the library itself is compiled.
#ifdef SCANCORE_INSIDE
#define OS_GLOBAL(a_class, a_name) extern OsGlobal<a_class> a_name
#else
#define OS_GLOBAL(a_class, a_name) constexpr OsImportedGlobal<a_class> a_name = {}
#endif
#define OS_GLOBAL_DEFINE(a_class, a_name)                                                          \
    OsGlobal<a_class> a_name;                                                                      \
    template <>                                                                                    \
    OS_EXPORT OsGlobal<a_class>& OsGlobalOf()                                                      \
    {                                                                                              \
        return a_name;                                                                             \
    }
