// The simulated library for device events, which is in the same folder as the driver. Each reply
// contains the task.

#include <string>

#include "simulator/xml.h"

// Returns the reply to a task. The reply is valid until the next task of the same thread.
extern "C" __attribute__((visibility("default"))) const char* DeviceEvent(const char* a_task)
{
    static thread_local std::string s_reply;
    s_reply = "<task bytes='0' id='0' reply='0'>" +
              CreateElement("reportstatus", CreateElement("status", "success")) +
              CreateElement("reporttask", ParseFirstElement(a_task).content) + "</task>";
    return s_reply.c_str();
}
