// Connections to imaging components. A component is either loaded into this process, or runs in a
// separate program.

#pragma once

#include <atomic>
#include <chrono>
#include <string>

#include "os/base/os_mutex.h"
#include "os/base/os_object.h"
#include "os/channel/os_cossocket.h"
#include "os/config/os_environment.h"
#include "os/document/os_tasklibrary.h"
#include "os/process/os_costhread.h"

// Sets the environment variables for the log of imaging components. The destructor restores the
// variables.
//
// A component in this process needs the variables as long as it is loaded. A separate program needs
// them only when it starts, because it gets its own copy.
struct DevMirelLogScope {
    DevMirelLogScope();

    const OsEnvironmentScope folder;
    const OsEnvironmentScope level;
};

// The connection to one imaging component.
class DevMirelConnection {
public:
    virtual ~DevMirelConnection() = default;

    // Sends a task and waits for the reply. Returns false if the imaging component doesn't reply.
    // a_timeout only limits the wait for a component in a separate program.
    virtual bool SendTask(const char* a_task, std::chrono::seconds a_timeout, std::string* a_reply)
        OS_REQUIRES(lock) = 0;
    // Callers of SendTask must hold this lock. It is a member of this class because a thread that
    // hangs in an imaging component can outlive CDevMirel.
    OsMutex lock;

    // Returns false while the imaging component processes a task. If the component runs in a
    // separate program, also returns false after the program has ended or hasn't replied in time.
    // Any thread may call this.
    virtual bool IsReadyForTask() = 0;
    // Returns true if the imaging component will never be ready again.
    bool HasComponentFailed();
    // Ends an imaging component that hangs. Returns false if the component runs in this process,
    // because it can't be ended there. In this case, never call or unload the component again.
    virtual bool TryKillComponent() = 0;
    // Notifies the imaging component that no more tasks follow. Returns true if the component needs
    // time to end. The destructor then waits for the component.
    virtual bool BeginClose() { return false; }
};

// An imaging component that is loaded into this process.
class DevMirelLibrary : public DevMirelConnection {
public:
    // Loads the imaging component. On failure, writes the reason to the log and returns null.
    static OsPtr<DevMirelConnection> Open(const std::string& a_libraryPath);
    // Returns true if any imaging component has hung in this process.
    static bool HasComponentHung() { return ms_hasComponentHung; }

    bool SendTask(const char* a_task, std::chrono::seconds a_timeout,
                  std::string* a_reply) override;
    bool IsReadyForTask() override { return !m_library.IsTaskRunning(); }
    bool TryKillComponent() override
    {
        ms_hasComponentHung = true;
        return false;
    }

private:
    static inline std::atomic<bool> ms_hasComponentHung = false;

    OsTaskLibrary m_library;
};

// An imaging component that runs in a separate program, `ravexe`. Program and driver exchange XML
// texts over a TCP connection on this computer. The tag </task> marks the end of a message.
class DevMirelProcess : public DevMirelConnection {
public:
    ~DevMirelProcess() override;

    // Starts the program, which loads the imaging component in the background. Returns null if
    // memory is insufficient. If the program doesn't start, Open tries again.
    static OsPtr<DevMirelProcess> StartProgram(const std::string& a_programPath,
                                               const std::string& a_libraryPath);
    // Waits until the program has loaded the imaging component. a_startedProgram is the result of
    // StartProgram, or null to start the program now. Returns null on failure.
    static OsPtr<DevMirelConnection> Open(const std::string& a_programPath,
                                          const std::string& a_libraryPath,
                                          OsPtr<DevMirelProcess> a_startedProgram);

    bool SendTask(const char* a_task, std::chrono::seconds a_timeout,
                  std::string* a_reply) override;
    bool IsReadyForTask() override { return m_isSynchronized && m_process.SpawnIsRunning(); }
    bool TryKillComponent() override;
    bool BeginClose() override;

private:
    void Start(const std::string& a_programPath, const std::string& a_libraryPath);
    bool Accept();
    bool Read(std::chrono::seconds a_timeout, std::string* a_reply);

    COsThread m_process;
    COsSocket m_socket;
    bool m_isStarted = false;
    bool m_isConnected = false; // true after the program has connected
    // False if the reply to a task is missing. No more tasks are sent then, because a late reply
    // would be mistaken for the reply to the next task.
    std::atomic<bool> m_isSynchronized = true;
};
