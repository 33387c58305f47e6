// OsChildProcess: starts a child process, and stores its exit status when it has ended.

#pragma once

#include <memory>
#include <string>
#include <sys/types.h>
#include <vector>

#include "os/process/os_user.h"

// A child process that the library has started. This object stores the exit status, because the
// system reports it only once. Deleting the object doesn't end the child. Any thread may call the
// functions.
class OsChildProcess {
public:
    struct Command {
        std::string program;                  // path of the program; PATH isn't searched
        std::vector<std::string> arguments;   // the arguments, starting with argv[0]
        std::vector<std::string> environment; // each entry has the form NAME=VALUE
        // File descriptor for the child's standard input, or -1 to let the child inherit the
        // standard input of this process.
        int input = -1;
        // File descriptor for the child's standard output and standard error, or -1 to let the
        // child inherit those of this process.
        int output = -1;
        // If set, the program runs as this user, with the user's HOME, and with "/" as the working
        // folder. Only a process of root can do this. The program has no terminal, inherits no open
        // files, and gets only harmless variables of `environment`. If `input` or `output` is -1,
        // the program gets /dev/null instead.
        std::optional<OsUser> user = {};
        // If true, the system sends SIGTERM to the child when the thread that called Start ends,
        // even if this process is killed. The child also gets its own process group.
        bool endsWithThread = false;
        // If true, the child gets its own process group, so that Ctrl-C in the terminal doesn't end
        // it.
        bool hasOwnProcessGroup = false;
        // If true, the child has no terminal, inherits no open files, and has "/" as the working
        // folder. `input` and `output` then have no effect. If `user` or `endsWithThread` is set,
        // isService has no effect.
        bool isService = false;
    };

    // Starts a program. Returns null and sets errno if the program can't be started.
    static std::shared_ptr<OsChildProcess> Start(Command a_command);
    // Returns the child that has this process id, or null if Start hasn't created such a child. May
    // also return null if the child has ended.
    static std::shared_ptr<OsChildProcess> Find(pid_t a_pid);

    explicit OsChildProcess(pid_t a_pid) : m_pid(a_pid) {}
    pid_t Pid() const { return m_pid; }
    // Returns true if the child has ended. Doesn't wait.
    bool HasEnded();
    // Waits until the child ends, or until a_milliseconds have passed. The function may also return
    // earlier, so call HasEnded afterwards.
    void Wait(int a_milliseconds);
    // Returns the exit code of the child, or 128 plus the signal number if a signal ended it.
    // Returns -1 if the host process has collected the exit status first. Call this only after
    // HasEnded has returned true.
    int ExitCode() const { return m_exitCode; }
    // Sends a signal to the child. Does nothing if the child has ended.
    void SendSignal(int a_signal);

private:
    friend void OsProcessReapEndedChildren();
    // Returns true if the child has ended, and stores its exit code. The caller must hold the lock
    // that protects all children (see os_coschild.cpp).
    bool CollectExitStatusIfEnded();

    const pid_t m_pid;
    bool m_hasEnded = false;
    int m_exitCode = 0;
};
