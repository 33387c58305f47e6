#include "tests/support/second_process.h"

#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <map>
#include <spawn.h>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

static std::map<std::string, SecondProcess::Procedure>& GetRoles()
{
    static std::map<std::string, SecondProcess::Procedure> roles;
    return roles;
}

SecondProcess::Role::Role(const char* a_name, Procedure a_procedure)
{
    GetRoles()[a_name] = a_procedure;
}

SecondProcess::SecondProcess(const std::string& a_role, const std::vector<std::string>& a_args)
{
    int in[2];
    int out[2];
    if (pipe2(in, O_CLOEXEC) != 0 || pipe2(out, O_CLOEXEC) != 0) {
        throw std::runtime_error("no pipe");
    }
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, in[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&actions, out[1], STDOUT_FILENO);

    std::vector<std::string> words = {"scancore_tests", "--role", a_role};
    words.insert(words.end(), a_args.begin(), a_args.end());
    std::vector<char*> argv;
    for (std::string& word : words) {
        argv.push_back(word.data());
    }
    argv.push_back(nullptr);
    if (posix_spawn(&m_pid, "/proc/self/exe", &actions, nullptr, argv.data(), environ) != 0) {
        throw std::runtime_error("no second process");
    }
    posix_spawn_file_actions_destroy(&actions);
    close(in[0]);
    close(out[1]);
    m_toChild = in[1];
    m_fromChild = out[0];
}

SecondProcess::~SecondProcess()
{
    close(m_toChild);
    close(m_fromChild);
    if (m_pid > 0) {
        Kill();
        WaitForExit();
    }
}

std::string SecondProcess::ReadLine()
{
    std::string line;
    char c = 0;
    while (read(m_fromChild, &c, 1) == 1 && c != '\n') {
        line += c;
    }
    return line;
}

void SecondProcess::WriteLine(const std::string& a_text)
{
    const std::string line = a_text + "\n";
    if (write(m_toChild, line.data(), line.size()) != static_cast<ssize_t>(line.size())) {
        throw std::runtime_error("the second process does not listen");
    }
}

void SecondProcess::Kill() { kill(m_pid, SIGKILL); }

int SecondProcess::WaitForExit()
{
    int status = 0;
    waitpid(m_pid, &status, 0);
    m_pid = -1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

bool SecondProcess::RunRoleFromCommandLine(int a_argc, char** a_argv, int* a_result)
{
    if (a_argc < 3 || std::strcmp(a_argv[1], "--role") != 0) {
        return false;
    }
    const auto role = GetRoles().find(a_argv[2]);
    if (role == GetRoles().end()) {
        throw std::runtime_error(std::string("no role ") + a_argv[2]);
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0); // send each line immediately, as in a terminal
    *a_result = role->second({a_argv + 3, a_argv + a_argc});
    return true;
}
