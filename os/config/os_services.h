// The exported start and stop of the OS services, for every module that shares the library.

#pragma once

// The <arguments> text that the next start reads; callers set it before they start.
extern const char* g_szOsXml;

extern "C" {
// Null, or an <arguments> text with the addresses of the caller's own configuration table.
void OsServicesStart(const char* a_callerTable);
void OsServicesStop();
// Publishes the arguments that started programs and libraries inherit.
void OsServicesSetArguments(const char* a_logPath, const char* a_logModel, const char* a_logLevel,
                            const char* a_arguments, const char* a_rootPath,
                            bool a_fromInterfaceOpen, bool a_forceSetAccess);
// Takes the opening task before the services start: no log, no configuration yet.
int OsServicesProcessInterfaceOpen(const char* a_task, int a_reserved);
}
