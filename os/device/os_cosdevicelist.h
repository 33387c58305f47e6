// COsDeviceList: a list of device records, protected by a lock.

#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <string>

#include "os/base/os_coslnk.h"
#include "os/device/os_usbfind.h"
#include "os/device/os_usbsame.h"

// A function that is called after a device was connected or disconnected. a_device.pnp says which
// of the two has happened. No lock is held during the call.
using OsDeviceListener = std::function<void(const OsUsbFind& a_device)>;

// Options for COsDeviceList::CreateDeviceList, which writes a device list as XML.
struct OsDeviceListForm {
    bool isPnpList = false;  // use the format of pnp.list, not that of the scanner service
    std::string folder = {}; // only write the devices of this model; empty: of all models
    // Example: the first scanner without a static IP address is a tav100. If this option is true,
    // the list then omits every tav100 with a static IP address.
    bool omitsStaticAddressesOfFoundModel = false;
    bool refreshesStaticIp = false; // decide again whether to list the host name or the address
    bool isRawIpv4 = false;         // for static addresses, write no host name in <ipdns>
    bool includesProcessId = false; // add the id of this process
};

// A thread-safe list of device records. The functions lock the list themselves, unless their
// comment says otherwise. The lock isn't recursive, so don't call them while you hold it.
class OS_EXPORT COsDeviceList {
public:
    COsDeviceList();
    ~COsDeviceList();

    // Returns a copy of the first record that matches a_device. a_criterion defines what has to
    // match.
    std::optional<OsUsbFind> Find(const OsUsbFind& a_device, OsSame a_criterion = OsSame::ENTRY);
    // Calls a_change with the first record that matches a_device (see OsSame::ENTRY). The list is
    // locked during the call. Returns false if no record matches.
    bool Change(const OsUsbFind& a_device, const std::function<void(OsUsbFind&)>& a_change);
    // Returns an object for iterating over the records. The list stays locked as long as this
    // object exists, so don't call functions that lock the list in the loop:
    //     for (OsUsbFind& device : list.Walk())
    OsLockedLnkRange<OsUsbFind> Walk(const char* a_function = __builtin_FUNCTION(),
                                     int a_line = __builtin_LINE())
    {
        return OsLockedLnkRange<OsUsbFind>(m_devices, a_function, a_line);
    }

    // Adds a copy of a_device to the end of the list. Returns false if there isn't enough memory.
    //
    // With a_after or a_newHead, inserts the record after a_after or at the front of the list
    // instead. In this case, the list must be locked before the call, and the function unlocks it.
    bool LinkCreate(const OsUsbFind* a_device, OsUsbFind* a_after = nullptr,
                    bool a_newHead = false);
    // Like LinkCreate, but inserts the record in such a way that better connections come first (see
    // OsIsBetterConnection).
    bool AddByWire(const OsUsbFind& a_device);
    // Removes the record that describes the same device on the same connection as a_device. Pass
    // false for a_lock if you have locked the list already.
    void LinkRemove(const OsUsbFind* a_device, bool a_lock);
    void LinkRemoveAll();
    bool LinkIsEmpty();

    // Updates a_target with the fields of a_source that aren't empty (see g_osUsbFindFields).
    // Always copies OsUsbFind::inquiry. Returns false if a pointer is null.
    static bool Update(OsUsbFind* a_target, const OsUsbFind* a_source);
    // Like Update above, but with the values of the fields as separate arguments, in the order of
    // g_osUsbFindFields. To call this function, include os/device/os_usbfindfields.h, which is slow
    // to compile.
    template <class... Values>
    requires(sizeof...(Values) > 1) static bool Update(OsUsbFind* a_target,
                                                       const Values&... a_values);

    // Returns a list with copies of the records, or null if there are none or memory is short. If
    // a_filter specifies a connection, only the records with that connection are copied.
    OsPtr<COsDeviceList> GetSnapshot(const OsUsbFind* a_filter = nullptr);

    // Sets OsUsbFind::found to false in all records, except for records with a static address.
    //
    // To remove devices that have disappeared, first call this function. Then set OsUsbFind::found
    // to true for each device that is still connected, and call DeviceFoundRemoveIfNotFound.
    void DeviceFoundClearAll();
    // Removes all records in which OsUsbFind::found is false. Calls a_listener for each removed
    // record, while the list isn't locked.
    void DeviceFoundRemoveIfNotFound(const OsDeviceListener& a_listener);

    // Stores in a_device whether this network scanner responds. Pass true for a_isRemoved if the
    // scanner doesn't respond.
    static void SetSurpriseRemoval(OsUsbFind* a_device, bool a_isRemoved);
    // Returns true if a network scanner counts as disconnected. Call this function after each call
    // of SetSurpriseRemoval with a_isRemoved = true.
    //
    // A connected scanner may not respond for a moment. So the first few times that the scanner
    // doesn't respond, this function returns false, and *a_isForgiven receives true.
    // OS_CFGTAG_FORCE_NET_SURPRISE_COUNTDOWN defines how many times.
    static bool GetSurpriseRemoval(OsUsbFind* a_device, bool* a_isForgiven);

    // Replaces all records. The first line that applies selects the new records:
    // - a_text isn't null: the records in the XML text a_text
    // - a_all is true: the device configurations of all installed models
    // - otherwise: the device configuration of this driver's model
    //
    // An XML text or a device configuration is ignored if it doesn't contain
    // <vuscannerservice>true</vuscannerservice>, because its scanners don't use the scanner
    // service.
    EOSSTS Load(bool a_all, const char* a_text = nullptr);
    // Returns a device list as an XML document, without incomplete records (see
    // OsUsbFind::complete). Hold no lock during the call, because it may wait for the network.
    static std::string CreateDeviceList(COsDeviceList& a_list, const OsDeviceListForm& a_form = {});
    // Returns a single record as a <device> element, or an empty string if the record is
    // incomplete. Hold no lock during the call, because it may wait for the network.
    static std::string CreateDeviceList(const OsUsbFind& a_device,
                                        const OsDeviceListForm& a_form = {});

    // Writes a_list to the file a_name in the folder of the scanner service. If a_name is
    // "<model>.pnp.list", also writes a list for the current user (see ClearUserPnpListFiles).
    //
    // If a_list is null, deletes the file instead. a_name can then be a pattern, such as
    // "*.pnp.list". Deleting "<model>.pnp.list" also changes the list a_online: the scanners of
    // this model that have a static IP address are marked as offline.
    static EOSSTS UpdateFile(const char* a_name, COsDeviceList* a_list,
                             const OsDeviceListForm& a_form = {}, COsDeviceList* a_online = nullptr,
                             const char* a_function = __builtin_FUNCTION(),
                             int a_line = __builtin_LINE());
    // True while this process searches for scanners as the scanner service. If this is false,
    // UpdateFile writes no files.
    static std::atomic<bool> ms_isUpdateFileArmed;
    // Empties the current user's device lists, which UpdateFile has written to the scanners' data
    // folders.
    static void ClearUserPnpListFiles();

    // Returns true if a model uses the scanner service. Reads this from the device configuration in
    // the library a_library, or in scancore.so if a_library is null (see OsReadDeviceConfig).
    //
    // The other arguments may be null. *a_text receives the content of the <devdevicelist> element
    // of the device configuration. *a_isNetworkCapable receives true if the model also supports
    // network scanners. *a_isNotExcluded receives the value that the function returns. Only for the
    // model "tav_ostrel", it receives false even if the function returns true.
    static bool IsVuScannerServiceSupported(const char* a_library, std::string* a_text = nullptr,
                                            bool* a_isNetworkCapable = nullptr,
                                            bool* a_isNotExcluded = nullptr);

    // The functions from here on are for other programs. Inside this library, use Walk instead.
    // While the list is locked, you may change the returned records.

    // Locks the list and returns its first record, or null if the list is empty. Call LinkUnlock
    // afterwards in both cases. The first three arguments name the caller, and must be set. Pass
    // false for a_lock if you have locked the list already.
    OsUsbFind* LinkGetFirstAndLock(const char* a_function, const char* a_file, long a_line,
                                   bool a_lock);
    // Returns the record after a_device, or null after the last record. The list must be locked.
    OsUsbFind* LinkGetNext(OsUsbFind* a_device);
    void LinkUnlock();
    // Locks the list, adds a copy of a_device to its end, and returns the new record. Returns null
    // if there isn't enough memory. Call LinkUnlock afterwards in both cases.
    OsUsbFind* LinkCreateAndLock(const OsUsbFind* a_device);
    // Locks the list and returns the first record that matches a_device, or null. Call LinkUnlock
    // afterwards in both cases.
    //
    // The record must match according to OsSame::ENTRY. If a_identityOnly is true, OsSame::SCANNER
    // applies instead, or OsSame::MODEL if a_idOnly is also true.
    OsUsbFind* FindAndLock(const char* a_function, const char* a_file, long a_line,
                           const OsUsbFind* a_device, bool a_identityOnly = false,
                           bool a_idOnly = false);
    // Locks the list and returns the first record that has the same network interface as a_device,
    // and the same host name or mDNS name. Returns null if there is none. Call LinkUnlock
    // afterwards in both cases. The arguments without names are ignored.
    OsUsbFind* FindDnsAndLock(const char* a_function, const char* a_file, long a_line, int,
                              const OsUsbFind* a_device, EOSUSBMONITORACTION);
    // A function that receives a copy of each removed record. No lock is held during the call.
    using Callback = void (*)(OsUsbFind* a_device, void* a_argument);
    // Like the other DeviceFoundRemoveIfNotFound, but calls a_callback for each removed record.
    // a_callback may be null.
    void DeviceFoundRemoveIfNotFound(Callback a_callback, void* a_argument);

private:
    COsLnk m_devices;
};

// Writes a <device> element for COsUsb::PnpAdd to a_buffer. The element describes the record
// a_device. If a_device is null, the element describes a USB device with the values of the other
// arguments, which may be null.
//
// Returns false if the element doesn't fit into the buffer. If the record is incomplete (see
// OsUsbFind::complete), writes an empty string and returns true.
OS_EXPORT bool BuildPnpListEntry(char* a_buffer, unsigned a_size, const OsUsbFind* a_device,
                                 const char* a_model, const char* a_friendlyName,
                                 const char* a_deviceType, const char* a_deviceFileName,
                                 const char* a_serialNumber, const char* a_resourceModel,
                                 const char* a_resourceDeviceType,
                                 const char* a_resourceDeviceFileName);
