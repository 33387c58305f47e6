// DrvUiMessageRow: the texts of the messages to the user, and the conditions for showing them.

#pragma once

#include <string>

#include "drv/window/drv_uimessages.h"

// Kinds of messages. A message is shown if the user currently wants to see at least one of its
// kinds (CDrvUiMessages::GetMessageKindsToShow).
enum DRVUIWANTED : unsigned {
    DRV_UIWANTED_NEVER = 0,
    DRV_UIWANTED_ALWAYS = 1U << 0,
    DRV_UIWANTED_INFO = 1U << 1, // users who want this kind want to see all messages
    DRV_UIWANTED_WARNING = 1U << 2,
    DRV_UIWANTED_ERROR = 1U << 3,
    DRV_UIWANTED_WARMUP = 1U << 4,
    DRV_UIWANTED_ALL =
        DRV_UIWANTED_INFO | DRV_UIWANTED_WARNING | DRV_UIWANTED_ERROR | DRV_UIWANTED_WARMUP,
    DRV_UIWANTED_SCAN = 1U << 5,      // like INFO, but not for previews that don't scan a new sheet
    DRV_UIWANTED_INDICATOR = 1U << 6, // the user wants warnings or lamp messages, but not INFO
    DRV_UIWANTED_WINDOW = 1U << 7,    // the settings window is visible
};

// A row in the table of messages. It specifies how and when a message is shown.
struct DrvUiMessageRow {
    enum Kind {
        UPDATE, // changes the text of a dialog
        SHOW,   // opens a dialog
        NAMED,  // like SHOW, with the scanner's name as the title
        CLEAR,
    };

    EDEVMSG message;
    Kind kind = UPDATE;
    const char* type = "";
    // Before the message is shown, its dialog is opened if the user wants to see one of these kinds
    // (DRVUIWANTED).
    unsigned kindsThatOpenDialog = DRV_UIWANTED_ALWAYS;
    // The message is only shown if the user wants to see one of these kinds (DRVUIWANTED).
    unsigned kindsThatShowMessage = DRV_UIWANTED_ALWAYS;
    const char* label = nullptr;        // null: the text of the DrvUiMessage
    const char* buttons = nullptr;      // null: the buttons of the DrvUiMessage
    EDEVDLG dialog = DEV_DLG_UNDEFINED; // only for this dialog; such rows must come first
    bool showsRemainingTime = false;    // the message shows the remaining time
};

// Returns the row for a_message in the table of messages, or null if there is none.
const DrvUiMessageRow* DrvUiFindMessageRow(const DrvUiMessage& a_message);
// Returns XML elements that make the settings window's program show a message.
std::string DrvUiCreateMessageElements(CDatabase& a_database, const DrvUiMessageRow& a_row,
                                       const DrvUiMessage& a_message);
// Returns an XML element that makes the settings window's program close a dialog.
std::string DrvUiCreateCloseDialogElement(EDEVDLG a_dialog);
// Returns an XML element that opens the settings window. If a_windowMode is DEV_MSG_UIDESTROY, the
// element closes the window instead.
std::string DrvUiCreateSettingsWindowElement(EDEVMSG a_windowMode, bool a_isModal);
