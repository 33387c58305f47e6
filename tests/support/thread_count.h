// Counts and observes the threads of this process.

#pragma once

int CountThreads();

// Waits until the process has at most a_maxCount threads, because the system may still show a
// thread that was just joined. Returns false after 10 seconds.
bool WaitForThreadCount(int a_maxCount);

// Waits until the other threads have waited ten times in total. Call this before checking that
// something has not happened, so that threads that poll have normally polled again.
bool WaitForOtherThreadsToPoll();
