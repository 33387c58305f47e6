// Adds entries to the device list for devices that a driver of the operating system controls. The
// library doesn't open these devices, but other programs can see that they are connected.

#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_task.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"
#include "os/usb/os_cosusb.h"

// Returns false if the device's serial number is below the minimum that is configured for devices
// of this name. Older devices of some models don't work with the operating system's driver.
static bool IsSerialNumberSupported(std::string_view a_configXml, const std::string& a_deviceName,
                                    const std::string& a_serialNumber)
{
    const std::string list = OsXmlReadElement(a_configXml, "devdevicelist");
    for (OsXmlElementIterator devices(list, "device"); devices.Next();) {
        const std::string minimum = OsXmlReadElement(devices.Content(), "minimumserialnumber");
        if (OsXmlReadElement(devices.Content(), "devicefriendlyname") != a_deviceName ||
            minimum.empty() || a_serialNumber.empty()) {
            continue;
        }
        if (std::atoll(a_serialNumber.c_str()) < std::atoll(minimum.c_str())) {
            OS_LOG_ERROR("usbpnp>>> scanner doesn't meet the minimum serial number value...<%s> < "
                         "<%s>",
                         a_serialNumber.c_str(), minimum.c_str());
            return false;
        }
    }
    return true;
}

// Adds the device to the device list, in which it remains until m_deviceListEntry is reset. The
// entry isn't essential, so most failures are only logged.
EDEVSTS CDev::AddToListOfUsedScanners()
{
    OS_LOG_DEBUG("Skip sessionbegin for flatbed (registering with pnp.list)...");
    const std::string library =
        std::string(COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY)) + "/device.dll";
    COsResource config;
    if (!COsFile::SharedLibraryExists(library.c_str()) ||
        config.Open((library + ".so").c_str(), "DEVICECONFIG") != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Can't find device.dll file, continuing anyways without registering in "
                     "pnp.list...");
        return DEV_STS_SUCCESS;
    }
    const auto textOf = [this](const char* a_key) {
        return DevGetModelConfigString(m_database, a_key);
    };
    const std::string number = textOf("serialnumber");
    if (!IsSerialNumberSupported(config.GetText(), textOf("devicefriendlyname"), number)) {
        return DEV_STS_SUCCESS;
    }
    m_deviceListEntry.reset(); // removes the entry of the last session
    m_deviceListEntry = OS_NEW(COsUsb, &config, textOf("devicefilename").c_str(),
                               textOf("devicefriendlyname").c_str(),
                               number.empty() ? "0000000000000000" : number.c_str());
    return m_deviceListEntry == nullptr ? DEV_STS_LOWMEMORY : DEV_STS_SUCCESS;
}
