#include "os/file/os_lineeditor.h"

#include <algorithm>
#include <cstring>
#include <dlfcn.h>
#include <string>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfileimpl.h"

namespace {

// Constants from the headers of libedit, which may not be installed when this library is built.
enum : int { EL_EDITOR = 2, EL_HIST = 10, EL_PROMPT_ESC = 21 };
enum : int { H_SETSIZE = 1, H_ENTER = 10, H_SETUNIQUE = 20 };
constexpr int s_historySize = 800;
constexpr const char* s_resetColor = "\033[0m";

// Marks the start and the end of text that has no width, such as the escape sequence for a color.
// libedit ignores this text when it calculates the width of the line.
constexpr char s_mark = '\1';
// The current prompt. It is global, because the callback through which libedit gets the prompt has
// no access to the OsLineEditor.
std::string s_prompt;

std::string FormatPrompt(const std::string& a_color, const std::string& a_text)
{
    const std::string mark(1, s_mark);
    return a_color.empty() ? a_text + ' '
                           : mark + a_color + mark + a_text + mark + s_resetColor + mark + ' ';
}

void Show(const std::string& a_text)
{
    std::fputs(a_text.c_str(), stdout);
    std::fflush(stdout);
}

} // namespace

OsLineEditor::Library OsLineEditor::Load(std::initializer_list<const char*> a_names, int a_mode)
{
    void* library = nullptr;
    for (const char* name : a_names) {
        library = library == nullptr ? dlopen(name, a_mode) : library;
    }
    return {library, dlclose};
}

bool OsLineEditor::FindLibeditFunctions()
{
    const auto find = [this](auto& a_function, const char* a_name) {
        a_function = reinterpret_cast<std::decay_t<decltype(a_function)>>(
            dlsym(m_editLibrary.get(), a_name));
        return a_function != nullptr;
    };
    return find(m_functions.init, "el_init") && find(m_functions.end, "el_end") &&
           find(m_functions.gets, "el_gets") && find(m_functions.push, "el_push") &&
           find(m_functions.set, "el_set") && find(m_functions.historyInit, "history_init") &&
           find(m_functions.historyEnd, "history_end") && find(m_functions.history, "history");
}

bool OsLineEditor::LoadLibedit()
{
    if (m_editLibrary == nullptr) {
        // Some builds of libedit use a terminal library, but don't load it themselves.
        m_terminalLibrary =
            Load({"/usr/i386-linux-gnu/libtermcap.so", "libtermcap.so"}, RTLD_LAZY | RTLD_GLOBAL);
        m_editLibrary =
            Load({"/usr/i386-linux-gnu/libedit.so", "libedit.so", "libedit.so.2"}, RTLD_LAZY);
    }
    if (m_editLibrary == nullptr) {
        OS_LOG_ERROR("dlopen failed...");
        return false;
    }
    if (!FindLibeditFunctions()) {
        OS_LOG_ERROR("dlsym failed...");
        return false;
    }
    m_editor = m_functions.init(COsCfg::GetText(OS_CFGTAG_APPLICATION), stdin, stdout, stderr);
    if (m_editor == nullptr) {
        OS_LOG_ERROR("el_init failed...");
        return false;
    }
    m_functions.set(m_editor, EL_PROMPT_ESC, &COsFile::EditLinePrompt, s_mark);
    m_functions.set(m_editor, EL_EDITOR, "emacs");
    m_history = m_functions.historyInit();
    if (m_history == nullptr) {
        OS_LOG_ERROR("history_init failed...");
        return false;
    }
    m_functions.history(m_history, &m_event, H_SETSIZE, s_historySize);
    m_functions.history(m_history, &m_event, H_SETUNIQUE, 1);
    m_functions.set(m_editor, EL_HIST, m_functions.history, m_history);
    return true;
}

void OsLineEditor::Init()
{
    if (m_editor == nullptr && !LoadLibedit()) {
        Cleanup();
    }
}

void OsLineEditor::Cleanup()
{
    if (m_history != nullptr) {
        m_functions.historyEnd(std::exchange(m_history, nullptr));
    }
    if (m_editor != nullptr) {
        m_functions.end(std::exchange(m_editor, nullptr));
    }
    m_editLibrary.reset();
    m_terminalLibrary.reset();
}

void OsLineEditor::Read(const char* a_color, const char* a_prompt, char* a_buffer, size_t a_size)
{
    if (a_buffer == nullptr || a_size < 2) {
        OS_LOG_ERROR("null argument...");
        return;
    }
    std::memset(a_buffer, 0, a_size);
    const std::string color = OsStrOrDefault(a_color);
    const std::string prompt = OsStrOrDefault(a_prompt);
    if (m_editor != nullptr) {
        s_prompt = FormatPrompt(color, prompt);
        ReadWithLibedit(a_buffer, a_size);
    } else {
        Show(color.empty() ? prompt : color + prompt + s_resetColor + ' ');
        ReadFromStandardInput(a_buffer, a_size);
    }
}

// Reads a line with libedit, including its newline. Exception: an empty line results in an empty
// string.
void OsLineEditor::ReadWithLibedit(char* a_buffer, size_t a_size)
{
    if (m_unreadText.empty()) {
        int count = 0;
        const char* line = m_functions.gets(m_editor, &count);
        if (line == nullptr || count <= 1) {
            return;
        }
        m_functions.history(m_history, &m_event, H_ENTER, line);
        m_unreadText = line;
    }
    m_unreadText.erase(0, m_unreadText.copy(a_buffer, a_size - 1));
}

void OsLineEditor::ReadFromStandardInput(char* a_buffer, size_t a_size)
{
    if (std::fgets(a_buffer, static_cast<int>(a_size - 1), stdin) != nullptr && m_hasPushedLine) {
        Show(a_buffer); // show the line as if the user had typed it
    }
    m_hasPushedLine = false;
}

void OsLineEditor::Push(const char* a_text)
{
    const std::string line = std::string(OsStrOrDefault(a_text)) + '\n';
    if (m_editor != nullptr) {
        m_functions.push(m_editor, line.c_str());
        return;
    }
    std::for_each(line.rbegin(), line.rend(), [](char a_character) {
        std::ungetc(static_cast<unsigned char>(a_character), stdin);
    });
    m_hasPushedLine = true;
}

char* COsFile::EditLinePrompt(void*) { return s_prompt.data(); }

OsLineEditor* COsFileImpl::GetLineEditor()
{
    if (m_lineEditor == nullptr) {
        m_lineEditor = std::make_shared<OsLineEditor>();
    }
    return m_lineEditor.get();
}

void COsFile::EditLineInit()
try {
    if (OsLineEditor* editor = OsCallImpl(m_impl, &COsFileImpl::GetLineEditor)) {
        editor->Init();
    }
}
OS_CATCH()

void COsFile::EditLineRead(const char* a_color, const char* a_prompt, char* a_buffer, size_t a_size)
try {
    if (OsLineEditor* editor = OsCallImpl(m_impl, &COsFileImpl::GetLineEditor)) {
        editor->Read(a_color, a_prompt, a_buffer, a_size);
    }
}
OS_CATCH()

void COsFile::EditLinePush(const char* a_text)
try {
    if (OsLineEditor* editor = OsCallImpl(m_impl, &COsFileImpl::GetLineEditor)) {
        editor->Push(a_text);
    }
}
OS_CATCH()

void COsFile::EditLineCleanup()
{
    if (OsLineEditor* editor = OsCallImpl(m_impl, &COsFileImpl::GetLineEditor)) {
        editor->Cleanup();
    }
}

void COsFile::EditLineDisplay(const char* a_text)
try {
    Show(OsStrOrDefault(a_text));
}
OS_CATCH()

EOSSTS COsFile::PressKey(EOSFILEKEY, bool, bool, bool)
{
    OS_LOG_SEVERE("PressKey() not implemented for Linux or Mac...");
    return OS_STS_FAILED;
}
