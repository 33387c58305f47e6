// The pipes of an open scanner, whatever carries them.

#pragma once

#include "os/base/os_status.h"
#include "os/usb/os_usbopen.h"

// The pipes that a request leaves, each at the place of its number.
using OsUsbPipes = std::array<OsUsbPipeEntry, 14>;

// One transfer at a time on each pipe, from any thread. Whoever runs one keeps the object alive, so
// that the scanner stays open until its last transfer has ended.
class OsUsbPort {
public:
    virtual ~OsUsbPort() = default;

    // The counts also tell what went before a failure. OS_STS_DISCONNECTED: the scanner has gone.
    // A time-out of 0 sets no limit.
    virtual EOSSTS Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                        unsigned a_milliseconds, bool a_isVariable) = 0;
    virtual EOSSTS Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size,
                         unsigned* a_written, unsigned a_milliseconds) = 0;
    // A setup packet, which also tells the length of the data.
    virtual EOSSTS Control(const uint8_t* a_setup, uint8_t* a_data, unsigned* a_moved,
                           unsigned a_milliseconds) = 0;
    // Whether the next read of a pipe gives the rest of what the last one has begun.
    virtual bool HasRest(EOSUSBPIPE) const { return false; }
    virtual void Cancel(EOSUSBPIPE a_pipe) = 0; // the transfer that runs
    virtual void End() = 0;                     // cancels everything, for good
    virtual bool HasPipe(EOSUSBPIPE a_pipe) const = 0;
    virtual int IsSecure() const { return 0; } // 303 is TLS 1.2, 304 TLS 1.3

    // Milliseconds, when nobody has set others; 0: no limit.
    static constexpr unsigned ms_timeout = 120000;
    virtual unsigned Timeout(EOSUSBPIPE) const { return ms_timeout; }
    // Makes room for a transfer of a_chunk bytes; gives how many there is room for.
    virtual unsigned FitChunk(unsigned a_chunk) { return a_chunk; }

    // Between Claim and Release nobody else uses the scanner.
    virtual EOSSTS Claim() = 0;
    virtual EOSSTS Release() = 0;
};
