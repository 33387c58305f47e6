// Simulates the scanner's side of a USB connection, to test the transport (COsUsb). Sends back all
// data that it receives. The rest of the simulator doesn't use this connection.

#include <algorithm>
#include <string>

#include "os/base/os_mutex.h"

static OsMutex s_lock;
static std::string s_written OS_GUARDED_BY(s_lock);

// The transport calls this function instead of sending a request to a pipe. Returns 0 for success.
extern "C" __attribute__((visibility("default"))) int
SimulationCallback(int, unsigned long, const void* a_in, unsigned long a_inSize, void* a_out,
                   unsigned long a_outSize, unsigned* a_transferred, unsigned long, void*, void*)
{
    const OsGuard guard(s_lock);
    size_t count = a_inSize;
    if (a_out == nullptr) {
        s_written.append(static_cast<const char*>(a_in), count);
    } else {
        count = s_written.copy(static_cast<char*>(a_out), a_outSize);
        s_written.erase(0, count);
    }
    *a_transferred = static_cast<unsigned>(count);
    return 0;
}
