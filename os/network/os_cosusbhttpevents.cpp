// The event thread: writes the scanner's events to a file for other programs, and starts the
// programs of buttons that were pressed.

#include <algorithm>
#include <cstdlib>
#include <strings.h>

#include "os/base/os_costime.h"
#include "os/config/os_coscfg.h"
#include "os/device/os_devicelistfile.h"
#include "os/device/os_monitorbuttonfile.h"
#include "os/device/os_monitorbuttonprogram.h"
#include "os/document/os_jsontext.h"
#include "os/document/os_jsontree.h"
#include "os/document/os_xmlelement.h"
#include "os/network/os_cosusbhttpimpl.h"

// The maximum length of the queue, which normally contains at most one event.
static constexpr size_t s_maxQueuedEvents = 100;

void COsUsbHttpImpl::QueueEvent(const std::string& a_eventJson)
{
    {
        const OsGuard guard(m_lock);
        if (m_queuedEvents.size() == s_maxQueuedEvents) {
            OS_LOG_ERROR("Add...<%s>", a_eventJson.c_str());
            return;
        }
        m_queuedEvents.push_back(a_eventJson);
    }
    m_eventThread.SetEvent(1);
}

void COsUsbHttpImpl::RunEventHandlerThread()
{
    while (m_eventThread.GetCommand() == OS_THREADCMD_RUN) {
        std::string event;
        {
            const OsGuard guard(m_lock);
            if (!m_queuedEvents.empty()) {
                event = std::move(m_queuedEvents.front());
                m_queuedEvents.pop_front();
            }
        }
        if (event.empty()) {
            m_eventThread.Rest(-1);
        } else {
            WriteEventAndStartButtonProgram(event);
        }
    }
}

// Returns the event as a line of JSON for other programs: first the data of this computer, then the
// data that the scanner has sent. From the scanner's data, omits members whose names this
// computer's data uses, such as "program". Otherwise the scanner could choose which program a
// button starts.
static std::string CreateEventLine(const OsJsonProperty& a_event, const std::string& a_user,
                                   const std::string& a_button)
{
    std::string program = OsXmlReadElement(a_button, "program");
    std::string owner = OsXmlReadElement(a_button, "owner");
    std::ranges::replace(program, '\\', '/');
    std::ranges::replace(owner, '\\', '/');
    const struct {
        const char* name;
        std::string value;
        bool isAlways;
    } ours[] = {
        {"timestamp", std::to_string(COsTime::GetTimeStamp()), true},
        {"username", a_user, true},
        {"owner", owner, false},
        {"program", program, false},
    };
    std::string line;
    for (const auto& member : ours) {
        if (member.isAlways || !member.value.empty()) {
            line +=
                (line.empty() ? "{" : ",") + OsJsonCreateStringMember(member.name, member.value);
        }
    }
    for (const OsJsonProperty* member = a_event.child; member != nullptr; member = member->next) {
        const std::string name(member->Name());
        const bool isOurs = std::ranges::any_of(ours, [&](const auto& a_member) {
            return strcasecmp(a_member.name, name.c_str()) == 0;
        });
        if (!isOurs) {
            line.append(",").append(member->name).append(":").append(member->value);
        }
    }
    return line + "}";
}

void COsUsbHttpImpl::WriteEventAndStartButtonProgram(const std::string& a_eventJson)
{
    OsJsonTree event;
    uint64_t position = 0;
    if (!event.Load(a_eventJson.c_str(), &position) || event.Root()->type != OS_JSON_OBJECT) {
        // The event isn't a JSON object, so other programs couldn't read it.
        return;
    }
    int number = 0;
    for (const OsJsonProperty* member = event.Root()->child; member; member = member->next) {
        if (member->Name() == "Event") {
            number = std::atoi(std::string(member->Value()).c_str());
        }
    }
    const std::string buttonFile = GetModelFilePath("filters", ".buttons");
    std::string buttons;
    std::string button;
    if (number != 0 && OsReadTextFile(buttonFile, 3000, &buttons) == OS_STS_SUCCESS) {
        button = OsFindButtonXml(buttons, number);
    }
    const std::string file = GetModelFilePath("lists", ".events");
    const std::string line = CreateEventLine(*event.Root(), GetLoggedInUserName(), button);
    std::ignore = OsReplaceTextFile(file, line); // logs its errors
    if (!button.empty() && OsIsRunningInScannerService() &&
        !OsStartButtonProgramOnce(buttonFile, number, line)) {
        OS_LOG_ERROR("COsMonitorCache::Spawn failed...<%s>", button.c_str());
    }
    OS_LOG_DEBUG("event>>> COsMonitorCache::ButtonEvent: <%s> <%s>", file.c_str(), line.c_str());
}
