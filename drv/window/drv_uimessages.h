// CDrvUiMessages: shows messages and questions to the user, through the program of the settings
// window.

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

// The user's answer to a question.
enum EDBINFOBUTTON : int {
    DB_INFOBUTTON_NONE = 0, // not asked, because another question is open
    DB_INFOBUTTON_OK = 1,   // "OK" or "Yes"
    DB_INFOBUTTON_CANCEL = 2,
    DB_INFOBUTTON_NO = 4,
};

// A message or question to the user.
struct DrvUiMessage {
    // The dialog that shows the message. With DEV_DLG_MESSAGE, each message opens a new dialog. In
    // all other dialogs, a new message replaces the previous one.
    EDEVDLG dialog = DEV_DLG_UNDEFINED;
    EDEVMSG message = DEV_MSG_UNDEFINED;
    std::string text = {}; // the text or the name of a label, depending on `message`
    int value = 0;
    EDEVBUTTONS buttons = DEV_BUTTONS_NONE;
};

// Shows messages and questions to the user. The settings DB_ID_INDICATORS, DB_ID_INDICATORSMODE and
// DB_ID_INDICATORSWARMUP determine which messages are shown. Messages are queued until the settings
// window's program is ready. Thread-safe.
class CDrvUiMessages {
public:
    CDrvUiMessages(CDatabase& a_database, CDrvGuiImpl& a_gui) : m_database(a_database), m_gui(a_gui)
    {
    }
    // Call this when the settings window's program is ready. Sends the queued messages.
    void OnProgramReady();
    // Call this when the settings window's program has exited or couldn't be started. Cancels the
    // open question.
    void OnProgramExited();

    // Shows a message if the user wants to see such messages. Returns 1 if DrvUiFindMessageRow
    // doesn't know the message, otherwise 0.
    int Show(const DrvUiMessage& a_message);
    int CloseDialog(EDEVDLG a_dialog)
    {
        return Show({.dialog = a_dialog, .message = DEV_MSG_CLEAR});
    }
    // Returns true if a_dialog is open. Always returns false for DEV_DLG_MESSAGE.
    bool IsDialogOpen(EDEVDLG a_dialog);

    // Asks the user a question and waits for the answer. Returns DB_INFOBUTTON_NONE if another
    // question is open, and DB_INFOBUTTON_CANCEL if the question can't be shown.
    EDBINFOBUTTON AskAndWait(const DrvUiMessage& a_message);
    // Asks a question without waiting for the answer. Returns false if the question can't be shown.
    bool ShowQuestion(const DrvUiMessage& a_message);
    // Returns true while a question is waiting for the user's answer.
    bool IsWaitingForUserAnswer();
    // Waits for the answer if a question is open.
    void WaitForAnswer();
    // Call this when the user has pressed a button in a_dialog. Stores the answer if this dialog
    // shows the open question, or if a_dialog is DEV_DLG_UNDEFINED.
    void StoreUserAnswer(EDEVDLG a_dialog, EDBINFOBUTTON a_button);
    // Cancels the open question. Call this when the operation that has asked the question ends.
    void Cancel();

    // Opens the settings window. a_windowMode is one of the values DEV_MSG_UI...
    void OpenSettingsWindow(EDEVMSG a_windowMode);
    void CloseSettingsWindow();

    // Returns the dialog with this keyword, or DEV_DLG_UNDEFINED if the keyword is unknown.
    static EDEVDLG FindDialog(std::string_view a_keyword);
    // Returns the mode of the settings window with this keyword, or DEV_MSG_UNDEFINED.
    static EDEVMSG FindWindowMode(std::string_view a_keyword);

private:
    struct Question {
        EDEVDLG dialog;
        bool isOpen = false; // the user hasn't answered yet
        EDBINFOBUTTON answer = DB_INFOBUTTON_CANCEL;
    };
    using QuestionPtr = std::shared_ptr<Question>; // shared with threads that wait for the answer

    unsigned GetMessageKindsToShow(EDEVDLG a_dialog, bool a_isQuestion) const;
    int Send(const DrvUiMessage& a_message, const QuestionPtr& a_question);
    void ShowInDialog(EDEVDLG a_dialog, std::string a_openDialogXml, std::string a_messageXml,
                      const QuestionPtr& a_question);
    EDBINFOBUTTON WaitForAnswer(const QuestionPtr& a_question);

    bool IsQuestionOpen() const OS_REQUIRES(m_lock)
    {
        return m_question != nullptr && m_question->isOpen;
    }
    void CloseQuestion(EDBINFOBUTTON a_answer) OS_REQUIRES(m_lock);
    void SendOrQueueDialogMessage(EDEVDLG a_dialog, std::string a_messageXml) OS_REQUIRES(m_lock);
    void Close(EDEVDLG a_dialog) OS_REQUIRES(m_lock);

    CDatabase& m_database;
    CDrvGuiImpl& m_gui;

    OsMutex m_lock; // only the lock of CDrvLink may be acquired while it is held
    OsCondition m_answered;
    bool m_isReady OS_GUARDED_BY(m_lock) = false;
    bool m_hasProgramExited OS_GUARDED_BY(m_lock) = false;
    std::set<EDEVDLG> m_openDialogs OS_GUARDED_BY(m_lock); // open dialogs, except DEV_DLG_MESSAGE
    QuestionPtr m_question OS_GUARDED_BY(m_lock);          // the latest question
    // Messages that OnProgramReady will send, each with the dialog to which the message belongs.
    std::vector<std::pair<EDEVDLG, std::string>> m_queuedMessages OS_GUARDED_BY(m_lock);
};
