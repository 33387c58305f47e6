// The OS services for the exported functions. The services run as long as at least one of these
// functions needs them.

#pragma once

// Starts the OS services, or counts another user if they are already running. a_openingTask is the
// <interfaceopen> task. Returns false if the services can't be started. That is always so after
// they have been stopped, because they can be started only once in a process.
bool DrvOsServicesStart(const char* a_openingTask);
// Call this once for each successful DrvOsServicesStart. The last call stops the services.
void DrvOsServicesStop();
