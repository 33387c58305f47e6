#include "os/device/os_cosusbenum.h"

#include "os/device/os_usbpresent.h"

class COsUsbEnumImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posusbenumimpl is null...";

    void UpdateList()
    {
        m_devices = OsGetConnectedUsbDevices(nullptr);
        m_next = m_devices.end();
    }
    OsUsbFind* GetFirst()
    {
        m_next = m_devices.begin();
        return GetNext();
    }
    OsUsbFind* GetNext() { return m_next == m_devices.end() ? nullptr : &m_next++->second; }

private:
    OsUsbDevicesByPort m_devices;
    OsUsbDevicesByPort::iterator m_next = m_devices.end();
};

COsUsbEnum::COsUsbEnum() : m_impl(OS_NEW(COsUsbEnumImpl)) {}
COsUsbEnum::~COsUsbEnum() = default;
void COsUsbEnum::UpdateList() { OsCallImpl(m_impl, &COsUsbEnumImpl::UpdateList); }
OsUsbFind* COsUsbEnum::GetFirst(const char*, const char*, long)
{
    return OsCallImpl(m_impl, &COsUsbEnumImpl::GetFirst);
}
OsUsbFind* COsUsbEnum::GetNext() { return OsCallImpl(m_impl, &COsUsbEnumImpl::GetNext); }
