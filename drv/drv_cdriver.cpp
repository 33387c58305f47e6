// CDriver: receives the tasks of front ends, and locks the scanner for them.

#include "drv/drv_cdriver.h"

#include <cstring>

#include "db/model/db_cdbversion.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "drv/window/drv_uimessages.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxml.h"
#include "os/process/os_processend.h"

CDriver::CDriver()
    : m_pnpFilter(m_database),
      m_device(
          &m_database,
          {.continueOnFlatbed = [this] { m_flatbedContinuation.Start(false); },
           .notifyPnpChange = [this](const std::string& a_list) { PnpChange(a_list); },
           .processRecord =
               [this](EDEVSTS a_status, const char* a_text, const char* a_deviceText) {
                   return m_assistant.InterceptOutputForAssistant(a_status, a_text, a_deviceText);
               },
           .sleepAllowingTasks =
               [this](int a_milliseconds) { return m_gui.SleepAllowingTasks(a_milliseconds); },
           .showMessage =
               [this](EDEVDLG a_dialog, EDEVMSG a_message, const char* a_text, int a_value) {
                   m_gui.TryShowUserMessage({a_dialog, a_message, OsStrOrDefault(a_text), a_value});
               }}),
      m_gui(m_database, m_device, *this), m_assistant(m_database, m_device),
      m_flatbedContinuation(*this, m_device, m_database), m_fsm(m_gui),
      m_dispatch({*this, m_database, m_device, m_gui}, m_fsm)
{
    m_database.GetDbVersion()->SetVersionDriver(g_poscfg->GetVersion());
}

void CDriver::PnpChange(const std::string& a_deviceListXml)
{
    if (m_fsm.GetCurrentState() <= DRV_STATE_OPENED) {
        return;
    }
    const std::string list = m_pnpFilter.RemoveFlatbedOfOpenScanner(a_deviceListXml);
    if (!list.empty()) {
        m_device.Events().Set(DEV_EVENT_PNPCHANGE, list.c_str());
    }
}

bool CDriver::DriverEntry(const char* a_task, std::string_view a_firstCommand, const char** a_reply)
{
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<CALLER2DRV>%s</CALLER2DRV>", a_task);
    bool isLast = false;
    if (a_firstCommand == "get" && strstr(a_task, "<id>eventlist</id>") != nullptr) {
        ReplyWithEvents(a_task, a_reply);
    } else {
        bool isAwaiting = m_gui.HasStartedProgram() &&
                          m_dispatch.DoesTaskInterruptSettingsWindow(a_task, a_firstCommand) &&
                          m_gui.CancelWindowOperationsAndWait();
        OsGuard guard(m_taskLock);
        // The settings window may have started a new command while this thread waited for the task
        // lock. Then cancel this command, too.
        while (isAwaiting && m_gui.IsCommandFromWindowRunning()) {
            guard.Unlock();
            isAwaiting = m_gui.CancelWindowOperationsAndWait();
            guard.Relock();
        }
        m_device.ApplyChangesFromDeviceLibraries();
        isLast = ExecuteTaskAndCheckIfClosing(a_task, a_firstCommand);
        m_hasProcessedLastTask = m_hasProcessedLastTask || isLast;
        *a_reply = m_database.GetXmlTask()->GetTaskBuffer();
    }
    OS_LOG(OS_LOGFLAG_EXCHANGE, "<DRV2CALLER>%s</DRV2CALLER>", *a_reply);
    return isLast;
}

// Front ends also query events while another task is processed, for example to show its progress.
// So this function never waits for the task lock.
void CDriver::ReplyWithEvents(const char* a_task, const char** a_reply)
{
    const auto applyNews = [this] {
        if (m_taskLock.try_lock()) {
            m_device.ApplyChangesFromDeviceLibraries();
            m_taskLock.unlock();
        }
    };
    applyNews();
    uint64_t id = 0;
    uint64_t reply = 0;
    COsXml::GetTaskPropertyId(a_task, &id);
    COsXml::GetTaskPropertyReply(a_task, &reply);
    m_device.Events().MoveEventsToReply(&m_eventReply);
    // Apply new changes now, because the front end might not send another task.
    applyNews();
    m_eventReply.SetId(static_cast<int64_t>(id));
    m_eventReply.SetReplyId(static_cast<int64_t>(reply));
    *a_reply = m_eventReply.GetTaskBuffer();
}

bool CDriver::ExecuteTaskAndCheckIfClosing(const char* a_task, std::string_view a_firstCommand)
{
    m_database.SetTaskId(m_database.GetTaskId() + 1);
    m_database.SetReplyId(COsXmlTask::GetTaskId(a_task));
    // The reply keeps this status if no handler writes another reply.
    WriteStatusReply("fail");
    if (m_hasProcessedLastTask) {
        return false; // another thread has closed the driver
    }
    const bool isLast = m_dispatch.Process(a_task, a_firstCommand);
    if (m_database.GetXmlTask()->IsError(true)) {
        OS_LOG_ERROR("the reply doesn't fit...");
        WriteStatusReply("fail");
    }
    return isLast;
}

// ---- The scanner lock

bool CDriver::IsScannerOffline() const
{
    return m_fsm.GetCurrentState() > DRV_STATE_OPENED &&
           DbGetSetting(DB_ID_DEVICEONLINE).GetNumber() != DB_ID_DEVICEONLINE_ENUM_TRUE;
}

const char* CDriver::LockScannerOrGetRefusal(const DrvCommand& a_command, DrvScannerLock* a_lock)
{
    if (a_command.scanner == DrvScannerLocking::BY_COMMAND) {
        return nullptr;
    }
    if (IsScannerOffline()) {
        return "disconnected";
    }
    if (m_isLockedByFrontEnd) {
        return nullptr;
    }
    const EDEVSTS status = m_device.ResourceLock();
    if (status == DEV_STS_SUCCESS) {
        a_lock->reset(&m_device);
        return nullptr;
    }
    OS_LOG_ERROR("Failed to lock the resource %d for <%.*s>", status,
                 static_cast<int>(a_command.name.size()), a_command.name.data());
    return status == DEV_STS_BUSY || status == DEV_STS_NOTOWNER ? CDev::GetLexiconStatus(status)
                                                                : "fail";
}

const char* CDriver::LockScannerForFrontEnd()
{
    if (IsScannerOffline()) {
        return "disconnected";
    }
    const bool isLocked = m_device.ResourceLock() == DEV_STS_SUCCESS;
    m_isLockedByFrontEnd = m_isLockedByFrontEnd || isLocked;
    return isLocked ? "success" : "fail";
}

void CDriver::EndSession()
{
    m_isLockedByFrontEnd = false;
    m_device.SessionEnd();
}

// Each step is executed, even if an earlier one has thrown an exception.
void CDriver::Close()
{
    OsCatchExceptions([this] { m_gui.Stop(); }, 0);
    // No firmware update is running any more, even if the front end hasn't sent <downloadend>.
    g_osMustFinishBeforeExit = false;
    OsCatchExceptions([this] { m_flatbedContinuation.StopThreadAndWait(); }, 0);
    OsCatchExceptions([this] { m_assistant.ScanEnd(); }, 0);
    OsCatchExceptions([this] { m_device.Scan().End(); }, 0);
    OsCatchExceptions([this] { EndSession(); }, 0); // also releases the scanner lock
    OsCatchExceptions([this] { m_device.InterfaceClose(); }, 0);
}
