// One answer for all who compare scanners: is it the same one, and which connection is better?

#pragma once

#include "os/device/os_usbfind.h"

// What has to be equal. What one of the records doesn't tell speaks against nobody.
enum class OsSame {
    MODEL,      // vendor and product
    SCANNER,    // the same machine, wherever it is connected
    CONNECTION, // the same machine on the same kind of connection
    ENTRY,      // all that the known record asks for, which may be a model's or somebody's choice
};
bool OsIsSame(const OsUsbFind& a_known, const OsUsbFind& a_device, OsSame a_how);

// The cable before the network, and that before an address that somebody has given.
inline bool OsIsBetter(EOSUSBWIRE a_one, EOSUSBWIRE a_other)
{
    return a_one != OS_USBWIRE_UNDEFINED && (a_one < a_other || a_other == OS_USBWIRE_UNDEFINED);
}
