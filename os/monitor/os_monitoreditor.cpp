#include "os/monitor/os_monitoreditor.h"

#include "os/base/os_costime.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_tidy.h"
#include "os/monitor/os_monitorfilters.h"

OsMonitorEditor::OsMonitorEditor(const char* a_filter) : COsMonitor(OS_USBMONITORMODE_FILTER)
{
    OsRestoreFilterAfterCrash(
        OsScannerServiceFilePath("filters", COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL)));
    if (m_supportedDevices.Load(true) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...");
    } else if (a_filter == nullptr) {
        OS_LOG_ERROR("usbpnp>>> NULL filter, was this on purpose?");
    } else if (!OsAddToChosenDevices(m_chosenDevices, a_filter)) {
        OS_LOG_ERROR("usbpnp>>> FilterAdd failed...");
    } else {
        const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
        const std::string file = OsScannerServiceFilePath("filters", model + ".net");
        OsDeleteFile(file);
    }
}

std::optional<std::string> OsMonitorEditor::NicsGet()
{
    constexpr int timeout = 10'000; // milliseconds to wait while the file is being written
    if (!IsServiceRunning()) {
        return {};
    }
    std::string text;
    const EOSSTS status =
        OsReadTextFile(OsScannerServiceFilePath("lists", "nic.list"), timeout, &text);
    return status == OS_STS_SUCCESS ? text : "<niclist>\n</niclist>";
}

static bool WriteRequest(const char* a_file, const std::string& a_request)
{
    return OsReplaceTextFile(OsStrOrDefault(a_file), "<net>\n" + a_request + "</net>") ==
           OS_STS_SUCCESS;
}

bool OsMonitorEditor::NicsRevert(const char* a_file, const char*)
{
    return WriteRequest(a_file, "\t<revert>true</revert>\n");
}

bool OsMonitorEditor::NicsScanSsid(const char* a_file, const char*)
{
    return WriteRequest(a_file, "\t<scanssid>true</scanssid>\n\t<timestamp>" +
                                    std::string(OsTimeDigits(OsLocalTime()).text) +
                                    "</timestamp>\n");
}
