// The class OsLineEditor, which reads lines from the console. It uses libedit if this library is
// installed, otherwise it reads directly from the standard input.

#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <string>

// Reads lines from the console. The process has only one console, so only one OsLineEditor at a
// time may read from it.
class OsLineEditor {
public:
    ~OsLineEditor() { Cleanup(); }

    void Init();    // loads libedit, which provides line editing and a history
    void Cleanup(); // unloads libedit
    // Shows a prompt and reads a line (see COsFile::EditLineRead).
    void Read(const char* a_color, const char* a_prompt, char* a_buffer, size_t a_size);
    void Push(const char* a_text); // the next Read returns this text

private:
    // Pointers to the functions of libedit.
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
    // The structure in which libedit returns the results of its history functions.
    struct HistoryEvent {
        int number;
        const char* text;
    };
    using Library = std::unique_ptr<void, int (*)(void*)>;

    static Library Load(std::initializer_list<const char*> a_names, int a_mode);
    bool FindLibeditFunctions();
    bool LoadLibedit();
    void ReadWithLibedit(char* a_buffer, size_t a_size);
    void ReadFromStandardInput(char* a_buffer, size_t a_size);

    Library m_terminalLibrary{nullptr, nullptr};
    Library m_editLibrary{nullptr, nullptr};
    Functions m_functions = {};
    void* m_editor = nullptr;
    void* m_history = nullptr;
    HistoryEvent m_event = {};
    bool m_hasPushedLine = false; // the next line of the standard input was added by Push
    std::string m_unreadText;     // the end of a line that was too long for the caller's buffer
};
