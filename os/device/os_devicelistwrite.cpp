// Writes device records as XML, through which processes inform each other about scanners.

#include <unistd.h>
#include <vector>

#include "os/base/os_object.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_cosdevicelist.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_hostname.h"
#include "os/document/os_xmlelement.h"

static void Add(std::string& a_text, int a_depth, const char* a_name, const std::string& a_value,
                bool a_isCdata)
{
    a_text.append(a_depth, '\t')
        .append(OsXmlCreateElement(a_name, a_value, a_isCdata))
        .append("\n");
}

static void AddCommonElements(std::string& a_text, const OsUsbFind& a_device, const char* a_block,
                              const OsDeviceListForm& a_form)
{
    const auto word = [&](const char* a_name, const std::string& a_value) {
        Add(a_text, 2, a_name, a_value, false);
    };
    const auto text = [&](const char* a_name, const char* a_value) {
        Add(a_text, 2, a_name, a_value, true);
    };
    if (a_form.isPnpList) {
        word("wire", a_block == nullptr ? "usb" : a_block);
        word("version", "1");
    }
    word("group", a_device.group);
    word("devicetype", a_device.devicetype);
    text("model", a_device.model);
    text("devicefriendlyname", a_device.devicefriendlyname);
    if (a_form.isPnpList) {
        text("directory", COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY));
    }
    text("folder", a_device.folder);
    if (!a_form.isPnpList) {
        word("vuscannerservice", "true");
    }
    if (*a_device.minimumserialnumber != '\0') {
        word("minimumserialnumber", a_device.minimumserialnumber);
    }
    if (*a_device.maximumserialnumber != '\0') {
        word("maximumserialnumber", a_device.maximumserialnumber);
    }
    if (a_form.includesProcessId) {
        word("pid", std::to_string(getpid()));
    }
}

static void AddAccessory(std::string& a_text, const OsUsbFind& a_device)
{
    if (*a_device.resourcemodelname != '\0' && *a_device.resourcedevicetype != '\0' &&
        *a_device.resourcedevicefilename != '\0') {
        Add(a_text, 0, "resourcemodelname", a_device.resourcemodelname, true);
        Add(a_text, 0, "resourcedevicetype", a_device.resourcedevicetype, false);
        Add(a_text, 0, "resourcedevicefilename", a_device.resourcedevicefilename, true);
    }
}

// Sets the host name and the address under which a scanner with a static address is listed. Returns
// a comment for the list that explains the choice, or null if the record contains no usable name or
// address.
static const char* ChooseAddressAndGetComment(OsUsbFind& a_device, const OsDeviceListForm& a_form)
{
    const std::string name = a_device.ipdns;
    if (!a_form.refreshesStaticIp) {
        if (name.empty()) {
            return nullptr;
        }
        if (OsIsIpv4(name)) {
            OsStrCopyToField(a_device.ipv4, name);
        } else if (a_form.isRawIpv4) {
            OsStrCopyToField(a_device.ipdns, "");
        } else if (const std::string address = OsResolveHost(name); !address.empty()) {
            OsStrCopyToField(a_device.ipv4, address);
        }
        return "refreshed the ip";
    }
    if (*a_device.hostname == '\0') {
        return nullptr;
    }
    if (name.find('.') != name.npos && !OsIsIpv4(name)) {
        return "use hostname";
    }
    const std::string address = *a_device.ipv4 == '\0' ? name : a_device.ipv4;
    if (!OsIsIpv4(address)) {
        return nullptr;
    }
    OsStrCopyToField(a_device.ipdns, address);
    OsStrCopyToField(a_device.ipv4, address);
    return "use raw ip";
}

// Returns the name of the element for a connection, or null if device lists don't support the
// connection.
static const char* GetConnectionElementName(EOSUSBWIRE a_wire)
{
    for (const OsConnectionXmlElement& block : g_osConnectionXmlElements) {
        if (block.wire == a_wire) {
            return block.name;
        }
    }
    return nullptr;
}

static void AddDevice(std::string& a_text, OsUsbFind a_device, const OsDeviceListForm& a_form)
{
    const char* comment = nullptr;
    if (a_device.eosusbwire == OS_USBWIRE_STATICIP) {
        comment = ChooseAddressAndGetComment(a_device, a_form);
        if (comment == nullptr) {
            return;
        }
    }
    // Only pnp.list says whether a Wi-Fi network is an ad-hoc network. In other lists, this element
    // is empty.
    OsStrCopyToField(a_device.ssidadhoc, !a_form.isPnpList ? ""
                                         : *a_device.ssidadhoc == '\0'
                                             ? "false"
                                             : std::string(a_device.ssidadhoc));
    const char* const block = GetConnectionElementName(a_device.eosusbwire);
    a_text += "<device>\n";
    AddCommonElements(a_text, a_device, block, a_form);
    if (block == nullptr) {
        OS_LOG_ERROR("Uhhhh...sure...%d", a_device.eosusbwire);
    } else {
        a_text.append("\t\t<").append(block).append(">\n");
        if (comment != nullptr) {
            Add(a_text, 3, "comment", comment, false);
        }
        for (const OsDeviceXmlElement& element : OsGetDeviceXmlElementTable()) {
            if ((element.wires & a_device.eosusbwire) != 0) {
                Add(a_text, 3, element.name, element.write(a_device), element.isCdata);
            }
        }
        a_text.append("\t\t</").append(block).append(">\n");
    }
    AddAccessory(a_text, a_device);
    a_text += "\t</device>\n";
}

static bool CanBeListed(const OsUsbFind& a_device)
{
    return a_device.complete && *a_device.group != '\0';
}

std::string COsDeviceList::CreateDeviceList(const OsUsbFind& a_device,
                                            const OsDeviceListForm& a_form)
{
    std::string text;
    if (CanBeListed(a_device)) {
        AddDevice(text, a_device, a_form);
    }
    return text;
}

// Looking up host names in the network can take long. Therefore the records are copied first, so
// that a_list isn't locked during this time.
std::string COsDeviceList::CreateDeviceList(COsDeviceList& a_list, const OsDeviceListForm& a_form)
{
    std::vector<OsUsbFind> devices;
    // The scanners of this model that have a static IP address are omitted.
    std::string found;
    for (const OsUsbFind& device : a_list.Walk()) {
        devices.push_back(device);
        if (a_form.omitsStaticAddressesOfFoundModel && found.empty() &&
            device.eosusbwire != OS_USBWIRE_STATICIP) {
            found = device.folder;
        }
    }
    const char* const root = a_form.isPnpList ? "pnplist>" : "devicelist>";
    std::string text = std::string("<") + root + "\n";
    for (const OsUsbFind& device : devices) {
        const std::string folder = device.folder;
        const bool isLeftOut = device.eosusbwire == OS_USBWIRE_STATICIP && folder == found;
        if (CanBeListed(device) && !isLeftOut &&
            (a_form.folder.empty() || a_form.folder == folder)) {
            text += '\t';
            AddDevice(text, device, a_form);
        }
    }
    return text + "</" + root;
}

bool BuildPnpListEntry(char* a_buffer, unsigned a_size, const OsUsbFind* a_device,
                       const char* a_model, const char* a_friendlyName, const char* a_deviceType,
                       const char* a_deviceFileName, const char* a_serialNumber,
                       const char* a_resourceModel, const char* a_resourceDeviceType,
                       const char* a_resourceDeviceFileName)
try {
    if (a_device != nullptr) {
        const std::string entry = COsDeviceList::CreateDeviceList(*a_device, {.isPnpList = true});
        return OsStrCopyToBuffer(a_buffer, a_size, entry) == OS_STS_SUCCESS;
    }
    const std::string resource[] = {OsStrOrDefault(a_resourceModel),
                                    OsStrOrDefault(a_resourceDeviceType),
                                    OsStrOrDefault(a_resourceDeviceFileName)};
    std::string entry = "<device><wire>usb</wire>";
    entry += OsXmlCreateElement("model", OsStrOrDefault(a_model), true);
    entry += OsXmlCreateElement("devicefriendlyname", OsStrOrDefault(a_friendlyName), true);
    entry += OsXmlCreateElement("devicetype", OsStrOrDefault(a_deviceType), false);
    entry += OsXmlCreateElement("devicefilename", OsStrOrDefault(a_deviceFileName), true);
    entry += OsXmlCreateElement("serialnumber", OsStrOrDefault(a_serialNumber), true);
    entry += OsXmlCreateElement("directory", COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY), true) +
             "<usb></usb>";
    if (!resource[0].empty() && !resource[1].empty() && !resource[2].empty()) {
        entry += OsXmlCreateElement("resourcemodelname", resource[0], false);
        entry += OsXmlCreateElement("resourcedevicetype", resource[1], false);
        entry += OsXmlCreateElement("resourcedevicefilename", resource[2], true);
    }
    return OsStrCopyToBuffer(a_buffer, a_size, entry + "</device>") == OS_STS_SUCCESS;
}
OS_CATCH(false)
