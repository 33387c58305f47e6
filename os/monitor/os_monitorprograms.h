// OsButtonPrograms: starts the programs that users have assigned to the buttons of their scanners.
// Only the scanner service's own program uses this class, when it runs on a user's desktop.

#pragma once

#include "os/file/os_cosfile.h"

class OsButtonPrograms {
public:
    // Starts to watch the .events files, in which the scanner service reports pressed buttons. For
    // each new event, starts the program that the user has assigned to the button.
    void MonitorStart();
    void MonitorStop() { m_eventWatch.MonitorStop(); }

private:
    void StartProgramsForNewEvents();

    COsFile m_eventWatch; // watches the .events files
};
