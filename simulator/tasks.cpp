#include "simulator/tasks.h"

#include <algorithm>

#include "simulator/handlers.h"

struct TaskRow {
    std::string_view task;
    Handler* handler;
    bool isForOffline = false; // also executed while the scanner is offline
};

static constexpr TaskRow s_tasks[] = {
    {"interfaceopen", InterfaceOpen},
    {"interfaceclose", InterfaceClose, true},
    {"resourcelock", ResourceLock},
    {"resourceunlock", ResourceUnlock, true},
    {"querysupport", QuerySupport},
    {"registercallback", RegisterCallback},
    {"setupbegin", SetupBegin},
    {"createcamera", CreateCamera},
    {"windowadd", WindowAdd},
    {"setwindoworder", SetWindowOrder},
    {"setupend", SetupEnd},
    {"scanbegin", ScanBegin},
    {"getoutput", GetOutput},
    {"imageend", ImageEnd, true},
    {"scanrequeststop", ScanRequestStop},
    {"scanend", ScanEnd, true},
    {"userinput", UserInput},
    {"getconfig", GetConfig},
    {"setconfig", SetConfig},
    {"stampconfig", SetConfig},
    {"getocpbutton", GetOcpButton},
    {"getlog", GetLog},
    {"getdebuglog", GetDebugLog},
    {"clearlog", ClearLog},
    {"eolreset", EolReset},
    {"calibratebegin", CalibrateBegin},
    {"calibraterun", CalibrateRun},
    {"calibrateend", CalibrateEnd},
    {"calibratereset", CalibrateReset},
    {"diagnosticbegin", DiagnosticBegin},
    {"diagnosticrun", DiagnosticRun},
    {"diagnosticend", DiagnosticEnd},
    {"passthroughtesselin", PassThrough},
};

// Commands that always have the same reply.
struct FixedReply {
    std::string_view task;
    std::string_view status;
    std::string_view reports;
};

static constexpr FixedReply s_fixedReplies[] = {
    {"getversionuser", "success",
     "<reportversionuser><versiontesselin>3.2.0</versiontesselin>"
     "<versionfirmware>1.4.2</versionfirmware><versionfirmwaretcm>1.1.0</versionfirmwaretcm>"
     "<versiondevice>3.2.0</versiondevice></reportversionuser>"},
    {"getcartridgedetected", "success",
     "<reportcartridgedetected><printer><value>preimagefront</value></printer>"
     "</reportcartridgedetected>"},
    {"getconsumablemeters", "success",
     "<reportconsumablemeters><feedroller>1200</feedroller>"
     "<separationroller>1200</separationroller></reportconsumablemeters>"},
    {"messagerelay", "endofmessages", ""},
};

template <class Table>
static auto Find(const Table& a_table, std::string_view a_task)
{
    const auto* row = std::find_if(std::begin(a_table), std::end(a_table),
                                   [&](const auto& each) { return each.task == a_task; });
    return row == std::end(a_table) ? nullptr : row;
}

Reply ExecuteDeviceCommand(Device* a_device, std::string_view a_command, std::string_view a_content)
{
    const TaskRow* task = Find(s_tasks, a_command);
    if (!a_device->isOnline) {
        if (task != nullptr && task->isForOffline) {
            task->handler(a_device, a_content);
        }
        return {"disconnected", {}};
    }
    if (task != nullptr) {
        return task->handler(a_device, a_content);
    }
    if (Reply colors; a_device->colors.ExecuteIfColorCommand(a_command, a_content, &colors)) {
        return colors;
    }
    const FixedReply* reply = Find(s_fixedReplies, a_command);
    return reply == nullptr ? Reply()
                            : Reply{std::string(reply->status), std::string(reply->reports)};
}
