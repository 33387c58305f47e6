// Logs the requests to a scanner and their data, for debugging.

#pragma once

#include "os/usb/os_cosusbimpl.h"

// Logs a request before it is sent, with the data to write. a_timeout is the time-out of the pipe
// in milliseconds.
void OsUsbTraceRequest(const COsUsbImpl::Request& a_request, unsigned a_timeout);
// Logs the data that a request has read.
void OsUsbTraceResult(const COsUsbImpl::Request& a_request, unsigned a_length);
// Logs the record of a scanner that was found.
void OsUsbTraceDevice(const OsUsbFind& a_device);
