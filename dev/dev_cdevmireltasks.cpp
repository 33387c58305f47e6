// Sends tasks to imaging components, and reads their replies.

#include <algorithm>
#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "db/model/db_cdbversion.h"
#include "db/model/db_cfgtags.h"
#include "dev/dev_cdevmirel.h"
#include "dev/dp_cdispatch.h"
#include "os/base/memory/os_cosmem.h"
#include "os/base/os_coslog.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlelement.h"

// Returns the status for a keyword in a reply. Imaging components use fewer keywords than device
// libraries.
static EDEVSTS StatusOf(std::string_view a_word)
{
    struct Word {
        std::string_view word;
        EDEVSTS status;
    };
    static constexpr Word words[] = {
        {"success", DEV_STS_SUCCESS},
        {"endofoutput", DEV_STS_ENDOFOUTPUT},
        {"nomemory", DEV_STS_LOWMEMORY},
        {"ecdocustomlearnfail", DEV_STS_ECDOCUSTOMLEARNFAIL},
        {"endofmessages", DEV_STS_ENDOFMESSAGES},
    };
    const auto* const found = std::ranges::find(words, a_word, &Word::word);
    if (found == std::end(words)) {
        OS_LOG_ERROR("unrecognized mirel status...<%.*s>", static_cast<int>(a_word.size()),
                     a_word.data());
        // If device libraries don't use this keyword either, this call records that the task may
        // have been carried out (DevDoubt).
        std::ignore = CDispatch::StatusOf(a_word);
        return DEV_STS_FAIL;
    }
    return found->status;
}

// Reads a reply and returns its status. Messages in the reply that are for the device library are
// stored in the database until they are sent.
EDEVSTS CDevMirel::Read(const std::string& a_reply)
{
    for (const char* const report : {"reportmessage", "reportsetupend"}) {
        for (OsXmlElements each(a_reply, report); each.Next();) {
            m_database.SetData(std::string(each.Content()).c_str(), true);
        }
    }
    return StatusOf(OsXmlReply(a_reply).status);
}

EDEVSTS CDevMirel::Do(EDBID_FIRMWARE a_part, const char* a_command, const DevElements& a_elements,
                      std::chrono::seconds a_patience)
{
    if (!m_components[a_part].isPresent) {
        return DEV_STS_SUCCESS;
    }
    constexpr size_t size = 0x1000;
    COsXmlTask task(nullptr, size);
    DevWriteTask(&task, a_command, a_elements);
    const EDEVSTS status =
        task.IsError(true) ? DEV_STS_FAIL : Read(MirEntry(a_part, &task, a_patience));
    if (status != DEV_STS_SUCCESS && status != DEV_STS_ENDOFMESSAGES) {
        OS_LOG_ERROR("Mirel %s failed...%d", a_command, status);
    }
    return status;
}

// ---- Interface and session

EDEVSTS CDevMirel::InterfaceOpen(EDBID_FIRMWARE a_part)
{
    m_components[a_part].isOpen = true; // so that Unload closes the interface even after a failure
    return Do(a_part, "interfaceopen", [&](COsXmlTask& a_task) {
        DevAddKnown(&a_task, "callername", DevTextOf(m_database, "callername"));
        DevAddKnown(&a_task, "versioncallername", m_database.GetDbVersion()->GetVersionCaller());
        a_task.AddArgument("usesession", "true");
    });
}

static bool UsesImageEnd()
{
    return COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_MIREL_USE_IMAGE_END, 1) != 0;
}

// Ends the component's previous session first. A component keeps its session when the driver's
// session ends. The component's inquiry is merged into the configuration in each session, which
// changes nothing after the first time.
EDEVSTS CDevMirel::SessionBegin(EDBID_FIRMWARE a_part)
{
    Component& component = m_components[a_part];
    if (!component.isPresent) {
        return DEV_STS_SUCCESS;
    }
    SessionEnd(a_part);
    if (IsLost(a_part)) {
        Unload(a_part);
        const EDEVSTS status = Load(a_part);
        if (status != DEV_STS_SUCCESS || InterfaceOpen(a_part) != DEV_STS_SUCCESS) {
            Unload(a_part);
            return DEV_STS_FAIL;
        }
    }
    const char* const mode = m_database.Config().EnumGetFirst("eolmode");
    const DevDoubt doubt;
    // hasSession stays true if memory runs out in Do. SessionEnd then ends the session, which may
    // have begun.
    component.hasSession = true;
    const EDEVSTS status = Do(a_part, "sessionbegin", [&](COsXmlTask& a_task) {
        if (UsesImageEnd()) {
            a_task.AddArgument("imageendmode", "true");
        }
        a_task.AddArgument("eolmode", OsStrOr(mode, "none"));
        a_task.AddArgument("language", m_database.UseLanguage(false, a_part));
    });
    component.hasSession = status == DEV_STS_SUCCESS || doubt.HasBeen();
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "querysupport");
    const std::string reply = MirEntry(a_part, &task);
    if (const EDEVSTS result = Read(reply); result != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Mirel querysupport failed...%d", result);
        return result;
    }
    if (!m_database.Config().ProcessReportInquiryXml("mirel", reply, a_part)) {
        OS_LOG_SEVERE("SessionBegin: exiting, ConfigProcessReportInquiry failed...");
        return DEV_STS_FAIL;
    }
    return DEV_STS_SUCCESS;
}

// When a session ends, the component also ends its scan and releases its lock.
void CDevMirel::SessionEnd(EDBID_FIRMWARE a_part)
{
    Component& component = m_components[a_part];
    component.isScanning = false;
    component.resource = DevHeld::NO;
    if (std::exchange(component.hasSession, false)) {
        std::ignore = Do(a_part, "sessionend"); // the session is over in any case
    }
}

EDEVSTS CDevMirel::ResourceBegin(EDBID_FIRMWARE a_part)
{
    Component& component = m_components[a_part];
    // If the component has no session, or isn't running any more, begin a new session.
    if (component.isPresent && (!component.hasSession || IsLost(a_part))) {
        if (const EDEVSTS status = SessionBegin(a_part); status != DEV_STS_SUCCESS) {
            return status;
        }
    }
    if (component.resource == DevHeld::YES) {
        return DEV_STS_SUCCESS;
    }
    ResourceEnd(a_part);
    const DevDoubt doubt;
    component.resource = DevHeld::UNSURE;
    const EDEVSTS status = Do(a_part, "resourcebegin");
    component.resource = DevIsHeld(status, doubt);
    return status;
}

void CDevMirel::ResourceEnd(EDBID_FIRMWARE a_part)
{
    DevHeld& resource = m_components[a_part].resource;
    if (resource != DevHeld::NO) {
        resource = DevHeld::UNSURE;
        std::ignore = Do(a_part, "resourceend"); // the lock is released in any case
        resource = DevHeld::NO;
    }
}

EDEVSTS CDevMirel::MessageRelay(EDBID_FIRMWARE a_part, const std::string& a_messages)
{
    m_database.SetData(nullptr, true); // deletes old messages before the reply is stored
    return Do(a_part, "messagerelay", [&](COsXmlTask& a_task) {
        a_task.AddPassThrough(a_messages.c_str(), a_messages.size(), 0);
    });
}

// ---- Versions

// Queries the version of the component. It is the first value in the component's report.
std::string CDevMirel::AskVersion(EDBID_FIRMWARE a_part, const char* a_command)
{
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, a_command);
    const std::string reply = MirEntry(a_part, &task);
    OsXmlDocument document;
    if (document.Load(reply.data(), reply.size()) != OS_STS_SUCCESS || document.Root() == nullptr) {
        return {};
    }
    const OsXmlAtom* report = document.Root()->FirstChild();
    while (report != nullptr && document.Name(*report) == "reportstatus") {
        report = report->Sibling();
    }
    const OsXmlAtom* const version = report == nullptr ? nullptr : report->FirstChild();
    return version == nullptr ? std::string() : std::string(document.Data(*version));
}

// Formats a version number. 6010203 becomes "6.1.2.3", and 6010200 becomes "6.1.2".
static std::string VersionText(int a_number)
{
    std::string text =
        std::to_string(a_number / 1'000'000) + "." + std::to_string(a_number % 1'000'000 / 10'000);
    const int third = a_number % 10'000 / 100;
    const int last = a_number % 100;
    text += third != 0 || last != 0 ? "." + std::to_string(third) : "";
    return text + (last != 0 ? "." + std::to_string(last) : "");
}

void CDevMirel::GetVersion()
{
    constexpr int first = 6'100'000; // first version that supports all modes of shared memory
    CDbVersion& versions = *m_database.GetDbVersion();
    for (const EDBID_FIRMWARE part : {DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED}) {
        if (!m_components[part].isPresent) {
            continue;
        }
        const bool isFeeder = part == DB_ID_FIRMWARE_ENUM_ADF;
        std::string version = AskVersion(part, "getversion");
        if (version.find('.') == version.npos) {
            const int number = std::atoi(version.c_str());
            if (isFeeder && number < first && COsCfg::GetLong(OS_CFGTAG_FORCE_MEMORY_MAP, 0) == 0) {
                g_posmem->SetSharedMode(OS_SHAREDMODE_MAPFILEASNEEDED);
            }
            version = VersionText(number);
        }
        const std::string forUsers = AskVersion(part, "getversionuser");
        const char* const shown = forUsers.empty() ? version.c_str() : forUsers.c_str();
        if (isFeeder) {
            versions.SetVersionNumberMirelAdf(version.c_str());
            versions.SetVersionMirelAdf(shown);
        } else {
            versions.SetVersionNumberMirelFlatbed(version.c_str());
            versions.SetVersionMirelFlatbed(shown);
        }
    }
}

// ---- Scans

EDEVSTS CDevMirel::SetupBegin(EDBID_FIRMWARE a_part, bool a_isForScan)
{
    // If the component has ended since the last scan, start it and lock it again. The front end can
    // keep the scanner locked for several scans, so CDev::ResourceBegin may not have been called in
    // between.
    if (const EDEVSTS status = ResourceBegin(a_part); status != DEV_STS_SUCCESS) {
        return status;
    }
    const char* const lamps = m_database.Config().EnumGetFirst("illumination", DB_CONFIGTARGET_ADF);
    return Do(a_part, "setupbegin", [&](COsXmlTask& a_task) {
        a_task.StartCommand("adfinfo", 2);
        a_task.AddArgument("illumination", OsStrOr(lamps));
        a_task.FinalizeCommand("adfinfo");
        a_task.AddArgument("setupscan", a_isForScan ? "true" : "false");
    });
}

EDEVSTS CDevMirel::SetupEnd(EDBID_FIRMWARE a_part, bool a_isCancelled)
{
    return Do(a_part, "setupend", [&](COsXmlTask& a_task) {
        a_task.AddArgument("cancel", a_isCancelled ? "true" : "false");
    });
}

EDEVSTS CDevMirel::ScanBegin(EDBID_FIRMWARE a_part, int a_images)
{
    Component& component = m_components[a_part];
    if (component.isScanning) {
        return DEV_STS_SUCCESS;
    }
    const std::string messages = m_database.GetData(false);
    const DevDoubt doubt;
    // isScanning stays true if memory runs out in Do. ScanEnd then ends the scan, which may have
    // begun.
    component.isScanning = true;
    const EDEVSTS status = Do(a_part, "scanbegin", [&](COsXmlTask& a_task) {
        a_task.AddArgument("imagebuffercount", a_images);
        a_task.AddPassThrough(messages.c_str(), messages.size(), 0);
    });
    component.isScanning = status == DEV_STS_SUCCESS || doubt.HasBeen();
    return status;
}

void CDevMirel::ScanEnd(EDBID_FIRMWARE a_part, bool a_isForced)
{
    if (m_components[a_part].isScanning.exchange(false) || a_isForced) {
        m_database.SetData(nullptr, true);
        std::ignore = Do(a_part, "scanend"); // the scan is over in any case
    }
}

EDEVSTS CDevMirel::DoWithImage(EDBID_FIRMWARE a_part, const char* a_command,
                               const std::string& a_report)
{
    const std::string image = OsXmlElement(a_report, "reportimage");
    if (image.empty()) {
        OS_LOG_SEVERE("<reportimage> tags not found...");
        return DEV_STS_FAIL;
    }
    return Do(
        a_part, a_command,
        [&](COsXmlTask& a_task) { a_task.AddPassThrough(image.c_str(), image.size(), 0); },
        ms_forImages);
}

EDEVSTS CDevMirel::SetInput(EDBID_FIRMWARE a_part, const std::string& a_report)
{
    return DoWithImage(a_part, "setinput", a_report);
}

EDEVSTS CDevMirel::SetBaffle(EDBID_FIRMWARE a_part, const std::string& a_report)
{
    return DoWithImage(a_part, "setbaffle", a_report);
}

EDEVSTS CDevMirel::SetToggle(EDBID_FIRMWARE a_part, const std::string& a_report)
{
    const std::string camera = OsXmlElement(a_report, "cameraid");
    return Do(a_part, "settoggle",
              [&](COsXmlTask& a_task) { a_task.AddArgumentCheck("cameraid", camera.c_str()); });
}

EDEVSTS CDevMirel::GetOutput(EDBID_FIRMWARE a_part, std::string* a_report)
{
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "getoutput");
    const std::string text = MirEntry(a_part, &task, ms_forImages);
    const OsXmlReply reply(text);
    a_report->assign(reply.body);
    return StatusOf(reply.status);
}

void CDevMirel::ImageEnd(EDBID_FIRMWARE a_part, const std::string& a_file)
{
    if (!a_file.empty() && UsesImageEnd()) {
        // If this fails, the image is released when the scan ends.
        std::ignore = Do(a_part, "imageend", [&](COsXmlTask& a_task) {
            a_task.AddArgumentSafe("imagefilename", a_file.c_str());
        });
    }
}
