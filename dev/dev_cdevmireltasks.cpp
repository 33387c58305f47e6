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
static EDEVSTS ParseMirelStatus(std::string_view a_keyword)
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
    const auto* const found = std::ranges::find(words, a_keyword, &Word::word);
    if (found == std::end(words)) {
        OS_LOG_ERROR("unrecognized mirel status...<%.*s>", static_cast<int>(a_keyword.size()),
                     a_keyword.data());
        // Only the side effect of ParseStatus is needed: for some keywords, it records that the
        // imaging component may have carried out the task (DevUncertainResultDetector).
        std::ignore = CDispatch::ParseStatus(a_keyword);
        return DEV_STS_FAIL;
    }
    return found->status;
}

// Reads a reply and returns its status. Messages in the reply that are for the device library are
// stored in the database until they are sent.
EDEVSTS CDevMirel::Read(const std::string& a_reply)
{
    for (const char* const report : {"reportmessage", "reportsetupend"}) {
        for (OsXmlElementIterator each(a_reply, report); each.Next();) {
            m_database.SetData(std::string(each.Content()).c_str(), true);
        }
    }
    return ParseMirelStatus(OsXmlReply(a_reply).status);
}

EDEVSTS CDevMirel::SendCommand(EDBID_FIRMWARE a_device, const char* a_command,
                               const DevElementWriter& a_writeElements,
                               std::chrono::seconds a_timeout)
{
    if (!m_components[a_device].isPresent) {
        return DEV_STS_SUCCESS;
    }
    constexpr size_t size = 0x1000;
    COsXmlTask task(nullptr, size);
    DevWriteTask(&task, a_command, a_writeElements);
    const std::string reply =
        task.IsError(true) ? std::string() : MirEntry(a_device, &task, a_timeout);
    if (std::string_view(a_command) == "interfaceopen") {
        // The reply may contain an inquiry: what the imaging component supports.
        for (OsXmlElementIterator inquiry(reply, "reportinquiry"); inquiry.Next();) {
            std::ignore =
                m_database.Config().LoadReportInquiry(inquiry.Content(), true, true, a_device);
        }
    }
    const EDEVSTS status = reply.empty() ? DEV_STS_FAIL : Read(reply);
    if (status != DEV_STS_SUCCESS && status != DEV_STS_ENDOFMESSAGES) {
        OS_LOG_ERROR("Mirel %s failed...%d", a_command, status);
    }
    return status;
}

// ---- Interface and session

EDEVSTS CDevMirel::InterfaceOpen(EDBID_FIRMWARE a_device)
{
    // Makes Unload send <interfaceclose>, even if <interfaceopen> fails.
    m_components[a_device].isOpen = true;
    return SendCommand(a_device, "interfaceopen", [&](COsXmlTask& a_task) {
        DevAddElementIfNotEmpty(&a_task, "callername",
                                DevGetModelConfigString(m_database, "callername"));
        DevAddElementIfNotEmpty(&a_task, "versioncallername",
                                m_database.GetDbVersion()->GetVersionCaller());
        a_task.AddArgument("usesession", "true");
    });
}

static bool IsImageEndCommandEnabled()
{
    return COsCfg::GetLong(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCE_MIREL_USE_IMAGE_END, 1) != 0;
}

// Ends the imaging component's previous session first. A component keeps its session when the
// driver's session ends.
EDEVSTS CDevMirel::SessionBegin(EDBID_FIRMWARE a_device)
{
    Component& component = m_components[a_device];
    if (!component.isPresent) {
        return DEV_STS_SUCCESS;
    }
    SessionEnd(a_device);
    if (HasComponentFailed(a_device)) {
        Unload(a_device);
        const EDEVSTS status = Load(a_device);
        if (status != DEV_STS_SUCCESS || InterfaceOpen(a_device) != DEV_STS_SUCCESS) {
            Unload(a_device);
            return DEV_STS_FAIL;
        }
    }
    const char* const mode = m_database.Config().EnumGetFirst("eolmode");
    const DevUncertainResultDetector doubt;
    // Set hasSession before calling SendCommand. If memory runs out there, hasSession stays true,
    // and SessionEnd ends the session, which may have begun.
    component.hasSession = true;
    const EDEVSTS status = SendCommand(a_device, "sessionbegin", [&](COsXmlTask& a_task) {
        if (IsImageEndCommandEnabled()) {
            a_task.AddArgument("imageendmode", "true");
        }
        a_task.AddArgument("eolmode", OsStrOrDefault(mode, "none"));
        a_task.AddArgument("language", m_database.UseLanguage(false, a_device));
    });
    component.hasSession = status == DEV_STS_SUCCESS || doubt.HasOccurred();
    if (status != DEV_STS_SUCCESS) {
        return status;
    }
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "querysupport");
    const std::string reply = MirEntry(a_device, &task);
    if (const EDEVSTS result = Read(reply); result != DEV_STS_SUCCESS) {
        OS_LOG_ERROR("Mirel querysupport failed...%d", result);
        return result;
    }
    if (!m_database.Config().ProcessReportInquiryXml("mirel", reply, a_device)) {
        OS_LOG_SEVERE("SessionBegin: exiting, ConfigProcessReportInquiry failed...");
        return DEV_STS_FAIL;
    }
    return DEV_STS_SUCCESS;
}

// Doesn't send <scanend> and <resourceend>, because <sessionend> also ends the scan and releases
// the imaging component's lock.
void CDevMirel::SessionEnd(EDBID_FIRMWARE a_device)
{
    Component& component = m_components[a_device];
    component.isScanning = false;
    component.resource = DevStartedState::NO;
    if (std::exchange(component.hasSession, false)) {
        std::ignore = SendCommand(a_device, "sessionend"); // the session is over in any case
    }
}

EDEVSTS CDevMirel::ResourceBegin(EDBID_FIRMWARE a_device)
{
    Component& component = m_components[a_device];
    // If the imaging component has no session, or isn't running any more, begin a new session.
    if (component.isPresent && (!component.hasSession || HasComponentFailed(a_device))) {
        if (const EDEVSTS status = SessionBegin(a_device); status != DEV_STS_SUCCESS) {
            return status;
        }
    }
    if (component.resource == DevStartedState::YES) {
        return DEV_STS_SUCCESS;
    }
    ResourceEnd(a_device);
    const DevUncertainResultDetector doubt;
    component.resource = DevStartedState::UNSURE;
    const EDEVSTS status = SendCommand(a_device, "resourcebegin");
    component.resource = DevCheckIfOperationStarted(status, doubt);
    return status;
}

void CDevMirel::ResourceEnd(EDBID_FIRMWARE a_device)
{
    DevStartedState& resource = m_components[a_device].resource;
    if (resource != DevStartedState::NO) {
        resource = DevStartedState::UNSURE;
        std::ignore = SendCommand(a_device, "resourceend"); // the lock is released in any case
        resource = DevStartedState::NO;
    }
}

EDEVSTS CDevMirel::MessageRelay(EDBID_FIRMWARE a_device, const std::string& a_messages)
{
    m_database.SetData(nullptr, true); // deletes old messages before the reply is stored
    return SendCommand(a_device, "messagerelay", [&](COsXmlTask& a_task) {
        a_task.AddPassThrough(a_messages.c_str(), a_messages.size(), 0);
    });
}

// ---- Versions

// Queries the version of the imaging component. It is the first value in the component's report.
std::string CDevMirel::QueryVersion(EDBID_FIRMWARE a_device, const char* a_command)
{
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, a_command);
    const std::string reply = MirEntry(a_device, &task);
    OsXmlDocument document;
    if (document.Load(reply.data(), reply.size()) != OS_STS_SUCCESS || document.Root() == nullptr) {
        return {};
    }
    const OsXmlAtom* report = document.Root()->FirstChild();
    while (report != nullptr && document.Name(*report) == "reportstatus") {
        report = report->NextSibling();
    }
    const OsXmlAtom* const version = report == nullptr ? nullptr : report->FirstChild();
    return version == nullptr ? std::string() : std::string(document.Data(*version));
}

// Formats a version number. 6010203 becomes "6.1.2.3", and 6010200 becomes "6.1.2".
static std::string FormatVersion(int a_number)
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
    // Components before version 6.10 only support one mode of shared memory, which is set below.
    constexpr int first = 6'100'000;
    CDbVersion& versions = *m_database.GetDbVersion();
    for (const EDBID_FIRMWARE part : {DB_ID_FIRMWARE_ENUM_ADF, DB_ID_FIRMWARE_ENUM_FLATBED}) {
        if (!m_components[part].isPresent) {
            continue;
        }
        const bool isFeeder = part == DB_ID_FIRMWARE_ENUM_ADF;
        std::string version = QueryVersion(part, "getversion");
        if (version.find('.') == version.npos) {
            const int number = std::atoi(version.c_str());
            if (isFeeder && number < first && COsCfg::GetLong(OS_CFGTAG_FORCE_MEMORY_MAP, 0) == 0) {
                g_posmem->SetSharedMode(OS_SHAREDMODE_MAPFILEASNEEDED);
            }
            version = FormatVersion(number);
        }
        const std::string forUsers = QueryVersion(part, "getversionuser");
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

EDEVSTS CDevMirel::SetupBegin(EDBID_FIRMWARE a_device, bool a_isForScan)
{
    // If the imaging component has ended since the last scan, start it and lock it again. The front
    // end can keep the scanner locked for several scans, so CDev::ResourceBegin may not have been
    // called in between.
    if (const EDEVSTS status = ResourceBegin(a_device); status != DEV_STS_SUCCESS) {
        return status;
    }
    const char* const lamps = m_database.Config().EnumGetFirst("illumination", DB_CONFIGTARGET_ADF);
    return SendCommand(a_device, "setupbegin", [&](COsXmlTask& a_task) {
        a_task.StartCommand("adfinfo", 2);
        a_task.AddArgument("illumination", OsStrOrDefault(lamps));
        a_task.FinalizeCommand("adfinfo");
        a_task.AddArgument("setupscan", a_isForScan ? "true" : "false");
    });
}

EDEVSTS CDevMirel::SetupEnd(EDBID_FIRMWARE a_device, bool a_isCancelled)
{
    return SendCommand(a_device, "setupend", [&](COsXmlTask& a_task) {
        a_task.AddArgument("cancel", a_isCancelled ? "true" : "false");
    });
}

EDEVSTS CDevMirel::ScanBegin(EDBID_FIRMWARE a_device, int a_maxUnreleasedImages)
{
    Component& component = m_components[a_device];
    if (component.isScanning) {
        return DEV_STS_SUCCESS;
    }
    const std::string messages = m_database.GetData(false);
    const DevUncertainResultDetector doubt;
    // Set isScanning before calling SendCommand. If memory runs out there, isScanning stays true,
    // and ScanEnd ends the scan, which may have begun.
    component.isScanning = true;
    const EDEVSTS status = SendCommand(a_device, "scanbegin", [&](COsXmlTask& a_task) {
        a_task.AddArgument("imagebuffercount", a_maxUnreleasedImages);
        a_task.AddPassThrough(messages.c_str(), messages.size(), 0);
    });
    component.isScanning = status == DEV_STS_SUCCESS || doubt.HasOccurred();
    return status;
}

void CDevMirel::ScanEnd(EDBID_FIRMWARE a_device, bool a_isForced)
{
    if (m_components[a_device].isScanning.exchange(false) || a_isForced) {
        m_database.SetData(nullptr, true);
        std::ignore = SendCommand(a_device, "scanend"); // the scan is over in any case
    }
}

EDEVSTS CDevMirel::SendImageCommand(EDBID_FIRMWARE a_device, const char* a_command,
                                    const std::string& a_imageReport)
{
    const std::string image = OsXmlReadElement(a_imageReport, "reportimage");
    if (image.empty()) {
        OS_LOG_SEVERE("<reportimage> tags not found...");
        return DEV_STS_FAIL;
    }
    return SendCommand(
        a_device, a_command,
        [&](COsXmlTask& a_task) { a_task.AddPassThrough(image.c_str(), image.size(), 0); },
        ms_longTimeout);
}

EDEVSTS CDevMirel::SetInput(EDBID_FIRMWARE a_device, const std::string& a_imageReport)
{
    return SendImageCommand(a_device, "setinput", a_imageReport);
}

EDEVSTS CDevMirel::SetBaffle(EDBID_FIRMWARE a_device, const std::string& a_imageReport)
{
    return SendImageCommand(a_device, "setbaffle", a_imageReport);
}

EDEVSTS CDevMirel::SetToggle(EDBID_FIRMWARE a_device, const std::string& a_imageReport)
{
    const std::string camera = OsXmlReadElement(a_imageReport, "cameraid");
    return SendCommand(a_device, "settoggle", [&](COsXmlTask& a_task) {
        a_task.AddArgumentCheck("cameraid", camera.c_str());
    });
}

EDEVSTS CDevMirel::GetOutput(EDBID_FIRMWARE a_device, std::string* a_report)
{
    COsXmlTask task(nullptr, 0);
    DevWriteTask(&task, "getoutput");
    const std::string text = MirEntry(a_device, &task, ms_longTimeout);
    const OsXmlReply reply(text);
    a_report->assign(reply.body);
    return ParseMirelStatus(reply.status);
}

void CDevMirel::ImageEnd(EDBID_FIRMWARE a_device, const std::string& a_file)
{
    if (!a_file.empty() && IsImageEndCommandEnabled()) {
        // If this fails, the image is released when the scan ends.
        std::ignore = SendCommand(a_device, "imageend", [&](COsXmlTask& a_task) {
            a_task.AddArgumentSafe("imagefilename", a_file.c_str());
        });
    }
}
