// Objects whose life shows in the log, and the facades that own them.

#pragma once

#include <cxxabi.h>
#include <exception>
#include <functional>
#include <memory>
#include <new>
#include <string_view>
#include <type_traits>
#include <utility>

#include "os/base/os_cancel.h"
#include "os/base/os_coslog.h"

// The name of a class, as the compiler knows it.
template <class T>
constexpr std::string_view OsClassName()
{
    constexpr std::string_view text = __PRETTY_FUNCTION__;
    constexpr std::string_view mark = "T = ";
    const auto begin = text.find(mark) + mark.size();
    return text.substr(begin, text.find_first_of(";]", begin) - begin);
}

// Writes the line that ends an object's life, under the name of the source that made it.
class OsObjectDelete {
public:
    OsObjectDelete() = default;
    OsObjectDelete(const char* a_file, int a_line) : m_file(a_file), m_line(a_line) {}

    template <class T>
    void operator()(T* a_object) const
    {
        const OsNoCancel whole;
        OS_LOG_AT(m_file, m_line, OS_LOGFLAG_DEBUG, "mem>>> addr:%p delete-object",
                  static_cast<void*>(a_object));
        delete a_object;
    }

private:
    const char* m_file = OS_SOURCE;
    int m_line = 0;
};

template <class T>
using OsPtr = std::unique_ptr<T, OsObjectDelete>;

// Whether memory has been short in this thread since the object was made, also where somebody went
// on without. For work that counts as a whole or not at all.
class OsShortage {
public:
    bool HasBeen() const { return m_before != ms_count; }
    // For what would go wrong in silence: a missing setting has a default, an unread one has none.
    void ThrowIfAny() const
    {
        if (HasBeen()) {
            throw std::bad_alloc();
        }
    }
    static void Note() { ++ms_count; }

private:
    static inline thread_local unsigned ms_count = 0;
    const unsigned m_before = ms_count;
};

// Writes what was thrown to the log: OS_STS_NOROOM where it tells of missing memory. The end of a
// thread is no error and goes on. Apart from the frames that catch, which so cost nothing.
[[gnu::cold, gnu::noinline]] inline EOSSTS OsLogCaught(const char* a_file, int a_line)
{
    try {
        throw;
    } catch (const std::bad_alloc&) {
        OsShortage::Note();
        OS_LOG_AT(a_file, a_line, OS_LOGFLAG_SEVERE, "out of memory...");
        return OS_STS_NOROOM;
    } catch (const std::exception& exception) {
        OS_LOG_AT(a_file, a_line, OS_LOGFLAG_SEVERE, "%s...", exception.what());
    } catch (...) {
        if (abi::__cxa_current_exception_type() == nullptr) {
            throw;
        }
        OS_LOG_AT(a_file, a_line, OS_LOGFLAG_SEVERE, "unknown exception...");
    }
    return OS_STS_FAILED;
}

// The answer of a function that has caught something: a_answer, but for missing memory.
template <class Result, class Answer>
Result OsCaughtAs(Answer a_answer)
{
    const EOSSTS status = OsLogCaught(OS_SOURCE, __LINE__);
    if constexpr (std::is_same_v<Result, EOSSTS>) {
        return status == OS_STS_NOROOM ? status : a_answer;
    } else {
        return static_cast<Result>(a_answer);
    }
}

// For callers that must never see an exception, such as other programs: whatever a_work throws
// becomes a line in the log and an answer, OS_STS_NOROOM where a status tells of missing memory.
template <class Work, class Answer>
auto OsCatch(Work a_work, Answer a_answer)
{
    using Result = std::decay_t<std::invoke_result_t<Work>>;
    try {
        return static_cast<Result>(a_work());
    } catch (...) {
        return OsCaughtAs<Result>(a_answer);
    }
}

// The same for a whole function, such as a static one of a facade. It stands behind its body:
//     EOSSTS COsFile::Copy(const char* a_source, const char* a_destination)
//     try {
//         ...
//     }
//     OS_CATCH(OS_STS_FAILED)
template <class Answer>
Answer OsCaught(Answer a_answer)
{
    return OsCaughtAs<Answer>(a_answer);
}
inline void OsCaught() { OsCaughtAs<void>(0); }
#define OS_CATCH(...)                                                                              \
    catch (...) { return OsCaught(__VA_ARGS__); }

// Makes an object and writes its line; null, with a line, when there is no memory.
template <class T, class... Args>
OsPtr<T> OsNewNamedAt(std::string_view a_name, const char* a_file, int a_line, Args&&... a_args)
{
    const auto make = [&] { return new (std::nothrow) T(std::forward<Args>(a_args)...); };
    OsPtr<T> object(OsCatch(make, nullptr), OsObjectDelete(a_file, a_line));
    if (object == nullptr) {
        OsShortage::Note();
        OS_LOG_AT(a_file, a_line, OS_LOGFLAG_SEVERE, "OsMemNew failed...%.*s",
                  static_cast<int>(a_name.size()), a_name.data());
        return object;
    }
    OS_LOG_AT(a_file, a_line, OS_LOGFLAG_DEBUG, "mem>>> addr:%p  size:%7d  new %.*s",
              static_cast<void*>(object.get()), static_cast<int>(sizeof(T)),
              static_cast<int>(a_name.size()), a_name.data());
    return object;
}
template <class T, class... Args>
OsPtr<T> OsNewAt(const char* a_file, int a_line, Args&&... a_args)
{
    return OsNewNamedAt<T>(OsClassName<T>(), a_file, a_line, std::forward<Args>(a_args)...);
}
#define OS_NEW(a_class, ...) OsNewAt<a_class>(OS_SOURCE, __LINE__ __VA_OPT__(, ) __VA_ARGS__)

// The same for a part that its owner can't be without: it throws instead, and whoever makes the
// owner gets none.
template <class T>
OsPtr<T> OsNeed(OsPtr<T> a_part)
{
    return a_part == nullptr ? throw std::bad_alloc() : std::move(a_part);
}
#define OS_NEED(...) OsNeed(OS_NEW(__VA_ARGS__))

// One line for each operation of a facade: calls the implementation, or writes
// Impl::ms_missing and gives a_missing when there is none. In place, since many are short and hot.
template <class Missing, class Impl, class Deleter, class Operation, class... Args>
[[gnu::always_inline]] inline auto ForwardOr(Missing a_missing,
                                             const std::unique_ptr<Impl, Deleter>& a_impl,
                                             Operation a_operation, Args&&... a_args)
{
    using Result = std::decay_t<std::invoke_result_t<Operation, Impl&, Args...>>;
    if (a_impl == nullptr) {
        OS_LOG_SEVERE("%s", Impl::ms_missing);
        return static_cast<Result>(a_missing);
    }
    try {
        return static_cast<Result>(
            std::invoke(a_operation, *a_impl, std::forward<Args>(a_args)...));
    } catch (...) {
        return OsCaughtAs<Result>(a_missing);
    }
}

// The same where the answer without an implementation is the plain one:
// OS_STS_FAILED for a status, else zero, false or null.
template <class Impl, class Deleter, class Operation, class... Args>
auto Forward(const std::unique_ptr<Impl, Deleter>& a_impl, Operation a_operation, Args&&... a_args)
{
    using Result = std::invoke_result_t<Operation, Impl&, Args...>;
    if constexpr (std::is_same_v<Result, EOSSTS>) {
        return ForwardOr(OS_STS_FAILED, a_impl, a_operation, std::forward<Args>(a_args)...);
    } else if constexpr (std::is_void_v<Result>) {
        return ForwardOr(0, a_impl, a_operation, std::forward<Args>(a_args)...);
    } else {
        return ForwardOr(Result{}, a_impl, a_operation, std::forward<Args>(a_args)...);
    }
}
