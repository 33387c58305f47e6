#include "drv/window/drv_cdrvguiimpl.h"

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevevents.h"
#include "dev/dev_cdevscan.h"
#include "dev/dev_devicelog.h"
#include "dev/dev_diagnostics.h"
#include "drv/drv_cdriver.h"
#include "os/base/os_coslog.h"
#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

static std::vector<const DrvUiCommandGroup*> GetCommandGroups()
{
    return {
        &g_drvUiReadyCommands,       &g_drvUiScanCommands,    &g_drvUiGetCommands,
        &g_drvUiSetCommands,         &g_drvUiWindowCommands,  &g_drvUiProfileCommands,
        &g_drvUiStampCommands,       &g_drvUiServiceCommands, &g_drvUiColorCommands,
        &g_drvUiInformationCommands,
    };
}

static constexpr DrvLinkNames s_names = {
    .program = "GUI",
    .toProgram = "DRV2GUI",
    .toDriver = "GUI2DRV",
    .toProgramLogPrefix = "drv2g>>>",
    .toDriverLogPrefix = "g2drv>>>",
    .dispatcher = "DriverGuiDispatcher",
    .writer = "Drv2Gui",
    .reader = "Gui2Drv",
};

CDrvGuiImpl::CDrvGuiImpl(CDatabase& a_database, CDev& a_device, CDriver& a_driver)
    : m_database(a_database), m_device(a_device), m_driver(a_driver),
      m_reports(a_database, a_device), m_preview(a_database, a_device, a_driver, *this),
      m_messages(a_database, *this), m_link(*this, s_names)
{
    const DrvUiParts parts = {a_driver,  a_database, a_device, *this,
                              m_reports, m_preview,  m_stamps};
    for (const DrvUiCommandGroup* const group : GetCommandGroups()) {
        CDrvUiCommands* const object = m_groups.emplace_back(group->createObject(parts)).get();
        for (const DrvUiCommand& command : group->commands) {
            m_commands.push_back({&command, object});
        }
    }
}

CDrvGuiImpl::~CDrvGuiImpl() { Stop(); }

// ---- The program

void CDrvGuiImpl::AddProgramArguments(DrvLinkProgram* a_program)
{
    if (m_database.Config().Exists("uinewlayout")) {
        a_program->arguments.emplace_back("-newlayout");
    }
    if (COsCfg::GetLong(OS_CFGTAG_UI_TIMEOUT, 0) != 0) {
        OS_LOG_DEBUG("UI_TIMEOUT is turned on...");
        a_program->environment.push_back(std::string("UI_TIMEOUT=") +
                                         COsCfg::GetText(OS_CFGTAG_UI_TIMEOUT));
    }
    a_program->environment.push_back(std::string("TAV_FIRMWARE=") +
                                     COsCfg::GetText(OS_CFGTAG_FIRMWARE_FILENAME));
}

void CDrvGuiImpl::Stop()
{
    isVisible = false;
    isSettingsWindowRequested = false; // so that OnProgramEnded sends no event to the front end
    m_isStopping = true;
    m_link.Stop("\t<uiexit>\n\t</uiexit>\n");
    m_isStopping = false;
    EndWindowOperations();
}

void CDrvGuiImpl::EndWindowOperations()
{
    for (const OsPtr<CDrvUiCommands>& group : m_groups) {
        // On exceptions, continue with the next group of commands.
        OsCatchExceptions([&] { group->EndOperationsStartedByWindow(); }, 0);
    }
}

bool CDrvGuiImpl::IsModelKnown()
{
    return !m_database.GetModelName(DB_ID_FIRMWARE_ENUM_ADF).empty();
}

// If the settings window was open, reports to the front end that the user has canceled it, because
// the front end would otherwise wait forever for the user's decision.
void CDrvGuiImpl::OnProgramEnded()
{
    m_messages.OnProgramExited();
    if (m_preview.isRunning) { // a scan of the front end isn't canceled
        m_preview.Cancel();
    }
    isVisible = false;
    if (isSettingsWindowRequested.exchange(false)) {
        m_device.Events().Set(DEV_EVENT_UIBUTTON, "cancel");
    }
}

// ---- Commands of the settings window

CDrvGuiImpl::WindowCommandEntry CDrvGuiImpl::Find(std::string_view a_name) const
{
    const auto place = std::ranges::find(m_commands, a_name, [](const WindowCommandEntry& a_entry) {
        return a_entry.command->name;
    });
    return place == m_commands.end() ? WindowCommandEntry{nullptr, nullptr} : *place;
}

bool CDrvGuiImpl::TryExecuteImmediately(const DrvLinkTask& a_task)
{
    bool isAtOnce = true;
    for (OsXmlNode command = a_task.task.GetFirstChild(); command; command = command.Next()) {
        const WindowCommandEntry place = Find(command.Name());
        isAtOnce = isAtOnce && place.command != nullptr && place.command->isExecutedImmediately;
        if (place.command != nullptr && place.command->onArrival != nullptr) {
            place.command->onArrival(*place.group, {a_task.id, command, a_task.task});
        }
    }
    if (!isAtOnce) {
        return false;
    }
    for (OsXmlNode command = a_task.task.GetFirstChild(); command; command = command.Next()) {
        Run(a_task, command);
    }
    return true;
}

// Executes the commands of a task. Acquires the task lock for each command, but commands may
// release the lock while they wait (TaskLockPause).
void CDrvGuiImpl::ExecuteQueuedTask(const DrvLinkTask& a_task)
{
    for (OsXmlNode command = a_task.task.GetFirstChild(); command; command = command.Next()) {
        struct Turn {
            explicit Turn(CDrvGuiImpl& a_gui) : gui(a_gui) { gui.AcquireTaskLock(); }
            ~Turn()
            {
                gui.isCommandFromWindowRunning = false;
                gui.ReleaseTaskLockIfHeld();
            }
            CDrvGuiImpl& gui;
        };
        const Turn turn(*this);
        if (!m_link.IsProgramRunning()) {
            return;
        }
        isCommandFromWindowRunning = true;
        m_device.ApplyChangesFromDeviceLibraries();
        const CDbStateScope message(DB_STATE_UI);
        Run(a_task, command);
    }
}

// Waits for the driver's task lock. Gives up if another thread calls Stop, because that thread may
// hold the lock while it waits for this thread to end.
//
// The settings window's current command then continues without the lock. This is safe, because the
// thread that holds the lock only waits.
void CDrvGuiImpl::AcquireTaskLock() OS_UNCHECKED_LOCKING
{
    constexpr int pause = 1;
    while (!(m_hasTaskLock = m_driver.TaskLock().try_lock()) && !m_isStopping) {
        COsTime::Sleep(pause);
    }
}

bool CDrvGuiImpl::ReleaseTaskLockIfHeld() OS_UNCHECKED_LOCKING
{
    const bool hadTurn = std::exchange(m_hasTaskLock, false);
    if (hadTurn) {
        m_driver.TaskLock().unlock();
    }
    return hadTurn;
}

CDrvGuiImpl::TaskLockPause::TaskLockPause(CDrvGuiImpl& a_gui)
    : m_gui(a_gui),
      m_hasReleasedLock(CDatabase::TestDbState(DB_STATE_UI) && a_gui.ReleaseTaskLockIfHeld())
{
}

CDrvGuiImpl::TaskLockPause::~TaskLockPause()
{
    const OsBlockCancelScope whole; // a destructor must not be canceled
    if (m_hasReleasedLock) {
        m_gui.AcquireTaskLock();
    }
}

void CDrvGuiImpl::Run(const DrvLinkTask& a_task, const OsXmlNode& a_command)
{
    const WindowCommandEntry place = Find(a_command.Name());
    if (place.command == nullptr) {
        OS_LOG_DEBUG("Unsupported cmd: <%s>", std::string(a_command.Name()).c_str());
        return SendReplyToProgram(a_task.id, DrvUiCreateStatusReport(DRV_STS_BADCMD));
    }
    const OsMemoryShortageDetector shortage;
    const auto run = [&] {
        place.command->run(*place.group, {a_task.id, a_command, a_task.task});
        return true;
    };
    if (!OsCatchExceptions(run, false) || shortage.HasOccurred()) {
        // Reply even though the command may have replied before it failed. Otherwise, the settings
        // window might get no reply at all.
        SendReplyToProgram(a_task.id, DrvUiCreateStatusReport(DRV_STS_FAIL));
    }
}

// ---- Periodic messages to the program

// Returns the time in milliseconds between two periodic messages to the settings window. While the
// user answers a question or watches an operation, the time is shorter, so that the driver quickly
// detects if the window has frozen.
unsigned CDrvGuiImpl::GetPeriodicMessageIntervalMs()
{
    constexpr unsigned whileWatched = 1'000;
    constexpr unsigned whileIdle = 7'000;
    constexpr int longestSearch = 45;
    if (isScanProgressShown) {
        return whileWatched;
    }
    m_detectionSecondsLeft = longestSearch;
    return m_messages.IsWaitingForUserAnswer() || CDatabase::TestDbState(DB_STATE_DIAGNOSTICS)
               ? whileWatched
               : whileIdle;
}

std::string CDrvGuiImpl::GetPeriodicMessageToProgram()
{
    if (DbGetSetting(DB_ID_DEVICEONLINE).GetNumber() != DB_ID_DEVICEONLINE_ENUM_TRUE) {
        return DrvUiCreateDeviceStatus(false);
    }
    return isScanProgressShown ? DrvUiCreateDeviceStatus(true, CreateScanProgressXml())
                               : DrvUiCreateDeviceStatus(true) + CreateSensorStatesXml();
}

std::string CDrvGuiImpl::CreateScanProgressXml()
{
    const auto label = [&](const char* a_name, const char* a_missing = "???") {
        return m_database.LabelGet(a_name, a_missing);
    };
    const bool isPreview =
        DbGetSetting(DB_ID_PREVIEWMODE).GetNumber() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    std::string source;
    switch (m_database.GetScanSource()) {
    case DB_SCANSOURCE_ADF:
        source = DrvUiCreateDeviceStatusEntry(
            "scansource", "adf", label(isPreview ? "previewscanningfromadf" : "scanningfromadf"));
        break;
    case DB_SCANSOURCE_FLATBED:
        source = DrvUiCreateDeviceStatusEntry(
            "scansource", "flatbed",
            label(isPreview ? "previewscanningfromflatbed" : "scanningfromflatbed"));
        break;
    default:
        m_detectionSecondsLeft = std::max(m_detectionSecondsLeft - 1, 0);
        source = DrvUiCreateDeviceStatusEntry("scansource", "detecting",
                                              m_detectionSecondsLeft > 0
                                                  ? label("detectingscansource") + " (" +
                                                        std::to_string(m_detectionSecondsLeft) + ")"
                                                  : label("detectingscansource", "warming..."));
        break;
    }
    const DevScanStatistics done = m_device.Scan().GetStatistics();
    const std::string images = std::to_string(done.images);
    return source + DrvUiCreateDeviceStatusEntry("imagestransferred", images, images) +
           (done.page.empty()
                ? DrvUiCreateDeviceStatusEntry("cancel_scanning", "cancel_scanning",
                                               label("cancel_scanning", "cancel scanning"))
                : DrvUiCreateDeviceStatusEntry("pagetransferred", done.page, done.page) +
                      DrvUiCreateDeviceStatusEntry("sheettransferred", done.sheet, done.sheet));
}

// Returns the state of the scanner's sensors for the diagnostics in the settings window. Returns ""
// if no diagnostics are running, or if another task is using the driver.
std::string CDrvGuiImpl::CreateSensorStatesXml()
{
    const std::unique_lock turn(m_driver.TaskLock(), std::try_to_lock);
    if (!turn || isCommandFromWindowRunning || !CDatabase::TestDbState(DB_STATE_DIAGNOSTICS)) {
        return {};
    }
    DeviceLog inputs;
    isQueryingSensors = true;
    std::ignore = m_device.Diagnostics().ReadSensorStates(&inputs); // on errors, the text is empty
    isQueryingSensors = false;
    if (DbGetSetting(DB_ID_DEVICEONLINE).GetNumber() == DB_ID_DEVICEONLINE_ENUM_FALSE) {
        // This fails, because the scanner is offline, but it ends the diagnostics in the driver.
        std::ignore = m_device.Diagnostics().End();
    }
    return "\t<reportvalues>\n\t\t" + OsXmlCreateElement("id", "diagresulttext") + "\n\t\t" +
           OsXmlCreateElement("value", "input") + "\n\t\t" +
           OsXmlCreateElement("text", inputs.text, true) + "\n\t</reportvalues>\n";
}
