/*
 * Selects the scanner search and its list file from two settings: whether the scanner service is
 * used, and whether the device configuration asks for the new list.
 */
#include "os/usb/os_usbprobe.h"

#include "os/config/os_coscfg.h"
#include "os/device/os_cosusbprobenewpnplist.h"
#include "os/device/os_cosusbprobepnplist.h"
#include "os/device/os_deviceconfig.h"
#include "os/monitor/os_scannerservice.h"
#include "os/usb/os_cosusbprobelegacy.h"

std::unique_ptr<OsUsbProbeBase> OsCreateScannerProbe(const COpenUsb* a_usb)
{
    if (!OsUsesScannerService()) {
        return std::make_unique<COsUsbProbeLegacy>(a_usb);
    }
    if (!UseNewPnpList(OsReadDeviceConfig().c_str())) {
        return std::make_unique<COsUsbProbePnpList>();
    }
    return std::make_unique<COsUsbProbeNewPnpList>(OsScannerListPath());
}

std::string OsScannerListPath()
{
    // This must be the same check as in OsCreateScannerProbe, which passes the path to the new
    // probe. There, a model "x100" gives the file name x100.pnp.list.
    if (!UseNewPnpList(OsReadDeviceConfig().c_str())) {
        return std::string(COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_SHARED)) + "/pnp.list";
    }
    const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
    return OsScannerServiceFilePath("lists", model + ".pnp.list");
}
