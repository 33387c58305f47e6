// COsDeviceList: scanners that were found or may be found, behind one lock.

#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>

#include "os/base/os_coslnk.h"
#include "os/device/os_usbfind.h"
#include "os/device/os_usbsame.h"

// Is told of a scanner that came or went, as its action says, while no lock is held.
using OsDeviceListener = std::function<void(const OsUsbFind& a_device)>;

// What of a list becomes a document, and how.
struct OsDeviceListForm {
    bool isPnpList = false;         // for pnp.list, else for the lists of the scanner service
    std::string folder = {};        // only the devices of this model
    bool skipsStaticIp = false;     // not of a model that is also there without an address
    bool refreshesStaticIp = false; // chooses their names anew
    bool isRawIpv4 = false;         // no names in place of addresses
    bool hasProcess = false;        // tells who wrote it
};

class OS_EXPORT COsDeviceList {
public:
    COsDeviceList();
    ~COsDeviceList();

    // The first record that is the same: a copy of it, or changed in place under the lock.
    std::optional<OsUsbFind> Find(const OsUsbFind& a_device, OsSame a_how = OsSame::ENTRY);
    bool Change(const OsUsbFind& a_device, const std::function<void(OsUsbFind&)>& a_change);
    // The records of the list, which stays locked as long as the walk lives:
    //     for (OsUsbFind& device : list.Walk())
    OsLnkWalk<OsUsbFind> Walk(const char* a_function = __builtin_FUNCTION(),
                              int a_line = __builtin_LINE())
    {
        return OsLnkWalk<OsUsbFind>(m_devices, a_function, a_line);
    }

    bool LinkCreate(const OsUsbFind* a_device, OsUsbFind* a_after = nullptr,
                    bool a_newHead = false);
    bool AddByWire(const OsUsbFind& a_device); // the best connection comes first
    void LinkRemove(const OsUsbFind* a_device, bool a_lock);
    void LinkRemoveAll();
    bool LinkIsEmpty();

    // Copies into a record what another one knows.
    static bool Update(OsUsbFind* a_target, const OsUsbFind* a_source);
    // The same with each field as a value of its own, in the order of the record. Who calls it
    // includes os/device/os_usbfindfields.h, which is slow to compile.
    template <class... Values>
    requires(sizeof...(Values) > 1) static bool Update(OsUsbFind* a_target,
                                                       const Values&... a_values);

    // Copies of all records, or of those with the filter's wire; null when there are none.
    OsPtr<COsDeviceList> GetSnapshot(const OsUsbFind* a_filter = nullptr);

    // A sweep: clear the marks, set them on what is seen, remove the rest. Static addresses keep
    // the mark that they have.
    void DeviceFoundClearAll();
    void DeviceFoundRemoveIfNotFound(const OsDeviceListener& a_listener);

    // Network scanners stay silent now and then: the first reports of a removal are forgiven.
    static void SetSurpriseRemoval(OsUsbFind* a_device, bool a_isRemoved);
    static bool GetSurpriseRemoval(OsUsbFind* a_device, bool* a_isForgiven);

    // Documents. What a model's device library says of its devices, or every model's, or a text in
    // place of them. Devices that aren't served through the scanner service are passed over.
    EOSSTS Load(bool a_all, const char* a_text = nullptr);
    static std::string CreateDeviceList(COsDeviceList& a_list, const OsDeviceListForm& a_form = {});
    static std::string CreateDeviceList(const OsUsbFind& a_device,
                                        const OsDeviceListForm& a_form = {});

    // Writes a list file of the scanner service when it has changed, but only in the process in
    // which that runs. Without a list it deletes the file, or all that match a pattern; those at
    // static addresses then count as offline in a_online.
    static EOSSTS UpdateFile(const char* a_name, COsDeviceList* a_list,
                             const OsDeviceListForm& a_form = {}, COsDeviceList* a_online = nullptr,
                             const char* a_function = __builtin_FUNCTION(),
                             int a_line = __builtin_LINE());
    static std::atomic<bool> ms_isUpdateFileArmed; // set while the service runs
    static void ClearUserPnpListFiles();

    // Does a model's device library use the scanner service? What else is asked for may be null.
    static bool IsVuScannerServiceSupported(const char* a_library, std::string* a_text = nullptr,
                                            bool* a_isNetworkCapable = nullptr,
                                            bool* a_isNotExcluded = nullptr);

    // For other programs. What ends in AndLock leaves the list locked, whatever it gives: call
    // LinkUnlock. A record may be changed in place until then. The lock is not recursive.
    OsUsbFind* LinkGetFirstAndLock(const char* a_function, const char* a_file, long a_line,
                                   bool a_lock);
    OsUsbFind* LinkGetNext(OsUsbFind* a_device);
    void LinkUnlock();
    OsUsbFind* LinkCreateAndLock(const OsUsbFind* a_device);
    // As Find does; by the scanner's identity; or by vendor and product alone.
    OsUsbFind* FindAndLock(const char* a_function, const char* a_file, long a_line,
                           const OsUsbFind* a_device, bool a_identityOnly = false,
                           bool a_idOnly = false);
    // By network interface and host name.
    OsUsbFind* FindDnsAndLock(const char* a_function, const char* a_file, long a_line, int,
                              const OsUsbFind* a_device, EOSUSBMONITORACTION);
    // Gets a copy of the record, while no lock is held.
    using Callback = void (*)(OsUsbFind* a_device, void* a_argument);
    void DeviceFoundRemoveIfNotFound(Callback a_callback, void* a_argument);

private:
    COsLnk m_devices;
};

// The entry of a device for pnp.list, as COsUsb::PnpAdd takes it: of a record, or with null of a
// device on the cable from these texts, some of which may be null. False: it has no room.
OS_EXPORT bool BuildPnpListEntry(char* a_buffer, unsigned a_size, const OsUsbFind* a_device,
                                 const char* a_model, const char* a_friendlyName,
                                 const char* a_deviceType, const char* a_deviceFileName,
                                 const char* a_serialNumber, const char* a_resourceModel,
                                 const char* a_resourceDeviceType,
                                 const char* a_resourceDeviceFileName);
