#include "os/monitor/os_cosmonitor.h"

#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceconfig.h"
#include "os/monitor/os_cosmonitorcache.h"
#include "os/monitor/os_monitorclient.h"
#include "os/monitor/os_monitorfilters.h"
#include "os/monitor/os_monitorpnpclient.h"
#include "os/monitor/os_monitorprograms.h"
#include "os/monitor/os_monitorservice.h"
#include "os/network/os_cosdnsmonitor.h"

OsMonitorState::OsMonitorState(EOSUSBMONITORMODE a_mode)
    : mode(a_mode), online(a_mode), caches(std::make_unique<COsMonitorCacheMgr>())
{
    char folder[g_osPathSize] = "";
    std::ignore = COsCfg::GetEnv("TAV_MONITORFOLDER", "", sizeof folder, folder);
    if (*folder == '\0') {
        filterFolder = OsServiceFile("filters", "");
        filterFolder.pop_back(); // the slash
        legacyFilterFolder = COsCfg::GetText(OS_CFGTAG_ROOT_COMMON_DIRECTORY_LEGACY) +
                             std::string("/") + "vuscannerservice/filters";
    }
}

OsMonitorState::~OsMonitorState() = default;

std::string OsMonitorState::UserName()
{
    const OsGuard guard(lock);
    return user.name;
}

void OsMonitorState::SetUserName(const std::string& a_name)
{
    const OsGuard guard(lock);
    user.name = a_name;
}

COsMonitor::COsMonitor(const OsMonitorOptions& a_options) : m_state(a_options.mode)
{
    const EOSUSBMONITORMODE mode = a_options.mode;
    if (mode == OS_USBMONITORMODE_FILTER) {
        EditFilter(a_options.filter);
    } else if (mode == OS_USBMONITORMODE_SERVICE) {
        MakeService(a_options);
    } else if (mode == OS_USBMONITORMODE_CALLBACK || mode == OS_USBMONITORMODE_NEWPNPLIST) {
        MakeClient(a_options);
    } else {
        OS_LOG_ERROR("usbpnp>>> Unrecognized mode...%d", mode);
    }
}

COsMonitor::~COsMonitor() { MonitorStop(); }

void COsMonitor::MonitorNewPnpListSetCallback(EOSSTS (*a_callback)(void*), void* a_context,
                                              COsUsb* a_device)
{
    if (m_client != nullptr) {
        m_client->SetCallback(a_callback, a_context, a_device);
    }
}

void COsMonitor::EditFilter(const char* a_filter)
{
    if (m_state.known.Load(true) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...");
    } else if (a_filter == nullptr) {
        OS_LOG_ERROR("usbpnp>>> NULL filter, was this on purpose?");
    } else if (!OsFilterAdd(m_state, a_filter)) {
        OS_LOG_ERROR("usbpnp>>> FilterAdd failed...");
    } else {
        const std::string model = COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL);
        const std::string file = OsServiceFile("filters", model + ".net");
        std::ignore = COsFile::Delete(file.c_str(), OS_FILETYPE_FILE); // or there is none
    }
}

void COsMonitor::MakeService(const OsMonitorOptions& a_options)
{
    std::string report;
    m_service = std::make_unique<OsMonitorService>(m_state, a_options.skipsStaleFilters, &report);
    if (a_options.report != nullptr) {
        std::ignore = OsStrGive(a_options.report, a_options.reportSize, report);
    }
}

// A callback is for those who follow both lists. What the scanners' buttons start is the business
// of the scanner service's own program.
void COsMonitor::MakeClient(const OsMonitorOptions& a_options)
{
    const bool isForCallback = a_options.mode == OS_USBMONITORMODE_CALLBACK;
    m_listener = std::make_unique<OsMonitorListener>(isForCallback ? a_options.callback : nullptr,
                                                     const_cast<void*>(a_options.context));
    if (isForCallback && m_state.filter.Load(true) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> Load failed...");
        return;
    }
    if (UseNewPnpList(a_options.filter)) {
        m_client = std::make_unique<OsMonitorClient>(m_state, *m_listener);
    } else if (isForCallback) {
        m_pnpClient = std::make_unique<OsMonitorPnpClient>(m_state, *m_listener,
                                                           a_options.runsButtonPrograms);
    }
    if (OsIsScannerService()) {
        m_programs = std::make_unique<OsMonitorPrograms>();
    }
}

bool COsMonitor::MonitorStart()
{
    if (m_service != nullptr) {
        return m_service->MonitorStart();
    }
    if (m_listener == nullptr) {
        return m_state.mode == OS_USBMONITORMODE_FILTER; // there is nothing to start
    }
    MonitorStop();
    m_listener->Open();
    if (m_programs != nullptr) {
        m_programs->MonitorStart();
    }
    const bool isStarted = (m_client == nullptr || m_client->MonitorStart()) &&
                           (m_pnpClient == nullptr || m_pnpClient->MonitorStart());
    if (!isStarted) {
        OS_LOG_ERROR("usbpnp>>> MonitorStart failed...");
    }
    return isStarted;
}

void COsMonitor::MonitorStop()
{
    OS_LOG_DEBUG("COsMonitor::MonitorStop...");
    if (m_service != nullptr) {
        m_service->MonitorStop();
    }
    if (m_listener != nullptr) {
        m_listener->Close();
    }
    if (m_client != nullptr) {
        m_client->MonitorStop();
    }
    if (m_pnpClient != nullptr) {
        m_pnpClient->MonitorStop();
    }
    if (m_programs != nullptr) {
        m_programs->MonitorStop();
    }
}
