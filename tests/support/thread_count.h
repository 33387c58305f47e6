// Counts and observes the threads of this process.

#pragma once

int CountThreads();

// Waits until the process has at most a_maxCount threads. Returns false if it still has more after
// 10 seconds. The system may show a thread for a moment after it was joined.
bool WaitForThreadCount(int a_maxCount);

// Waits until the other threads have waited ten times in total. Call it before checking that
// something has not happened: by then, a thread that polls has normally polled again, even on a
// busy machine.
bool WaitForOtherThreadsToPoll();
