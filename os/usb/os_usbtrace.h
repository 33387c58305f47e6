// What goes over the pipes, for people who read the log while debugging.

#pragma once

#include "os/usb/os_cosusbimpl.h"

// Before it goes, with what is written. a_timeout: the pipe's own.
void OsUsbTraceRequest(const COsUsbImpl::Request& a_request, unsigned a_timeout);
void OsUsbTraceResult(const COsUsbImpl::Request& a_request, unsigned a_length); // of reads
void OsUsbTraceDevice(const OsUsbFind& a_device);                               // that was found
