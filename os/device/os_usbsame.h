// Compares device records, and connections.

#pragma once

#include "os/device/os_usbfind.h"

// Defines what has to match when two records are compared. A record without a serial number matches
// every serial number.
enum class OsSame {
    MODEL,      // the vendor and the product
    SCANNER,    // the same scanner on any connection
    CONNECTION, // the same scanner on the same type of connection
    ENTRY,      // everything that a_known specifies, which may be a model or a user's choice
};
// Returns true if a_device matches a_known. a_criterion defines what has to match.
bool OsIsSameDevice(const OsUsbFind& a_known, const OsUsbFind& a_device, OsSame a_criterion);

// Returns true if a_connection is a better connection than a_otherConnection. USB is best, then
// Ethernet, then Wi-Fi, then a static address. OS_USBWIRE_UNDEFINED is the worst.
inline bool OsIsBetterConnection(EOSUSBWIRE a_connection, EOSUSBWIRE a_otherConnection)
{
    return a_connection != OS_USBWIRE_UNDEFINED &&
           (a_connection < a_otherConnection || a_otherConnection == OS_USBWIRE_UNDEFINED);
}
