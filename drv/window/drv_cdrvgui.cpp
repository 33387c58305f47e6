// CDrvGui: starts the program of the settings window when it is needed, and controls the window.

#include "drv/window/drv_cdrvgui.h"

#include <chrono>
#include <optional>
#include <utility>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cfgtags.h"
#include "dev/dev_calibration.h"
#include "dev/dev_cdevscan.h"
#include "drv/drv_cdriver.h"
#include "drv/window/drv_cdrvguiimpl.h"
#include "drv/window/drv_uiprogram.h"
#include "os/base/os_costime.h"
#include "os/base/os_deadline.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"

// ---- The program

static bool IsMessageKindWanted(int a_kind)
{
    return DbGetSetting(DB_ID_INDICATORS).GetNumber() == DB_ID_INDICATORS_ENUM_TRUE &&
           DbGetSetting(DB_ID_INDICATORSMODE).ListContains(a_kind);
}

static bool DoesMessageStartProgram(EDEVMSG a_message)
{
    const bool isWarmup =
        DbGetSetting(DB_ID_INDICATORSWARMUP).GetNumber() == DB_ID_INDICATORSWARMUP_ENUM_TRUE;
    switch (a_message) {
    case DEV_MSG_CLEAR:
    case DEV_MSG_CLEARINDICATOR:
    case DEV_MSG_CLEARIFVISIBLE:
    case DEV_MSG_DEVICEOFFLINE:
    case DEV_MSG_SHOW:
        return false;
    case DEV_MSG_INITIALIZING:
    case DEV_MSG_SCANSOURCE:
        return IsMessageKindWanted(DB_ID_INDICATORSMODE_ENUM_INFO);
    case DEV_MSG_WAITPAPER:
        return isWarmup || IsMessageKindWanted(DB_ID_INDICATORSMODE_ENUM_WARNING);
    case DEV_MSG_WARMUP:
        return isWarmup || IsMessageKindWanted(DB_ID_INDICATORSMODE_ENUM_WARMUP);
    default:
        return IsMessageKindWanted(DB_ID_INDICATORSMODE_ENUM_INFO) ||
               IsMessageKindWanted(DB_ID_INDICATORSMODE_ENUM_ERROR);
    }
}

CDrvGui::CDrvGui(CDatabase& a_database, CDev& a_device, CDriver& a_driver)
    : m_database(a_database), m_device(a_device), m_driver(a_driver)
{
}

CDrvGui::~CDrvGui() { EndProgram(false); }

void CDrvGui::AllowProgramStart()
{
    const OsGuard guard(m_lock);
    m_isProgramStartAllowed = m_gui == nullptr;
}

std::shared_ptr<CDrvGuiImpl> CDrvGui::Find()
{
    const OsGuard guard(m_lock);
    return m_gui;
}

// Starts the settings window's program if this is allowed. Returns the object that controls the
// program, or null if the program hasn't been started.
std::shared_ptr<CDrvGuiImpl> CDrvGui::StartProgramIfAllowed(bool a_isForMessage)
{
    {
        const OsGuard guard(m_lock);
        if (!m_isProgramStartAllowed) {
            return m_gui;
        }
    }
    std::string program;
    if (m_database.Config().Exists("ui")) {
        program = OsStrOrDefault(m_database.Config().GetString("ui"));
    }
    if (program == "pellogui") {
        program.insert(0, std::string(COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY)) + "/");
    }
    program =
        DrvFindUiProgramPath({"gui>>>", "GUI", "PELLOGUI", DB_CFGTAG_FORCE_PELLOGUI}, program);
    std::shared_ptr<CDrvGuiImpl> gui;
    if (!program.empty()) {
        gui = OS_NEW(CDrvGuiImpl, m_database, m_device, m_driver);
    }
    const OsGuard guard(m_lock);
    if (std::exchange(m_isProgramStartAllowed, false) && gui != nullptr && gui->Start(program)) {
        m_gui = std::move(gui);
        m_wasStartedForMessage = a_isForMessage;
    }
    return m_gui;
}

void CDrvGui::EndProgram(bool a_isRestartAllowed)
{
    std::shared_ptr<CDrvGuiImpl> gui;
    {
        const OsGuard guard(m_lock);
        gui = std::exchange(m_gui, nullptr);
        m_isProgramStartAllowed = a_isRestartAllowed;
    }
    if (gui != nullptr) {
        gui->Stop();
    }
}

static bool IsProgramRestartedForEachUse()
{
    return COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_GUI_BOUNCE, 0) == 1;
}

void CDrvGui::Bounce()
{
    if (IsProgramRestartedForEachUse() && Find() != nullptr) {
        EndProgram(true);
    }
}

// Starts the settings window's program if it hasn't been started yet. If the program was started
// for a single message, it now keeps running after the message is closed.
std::shared_ptr<CDrvGuiImpl> CDrvGui::GetOrStartProgram()
{
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr) {
        gui = StartProgramIfAllowed(false);
    }
    const OsGuard guard(m_lock);
    m_wasStartedForMessage = false;
    return gui;
}

void CDrvGui::Start() { std::ignore = GetOrStartProgram(); }

// ---- The settings window

std::optional<bool> CDrvGui::StartProgramAndWaitUntilReady()
{
    constexpr int pause = 2; // milliseconds
    constexpr std::chrono::seconds timeout(5);
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui != nullptr && !gui->IsProgramRunning()) {
        gui = nullptr;
        EndProgram(true); // allows GetOrStartProgram to start the program again
    }
    gui = GetOrStartProgram();
    if (gui == nullptr) {
        return std::nullopt;
    }
    const auto end = std::chrono::steady_clock::now() + timeout;
    while (gui->IsProgramRunning() && !gui->isProgramReady &&
           std::chrono::steady_clock::now() < end) {
        COsTime::Sleep(pause);
    }
    return gui->IsProgramRunning();
}

void CDrvGui::OpenSettingsWindow(EDEVMSG a_windowMode, bool a_isModal)
{
    if (const auto gui = GetOrStartProgram()) {
        if (a_windowMode >= DEV_MSG_UISETUP) {
            // The window shows the settings of the current camera, so select one that is turned on.
            // If that isn't possible, the previous camera remains the current one.
            std::ignore = m_database.SetCurrentWindowBin();
        }
        gui->isModal = a_isModal;
        gui->isSettingsWindowRequested = true;
        gui->Messages().OpenSettingsWindow(a_windowMode);
    }
}

void CDrvGui::CloseSettingsWindow()
{
    if (const auto gui = Find()) {
        gui->isSettingsWindowRequested = false;
        gui->isVisible = false;
        gui->userRequests.isOk = false;
        gui->Messages().CloseSettingsWindow();
        gui->EndWindowOperations();
    }
}

void CDrvGui::SendChangedSettingsToWindow()
{
    const auto gui = Find();
    const std::string changes =
        gui != nullptr && gui->isVisible ? gui->Reports().ReportValueChanges() : "";
    if (!changes.empty()) {
        gui->SendToProgram(changes);
    }
}

bool CDrvGui::IsVisible()
{
    const auto gui = Find();
    return gui != nullptr && gui->isVisible;
}

bool CDrvGui::IsSettingsWindowRequested()
{
    const auto gui = Find();
    return gui != nullptr && gui->isSettingsWindowRequested;
}

// ---- Messages

bool CDrvGui::TryShowUserMessage(const DrvUiMessage& a_message)
{
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr && DoesMessageStartProgram(a_message.message)) {
        gui = StartProgramIfAllowed(true);
    }
    return gui != nullptr &&
           (a_message.buttons == DEV_BUTTONS_NONE ? gui->Messages().Show(a_message) == 0
                                                  : gui->Messages().ShowQuestion(a_message));
}

void CDrvGui::CloseDialog(EDEVDLG a_dialog)
{
    if (const auto gui = Find()) {
        gui->Messages().CloseDialog(a_dialog);
    }
    // True if the settings window's program is no longer needed, because it was only started to
    // show a message.
    bool isDone = false;
    {
        const OsGuard guard(m_lock);
        isDone = m_wasStartedForMessage;
    }
    if (isDone) {
        Bounce();
    }
}

bool CDrvGui::IsQuestionOpen()
{
    const auto gui = Find();
    return gui != nullptr && gui->Messages().IsWaitingForUserAnswer();
}

void CDrvGui::WaitForUserAnswer()
{
    if (const auto gui = Find()) {
        gui->Messages().WaitForAnswer();
    }
}

// ---- Scans

static bool IsScanProgressWanted(const CDrvGuiImpl& a_gui)
{
    const DbSetting kinds = DbGetSetting(DB_ID_INDICATORSMODE);
    const bool isOn = DbGetSetting(DB_ID_INDICATORS).GetNumber() == DB_ID_INDICATORS_ENUM_TRUE;
    const bool isWanted =
        isOn ? kinds.ListContains(DB_ID_INDICATORSMODE_ENUM_INFO) ||
                   kinds.ListContains(DB_ID_INDICATORSMODE_ENUM_WARNING) ||
                   kinds.ListContains(DB_ID_INDICATORSMODE_ENUM_ERROR) ||
                   kinds.ListContains(DB_ID_INDICATORSMODE_ENUM_WARMUP)
             : DbGetSetting(DB_ID_INDICATORSWARMUP).GetNumber() == DB_ID_INDICATORSWARMUP_ENUM_TRUE;
    return isWanted || a_gui.isSettingsWindowRequested;
}

void CDrvGui::ShowScanProgress()
{
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr && IsMessageKindWanted(DB_ID_INDICATORSMODE_ENUM_INFO)) {
        gui = StartProgramIfAllowed(true);
    }
    if (gui == nullptr) {
        return;
    }
    gui->isScanProgressShown = false;
    gui->userRequests.isCancel = false;
    gui->wasErrorShown = false;
    gui->Preview().isImageShown = false; // the preview's scan has ended
    if (IsScanProgressWanted(*gui)) {
        m_device.Scan().ResetStatistics();
        gui->isScanProgressShown = true;
        gui->Messages().Show({.dialog = DEV_DLG_SCANNING, .message = DEV_MSG_INITIALIZING});
    }
}

void CDrvGui::HideScanProgress()
{
    if (const auto gui = Find()) {
        gui->isScanProgressShown = false;
        gui->Messages().CloseDialog(DEV_DLG_SCANNING);
    }
}

void CDrvGui::ResetCancelAndErrorFlags()
{
    if (const auto gui = Find()) {
        for (std::atomic<bool>* const flag :
             {&gui->userRequests.isScan, &gui->userRequests.isOk, &gui->userRequests.isCancel,
              &gui->isScanProgressShown, &gui->wasErrorShown, &gui->Preview().isImageShown}) {
            *flag = false;
        }
    }
}

bool CDrvGui::IsScanCanceled()
{
    const auto gui = Find();
    return gui != nullptr && gui->userRequests.isCancel;
}

bool CDrvGui::MarkErrorShownAndGetPrevious()
{
    const auto gui = Find();
    return gui != nullptr && gui->wasErrorShown.exchange(true);
}

bool CDrvGui::ScanAndLearnCustomColor()
{
    return GetOrStartProgram() != nullptr && m_driver.EcdoCustomLearn() == DEV_STS_SUCCESS;
}

bool CDrvGui::IsLearningCustomColor()
{
    const auto gui = Find();
    return gui != nullptr && gui->userRequests.isEcdoCustomLearn;
}

bool CDrvGui::CancelWindowOperationsAndWait()
{
    constexpr int pause = 2; // milliseconds
    const std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr) {
        return true;
    }
    const OsDeadline deadline(1'800'000); // half an hour; firmware downloads take less
    gui->Messages().Cancel();
    while (gui->isCommandFromWindowRunning) {
        if (deadline.GetWaitMs() == 0) {
            return false;
        }
        gui->Preview().Cancel();
        m_device.Calibration().Cancel();
        COsTime::Sleep(pause);
        gui->Messages().Cancel();
    }
    return true;
}

bool CDrvGui::HasStartedProgram() { return Find() != nullptr; }

bool CDrvGui::IsCommandFromWindowRunning()
{
    const std::shared_ptr<CDrvGuiImpl> gui = Find();
    return gui != nullptr && gui->isCommandFromWindowRunning;
}

bool CDrvGui::SleepAllowingTasks(int a_durationMs)
{
    const bool isOfWindow = CDatabase::TestDbState(DB_STATE_UI);
    const std::shared_ptr<CDrvGuiImpl> gui = isOfWindow ? Find() : nullptr;
    std::optional<CDrvGuiImpl::TaskLockPause> others;
    if (gui != nullptr) {
        others.emplace(*gui);
    }
    COsTime::Sleep(a_durationMs);
    return !isOfWindow || (gui != nullptr && gui->IsProgramRunning());
}
