// CDrvProcessCommands: what the driver's commands have in common. Each group of them is one file.

#pragma once

#include <functional>
#include <string>

#include "db/model/db_types.h"
#include "os/base/os_object.h"
#include "os/document/os_cosxml.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvCommandFsm;
class CDrvGui;
class CDrvReports;
class COsXmlTask;

// What commands work with.
struct DrvParts {
    CDriver& driver;
    CDatabase& database;
    CDev& device;
    CDrvGui& gui;
    CDrvCommandFsm& fsm;
};

// A handler that gives another result than success ends its task. Above all it decides whether the
// command leads the driver to another state: one that answers "fail" and succeeds does.
class CDrvProcessCommands {
public:
    explicit CDrvProcessCommands(const DrvParts& a_parts)
        : m_driver(a_parts.driver), m_database(a_parts.database), m_device(a_parts.device),
          m_gui(a_parts.gui), m_fsm(a_parts.fsm)
    {
    }
    virtual ~CDrvProcessCommands() = default;
    CDrvProcessCommands(const CDrvProcessCommands&) = delete;
    CDrvProcessCommands& operator=(const CDrvProcessCommands&) = delete;

    // After a task that has failed: nothing stays half done.
    virtual void Undo() {}

    static const char* GetLexiconStatusFromEdbsts(EDBSTS a_status);

protected:
    // The reply to the task; the last one that is written counts.
    void Answer(const char* a_status);
    // What a_fill writes stands in an element of that name, behind the status.
    void Answer(const char* a_report, const std::function<void(COsXmlTask&)>& a_fill);
    // What a_fill writes stands behind the status; "badvalue" when it gives false.
    void AnswerReports(const char* a_status, const std::function<bool(CDrvReports&)>& a_fill);

    CDriver& m_driver;
    CDatabase& m_database;
    CDev& m_device;
    CDrvGui& m_gui;
    CDrvCommandFsm& m_fsm;
};

// The elements of a group's commands, and whom their handlers belong to.
struct DrvCommandGroup {
    OsPtr<CDrvProcessCommands> object;
    const char* name; // of the object in the elements
    std::string className;
    void* handlers;
    std::string elements;
};
template <class T>
DrvCommandGroup DrvMakeGroup(const char* a_name, std::string a_elements, const DrvParts& a_parts)
{
    OsPtr<T> object = OS_NEED(T, a_parts);
    T* const handlers = object.get();
    return {std::move(object), a_name, std::string(OsClassName<T>()), handlers,
            std::move(a_elements)};
}

DrvCommandGroup DrvOpenCommandGroup(const DrvParts& a_parts);
DrvCommandGroup DrvSessionCommandGroup(const DrvParts& a_parts);
DrvCommandGroup DrvScanCommandGroup(const DrvParts& a_parts);
DrvCommandGroup DrvGetCommandGroup(const DrvParts& a_parts);
DrvCommandGroup DrvSetCommandGroup(const DrvParts& a_parts);
