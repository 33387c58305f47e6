// CDevDataXml: processes the tasks of DataEntry, with which programs manage the data about
// scanners.

#pragma once

#include <string>
#include <string_view>

#include "os/base/os_object.h"
#include "os/document/os_cosxmltask.h"
#include "os/document/os_xmlnode.h"

class CDatabase;
class CDev;

// Processes the tasks of DataEntry. They need neither a scanner nor an open driver.
class CDevDataXml {
public:
    CDevDataXml();
    ~CDevDataXml();
    // Processes a task. Returns true if the task has closed DataEntry, usually with
    // <interfaceclose>. a_driver is the device session of the open driver, or null if no driver is
    // open.
    bool Do(const char* a_task, CDev* a_driver);
    // Returns the reply to the last task, which is valid until the next call of Do. The reply is
    // empty if the command has none.
    const char* GetReply()
    {
        return m_reply.IsError(true) ? COsXmlTask::ReportStatusFail() : m_reply.GetTaskBuffer();
    }

private:
    struct Answer {
        Answer(const char* a_status, std::string a_xml = {})
            : status(a_status), xml(std::move(a_xml))
        {
        }
        bool IsSuccess() const
        {
            return status == nullptr || std::string_view(status) == "success";
        }

        const char* status; // null: there is no reply
        std::string xml;    // follows the status in the reply
    };
    struct Command {
        std::string_view name;
        Answer (CDevDataXml::*run)(const OsXmlNode& a_call);
        bool isBeside = false; // may be in a task in addition to another command
    };
    static const Command ms_commands[];

    void Reply(const Answer& a_answer);
    CDev* Device();

    Answer InterfaceOpen(const OsXmlNode& a_call);
    Answer InterfaceClose(const OsXmlNode& a_call);
    Answer Set(const OsXmlNode& a_call);
    Answer SetAccumulators(const OsXmlNode& a_call);
    // Defined in dev_cdevdataxmldebug.cpp.
    Answer DebugInquiry(const OsXmlNode& a_call);
    Answer DebugGet(const OsXmlNode& a_call);
    Answer DebugSet(const OsXmlNode& a_call);
    Answer ForceSet(const OsXmlNode& a_call);
    bool SetDebugOfAll(const OsXmlNode& a_debug) const;
    // Defined in dev_cdevdataxmlexport.cpp.
    Answer Export(const OsXmlNode& a_call);
    Answer ExportDevices(const OsXmlNode& a_call);
    Answer ExportProfiles(const OsXmlNode& a_call);
    Answer ExportLogs(const OsXmlNode& a_call);
    Answer ExportLogsProgress(const OsXmlNode& a_call);
    Answer Import(const OsXmlNode& a_call);
    // Defined in dev_cdevdataxmlhistory.cpp.
    Answer ExportHistories(const OsXmlNode& a_call);
    Answer ManageGet(const OsXmlNode& a_call);
    Answer ManageClear(const OsXmlNode& a_call);

    COsXmlTask m_reply{"CDevDataXml", 65536};
    int64_t m_replies = 0;
    int64_t m_task = 0;
    std::string m_caller;
    std::string m_user; // whose settings and profiles are used; empty: those of this process

    CDev* m_driver = nullptr;       // device session of the open driver, during a task
    OsPtr<CDatabase> m_ownDatabase; // used if no driver is open
    OsPtr<CDev> m_ownDevice;
};
