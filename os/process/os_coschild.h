// A child process of ours, from its start to the collection of its exit status.

#pragma once

#include <memory>
#include <string>
#include <sys/types.h>
#include <vector>

#include "os/process/os_user.h"

// The status is collected once, by whoever asks first, and kept here. A child whose last owner
// has gone runs on; the next start of another one, or the end of the services, collects it.
class OsChild {
public:
    struct Command {
        std::string program; // a path: no folders are searched
        std::vector<std::string> arguments;
        std::vector<std::string> environment;
        int input = -1;  // becomes the child's standard input, -1: it has ours
        int output = -1; // becomes its standard output and error
        // Whose rights, home and name it gets in place of ours; only root can give them.
        std::optional<OsUser> user = {};
        bool endsWithThread = false; // that starts it, also when our process is killed
        // In a process group of its own, as who ends with a thread: Ctrl-C, which the host may
        // handle itself, doesn't end it.
        bool isApart = false;
        // Keeps nothing of ours: no terminal, no file that the host has open, no folder.
        bool isService = false;
    };

    // Null, with errno set, when the program cannot be started.
    static std::shared_ptr<OsChild> Start(Command a_command);
    static std::shared_ptr<OsChild> Find(pid_t a_pid); // null when it isn't ours or has ended

    explicit OsChild(pid_t a_pid) : m_pid(a_pid) {}
    pid_t Pid() const { return m_pid; }
    bool HasEnded();
    void Wait(int a_milliseconds);              // or less: ask again whether it has ended
    int ExitCode() const { return m_exitCode; } // of one that has ended
    void Signal(int a_signal);

private:
    friend void OsProcessReapOrphans();
    bool Collect();

    const pid_t m_pid;
    bool m_hasEnded = false;
    int m_exitCode = 0;
};
