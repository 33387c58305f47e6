// CDrvLink: the connection to a separate program that shows information to the user and sends the
// user's requests to the driver. The settings window and the assistant have one each.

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

class OsChildProcess;

// The names that a CDrvLink uses in the log, and for its threads and channels. A channel is a
// connection that transports messages in one direction.
struct DrvLinkNames {
    const char* program;            // "GUI": name of the program in the log
    const char* toProgram;          // "DRV2GUI": channel to the program, and its tag in the log
    const char* toDriver;           // "GUI2DRV": channel to the driver
    const char* toProgramLogPrefix; // "drv2g>>>": prefix of log lines about toProgram
    const char* toDriverLogPrefix;  // "g2drv>>>": the same for toDriver
    const char* dispatcher;         // name of the dispatcher thread
    const char* writer;             // name of the writer thread
    const char* reader;             // name of the reader thread
};

// The program that a CDrvLink starts.
struct DrvLinkProgram {
    std::string path; // if it begins with "*", the driver doesn't start the program itself
    std::vector<std::string> arguments;
    std::vector<std::string> environment; // "NAME=value", in addition to this process's variables
};

// A task that the settings window or the assistant has sent to the driver. It may contain several
// commands.
struct DrvLinkTask {
    int64_t id = 0; // the reply contains it, too
    OsXmlNode task;
};

// The functions that a CDrvLink calls in the object that owns it. They are only called between
// Start and the end of Stop.
class DrvLinkOwner {
public:
    virtual ~DrvLinkOwner() = default;

    // Returns true if the scanner's model is known. The link waits for this before it starts the
    // settings window or the assistant, because these programs ask for the model.
    virtual bool IsModelKnown() { return true; }
    // Adds arguments and environment variables for the program that the link will start.
    virtual void AddProgramArguments(DrvLinkProgram*) {}
    // Called when the settings window or the assistant has connected, on the thread that later
    // calls ExecuteQueuedTask.
    virtual void OnProgramConnected() {}

    // Called as soon as a task arrives. Returns false if ExecuteQueuedTask must execute the task.
    // The function must not wait, nor acquire locks that are held for a long time, because the
    // calling thread also receives the next tasks.
    virtual bool TryExecuteImmediately(const DrvLinkTask&) { return false; }
    // Executes a task. Called for one task after the other, in the order of their arrival.
    virtual void ExecuteQueuedTask(const DrvLinkTask& a_task) = 0;

    // Called once after each successful Start, on any thread, when the link ends, for example
    // because Stop was called, or because the settings window or the assistant has exited.
    virtual void OnProgramEnded() {}

    // Returns XML elements to send to the settings window or the assistant if there was no other
    // message for some time, or "" to send nothing. These messages also reveal a frozen program,
    // because it no longer accepts them.
    virtual std::string GetPeriodicMessageToProgram() { return {}; }
    // If no message is sent for this number of milliseconds, GetPeriodicMessageToProgram is called.
    virtual unsigned GetPeriodicMessageIntervalMs() { return 7'000; }
};

// Starts a program that communicates with the user, and exchanges messages with it. Thread-safe,
// but only one thread at a time may call Start. Start and Stop must not be called on the link's own
// threads.
//
// The dispatcher thread starts the program and executes its tasks, the reader receives the tasks,
// and the writer sends messages.
class CDrvLink {
public:
    CDrvLink(DrvLinkOwner& a_owner, const DrvLinkNames& a_names)
        : m_owner(a_owner), m_names(a_names)
    {
    }
    ~CDrvLink() { Stop({}); }
    CDrvLink(const CDrvLink&) = delete;
    CDrvLink& operator=(const CDrvLink&) = delete;

    // Starts a_program in the background. Returns false if no thread can be created.
    bool Start(DrvLinkProgram a_program);
    // Sends a_exitElements to the program, and waits a short time until it has exited. Then ends
    // the threads of the link. A program that the link has started is terminated if it is still
    // running.
    void Stop(std::string_view a_exitElements);
    // Returns true from Start until the program has exited or Stop is called. Check this if you
    // wait for the program.
    bool IsProgramRunning() const { return m_state != State::ENDED; }

    // Queues a message to the settings window or the assistant, and returns immediately. Messages
    // are discarded after the program has exited.
    void QueueMessageToProgram(std::string a_messageXml)
    {
        Add({std::nullopt, std::move(a_messageXml)});
    }
    // Like QueueMessageToProgram, but replies to the program's task with the ID a_taskId.
    void QueueReply(int64_t a_taskId, std::string a_messageXml)
    {
        Add({a_taskId, std::move(a_messageXml)});
    }

private:
    enum class State { ENDED, STARTING, CONNECTED };
    struct Message {
        std::optional<int64_t> replyTo;
        std::string elements;
    };

    void Run();
    bool Connect();
    bool Open(COsSocket* a_channel, EOSSOCKETTYPE a_type, EOSCFGTAG a_port, const char* a_name);
    bool StartProgram();
    bool WaitUntilModelKnown();
    bool Accept(COsSocket* a_channel, const char* a_name);
    bool WaitForTask(std::string* a_task);
    void WaitForProgramExit();

    void Read();
    void ReceiveTasks();
    bool ReceiveData(std::vector<char>* a_readBuffer, std::string* a_unprocessedText);
    bool ExecuteOrQueueTask(std::string_view a_task);

    void Write();
    bool WaitForMessageToSend(Message* a_message);
    bool Send(const Message& a_message);

    void Add(Message a_message);
    void EndLink();
    void Disconnect();

    DrvLinkOwner& m_owner;
    const DrvLinkNames& m_names;
    DrvLinkProgram m_program;
    std::shared_ptr<OsChildProcess> m_child; // null if the driver doesn't start the program
    std::atomic<bool> m_isExitRequested = false;
    std::atomic<bool> m_hasProgramExited = false;
    uint64_t m_lastMessageNumber = 0; // number of the last message; only used by the writer

    OsMutex m_lock;
    OsCondition m_changed;
    std::atomic<State> m_state = State::ENDED; // can be read without m_lock
    std::deque<Message> m_messages OS_GUARDED_BY(m_lock);
    std::deque<std::string> m_tasks OS_GUARDED_BY(m_lock);
    size_t m_tasksSize OS_GUARDED_BY(m_lock) = 0;

    COsSocket m_toProgram;
    COsSocket m_toDriver;
    COsThread m_writer;
    COsThread m_reader;
    COsThread m_dispatcher; // declared last, so that it ends first
};
