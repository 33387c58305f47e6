// OsUsbOpen: which scanner a transport opens, and which of its pipes.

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
    OS_USBPIPE_BULKINTERRUPT = 7, // the same on a bulk pipe
    OS_USBPIPE_LOCKIN = 8,
    OS_USBPIPE_LOCKOUT = 9,
    OS_USBPIPE_MGRIN = 10,
    OS_USBPIPE_MGROUT = 11,
    OS_USBPIPE_BULKOUTINTERRUPT = 12,
    OS_USBPIPE_LAST = 13,
};

constexpr bool OsUsbIsPipe(int a_pipe)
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
    OS_USBPIPEFLAGS_PAUSE = 1, // others can be asked to leave it alone for a while
    OS_USBPIPEFLAGS_ALTERNATE = 2,
    OS_USBPIPEFLAGS_MONITORBUTTONEVENTS = 4, // only for those who monitor the buttons
    OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS = 8,
    OS_USBPIPEFLAGS_BULKINTERRUPT = 16,
    OS_USBPIPEFLAGS_REMOVEFROMWINDOWS = 32,
    OS_USBPIPEFLAGS_REMOVEFROMNET = 64,
    OS_USBPIPEFLAGS_OPENUSBRESET = 128, // the interface is reset when it is opened
    OS_USBPIPEFLAGS_LAST = 129,
};

struct OsUsbPipeEntry {
    EOSUSBPIPE eosusbpipe;
    uint8_t endpoint;
    uint32_t flags;
    char socketport[16]; // of a network scanner
};

// Other programs fill it as well. Start from a zeroed one (OsUsbOpen request = {}).
struct OsUsbOpen {
    OsUsbFind* pvHandle; // the scanner, as the search gave it
    bool mainmodel;      // and no flatbed accessory: set by the transport
    bool monitorbuttonevents;
    bool nolock;
    int32_t locktimeout; // ms; -1: no limit
    uint8_t configuration;
    uint8_t interface;
    uint8_t alternate;
    std::array<OsUsbPipeEntry, 14> pipes; // the first without a pipe ends the list
    bool keep;                            // the transport remembers the request after a close
    OsUsbFind device;
};

// Takes from an <osusbopen> text what it names; the rest stays.
EOSSTS OsUsbReadOpen(const char* a_text, OsUsbOpen* a_request);
