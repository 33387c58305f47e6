// The messages to the user, and the XML elements in which the settings window's program receives
// them.

#include "drv/window/drv_uimessagestext.h"

#include <algorithm>

#include "db/core/db_cdatabase.h"
#include "os/base/text/os_strgive.h"
#include "os/document/os_xmlelement.h"

// ---- Keywords

static constexpr struct {
    // The table is searched in both directions: FindDialog goes from word to dialog, GetKeyword
    // from dialog to word. The first match wins, so neither column may contain duplicates. A
    // dialog without a row here can't show messages, because DrvUiFindMessageRow returns null for
    // it.
    EDEVDLG dialog;
    std::string_view word;
} s_dialogs[] = {
    {DEV_DLG_CALIBRATE, "calibrate"},
    {DEV_DLG_DIAGNOSTIC, "diagnostic"},
    {DEV_DLG_FIRMWAREDOWNLOAD, "firmwaredownload"},
    {DEV_DLG_MESSAGE, "message"},
    {DEV_DLG_POWERUP, "powerup"},
    {DEV_DLG_SCANNING, "scanning"},
    {DEV_DLG_DEVICESELECTION, "deviceselection"},
};

// FindWindowMode reads this table from word to mode, DrvUiCreateSettingsWindowElement from mode to
// word. A new mode needs a row here, otherwise a request to open the window in that mode produces
// the element that closes it.
static constexpr struct {
    EDEVMSG mode;
    std::string_view word;
} s_modes[] = {
    {DEV_MSG_UIABOUT, "about"},
    {DEV_MSG_UISCAN, "scan"},
    {DEV_MSG_UISCANADVANCED, "scanadvanced"},
    {DEV_MSG_UISCANPREVIEW, "scanpreview"},
    {DEV_MSG_UISETUP, "setup"},
    {DEV_MSG_UISETUPADVANCED, "setupadvanced"},
    {DEV_MSG_UISETUPEOL, "setupeol"},
    {DEV_MSG_UISETUPIAPRINTER, "setupiaprinter"},
    {DEV_MSG_UISETUPNOIAPRINTER, "setupnoiaprinter"},
    {DEV_MSG_UISETUPNOIAPRINTEROCP, "setupnoiaprinterocp"},
    {DEV_MSG_UISETUPSERVICE, "setupservice"},
    {DEV_MSG_UISETUPSORTBARCODE, "setupsortbarcode"},
};

// The comparison is exact and case-sensitive: "scanning" gives DEV_DLG_SCANNING, while "Scanning"
// and an empty keyword give DEV_DLG_UNDEFINED.
EDEVDLG CDrvUiMessages::FindDialog(std::string_view a_keyword)
{
    const auto* const row =
        std::ranges::find(s_dialogs, a_keyword, [](const auto& a_row) { return a_row.word; });
    return row == std::end(s_dialogs) ? DEV_DLG_UNDEFINED : row->dialog;
}

EDEVMSG CDrvUiMessages::FindWindowMode(std::string_view a_keyword)
{
    const auto* const row =
        std::ranges::find(s_modes, a_keyword, [](const auto& a_row) { return a_row.word; });
    return row == std::end(s_modes) ? DEV_MSG_UNDEFINED : row->mode;
}

// Returns an empty string for a dialog without a row, such as DEV_DLG_UNDEFINED.
// DrvUiFindMessageRow uses this to reject messages whose dialog can't be named in the XML.
static std::string_view GetKeyword(EDEVDLG a_dialog)
{
    const auto* const row =
        std::ranges::find(s_dialogs, a_dialog, [](const auto& a_row) { return a_row.dialog; });
    return row == std::end(s_dialogs) ? "" : row->word;
}

// Values without a case of their own, including DEV_BUTTONS_NONE, become "cancel". So a message
// that sets no buttons still gets a cancel button if its row leaves the choice to the message.
static const char* GetKeyword(EDEVBUTTONS a_buttons)
{
    switch (a_buttons) {
    case DEV_BUTTONS_OK:
        return "ok";
    case DEV_BUTTONS_OKCANCEL:
        return "okcancel";
    case DEV_BUTTONS_YESNO:
        return "yesno";
    case DEV_BUTTONS_YESNOCANCEL:
        return "yesnocancel";
    default:
        return "cancel";
    }
}

// ---- Messages

using Row = DrvUiMessageRow;
// Short names that keep the table below readable; FAULT stands for DRV_UIWANTED_ERROR. The values
// are bits and can be combined: WARNING | WARMUP is 4 | 16 = 20. NEVER is 0, so it has no bit in
// common with any set of wanted kinds.
enum : unsigned {
    NEVER = DRV_UIWANTED_NEVER,
    ALWAYS = DRV_UIWANTED_ALWAYS,
    INFO = DRV_UIWANTED_INFO,
    WARNING = DRV_UIWANTED_WARNING,
    FAULT = DRV_UIWANTED_ERROR,
    WARMUP = DRV_UIWANTED_WARMUP,
    SCAN = DRV_UIWANTED_SCAN,
    INDICATOR = DRV_UIWANTED_INDICATOR,
    WINDOW = DRV_UIWANTED_WINDOW,
};

// clang-format off
static constexpr Row s_rows[] = {
    {DEV_MSG_SHOW,           Row::NAMED,  "none",          NEVER,  ALWAYS, "", ""},
    {DEV_MSG_CLEAR,          Row::CLEAR,  "",              NEVER,  WARNING | WARMUP},
    {DEV_MSG_CLEARINDICATOR, Row::CLEAR,  "",              NEVER,  INDICATOR},
    {DEV_MSG_CLEARIFVISIBLE, Row::CLEAR,  "",              NEVER,  WINDOW},

    {DEV_MSG_CANCELING,      Row::UPDATE, "canceling",     ALWAYS, ALWAYS, "messagecanceling", ""},
    {DEV_MSG_INITIALIZING,   Row::UPDATE, "initializing",  INFO,   SCAN,   "messageinitializediagnostics", "", DEV_DLG_DIAGNOSTIC},
    {DEV_MSG_INITIALIZING,   Row::UPDATE, "initializing",  INFO,   SCAN,   "messageinitialize", ""},
    {DEV_MSG_SCANSOURCE,     Row::UPDATE, "",              INFO,   SCAN,   "", "cancel"},
    {DEV_MSG_DEVICEOFFLINE,  Row::UPDATE, "deviceoffline", WINDOW, WINDOW, "messagedevicedisconnected", "cancel"},
    {DEV_MSG_MULTIFEED,      Row::UPDATE, "multifeed",     FAULT,  FAULT,  "messagemultifeed", "ok"},
    {DEV_MSG_NOPAPER,        Row::UPDATE, "nopaper",       FAULT,  FAULT,  "messagenopaper", "ok"},
    {DEV_MSG_PAPERJAM,       Row::UPDATE, "jam",           FAULT,  FAULT,  "messagepaperjam", "ok"},
    {DEV_MSG_WAITPAPER,      Row::UPDATE, "waitpaper",     WARNING, WARNING, "messagewaitpaper", "cancel", {}, true},
    {DEV_MSG_WARMUP,         Row::UPDATE, "warmup",        WARMUP, WARMUP, "messagewarmuplamps", "", DEV_DLG_POWERUP, true},
    {DEV_MSG_WARMUP,         Row::UPDATE, "warmup",        WARMUP, WARMUP, "messagewarmuplamps", "cancel", {}, true},

    {DEV_MSG_CALIBRATING,    Row::UPDATE, "calibrating",   ALWAYS, INFO,   "messagecalibrating", ""},
    {DEV_MSG_TESTING,        Row::UPDATE, "calibrating",   ALWAYS, INFO,   "messagetesting", ""},
    {DEV_MSG_DOWNLOADING,    Row::UPDATE, "downloading",   ALWAYS, ALWAYS, "messagedownloadingfw", ""},
    {DEV_MSG_SUCCESS,        Row::UPDATE, "success",       ALWAYS, ALWAYS, "messagecalibrationsuccess", "ok", DEV_DLG_CALIBRATE},
    {DEV_MSG_SUCCESS,        Row::UPDATE, "success",       ALWAYS, ALWAYS, "messagefwdownloadsuccess", "ok", DEV_DLG_FIRMWAREDOWNLOAD},
    {DEV_MSG_SUCCESS,        Row::UPDATE, "success",       ALWAYS, ALWAYS, nullptr, "ok"},
    // The names of these labels are misspelled in the label files.
    {DEV_MSG_FAIL,           Row::UPDATE, "error",         ALWAYS, ALWAYS, "messsagecalibrationfailed", "ok", DEV_DLG_CALIBRATE},
    {DEV_MSG_FAIL,           Row::UPDATE, "error",         ALWAYS, ALWAYS, "messsagefwdownloadfailed", "ok", DEV_DLG_FIRMWAREDOWNLOAD},
    {DEV_MSG_FAIL,           Row::UPDATE, "error",         ALWAYS, ALWAYS, nullptr, "ok", DEV_DLG_MESSAGE},
    {DEV_MSG_FAIL,           Row::UPDATE, "error",         ALWAYS, ALWAYS, nullptr, "ok", DEV_DLG_SCANNING},
    {DEV_MSG_FAIL,           Row::UPDATE, "error",         ALWAYS, ALWAYS, "messsageerror", "ok"},

    {DEV_MSG_INFO,           Row::NAMED,  "info"},
    {DEV_MSG_EXCLAMATION,    Row::SHOW,   "exclamation"},
    {DEV_MSG_ERROR,          Row::SHOW,   "error"},
};
// clang-format on

const DrvUiMessageRow* DrvUiFindMessageRow(const DrvUiMessage& a_message)
{
    // The first matching row wins, and a row without a dialog matches every dialog. For example,
    // DEV_MSG_WARMUP in DEV_DLG_POWERUP finds the row without buttons, while in DEV_DLG_SCANNING
    // it skips that row and finds the next one, which has a cancel button.
    const auto* const row = std::ranges::find_if(s_rows, [&](const Row& a_row) {
        return a_row.message == a_message.message &&
               (a_row.dialog == DEV_DLG_UNDEFINED || a_row.dialog == a_message.dialog);
    });
    // A matching row isn't enough: the dialog must also have a keyword, which is later written to
    // "dialogtype". The returned pointer refers to the static table, so it stays valid and callers
    // must not delete it.
    return row == std::end(s_rows) || GetKeyword(a_message.dialog).empty() ? nullptr : row;
}

// ---- Texts

static std::string GetLabelText(CDatabase& a_database, const char* a_name)
{
    return a_database.LabelGet(a_name, "???");
}

// Replaces only the first occurrence, and leaves the text unchanged if the placeholder is missing.
// a_value must not be null.
static void ReplacePlaceholder(std::string* a_text, std::string_view a_placeholder,
                               const char* a_value)
{
    if (const size_t place = a_text->find(a_placeholder); place != a_text->npos) {
        a_text->replace(place, a_placeholder.size(), a_value);
    }
}

// Returns the result of the magnification test: how much larger or smaller images are than sheets.
static std::string GetMagnificationText(CDatabase& a_database)
{
    // Neither pointer may be null from here on, because *rear is read below and both are passed to
    // std::string::replace.
    const char* const front =
        OsStrOrDefault(a_database.Config().GetString("magnificationtestresultfront"));
    const char* const rear =
        OsStrOrDefault(a_database.Config().GetString("magnificationtestresultrear"));
    // An empty rear result selects the label for a test of the front only.
    std::string text =
        GetLabelText(a_database, *rear == '\0' ? "messagetestingmagnificationsuccessfrontonly"
                                               : "messagetestingmagnificationsuccess");
    // With the front result "0.5" and the rear result "0.7", a label "{0} / {1}" would become "0.5
    // / 0.7". If the label has no "{1}", the second call does nothing.
    ReplacePlaceholder(&text, "{0}", front);
    ReplacePlaceholder(&text, "{1}", rear);
    return text;
}

// Most messages take their text from the row's label. The cases before the default are those where
// the text also depends on the message, the settings or the scan source.
static std::string GetMessageText(CDatabase& a_database, const Row& a_row,
                                  const DrvUiMessage& a_message)
{
    switch (a_row.message) {
    // If no label is named, the row's own label is used. DEV_MSG_TESTING has the same type in the
    // table but doesn't come here, so its a_message.text is ignored.
    case DEV_MSG_CALIBRATING: // a_message.text can name a label with instructions
        return GetLabelText(a_database,
                            a_message.text.empty() ? a_row.label : a_message.text.c_str());
    case DEV_MSG_SCANSOURCE: {
        // The paper source setting is only read if the configuration contains "inquiryflatbed".
        // The result matters only if the current source isn't the flatbed, because that is checked
        // first below.
        const bool isAny =
            a_database.Config().Exists("inquiryflatbed") &&
            DbGetSetting(DB_ID_PAPERSOURCE).GetNumber() == DB_ID_PAPERSOURCE_ENUM_ADFFLATBED;
        return GetLabelText(a_database, a_database.GetScanSource() == DB_SCANSOURCE_FLATBED
                                            ? "messageflatbed"
                                        : isAny ? "messageflatbedviaadf"
                                                : "messageadf");
    }
    case DEV_MSG_SUCCESS:
        // Only the magnification test has results to show. Other calibrations, and successes in
        // other dialogs, fall through and use the label of their row, or a_message.text if the row
        // has none.
        if (a_message.dialog == DEV_DLG_CALIBRATE &&
            DbGetSetting(DB_ID_CALIBRATIONTYPE).GetNumber() ==
                DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST) {
            return GetMagnificationText(a_database);
        }
        [[fallthrough]];
    default:
        // Null and "" mean different things: null takes the text from the message, "" shows no
        // text and looks up no label. Null must be checked first, because the second condition
        // dereferences the pointer.
        return a_row.label == nullptr ? a_message.text
               : *a_row.label == '\0' ? ""
                                      : GetLabelText(a_database, a_row.label);
    }
}

// The row of DEV_MSG_SCANSOURCE has an empty type, because the type depends on the scan source at
// the time of sending. GetMessageText asks for the same source, so that text and type match.
static const char* GetMessageType(CDatabase& a_database, const Row& a_row)
{
    return a_row.message != DEV_MSG_SCANSOURCE                   ? a_row.type
           : a_database.GetScanSource() == DB_SCANSOURCE_FLATBED ? "scanflatbed"
                                                                 : "scanadf";
}

static std::string CreateLeafElement(std::string_view a_name, std::string_view a_text,
                                     bool a_isWrapped = false)
{
    return "\t\t" + OsXmlCreateElement(a_name, a_text, a_isWrapped) + "\n";
}

// a_leaves is inserted as it is, so it must already be finished XML, normally from
// CreateLeafElement. If it is empty, the result is just the start and end tags, as for
// "uidestroy".
static std::string CreateParentElement(const std::string& a_name, const std::string& a_leaves)
{
    return "\t<" + a_name + ">\n" + a_leaves + "\t</" + a_name + ">\n";
}

// a_row must be the row that DrvUiFindMessageRow has returned for a_message, which also ensures
// that the dialog has a keyword. The result can consist of two elements in a row: the title, then
// the dialog.
std::string DrvUiCreateMessageElements(CDatabase& a_database, const DrvUiMessageRow& a_row,
                                       const DrvUiMessage& a_message)
{
    const bool isCalibrating = a_row.message == DEV_MSG_CALIBRATING;
    // The row's buttons take precedence over those of the message. Calibration is the exception:
    // its row has no buttons, but a message with DEV_BUTTONS_OKCANCEL gets "okcancel", for
    // instance to confirm instructions. Other buttons in a calibrating message are ignored.
    const char* const buttons =
        a_row.buttons == nullptr || (isCalibrating && a_message.buttons == DEV_BUTTONS_OKCANCEL)
            ? GetKeyword(a_message.buttons)
            : a_row.buttons;
    std::string title;
    // For other kinds, the title stays empty and adds nothing to the result.
    if (a_row.kind == Row::NAMED) {
        title = CreateParentElement(
            "reportlabels",
            CreateLeafElement("label", "mainform") +
                CreateLeafElement("text",
                                  OsStrOrDefault(a_database.Config().GetString("modelnamedialog")),
                                  true));
    }
    // Every kind except UPDATE results in "dialogshow", even CLEAR; the element that closes a
    // dialog comes from DrvUiCreateCloseDialogElement. The message's value is sent only if the row
    // shows the remaining time: a value of 30 becomes "30" for DEV_MSG_WAITPAPER, but is dropped
    // for DEV_MSG_NOPAPER.
    return title + CreateParentElement(
                       a_row.kind == Row::UPDATE ? "dialogupdate" : "dialogshow",
                       CreateLeafElement("dialogtype", GetKeyword(a_message.dialog)) +
                           CreateLeafElement("messagetype", GetMessageType(a_database, a_row)) +
                           CreateLeafElement("text", GetMessageText(a_database, a_row, a_message)) +
                           CreateLeafElement("messagetimeout", a_row.showsRemainingTime
                                                                   ? std::to_string(a_message.value)
                                                                   : "") +
                           CreateLeafElement("buttons", buttons));
}

// The dialog isn't checked here. One without a row in s_dialogs would result in an empty
// "dialogtype".
std::string DrvUiCreateCloseDialogElement(EDEVDLG a_dialog)
{
    return CreateParentElement("dialogclear",
                               CreateLeafElement("dialogtype", GetKeyword(a_dialog)));
}

std::string DrvUiCreateSettingsWindowElement(EDEVMSG a_windowMode, bool a_isModal)
{
    const auto* const row =
        std::ranges::find(s_modes, a_windowMode, [](const auto& a_row) { return a_row.mode; });
    // DEV_MSG_UIDESTROY has no row in s_modes, and this is what selects "uidestroy". In that case,
    // a_isModal has no effect.
    return row == std::end(s_modes)
               ? CreateParentElement("uidestroy", "")
               : CreateParentElement("uicreate",
                                     CreateLeafElement("uimode", row->word) +
                                         CreateLeafElement("modal", a_isModal ? "true" : "false"));
}
