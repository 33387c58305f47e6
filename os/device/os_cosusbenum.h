// COsUsbEnum: all devices on the USB cable, for installers and other programs.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/device/os_usbfind.h"

class COsUsbEnumImpl;

// Empty until UpdateList. A record tells the vendor and the product, and lives until the next one.
class OS_EXPORT COsUsbEnum {
public:
    COsUsbEnum();
    ~COsUsbEnum();

    void UpdateList();
    // Null at the end. Who asks is for those who look for a lock: there is none here.
    OsUsbFind* GetFirst(const char* a_function, const char* a_file, long a_line);
    OsUsbFind* GetNext();

private:
    OsPtr<COsUsbEnumImpl> m_impl;
};
