// One connection of OsNetPipes.

#pragma once

#include <utility>
#include <vector>

#include "os/usb/os_netpipes.h"

// Whoever uses it keeps it alive; its end closes it under him.
struct OsNetPipes::Link {
    // Ends the read that runs. One that comes when nobody reads is forgotten with the next read.
    void Cancel()
    {
        const OsGuard guard(lock);
        isCancelled = true;
        socket.CancelSelect();
    }
    void ForgetCancel()
    {
        const OsGuard guard(lock);
        if (std::exchange(isCancelled, false)) {
            int ignored = 0;
            std::ignore = socket.Select(&ignored, nullptr, nullptr, 1);
        }
    }
    bool WasCancelled()
    {
        const OsGuard guard(lock);
        return std::exchange(isCancelled, false);
    }

    COsSocket socket;
    std::atomic<bool> isReleased = false; // not lost
    // Of the reader: a frame that was read in part.
    uint8_t header[16];
    unsigned headerRead = 0;
    uint32_t rest = 0;
    std::vector<uint8_t> begun; // of the rest, what was read already

    OsMutex lock;
    bool isCancelled OS_GUARDED_BY(lock) = false;
};
