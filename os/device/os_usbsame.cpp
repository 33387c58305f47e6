#include "os/device/os_usbsame.h"

#include <cstdlib>
#include <cstring>
#include <strings.h>

#include "os/config/os_coscfg.h"

static bool IsSet(const char* a_text) { return *a_text != '\0'; }
static long long ToNumber(const char* a_text) { return strtoll(a_text, nullptr, 10); }

static bool AreEqualOrAnyEmpty(const char* a_first, const char* a_second,
                               int (*a_compare)(const char*, const char*) = strcmp)
{
    return !IsSet(a_first) || !IsSet(a_second) || a_compare(a_first, a_second) == 0;
}

// Returns false if the serial number is empty or consists only of zeros, because several scanners
// can have such a number.
static bool IsRealSerialNumber(const char* a_number)
{
    return a_number[strspn(a_number, "0")] != '\0';
}

static bool CanBeSameSerialNumber(const char* a_first, const char* a_second)
{
    return !IsRealSerialNumber(a_first) || !IsRealSerialNumber(a_second) ||
           strcmp(a_first, a_second) == 0 ||
           COsCfg::GetLong(OS_CFGTAG_FORCE_USB_SKIP_SERIAL_NUMBER_LOCK, 0) != 0;
}

static bool IsSerialNumberInRange(const char* a_number, const OsUsbFind& a_model)
{
    const char* const minimum = a_model.minimumserialnumber;
    const char* const maximum = a_model.maximumserialnumber;
    return !IsSet(a_number) || ((!IsSet(minimum) || ToNumber(a_number) >= ToNumber(minimum)) &&
                                (!IsSet(maximum) || ToNumber(a_number) <= ToNumber(maximum)));
}

// Returns true if both records describe the same ad-hoc network, or if a_device.ssidadhoc is empty.
static bool CanBeSameNetwork(const OsUsbFind& a_known, const OsUsbFind& a_device)
{
    return !IsSet(a_device.ssidadhoc) || (strcmp(a_device.ssidadhoc, "true") == 0 &&
                                          strcasecmp(a_known.nicguid, a_device.nicguid) == 0 &&
                                          strcmp(a_known.ssid.hex, a_device.ssid.hex) == 0);
}

// Returns true if a_device matches everything that a_known specifies. The caller has already
// compared the vendor and the product.
static bool MatchesEntry(const OsUsbFind& a_known, const OsUsbFind& a_device)
{
    return (a_device.eosusbwire == OS_USBWIRE_UNDEFINED ||
            a_known.eosusbwire == a_device.eosusbwire) &&
           (a_known.adapterindex == 0 || a_device.adapterindex == 0 ||
            a_known.adapterindex == a_device.adapterindex) &&
           AreEqualOrAnyEmpty(a_known.serialnumber, a_device.serialnumber) &&
           CanBeSameNetwork(a_known, a_device) &&
           (a_known.eosusbwire != OS_USBWIRE_USB ||
            AreEqualOrAnyEmpty(a_known.devicefilename, a_device.devicefilename, strcasecmp)) &&
           IsSerialNumberInRange(a_device.serialnumber, a_known);
}

bool OsIsSameDevice(const OsUsbFind& a_known, const OsUsbFind& a_device, OsSame a_criterion)
{
    if (a_known.vid != a_device.vid || a_known.pid != a_device.pid) {
        return false;
    }
    switch (a_criterion) {
    case OsSame::MODEL:
        return true;
    case OsSame::SCANNER:
        return CanBeSameSerialNumber(a_known.serialnumber, a_device.serialnumber) &&
               IsSerialNumberInRange(a_device.serialnumber, a_known);
    case OsSame::CONNECTION:
        return a_known.eosusbwire == a_device.eosusbwire &&
               AreEqualOrAnyEmpty(a_known.serialnumber, a_device.serialnumber);
    case OsSame::ENTRY:
        return MatchesEntry(a_known, a_device);
    }
    return false;
}
