// OsLeakOnPurpose and OsNeverDestroyed, for objects that must not be deleted because other threads
// may still use them.

#pragma once

#include <atomic>
#include <memory>
#include <new>

// Keeps an object until the process ends. Use this function if a thread that can't be ended may
// still use the object, for example because it hangs in a device library.
template <class T, class Delete>
void OsLeakOnPurpose(std::unique_ptr<T, Delete> a_object)
{
    // The list of the objects that were passed to OsLeakOnPurpose. Leak checkers don't report these
    // objects, because the list refers to them.
    struct Left {
        const void* object;
        const Left* before;
    };
    static std::atomic<const Left*> s_last = nullptr;
    const void* const object = a_object.release();
    if (Left* const left = new (std::nothrow) Left{object, nullptr}) { // else reported as a leak
        left->before = s_last.exchange(left);
    }
}

// A static object that isn't destroyed when the process ends, because host threads may still use it
// at that time.
template <class T>
union OsNeverDestroyed {
    OsNeverDestroyed() : m_object() {}
    ~OsNeverDestroyed() {}
    OsNeverDestroyed(const OsNeverDestroyed&) = delete;
    OsNeverDestroyed& operator=(const OsNeverDestroyed&) = delete;

    T& operator*() { return m_object; }
    T* operator->() { return &m_object; }

private:
    T m_object;
};
