// Creating objects with log lines (OS_NEW), handling exceptions that must not leave a function
// (OsCatchExceptions), and calling the implementation of a class (OsCallImpl).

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

// Returns the name of the class T, such as "COsLogImpl".
template <class T>
constexpr std::string_view OsGetClassName()
{
    constexpr std::string_view text = __PRETTY_FUNCTION__;
    constexpr std::string_view mark = "T = ";
    const auto begin = text.find(mark) + mark.size();
    return text.substr(begin, text.find_first_of(";]", begin) - begin);
}

// Deletes an object and logs the deletion, with the source file and line that created the object.
// The thread can't be cancelled during the deletion.
class OsLoggingDelete {
public:
    OsLoggingDelete() = default;
    OsLoggingDelete(const char* a_file, int a_line) : m_file(a_file), m_line(a_line) {}

    template <class T>
    void operator()(T* a_object) const
    {
        const OsBlockCancelScope whole;
        OS_LOG_AT(m_file, m_line, OS_LOGFLAG_DEBUG, "mem>>> addr:%p delete-object",
                  static_cast<void*>(a_object));
        delete a_object;
    }

private:
    const char* m_file = OS_SOURCE;
    int m_line = 0;
};

template <class T>
using OsPtr = std::unique_ptr<T, OsLoggingDelete>;

// Detects whether the calling thread has run out of memory since this object was created, even if
// the failure was handled. Use it for operations that must be either complete or not done at all.
class OsMemoryShortageDetector {
public:
    bool HasOccurred() const { return m_countAtStart != ms_count; }
    // Throws std::bad_alloc if the thread has run out of memory. Call it after reading optional
    // values: a value that couldn't be read for lack of memory must not be replaced by its default.
    void ThrowIfOccurred() const
    {
        if (HasOccurred()) {
            throw std::bad_alloc();
        }
    }
    // Records that the calling thread has run out of memory.
    static void RecordShortage() { ++ms_count; }

private:
    static inline thread_local unsigned ms_count = 0;
    const unsigned m_countAtStart = ms_count;
};

// Logs the exception that is being handled. Returns OS_STS_NOROOM for std::bad_alloc and
// OS_STS_FAILED for other exceptions. If the thread is being cancelled, rethrows the exception that
// ends the thread.
[[gnu::cold, gnu::noinline]] inline EOSSTS OsLogCurrentException(const char* a_file, int a_line)
{
    try {
        throw;
    } catch (const std::bad_alloc&) {
        OsMemoryShortageDetector::RecordShortage();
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

// Logs the exception that is being handled and returns a_resultOnError. If the exception is
// std::bad_alloc and the result type is EOSSTS, returns OS_STS_NOROOM instead.
template <class Result, class Answer>
Result OsLogExceptionAndReturnAs(Answer a_resultOnError)
{
    const EOSSTS status = OsLogCurrentException(OS_SOURCE, __LINE__);
    if constexpr (std::is_same_v<Result, EOSSTS>) {
        return status == OS_STS_NOROOM ? status : a_resultOnError;
    } else {
        return static_cast<Result>(a_resultOnError);
    }
}

// Calls a_function and returns its result. If a_function throws an exception, logs the exception
// and returns a_resultOnError. If the exception is std::bad_alloc and the result type is EOSSTS,
// returns OS_STS_NOROOM instead.
template <class Work, class Answer>
auto OsCatchExceptions(Work a_function, Answer a_resultOnError)
{
    using Result = std::decay_t<std::invoke_result_t<Work>>;
    try {
        return static_cast<Result>(a_function());
    } catch (...) {
        return OsLogExceptionAndReturnAs<Result>(a_resultOnError);
    }
}

// Only for the macro OS_CATCH, which does the same as OsCatchExceptions for the complete body of a
// function. Write OS_CATCH after the body:
//     EOSSTS COsFile::Copy(const char* a_source, const char* a_destination)
//     try {
//         ...
//     }
//     OS_CATCH(OS_STS_FAILED)
template <class Answer>
Answer OsLogExceptionAndReturn(Answer a_resultOnError)
{
    return OsLogExceptionAndReturnAs<Answer>(a_resultOnError);
}
inline void OsLogExceptionAndReturn() { OsLogExceptionAndReturnAs<void>(0); }
#define OS_CATCH(...)                                                                              \
    catch (...) { return OsLogExceptionAndReturn(__VA_ARGS__); }

// Creates an object and logs its address and size. If memory is short or the constructor throws an
// exception, logs an error and returns null. Use the macro OS_NEW: for example,
// OS_NEW(COsLogCollector, path) creates the object COsLogCollector(path).
template <class T, class... Args>
OsPtr<T> OsNewNamedAt(std::string_view a_className, const char* a_file, int a_line,
                      Args&&... a_args)
{
    const auto make = [&] { return new (std::nothrow) T(std::forward<Args>(a_args)...); };
    OsPtr<T> object(OsCatchExceptions(make, nullptr), OsLoggingDelete(a_file, a_line));
    if (object == nullptr) {
        OsMemoryShortageDetector::RecordShortage();
        OS_LOG_AT(a_file, a_line, OS_LOGFLAG_SEVERE, "OsMemNew failed...%.*s",
                  static_cast<int>(a_className.size()), a_className.data());
        return object;
    }
    OS_LOG_AT(a_file, a_line, OS_LOGFLAG_DEBUG, "mem>>> addr:%p  size:%7d  new %.*s",
              static_cast<void*>(object.get()), static_cast<int>(sizeof(T)),
              static_cast<int>(a_className.size()), a_className.data());
    return object;
}
template <class T, class... Args>
OsPtr<T> OsNewAt(const char* a_file, int a_line, Args&&... a_args)
{
    return OsNewNamedAt<T>(OsGetClassName<T>(), a_file, a_line, std::forward<Args>(a_args)...);
}
#define OS_NEW(a_class, ...) OsNewAt<a_class>(OS_SOURCE, __LINE__ __VA_OPT__(, ) __VA_ARGS__)

// Only for the macro OS_NEED, which creates an object like OS_NEW, but throws std::bad_alloc if
// that fails. Use OS_NEED in constructors, for members that the object can't work without.
template <class T>
OsPtr<T> OsThrowIfNull(OsPtr<T> a_object)
{
    return a_object == nullptr ? throw std::bad_alloc() : std::move(a_object);
}
#define OS_NEED(...) OsThrowIfNull(OS_NEW(__VA_ARGS__))

// Calls a member function of *a_impl, the implementation of a public class such as COsLog. If
// a_impl is null, logs Impl::ms_noImplMessage and returns a_resultOnError. If the member function
// throws an exception, does the same as OsCatchExceptions.
template <class Missing, class Impl, class Deleter, class Operation, class... Args>
[[gnu::always_inline]] inline auto OsCallImplOr(Missing a_resultOnError,
                                                const std::unique_ptr<Impl, Deleter>& a_impl,
                                                Operation a_operation, Args&&... a_args)
{
    using Result = std::decay_t<std::invoke_result_t<Operation, Impl&, Args...>>;
    if (a_impl == nullptr) {
        OS_LOG_SEVERE("%s", Impl::ms_noImplMessage);
        return static_cast<Result>(a_resultOnError);
    }
    try {
        return static_cast<Result>(
            std::invoke(a_operation, *a_impl, std::forward<Args>(a_args)...));
    } catch (...) {
        return OsLogExceptionAndReturnAs<Result>(a_resultOnError);
    }
}

// Calls a member function of *a_impl like OsCallImplOr, but with a fixed result for errors:
// OS_STS_FAILED if the result type is EOSSTS, and otherwise 0, false or null.
template <class Impl, class Deleter, class Operation, class... Args>
auto OsCallImpl(const std::unique_ptr<Impl, Deleter>& a_impl, Operation a_operation,
                Args&&... a_args)
{
    using Result = std::invoke_result_t<Operation, Impl&, Args...>;
    if constexpr (std::is_same_v<Result, EOSSTS>) {
        return OsCallImplOr(OS_STS_FAILED, a_impl, a_operation, std::forward<Args>(a_args)...);
    } else if constexpr (std::is_void_v<Result>) {
        return OsCallImplOr(0, a_impl, a_operation, std::forward<Args>(a_args)...);
    } else {
        return OsCallImplOr(Result{}, a_impl, a_operation, std::forward<Args>(a_args)...);
    }
}
