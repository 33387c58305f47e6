// CDrvUiMessages: boxes that tell people what happens, and questions to them.

#pragma once

#include <string>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

class CDatabase;
class CDrvGuiImpl;

enum EDBINFOBUTTON : int {
    DB_INFOBUTTON_NONE = 0, // not yet, or there was no question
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

// From any thread. Whether people see a message at all is for the settings of the indicators.
class CDrvUiMessages {
public:
    CDrvUiMessages(CDatabase& a_database, CDrvGuiImpl& a_gui) : m_database(a_database), m_gui(a_gui)
    {
    }

    // 0 when it is done, also where nobody is to see it.
    int Show(const DrvUiMessage& a_message);
    int Clear(EDEVDLG a_dialog) { return Show({.dialog = a_dialog, .message = DEV_MSG_CLEAR}); }

    // Waits for the answer. One question is open at a time. Whoever may not wait (<getoutput>)
    // opens it, and looks for the answer with the next tasks.
    EDBINFOBUTTON Ask(const DrvUiMessage& a_message);
    bool Open(const DrvUiMessage& a_message); // false: nobody sees it, so nobody will answer
    bool IsOpen();
    void Answer(EDEVDLG a_dialog, EDBINFOBUTTON a_button); // without a question it closes its box
    void Cancel(); // the open question, for all who wait: the program has gone, or the scan ends

private:
    CDatabase& m_database;
    CDrvGuiImpl& m_gui;
};
