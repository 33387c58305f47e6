// A second process of the test program: it runs one named role and talks over its standard
// input and output.

#pragma once

#include <string>
#include <sys/types.h>
#include <vector>

// SECOND_PROCESS(Holder) { ...; return 0; }  defines what the process Holder does; a_args are
// the arguments that the test gave.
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
    ~SecondProcess(); // kills what still runs

    pid_t Pid() const { return m_pid; }
    std::string ReadLine(); // without its line feed; empty when the process has ended
    void WriteLine(const std::string& a_text);
    void Kill();
    int Wait(); // the exit code; 128 and the signal when one ended it

    // For main: runs the role that the command line names.
    static bool RunRole(int a_argc, char** a_argv, int* a_result);

private:
    pid_t m_pid = -1;
    int m_toChild = -1;
    int m_fromChild = -1;
};
