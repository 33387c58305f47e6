// COsUsbEnum: lists all connected USB devices, for installers and other programs.

#pragma once

#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/device/os_usbfind.h"

class COsUsbEnumImpl;

// A list of all connected USB devices. Call UpdateList first: before that, the list is empty. The
// records contain the ids of the vendor and the product. Each call of UpdateList deletes the
// previous records.
class OS_EXPORT COsUsbEnum {
public:
    COsUsbEnum();
    ~COsUsbEnum();

    void UpdateList();
    // Returns the first record, or null if the list is empty. The arguments are ignored.
    OsUsbFind* GetFirst(const char* a_function, const char* a_file, long a_line);
    // Returns the next record, or null at the end of the list.
    OsUsbFind* GetNext();

private:
    OsPtr<COsUsbEnumImpl> m_impl;
};
