#include "os/device/os_cosusbpnplist.h"

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/device/os_cosusbpnplistimpl.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_pnpchange.h"
#include "os/device/os_usbsame.h"
#include "os/device/os_watchmethod.h"
#include "os/document/os_xmlelement.h"

EOSSTS COsUsbPnpListImpl::Open(const char* a_entry)
{
    const std::string folder = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED);
    EOSSTS status = m_file.Open(folder + "/pnp.list");
    if (status == OS_STS_SUCCESS) {
        status = a_entry == nullptr ? Read(__func__) : Add(a_entry);
    }
    m_polledSlots = m_slots;
    return status;
}

EOSSTS COsUsbPnpListImpl::Read(const char* a_caller)
{
    const OsSlotFile::Lock lock(m_file);
    const EOSSTS status = lock.Status() == OS_STS_SUCCESS ? m_file.Read(&m_slots) : lock.Status();
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> %s: FileRead failed...", a_caller);
    }
    return status;
}

EOSSTS COsUsbPnpListImpl::Add(const char* a_entry)
{
    std::string entry = a_entry;
    // Other processes expect the entry to end with "</device>", so remove white space after it.
    entry.resize(entry.find_last_not_of(" \t\r\n") + 1);
    const OsSlotFile::Lock lock(m_file);
    EOSSTS status = lock.Status();
    if (status == OS_STS_SUCCESS) {
        status = m_file.Read(&m_slots);
    }
    if (status == OS_STS_SUCCESS) {
        status = m_file.WriteToFreeSlots(entry, static_cast<unsigned>(m_slots.size()));
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> FileAddEntry failed...");
    }
    return status;
}

EOSSTS COsUsbPnpListImpl::Poll(std::string* a_change, bool a_includesFeeders)
{
    a_change->clear();
    const uint64_t modified = m_file.GetModificationTime();
    if (!a_includesFeeders && modified == m_polledTime) {
        return OS_STS_SUCCESS;
    }
    const EOSSTS status = Read(__func__);
    if (status == OS_STS_SUCCESS) {
        *a_change = OsCreatePnpChangeXml(m_polledSlots, m_slots, &m_isReported, a_includesFeeders);
        m_polledSlots = m_slots;
        m_polledTime = modified;
    }
    return status;
}

// Returns the listed devices. Skips entries that can't be read, so that the others are still
// returned.
EOSSTS COsUsbPnpListImpl::GetDevices(std::vector<OsUsbFind>* a_devices,
                                     bool a_skipsDevicesOfThisProcess)
{
    const EOSSTS status = Read(__func__);
    for (unsigned slot = 0; slot < m_slots.size() && status == OS_STS_SUCCESS; ++slot) {
        const std::string& entry = m_slots[slot];
        const bool isLeftOut = a_skipsDevicesOfThisProcess && m_file.IsOwnedByThisProcess(slot);
        if (!isLeftOut && OsIsPnpEntry(entry)) {
            std::ignore = OsParseDeviceList("<devicelist>" + entry + "</devicelist>", a_devices);
        }
    }
    return status;
}

EOSSTS COsUsbPnpListImpl::Find(const OsUsbFind& a_device)
{
    std::vector<OsUsbFind> devices;
    if (GetDevices(&devices, false) != OS_STS_SUCCESS) {
        return OS_STS_BUSY;
    }
    const bool isListed = std::ranges::any_of(devices, [&](OsUsbFind& a_listed) {
        if (std::strcmp(a_listed.ssidadhoc, "true") != 0) {
            *a_listed.ssidadhoc = '\0'; // in pnp.list, "false" stands for an empty value
        }
        return OsIsSameDevice(a_device, a_listed, OsSame::ENTRY);
    });
    return isListed ? OS_STS_SUCCESS : OS_STS_FILENOTFOUND;
}

EOSSTS COsUsbPnpListImpl::IsResourceAvailable(const char* a_deviceFileName)
{
    if (Read(__func__) != OS_STS_SUCCESS) {
        return OS_STS_BUSY;
    }
    EOSSTS status = OS_STS_FILENOTFOUND;
    for (const std::string& entry : m_slots) {
        if (OsIsPnpEntry(entry) &&
            OsXmlReadElement(entry, "resourcedevicefilename") == a_deviceFileName) {
            return OS_STS_BUSY;
        }
        if (OsIsPnpEntry(entry) && OsXmlReadElement(entry, "devicefilename") == a_deviceFileName) {
            status = OS_STS_SUCCESS;
        }
    }
    return status;
}

std::vector<std::string> COsUsbPnpListImpl::PnpGetSerialNumbers()
{
    std::vector<std::string> numbers;
    for (const std::string& entry : m_slots) {
        if (OsIsPnpEntry(entry)) {
            numbers.push_back(OsXmlReadElement(entry, "serialnumber"));
        }
    }
    return numbers;
}

unsigned COsUsbPnpListImpl::GetSlot(const char* a_entry)
{
    if (*a_entry == '\0' || Read(__func__) != OS_STS_SUCCESS) {
        return 0;
    }
    for (unsigned slot = 1; slot < m_slots.size(); ++slot) {
        for (const char* const name : {"vid", "pid", "serialnumber"}) {
            const std::string value = OsXmlReadElement(a_entry, name);
            if (!value.empty() && value == OsXmlReadElement(m_slots[slot], name)) {
                return slot;
            }
        }
    }
    return 0;
}

EOSSTS COsUsbPnpListImpl::UpdateEvents(unsigned a_slot, const char* a_events)
{
    const OsSlotFile::Lock lock(m_file);
    if (a_slot == 0 || lock.Status() != OS_STS_SUCCESS || m_file.Read(&m_slots) != OS_STS_SUCCESS ||
        a_slot >= m_slots.size()) {
        OS_LOG_ERROR("usbpnp>>> the events have no slot...%u", a_slot);
        return OS_STS_FAILED;
    }
    const std::string& entry = m_slots[a_slot];
    if (!OsIsPnpEntry(entry)) {
        return OS_STS_SUCCESS; // the process that has written the entry has ended
    }
    const std::string text = OsGetDeviceXmlBeforeEvents(entry) + a_events + "</device>";
    return m_file.ReplaceText(a_slot, entry, text);
}

EOSSTS COsUsbPnpListImpl::MonitorStart(std::function<void()> a_listener)
{
    if (m_fileMonitor != nullptr) {
        OS_LOG_ERROR("usbpnp>>> pnp.list file monitor is already running...");
        return OS_STS_FAILED;
    }
    m_listener = std::move(a_listener);
    OsPtr<COsFile> watch = OS_NEW(COsFile);
    if (watch == nullptr ||
        watch->MonitorStart("COsUsbPnpList::MonitorStart(pnp.list)", m_file.Path().c_str(),
                            OsFileMonitorCallback<&COsUsbPnpListImpl::OnFileChange>,
                            this) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
        return OS_STS_FAILED;
    }
    m_fileMonitor = std::move(watch);
    OnFileChange(); // reports the entries that exist already
    return OS_STS_SUCCESS;
}

void COsUsbPnpListImpl::MonitorStop() { m_fileMonitor.reset(); }

COsUsbPnpList::COsUsbPnpList() : m_impl(OS_NEW(COsUsbPnpListImpl)) {}
COsUsbPnpList::~COsUsbPnpList() = default;

EOSSTS COsUsbPnpList::Open(const char* a_entry)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::Open, a_entry);
}
EOSSTS COsUsbPnpList::Add(const char* a_entry)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::Add, a_entry);
}
void COsUsbPnpList::Remove() { OsCallImpl(m_impl, &COsUsbPnpListImpl::Remove); }
EOSSTS COsUsbPnpList::Poll(std::string* a_change, bool a_includesFeeders)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::Poll, a_change, a_includesFeeders);
}
EOSSTS COsUsbPnpList::GetDevices(std::vector<OsUsbFind>* a_devices,
                                 bool a_skipsDevicesOfThisProcess)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::GetDevices, a_devices,
                      a_skipsDevicesOfThisProcess);
}
EOSSTS COsUsbPnpList::Find(const OsUsbFind& a_device)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::Find, a_device);
}
EOSSTS COsUsbPnpList::IsResourceAvailable(const char* a_deviceFileName)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::IsResourceAvailable, a_deviceFileName);
}
std::vector<std::string> COsUsbPnpList::PnpGetSerialNumbers()
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::PnpGetSerialNumbers);
}
unsigned COsUsbPnpList::GetSlot(const char* a_entry)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::GetSlot, a_entry);
}
EOSSTS COsUsbPnpList::UpdateEvents(unsigned a_slot, const char* a_events)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::UpdateEvents, a_slot, a_events);
}
EOSSTS COsUsbPnpList::MonitorStart(std::function<void()> a_listener)
{
    return OsCallImpl(m_impl, &COsUsbPnpListImpl::MonitorStart, std::move(a_listener));
}
void COsUsbPnpList::MonitorStop() { OsCallImpl(m_impl, &COsUsbPnpListImpl::MonitorStop); }
