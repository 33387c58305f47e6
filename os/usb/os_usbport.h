// OsUsbPort: the pipes of an open scanner, over USB or the network.

#pragma once

#include "os/base/os_status.h"
#include "os/usb/os_usbopen.h"

// The pipes to open. The index is the EOSUSBPIPE; unused entries are zero.
using OsUsbPipes = std::array<OsUsbPipeEntry, 14>;

// The pipes of an open scanner. Any thread may start a transfer, but each pipe handles only one at
// a time. Keep this object alive during a transfer, so that the scanner stays open.
class OsUsbPort {
public:
    virtual ~OsUsbPort() = default;

    // Reads data from a pipe. *a_read is also set after a failure. If a_timeoutMs is 0, there is no
    // time limit. If a_returnsPartialData is true, a read from a network scanner ends as soon as
    // any data has arrived.
    virtual EOSSTS Read(EOSUSBPIPE a_pipe, uint8_t* a_data, unsigned a_size, unsigned* a_read,
                        unsigned a_timeoutMs, bool a_returnsPartialData) = 0;
    // Writes data to a pipe. *a_written is also set after a failure. If a_timeoutMs is 0, there is
    // no time limit.
    virtual EOSSTS Write(EOSUSBPIPE a_pipe, const uint8_t* a_data, unsigned a_size,
                         unsigned* a_written, unsigned a_timeoutMs) = 0;
    // Performs a control transfer. The setup packet a_setup contains the length of a_data.
    virtual EOSSTS Control(const uint8_t* a_setup, uint8_t* a_data, unsigned* a_transferred,
                           unsigned a_timeoutMs) = 0;
    // Returns true if the last read of a pipe has left data, which the next read returns.
    virtual bool HasUnreadData(EOSUSBPIPE) const { return false; }
    virtual void Cancel(EOSUSBPIPE a_pipe) = 0; // cancels the running transfer
    virtual void CancelAllTransfers() = 0;      // cancels all transfers, and allows no new ones
    virtual bool HasPipe(EOSUSBPIPE a_pipe) const = 0;
    virtual int IsSecure() const { return 0; } // 303: TLS 1.2; 304: TLS 1.3; 0: not encrypted

    // The default time-out in milliseconds.
    static constexpr unsigned ms_defaultTimeoutMs = 120000;
    // Returns the default time-out of a pipe in milliseconds; 0 means no limit. It applies if the
    // device library hasn't set another time-out.
    virtual unsigned Timeout(EOSUSBPIPE) const { return ms_defaultTimeoutMs; }
    // Prepares transfers of a_wantedSize bytes. Returns the maximum size of one transfer, which can
    // be smaller.
    virtual unsigned NegotiateTransferSize(unsigned a_wantedSize) { return a_wantedSize; }

    // Reserves the scanner, so that no other process can use it until Release is called.
    virtual EOSSTS Claim() = 0;
    virtual EOSSTS Release() = 0; // ends the reservation
};
