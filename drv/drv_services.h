// The OS services, for the functions that the library exports: each takes a part in them while its
// object lives.

#pragma once

// False when they can't run any more: they start once in the life of a process.
bool DrvOsServicesStart(const char* a_openingTask);
void DrvOsServicesStop();
