#include "os/file/os_cosfile.h"

#include <chrono>
#include <gtest/gtest.h>
#include <poll.h>
#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

// A program that runs in its own terminal. It reads lines and prints them, until it has read an
// empty line.
class Console {
public:
    explicit Console(const char* a_color, bool a_withEditor = true)
    {
        m_pid = forkpty(&m_terminal, nullptr, nullptr, nullptr);
        if (m_pid != 0) {
            return;
        }
        setenv("TERM", "vt100", 1);
        COsFile console;
        if (a_withEditor) {
            console.EditLineInit();
        }
        console.EditLinePush("pushed");
        char line[64] = "x";
        while (line[0] != '\0') {
            console.EditLineRead(a_color, "scan>", line, sizeof(line));
            COsFile::EditLineDisplay(("read<" + std::string(line) + ">").c_str());
        }
        console.EditLineCleanup();
        _exit(0);
    }
    ~Console()
    {
        close(m_terminal);
        waitpid(m_pid, nullptr, 0);
    }

    // Waits until the terminal has shown a_text, and returns the output up to there.
    std::string ReadTo(const std::string& a_text)
    {
        constexpr int milliseconds = 10'000;
        size_t at;
        while ((at = m_shown.find(a_text)) == std::string::npos) {
            char block[256];
            pollfd output = {m_terminal, POLLIN, 0};
            const ssize_t got =
                poll(&output, 1, milliseconds) > 0 ? read(m_terminal, block, sizeof(block)) : 0;
            if (got <= 0) {
                return "(not shown) " + m_shown;
            }
            m_shown.append(block, static_cast<size_t>(got));
        }
        const std::string result = m_shown.substr(0, at + a_text.size());
        m_shown.erase(0, result.size());
        return result;
    }
    void Type(const std::string& a_keys)
    {
        EXPECT_EQ(static_cast<ssize_t>(a_keys.size()),
                  write(m_terminal, a_keys.data(), a_keys.size()));
    }

private:
    pid_t m_pid;
    int m_terminal = -1;
    std::string m_shown;
};

constexpr const char* s_previousLine = "\x10";
constexpr const char* s_lineStart = "\x01";

TEST(LineEditor, EditsLinesAndStoresAHistory)
{
    Console console("");
    EXPECT_NE(std::string::npos, console.ReadTo("read<pushed\r\n>").find("scan> "));
    console.Type(std::string("top") + s_lineStart + "s\n");
    console.ReadTo("read<stop\r\n>");
    console.Type(std::string(s_previousLine) + s_previousLine + "!\n");
    EXPECT_NE(std::string::npos, console.ReadTo("read<pushed!\r\n>").find("scan> "));
    console.Type("\n");
    EXPECT_NE(std::string::npos, console.ReadTo("read<>").find("scan> "));
}

TEST(LineEditor, ReturnsALongLineInPieces)
{
    Console console("");
    console.ReadTo("read<pushed\r\n>");
    console.Type(std::string(63, 'a') + std::string(20, 'b') + '\n');
    const std::string shown = console.ReadTo("b\r\n>");
    EXPECT_NE(std::string::npos, shown.find("read<" + std::string(63, 'a') + ">read<b")) << shown;
    console.Type("\n");
    console.ReadTo("read<>");
}

TEST(LineEditor, ShowsAPromptInColour)
{
    Console console("\033[32m");
    const std::string shown = console.ReadTo("read<pushed\r\n>");
    EXPECT_NE(std::string::npos, shown.find("\033[32mscan>\033[0m pushed")) << shown;
    console.Type("\n");
    console.ReadTo("read<>");
}

TEST(LineEditor, PlainInputWorksWithoutTheEditor)
{
    Console console("\033[32m", false);
    EXPECT_EQ("\033[32mscan>\033[0m pushed\r\nread<pushed\r\n>",
              console.ReadTo("read<pushed\r\n>"));
    console.Type("scan\n");
    console.ReadTo("read<scan\r\n>");
    console.Type("\x04");
    console.ReadTo("read<>");
}

} // namespace
