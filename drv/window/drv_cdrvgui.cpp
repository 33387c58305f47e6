// What the driver wants of the window's program, and what is worth its start.

#include "drv/window/drv_cdrvgui.h"

#include <algorithm>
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
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"

namespace {

struct Call {
    CDrvGuiImpl& gui;
    const CDrvGuiBase& base;
    CDatabase& database;
    CDev& device;
    CDriver& driver;
};

// Whether an action starts the program.
enum class Starts { NEVER, ALWAYS, WHERE_WANTED };

struct Row {
    EDRVGUIACTION action;
    Starts starts;
    int (*run)(const Call& a_call);
};

} // namespace

static int Answer(bool a_isSo) { return a_isSo ? 0 : 1; }

// ---- The actions

// It may be on its way, or find no display and leave.
static int AwaitProgram(const Call& a_call)
{
    constexpr int pause = 2; // milliseconds
    constexpr std::chrono::seconds longest(5);
    const auto end = std::chrono::steady_clock::now() + longest;
    while (a_call.gui.IsRunning() && !a_call.gui.isReady &&
           std::chrono::steady_clock::now() < end) {
        COsTime::Sleep(pause);
    }
    return Answer(a_call.gui.IsRunning());
}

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

static int SetState(const Call& a_call)
{
    CDrvGuiImpl& gui = a_call.gui;
    gui.isScanning = false;
    if (a_call.base.value == DRV_GUISTATE_IDLE) {
        return gui.Messages().Clear(DEV_DLG_SCANNING);
    }
    gui.wishes.isCancel = false;
    gui.hasTold = false;
    gui.Preview().isShown = false; // its scan is over
    if (IsScanShown(gui)) {
        a_call.device.Scan().ResetStatistics();
        gui.isScanning = true;
        return gui.Messages().Show({.dialog = DEV_DLG_SCANNING, .message = DEV_MSG_INITIALIZING});
    }
    return 0;
}

static int Tell(const Call& a_call)
{
    const CDrvGuiBase& base = a_call.base;
    const DrvUiMessage message = {base.dialog, base.message, OsStrOr(base.text), base.value,
                                  base.buttons};
    return base.buttons == DEV_BUTTONS_NONE ? a_call.gui.Messages().Show(message)
                                            : Answer(a_call.gui.Messages().Open(message));
}

static int TestInfoBox(const Call& a_call)
{
    if (a_call.base.value != 0) {
        a_call.gui.Messages().Await();
    }
    return Answer(a_call.gui.Messages().IsOpen());
}

static int OpenWindow(const Call& a_call)
{
    if (a_call.base.message >= DEV_MSG_UISETUP) { // people see the settings of one camera
        std::ignore = a_call.database.SetCurrentWindowBin(); // or of the one before
    }
    a_call.gui.isModal = a_call.base.value != 0;
    a_call.gui.isShowWanted = true;
    a_call.gui.Messages().OpenWindow(a_call.base.message);
    return 0;
}

static int CloseWindow(const Call& a_call)
{
    a_call.gui.isShowWanted = false;
    a_call.gui.isVisible = false;
    a_call.gui.wishes.isOk = false;
    a_call.gui.Messages().CloseWindow();
    a_call.gui.Leave();
    return 0;
}

static int ResetFlags(const Call& a_call)
{
    CDrvGuiImpl& gui = a_call.gui;
    for (std::atomic<bool>* const flag :
         {&gui.wishes.isScan, &gui.wishes.isOk, &gui.wishes.isCancel, &gui.isScanning, &gui.hasTold,
          &gui.Preview().isShown}) {
        *flag = false;
    }
    return 0;
}

static int UpdateValues(const Call& a_call)
{
    const std::string changes = a_call.gui.isVisible ? a_call.gui.Reports().ValueChanges() : "";
    if (!changes.empty()) {
        a_call.gui.Tell(changes);
    }
    return 0;
}

static constexpr Row s_rows[] = {
    {DRV_GUIACTION_START, Starts::ALWAYS, [](const Call&) { return 0; }},
    {DRV_GUIACTION_ISGUIRUNNING, Starts::ALWAYS, AwaitProgram},
    {DRV_GUIACTION_MESSAGEMANAGERUICREATE, Starts::ALWAYS, OpenWindow},
    {DRV_GUIACTION_MESSAGEMANAGERUIDESTROY, Starts::NEVER, CloseWindow},
    {DRV_GUIACTION_ECDOCUSTOMLEARN, Starts::ALWAYS,
     [](const Call& a_call) { return static_cast<int>(a_call.driver.EcdoCustomLearn()); }},

    {DRV_GUIACTION_MESSAGEMANAGER, Starts::WHERE_WANTED, Tell},
    {DRV_GUIACTION_MESSAGEMANAGERCLEAR, Starts::NEVER,
     [](const Call& a_call) { return a_call.gui.Messages().Clear(a_call.base.dialog); }},
    {DRV_GUIACTION_TESTINFOBOX, Starts::NEVER, TestInfoBox},
    {DRV_GUIACTION_GETMESSAGECOUNT, Starts::NEVER,
     [](const Call& a_call) { return Answer(a_call.gui.hasTold); }},
    {DRV_GUIACTION_SETMESSAGECOUNT, Starts::NEVER,
     [](const Call& a_call) {
         a_call.gui.hasTold = true;
         return 0;
     }},

    {DRV_GUIACTION_SETSTATE, Starts::WHERE_WANTED, SetState},
    {DRV_GUIACTION_RESETFLAGS, Starts::NEVER, ResetFlags},
    {DRV_GUIACTION_UPDATEVALUES, Starts::NEVER, UpdateValues},
    {DRV_GUIACTION_REQUESTCANCELPRESSED, Starts::NEVER,
     [](const Call& a_call) { return Answer(a_call.gui.wishes.isCancel); }},
    {DRV_GUIACTION_ECDOCUSTOMLEARNPRESSED, Starts::NEVER,
     [](const Call& a_call) { return Answer(a_call.gui.wishes.isEcdoCustomLearn); }},
    {DRV_GUIACTION_GETSHOWUI, Starts::NEVER,
     [](const Call& a_call) { return Answer(a_call.gui.isShowWanted); }},
    {DRV_GUIACTION_GETUIVISIBLE, Starts::NEVER,
     [](const Call& a_call) { return Answer(a_call.gui.isVisible); }},
};

// ---- Their program

static bool IsWorthStarting(const Row& a_row, const CDrvGuiBase& a_base)
{
    if (a_row.starts != Starts::WHERE_WANTED) {
        return a_row.starts == Starts::ALWAYS;
    }
    const bool isOn = DbAt(DB_ID_INDICATORS).Number() == DB_ID_INDICATORS_ENUM_TRUE;
    const bool isWarmup = DbAt(DB_ID_INDICATORSWARMUP).Number() == DB_ID_INDICATORSWARMUP_ENUM_TRUE;
    const auto wants = [&](int a_kind) {
        return isOn && DbAt(DB_ID_INDICATORSMODE).Offers(a_kind);
    };
    if (a_row.action == DRV_GUIACTION_SETSTATE) {
        return a_base.value == DRV_GUISTATE_SCANNING && wants(DB_ID_INDICATORSMODE_ENUM_INFO);
    }
    switch (a_base.message) {
    case DEV_MSG_CLEAR:
    case DEV_MSG_CLEARINDICATOR:
    case DEV_MSG_CLEARIFVISIBLE:
    case DEV_MSG_DEVICEOFFLINE:
    case DEV_MSG_SHOW:
        return false;
    case DEV_MSG_INITIALIZING:
    case DEV_MSG_SCANSOURCE:
        return wants(DB_ID_INDICATORSMODE_ENUM_INFO);
    case DEV_MSG_WAITPAPER:
        return isWarmup || wants(DB_ID_INDICATORSMODE_ENUM_WARNING);
    case DEV_MSG_WARMUP:
        return isWarmup || wants(DB_ID_INDICATORSMODE_ENUM_WARMUP);
    default:
        return wants(DB_ID_INDICATORSMODE_ENUM_INFO) || wants(DB_ID_INDICATORSMODE_ENUM_ERROR);
    }
}

CDrvGui::CDrvGui(CDatabase& a_database, CDev& a_device, CDriver& a_driver)
    : m_database(a_database), m_device(a_device), m_driver(a_driver)
{
}

CDrvGui::~CDrvGui() { Stop(false); }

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

// The model's "ui" names it, which the front end says with its session.
std::shared_ptr<CDrvGuiImpl> CDrvGui::Start(bool a_isForMessage)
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

void CDrvGui::Stop(bool a_isAllowedAgain)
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
        Stop(true);
    }
}

int CDrvGui::Action(EDRVGUIACTION a_action, const CDrvGuiBase& a_base)
{
    if (a_action == DRV_GUIACTION_STOP) {
        Stop(false);
        return 0;
    }
    const Row& row = *std::ranges::find(s_rows, a_action, &Row::action);
    std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (a_action == DRV_GUIACTION_ISGUIRUNNING && gui != nullptr && !gui->IsRunning()) {
        gui = nullptr;
        Stop(true); // who wants to see the window gets a new one
    }
    if (gui == nullptr && IsWorthStarting(row, a_base)) {
        gui = Start(row.starts == Starts::WHERE_WANTED);
    }
    if (gui == nullptr) {
        return ms_noGui;
    }
    const int result = row.run({*gui, a_base, m_database, m_device, m_driver});
    gui = nullptr;
    bool isDone = false; // with what it was started for
    {
        const OsGuard guard(m_lock);
        m_isForMessage = m_isForMessage && row.starts != Starts::ALWAYS;
        isDone = m_isForMessage && a_action == DRV_GUIACTION_MESSAGEMANAGERCLEAR;
    }
    if (isDone) {
        Bounce();
    }
    return result;
}

void CDrvGui::Interrupt()
{
    constexpr int pause = 2; // milliseconds
    const std::shared_ptr<CDrvGuiImpl> gui = Find();
    if (gui == nullptr) {
        return;
    }
    gui->Messages().Cancel();
    while (gui->isDoing) {
        gui->Preview().Cancel();
        m_device.Calibration().Cancel();
        COsTime::Sleep(pause);
        gui->Messages().Cancel();
    }
}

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
