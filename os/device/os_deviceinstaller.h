// Does somebody install or remove drivers, or connect scanners?

#pragma once

bool OsIsInstallerRunning(int a_mask, unsigned long long* a_pid = nullptr);
