#include "drv/window/drv_cdrvassistant.h"

#include <utility>

#include "db/core/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevscan.h"
#include "drv/window/drv_uicommand.h"
#include "drv/window/drv_uiprogram.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_xmlelement.h"

static constexpr DrvLinkNames s_names = {
    .program = "Driver Assistant",
    .toProgram = "DRV2ASSISTANT",
    .toDriver = "ASSISTANT2DRV",
    .toProgramLogPrefix = "drv2assistant>>>",
    .toDriverLogPrefix = "assistant2drv>>>",
    .dispatcher = "DriverAssistantDispatcher",
    .writer = "Drv2Assisstant",
    .reader = "Assistant2Drv",
};

CDrvAssistant::CDrvAssistant(CDatabase& a_database, CDev& a_device)
    : m_database(a_database), m_device(a_device), m_link(*this, s_names)
{
}

CDrvAssistant::~CDrvAssistant() { ScanEnd(); }

// ---- The scan

// Returns true if the configuration requires that the assistant is started again for each question.
// Otherwise, it runs until the end of the scan.
static bool IsAssistantRestartedForEachQuestion()
{
    return COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_DRIVER_ASSISTANT_BOUNCE, 2) ==
           1;
}

void CDrvAssistant::ScanBegin()
{
    {
        const OsGuard guard(m_startLock);
        m_isAssistantStartAllowed = true;
    }
    const bool isAsked = m_database.Config().Exists("interactivemultifeed") &&
                         DbGetSetting(DB_ID_MULTIFEEDRESPONSE).GetNumber() ==
                             DB_ID_MULTIFEEDRESPONSE_ENUM_INTERACTIVEHOLDPAPERATEXIT;
    if (isAsked && !IsAssistantRestartedForEachQuestion()) {
        StartProgram(); // so that the user needn't wait for it later
    }
}

void CDrvAssistant::ScanEnd()
{
    {
        const OsGuard guard(m_startLock);
        m_isAssistantStartAllowed = false;
    }
    StopProgram();
}

void CDrvAssistant::Bounce()
{
    if (IsAssistantRestartedForEachQuestion()) {
        StopProgram();
        const OsGuard guard(m_startLock);
        m_isAssistantStartAllowed = true;
    }
    const OsGuard guard(m_lock);
    m_sheetProgress = SheetProgress::NOTHING;
}

bool CDrvAssistant::InterceptOutputForAssistant(EDEVSTS a_status, const char* a_reportXml,
                                                const char* a_userActionXml)
{
    if (a_status == DEV_STS_USERACTION) {
        StartProgram();
    } else if (IsOutputForFrontEnd(a_status, *a_userActionXml != '\0')) {
        return false;
    }
    const std::string image = OsXmlReadElement(a_reportXml, "reportimage");
    const std::string action = OsXmlReadElement(a_userActionXml, "useraction");
    DeferredActions actions;
    {
        const OsGuard guard(m_lock);
        if (!image.empty()) {
            AnnounceDoubtfulSheetOnce(action);
            (m_hasProgram ? m_shownImages : actions.images)
                .push_back(OsXmlReadElement(image, "imagefilename"));
            SendToProgramOrQueue("\t<showimage>" + image + "</showimage>\n");
        } else if (!action.empty() && !action.starts_with("show") &&
                   m_sheetProgress != SheetProgress::ANSWERED) {
            AskUserAboutSheet(action, &actions);
        }
    }
    ExecuteDeferredActions(actions);
    return true;
}

// Returns false if an image or message from the scanner belongs to a doubtful sheet, and is
// therefore for the assistant. Also updates m_sheetProgress, and tells the assistant when the
// doubtful sheet has ended.
bool CDrvAssistant::IsOutputForFrontEnd(EDEVSTS a_status, bool a_hasUserAction)
{
    const OsGuard guard(m_lock);
    if (m_sheetProgress == SheetProgress::IMAGES && a_status == DEV_STS_ENDOFSHEET) {
        m_sheetProgress = SheetProgress::SHEET;
        SendToProgramOrQueue("\t<showend>\n\t</showend>\n");
        return false;
    }
    if (m_sheetProgress != SheetProgress::NOTHING && a_hasUserAction) {
        return false;
    }
    if (m_sheetProgress != SheetProgress::IMAGES) {
        m_sheetProgress = SheetProgress::NOTHING; // the scanner has continued without an answer
    }
    return true;
}

void CDrvAssistant::AnnounceDoubtfulSheetOnce(const std::string& a_proposedAction)
{
    if (m_sheetProgress != SheetProgress::IMAGES) {
        m_sheetProgress = SheetProgress::IMAGES;
        SendToProgramOrQueue("\t<showbegin>\n\t\t" +
                             OsXmlCreateElement("useraction", a_proposedAction) +
                             "\n\t</showbegin>\n");
    }
}

static std::string CreateUserInputElement(const std::string& a_content)
{
    return "\t<userinput>" + a_content + "</userinput>\n";
}

void CDrvAssistant::AskUserAboutSheet(const std::string& a_proposedAction,
                                      DeferredActions* a_deferredActions)
{
    if (m_sheetProgress == SheetProgress::NOTHING) {
        AnnounceDoubtfulSheetOnce(a_proposedAction); // the scanner has sent no images
    }
    const std::string action = OsXmlCreateElement("useraction", a_proposedAction);
    if (m_hasProgram) {
        m_sheetProgress = SheetProgress::QUESTION;
        m_proposedAnswer = CreateUserInputElement(action);
        SendToProgramOrQueue("\t<userinput>\n\t\t" + action + "\n\t</userinput>\n");
    } else {
        m_sheetProgress = SheetProgress::ANSWERED;
        a_deferredActions->answerToScanner = CreateUserInputElement(action);
    }
}

void CDrvAssistant::SendToProgramOrQueue(std::string a_messageXml)
{
    if (m_isReady) {
        m_link.QueueReply(0, std::move(a_messageXml));
    } else if (m_hasProgram) {
        m_queuedMessages.push_back(std::move(a_messageXml));
    }
}

// Releases the images in a_actions. If a_actions contains an answer for the scanner, queues the
// answer for CDriver::GetOutput, which sends it.
void CDrvAssistant::ExecuteDeferredActions(const DeferredActions& a_actions)
{
    for (const std::string& image : a_actions.images) {
        std::ignore = m_device.Scan().ReleaseDiscardedImage(DEV_STS_SUCCESS, image.c_str());
    }
    if (!a_actions.answerToScanner.empty()) {
        OS_LOG_DEBUG("assistant: send user action");
        std::ignore =
            m_device.Scan().QueueOutput(DEV_STS_USERINPUT, a_actions.answerToScanner.c_str());
    }
}

// ---- The program

bool CDrvAssistant::IsAssistantEnabled()
{
    if (COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_SHOW_DRIVER_ASSISTANT, 1) != 0 ||
        DbGetSetting(DB_ID_INDICATORSWARMUP).GetNumber() == DB_ID_INDICATORSWARMUP_ENUM_TRUE) {
        return true;
    }
    const DbSetting mode = DbGetSetting(DB_ID_INDICATORSMODE);
    return DbGetSetting(DB_ID_INDICATORS).GetNumber() == DB_ID_INDICATORS_ENUM_TRUE &&
           (mode.ListContains(DB_ID_INDICATORSMODE_ENUM_INFO) ||
            mode.ListContains(DB_ID_INDICATORSMODE_ENUM_WARNING));
}

void CDrvAssistant::StartProgram()
{
    static constexpr DrvUiProgram program = {"assistant>>>", "Driver Assistant", "TOLLMERENUI",
                                             DB_CFGTAG_FORCE_TOLLMERENUI};
    const OsGuard guard(m_startLock);
    if (!m_isAssistantStartAllowed || !IsAssistantEnabled()) {
        return;
    }
    m_isAssistantStartAllowed = false;
    const std::string path = DrvFindUiProgramPath(
        program, std::string(COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY)) + "/tollmerenui");
    if (path.empty()) {
        return;
    }
    {
        const OsGuard state(m_lock);
        m_hasProgram = true;
    }
    if (!m_link.Start({path, {}, {}})) {
        OnProgramEnded();
    }
}

void CDrvAssistant::StopProgram()
{
    {
        const OsGuard guard(m_lock);
        m_sheetProgress = SheetProgress::NOTHING; // an open question is discarded
    }
    m_link.Stop("\t<interfaceclose>\n\t</interfaceclose>\n");
}

bool CDrvAssistant::IsModelKnown()
{
    return !m_database.GetModelName(DB_ID_FIRMWARE_ENUM_ADF).empty();
}

void CDrvAssistant::OnProgramConnected()
{
    m_link.QueueMessageToProgram("\t<interfaceopen>\n\t\t<reportinquiry>\n\t\t\t<supported>\n"
                                 "\t\t\t\t<id>interactivemultifeed</id>\n\t\t\t</supported>\n"
                                 "\t\t</reportinquiry>\n\t</interfaceopen>\n");
}

// Releases the images that the assistant was showing. If a question is open, answers it as the
// scanner has proposed.
void CDrvAssistant::OnProgramEnded()
{
    DeferredActions actions;
    {
        const OsGuard guard(m_lock);
        m_hasProgram = false;
        m_isReady = false;
        m_queuedMessages.clear();
        actions.images = std::exchange(m_shownImages, {});
        if (m_sheetProgress == SheetProgress::QUESTION) {
            m_sheetProgress = SheetProgress::ANSWERED;
            actions.answerToScanner = m_proposedAnswer;
        }
    }
    ExecuteDeferredActions(actions);
}

std::string CDrvAssistant::GetPeriodicMessageToProgram()
{
    return DrvUiCreateDeviceStatus(DbGetSetting(DB_ID_DEVICEONLINE).GetNumber() ==
                                   DB_ID_DEVICEONLINE_ENUM_TRUE);
}

// Returns the time in milliseconds between two periodic messages to the assistant. While a question
// is open, messages are sent more often, to detect quickly if the assistant has frozen.
unsigned CDrvAssistant::GetPeriodicMessageIntervalMs()
{
    const OsGuard guard(m_lock);
    return m_sheetProgress == SheetProgress::QUESTION ? 1'000 : 7'000;
}

// ---- Commands of the assistant

void CDrvAssistant::ExecuteQueuedTask(const DrvLinkTask& a_task)
{
    static constexpr struct {
        std::string_view name;
        void (CDrvAssistant::*run)(const OsXmlNode&);
        bool isAcknowledged = false;
    } commands[] = {
        {"reportinterfaceopen", &CDrvAssistant::ReplyWithModelAndLabels},
        {"reportsessionbegin", &CDrvAssistant::SendQueuedMessagesToProgram},
        {"imageend", &CDrvAssistant::DiscardShownImage, true},
        {"userinput", &CDrvAssistant::HandleUserAnswer, true},
    };
    for (OsXmlNode command = a_task.task.GetFirstChild(); command; command = command.Next()) {
        for (const auto& [name, run, isAcknowledged] : commands) {
            if (name == command.Name()) {
                (this->*run)(command);
                if (isAcknowledged) {
                    m_link.QueueReply(a_task.id, DrvUiCreateStatusReport(DRV_STS_SUCCESS));
                }
            }
        }
    }
}

// Returns the labels that the element a_requestedLabels lists, with their texts. If the element is
// empty, returns all labels. If the element doesn't exist, returns "".
static std::string CreateLabelsReport(CDatabase& a_database, const OsXmlNode& a_requestedLabels)
{
    if (!a_requestedLabels) {
        return {};
    }
    std::string labels;
    for (OsXmlNode one = a_requestedLabels.GetFirstChild(); one; one = one.Next()) {
        const std::string name = one.Text();
        labels += "\t\t\t" + OsXmlCreateElement("label", name) + "\n\t\t\t" +
                  OsXmlCreateElement("text", a_database.LabelGet(name.c_str(), "???"), true) + "\n";
    }
    if (labels.empty()) {
        std::string label;
        for (int i = 0; !(label = a_database.LabelGet("", "", i)).empty(); ++i) {
            const size_t end = label.find('\0');
            labels += "\t\t\t" +
                      OsXmlCreateElement(label.substr(0, end), label.substr(end + 1), true) + "\n";
        }
    }
    return "\t\t<reportlabels>\n" + labels + "\t\t</reportlabels>\n";
}

void CDrvAssistant::ReplyWithModelAndLabels(const OsXmlNode& a_command)
{
    std::string title = m_database.LabelGet("mainform", "???");
    constexpr std::string_view placeholder = "%s"; // stands for the model
    if (const size_t at = title.find(placeholder); at != title.npos) {
        title.replace(at, placeholder.size(),
                      OsStrOrDefault(m_database.Config().GetString("modelnamedialog")));
    }
    const char* const model = m_database.Config().GetString("model", DB_CONFIGTARGET_ADF);
    m_link.QueueReply(0, std::string("\t<sessionbegin>\n") + g_poslocale->GetLangInfo() + "\t\t" +
                             OsXmlCreateElement("mainform", title, true) + "\n\t\t" +
                             OsXmlCreateElement("model", OsStrOrDefault(model), true) + "\n" +
                             CreateLabelsReport(m_database, a_command["getlabels"]) +
                             "\t</sessionbegin>\n");
}

void CDrvAssistant::SendQueuedMessagesToProgram(const OsXmlNode&)
{
    const OsGuard guard(m_lock);
    m_isReady = m_hasProgram;
    for (std::string& elements : std::exchange(m_queuedMessages, {})) {
        SendToProgramOrQueue(std::move(elements));
    }
}

void CDrvAssistant::DiscardShownImage(const OsXmlNode& a_command)
{
    const std::string name = a_command["imagefilename"].Text();
    DeferredActions actions;
    {
        const OsGuard guard(m_lock);
        if (std::erase(m_shownImages, name) != 0) {
            actions.images.push_back(name);
        }
    }
    ExecuteDeferredActions(actions);
}

// Sends the user's answer about a doubtful sheet to the scanner. Ignores answers while the images
// of this sheet are still arriving, and all answers after the first one.
void CDrvAssistant::HandleUserAnswer(const OsXmlNode& a_command)
{
    DeferredActions actions;
    {
        const OsGuard guard(m_lock);
        if (m_sheetProgress == SheetProgress::SHEET || m_sheetProgress == SheetProgress::QUESTION) {
            m_sheetProgress = SheetProgress::ANSWERED;
            actions.answerToScanner = CreateUserInputElement(a_command.Text());
        }
    }
    ExecuteDeferredActions(actions);
}
