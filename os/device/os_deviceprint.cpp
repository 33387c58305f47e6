#include "os/device/os_deviceprint.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

namespace {

class LinePrinter {
public:
    explicit LinePrinter(bool a_isShown) : m_isShown(a_isShown) {}

    __attribute__((format(printf, 2, 3))) void Add(const char* a_format, ...)
    {
        char line[2048];
        va_list args;
        va_start(args, a_format);
        std::vsnprintf(line, sizeof line, a_format, args);
        va_end(args);
        OS_LOG_DEBUG("%s", line);
        if (m_isShown) {
            std::printf("%s\r\n", line);
        }
    }

private:
    const bool m_isShown;
};

} // namespace

void PrintEvent(const char* a_title, const OsUsbFind& a_device)
{
    if (!OsLogIsEnabled(OS_LOGFLAG_DEBUG)) {
        return;
    }
    const OsUsbFind& d = a_device;
    LinePrinter lines(std::strstr(COsCfg::GetText(OS_CFGTAG_APPLICATION), "ravtxt") != nullptr);
    lines.Add("*** %s ***", a_title);
    lines.Add("eosusbwire.................................%s %d", OsGetConnectionName(d.eosusbwire),
              d.cached);
    lines.Add("Mdns/Service/Host..........................<%s> <%s> <%s>", d.mdnsname, d.service,
              d.hostname);
    lines.Add("DeviceFriendly/Friendly....................<%s>", d.devicefriendlyname);
    lines.Add("Group/Type/Integrated......................<%s> <%s> <%s>", d.group, d.devicetype,
              d.flatbedintegrated);
    lines.Add("Mfg/Mdl....................................<%s> <%s>", d.mfg, d.mdl);
    lines.Add("Model/Folder/Directory.....................<%s> <%s> <%s>", d.model, d.folder,
              d.directory);
    lines.Add("Serial/USB Serial/Net Serial/Minimum.......<%s> <%s> <%s> <%s> <%s>", d.serialnumber,
              d.usbserialnumber, d.netserialnumber, d.minimumserialnumber, d.maximumserialnumber);
    lines.Add("Version/VID/PID/Rev........................0x%x 0x%04x 0x%04x 0x%04x", d.speed,
              d.vid, d.pid, d.revision);
    lines.Add("Adapter/IPv4/IPv6/LockIn/LockOut/EventIn...%d <%s>/<%s> <%s>/<%s>/<%s>",
              d.adapterindex, d.ipv4, d.ipv6, d.lockportin, d.lockportout, d.eventportin);
    lines.Add("Suffix/Description/Friendly/MTU............<%s> <%s> <%s> %d", d.suffix,
              d.nicdescription, d.nicfriendlyname, d.mtu);
    lines.Add("SSID/SSIDHEX...............................<%s> <%s>", d.ssid.name, d.ssid.hex);
    lines.Add("Priority/Weight/TTL........................%d %d %d", d.priority, d.weight, d.ttl);
    lines.Add("Resource (flatbed).........................<%s> <%s> <%s>", d.resourcemodelname,
              d.resourcedevicetype, d.resourcedevicefilename);
    const char* const end = d.txt + sizeof d.txt;
    for (const char* text = d.txt; text < end && *text != '\0';
         text += strnlen(text, end - text) + 1) {
        lines.Add("Text.......................................%.*s", static_cast<int>(end - text),
                  text);
    }
    std::fflush(stdout);
}
