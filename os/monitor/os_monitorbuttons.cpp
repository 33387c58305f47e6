#include "os/monitor/os_monitorbuttons.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <unistd.h>
#include <utility>

#include "os/base/os_fileactions.h"
#include "os/base/text/os_coslocale.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_deviceconfig.h"
#include "os/device/os_deviceelements.h"
#include "os/device/os_deviceinstaller.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_jsontext.h"
#include "os/document/os_xmlelement.h"
#include "os/file/os_ownedfile.h"
#include "os/file/os_tidy.h"
#include "os/network/os_pcid.h"

static constexpr const char* s_initialize = "InitializeButtonMonitoring";
static constexpr const char* s_cleanup = "CleanupButtonMonitoring";
static constexpr const char* s_updateOcp = "UpdateOcp";
static constexpr int s_fileTimeoutMs = 10'000; // milliseconds to wait while a file is being written
static constexpr int s_busyAttempts = 5;       // how often a task is sent while the library is busy
static constexpr int s_busyPauseMs = 1000;     // milliseconds between two attempts

static bool ContainsText(const std::string& a_text, std::string_view a_what)
{
    return a_text.find(a_what) != a_text.npos;
}

OsMonitorDevice::OsMonitorDevice(const std::string& a_deviceXml)
    : text(OsXmlReadElement(a_deviceXml, "device")), record(OsParseDeviceIdentity(a_deviceXml)),
      folder(OsXmlReadElement(a_deviceXml, "folder"))
{
    if (text.empty()) {
        text = a_deviceXml;
    }
    if (record.eosusbwire == OS_USBWIRE_UNDEFINED) {
        OS_LOG_ERROR("unrecognized wire...<%s>", text.c_str());
    }
    OsStrCopyToField(record.serialnumber, OsToLower(record.serialnumber));
    if (!OsIsSafeFileName(folder)) {
        folder.clear();
    }
}

bool OsIsScannerSetupRunning()
{
    constexpr int wizard = 1;
    return OsIsInstallerRunning(wizard, nullptr);
}

bool OsMonitorButtons::SendCommand(const char* a_operation, const char* a_command,
                                   const std::string& a_argumentsXml, std::string* a_reply)
{
    const int attempts = a_operation == s_cleanup ? 1 : s_busyAttempts;
    const std::string command = a_command;
    std::string reply =
        m_library.DeviceEntry("\t<" + command + ">\n" + a_argumentsXml + "\t</" + command + ">\n",
                              attempts, s_busyPauseMs);
    const bool isDone = OsXmlReply(reply).IsSuccess();
    if (!isDone) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::%s: %s failed...<%s>", a_operation, a_command,
                     reply.c_str());
    }
    if (a_reply != nullptr) {
        *a_reply = std::move(reply);
    }
    return isDone;
}

// ---- Opening

OsMonitorButtons::Result OsMonitorButtons::InitializeButtonMonitoring()
{
    CleanupButtonMonitoring();
    const OpenResult opening = Open();
    if (!opening.isOpen) {
        CleanupButtonMonitoring();
    }
    OS_LOG_DEBUG("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: exit...%d",
                 opening.result == Result::DONE);
    return opening.result;
}

OsMonitorButtons::OpenResult OsMonitorButtons::Open()
{
    const std::string& folder = m_device.folder;
    const bool isInNetwork = m_device.record.eosusbwire != OS_USBWIRE_USB;
    if (folder.empty() || (folder == "tav_orlenet" && isInNetwork)) {
        return {false}; // tav_orlenet scanners in the network report buttons through their web API
    }
    if (OsIsScannerSetupRunning()) {
        const bool isPairing =
            OsPathExists(OsScannerServiceFilePath("filters", folder + ".pifilterset"));
        OS_LOG_DEBUG(isPairing
                         ? "usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: .filterset "
                           "detected while setupwizard is running...<%s>"
                         : "usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: skip monitoring "
                           "while setupwizard is running...<%s>",
                     folder.c_str());
        if (!isPairing) {
            return {false, Result::SETUP_RUNNING};
        }
    }
    const std::string lib =
        std::string(COsCfg::GetText(OS_CFGTAG_SYSTEM_DIRECTORY)) + "/" + folder + "/lib/";
    const std::string events = lib + "deviceevent.so";
    const bool hasEvents = ContainsText(OsReadDeviceConfig(events.c_str()), "BULKOUTINTERRUPT");
    if (!hasEvents && isInNetwork) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: not loading the "
                     "driver (it's only used for USB buttons)...");
        return {false};
    }
    const std::string library = hasEvents ? events : lib + "device.so";
    if (IsLibraryLoaded(library)) {
        return {false, Result::BUSY};
    }
    return hasEvents ? OpenDeviceWithEventLibrary(library) : OpenDevice(library);
}

// Returns true if this process has already loaded the library, which can serve only one scanner at
// a time. Waits for up to 10 seconds, because the library may be unloaded soon. Also returns true
// if the thread is told to stop.
bool OsMonitorButtons::IsLibraryLoaded(const std::string& a_libraryPath)
{
    constexpr int attempts = 10;
    constexpr int pause = 1000; // milliseconds
    for (int i = 0; i < attempts; ++i) {
        COsFile library;
        if (library.SharedLibraryLoad(a_libraryPath.c_str(), OS_FILEOPEN_EXISTING) !=
            OS_STS_SUCCESS) {
            return false;
        }
        library.SharedLibraryFree();
        m_thread.Rest(pause);
        if (m_thread.GetCommand() != OS_THREADCMD_RUN) {
            return true;
        }
    }
    OS_LOG_ERROR("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: Device LoadLibrary <%s>, "
                 "already loaded...",
                 a_libraryPath.c_str());
    return true;
}

OsMonitorButtons::OpenResult
OsMonitorButtons::OpenDeviceWithEventLibrary(const std::string& a_libraryPath)
{
    if (!m_library.Load(a_libraryPath, "DeviceEventHttp")) {
        return {false};
    }
    m_isOpen = true;
    if (!SendCommand(s_initialize, "interfaceopen")) {
        return {false};
    }
    m_needsUserChanges = true;
    const std::string devices = "\t    <devicelist>\n\t        <device>\n" + m_device.text +
                                "\t        </device>\n\t    </devicelist>\n";
    if (!SendCommand(s_initialize, "monitorbegin", devices)) {
        return {false};
    }
    if (GetLoggedInUser().isLoggedIn) {
        ReportUserToLibrary();
    }
    return {true};
}

// Returns the configured language. If no language is configured, returns the system's language if
// a_reply contains it, for example as <value>de_deu</value>. Otherwise returns English.
static std::string ChooseLanguage(const std::string& a_reply)
{
    const std::string configured = COsCfg::GetText(OS_CFGTAG_DEFAULT_LANGUAGE);
    if (!configured.empty()) {
        return OsToLower(configured).starts_with("l_") ? configured.substr(2) : configured;
    }
    const std::string system = OsStrOrDefault(g_poslocale->GetLanguageLexicon(OS_LANGUAGE_NONE));
    return ContainsText(a_reply, "<value>" + system + "</value>") ? system : "en_usa";
}

static std::string CreateEventLine(const std::string& a_members)
{
    return "{" + OsJsonCreateStringMember("timestamp", std::to_string(COsTime::GetTimeStamp())) +
           "," + a_members + "}";
}

static void WriteEvent(const std::string& a_model, const std::string& a_line)
{
    // OsReplaceTextFile logs failures.
    std::ignore = OsReplaceTextFile(OsScannerServiceFilePath("lists", a_model + ".events"), a_line);
}

OsMonitorButtons::OpenResult OsMonitorButtons::OpenDevice(const std::string& a_libraryPath)
{
    if (!m_library.Load(a_libraryPath, "ScannerEntry")) {
        return {false};
    }
    m_isOpen = true;
    const std::string name = OsXmlReadElement(m_device.text, "devicefilename");
    const std::string device = "\t\t<callername>vuscannerservice</callername>\n\t\t" +
                               OsXmlCreateElement("versioncallername", g_poscfg->GetVersion()) +
                               "\n\t\t" + OsXmlCreateElement("devicefilename", name, true) +
                               "\n"
                               "\t\t<debug>\n"
                               "\t\t\t<imagesfromscanner>off</imagesfromscanner>\n"
                               "\t\t</debug>\n"
                               "\t\t<simulate>\n"
                               "\t\t\t<simulation>false</simulation>\n"
                               "\t\t\t<simmodel></simmodel>\n"
                               "\t\t\t<simflatbed></simflatbed>\n"
                               "\t\t</simulate>\n";
    std::string reply;
    if (!SendCommand(s_initialize, "interfaceopen", device, &reply)) {
        return {false};
    }
    if (!SendCommand(s_initialize, "resourcelock")) {
        return {false, Result::BUSY};
    }
    BeginSession(ChooseLanguage(reply));
    // <resourcelock> and <sessionbegin> have each locked the scanner, so unlock it twice.
    std::ignore = SendCommand(s_initialize, "resourceunlock");
    std::ignore = SendCommand(s_initialize, "resourceunlock");
    OS_LOG_DEBUG("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: exit button init "
                 "successful...");
    if (OsPathExists(OsButtonFilePath(m_device.folder))) {
        WriteEvent(m_device.folder,
                   CreateEventLine(OsJsonCreateStringMember("username", GetLoggedInUser().name) +
                                   "," + OsJsonCreateStringMember("EventSeqNum", "skip") + "," +
                                   OsJsonCreateStringMember("Event", "monitoring")));
    }
    return {true};
}

// Returns the content of a <registercallback> command. It specifies which function the library
// calls for an event.
static std::string Callback(const char* a_name, void (*a_function)(void*, void*), void* a_object)
{
    char text[256];
    COsString::SStrPrintf(text, sizeof text,
                          "\t\t<callbackname>%s</callbackname>\n"
                          "\t\t<functionptr>%p</functionptr>\n"
                          "\t\t<userargumentptr>%p</userargumentptr>\n",
                          a_name, reinterpret_cast<void*>(a_function), a_object);
    return text;
}

void OsMonitorButtons::BeginSession(const std::string& a_language)
{
    m_hasSession = true;
    if (!SendCommand(s_initialize, "sessionbegin",
                     "\t\t<monitorbuttonevents>true</monitorbuttonevents>\n"
                     "\t\t<eolmode>none</eolmode>\n\t\t" +
                         OsXmlCreateElement("language", a_language) + "\n")) {
        return;
    }
    m_shownButtonsXml.clear(); // the panel may have lost its buttons while the scanner was off
    // If this fails, the buttons still work, but the panel doesn't show changes of the file.
    std::ignore = m_buttonFileWatch.MonitorStart("COsMonitorCache::UpdateOcp(*.buttons)",
                                                 OsScannerServiceFilePath("filters", "").c_str(),
                                                 "*.buttons", UpdateOcpLaunchpad, this);
    if (SendCommand(s_initialize, "registercallback",
                    Callback("buttonevent", ButtonEventLaunchpad, this))) {
        std::ignore = SendCommand(s_initialize, "registercallback",
                                  Callback("connectionchange", ConnectionChangeLaunchpad, this));
    }
}

// ---- Closing

void OsMonitorButtons::CleanupButtonMonitoring()
{
    if (!m_library.IsLoaded()) {
        return;
    }
    m_buttonFileWatch.MonitorStop();
    // SendCommand() logs failures. They have no consequences, because the library is unloaded
    // afterwards.
    if (std::exchange(m_hasSession, false)) {
        std::ignore = SendCommand(s_cleanup, "sessionend");
    }
    if (m_needsUserChanges.exchange(false)) {
        std::ignore = SendCommand(s_cleanup, "monitorend");
    }
    if (std::exchange(m_isOpen, false)) {
        std::ignore = SendCommand(s_cleanup, "interfaceclose");
    }
    m_library.Unload();
    OS_LOG_DEBUG("usbpnp>>> COsMonitorCache::CleanupButtonMonitoring: exit...%d", true);
}

// ---- The user

void OsMonitorButtons::MonitorUserChanged(const OsMonitorUser& a_user)
{
    {
        const OsGuard guard(m_userLock);
        m_user = a_user;
    }
    ReportUserToLibrary();
}

OsMonitorUser OsMonitorButtons::GetLoggedInUser()
{
    const OsGuard guard(m_userLock);
    return m_user;
}

// Writes the logged-in user to the file user.list, and reports the user to the device library.
//
// Repeats this if the user has changed in the meantime. Otherwise, the old user could replace the
// new one, which another thread may already have reported.
void OsMonitorButtons::ReportUserToLibrary()
{
    OsMonitorUser user;
    do {
        user = GetLoggedInUser();
        const std::string isLoggedIn = user.isLoggedIn ? "true" : "false";
        std::ignore = OsReplaceTextFile(OsScannerServiceFilePath("lists", "user.list"),
                                        isLoggedIn + "\n" + user.sessionId + "\n" + user.name);
        if (m_needsUserChanges) {
            std::ignore =
                SendCommand("MonitorUserChanged", "userchanged",
                            "\t\t" + OsXmlCreateElement("loggedin", isLoggedIn) + "\n\t\t" +
                                OsXmlCreateElement("sessionid", user.sessionId) + "\n\t\t" +
                                OsXmlCreateElement("username", user.name, true) + "\n");
        }
    } while (user != GetLoggedInUser());
}

// ---- The panel

// Calls UpdateOcp, which shows the buttons on the scanner's panel. m_buttonFileWatch calls this
// function when it is started, and after each change of a .buttons file.
EOSSTS OsMonitorButtons::UpdateOcpLaunchpad(void* a_file)
{
    bool isOpening = false;
    void* buttons = nullptr;
    std::ignore = static_cast<COsFile*>(a_file)->MonitorGetInfo(&isOpening, nullptr, 0, nullptr,
                                                                nullptr, &buttons);
    auto* const self = static_cast<OsMonitorButtons*>(buttons);
    // While the scanner is being opened, it is already locked.
    if (!self->UpdateOcp(!isOpening)) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitorCache::InitializeButtonMonitoring: UpdateOcp failed...");
        if (!isOpening) {
            // Wake the button monitor, which closes the scanner and tries to open it again.
            self->m_thread.SetEvent(1);
        }
    }
    return OS_STS_SUCCESS;
}

// Returns true if every parser, even a simple one, reads a_task as a single command a_name.
//
// OsXmlDocument checks that each start tag has its end tag. It reads some faulty tags as
// attributes, so attributes aren't allowed. Some parsers also find the end tag of the command in
// CDATA sections.
static bool IsSingleCommand(const std::string& a_task, const std::string& a_name)
{
    OsXmlDocument document;
    if (a_task.find("</" + a_name) != a_task.rfind("</" + a_name) ||
        document.Load(a_task.data(), a_task.size()) != OS_STS_SUCCESS) {
        return false;
    }
    const OsXmlAtom* const first = document.Atoms().First();
    return std::none_of(first, first + document.Atoms().Count(), [](const OsXmlAtom& a_atom) {
        return a_atom.type == OS_XML_TYPE_PROPERTY;
    });
}

// Converts the content of a .buttons file into a task for the device library, which uses other
// names for the elements. Leaves out comments, which device libraries may not support.
//
// All users can write to the file. So returns an empty string if the task could contain other
// commands.
static std::string CreatePanelTask(const std::string& a_buttons)
{
    constexpr struct {
        std::string_view ours;
        std::string_view theirs;
    } words[] = {
        {"<button>", "<ocpbuttonitem>"},
        {"</button>", "</ocpbuttonitem>"},
    };
    OsXmlElementIterator elements(a_buttons, "ocpbuttons");
    if (!elements.Next()) {
        return {};
    }
    std::string content(elements.GetRawContent());
    for (const auto& word : words) {
        for (size_t at = 0; (at = content.find(word.ours, at)) != content.npos;
             at += word.theirs.size()) {
            content.replace(at, word.ours.size(), word.theirs);
        }
    }
    for (size_t at; (at = OsXmlFindEndTag<char>(content, "<!--")) != content.npos;) {
        const size_t end = content.find("-->", at);
        content.erase(at, end == content.npos ? end : end + 3 - at);
    }
    const std::string task = "<setocpbuttons>" + content + "</setocpbuttons>\n";
    return IsSingleCommand(task, "setocpbuttons") ? task : "";
}

// Saves the .buttons file as "<name>.old" before buttons with missing programs are removed from it,
// because a program may only be missing for a while. The copy is a hard link, so it has the same
// owner. If buttons were already removed earlier, keeps the existing copy, which contains more
// buttons.
static bool SaveUnprunedCopy(const std::string& a_file, const std::string& a_before)
{
    const std::string old = a_file + ".old";
    if (OsPathExists(old) && OsHasClearedButton(a_before)) {
        return true;
    }
    OsDeleteFile(old);
    return OsCreateHardLink(a_file, old);
}

// Replaces the content of the .buttons file with a_pruned, or deletes the file if a_pruned is null.
// Does nothing if another process has changed the file since its content a_before was read.
// m_buttonFileWatch then reports this change, and the panel is updated again.
static void ReplaceButtonFile(const std::string& a_file, const std::string& a_before,
                              const std::string* a_pruned)
{
    std::string now;
    if (OsReadTextFile(a_file, s_fileTimeoutMs, &now) != OS_STS_SUCCESS || now != a_before) {
        return;
    }
    if (!SaveUnprunedCopy(a_file, a_before)) {
        OS_LOG_ERROR("link failed...%d <%s>", errno, a_file.c_str());
    } else if (a_pruned != nullptr) {
        std::ignore = OsReplaceTextFile(a_file, *a_pruned); // logs failures
    } else if (const EOSSTS status = COsFile::Delete(a_file.c_str(), OS_FILETYPE_FILE);
               status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::UpdateOcp(): OsFileDelete failed...<%s> %d",
                     a_file.c_str(), status);
    }
}

// Shows the buttons of the model's .buttons file on the scanner's panel. Returns false if this
// isn't possible now. If a_locksScanner is true, locks the scanner for the change.
bool OsMonitorButtons::UpdateOcp(bool a_locksScanner)
{
    if (OsIsScannerSetupRunning()) {
        return false;
    }
    const std::string file = OsButtonFilePath(m_device.folder);
    std::string buttons;
    if (!OsPathExists(file)) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitorCache::UpdateOcp(): button file not found...<%s>",
                     file.c_str());
        return false;
    }
    uid_t owner = 0;
    if (OsReadFileAndOwner(file, s_fileTimeoutMs, &buttons, &owner) != OS_STS_SUCCESS) {
        return false;
    }
    if (buttons.empty()) {
        // Another process is writing the file at the moment. When it has finished, the watch calls
        // this function again.
        return true;
    }
    if (buttons == m_shownButtonsXml) {
        OS_LOG_DEBUG("usbpnp>>> COsMonitorCache::UpdateOcp(): checksums match, we don't have any "
                     "work to do...");
        return true;
    }
    const std::string before = buttons;
    const bool isUsable = OsClearButtonsWithMissingFiles(&buttons);
    // Only root and the owner of the .buttons file can tell that a program in this file is missing.
    // Other users may not have the right to see the program.
    const bool seesAll = geteuid() == 0 || geteuid() == owner;
    if (seesAll && (!isUsable || buttons != before)) {
        ReplaceButtonFile(file, before, isUsable ? &buttons : nullptr);
    }
    const std::string task = CreatePanelTask(buttons);
    if (task.empty()) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::UpdateOcp(): bad button file...<%s>",
                     file.c_str());
        return true; // the panel keeps its buttons until the file is corrected
    }
    m_shownButtonsXml.clear();
    if (a_locksScanner && !SendCommand(s_updateOcp, "resourcelock")) {
        return false;
    }
    const std::string reply = m_library.DeviceEntry(task, s_busyAttempts, s_busyPauseMs);
    const bool isShown = OsXmlReply(reply).IsSuccess();
    if (!isShown) {
        OS_LOG_ERROR("usbpnp>>> COsMonitorCache::UpdateOcp(): failed...<%s>", reply.c_str());
    } else if (isUsable) {
        m_shownButtonsXml = buttons;
    }
    if (a_locksScanner) {
        std::ignore = SendCommand(s_updateOcp, "resourceunlock"); // logs failures
    }
    return isShown;
}

// ---- Callbacks of the device library

void OsMonitorButtons::ConnectionChangeLaunchpad(void* a_text, void* /*a_record*/)
{
    const char* const text = static_cast<const char*>(a_text);
    auto* const buttons =
        static_cast<OsMonitorButtons*>(OsXmlGetObjectFromCallbackXml(text, "connectionchange"));
    if (buttons != nullptr && std::strstr(text, "<deviceonline>false</deviceonline>") != nullptr) {
        buttons->m_thread.SetEvent(1);
    }
}

void OsMonitorButtons::ButtonEventLaunchpad(void* a_text, void* a_record)
{
    const char* const text = static_cast<const char*>(a_text);
    if (auto* const buttons =
            static_cast<OsMonitorButtons*>(OsXmlGetObjectFromCallbackXml(text, "buttonevent"))) {
        buttons->ButtonEvent(text, static_cast<const OsUsbFind*>(a_record));
    }
}

void OsMonitorButtons::ButtonEvent(const std::string& a_event, const OsUsbFind* a_record)
{
    const std::string button = OsFindButtonXmlInFile(m_device.folder, a_event);
    if (button.empty()) {
        return;
    }
    const auto path = [&](const char* a_name) {
        std::string text = OsXmlReadElement(button, a_name);
        std::replace(text.begin(), text.end(), '\\', '/');
        return OsJsonCreateStringMember(a_name, text);
    };
    std::string source = OsXmlReadElement(button, "papersource");
    std::transform(source.begin(), source.end(), source.begin(), ::toupper);
    const std::string number = OsXmlReadElement(button, "buttonnumber");
    const std::string line = CreateEventLine(
        OsJsonCreateStringMember("username", GetLoggedInUser().name) + "," + path("owner") + "," +
        path("program") + "," + OsJsonCreateStringMember("PCID", OsComputerId()) + "," +
        OsJsonCreateStringMember("Source", source) + "," +
        OsJsonCreateStringMember("Event", number) + "," +
        OsJsonCreateStringMember("EventSeqNum", std::to_string(++m_eventCount)));
    if (a_record != nullptr && OsIsSafeFileName(a_record->folder)) {
        WriteEvent(a_record->folder, line);
    }
    if (m_runsPrograms && OsIsRunningInScannerService()) {
        std::ignore =
            OsStartButtonProgramOnce(OsButtonFilePath(m_device.folder), std::atoi(number.c_str()),
                                     line); // logs failures
    }
}
