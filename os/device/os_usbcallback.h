// What programs are told of the scanners that they drive or watch.

#pragma once

#include <cstdint>

class COsUsb;
enum EOSUSBPIPE : int;

enum EOSUSBMONITORMODE : int {
    OS_USBMONITORMODE_NONE = 0,   // drives a scanner
    OS_USBMONITORMODE_FILTER = 1, // edits which scanners the users have chosen
    OS_USBMONITORMODE_SERVICE = 2,
    OS_USBMONITORMODE_CALLBACK = 3,   // a client of the service that gets its messages
    OS_USBMONITORMODE_NEWPNPLIST = 4, // drives a scanner that the service has found
};

enum EOSUSBCALLBACK : int {
    OS_USBCALLBACK_UNDEFINED = 0,
    OS_USBCALLBACK_INTERRUPT = 1,         // of a pipe: a packet of the interrupt pipe
    OS_USBCALLBACK_CONNECTIONCHANGED = 2, // of the device
    OS_USBCALLBACK_SIMULATION = 5,        // of a pipe: a SimulationCallback in its place
    OS_USBCALLBACK_LAST = 9,
};

// What a callback is told. Other programs know its size.
struct OsUsbCallback {
    uint32_t size;
    EOSUSBPIPE eosusbpipe; // the interrupt pipe, or none for a change of the connection
    EOSUSBCALLBACK eosusbcallback;
    void* context;
    uint32_t timeout;
    uint32_t status; // 0: a packet came; 1: no more will come
    uint8_t* data;
    uint32_t datasize;
    uint32_t received;
    int32_t connection; // EOSUSBCONNECTION; 3: connected again while it was connected
    COsUsb* owner;
    uint8_t reserved[sizeof(void*) == 8 ? 280 : 300];
};
static_assert(sizeof(OsUsbCallback) == 344);
