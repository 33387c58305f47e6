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
    .toPrefix = "drv2assistant>>>",
    .fromPrefix = "assistant2drv>>>",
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
static bool IsStartedForEachQuestion()
{
    return COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_DRIVER_ASSISTANT_BOUNCE, 2) ==
           1;
}

void CDrvAssistant::ScanBegin()
{
    {
        const OsGuard guard(m_startLock);
        m_mayStart = true;
    }
    const bool isAsked = m_database.Config().Exists("interactivemultifeed") &&
                         DbAt(DB_ID_MULTIFEEDRESPONSE).Number() ==
                             DB_ID_MULTIFEEDRESPONSE_ENUM_INTERACTIVEHOLDPAPERATEXIT;
    if (isAsked && !IsStartedForEachQuestion()) {
        StartProgram(); // so that the user needn't wait for it later
    }
}

void CDrvAssistant::ScanEnd()
{
    {
        const OsGuard guard(m_startLock);
        m_mayStart = false;
    }
    StopProgram();
}

void CDrvAssistant::Bounce()
{
    if (IsStartedForEachQuestion()) {
        StopProgram();
        const OsGuard guard(m_startLock);
        m_mayStart = true;
    }
    const OsGuard guard(m_lock);
    m_show = Show::NOTHING;
}

bool CDrvAssistant::Offer(EDEVSTS a_status, const char* a_text, const char* a_deviceText)
{
    if (a_status == DEV_STS_USERACTION) {
        StartProgram();
    } else if (IsForCaller(a_status, *a_deviceText != '\0')) {
        return false;
    }
    const std::string image = OsXmlElement(a_text, "reportimage");
    const std::string action = OsXmlElement(a_deviceText, "useraction");
    Orders orders;
    {
        const OsGuard guard(m_lock);
        if (!image.empty()) {
            Open(action);
            (m_hasProgram ? m_images : orders.images)
                .push_back(OsXmlElement(image, "imagefilename"));
            Say("\t<showimage>" + image + "</showimage>\n");
        } else if (!action.empty() && !action.starts_with("show") && m_show != Show::ANSWERED) {
            Ask(action, &orders);
        }
    }
    Give(orders);
    return true;
}

// Returns true if an image or message from the scanner is for the front end. For a doubtful sheet,
// the images, the end of the sheet and the question are for the assistant.
bool CDrvAssistant::IsForCaller(EDEVSTS a_status, bool a_isOfQuestion)
{
    const OsGuard guard(m_lock);
    if (m_show == Show::IMAGES && a_status == DEV_STS_ENDOFSHEET) {
        m_show = Show::SHEET;
        Say("\t<showend>\n\t</showend>\n");
        return false;
    }
    if (m_show != Show::NOTHING && a_isOfQuestion) {
        return false;
    }
    if (m_show != Show::IMAGES) {
        m_show = Show::NOTHING; // the scanner has continued without an answer
    }
    return true;
}

void CDrvAssistant::Open(const std::string& a_action)
{
    if (m_show != Show::IMAGES) {
        m_show = Show::IMAGES;
        Say("\t<showbegin>\n\t\t" + OsXmlMake("useraction", a_action) + "\n\t</showbegin>\n");
    }
}

static std::string AnswerOf(const std::string& a_content)
{
    return "\t<userinput>" + a_content + "</userinput>\n";
}

void CDrvAssistant::Ask(const std::string& a_action, Orders* a_orders)
{
    if (m_show == Show::NOTHING) {
        Open(a_action); // the scanner has sent no images
    }
    const std::string action = OsXmlMake("useraction", a_action);
    if (m_hasProgram) {
        m_show = Show::QUESTION;
        m_proposal = AnswerOf(action);
        Say("\t<userinput>\n\t\t" + action + "\n\t</userinput>\n");
    } else {
        m_show = Show::ANSWERED;
        a_orders->answer = AnswerOf(action);
    }
}

void CDrvAssistant::Say(std::string a_elements)
{
    if (m_isReady) {
        m_link.Reply(0, std::move(a_elements));
    } else if (m_hasProgram) {
        m_waiting.push_back(std::move(a_elements));
    }
}

// Releases the images in a_orders, and adds the answer to the queue from which GetOutput reads.
// GetOutput then sends the answer to the scanner. Errors are only logged.
void CDrvAssistant::Give(const Orders& a_orders)
{
    for (const std::string& image : a_orders.images) {
        std::ignore = m_device.Scan().PushForScanner(DEV_STS_SUCCESS, image.c_str());
    }
    if (!a_orders.answer.empty()) {
        OS_LOG_DEBUG("assistant: send user action");
        std::ignore = m_device.Scan().PushForCaller(DEV_STS_USERINPUT, a_orders.answer.c_str());
    }
}

// ---- The program

bool CDrvAssistant::IsWanted()
{
    if (COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_SHOW_DRIVER_ASSISTANT, 1) != 0 ||
        DbAt(DB_ID_INDICATORSWARMUP).Number() == DB_ID_INDICATORSWARMUP_ENUM_TRUE) {
        return true;
    }
    const DbSetting mode = DbAt(DB_ID_INDICATORSMODE);
    return DbAt(DB_ID_INDICATORS).Number() == DB_ID_INDICATORS_ENUM_TRUE &&
           (mode.Offers(DB_ID_INDICATORSMODE_ENUM_INFO) ||
            mode.Offers(DB_ID_INDICATORSMODE_ENUM_WARNING));
}

void CDrvAssistant::StartProgram()
{
    static constexpr DrvUiProgram program = {"assistant>>>", "Driver Assistant", "TOLLMERENUI",
                                             DB_CFGTAG_FORCE_TOLLMERENUI};
    const OsGuard guard(m_startLock);
    if (!m_mayStart || !IsWanted()) {
        return;
    }
    m_mayStart = false;
    const std::string path = DrvFindUiProgram(
        program, std::string(COsCfg::GetText(OS_CFGTAG_HOME_DIRECTORY)) + "/tollmerenui");
    if (path.empty()) {
        return;
    }
    {
        const OsGuard state(m_lock);
        m_hasProgram = true;
    }
    if (!m_link.Start({path, {}, {}})) {
        Ended();
    }
}

void CDrvAssistant::StopProgram()
{
    {
        const OsGuard guard(m_lock);
        m_show = Show::NOTHING; // an open question is discarded
    }
    m_link.Stop("\t<interfaceclose>\n\t</interfaceclose>\n");
}

bool CDrvAssistant::IsScannerKnown()
{
    return !m_database.GetModelName(DB_ID_FIRMWARE_ENUM_ADF).empty();
}

void CDrvAssistant::Connected()
{
    m_link.Tell("\t<interfaceopen>\n\t\t<reportinquiry>\n\t\t\t<supported>\n"
                "\t\t\t\t<id>interactivemultifeed</id>\n\t\t\t</supported>\n"
                "\t\t</reportinquiry>\n\t</interfaceopen>\n");
}

// Called when the assistant has exited. Releases the images that it was showing, and answers an
// open question as the scanner has proposed.
void CDrvAssistant::Ended()
{
    Orders orders;
    {
        const OsGuard guard(m_lock);
        m_hasProgram = false;
        m_isReady = false;
        m_waiting.clear();
        orders.images = std::exchange(m_images, {});
        if (m_show == Show::QUESTION) {
            m_show = Show::ANSWERED;
            orders.answer = m_proposal;
        }
    }
    Give(orders);
}

std::string CDrvAssistant::GetNews()
{
    return DrvUiDeviceNews(DbAt(DB_ID_DEVICEONLINE).Number() == DB_ID_DEVICEONLINE_ENUM_TRUE);
}

// Returns the time between two regular messages in milliseconds. While a question is open, messages
// are sent more often, to detect quickly if the assistant has frozen.
unsigned CDrvAssistant::GetNewsPause()
{
    const OsGuard guard(m_lock);
    return m_show == Show::QUESTION ? 1'000 : 7'000;
}

// ---- Commands of the assistant

void CDrvAssistant::Do(const DrvLinkTask& a_task)
{
    static constexpr struct {
        std::string_view name;
        void (CDrvAssistant::*run)(const OsXmlNode&);
        bool isAcknowledged = false;
    } commands[] = {
        {"reportinterfaceopen", &CDrvAssistant::Greet},
        {"reportsessionbegin", &CDrvAssistant::Begin},
        {"imageend", &CDrvAssistant::ReleaseImage, true},
        {"userinput", &CDrvAssistant::TakeAnswer, true},
    };
    for (OsXmlNode command = a_task.task.First(); command; command = command.Next()) {
        for (const auto& [name, run, isAcknowledged] : commands) {
            if (name == command.Name()) {
                (this->*run)(command);
                if (isAcknowledged) {
                    m_link.Reply(a_task.id, DrvUiStatus(DRV_STS_SUCCESS));
                }
            }
        }
    }
}

// Returns the labels that a_wish lists, with their texts. Returns all labels if the list is empty.
static std::string LabelsFor(CDatabase& a_database, const OsXmlNode& a_wish)
{
    if (!a_wish) {
        return {};
    }
    std::string labels;
    for (OsXmlNode one = a_wish.First(); one; one = one.Next()) {
        const std::string name = one.Text();
        labels += "\t\t\t" + OsXmlMake("label", name) + "\n\t\t\t" +
                  OsXmlMake("text", a_database.LabelGet(name.c_str(), "???"), true) + "\n";
    }
    if (labels.empty()) {
        std::string label;
        for (int i = 0; !(label = a_database.LabelGet("", "", i)).empty(); ++i) {
            const size_t end = label.find('\0');
            labels +=
                "\t\t\t" + OsXmlMake(label.substr(0, end), label.substr(end + 1), true) + "\n";
        }
    }
    return "\t\t<reportlabels>\n" + labels + "\t\t</reportlabels>\n";
}

void CDrvAssistant::Greet(const OsXmlNode& a_command)
{
    std::string title = m_database.LabelGet("mainform", "???");
    constexpr std::string_view placeholder = "%s"; // stands for the model
    if (const size_t at = title.find(placeholder); at != title.npos) {
        title.replace(at, placeholder.size(),
                      OsStrOr(m_database.Config().GetString("modelnamedialog")));
    }
    const char* const model = m_database.Config().GetString("model", DB_CONFIGTARGET_ADF);
    m_link.Reply(0, std::string("\t<sessionbegin>\n") + g_poslocale->GetLangInfo() + "\t\t" +
                        OsXmlMake("mainform", title, true) + "\n\t\t" +
                        OsXmlMake("model", OsStrOr(model), true) + "\n" +
                        LabelsFor(m_database, a_command["getlabels"]) + "\t</sessionbegin>\n");
}

void CDrvAssistant::Begin(const OsXmlNode&)
{
    const OsGuard guard(m_lock);
    m_isReady = m_hasProgram;
    for (std::string& elements : std::exchange(m_waiting, {})) {
        Say(std::move(elements));
    }
}

void CDrvAssistant::ReleaseImage(const OsXmlNode& a_command)
{
    const std::string name = a_command["imagefilename"].Text();
    Orders orders;
    {
        const OsGuard guard(m_lock);
        if (std::erase(m_images, name) != 0) {
            orders.images.push_back(name);
        }
    }
    Give(orders);
}

// The user may answer before the question arrives, as soon as all images have been shown. Without a
// doubtful sheet, the answer is ignored.
void CDrvAssistant::TakeAnswer(const OsXmlNode& a_command)
{
    Orders orders;
    {
        const OsGuard guard(m_lock);
        if (m_show == Show::SHEET || m_show == Show::QUESTION) {
            m_show = Show::ANSWERED;
            orders.answer = AnswerOf(a_command.Text());
        }
    }
    Give(orders);
}
