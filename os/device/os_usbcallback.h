// Types for programs that use or monitor scanners through COsUsb: the purpose of the program, and
// the data for callbacks.

#pragma once

#include <cstdint>

class COsUsb;
enum EOSUSBPIPE : int;

// The purpose for which a program creates a COsUsb.
enum EOSUSBMONITORMODE : int {
    OS_USBMONITORMODE_NONE = 0,       // to use a scanner
    OS_USBMONITORMODE_FILTER = 1,     // to let users choose their scanners
    OS_USBMONITORMODE_SERVICE = 2,    // to run the scanner service
    OS_USBMONITORMODE_CALLBACK = 3,   // to receive the messages of the scanner service
    OS_USBMONITORMODE_NEWPNPLIST = 4, // to use a scanner that the scanner service has found
};

// The events for which a callback can be registered.
enum EOSUSBCALLBACK : int {
    OS_USBCALLBACK_UNDEFINED = 0,
    OS_USBCALLBACK_INTERRUPT = 1,         // the interrupt pipe has received a packet
    OS_USBCALLBACK_CONNECTIONCHANGED = 2, // the scanner was connected or disconnected
    OS_USBCALLBACK_SIMULATION = 5,        // replaces the transport for a simulated scanner
    OS_USBCALLBACK_LAST = 9,
};

// The argument of callbacks for OS_USBCALLBACK_INTERRUPT and OS_USBCALLBACK_CONNECTIONCHANGED (see
// COsUsb::RegisterCallback). Its size must not change, because other programs use it.
struct OsUsbCallback {
    uint32_t size;
    EOSUSBPIPE eosusbpipe; // the interrupt pipe, or none if the connection has changed
    EOSUSBCALLBACK eosusbcallback;
    void* context;
    uint32_t timeout;
    uint32_t status; // 0: a packet was received; 1: no more packets will be received
    uint8_t* data;
    uint32_t datasize;
    uint32_t received;
    int32_t connection; // an EOSUSBCONNECTION; 3: still connected after a device list change
    COsUsb* owner;
    uint8_t reserved[sizeof(void*) == 8 ? 280 : 300];
};
static_assert(sizeof(OsUsbCallback) == 344);
