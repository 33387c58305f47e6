// Functions that end the library's work when the process exits, if the host process hasn't done so.
//
// exit() calls exit handlers in the reverse order of their registration. The handler of this
// library still needs other libraries, such as device libraries, so it must run before their
// handlers. Other libraries may register a handler at any time, often when a function is used for
// the first time. That is why the library registers its own handler again afterwards.

#pragma once

#include <csignal>
#include <functional>

// The signals that usually end a program. Many host processes have a handler for them that calls
// exit().
inline constexpr int g_osEndingSignals[] = {SIGHUP, SIGINT, SIGQUIT, SIGTERM};

// Makes the process call a_exitFunction when it exits or unloads this library. Call
// OsRegisterExitHandler after each task of the host process, because OsReregisterExitHandler relies
// on these calls. a_exitFunction is still called only once. A forked child process calls
// a_exitFunction only if the child itself has called OsRegisterExitHandler.
void OsRegisterExitHandler(void (*a_exitFunction)());
// Registers the exit handler of this library again, so that it runs before the exit handlers of
// other libraries. Call this function when another library may have created static objects, because
// their destructors are exit handlers, too. For example, call it when a device library has executed
// a command for the first time.
//
// The other library may also create such objects a little later, in one of its threads. Therefore
// each of the next five calls of OsRegisterExitHandler registers the handler again, too.
void OsReregisterExitHandler();

// Runs a_work and waits until it returns. a_work is the part of the exit handler that calls other
// libraries. The function runs a_work in a new thread if possible, because other libraries may have
// already destroyed the data that they store for the exiting thread.
void OsRunInNewThreadAtExit(const std::function<void()>& a_work);
