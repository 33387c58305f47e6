/*
 * Finds a device in the device configuration and keeps this process's entry for it in pnp.list.
 * AddDeviceToPnpList turns the record from FindDeviceInConfig into the text of an entry and opens
 * the list with it. The two queries open the list without an entry if it isn't open yet, while Add
 * and Remove need a list that is already open. All of them share m_list, which is created once,
 * then reused, and touched only while m_lock is held.
 */
#include "os/usb/os_usbpnpentry.h"

#include <cstdlib>

#include "os/base/text/os_strgive.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_deviceelements.h"
#include "os/document/os_xmlelement.h"
#include "os/file/resource/os_cosresource.h"

// Returns the record of the USB device with this friendly name. If the configuration a_config
// doesn't contain the device with its model and type, the member `complete` is false.
static OsUsbFind FindDeviceInConfig(std::string_view a_config, std::string_view a_friendlyName)
{
    OsXmlElementIterator devices(a_config, "device");
    // Reads from the element that devices.Next() has just reached, so call it only inside the
    // loop.
    const auto text = [&](const char* a_name) {
        return OsXmlReadElement(devices.Content(), a_name);
    };
    // The IDs are hexadecimal text: "1a2b" becomes 6699. Text without hexadecimal digits becomes
    // 0.
    const auto number = [&](const char* a_name) {
        return static_cast<int>(std::strtoul(text(a_name).c_str(), nullptr, 16));
    };
    OsUsbFind device = {};
    while (devices.Next()) {
        if (text("devicefriendlyname") == a_friendlyName) {
            device.eosusbwire = OS_USBWIRE_USB;
            OsStrCopyToField(device.group, text("group"));
            OsStrCopyToField(device.devicetype, text("devicetype"));
            OsStrCopyToField(device.model, text("model"));
            OsStrCopyToField(device.devicefriendlyname, a_friendlyName);
            OsStrCopyToField(device.folder, text("folder"));
            OsStrCopyToField(device.mfg, text("mfg"));
            OsStrCopyToField(device.mdl, text("mdl"));
            device.vid = number("vid");
            device.pid = number("pid");
            // A device that has the right name but no model or type is treated by the caller like
            // one that wasn't found.
            device.complete = *device.model != '\0' && *device.devicetype != '\0';
            break;
        }
    }
    return device;
}

void OsUsbPnpEntry::AddDeviceToPnpList(const COsResource& a_deviceConfig,
                                       const char* a_deviceFileName, const char* a_friendlyName,
                                       const char* a_serialNumber)
{
    const std::string config(a_deviceConfig.GetText());
    OsUsbFind device = FindDeviceInConfig(config, a_friendlyName);
    if (!device.complete) {
        OS_LOG_ERROR("Bad device config (can't find friendly name)...<%s> <%s>", a_friendlyName,
                     config.c_str());
        return;
    }
    OsStrCopyToField(device.devicefilename, a_deviceFileName);
    OsStrCopyToField(device.serialnumber, OsStrOrDefault(a_serialNumber));
    OsStrCopyToField(device.usbserialnumber, OsStrOrDefault(a_serialNumber));
    const std::string entry = COsDeviceList::CreateDeviceList(device, {.isPnpList = true});
    const OsGuard guard(m_lock);
    // If the list is already open, Open returns success and ignores the entry. Use Add to replace
    // an entry.
    std::ignore = Open(entry.c_str()); // the device also works without an entry in pnp.list
}

EOSSTS OsUsbPnpEntry::Open(const char* a_entry)
{
    if (m_list != nullptr) {
        return OS_STS_SUCCESS;
    }
    // The new list moves to m_list only after it has been opened. After a failure m_list remains
    // null, so the next call tries again.
    auto list = std::make_unique<COsUsbPnpList>();
    const EOSSTS status = list->Open(a_entry);
    if (status == OS_STS_SUCCESS) {
        m_list = std::move(list);
    } else {
        OS_LOG_ERROR("usb>>> pnp.list can't be opened...%d", status);
    }
    return status;
}

EOSSTS OsUsbPnpEntry::Add(const char* a_entry)
{
    const OsGuard guard(m_lock);
    if (m_list == nullptr || a_entry == nullptr) {
        OS_LOG_ERROR("PnpAdd called at a bad time...");
        return OS_STS_FAILED;
    }
    return m_list->Add(a_entry);
}

void OsUsbPnpEntry::Remove()
{
    const OsGuard guard(m_lock);
    if (m_list == nullptr) {
        OS_LOG_ERROR("Remove called at a bad time...");
        return;
    }
    m_list->Remove();
}

EOSSTS OsUsbPnpEntry::GetSerialNumbersInPnpList(char* a_buffer, unsigned a_size)
{
    const OsGuard guard(m_lock);
    // Null opens the list without an entry for this process. The caller gets OS_STS_BUSY for any
    // failure; the real status is only in the log.
    if (Open(nullptr) != OS_STS_SUCCESS) {
        return OS_STS_BUSY;
    }
    std::string numbers;
    for (const std::string& number : m_list->PnpGetSerialNumbers()) {
        // The NUL becomes part of the string: "A1" and "B2" give six bytes, with a NUL after each
        // number.
        numbers += number + '\0';
    }
    return OsStrCopyToBuffer(a_buffer, a_size, numbers);
}

EOSSTS OsUsbPnpEntry::IsResourceAvailable(const char* a_deviceFileName)
{
    const OsGuard guard(m_lock);
    return Open(nullptr) == OS_STS_SUCCESS
               ? m_list->IsResourceAvailable(OsStrOrDefault(a_deviceFileName))
               : OS_STS_BUSY;
}
