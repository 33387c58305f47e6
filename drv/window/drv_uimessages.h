// CDrvUiMessages: boxes that tell people what happens, and questions to them.

#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

class CDatabase;
class CDrvGuiImpl;

enum EDBINFOBUTTON : int {
    DB_INFOBUTTON_NONE = 0, // not yet, or another question is open
    DB_INFOBUTTON_OK = 1,   // or yes
    DB_INFOBUTTON_CANCEL = 2,
    DB_INFOBUTTON_NO = 4,
};

struct DrvUiMessage {
    EDEVDLG dialog = DEV_DLG_UNDEFINED; // its box: a new message there takes the place of the last
    EDEVMSG message = DEV_MSG_UNDEFINED;
    std::string text = {}; // a text, or the name of a label, as the message has it
    int value = 0;
    EDEVBUTTONS buttons = DEV_BUTTONS_NONE;
};

// From any thread. Whether people see a message at all is for the settings of the indicators. What
// is said before the program is ready waits for it, but nobody waits with it.
class CDrvUiMessages {
public:
    CDrvUiMessages(CDatabase& a_database, CDrvGuiImpl& a_gui) : m_database(a_database), m_gui(a_gui)
    {
    }
    void Begin(); // the program is ready
    void End();   // it has gone, or never came: nobody answers any more

    // 0 when it is done, also where nobody is to see it.
    int Show(const DrvUiMessage& a_message);
    int Clear(EDEVDLG a_dialog) { return Show({.dialog = a_dialog, .message = DEV_MSG_CLEAR}); }
    bool IsShown(EDEVDLG a_dialog);

    // Waits for the answer. One question is open at a time. Whoever may not wait (<getoutput>)
    // opens it, and looks for the answer with the next tasks.
    EDBINFOBUTTON Ask(const DrvUiMessage& a_message);
    bool Open(const DrvUiMessage& a_message); // false: nobody sees it, so nobody will answer
    bool IsOpen();
    void Await();                                          // the answer, where a question is open
    void Answer(EDEVDLG a_dialog, EDBINFOBUTTON a_button); // without a question it closes its box
    void Cancel(); // the open question, for all who wait: what it was about is over

    // The settings themselves, in one of their modes.
    void OpenWindow(EDEVMSG a_mode);
    void CloseWindow();

    // By their words: a box, and a mode of the window. Undefined for any other word.
    static EDEVDLG DialogOf(std::string_view a_word);
    static EDEVMSG ModeOf(std::string_view a_word);

private:
    struct Question {
        EDEVDLG dialog;
        bool isOpen = false; // somebody sees it, and hasn't answered yet
        EDBINFOBUTTON answer = DB_INFOBUTTON_CANCEL;
    };
    using QuestionPtr = std::shared_ptr<Question>; // whoever waits for the answer keeps it

    unsigned GetWanted(EDEVDLG a_dialog, bool a_isQuestion) const;
    int Send(const DrvUiMessage& a_message, const QuestionPtr& a_question);
    void Post(EDEVDLG a_dialog, std::string a_box, std::string a_text,
              const QuestionPtr& a_question);
    EDBINFOBUTTON Await(const QuestionPtr& a_question);

    bool IsAsking() const OS_REQUIRES(m_lock)
    {
        return m_question != nullptr && m_question->isOpen;
    }
    void Finish(EDBINFOBUTTON a_answer) OS_REQUIRES(m_lock);
    void Tell(EDEVDLG a_dialog, std::string a_elements) OS_REQUIRES(m_lock);
    void Close(EDEVDLG a_dialog) OS_REQUIRES(m_lock);

    CDatabase& m_database;
    CDrvGuiImpl& m_gui;

    OsMutex m_lock; // below it only the link's queue
    OsCondition m_answered;
    bool m_isReady OS_GUARDED_BY(m_lock) = false;
    bool m_isOver OS_GUARDED_BY(m_lock) = false;
    std::set<EDEVDLG> m_shown OS_GUARDED_BY(m_lock); // boxes that stay while their text changes
    QuestionPtr m_question OS_GUARDED_BY(m_lock);    // the last one
    std::vector<std::pair<EDEVDLG, std::string>> m_waiting OS_GUARDED_BY(m_lock); // until Begin
};
