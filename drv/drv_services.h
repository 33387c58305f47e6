// The OS services for the exported functions. The services run as long as at least one of these
// functions needs them.

#pragma once

// Starts the OS services. If they are already running, only counts the call. a_openingTask is the
// <interfaceopen> task. Returns false if the services can't be started. After they have been
// stopped, or a start has failed, they can't be started again until the library is reloaded.
bool DrvOsServicesStart(const char* a_openingTask);
// Call this once for each successful DrvOsServicesStart. The last call stops the services.
void DrvOsServicesStop();
