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
        OsStrCopyToField(a_port, std::to_string(a_number));
    }
}

static void SetPorts(OsUsbFind* a_device, const OsScannerAddress& a_address)
{
    SetPort(a_device->lockportout, a_address.lockPortOut);
    SetPort(a_device->lockportin, a_address.lockPortIn);
    SetPort(a_device->eventportin, a_address.eventPortIn);
}

// Requests the scanner's lock to get its vendor and product id. The scanner sends them even if it
// refuses the lock.
static void ReadScannerIds(OsUsbFind* a_device)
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
    a_device->vid = lock.GetVendorId();
    a_device->pid = lock.GetProductId();
}

std::string OsQueryNetworkScannerXml(const OsScannerAddress& a_address)
{
    std::vector<OsUsbFind> models;
    if (OsAppendDevicesFromXml(nullptr, &models) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...");
        return {};
    }
    std::erase_if(
        models, [](const OsUsbFind& a_model) { return a_model.eosusbwire != OS_USBWIRE_STATICIP; });
    if (models.empty()) {
        OS_LOG_DEBUG("upbpnp>>> DiscoverStaticipModel: no staticip's found...");
        return {};
    }
    const std::string address = OsResolveHost(a_address.host);
    OS_LOG_DEBUG("upbpnp>>> DiscoverStaticipModel: <%s> --> <%s>", a_address.host.c_str(),
                 address.c_str());
    if (address.empty()) {
        OS_LOG_ERROR("usbpnp>>> DiscoverStaticipModel: couldn't find anything for...<%s>",
                     a_address.host.c_str());
        return {};
    }
    OsUsbFind asked = {};
    asked.eosusbwire = OS_USBWIRE_STATICIP;
    asked.tls = models.front().tls;
    OsStrCopyToField(asked.address, address);
    OsStrCopyToField(asked.ipdns, a_address.host); // needed to check the scanner's certificate
    OsStrCopyToField(asked.lockportout, models.front().lockportout);
    OsStrCopyToField(asked.lockportin, models.front().lockportin);
    SetPorts(&asked, a_address);
    ReadScannerIds(&asked);
    if (asked.vid == 0 || asked.pid == 0) {
        OS_LOG_ERROR("usbpnp>>> DiscoverStaticipModel: no device found...");
        return {};
    }
    const auto model = std::ranges::find_if(models, [&](const OsUsbFind& a_model) {
        return OsIsSameDevice(a_model, asked, OsSame::MODEL);
    });
    if (model == models.end()) {
        return {};
    }
    OsStrCopyToField(model->ipdns, a_address.host);
    SetPorts(&*model, a_address);
    return COsDeviceList::CreateDeviceList(*model);
}
