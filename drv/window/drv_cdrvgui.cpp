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

static bool IsWanted(int a_kind)
{
    return DbAt(DB_ID_INDICATORS).Number() == DB_ID_INDICATORS_ENUM_TRUE &&
           DbAt(DB_ID_INDICATORSMODE).Offers(a_kind);
}

static bool IsWorthStarting(EDEVMSG a_message)
{
    const bool isWarmup = DbAt(DB_ID_INDICATORSWARMUP).Number() == DB_ID_INDICATORSWARMUP_ENUM_TRUE;
    switch (a_message) {
    case DEV_MSG_CLEAR:
    case DEV_MSG_CLEARINDICATOR:
    case DEV_MSG_CLEARIFVISIBLE:
    case DEV_MSG_DEVICEOFFLINE:
    case DEV_MSG_SHOW:
        return false;
    case DEV_MSG_INITIALIZING:
    case DEV_MSG_SCANSOURCE:
        return IsWanted(DB_ID_INDICATORSMODE_ENUM_INFO);
    case DEV_MSG_WAITPAPER:
        return isWarmup || IsWanted(DB_ID_INDICATORSMODE_ENUM_WARNING);
    case DEV_MSG_WARMUP:
        return isWarmup || IsWanted(DB_ID_INDICATORSMODE_ENUM_WARMUP);
    default:
        return IsWanted(DB_ID_INDICATORSMODE_ENUM_INFO) ||
               IsWanted(DB_ID_INDICATORSMODE_ENUM_ERROR);
    }
}

CDrvGui::CDrvGui(CDatabase& a_database, CDev& a_device, CDriver& a_driver)
    : m_database(a_database), m_device(a_device), m_driver(a_driver)
{
}

CDrvGui::~CDrvGui() { End(false); }

void CDrvGui::Allow()
{
    const OsGuard guard(m_lock);
    m_isPending = m_gui == nullptr;
}

std::shared_ptr<CDrvGuiImpl> CDrvGui::Find()
{
    const OsGuard guard(m_lock);
    return m_gui;
}

// Starts the settings window's program if this is allowed, and returns the object that controls it.
// Returns null if there is no program. The front end can specify the program in <sessionbegin>
// (<ui>).
std::shared_ptr<CDrvGuiImpl> CDrvGui::Launch(bool a_isForMessage)
{
    {
        const OsGuard guard(m_lock);
        if (!m_isPending) {
            return m_gui;
        }
    }
    std::string program = OsStrOr(m_database.Config().GetString("ui"));
    if (program == "pellogui") {
        program.insert(0, std::string(COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY)) + "/");
    }
    program = DrvFindUiProgram({"gui>>>", "GUI", "PELLOGUI", DB_CFGTAG_FORCE_PELLOGUI}, program);
    std::shared_ptr<CDrvGuiImpl> gui;
    if (!program.empty()) {
        gui = OS_NEW(CDrvGuiImpl, m_database, m_device, m_driver);
    }
    const OsGuard guard(m_lock);
    if (std::exchange(m_isPending, false) && gui != nullptr && gui->Start(program)) {
        m_gui = std::move(gui);
        m_isForMessage = a_isForMessage;
    }
    return m_gui;
}

void CDrvGui::End(bool a_isAllowedAgain)
{
    std::shared_ptr<CDrvGuiImpl> gui;
    {
        const OsGuard guard(m_lock);
        gui = std::exchange(m_gui, nullptr);
        m_isPending = a_isAllowedAgain;
    }
    if (gui != nullptr) {
        gui->Stop();
    }
}

static bool IsBouncing()
{
    return COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_GUI_BOUNCE, 0) == 1;
}

void CDrvGui::Bounce()
{
    if (IsBouncing() && Find() != nullptr) {
        End(true);
    }
}

// Starts the settings window's program if it isn't running. The program then runs until the end of
// the session, even if it was originally started for a single message.
std::shared_ptr<CDrvGuiImpl> CDrvGui::Need()
{
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr) {
        gui = Launch(false);
    }
    const OsGuard guard(m_lock);
    m_isForMessage = false;
    return gui;
}

void CDrvGui::Start() { std::ignore = Need(); }

// ---- The settings window

std::optional<bool> CDrvGui::AwaitProgram()
{
    constexpr int pause = 2; // milliseconds
    constexpr std::chrono::seconds longest(5);
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui != nullptr && !gui->IsRunning()) {
        gui = nullptr;
        End(true); // allows Need to start the program again
    }
    gui = Need();
    if (gui == nullptr) {
        return std::nullopt;
    }
    const auto end = std::chrono::steady_clock::now() + longest;
    while (gui->IsRunning() && !gui->isReady && std::chrono::steady_clock::now() < end) {
        COsTime::Sleep(pause);
    }
    return gui->IsRunning();
}

void CDrvGui::OpenWindow(EDEVMSG a_mode, bool a_isModal)
{
    if (const auto gui = Need()) {
        if (a_mode >= DEV_MSG_UISETUP) {
            // The window shows the settings of the current camera, so select one that is turned on.
            // If that isn't possible, the previous camera remains the current one.
            std::ignore = m_database.SetCurrentWindowBin();
        }
        gui->isModal = a_isModal;
        gui->isShowWanted = true;
        gui->Messages().OpenWindow(a_mode);
    }
}

void CDrvGui::CloseWindow()
{
    if (const auto gui = Find()) {
        gui->isShowWanted = false;
        gui->isVisible = false;
        gui->wishes.isOk = false;
        gui->Messages().CloseWindow();
        gui->Leave();
    }
}

void CDrvGui::UpdateValues()
{
    const auto gui = Find();
    const std::string changes =
        gui != nullptr && gui->isVisible ? gui->Reports().ValueChanges() : "";
    if (!changes.empty()) {
        gui->Tell(changes);
    }
}

bool CDrvGui::IsVisible()
{
    const auto gui = Find();
    return gui != nullptr && gui->isVisible;
}

bool CDrvGui::IsShowWanted()
{
    const auto gui = Find();
    return gui != nullptr && gui->isShowWanted;
}

// ---- Messages

bool CDrvGui::Tell(const DrvUiMessage& a_message)
{
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr && IsWorthStarting(a_message.message)) {
        gui = Launch(true);
    }
    return gui != nullptr &&
           (a_message.buttons == DEV_BUTTONS_NONE ? gui->Messages().Show(a_message) == 0
                                                  : gui->Messages().Open(a_message));
}

void CDrvGui::Clear(EDEVDLG a_dialog)
{
    if (const auto gui = Find()) {
        gui->Messages().Clear(a_dialog);
    }
    // True if the program was only started to show this message.
    bool isDone = false;
    {
        const OsGuard guard(m_lock);
        isDone = m_isForMessage;
    }
    if (isDone) {
        Bounce();
    }
}

bool CDrvGui::IsAsking()
{
    const auto gui = Find();
    return gui != nullptr && gui->Messages().IsOpen();
}

void CDrvGui::AwaitAnswer()
{
    if (const auto gui = Find()) {
        gui->Messages().Await();
    }
}

// ---- Scans

static bool IsScanShown(const CDrvGuiImpl& a_gui)
{
    const DbSetting kinds = DbAt(DB_ID_INDICATORSMODE);
    const bool isOn = DbAt(DB_ID_INDICATORS).Number() == DB_ID_INDICATORS_ENUM_TRUE;
    const bool isWanted =
        isOn ? kinds.Offers(DB_ID_INDICATORSMODE_ENUM_INFO) ||
                   kinds.Offers(DB_ID_INDICATORSMODE_ENUM_WARNING) ||
                   kinds.Offers(DB_ID_INDICATORSMODE_ENUM_ERROR) ||
                   kinds.Offers(DB_ID_INDICATORSMODE_ENUM_WARMUP)
             : DbAt(DB_ID_INDICATORSWARMUP).Number() == DB_ID_INDICATORSWARMUP_ENUM_TRUE;
    return isWanted || a_gui.isShowWanted;
}

void CDrvGui::BeginScan()
{
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr && IsWanted(DB_ID_INDICATORSMODE_ENUM_INFO)) {
        gui = Launch(true);
    }
    if (gui == nullptr) {
        return;
    }
    gui->isScanning = false;
    gui->wishes.isCancel = false;
    gui->hasTold = false;
    gui->Preview().isShown = false; // the preview's scan has ended
    if (IsScanShown(*gui)) {
        m_device.Scan().ResetStatistics();
        gui->isScanning = true;
        gui->Messages().Show({.dialog = DEV_DLG_SCANNING, .message = DEV_MSG_INITIALIZING});
    }
}

void CDrvGui::EndScan()
{
    if (const auto gui = Find()) {
        gui->isScanning = false;
        gui->Messages().Clear(DEV_DLG_SCANNING);
    }
}

void CDrvGui::ForgetScan()
{
    if (const auto gui = Find()) {
        for (std::atomic<bool>* const flag :
             {&gui->wishes.isScan, &gui->wishes.isOk, &gui->wishes.isCancel, &gui->isScanning,
              &gui->hasTold, &gui->Preview().isShown}) {
            *flag = false;
        }
    }
}

bool CDrvGui::IsCanceled()
{
    const auto gui = Find();
    return gui != nullptr && gui->wishes.isCancel;
}

bool CDrvGui::HasTold()
{
    const auto gui = Find();
    return gui != nullptr && gui->hasTold.exchange(true);
}

bool CDrvGui::LearnColor()
{
    return Need() != nullptr && m_driver.EcdoCustomLearn() == DEV_STS_SUCCESS;
}

bool CDrvGui::IsLearningColor()
{
    const auto gui = Find();
    return gui != nullptr && gui->wishes.isEcdoCustomLearn;
}

bool CDrvGui::Interrupt()
{
    constexpr int pause = 2; // milliseconds
    const std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr) {
        return true;
    }
    const OsDeadline deadline(1'800'000); // half an hour; firmware downloads take less
    gui->Messages().Cancel();
    while (gui->isDoing) {
        if (deadline.Slice() == 0) {
            return false;
        }
        gui->Preview().Cancel();
        m_device.Calibration().Cancel();
        COsTime::Sleep(pause);
        gui->Messages().Cancel();
    }
    return true;
}

bool CDrvGui::HasProgram() { return Find() != nullptr; }

bool CDrvGui::IsDoing()
{
    const std::shared_ptr<CDrvGuiImpl> gui = Find();
    return gui != nullptr && gui->isDoing;
}

bool CDrvGui::Rest(int a_milliseconds)
{
    const bool isOfWindow = CDatabase::TestDbState(DB_STATE_UI);
    const std::shared_ptr<CDrvGuiImpl> gui = isOfWindow ? Find() : nullptr;
    std::optional<CDrvGuiImpl::Pause> others;
    if (gui != nullptr) {
        others.emplace(*gui);
    }
    COsTime::Sleep(a_milliseconds);
    return !isOfWindow || (gui != nullptr && gui->IsRunning());
}
