// Logs the requests to a scanner and their data, for debugging.

#pragma once

#include "os/usb/os_cosusbimpl.h"

// Logs a request before it is sent, with the data to write. a_timeoutMs is the time-out of the pipe
// in milliseconds.
void OsLogUsbRequest(const COsUsbImpl::IoctlRequest& a_request, unsigned a_timeoutMs);
// Logs the data that a request has read.
void OsLogUsbReadData(const COsUsbImpl::IoctlRequest& a_request, unsigned a_length);
// Logs the record of a scanner that was found.
void OsLogFoundScanner(const OsUsbFind& a_device);
