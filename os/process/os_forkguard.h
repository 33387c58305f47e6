// OsForkGuard: prevents forked child processes from inheriting a file descriptor.

#pragma once

#include <atomic>

// As long as this object exists, the file descriptor a_fd refers to /dev/null in every child
// process that is forked. Otherwise a child that doesn't call exec() could keep a file locked or a
// port in use, even after this process has ended.
//
// If you want to lock the file, create an OsBlockForkScope before you open the file, and delete it
// after you have created the OsForkGuard. Otherwise a child that is forked in between shares the
// lock.
class OsForkGuard {
public:
    explicit OsForkGuard(int a_fd);
    ~OsForkGuard();
    OsForkGuard(const OsForkGuard&) = delete;
    OsForkGuard& operator=(const OsForkGuard&) = delete;

private:
    std::atomic<int>* m_guardedEntry = nullptr;
};

// Blocks fork() in all other threads as long as this object exists. Keep the object only for a few
// system calls. The thread that has created the object must not call fork(), which would wait for
// ever.
class OsBlockForkScope {
public:
    OsBlockForkScope();
    ~OsBlockForkScope();
    OsBlockForkScope(const OsBlockForkScope&) = delete;
    OsBlockForkScope& operator=(const OsBlockForkScope&) = delete;
};
