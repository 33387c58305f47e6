// The threads of this process, as the system counts them.

#pragma once

int CountThreads();

// True as soon as no more than that are left. A joined thread may show for a moment longer.
bool AreThreadsDownTo(int a_count);

// For what must not happen: true as soon as the other threads have rested ten times more. Whoever
// looks again after each pause has looked by then, however busy the machine is.
bool HaveOthersLooked();
