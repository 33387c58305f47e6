// The exported start and stop of the OS services, for every module that shares the library.

#pragma once

#include "os/base/os_export.h"

// The <arguments> text that the next start reads; callers set it before they start.
extern const char* g_szOsXml;

extern "C" {
// Sets g_szOsXml for a program that is linked with the library: each library has its own.
OS_EXPORT void OsServicesSetXml(const char* a_arguments);
// Null, or an <arguments> text with the addresses of the caller's own configuration table.
OS_EXPORT void OsServicesStart(const char* a_callerTable);
OS_EXPORT void OsServicesStop();
// Publishes the arguments that started programs and libraries inherit.
OS_EXPORT void OsServicesSetArguments(const char* a_logPath, const char* a_logModel,
                                      const char* a_logLevel, const char* a_arguments,
                                      const char* a_rootPath, bool a_fromInterfaceOpen,
                                      bool a_forceSetAccess);
// Takes the opening task before the services start: no log, no configuration yet.
OS_EXPORT int OsServicesProcessInterfaceOpen(const char* a_task, int a_reserved);
}

// The same start, for callers inside. False when memory was too short for all of it: then there are
// no services, or none of the caller's own keys. Who has started them stops them in any case.
bool OsServicesTryStart(const char* a_callerTable);
