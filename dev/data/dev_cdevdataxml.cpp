// One command of a front end that keeps scanners' data, and its reply.

#include "dev/data/dev_cdevdataxml.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "dev/data/dev_cdevdatacounts.h"
#include "os/base/os_coslog.h"
#include "os/config/os_coscfg.h"

constexpr CDevDataXml::Command CDevDataXml::ms_commands[] = {
    {"interfaceopen", &CDevDataXml::InterfaceOpen},
    {"interfaceclose", &CDevDataXml::InterfaceClose},
    {"setaccumulators", &CDevDataXml::SetAccumulators},
    {"export", &CDevDataXml::Export},
    {"manageget", &CDevDataXml::ManageGet},
    {"manageclear", &CDevDataXml::ManageClear},
};

bool CDevDataXml::Do(const char* a_task)
{
    ++m_replies;
    m_task = COsXmlTask::GetTaskId(a_task);
    OsXmlDocument document;
    const bool isTask = document.Load(a_task, std::strlen(a_task)) == OS_STS_SUCCESS &&
                        document.Root() != nullptr && document.Root()->FirstChild() != nullptr;
    if (!isTask) {
        OS_LOG_ERROR("DispatchLoadAndDispatch failed...");
        Reply("fail", false);
        return false;
    }
    const OsXmlAtom& command = *document.Root()->FirstChild();
    const std::string_view name = document.Name(command);
    if (name == "set") {
        m_reply.Clear(); // as ever
        return false;
    }
    const Command* const row = std::ranges::find(ms_commands, name, &Command::name);
    const bool isKnown = row != std::end(ms_commands);
    const char* const status = isKnown ? (this->*row->run)(Call(document, command)) : "fail";
    Reply(status, name == "interfaceopen");
    if (command.Sibling() != nullptr) {
        OS_LOG_SEVERE("Detected attempt to run multiple commands in the same task...");
        return name == "interfaceopen" || name == "interfaceclose";
    }
    return name == "interfaceclose";
}

void CDevDataXml::Reply(const char* a_status, bool a_isOpening)
{
    m_reply.StartTask(m_replies, m_task, a_status);
    if (a_isOpening) {
        m_reply.StartCommand("reportversionuser", 1);
        m_reply.AddArgument("versiondriver", g_poscfg->GetVersion());
        m_reply.AddArgument("versiondriversimple", "11.14");
        m_reply.FinalizeCommand("reportversionuser");
        m_reply.StartCommand("reportinquiry", 1);
        m_reply.StartCommand("supported", 2);
        m_reply.AddArgument("id", "qnlogprogress");
        m_reply.AddArgument("id", "devicebusy");
        m_reply.FinalizeCommand("supported");
        m_reply.FinalizeCommand("reportinquiry");
    }
    m_reply.FinalizeTask();
}

// ---- What a command says

const OsXmlAtom* CDevDataXml::Call::Find(std::string_view a_element) const
{
    const OsXmlAtom* element = m_command.FirstChild();
    while (element != nullptr && m_document.Name(*element) != a_element) {
        element = element->Sibling();
    }
    return element;
}

std::string CDevDataXml::Call::operator[](std::string_view a_element) const
{
    const OsXmlAtom* const element = Find(a_element);
    return element == nullptr ? std::string() : std::string(m_document.Data(*element));
}

CDevDataXml::Call CDevDataXml::Call::At(std::string_view a_element) const
{
    const OsXmlAtom* const element = Find(a_element);
    return {m_document, element == nullptr ? m_command : *element};
}

// ---- Commands

const char* CDevDataXml::InterfaceOpen(const Call& a_call)
{
    DevDataFolder folder; // whoever works there will answer other tasks as late
    if (folder.Open(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), "") != OS_STS_SUCCESS) {
        return "busy";
    }
    return a_call.Has("debug") ? "fail" : "success"; // nobody would follow such settings
}

const char* CDevDataXml::SetAccumulators(const Call& a_call)
{
    const Call counts = a_call.At("accumulators");
    const auto count = [&counts](const char* a_name) {
        return counts.Has(a_name) ? std::optional(static_cast<int32_t>(
                                        std::strtol(counts[a_name].c_str(), nullptr, 10)))
                                  : std::nullopt;
    };
    const DevAccumulators accumulators{count("multifeedcount"), count("paperjamcount"),
                                       count("othererrorcount")};
    if (!accumulators.multifeeds && !accumulators.paperJams && !accumulators.otherErrors) {
        return "success";
    }
    const std::string number = a_call["serialnumber"];
    DevDataFolder folder;
    if (folder.Open(COsCfg::GetText(OS_CFGTAG_MODEL_DIRECTORY_REAL), number) != OS_STS_SUCCESS ||
        DevSetAccumulators(folder, accumulators, false) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Failed to set the accumulators...<%s>", number.c_str());
        return "fail";
    }
    return "success";
}
