// FakeUiProgram: plays the settings window or the assistant, which exchange tasks with the
// driver.

#pragma once

#include <string>

#include "os/channel/os_cossocket.h"

class FakeUiProgram {
public:
    // Create the object while the OS services run.
    //
    // Use a_isStartedByDriver = true if the driver has started this process as the program.
    // Otherwise, the driver must use "*" as the path of the program. The driver then waits until
    // this object connects.
    explicit FakeUiProgram(bool a_isStartedByDriver = false);
    ~FakeUiProgram();
    FakeUiProgram(const FakeUiProgram&) = delete;
    FakeUiProgram& operator=(const FakeUiProgram&) = delete;

    bool Connect();                                        // waits until the driver accepts
    int SendTask(const std::string& a_commands);           // sends a task and returns its number
    std::string CreateTask(const std::string& a_commands); // builds the task without sending it
    void Write(const std::string& a_text);                 // sends a_text unchanged
    // Returns the next task from the driver, but skips reports of the device status. Returns an
    // empty string if the connection is closed, or if no task arrives within 10 seconds.
    std::string ReceiveTask();
    std::string ReceiveTaskContaining(const std::string& a_text); // the next task with a_text in it
    void CloseConnections();

private:
    const bool m_isStartedByDriver;
    int m_lastTaskId = 0;
    std::string m_received; // received, but not yet returned
    std::string m_inputPort;
    std::string m_outputPort;
    COsSocket m_input;
    COsSocket m_output;
};
