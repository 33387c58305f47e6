// COsDeviceList: scanners that were found or may be found, behind one lock.

#pragma once

#include "os/base/os_coslnk.h"
#include "os/device/os_usbfind.h"

// What ends in AndLock leaves the list locked, whatever it gives: call LinkUnlock. A record that
// the list hands out may be changed in place until then. The lock is not recursive.
class OS_EXPORT COsDeviceList {
public:
    // Gets a copy of the record, while no lock is held.
    using Callback = void (*)(OsUsbFind* a_device, void* a_argument);

    COsDeviceList();
    ~COsDeviceList();

    OsUsbFind* LinkGetFirstAndLock(const char* a_function, const char* a_file, long a_line,
                                   bool a_lock);
    OsUsbFind* LinkGetNext(OsUsbFind* a_device);
    void LinkUnlock();
    // The records of the list, which stays locked as long as the walk lives:
    //     for (OsUsbFind& device : list.Walk())
    OsLnkWalk<OsUsbFind> Walk(const char* a_function = __builtin_FUNCTION(),
                              int a_line = __builtin_LINE())
    {
        return OsLnkWalk<OsUsbFind>(m_devices, a_function, a_line);
    }

    bool LinkCreate(const OsUsbFind* a_device, OsUsbFind* a_after = nullptr,
                    bool a_newHead = false);
    OsUsbFind* LinkCreateAndLock(const OsUsbFind* a_device);
    void LinkRemove(const OsUsbFind* a_device, bool a_lock);
    void LinkRemoveAll();
    bool LinkIsEmpty();

    // By all that both records know; or by their identity; or by vendor and product alone.
    OsUsbFind* FindAndLock(const char* a_function, const char* a_file, long a_line,
                           const OsUsbFind* a_device, bool a_identityOnly = false,
                           bool a_idOnly = false);
    // By network interface and host name.
    OsUsbFind* FindDnsAndLock(const char* a_function, const char* a_file, long a_line, int,
                              const OsUsbFind* a_device, EOSUSBMONITORACTION);

    // Copies into a record what another one knows.
    static bool Update(OsUsbFind* a_target, const OsUsbFind* a_source);

    // Copies of all records, or of those with the filter's wire; null when there are none.
    OsPtr<COsDeviceList> GetSnapshot(const OsUsbFind* a_filter = nullptr);

    // A sweep: clear the marks, set them on what is seen, remove the rest. Static addresses keep
    // the mark that they have.
    void DeviceFoundClearAll();
    void DeviceFoundRemoveIfNotFound(Callback a_callback, void* a_argument);

    // Network scanners stay silent now and then: the first reports of a removal are forgiven.
    static void SetSurpriseRemoval(OsUsbFind* a_device, bool a_isRemoved);
    static bool GetSurpriseRemoval(OsUsbFind* a_device, bool* a_isForgiven);

private:
    COsLnk m_devices;
};
