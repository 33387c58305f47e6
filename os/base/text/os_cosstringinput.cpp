// The functions of COsString that read from standard input.

#include <cstdio>
#include <cstring>
#include <poll.h>
#include <unistd.h>

#include "os/base/os_coslog.h"
#include "os/base/text/os_cosstring.h"

// Reads a line from standard input without its line end, and tests whether input is waiting.
// SStrGet keeps the buffer terminated after each character and leaves the rest of a long line for
// the next call.
char* COsString::SStrGet(char* a_buffer, size_t a_size)
{
    if (a_buffer == nullptr || a_size == 0) {
        OS_LOG_SEVERE("SStrGet failed...%p %zu", a_buffer, a_size);
        return nullptr;
    }
    a_buffer[0] = '\0';
    for (size_t length = 0; length + 1 < a_size; ++length) {
        const int next = std::getchar();
        if (next == EOF) {
            return nullptr;
        }
        if (next == '\n' || next == '\r') {
            break;
        }
        a_buffer[length] = static_cast<char>(next);
        a_buffer[length + 1] = 0;
    }
    return a_buffer;
}

bool COsString::SStrIsPendingStdin(const char* a_characters, int /*a_flag*/)
{
    pollfd input = {.fd = STDIN_FILENO, .events = POLLIN, .revents = 0};
    if (poll(&input, 1, 0) <= 0) {
        return false;
    }
    if (a_characters == nullptr || a_characters[0] == 0) {
        return true;
    }
    const int next = std::getchar();
    std::ungetc(next, stdin);
    // Requiring a positive value excludes EOF and also 0, which strchr would find as the
    // terminator of a_characters.
    return next > 0 && std::strchr(a_characters, next) != nullptr;
}
