// OsNetPipes::PipeConnection: the TCP connection of one pipe.

#pragma once

#include <utility>
#include <vector>

#include "os/usb/os_netpipes.h"

// The TCP connection of one pipe. Each thread that uses the connection holds a shared pointer to
// this object. Another thread may close the socket at any time, which ends running transfers.
struct OsNetPipes::PipeConnection {
    // Ends the running read. If no read is running, this has no effect on the next read.
    void Cancel()
    {
        const OsGuard guard(lock);
        isCancelled = true;
        socket.CancelSelect();
    }
    // Called at the start of a read: discards an earlier Cancel.
    void ClearCancel()
    {
        const OsGuard guard(lock);
        if (std::exchange(isCancelled, false)) {
            int ignored = 0;
            std::ignore = socket.Select(&ignored, nullptr, nullptr, 1);
        }
    }
    // Called after a failed read: returns true if Cancel was called during this read.
    bool WasCancelled()
    {
        const OsGuard guard(lock);
        return std::exchange(isCancelled, false);
    }

    COsSocket socket;
    std::atomic<bool> isReleased = false; // closed by Release, and not lost
    // The next four members describe a network message (frame) that was read only in part. Only the
    // reading thread uses them.
    uint8_t header[16];
    unsigned headerRead = 0;
    uint32_t unreadSize = 0;         // bytes of the frame that haven't been returned yet
    std::vector<uint8_t> unreadData; // their first bytes, if they were read before a cancel

    OsMutex lock;
    bool isCancelled OS_GUARDED_BY(lock) = false;
};
