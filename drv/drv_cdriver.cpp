// The gate through which every task of a front end reaches the driver.

#include "drv/drv_cdriver.h"

#include <algorithm>

#include "db/model/db_cdbversion.h"
#include "drv/drv_entry.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"

static bool Has(const char* a_task, std::string_view a_command)
{
    return DrvHasElement(DrvBeginning(a_task), a_command);
}

namespace {

// Lets go of the scanner when the command is over.
class ScannerHold {
public:
    explicit ScannerHold(CDev& a_device) : m_device(a_device) {}
    ~ScannerHold()
    {
        if (isHeld) {
            m_device.ResourceUnlock();
        }
    }
    ScannerHold(const ScannerHold&) = delete;
    ScannerHold& operator=(const ScannerHold&) = delete;

    bool isHeld = false;

private:
    CDev& m_device;
};

} // namespace

CDriver::CDriver()
    : m_pnpFilter(m_database),
      m_device(&m_database,
               {.pnpChange = [this](const std::string& a_list) { PnpChange(a_list); },
                .offerRecord =
                    [this](EDEVSTS a_status, const char* a_text, const char* a_deviceText) {
                        return m_assistant.Offer(a_status, a_text, a_deviceText);
                    }}),
      m_gui(m_database, m_device, *this), m_assistant(m_device), m_fsm(m_gui),
      m_dispatch({*this, m_database, m_device, m_gui, m_fsm})
{
    m_database.GetDbVersion()->SetVersionDriver(g_poscfg->GetVersion());
}

void CDriver::PnpChange(const std::string& a_list)
{
    const std::string list = m_pnpFilter.Filter(a_list);
    if (!list.empty()) {
        m_device.SetDriverEvent(DEV_EVENT_PNPCHANGE, list.c_str());
    }
}

bool CDriver::DriverEntry(const char* a_task, const char** a_reply)
{
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<CALLER2DRV>%s</CALLER2DRV>", a_task);
    bool isLast = false;
    if (!CheckForGetEvent(a_task, a_reply)) {
        const OsGuard guard(m_taskLock);
        m_device.ApplyNews();
        isLast = Do(a_task);
        m_isOver = m_isOver || isLast;
        *a_reply = m_database.GetXmlTask()->GetTaskBuffer();
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2CALLER>%s</DRV2CALLER>", *a_reply);
    return isLast;
}

// Front ends ask for events while another task runs, be it to show that it takes long.
bool CDriver::CheckForGetEvent(const char* a_task, const char** a_reply)
{
    if (!Has(a_task, "get") ||
        DrvBeginning(a_task).find("<id>eventlist</id>") == std::string_view::npos) {
        return false;
    }
    if (m_taskLock.try_lock()) {
        m_device.ApplyNews();
        m_taskLock.unlock();
    }
    uint64_t id = 0;
    uint64_t reply = 0;
    COsXml::GetTaskPropertyId(a_task, &id);
    COsXml::GetTaskPropertyReply(a_task, &reply);
    m_device.GetDriverEvent(&m_events);
    m_events.SetId(static_cast<int64_t>(id));
    m_events.SetReplyId(static_cast<int64_t>(reply));
    *a_reply = m_events.GetTaskBuffer();
    return true;
}

bool CDriver::Do(const char* a_task)
{
    // What no handler answers has failed.
    m_database.SetTaskId(m_database.GetTaskId() + 1);
    m_database.SetReplyId(COsXmlTask::GetTaskId(a_task));
    Answer("fail");
    if (m_isOver) {
        return false; // another thread has closed it meanwhile
    }

    if (Has(a_task, "resourcelock")) {
        m_isLockedByCaller = true;
        Answer(m_device.ResourceLock() == DEV_STS_SUCCESS ? "success" : "fail");
        return false;
    }
    if (Has(a_task, "resourceunlock")) {
        m_device.ResourceUnlock();
        Answer("success");
        return false;
    }

    ScannerHold scanner(m_device);
    if (const char* const refusal = TakeScanner(a_task, &scanner.isHeld)) {
        Answer(refusal);
        return false;
    }
    const OsShortage shortage;
    EOSSTS result = m_dispatch.Process(a_task);
    // Somebody may have gone on without what he couldn't get. But what has ended stays so, and a
    // page that has left the queue goes to the caller.
    if (shortage.HasBeen() && !Has(a_task, "interfaceclose") && !Has(a_task, "getoutput")) {
        OS_LOG_ERROR("the task fell short of memory...");
        if (Has(a_task, "scanbegin")) {
            FinishScan(); // the caller won't
        }
        Answer("fail");
        result = OS_STS_FAILED;
    }
    m_fsm.ChangeState(result);
    if (m_database.GetXmlTask()->IsError(true)) {
        OS_LOG_ERROR("the reply doesn't fit...");
        Answer("fail");
    }
    // The scan had the scanner for itself.
    if (!m_isLockedByCaller && Has(a_task, "scanend")) {
        scanner.isHeld = true;
    }
    return Has(a_task, "interfaceclose") ||
           (result == OS_STS_FAILED && Has(a_task, "interfaceopen"));
}

// Gives the answer to a task that can't have the scanner that it needs, and null to all others.
const char* CDriver::TakeScanner(const char* a_task, bool* a_isTaken)
{
    // Commands that end something must work without a scanner; the others here lock it themselves.
    static constexpr const char* s_withoutScanner[] = {
        "interfaceopen", "sessionbegin", "interfaceclose", "scanend", "sessionend", "uiend",
    };
    const bool isExport = Has(a_task, "export");
    if (std::ranges::any_of(s_withoutScanner,
                            [&](const char* a_tag) { return Has(a_task, a_tag); }) ||
        (isExport && std::string_view(a_task).find("<action>status") != std::string_view::npos)) {
        return nullptr;
    }
    const bool isPowerNews = Has(a_task, "notifydevicestatus");
    if (!isExport && m_fsm.GetCurrentState() > DRV_STATE_OPENED) {
        if (isPowerNews) {
            return nullptr;
        }
        if (DbAt(DB_ID_DEVICEONLINE).Number() != DB_ID_DEVICEONLINE_ENUM_TRUE) {
            return "disconnected";
        }
    }
    if (m_isLockedByCaller) {
        return nullptr;
    }
    const EDEVSTS status = m_device.ResourceLock();
    *a_isTaken = status == DEV_STS_SUCCESS;
    if (*a_isTaken) {
        return nullptr;
    }
    OS_LOG_ERROR("Failed to lock the resource %d for %s", status, a_task);
    if (isPowerNews) {
        return nullptr;
    }
    return status == DEV_STS_BUSY || status == DEV_STS_NOTOWNER ? CDev::GetLexiconStatus(status)
                                                                : "fail";
}

// Whatever one step lacks, the others follow.
void CDriver::Close()
{
    OsCatch([this] { m_gui.Action(DRV_GUIACTION_STOP); }, 0);
    OsCatch([this] { m_device.ScanEnd(); }, 0);
    OsCatch([this] { m_device.SessionEnd(); }, 0); // lets go of the scanner
    OsCatch([this] { m_device.InterfaceClose(); }, 0);
}
