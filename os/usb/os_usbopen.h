// OsUsbOpen: specifies which scanner to open, and which of its pipes.

#pragma once

#include <array>

#include "os/device/os_usbfind.h"

enum EOSUSBPIPE : int {
    OS_USBPIPE_UNDEFINED = 0,
    OS_USBPIPE_BULKIN = 1,
    OS_USBPIPE_BULKOUT = 2,
    OS_USBPIPE_CONTROL = 3,
    OS_USBPIPE_IMAGEFRONT = 4,
    OS_USBPIPE_IMAGEREAR = 5,
    OS_USBPIPE_INTERRUPT = 6,     // events of the device
    OS_USBPIPE_BULKINTERRUPT = 7, // events of the device, on a bulk pipe
    OS_USBPIPE_LOCKIN = 8,
    OS_USBPIPE_LOCKOUT = 9,
    OS_USBPIPE_MGRIN = 10,
    OS_USBPIPE_MGROUT = 11,
    OS_USBPIPE_BULKOUTINTERRUPT = 12,
    OS_USBPIPE_LAST = 13,
};

constexpr bool OsUsbIsValidPipe(int a_pipe)
{
    return a_pipe > OS_USBPIPE_UNDEFINED && a_pipe < OS_USBPIPE_LAST;
}
constexpr bool OsUsbIsOutPipe(EOSUSBPIPE a_pipe)
{
    return a_pipe == OS_USBPIPE_BULKOUT || a_pipe == OS_USBPIPE_LOCKOUT ||
           a_pipe == OS_USBPIPE_MGROUT || a_pipe == OS_USBPIPE_BULKOUTINTERRUPT;
}

enum EOSUSBPIPEFLAGS : unsigned {
    OS_USBPIPEFLAGS_UNDEFINED = 0,
    OS_USBPIPEFLAGS_PAUSE = 1, // opened even if the buttons aren't monitored
    OS_USBPIPEFLAGS_ALTERNATE = 2,
    OS_USBPIPEFLAGS_MONITORBUTTONEVENTS = 4,    // only opened if the buttons are monitored
    OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS = 8, // only opened if they aren't monitored
    OS_USBPIPEFLAGS_BULKINTERRUPT = 16,
    OS_USBPIPEFLAGS_REMOVEFROMWINDOWS = 32,
    OS_USBPIPEFLAGS_REMOVEFROMNET = 64,
    OS_USBPIPEFLAGS_OPENUSBRESET = 128, // the interface may be reset when it is opened
    OS_USBPIPEFLAGS_LAST = 129,
};

struct OsUsbPipeEntry {
    EOSUSBPIPE eosusbpipe;
    uint8_t endpoint;
    uint32_t flags;
    char socketport[16]; // only logged, because network scanners report their TCP ports
};

// A request to open a scanner (see COsUsb::OpenAndLock). Other programs also use this struct, so
// its layout must not change. Initialize it with zeros: OsUsbOpen request = {}.
struct OsUsbOpen {
    OsUsbFind* pvHandle;      // the scanner, as FindFirstConnected has returned it
    bool mainmodel;           // false for a flatbed accessory; set by the transport
    bool monitorbuttonevents; // the device library monitors the buttons
    bool nolock;              // open the scanner without locking it
    int32_t locktimeout;      // milliseconds; -1: no limit
    uint8_t configuration;
    uint8_t interface;
    uint8_t alternate;
    std::array<OsUsbPipeEntry, 14> pipes; // the first entry without a pipe ends the list
    bool keep;                            // the transport keeps the request after Close
    OsUsbFind device;                     // if empty, filled by the transport
};

// Reads an <osusbopen> element into a_request. Members that the text doesn't contain remain
// unchanged.
EOSSTS OsParseUsbOpenRequest(const char* a_xml, OsUsbOpen* a_request);
