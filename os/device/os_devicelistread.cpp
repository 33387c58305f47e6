// Reads device records from XML: the lists of other processes, and the device configurations of the
// models.

#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_ssidname.h"
#include "os/document/os_xmlwalk.h"
#include "os/file/os_cosfile.h"

class OsDeviceListReader {
public:
    explicit OsDeviceListReader(std::vector<OsUsbFind>* a_devices) : m_devices(*a_devices) {}
    static std::string CreateHandlersXml();

    OS_XML_HANDLER(OsDeviceListReader, EnterDevice)
    {
        m_device = {};
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(OsDeviceListReader, EnterBlock)
    {
        m_device.eosusbwire = static_cast<EOSUSBWIRE>(a_callback->user);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(OsDeviceListReader, EnterElement)
    {
        OsGetDeviceXmlElementTable()[a_callback->user].read(m_device, a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(OsDeviceListReader, ExitDevice);

private:
    std::vector<OsUsbFind>& m_devices;
    OsUsbFind m_device = {};
};

static std::string CreateXmlHandler(const char* a_name, const char* a_handler, unsigned a_user,
                                    const std::string& a_inside = "")
{
    char user[16];
    std::snprintf(user, sizeof user, "0x%x", a_user);
    return std::string("<") + a_name + " enter='this." + a_handler + "' user='" + user + "'>" +
           a_inside + "</" + a_name + ">";
}

// Returns XML with handlers (see OsXmlCallHandlers). If a_wire is OS_USBWIRE_USB, for example,
// these are the handlers for the elements inside <usb>. If a_wire is 0, they are the handlers for
// the elements that don't belong to a connection.
static std::string CreateElementHandlers(unsigned a_wire)
{
    std::string handlers;
    const auto elements = OsGetDeviceXmlElementTable();
    for (unsigned i = 0; i < elements.size(); ++i) {
        const bool isHere = a_wire == 0 ? elements[i].wires == 0 : elements[i].wires & a_wire;
        if (isHere && elements[i].read != nullptr) {
            handlers += CreateXmlHandler(elements[i].name, "EnterElement", i);
        }
    }
    return handlers;
}

std::string OsDeviceListReader::CreateHandlersXml()
{
    std::string handlers = "<devicelist><device enter='this.EnterDevice' exit='this.ExitDevice'>";
    handlers += CreateElementHandlers(0);
    for (const OsConnectionXmlElement& block : g_osConnectionXmlElements) {
        handlers += CreateXmlHandler(block.name, "EnterBlock", block.wire,
                                     CreateElementHandlers(block.wire));
    }
    return handlers + "</device></devicelist>";
}

EOSSTS OsDeviceListReader::ExitDevice(OsXmlCallback*)
{
    const OsUsbSsidName ssid = m_device.ssid;
    if (*ssid.hex != '\0') {
        OsSetSsidFromHex(&m_device.ssid, ssid.hex);
    } else {
        OsSetSsidFromBytes(&m_device.ssid, ssid.name);
    }
    m_devices.push_back(m_device);
    return OS_STS_SUCCESS;
}

EOSSTS OsParseDeviceList(const std::string& a_deviceListXml, std::vector<OsUsbFind>* a_devices)
{
    static const std::string handlers = OsDeviceListReader::CreateHandlersXml();
    OsDeviceListReader reader(a_devices);
    return OsXmlCallHandlers(&reader, handlers, a_deviceListXml);
}

// Adds the devices in a_deviceListXml to a_list. Ignores models that don't use the scanner service.
// a_source is only used in the log.
static EOSSTS AddServiceDevices(COsDeviceList* a_list, const std::string& a_deviceListXml,
                                const char* a_source)
{
    if (a_deviceListXml.find("<vuscannerservice>true</vuscannerservice>") == a_deviceListXml.npos) {
        OS_LOG_DEBUG("usbpnp>>> skipping DEVICECONFIG for...<%s>", a_source);
        return OS_STS_SUCCESS;
    }
    std::vector<OsUsbFind> devices;
    if (OsParseDeviceList(a_deviceListXml, &devices) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> DocumentLoadAndDispatch failed...<%s>", a_source);
        return OS_STS_FAILED;
    }
    for (OsUsbFind& device : devices) {
        if (device.eosusbwire == OS_USBWIRE_UNDEFINED || *device.group == '\0' ||
            *device.devicetype == '\0') {
            continue;
        }
        device.complete = true;
        if (!a_list->LinkCreate(&device)) {
            OS_LOG_ERROR("LinkCreate failed...");
            return OS_STS_FAILED;
        }
    }
    return OS_STS_SUCCESS;
}

static EOSSTS LoadModelDevices(COsDeviceList* a_list, const std::string& a_modelFolder)
{
    const std::string library = OsDeviceLibraryPath(a_modelFolder);
    std::string text;
    COsDeviceList::IsVuScannerServiceSupported(library.c_str(), &text);
    const EOSSTS status = AddServiceDevices(a_list, text, library.c_str());
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Load failed...<%s>", library.c_str());
    }
    return status;
}

EOSSTS COsDeviceList::Load(bool a_all, const char* a_text)
try {
    LinkRemoveAll();
    if (a_text != nullptr) {
        return AddServiceDevices(this, a_text, "(passed in)");
    }
    const std::string system = COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY);
    if (!a_all) {
        return LoadModelDevices(this,
                                system + "/" + COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL));
    }
    // If the devices of one model can't be loaded, continue with the next model.
    OsForEachEntry(system, [this](const OsFolderEntry& a_model) {
        if (!a_model.name.starts_with('.') && OsPathExists(OsDeviceLibraryPath(a_model.path))) {
            std::ignore = LoadModelDevices(this, a_model.path);
        }
        return true;
    });
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)
