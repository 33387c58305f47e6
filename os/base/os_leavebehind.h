// What has to outlive its owner.

#pragma once

#include <atomic>
#include <memory>
#include <new>

// For an object that somebody may still reach who can't be ended, such as a thread in a library
// that hangs. It stays for the life of the process; whoever looks for leaks finds it here.
template <class T, class Delete>
void OsLeaveBehind(std::unique_ptr<T, Delete> a_object)
{
    struct Left {
        const void* object;
        const Left* before;
    };
    static std::atomic<const Left*> s_last = nullptr;
    const void* const object = a_object.release();
    if (Left* const left = new (std::nothrow) Left{object, nullptr}) { // else it looks like a leak
        left->before = s_last.exchange(left);
    }
}

// For a static object that threads of the host may still use while the process ends: it isn't
// destroyed.
template <class T>
union OsLasting {
    OsLasting() : m_object() {}
    ~OsLasting() {}
    OsLasting(const OsLasting&) = delete;
    OsLasting& operator=(const OsLasting&) = delete;

    T& operator*() { return m_object; }
    T* operator->() { return &m_object; }

private:
    T m_object;
};
