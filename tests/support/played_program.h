// A program that shows people what the driver says, played by a test: the other end of a link.

#pragma once

#include <string>

#include "os/channel/os_cossocket.h"

class PlayedProgram {
public:
    // For a link whose program is "*": it waits for us at addresses of this process. The services
    // run. a_isStarted: in a process that a link has started, whose environment says them.
    explicit PlayedProgram(bool a_isStarted = false);
    ~PlayedProgram();
    PlayedProgram(const PlayedProgram&) = delete;
    PlayedProgram& operator=(const PlayedProgram&) = delete;

    bool Connect();                                  // waits for the link
    int Say(const std::string& a_elements);          // as a task; gives its number
    std::string Task(const std::string& a_elements); // the same, without saying it
    void Write(const std::string& a_text);           // as it is
    // The next task, but for news of the device. Empty: the link is over, or silent for long.
    std::string Hear();
    std::string HearUntil(const std::string& a_text); // the first task with that in it
    void Leave();

private:
    const bool m_isStarted;
    int m_number = 0;
    std::string m_heard; // the rest
    std::string m_inputPort;
    std::string m_outputPort;
    COsSocket m_input;
    COsSocket m_output;
};
