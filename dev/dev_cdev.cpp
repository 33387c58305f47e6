// The parts of a device session, and the operations that are theirs alone.

#include "dev/dev_cdev.h"

#include "db/core/db_cdatabase.h"
#include "dev/dev_capabilities.h"
#include "dev/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_messages.h"
#include "dev/dev_parts.h"
#include "os/base/text/os_strgive.h"

static constexpr const char* s_words[] = {
    "success",
    "fail",
    "fail", // BADARG
    "busy",
    "calibrationrequired",
    "cancel",
    "cleanguides",
    "coveropen",
    "criticalerror",
    "disconnected",
    "multifeed",
    "ecdocustomlearnfail",
    "endofoutput",
    "fail", // ENDOFOUTPUT is no caller's business
    "lampswarming",
    "nomemory",
    "nofeederfound",
    "noimageready",
    "noprintheadfound",
    "notcomplete",
    "notenoughcolor",
    "notenoughpages",
    "nowhitepatchfound",
    "paperjam",
    "imageprocessingerror",
    "nomedia",
    "endofsheet",
    "fail", // ENDOFMESSAGES, BLANKIMAGE
    "fail",
    "useraction",
    "fail", // USERINPUT
    "notowner",
};
static_assert(std::size(s_words) == DEV_STS_LAST);

CDev::CDev(CDatabase* a_database, DevDriver a_driver, CDevData* a_data)
    : m_database(*a_database), m_driver(std::move(a_driver)), m_messages(OS_NEED(DevMessages)),
      m_events(OS_NEED(
          CDevEvents, [this] { m_scan->Wake(); }, m_driver.scanFromFlatbed)),
      m_device(OS_NEED(CDevDevice, m_database, *m_events)), m_mirel(OS_NEED(CDevMirel)),
      m_ownData(a_data == nullptr ? OS_NEED(CDevData, a_database, this) : nullptr),
      m_data(a_data == nullptr ? m_ownData.get() : a_data), m_scan(OS_NEED(CDevScan, Parts())),
      m_capabilities(OS_NEED(DevCapabilities, Parts(), *m_scan))
{
}

DevParts CDev::Parts() const
{
    return {m_database, m_driver, *m_messages, *m_events, *m_device, *m_mirel, *m_data};
}

// The threads of a device library end with it, and so reach nothing that has gone.
CDev::~CDev()
{
    OsCatch([this] { ScanEnd(); }, 0);
    OsCatch([this] { InterfaceClose(); }, 0);
}

const char* CDev::GetLexiconStatus(EDEVSTS a_status)
{
    return a_status >= 0 && a_status < DEV_STS_LAST ? s_words[a_status] : "fail";
}

// ---- Scans

EDEVSTS CDev::ScanBegin() { return m_scan->Begin(); }
EDEVSTS CDev::GetOutput(DevOutput* a_output) { return m_scan->GetOutput(a_output); }
EDEVSTS CDev::ImageEnd(std::string_view a_image)
{
    m_scan->ImageEnd(a_image);
    return DEV_STS_SUCCESS;
}
EDEVSTS CDev::ScanRequestStop(EDEVSTOPACTION a_action) { return m_scan->RequestStop(a_action); }
void CDev::ScanEnd() { m_scan->End(); }
bool CDev::IsDiscardBlankImage() { return m_scan->HasDiscardedBlank(); }
int CDev::ScanImageCountRemaining() { return m_scan->GetRemaining(); }
int CDev::GetOutputImageCount() { return m_scan->GetOutputImageCount(); }
void CDev::ScanStatisticsReset() { m_scan->ResetStatistics(); }
std::string CDev::ScanStatisticsGetSheetCount() { return m_scan->GetStatistics().sheet; }
std::string CDev::ScanStatisticsGetPageCount() { return m_scan->GetStatistics().page; }
int CDev::ScanStatisticsGetImageCountFromZero() { return m_scan->GetStatistics().images; }
void CDev::RegisterFirstImageCallback(std::function<void()> a_callback)
{
    m_scan->RegisterFirstImageCallback(std::move(a_callback));
}
EDEVSTS CDev::UserInput(const char* a_text) { return m_scan->PushInput(a_text); }
EDEVSTS CDev::ImageQueuePush(bool a_isForCaller, EDEVSTS a_status, const char* a_text)
{
    return a_isForCaller ? m_scan->PushForCaller(a_status, a_text)
                         : m_scan->PushForScanner(a_status, a_text);
}

// ---- Events

void CDev::SetDriverEvent(EDEVEVENT a_event, const char* a_text)
{
    m_events->Set(a_event, OsStrOr(a_text));
}
void CDev::GetDriverEvent(COsXmlTask* a_reply) { m_events->Report(a_reply); }
std::string CDev::GetDriverEventName() { return m_events->GetName(); }
void CDev::SkipSendingEvent(bool a_isSkipping) { m_events->SkipOthers(a_isSkipping); }
void CDev::AllowNotifyImageAvailable(bool a_isAllowed) { m_events->AllowImages(a_isAllowed); }
std::string CDev::GetReportInquiry() { return m_events->GetInquiry(); }
bool CDev::IsOnline() { return m_events->IsOnline(); }

// ---- Texts

std::string CDev::GetLastErrorText() { return m_messages->GetLastError(); }
void CDev::SetLastErrorText(const char* a_text) { m_messages->SetLastError(OsStrOr(a_text)); }
EDEVSTS CDev::GetDeviceStatusCallback() { return m_capabilities->GetStatus(); }
void CDev::MessageProc(EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text, int a_value,
                       EDEVBUTTONS a_buttons)
{
    m_messages->Show(a_dialog, a_message, a_text, a_value, a_buttons);
}
