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

// Sets the environment variables that specify where imaging components write their log. The
// destructor restores the variables. For a component in this process, keep the object as long as
// the component. For a component in a separate program, keep the object only while the program
// starts, because drivers of other models in this process need other values.
struct DevMirelLog {
    DevMirelLog();

    const OsTemporaryVariable folder;
    const OsTemporaryVariable level;
};

// The connection to one imaging component.
class DevMirelRoad {
public:
    virtual ~DevMirelRoad() = default;

    // Sends a task and waits for the reply. Returns false if the component doesn't reply.
    // a_patience only limits the wait for a component in a separate program.
    virtual bool Ask(const char* a_task, std::chrono::seconds a_patience, std::string* a_reply)
        OS_REQUIRES(lock) = 0;
    // Callers of Ask must hold this lock. It is a member of this class because a thread that hangs
    // in a component can outlive CDevMirel.
    OsMutex lock;

    // Returns false while the component processes a task. Always returns false after the component
    // has ended, or after a thread was cancelled while it waited for a reply. Any thread may call
    // this.
    virtual bool IsReady() = 0;
    // Returns true if the component will never be ready again.
    bool IsLost();
    // Ends a component that hangs. Returns false if that is impossible because the component runs
    // in this process. Such a component must not be called or unloaded any more.
    virtual bool Kill() = 0;
    // Notifies the component that no more tasks follow. Returns true if the component needs time to
    // end. The destructor then waits for the component.
    virtual bool Leave() { return false; }
};

// An imaging component that is loaded into this process.
class DevMirelLibrary : public DevMirelRoad {
public:
    // Loads the component. On failure, writes the reason to the log and returns null.
    static OsPtr<DevMirelRoad> Open(const std::string& a_library);
    // Returns true if any component has hung in this process.
    static bool HasOneHung() { return ms_hasOneHung; }

    bool Ask(const char* a_task, std::chrono::seconds a_patience, std::string* a_reply) override;
    bool IsReady() override { return !m_library.IsInside(); }
    bool Kill() override
    {
        ms_hasOneHung = true;
        return false;
    }

private:
    static inline std::atomic<bool> ms_hasOneHung = false;

    OsTaskLibrary m_library;
};

// An imaging component that runs in a separate program, `ravexe`. Program and driver exchange XML
// texts over a local socket. The tag </task> marks the end of a message.
class DevRavexe : public DevMirelRoad {
public:
    ~DevRavexe() override;

    // Starts the program, which loads the component in the background. Returns null if memory is
    // insufficient.
    static OsPtr<DevRavexe> Begin(const std::string& a_program, const std::string& a_library);
    // Waits until the program has loaded the component. a_begun is the result of Begin, or null to
    // start the program now. Returns null on failure.
    static OsPtr<DevMirelRoad> Open(const std::string& a_program, const std::string& a_library,
                                    OsPtr<DevRavexe> a_begun);

    bool Ask(const char* a_task, std::chrono::seconds a_patience, std::string* a_reply) override;
    bool IsReady() override { return m_isInStep && m_process.SpawnIsRunning(); }
    bool Kill() override;
    bool Leave() override;

private:
    void Start(const std::string& a_program, const std::string& a_library);
    bool Accept();
    bool Read(std::chrono::seconds a_patience, std::string* a_reply);

    COsThread m_process;
    COsSocket m_socket;
    bool m_isStarted = false;
    // False if the reply to an earlier task is missing. If that reply arrived later, it would be
    // mistaken for the reply to the next task.
    std::atomic<bool> m_isInStep = true;
};
