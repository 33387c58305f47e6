// OsFileMonitorCallback: makes COsFile::MonitorStart call a method instead of a function.

#pragma once

#include "os/file/os_cosfile.h"
#include "os/process/os_costhread.h"

// Pass OsFileMonitorCallback<&Class::Method> as the callback of COsFile::MonitorStart, and the
// object as its argument. The method is called after each change. MonitorStart also calls its
// callback once before it returns, but this call isn't passed on to the method.
template <auto t_method>
EOSSTS OsFileMonitorCallback(void* a_file)
{
    using Class = std::remove_pointer_t<decltype(OsDeduceClass(t_method))>;
    if (auto* const owner = static_cast<Class*>(OsGetMonitorCallbackArgument(a_file))) {
        (owner->*t_method)();
    }
    return OS_STS_SUCCESS;
}
