// Detects programs that set up scanners or remove the software.

#pragma once

// Returns true if a program is running that sets up scanners (a_programMask is 1) or removes the
// software (a_programMask is 2). With 3, both are checked. *a_pid receives the id of the process,
// or 0. a_pid may be null.
bool OsIsInstallerRunning(int a_programMask, unsigned long long* a_pid = nullptr);
