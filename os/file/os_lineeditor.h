// The line editor of console tools: libedit where it is installed, else plain standard input.

#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <string>

// There is one console, so only one of these may read at a time.
class OsLineEditor {
public:
    ~OsLineEditor() { Cleanup(); }

    void Init();
    void Cleanup();
    void Read(const char* a_color, const char* a_prompt, char* a_buffer, size_t a_size);
    void Push(const char* a_text); // the next line that is read

private:
    // What we use of libedit.
    struct Functions {
        void* (*init)(const char*, FILE*, FILE*, FILE*);
        void (*end)(void*);
        const char* (*gets)(void*, int*);
        void (*push)(void*, const char*);
        int (*set)(void*, int, ...);
        void* (*historyInit)();
        void (*historyEnd)(void*);
        int (*history)(void*, void*, int, ...);
    };
    struct HistoryEvent {
        int number;
        const char* text;
    };
    using Library = std::unique_ptr<void, int (*)(void*)>;

    static Library Load(std::initializer_list<const char*> a_names, int a_mode);
    bool FindFunctions();
    bool Begin();
    void ReadEdited(char* a_buffer, size_t a_size);
    void ReadPlain(char* a_buffer, size_t a_size);

    Library m_terminal{nullptr, nullptr};
    Library m_library{nullptr, nullptr};
    Functions m_functions = {};
    void* m_editor = nullptr;
    void* m_history = nullptr;
    HistoryEvent m_event = {};
    bool m_isPushed = false;
    std::string m_rest; // of a long line
};
