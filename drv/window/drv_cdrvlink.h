// CDrvLink: the talk with a program that shows people what the driver has to say, and tells what
// they want. The settings window and the assistant at the scanner each have one.

#pragma once

#include <string>
#include <vector>

#include "os/base/os_object.h"
#include "os/document/os_xmlnode.h"

class CDrvLinkImpl;

// As the log and the operating system have them; they differ between the two programs.
struct DrvLinkNames {
    const char* program;    // "GUI"
    const char* toProgram;  // "DRV2GUI": the channel, and what goes through it
    const char* toDriver;   // "GUI2DRV"
    const char* toPrefix;   // "drv2g>>>", before lines about that channel
    const char* fromPrefix; // "g2drv>>>"
    // Of the threads.
    const char* start;
    const char* writer;
    const char* reader;
    const char* dispatcher;
};

struct DrvLinkProgram {
    std::string path; // one that begins with "*" is started by somebody else
    std::vector<std::string> arguments;
    std::vector<std::string> environment; // "NAME=value", beside our own
};

// What a program has said. Several commands may stand in it.
struct DrvLinkTask {
    int64_t id = 0; // a reply names it
    OsXmlNode task;
};

// Whose link it is. Nothing is called before Start, nor after Stop has returned.
class DrvLinkOwner {
public:
    virtual ~DrvLinkOwner() = default;

    // On the thread that reads, as soon as it has come: for what must get through while another
    // command runs. It never waits, and takes no lock that others hold for long. False: in turn.
    virtual bool DoAtOnce(const DrvLinkTask&) { return false; }
    // One after the other, in the order in which they came.
    virtual void Do(const DrvLinkTask& a_task) = 0;

    virtual void Connected() {} // on the thread of Do, before the first task
    // On any thread, once for each Start: nobody answers any more. Be it that Stop was called, that
    // the program went, or that there never was one.
    virtual void Ended() {}
    // What is said when nothing else was for a while; empty: nothing.
    virtual std::string GetNews() { return {}; }
    virtual unsigned GetNewsPause() { return 7'000; } // in milliseconds
};

// Any thread may call it, but only the owner's starts and stops it; its own threads never do.
class CDrvLink {
public:
    CDrvLink(DrvLinkOwner& a_owner, const DrvLinkNames& a_names);
    ~CDrvLink(); // stops

    // Returns at once; the program is started meanwhile. False: there is no thread for that.
    bool Start(DrvLinkProgram a_program);
    // Says so with that task, waits a moment for the program to leave, and joins the threads.
    void Stop(const std::string& a_farewell);
    // From its start until it has ended. Who waits for something to come of it has to look.
    bool IsRunning() const;
    // True ends what its own threads are waiting for: somebody stops it, or the program has gone.
    bool IsEnding() const;

    // Elements for the program, in an envelope that says their length and number. They wait in a
    // queue, so nobody waits here. What comes after the end is dropped.
    void Tell(std::string a_elements);
    void Reply(int64_t a_to, std::string a_elements);

private:
    OsPtr<CDrvLinkImpl> m_impl;
};
