#include "os/usb/os_usbdiscover.h"

#include <algorithm>

#include "os/base/os_coslog.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_hostname.h"
#include "os/usb/os_netpipes.h"

template <size_t t_size>
static void SetPort(char (&a_port)[t_size], int a_number)
{
    if (a_number > 0 && a_number <= UINT16_MAX) {
        OsSetField(a_port, std::to_string(a_number));
    }
}

static void SetPorts(OsUsbFind* a_device, const OsScannerPlace& a_place)
{
    SetPort(a_device->lockportout, a_place.lockPortOut);
    SetPort(a_device->lockportin, a_place.lockPortIn);
    SetPort(a_device->eventportin, a_place.eventPortIn);
}

// Requests the scanner's lock to get its vendor and product id. The scanner sends them even if it
// refuses the lock.
static void AskForIds(OsUsbFind* a_device)
{
    OsUsbPipes pipes = {};
    for (const EOSUSBPIPE pipe : {OS_USBPIPE_LOCKIN, OS_USBPIPE_LOCKOUT}) {
        pipes[pipe].eosusbpipe = pipe;
    }
    OsScannerLock lock;
    OsNetPipes scanner(*a_device, pipes, lock);
    if (scanner.Claim() == OS_STS_SUCCESS) {
        // If this fails, the scanner releases its lock when the connection ends.
        std::ignore = scanner.Release();
    }
    a_device->vid = lock.Vid();
    a_device->pid = lock.Pid();
}

std::string OsUsbDiscover(const OsScannerPlace& a_place)
{
    std::vector<OsUsbFind> models;
    if (OsLoadDevices(nullptr, &models) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...");
        return {};
    }
    std::erase_if(
        models, [](const OsUsbFind& a_model) { return a_model.eosusbwire != OS_USBWIRE_STATICIP; });
    if (models.empty()) {
        OS_LOG_DEBUG("upbpnp>>> DiscoverStaticipModel: no staticip's found...");
        return {};
    }
    const std::string address = OsHostAddress(a_place.host);
    OS_LOG_DEBUG("upbpnp>>> DiscoverStaticipModel: <%s> --> <%s>", a_place.host.c_str(),
                 address.c_str());
    if (address.empty()) {
        OS_LOG_ERROR("usbpnp>>> DiscoverStaticipModel: couldn't find anything for...<%s>",
                     a_place.host.c_str());
        return {};
    }
    OsUsbFind asked = {};
    asked.eosusbwire = OS_USBWIRE_STATICIP;
    asked.tls = models.front().tls;
    OsSetField(asked.address, address);
    OsSetField(asked.ipdns, a_place.host); // needed to check the scanner's certificate
    OsSetField(asked.lockportout, models.front().lockportout);
    OsSetField(asked.lockportin, models.front().lockportin);
    SetPorts(&asked, a_place);
    AskForIds(&asked);
    if (asked.vid == 0 || asked.pid == 0) {
        OS_LOG_ERROR("usbpnp>>> DiscoverStaticipModel: no device found...");
        return {};
    }
    const auto model = std::ranges::find_if(
        models, [&](const OsUsbFind& a_model) { return OsIsSame(a_model, asked, OsSame::MODEL); });
    if (model == models.end()) {
        return {};
    }
    OsSetField(model->ipdns, a_place.host);
    SetPorts(&*model, a_place);
    return COsDeviceList::CreateDeviceList(*model);
}
