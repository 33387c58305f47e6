// SecondProcess: starts the test program a second time, in a named role. The test and the second
// process exchange lines over standard input and output.

#pragma once

#include <string>
#include <sys/types.h>
#include <vector>

// Defines a role. SECOND_PROCESS(Holder) { ...; return 0; } defines what a process in the role
// "Holder" does. In the body, a_args are the arguments that the test has passed.
#define SECOND_PROCESS(a_role)                                                                     \
    static int Role_##a_role(const std::vector<std::string>& a_args);                              \
    static const SecondProcess::Role s_role_##a_role(#a_role, Role_##a_role);                      \
    static int Role_##a_role([[maybe_unused]] const std::vector<std::string>& a_args)

class SecondProcess {
public:
    using Procedure = int (*)(const std::vector<std::string>& a_args);
    struct Role {
        Role(const char* a_name, Procedure a_procedure);
    };

    SecondProcess(const std::string& a_role, const std::vector<std::string>& a_args = {});
    ~SecondProcess(); // kills the process if it is still running

    pid_t Pid() const { return m_pid; }
    std::string ReadLine(); // without the line feed; empty if the process has ended
    void WriteLine(const std::string& a_text);
    void Kill();
    int WaitForExit(); // returns the exit code, or 128 + the signal that killed the process

    // For the main function. If the command line names a role, runs it, stores its exit code in
    // a_result and returns true.
    static bool RunRoleFromCommandLine(int a_argc, char** a_argv, int* a_result);

private:
    pid_t m_pid = -1;
    int m_toChild = -1;
    int m_fromChild = -1;
};
