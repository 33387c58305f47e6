// The objects that the services keep for everybody: g_poslog, g_posmem, g_poscfg...

#pragma once

#include <atomic>
#include <sched.h>
#include <sys/single_threaded.h>
#include <tuple>

#include "os/base/os_deadline.h"
#include "os/base/os_export.h"

// Threads of the host go on while the services stop. So a use keeps the object until it ends, and
// whoever takes the object away waits for the uses that have begun:
//     if (const OsGlobal<COsMem>::Use memory(g_posmem); memory) { memory->Dump(); }
// Where the services are known to run, g_posmem->Dump() does the same.
template <class T>
class OsGlobal {
public:
    class Use {
    public:
        explicit Use(OsGlobal& a_global) : m_uses(a_global.m_uses)
        {
            Count(1);
            m_object = a_global.m_object;
        }
        ~Use() { Count(-1); }
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;

        T* operator->() const { return m_object; }
        explicit operator bool() const { return m_object != nullptr; }

    private:
        // With a single thread nobody can take the object meanwhile, and a locked bus would cost
        // more than many a use.
        void Count(int a_change)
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

    Use operator->() { return Use(*this); }
    operator T*() const { return m_object; }

    OsGlobal& operator=(T* a_object)
    {
        std::ignore = Exchange(a_object);
        return *this;
    }
    // The object, for whoever deletes it. Null when there is none, or when a use doesn't end: on a
    // dead disk, or of a thread that a fork left behind. Then the object stays with it.
    T* Take() { return Exchange(nullptr); }

private:
    T* Exchange(T* a_object)
    {
        constexpr int patience = 5000;
        T* const old = m_object.exchange(a_object); // out of sight first
        const OsDeadline deadline(patience);
        while (old != nullptr && old != a_object && m_uses != 0) {
            if (deadline.Slice() == 0) {
                return nullptr;
            }
            sched_yield();
        }
        return old;
    }

    std::atomic<T*> m_object{nullptr};
    std::atomic<int> m_uses{0};
};

// The object of that class. Other programs ask for it, since a host with two models has two of
// each; there g_poslog and its fellows do that.
template <class T>
OS_EXPORT OsGlobal<T>& OsGlobalOf();

template <class T>
struct OsGlobalElsewhere {
    auto operator->() const { return OsGlobalOf<T>().operator->(); }
    operator OsGlobal<T>&() const { return OsGlobalOf<T>(); }
    operator T*() const { return OsGlobalOf<T>(); }
};

#ifdef SCANCORE_INSIDE
#define OS_GLOBAL(a_class, a_name) extern OsGlobal<a_class> a_name
#else
#define OS_GLOBAL(a_class, a_name) constexpr OsGlobalElsewhere<a_class> a_name = {}
#endif
#define OS_GLOBAL_DEFINE(a_class, a_name)                                                          \
    OsGlobal<a_class> a_name;                                                                      \
    template <>                                                                                    \
    OS_EXPORT OsGlobal<a_class>& OsGlobalOf()                                                      \
    {                                                                                              \
        return a_name;                                                                             \
    }
