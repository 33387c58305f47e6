// CDrvLink: the talk with a program that shows people what the driver has to say, and tells what
// they want. The settings window and the assistant at the scanner each have one.

#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "os/base/os_cfgvalue.h"
#include "os/base/os_mutex.h"
#include "os/channel/os_cossocket.h"
#include "os/document/os_xmlnode.h"
#include "os/process/os_costhread.h"

class OsChild;

// As the log and the operating system have them; they differ between the two programs.
struct DrvLinkNames {
    const char* program;    // "GUI"
    const char* toProgram;  // "DRV2GUI": the channel, and what goes through it
    const char* toDriver;   // "GUI2DRV"
    const char* toPrefix;   // "drv2g>>>", before lines about that channel
    const char* fromPrefix; // "g2drv>>>"
    // Of the threads.
    const char* dispatcher;
    const char* writer;
    const char* reader;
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

    // The program isn't started before, or not for a minute: it asks for the scanner's name.
    virtual bool IsScannerKnown() { return true; }
    virtual void Equip(DrvLinkProgram*) {} // with what depends on the scanner
    virtual void Connected() {}            // on the thread of Do, before the first task

    // On the thread that reads, as soon as it has come: for what must get through while another
    // command runs. It never waits, and takes no lock that others hold for long. False: in turn.
    virtual bool DoAtOnce(const DrvLinkTask&) { return false; }
    // One after the other, in the order in which they came.
    virtual void Do(const DrvLinkTask& a_task) = 0;

    // On any thread, once for each Start: nobody answers any more. Be it that Stop was called, that
    // the program went, or that there never was one.
    virtual void Ended() {}

    // What is said when nothing else was for a while; empty: nothing. Such news also find out that
    // a program has frozen: it takes no more of them.
    virtual std::string GetNews() { return {}; }
    virtual unsigned GetNewsPause() { return 7'000; } // in milliseconds
};

// Any thread may call it, but only the owner's starts and stops it; its own threads never do. Three
// of them work for each link: one starts the program and does what it says, one reads, one writes.
class CDrvLink {
public:
    CDrvLink(DrvLinkOwner& a_owner, const DrvLinkNames& a_names)
        : m_owner(a_owner), m_names(a_names)
    {
    }
    ~CDrvLink() { Stop({}); }
    CDrvLink(const CDrvLink&) = delete;
    CDrvLink& operator=(const CDrvLink&) = delete;

    // Returns at once; the program is started meanwhile. False: there is no thread for that.
    bool Start(DrvLinkProgram a_program);
    // Says so with that, waits a moment for the program to leave, and joins the threads. A program
    // that stays is ended.
    void Stop(std::string_view a_farewell);
    // From its start until it has ended. Who waits for something to come of it has to look.
    bool IsRunning() const { return m_state != State::OVER; }

    // Elements for the program, in an envelope that says their length and number. They wait in a
    // queue, so nobody waits here. What comes after the end is dropped.
    void Tell(std::string a_elements) { Add({std::nullopt, std::move(a_elements)}); }
    void Reply(int64_t a_to, std::string a_elements) { Add({a_to, std::move(a_elements)}); }

private:
    enum class State { OVER, STARTING, TALKING };
    struct Message {
        std::optional<int64_t> replyTo;
        std::string elements;
    };

    void Run();
    bool Connect();
    bool Open(COsSocket* a_channel, EOSSOCKETTYPE a_type, EOSCFGTAG a_port, const char* a_name);
    bool StartProgram();
    bool AwaitScanner();
    bool Accept(COsSocket* a_channel, const char* a_name);
    bool AwaitTask(std::string* a_task);
    void AwaitLeave();

    void Read();
    void TakeTasks();
    bool Receive(std::vector<char>* a_piece, std::string* a_text);
    bool Take(std::string_view a_task);

    void Write();
    bool AwaitMessage(Message* a_message);
    bool Send(const Message& a_message);

    void Add(Message a_message);
    void End();
    void Disconnect();

    DrvLinkOwner& m_owner;
    const DrvLinkNames& m_names;
    DrvLinkProgram m_program;
    std::shared_ptr<OsChild> m_child; // none where somebody else starts it
    std::atomic<bool> m_isToLeave = false;
    std::atomic<bool> m_hasLeft = false;
    uint64_t m_number = 0; // of the last message; the writer's own

    OsMutex m_lock;
    OsCondition m_changed;
    std::atomic<State> m_state = State::OVER; // changes under the lock
    std::deque<Message> m_messages OS_GUARDED_BY(m_lock);
    std::deque<std::string> m_tasks OS_GUARDED_BY(m_lock);
    size_t m_tasksSize OS_GUARDED_BY(m_lock) = 0;

    COsSocket m_toProgram;
    COsSocket m_toDriver;
    COsThread m_writer;
    COsThread m_reader;
    COsThread m_dispatcher; // last, so that it ends first
};
