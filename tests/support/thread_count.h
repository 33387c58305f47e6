// The threads of this process, as the system counts them.

#pragma once

int CountThreads();

// True as soon as no more than that are left. A joined thread may show for a moment longer.
bool AreThreadsDownTo(int a_count);
