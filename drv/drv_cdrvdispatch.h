// CDrvDispatch: hands each element of a task to the command that it belongs to.

#pragma once

#include <vector>

#include "drv/drv_cdrvprocesscommands.h"

class CDrvDispatch {
public:
    explicit CDrvDispatch(const DrvParts& a_parts);

    // What the task's commands say; OS_STS_BADTASK for a text that is no XML.
    EOSSTS Process(const char* a_task);

private:
    OS_XML_HANDLER(CDrvDispatch, EnterTask);
    OS_XML_HANDLER(CDrvDispatch, UnknownElement);

    CDatabase& m_database;
    CDrvCommandFsm& m_fsm;
    std::vector<DrvCommandGroup> m_groups;
    COsXml m_xml;
};
