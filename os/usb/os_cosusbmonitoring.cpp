// What programs ask the device monitor of their COsUsb, and what they tell it.

#include "os/usb/os_cosusbimpl.h"

EOSSTS COsUsb::MonitorStart(bool)
{
    return Forward(m_impl, [](COsUsbImpl& a_usb) {
        if (a_usb.Monitor() == nullptr) {
            OS_LOG_ERROR("m_posmonitor is NULL...");
            return OS_STS_SUCCESS; // nothing had to start
        }
        return a_usb.Monitor()->MonitorStart() ? OS_STS_SUCCESS : OS_STS_FAILED;
    });
}

void COsUsb::MonitorStop()
{
    Forward(m_impl, [](COsUsbImpl& a_usb) {
        if (a_usb.Monitor() != nullptr) {
            a_usb.Monitor()->MonitorStop();
        }
    });
}
