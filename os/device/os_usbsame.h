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
// Returns true if a_device matches a_known. a_how defines what has to match.
bool OsIsSame(const OsUsbFind& a_known, const OsUsbFind& a_device, OsSame a_how);

// Returns true if a_one is a better connection than a_other. USB is best, then Ethernet, then
// Wi-Fi, then a static address. OS_USBWIRE_UNDEFINED is the worst.
inline bool OsIsBetter(EOSUSBWIRE a_one, EOSUSBWIRE a_other)
{
    return a_one != OS_USBWIRE_UNDEFINED && (a_one < a_other || a_other == OS_USBWIRE_UNDEFINED);
}
