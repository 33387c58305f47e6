// PlayedProgram: plays the settings window or the assistant, which exchange tasks with the driver.

#pragma once

#include <string>

#include "os/channel/os_cossocket.h"

class PlayedProgram {
public:
    // Create the object while the OS services run. If a_isStarted is false, the driver must use "*"
    // as the path of the program. The driver then starts no program, but waits until this object
    // connects. If a_isStarted is true, the driver has started this process, and its environment
    // contains the addresses for the connection.
    explicit PlayedProgram(bool a_isStarted = false);
    ~PlayedProgram();
    PlayedProgram(const PlayedProgram&) = delete;
    PlayedProgram& operator=(const PlayedProgram&) = delete;

    bool Connect();                                  // waits until the driver accepts
    int Say(const std::string& a_elements);          // sends a task and returns its number
    std::string Task(const std::string& a_elements); // builds the task without sending it
    void Write(const std::string& a_text);           // sends a_text unchanged
    // Returns the next task from the driver, but skips reports of the device status. Returns an
    // empty string if the connection is closed, or if no task arrives within 10 seconds.
    std::string Hear();
    std::string HearUntil(const std::string& a_text); // the next task with a_text in it
    void Leave();

private:
    const bool m_isStarted;
    int m_number = 0;
    std::string m_heard; // received, but not yet returned
    std::string m_inputPort;
    std::string m_outputPort;
    COsSocket m_input;
    COsSocket m_output;
};
