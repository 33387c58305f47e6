// Starts and stops the OS services: the log, the memory manager, the configuration and the locale.

#pragma once

#include "os/base/os_export.h"

// The <arguments> text for the next start of the OS services. It describes the program that starts
// them, with these elements, among others:
//     <uniquename>      name of the program's folder and log file
//     <entity>          application, driver, utility, apputility or dll (see EOSCFGENTITY)
//     <loglevel>        debug level of the log
//     <version>         version and date of the program
//     <forcesetaccess>  "true": all users get access to the data folder
// In the default text, <uniquename> is "driver" and <entity> is "utility".
extern const char* g_szOsXml;

extern "C" {
// Sets g_szOsXml, the <arguments> text for the next start of the OS services. Code outside the
// library must use this function, because it can't access the variable. The string isn't copied, so
// it must remain valid.
OS_EXPORT void OsServicesSetXml(const char* a_argumentsXml);
// Starts the OS services. If they are running already, only loads the caller's configuration keys
// (a_configKeysXml). Each start needs a call of OsServicesStop.
//
// a_configKeysXml describes the caller's own configuration keys, or is null. It is an <arguments>
// text with the addresses of three arrays, as hexadecimal numbers:
//     <cfgsectionptr>  the sections, an array of OsCfgNamedId
//     <cfgtagptr>      the keys, an array of OsCfgNamedId
//     <cfgdataptr>     the default values: const char* values[sectionCount + 1][keyCount + 1]
//
// The sections have the numbers 1001, 1002 and so on, and so do the keys. For example, values[2][1]
// is the default value of the key 1001 in the section 1002.
OS_EXPORT void OsServicesStart(const char* a_configKeysXml);
// Ends the caller's use of the OS services. They stop when this function has been called once for
// each start.
OS_EXPORT void OsServicesStop();
// Sets the <arguments> text for the programs that this process starts and the libraries that it
// loads. If a_arguments isn't null, it contains the new text. Otherwise, the text is created from
// these arguments:
// - a_logPath: the log folder
// - a_logModel: the scanner model to which the text applies
// - a_rootPath: the data folder
// - a_fromInterfaceOpen, a_forceSetAccess: values for other libraries; this library doesn't read
//   them
//
// If a_logPath, a_logModel or a_rootPath is null, its current value is kept.
//
// The function also sets the debug level of the log: to a_logLevel if a_arguments is null,
// otherwise to the <loglevel> in a_arguments. If a_logLevel is null, the debug level doesn't
// change.
//
// If the <arguments> text of this process (g_szOsXml) contains <inherit>false</inherit>, the
// function does nothing.
OS_EXPORT void OsServicesSetArguments(const char* a_logPath, const char* a_logModel,
                                      const char* a_logLevel, const char* a_arguments,
                                      const char* a_rootPath, bool a_fromInterfaceOpen,
                                      bool a_forceSetAccess);
// Prepares the OS services for the front end that opens the driver. a_task is the task with
// <interfaceopen>. Call this function before OsServicesStart. Always returns 0.
OS_EXPORT int OsServicesProcessInterfaceOpen(const char* a_task, int a_reserved);
}

// Like OsServicesStart, but returns false if there wasn't enough memory. The OS services are then
// not running, or they are running without the caller's configuration keys. Call OsServicesStop
// even if this function has returned false.
bool OsServicesTryStart(const char* a_configKeysXml);
