// What each message says, and who wants to see it.

#pragma once

#include <string>

#include "drv/window/drv_uimessages.h"

// What people want to see now. A message is for any of some.
enum DRVUIWANTED : unsigned {
    DRV_UIWANTED_NEVER = 0,
    DRV_UIWANTED_ALWAYS = 1U << 0,
    DRV_UIWANTED_INFO = 1U << 1, // whoever wants that wants all
    DRV_UIWANTED_WARNING = 1U << 2,
    DRV_UIWANTED_ERROR = 1U << 3,
    DRV_UIWANTED_WARMUP = 1U << 4,
    DRV_UIWANTED_ALL =
        DRV_UIWANTED_INFO | DRV_UIWANTED_WARNING | DRV_UIWANTED_ERROR | DRV_UIWANTED_WARMUP,
    DRV_UIWANTED_SCAN = 1U << 5,      // the same as INFO, but for a scan from which no paper comes
    DRV_UIWANTED_INDICATOR = 1U << 6, // warnings or warming lamps, and not all
    DRV_UIWANTED_WINDOW = 1U << 7,    // the settings can be seen
};

struct DrvUiMessageRow {
    enum Kind {
        UPDATE, // of the text in a box
        SHOW,   // a box
        NAMED,  // the same, with the scanner's name as its title
        CLEAR,
    };

    EDEVMSG message;
    Kind kind = UPDATE;
    const char* type = "";
    unsigned opens = DRV_UIWANTED_ALWAYS;  // when its box is opened for it
    unsigned wanted = DRV_UIWANTED_ALWAYS; // when it is told
    const char* label = nullptr;           // null: the caller's text
    const char* buttons = nullptr;         // null: the caller's
    EDEVDLG dialog = DEV_DLG_UNDEFINED;    // for this box alone; such rows stand before the others
    bool isTimed = false;                  // its value is the time that is left
};

const DrvUiMessageRow* DrvUiFindMessage(const DrvUiMessage& a_message); // null: there is none
// As elements of a task.
std::string DrvUiWriteMessage(CDatabase& a_database, const DrvUiMessageRow& a_row,
                              const DrvUiMessage& a_message);
std::string DrvUiWriteClear(EDEVDLG a_dialog);
std::string DrvUiWriteWindow(EDEVMSG a_mode, bool a_isModal);
