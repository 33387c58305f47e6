// The two ways to an imaging component: as a library in this process, or hosted by a program of its
// own.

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

// Tells components where to write their own log, as long as it lives. A program that hosts one only
// has to hear it when it starts: the drivers of other models in this process tell theirs.
struct DevMirelLog {
    DevMirelLog();

    const OsTemporaryVariable folder;
    const OsTemporaryVariable level;
};

class DevMirelRoad {
public:
    virtual ~DevMirelRoad() = default;

    // False when the component gives no answer, in a program of its own after a_patience. Whoever
    // asks holds the lock; it stands here since somebody may outlive the link in a component that
    // hangs.
    virtual bool Ask(const char* a_task, std::chrono::seconds a_patience, std::string* a_reply)
        OS_REQUIRES(lock) = 0;
    OsMutex lock;

    // From any thread. False while it works on a task, and for good when whoever asked was
    // cancelled, or when it has ended.
    virtual bool IsReady() = 0;
    bool IsLost(); // for good
    // Ends one that hangs. False when that can't be: its code still runs in this process, so nobody
    // may call or unload it any more.
    virtual bool Kill() = 0;
    // After the last task. True when it needs a moment to end by itself, for which its destructor
    // waits.
    virtual bool Leave() { return false; }
};

class DevMirelLibrary : public DevMirelRoad {
public:
    static OsPtr<DevMirelRoad> Open(const std::string& a_library); // null, with a line in the log
    static bool HasOneHung() { return ms_hasOneHung; }             // in the life of this process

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

// Program and driver talk over a local connection. A message has no frame but its own last tag.
class DevRavexe : public DevMirelRoad {
public:
    ~DevRavexe() override;

    // The program loads the component by itself, and Open waits until it has: it may have begun
    // before. Null without memory.
    static OsPtr<DevRavexe> Begin(const std::string& a_program, const std::string& a_library);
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
    std::atomic<bool> m_isInStep = true;
};
