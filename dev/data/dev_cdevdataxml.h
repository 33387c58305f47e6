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

// Processes the tasks that programs send to the exported function DataEntry. These tasks need
// neither a scanner nor an open driver.
class CDevDataXml {
public:
    CDevDataXml();
    ~CDevDataXml();
    // Processes a task. Returns true if the next task must be <interfaceopen>, for example after
    // <interfaceclose>. a_deviceSession is the device session of the open driver, or null if no
    // driver is open.
    bool ProcessTaskAndCheckIfClosing(const char* a_task, CDev* a_deviceSession);
    // Returns the reply to the last task, or an empty string if this task has no reply. The string
    // is valid until the next call of ProcessTaskAndCheckIfClosing.
    const char* GetReply()
    {
        return m_reply.IsError(true) ? COsXmlTask::ReportStatusFail() : m_reply.GetTaskBuffer();
    }

private:
    struct CommandResult {
        CommandResult(const char* a_status, std::string a_xml = {})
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
        CommandResult (CDevDataXml::*run)(const OsXmlNode& a_command);
        bool isAdditional = false; // may be in a task in addition to another command
    };
    static const Command ms_commands[];

    void WriteReply(const CommandResult& a_result);
    CDev* GetDeviceSession();

    CommandResult InterfaceOpen(const OsXmlNode& a_command);
    CommandResult InterfaceClose(const OsXmlNode& a_command);
    CommandResult Set(const OsXmlNode& a_command);
    CommandResult SetAccumulators(const OsXmlNode& a_command);

    // ---- Defined in dev_cdevdataxmldebug.cpp

    CommandResult ReportPossibleDebugSettings(const OsXmlNode& a_command);
    CommandResult ReportDebugSettings(const OsXmlNode& a_command);
    CommandResult ChangeDebugSettings(const OsXmlNode& a_command);
    CommandResult ChangeIniKeyOfProgram(const OsXmlNode& a_command);
    bool StoreDebugSettings(const OsXmlNode& a_debugElement) const;

    // ---- Defined in dev_cdevdataxmlexport.cpp

    CommandResult Export(const OsXmlNode& a_command);
    CommandResult ExportDeviceList(const OsXmlNode& a_command);
    CommandResult ExportProfiles(const OsXmlNode& a_command);
    CommandResult ExportLogs(const OsXmlNode& a_command);
    CommandResult BeginQueryOrCancelLogExport(const OsXmlNode& a_command);
    CommandResult Import(const OsXmlNode& a_command);

    // ---- Defined in dev_cdevdataxmlhistory.cpp

    CommandResult ExportHistories(const OsXmlNode& a_command);
    CommandResult ReportHistory(const OsXmlNode& a_command);
    CommandResult DeleteHistory(const OsXmlNode& a_command);

    COsXmlTask m_reply{"CDevDataXml", 65536};
    int64_t m_replyCount = 0;
    int64_t m_taskId = 0;
    std::string m_callerName;
    std::string m_userName; // whose settings and profiles are used; empty: those of this process

    CDev* m_deviceSession = nullptr; // device session of the open driver, during a task
    OsPtr<CDatabase> m_ownDatabase;  // used if no driver is open
    OsPtr<CDev> m_ownSession;
};
