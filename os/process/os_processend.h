// The end of a process that leaves something open.
//
// exit() ends last what was made first. Libraries of others make objects whenever they do something
// new, and our end needs them: so it is registered anew behind that, and comes before theirs.

#pragma once

#include <functional>

// Behind each task of the host: a_end ends what is open. A process does that once, and a forked
// child only after a task of its own.
void OsExpectEnd(void (*a_end)());
// Behind what a library has done for the first time.
void OsNoteNewObjects();

// For that part of a_end which calls libraries: on a thread of its own, where one can do it.
void OsEndElsewhere(const std::function<void()>& a_end);
