// Detects programs that install or remove drivers.

#pragma once

// Returns true if a program is running that installs drivers and connects scanners (a_programMask
// 1), or one that removes drivers (a_programMask 2). a_programMask 3 checks for both. *a_pid
// receives the program's process id, or 0. a_pid may be null.
bool OsIsInstallerRunning(int a_programMask, unsigned long long* a_pid = nullptr);
