// The name under which the shared files of events and mutexes know OsFd.

#pragma once

#include "os/base/os_fd.h"

using OsDescriptor = OsFd;
