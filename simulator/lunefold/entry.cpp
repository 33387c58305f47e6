// The library of device events that lies beside the driver. It says what it was told.

#include <string>

#include "simulator/xml.h"

// A task in, its reply out; that holds until the thread's next task.
extern "C" __attribute__((visibility("default"))) const char* DeviceEvent(const char* a_task)
{
    static thread_local std::string s_reply;
    s_reply = "<task bytes='0' id='0' reply='0'>" + Tag("reportstatus", Tag("status", "success")) +
              Tag("reporttask", First(a_task).content) + "</task>";
    return s_reply.c_str();
}
