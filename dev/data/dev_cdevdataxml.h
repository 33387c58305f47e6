// CDevDataXml: the tasks of front ends that keep scanners' data.

#pragma once

#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltask.h"

// They need no scanner and no driver.
class CDevDataXml {
public:
    // True ends the front end's session. The reply is empty where the command has none.
    bool Do(const char* a_task);
    const char* GetReply()
    {
        return m_reply.IsError(true) ? COsXmlTask::ReportStatusFail() : m_reply.GetTaskBuffer();
    }

private:
    // A command, and what its elements say.
    class Call {
    public:
        Call(const OsXmlDocument& a_document, const OsXmlAtom& a_command)
            : m_document(a_document), m_command(a_command)
        {
        }
        bool Has(std::string_view a_element) const { return Find(a_element) != nullptr; }
        std::string operator[](std::string_view a_element) const; // empty when it is missing
        Call At(std::string_view a_element) const;                // itself when it is missing

    private:
        const OsXmlAtom* Find(std::string_view a_element) const;

        const OsXmlDocument& m_document;
        const OsXmlAtom& m_command;
    };
    struct Command {
        const char* name;
        const char* (CDevDataXml::*run)(const Call& a_call); // gives the status in the reply
    };
    static const Command ms_commands[];

    void Reply(const char* a_status, bool a_isOpening);

    const char* InterfaceOpen(const Call& a_call);
    const char* InterfaceClose(const Call&) { return "success"; }
    const char* SetAccumulators(const Call& a_call);
    // dev_cdevdataxmlhistory.cpp
    const char* Export(const Call& a_call);
    const char* ManageGet(const Call& a_call);
    const char* ManageClear(const Call& a_call);

    COsXmlTask m_reply{"CDevDataXml", 65536};
    int64_t m_replies = 0;
    int64_t m_task = 0;
};
