// What goes over the pipes, for people who read the log while debugging.

#pragma once

#include "os/usb/os_cosusbimpl.h"

void OsUsbTraceRequest(const COsUsbImpl::Request& a_request, int a_timeout);
// Of reads: a write was shown before it went.
void OsUsbTraceResult(const COsUsbImpl::Request& a_request, unsigned a_length);
