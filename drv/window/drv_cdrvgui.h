// CDrvGui: the way to the settings window and to all that people are told and asked. Its program is
// started by what needs it, if there is one.

#pragma once

#include <memory>

#include "dev/dev_types.h"
#include "os/base/os_mutex.h"

class CDatabase;
class CDev;
class CDriver;
class CDrvGuiImpl;

// Numbers that are missing belong to what needs no action here.
enum EDRVGUIACTION : int {
    DRV_GUIACTION_ECDOCUSTOMLEARN = 3,
    DRV_GUIACTION_ECDOCUSTOMLEARNPRESSED = 4,
    DRV_GUIACTION_GETMESSAGECOUNT = 5,
    DRV_GUIACTION_GETSHOWUI = 6,
    DRV_GUIACTION_GETUIVISIBLE = 7,
    DRV_GUIACTION_ISGUIRUNNING = 10,
    DRV_GUIACTION_MESSAGEMANAGER = 12, // with buttons it is a question, for which nobody waits
    DRV_GUIACTION_MESSAGEMANAGERCLEAR = 14,
    DRV_GUIACTION_MESSAGEMANAGERUICREATE = 15, // the message is a mode; with a value it is modal
    DRV_GUIACTION_MESSAGEMANAGERUIDESTROY = 16,
    DRV_GUIACTION_REQUESTCANCELPRESSED = 18,
    DRV_GUIACTION_RESETFLAGS = 19,
    DRV_GUIACTION_SETMESSAGECOUNT = 20,
    DRV_GUIACTION_SETSTATE = 24,
    DRV_GUIACTION_START = 26,
    DRV_GUIACTION_STOP = 27,
    DRV_GUIACTION_TESTINFOBOX = 28, // whether somebody is being asked; with a value it waits first
    DRV_GUIACTION_UPDATEVALUES = 29,
};

// For DRV_GUIACTION_SETSTATE.
enum EGUISTATE : int { DRV_GUISTATE_IDLE = 1, DRV_GUISTATE_SCANNING = 2 };

// What an action is about; most need nothing.
struct CDrvGuiBase {
    EDEVDLG dialog = DEV_DLG_UNDEFINED;
    EDEVMSG message = DEV_MSG_UNDEFINED;
    const char* text = nullptr;
    int value = 0; // a state, a number, or whether something is on
    EDEVBUTTONS buttons = DEV_BUTTONS_NONE;
};

// Any thread may call it; whoever stops or bounces it holds the driver's task lock.
class CDrvGui {
public:
    static constexpr int ms_noGui = 49;

    CDrvGui(CDatabase& a_database, CDev& a_device, CDriver& a_driver);
    ~CDrvGui();

    // A session begins: from now on, until DRV_GUIACTION_STOP, the program may be started.
    void Allow();
    // 0 when it is done, ms_noGui when there is no program.
    int Action(EDRVGUIACTION a_action, const CDrvGuiBase& a_base = {});
    bool Is(EDRVGUIACTION a_question) { return Action(a_question) == 0; }
    void Bounce(); // where the configuration wants it, the program is started afresh next time
    // Ends the preview, what people are asked and what is learned, for a task that can't wait for
    // them; what can't be ended, such as new firmware on its way, is awaited. The caller has no
    // lock.
    void Interrupt();
    bool IsDoing(); // a command of the window: then it has let go of the caller's task lock
    // Between two looks at the scanner. A command of the window lets others work with the driver
    // meanwhile; false: its program has gone.
    bool Rest(int a_milliseconds);

private:
    std::shared_ptr<CDrvGuiImpl> Find();
    std::shared_ptr<CDrvGuiImpl> Start(bool a_isForMessage);
    void Stop(bool a_isAllowedAgain);

    CDatabase& m_database;
    CDev& m_device;
    CDriver& m_driver;

    OsMutex m_lock;
    // Null: not started yet, or there is no program. Other threads may hold it a moment longer.
    std::shared_ptr<CDrvGuiImpl> m_gui OS_GUARDED_BY(m_lock);
    bool m_isPending OS_GUARDED_BY(m_lock) = false;    // the first who needs it starts it
    bool m_isForMessage OS_GUARDED_BY(m_lock) = false; // and for nothing else
};
