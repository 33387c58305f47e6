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

static std::vector<const DrvUiGroup*> Groups()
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
    .toPrefix = "drv2g>>>",
    .fromPrefix = "g2drv>>>",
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
    for (const DrvUiGroup* const group : Groups()) {
        CDrvUiCommands* const object = m_groups.emplace_back(group->make(parts)).get();
        for (const DrvUiCommand& command : group->commands) {
            m_commands.push_back({&command, object});
        }
    }
}

CDrvGuiImpl::~CDrvGuiImpl() { Stop(); }

// ---- The program

void CDrvGuiImpl::Equip(DrvLinkProgram* a_program)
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
    isShowWanted = false; // so that Ended sends no event to the front end
    m_isStopping = true;
    m_link.Stop("\t<uiexit>\n\t</uiexit>\n");
    m_isStopping = false;
    Leave();
}

void CDrvGuiImpl::Leave()
{
    for (const OsPtr<CDrvUiCommands>& group : m_groups) {
        OsCatch([&] { group->Leave(); }, 0); // on exceptions, continue with the next group
    }
}

bool CDrvGuiImpl::IsScannerKnown()
{
    return !m_database.GetModelName(DB_ID_FIRMWARE_ENUM_ADF).empty();
}

// Called when the program has ended. Reports to the front end that the user has canceled the
// settings window, because the front end would otherwise wait forever for the user's decision.
void CDrvGuiImpl::Ended()
{
    m_messages.End();
    if (m_preview.isRunning) { // a scan of the front end isn't canceled
        m_preview.Cancel();
    }
    isVisible = false;
    if (isShowWanted.exchange(false)) {
        m_device.Events().Set(DEV_EVENT_UIBUTTON, "cancel");
    }
}

// ---- Commands of the settings window

CDrvGuiImpl::Place CDrvGuiImpl::Find(std::string_view a_name) const
{
    const auto place = std::ranges::find(
        m_commands, a_name, [](const Place& a_place) { return a_place.command->name; });
    return place == m_commands.end() ? Place{nullptr, nullptr} : *place;
}

bool CDrvGuiImpl::DoAtOnce(const DrvLinkTask& a_task)
{
    bool isAtOnce = true;
    for (OsXmlNode command = a_task.task.First(); command; command = command.Next()) {
        const Place place = Find(command.Name());
        isAtOnce = isAtOnce && place.command != nullptr && place.command->isAtOnce;
        if (place.command != nullptr && place.command->early != nullptr) {
            place.command->early(*place.group, {a_task.id, command, a_task.task});
        }
    }
    if (!isAtOnce) {
        return false;
    }
    for (OsXmlNode command = a_task.task.First(); command; command = command.Next()) {
        Run(a_task, command);
    }
    return true;
}

// Executes the commands of a task. Each command holds the task lock, so that it doesn't run at the
// same time as a task of the front end.
void CDrvGuiImpl::Do(const DrvLinkTask& a_task)
{
    for (OsXmlNode command = a_task.task.First(); command; command = command.Next()) {
        struct Turn {
            explicit Turn(CDrvGuiImpl& a_gui) : gui(a_gui) { gui.TakeTurn(); }
            ~Turn()
            {
                gui.isDoing = false;
                gui.LetTurnGo();
            }
            CDrvGuiImpl& gui;
        };
        const Turn turn(*this);
        if (!m_link.IsRunning()) {
            return;
        }
        isDoing = true;
        m_device.ApplyNews();
        const CDbDoing message(DB_STATE_UI);
        Run(a_task, command);
    }
}

// Waits for the driver's task lock. Gives up if another thread stops the program, because that
// thread may hold the lock while it waits for the calling thread. The calling thread then finishes
// its command without the lock. This is safe, because the other thread does nothing but wait.
void CDrvGuiImpl::TakeTurn() OS_UNCHECKED_LOCKING
{
    constexpr int pause = 1;
    while (!(m_hasTurn = m_driver.TaskLock().try_lock()) && !m_isStopping) {
        COsTime::Sleep(pause);
    }
}

bool CDrvGuiImpl::LetTurnGo() OS_UNCHECKED_LOCKING
{
    const bool hadTurn = std::exchange(m_hasTurn, false);
    if (hadTurn) {
        m_driver.TaskLock().unlock();
    }
    return hadTurn;
}

CDrvGuiImpl::Pause::Pause(CDrvGuiImpl& a_gui)
    : m_gui(a_gui), m_isOurs(CDatabase::TestDbState(DB_STATE_UI) && a_gui.LetTurnGo())
{
}

CDrvGuiImpl::Pause::~Pause()
{
    const OsNoCancel whole; // a destructor must not be canceled
    if (m_isOurs) {
        m_gui.TakeTurn();
    }
}

void CDrvGuiImpl::Run(const DrvLinkTask& a_task, const OsXmlNode& a_command)
{
    const Place place = Find(a_command.Name());
    if (place.command == nullptr) {
        OS_LOG_DEBUG("Unsupported cmd: <%s>", std::string(a_command.Name()).c_str());
        return Reply(a_task.id, DrvUiStatus(DRV_STS_BADCMD));
    }
    const OsShortage shortage;
    const auto run = [&] {
        place.command->run(*place.group, {a_task.id, a_command, a_task.task});
        return true;
    };
    if (!OsCatch(run, false) || shortage.HasBeen()) {
        Reply(a_task.id, DrvUiStatus(DRV_STS_FAIL)); // even if the command has already replied
    }
}

// ---- Regular messages to the program

// Returns the time between two regular messages in milliseconds. A program that has frozen no
// longer accepts messages. To detect this quickly, messages are sent more often while the user has
// to answer a question or watches an operation.
unsigned CDrvGuiImpl::GetNewsPause()
{
    constexpr unsigned whileWatched = 1'000;
    constexpr unsigned whileIdle = 7'000;
    constexpr int longestSearch = 45;
    if (isScanning) {
        return whileWatched;
    }
    m_detecting = longestSearch;
    return m_messages.IsOpen() || CDatabase::TestDbState(DB_STATE_DIAGNOSTICS) ? whileWatched
                                                                               : whileIdle;
}

std::string CDrvGuiImpl::GetNews()
{
    if (DbAt(DB_ID_DEVICEONLINE).Number() != DB_ID_DEVICEONLINE_ENUM_TRUE) {
        return DrvUiDeviceNews(false);
    }
    return isScanning ? DrvUiDeviceNews(true, GetScanNews())
                      : DrvUiDeviceNews(true) + GetDiagnosticNews();
}

std::string CDrvGuiImpl::GetScanNews()
{
    const auto label = [&](const char* a_name, const char* a_missing = "???") {
        return m_database.LabelGet(a_name, a_missing);
    };
    const bool isPreview = DbAt(DB_ID_PREVIEWMODE).Number() == DB_ID_PREVIEWMODE_ENUM_TRUE;
    std::string source;
    switch (m_database.GetScanSource()) {
    case DB_SCANSOURCE_ADF:
        source = DrvUiEntry("scansource", "adf",
                            label(isPreview ? "previewscanningfromadf" : "scanningfromadf"));
        break;
    case DB_SCANSOURCE_FLATBED:
        source =
            DrvUiEntry("scansource", "flatbed",
                       label(isPreview ? "previewscanningfromflatbed" : "scanningfromflatbed"));
        break;
    default:
        m_detecting = std::max(m_detecting - 1, 0);
        source = DrvUiEntry("scansource", "detecting",
                            m_detecting > 0 ? label("detectingscansource") + " (" +
                                                  std::to_string(m_detecting) + ")"
                                            : label("detectingscansource", "warming..."));
        break;
    }
    const DevStatistics done = m_device.Scan().GetStatistics();
    const std::string images = std::to_string(done.images);
    return source + DrvUiEntry("imagestransferred", images, images) +
           (done.page.empty() ? DrvUiEntry("cancel_scanning", "cancel_scanning",
                                           label("cancel_scanning", "cancel scanning"))
                              : DrvUiEntry("pagetransferred", done.page, done.page) +
                                    DrvUiEntry("sheettransferred", done.sheet, done.sheet));
}

// Returns the state of the scanner's sensors for the diagnostics in the settings window. Returns ""
// if no diagnostics are running, or if another task is using the driver.
std::string CDrvGuiImpl::GetDiagnosticNews()
{
    const std::unique_lock turn(m_driver.TaskLock(), std::try_to_lock);
    if (!turn || isDoing || !CDatabase::TestDbState(DB_STATE_DIAGNOSTICS)) {
        return {};
    }
    DeviceLog inputs;
    isAskingDiagnostics = true;
    std::ignore = m_device.Diagnostics().GetInputs(&inputs); // on errors, the text is empty
    isAskingDiagnostics = false;
    if (DbAt(DB_ID_DEVICEONLINE).Number() == DB_ID_DEVICEONLINE_ENUM_FALSE) {
        // This fails, because the scanner is offline, but it ends the diagnostics in the driver.
        std::ignore = m_device.Diagnostics().End();
    }
    return "\t<reportvalues>\n\t\t" + OsXmlMake("id", "diagresulttext") + "\n\t\t" +
           OsXmlMake("value", "input") + "\n\t\t" + OsXmlMake("text", inputs.text, true) +
           "\n\t</reportvalues>\n";
}
