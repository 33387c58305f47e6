#include "os/usb/os_usbprobe.h"

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_cosusbprobenewpnplist.h"
#include "os/device/os_cosusbprobepnplist.h"
#include "os/device/os_deviceconfig.h"
#include "os/file/os_cosfile.h"
#include "os/usb/os_cosusbprobelegacy.h"

static bool UsesService()
{
    const std::string system = COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY);
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    const int forced = GetForceProbe(model.c_str());
    if (forced <= 1) {
        return forced == 1;
    }
    const std::string library = OsDeviceLibrary(system + "/" + model);
    return OsIsThere(system + "/vuscannerservice/vuscannerservice") &&
           (IsRavTstAsVuScannerService() ||
            COsDeviceList::IsVuScannerServiceSupported(library.c_str()));
}

std::unique_ptr<OsUsbProbeVariant> OsMakeUsbProbe(const COpenUsb* a_usb)
{
    if (!UsesService()) {
        return std::make_unique<COsUsbProbeLegacy>(a_usb);
    }
    if (!UseNewPnpList(OsUsbDeviceConfig().c_str())) {
        return std::make_unique<COsUsbProbePnpList>();
    }
    return std::make_unique<COsUsbProbeNewPnpList>(OsScannerList());
}

std::string OsScannerList()
{
    if (!UseNewPnpList(OsUsbDeviceConfig().c_str())) {
        return std::string(COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED)) + "/pnp.list";
    }
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    return OsServiceFile("lists", model + ".pnp.list");
}
