// The OS services for DriverEntry, DataEntry and DeviceEvent. The services run as long as at least
// one of these functions needs them.

#pragma once

// Starts the OS services, or only counts the call if they are already running. a_openingTask is the
// <interfaceopen> task. Returns false on errors.
//
// The services can be started only once: after they have been stopped, or a start has failed, every
// further call fails.
bool DrvOsServicesStart(const char* a_openingTask);
// Call this once for each successful DrvOsServicesStart. The last call stops the services.
void DrvOsServicesStop();
