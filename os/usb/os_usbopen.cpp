// Reads <osusbopen> elements, which specify how to open a scanner.

#include "os/usb/os_usbopen.h"

#include <cctype>
#include <cstdlib>
#include <span>
#include <strings.h>

#include "os/device/os_deviceelements.h"
#include "os/document/os_xmlwalk.h"

namespace {

struct NamedValue {
    const char* name;
    unsigned value;
};

constexpr NamedValue s_pipes[] = {
    {"OS_USBPIPE_UNDEFINED", OS_USBPIPE_UNDEFINED},
    {"OS_USBPIPE_BULKIN", OS_USBPIPE_BULKIN},
    {"OS_USBPIPE_BULKOUT", OS_USBPIPE_BULKOUT},
    {"OS_USBPIPE_CONTROL", OS_USBPIPE_CONTROL},
    {"OS_USBPIPE_IMAGEFRONT", OS_USBPIPE_IMAGEFRONT},
    {"OS_USBPIPE_IMAGEREAR", OS_USBPIPE_IMAGEREAR},
    {"OS_USBPIPE_INTERRUPT", OS_USBPIPE_INTERRUPT},
    {"OS_USBPIPE_BULKINTERRUPT", OS_USBPIPE_BULKINTERRUPT},
    {"OS_USBPIPE_LOCKIN", OS_USBPIPE_LOCKIN},
    {"OS_USBPIPE_LOCKOUT", OS_USBPIPE_LOCKOUT},
    {"OS_USBPIPE_MGRIN", OS_USBPIPE_MGRIN},
    {"OS_USBPIPE_MGROUT", OS_USBPIPE_MGROUT},
    {"OS_USBPIPE_BULKOUTINTERRUPT", OS_USBPIPE_BULKOUTINTERRUPT},
    {"OS_USBPIPE_LAST", OS_USBPIPE_LAST},
};

constexpr NamedValue s_flags[] = {
    {"OS_USBPIPEFLAGS_UNDEFINED", OS_USBPIPEFLAGS_UNDEFINED},
    {"OS_USBPIPEFLAGS_PAUSE", OS_USBPIPEFLAGS_PAUSE},
    {"OS_USBPIPEFLAGS_ALTERNATE", OS_USBPIPEFLAGS_ALTERNATE},
    {"OS_USBPIPEFLAGS_MONITORBUTTONEVENTS", OS_USBPIPEFLAGS_MONITORBUTTONEVENTS},
    {"OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS", OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS},
    {"OS_USBPIPEFLAGS_BULKINTERRUPT", OS_USBPIPEFLAGS_BULKINTERRUPT},
    {"OS_USBPIPEFLAGS_LAST", OS_USBPIPEFLAGS_LAST},
    {"OS_USBPIPEFLAGS_REMOVEFROMWINDOWS", OS_USBPIPEFLAGS_REMOVEFROMWINDOWS},
    {"OS_USBPIPEFLAGS_REMOVEFROMNET", OS_USBPIPEFLAGS_REMOVEFROMNET},
    {"OS_USBPIPEFLAGS_OPENUSBRESET", OS_USBPIPEFLAGS_OPENUSBRESET},
};

// Converts a number or a name to a value. The case of names is ignored. For an unknown name,
// returns a_otherwise.
unsigned ParseNamedValue(std::span<const NamedValue> a_names, const char* a_text,
                         unsigned a_otherwise)
{
    if (isdigit(static_cast<unsigned char>(*a_text)) != 0) {
        return static_cast<unsigned>(strtoul(a_text, nullptr, 10));
    }
    for (const NamedValue& row : a_names) {
        if (strcasecmp(row.name, a_text) == 0) {
            return row.value;
        }
    }
    if (*a_text != '\0') {
        OS_LOG_ERROR("Unrecognized pipe flag...<%s>", a_text);
    }
    return a_otherwise;
}

uint8_t ReadByteContent(const OsXmlCallback* a_callback)
{
    return static_cast<uint8_t>(strtol(a_callback->content, nullptr, 10));
}

} // namespace

class COsUsbOpenLoader {
public:
    explicit COsUsbOpenLoader(OsUsbOpen* a_request) : m_request(*a_request) {}

    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenConfiguration)
    {
        m_request.configuration = ReadByteContent(a_callback);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenInterface)
    {
        m_request.interface = ReadByteContent(a_callback);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenAlternate)
    {
        m_request.alternate = ReadByteContent(a_callback);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipe)
    {
        m_pipe = {};
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeEosusbpipe)
    {
        m_pipe.eosusbpipe = static_cast<EOSUSBPIPE>(
            ParseNamedValue(s_pipes, a_callback->content, m_pipe.eosusbpipe));
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeEndpoint)
    {
        m_pipe.endpoint = ReadByteContent(a_callback);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeFlag)
    {
        m_pipe.flags |= ParseNamedValue(s_flags, a_callback->content, 0);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, EnterOsusbopenPipeSocketport)
    {
        OsStrCopyToField(m_pipe.socketport, a_callback->content);
        return OS_STS_SUCCESS;
    }
    OS_XML_HANDLER(COsUsbOpenLoader, ExitOsusbopenPipe)
    {
        if (m_count == m_request.pipes.size()) {
            OS_LOG_ERROR("usb>>> more pipes than there are kinds of them...");
            return OS_STS_FAILED;
        }
        m_request.pipes[m_count++] = m_pipe;
        return OS_STS_SUCCESS;
    }

private:
    OsUsbOpen& m_request;
    OsUsbPipeEntry m_pipe = {};
    size_t m_count = 0;
};

EOSSTS OsParseUsbOpenRequest(const char* a_xml, OsUsbOpen* a_request)
{
    static constexpr const char* handlers =
        "<osusbopen>"
        "<configuration enter='this.EnterOsusbopenConfiguration'></configuration>"
        "<interface enter='this.EnterOsusbopenInterface'></interface>"
        "<alternate enter='this.EnterOsusbopenAlternate'></alternate>"
        "<pipe enter='this.EnterOsusbopenPipe' exit='this.ExitOsusbopenPipe'>"
        "<eosusbpipe enter='this.EnterOsusbopenPipeEosusbpipe'></eosusbpipe>"
        "<endpoint enter='this.EnterOsusbopenPipeEndpoint'></endpoint>"
        "<flag enter='this.EnterOsusbopenPipeFlag'></flag>"
        "<socketport enter='this.EnterOsusbopenPipeSocketport'></socketport>"
        "</pipe>"
        "</osusbopen>";
    if (a_xml == nullptr || a_request == nullptr) {
        OS_LOG_ERROR("%s is null...", a_xml == nullptr ? "a_szXml" : "a_osusbopen");
        return OS_STS_FAILED;
    }
    OS_LOG_DEBUG("usb>>> LoadOsUsbOpen: <%s>", a_xml);
    COsUsbOpenLoader loader(a_request);
    const EOSSTS status = OsXmlCallHandlers(&loader, handlers, a_xml);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("DispatchLoadAndDispatch failed...");
    }
    return status;
}
