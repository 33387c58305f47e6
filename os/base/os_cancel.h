// Where a thread may be cancelled: only where it waits. Everywhere else cancelling is off, so that
// a file, a lock or a list is never left half done, and no cancel meets a destructor, which would
// end the whole process.

#pragma once

#include <poll.h>

// Whatever waits is a place where a thread of ours may end: it waits while an OsMayCancel lives.
// So is foreign code that may hang, such as a device library.
class OsMayCancel {
public:
    OsMayCancel();
    ~OsMayCancel();
    OsMayCancel(const OsMayCancel&) = delete;
    OsMayCancel& operator=(const OsMayCancel&) = delete;

private:
    int m_before = 0;
};

// For waits that the system doesn't cancel.
void OsCancelPoint();

// The system's poll, as a place where the thread may end.
int OsPoll(pollfd* a_descriptors, nfds_t a_count, int a_milliseconds);

// Not even waits end the thread while this lives. Two places need it: the end of an object, which
// may wait for others, and the doors through which the threads of a host come in.
class OsNoCancel {
public:
    OsNoCancel();
    ~OsNoCancel();
    OsNoCancel(const OsNoCancel&) = delete;
    OsNoCancel& operator=(const OsNoCancel&) = delete;

private:
    int m_before = 0;
};
