// OsWatchMethod: a method in place of the function that COsFile::MonitorStart calls with its file.

#pragma once

#include "os/file/os_cosfile.h"
#include "os/process/os_costhread.h"

// The method of the argument that was given there. The first call, which only says that the watch
// stands, isn't passed on.
template <auto t_method>
EOSSTS OsWatchMethod(void* a_file)
{
    using Class = std::remove_pointer_t<decltype(OsClassOf(t_method))>;
    if (auto* const owner = static_cast<Class*>(OsMonitorOwner(a_file))) {
        (owner->*t_method)();
    }
    return OS_STS_SUCCESS;
}
