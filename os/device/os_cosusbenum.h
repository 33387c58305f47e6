// COsUsbEnum: lists all connected USB devices, for installers and other programs.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/device/os_usbfind.h"

class COsUsbEnumImpl;

// A list of all connected USB devices. Call UpdateList first: before that, the list is empty. The
// records contain the ids of the vendor and the product. They are valid until the next call of
// UpdateList.
class OS_EXPORT COsUsbEnum {
public:
    COsUsbEnum();
    ~COsUsbEnum();

    void UpdateList();
    // GetFirst and GetNext return a record, or null at the end of the list. The arguments of
    // GetFirst are ignored.
    OsUsbFind* GetFirst(const char* a_function, const char* a_file, long a_line);
    OsUsbFind* GetNext();

private:
    OsPtr<COsUsbEnumImpl> m_impl;
};
