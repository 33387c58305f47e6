// CDrvGui: the link to the settings window and to all that the user is told and asked.

#pragma once

#include "dev/dev_types.h"

class CDatabase;
class CDev;
class CDriver;

enum EDRVGUIACTION : int {
    DRV_GUIACTION_UNDEFINED = 0,
    DRV_GUIACTION_AUTOCOLORLEARN = 1,
    DRV_GUIACTION_ECDOCUSTOMLEARN = 3,
    DRV_GUIACTION_ECDOCUSTOMLEARNPRESSED = 4,
    DRV_GUIACTION_GETMESSAGECOUNT = 5,
    DRV_GUIACTION_GETSHOWUI = 6,
    DRV_GUIACTION_GETUIVISIBLE = 7,
    DRV_GUIACTION_ISGUIRUNNING = 10,
    DRV_GUIACTION_MAINENABLEDS = 11,
    DRV_GUIACTION_MESSAGEMANAGER = 12,
    DRV_GUIACTION_MESSAGEMANAGERANDWAITFOROK = 13,
    DRV_GUIACTION_MESSAGEMANAGERCLEAR = 14,
    DRV_GUIACTION_MESSAGEMANAGERUICREATE = 15,
    DRV_GUIACTION_MESSAGEMANAGERUIDESTROY = 16,
    DRV_GUIACTION_NOGUI = 17,
    DRV_GUIACTION_REQUESTCANCELPRESSED = 18,
    DRV_GUIACTION_RESETFLAGS = 19,
    DRV_GUIACTION_SETMESSAGECOUNT = 20,
    DRV_GUIACTION_SETMODAL = 21,
    DRV_GUIACTION_SETREQUESTOKPRESSED = 22,
    DRV_GUIACTION_SETSHOWUI = 23,
    DRV_GUIACTION_SETSTATE = 24,
    DRV_GUIACTION_SETUIVISIBLE = 25,
    DRV_GUIACTION_START = 26,
    DRV_GUIACTION_STOP = 27,
    DRV_GUIACTION_TESTINFOBOX = 28,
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

// There is no window yet: the answer to every question is no, and nobody is waited for.
class CDrvGui {
public:
    static constexpr int ms_noGui = 49;

    CDrvGui(CDatabase&, CDev&, CDriver&) {}

    // 0 when it is done.
    int Action(EDRVGUIACTION, const CDrvGuiBase& = {}) { return ms_noGui; }
    bool Is(EDRVGUIACTION a_question) { return Action(a_question) == 0; }
    void Bounce() {} // starts the window afresh, where the configuration wants it

    // Shows what the device session has to tell; the session is given this function.
    static int MessageManagerStatic(EDEVDLG, EDEVMSG, const char* /*text*/, int /*value*/,
                                    EDEVBUTTONS)
    {
        return ms_noGui;
    }
};
