// Status codes, events and messages that the device session shares with its callers.

#pragma once

// The result of an operation that involves the scanner. CDev::GetLexiconStatus returns the keyword
// for a status in replies.
enum [[nodiscard]] EDEVSTS : int{
    DEV_STS_SUCCESS = 0,
    DEV_STS_FAIL = 1,
    DEV_STS_BADARG = 2,
    DEV_STS_BUSY = 3,
    DEV_STS_CALIBRATIONREQUIRED = 4,
    DEV_STS_CANCEL = 5,
    DEV_STS_CLEANGUIDES = 6,
    DEV_STS_COVEROPEN = 7,
    DEV_STS_CRITICALERROR = 8,
    DEV_STS_DISCONNECTED = 9,
    DEV_STS_DOUBLEDOCUMENT = 10,
    DEV_STS_ECDOCUSTOMLEARNFAIL = 11,
    DEV_STS_ENDOFJOB = 12,    // the scan has no further image
    DEV_STS_ENDOFOUTPUT = 13, // the imaging component has no further output for an image
    DEV_STS_LAMPSWARMINGUP = 14,
    DEV_STS_LOWMEMORY = 15,
    DEV_STS_NOFEEDERFOUND = 16,
    DEV_STS_NOIMAGEAVAILABLE = 17, // no image yet: try again
    DEV_STS_NOPRINTHEADFOUND = 18,
    DEV_STS_NOTCOMPLETE = 19, // for example, the device isn't online yet
    DEV_STS_NOTENOUGHCOLOR = 20,
    DEV_STS_NOTENOUGHPAGES = 21,
    DEV_STS_NOWHITEPATCHFOUND = 22,
    DEV_STS_PAPERJAM = 23,
    DEV_STS_PROCESSERROR = 24,
    DEV_STS_NOMEDIA = 25,
    DEV_STS_ENDOFSHEET = 26,
    DEV_STS_ENDOFMESSAGES = 27,
    DEV_STS_BLANKIMAGE = 28,
    DEV_STS_USERACTION = 29, // the device asks the user a question
    DEV_STS_USERINPUT = 30,  // the user's answer, which is then sent to the device
    DEV_STS_NOTOWNER = 31,
    DEV_STS_LAST = 32,
};

// Events that are reported to the front end.
enum EDEVEVENT : unsigned {
    DEV_EVENT_UNDEFINED = 0,
    DEV_EVENT_DEVICEBUTTON = 1,
    DEV_EVENT_DEVICEOFFLINE = 2,
    DEV_EVENT_DEVICEONLINE = 3,
    DEV_EVENT_IMAGEAVAILABLE = 4,
    DEV_EVENT_LAMPSWARMING = 5,
    DEV_EVENT_MULTIFEED = 6,
    DEV_EVENT_OPENCOMPLETE = 7,
    DEV_EVENT_PAPERJAM = 8,
    DEV_EVENT_UIBUTTON = 9,
    DEV_EVENT_IDMODIFIED = 10,
    DEV_EVENT_PNPCHANGE = 11,
    DEV_EVENT_LAST = 12,
};

// The kind of front end, according to its <callername>: DEV_DRIVER_WIA for `wia`, DEV_DRIVER_STI
// for `sti`, and DEV_DRIVER_CALLER for all others.
enum EDEVDRIVER : int { DEV_DRIVER_CALLER = 1, DEV_DRIVER_WIA = 2, DEV_DRIVER_STI = 3 };

// How to stop a scan.
enum EDEVSTOPACTION : int {
    DEV_STOPACTION_DEVICE = 1, // feed no more sheets, but deliver what has been scanned
    DEV_STOPACTION_HALT = 2,
    DEV_STOPACTION_DISCONNECTED = 3, // like HALT, because the connection to the device is lost
};

// The dialog in which a message is shown to the user.
enum EDEVDLG : int {
    DEV_DLG_UNDEFINED = 0,
    DEV_DLG_CALIBRATE = 1,
    DEV_DLG_DIAGNOSTIC = 2,
    DEV_DLG_FIRMWAREDOWNLOAD = 3,
    DEV_DLG_MESSAGE = 4,
    DEV_DLG_POWERUP = 5,
    DEV_DLG_SCANNING = 6,
    DEV_DLG_UI = 7, // the settings window
    DEV_DLG_DEVICESELECTION = 8,
};

// The buttons of a message to the user.
enum EDEVBUTTONS : int {
    DEV_BUTTONS_NONE = 0, // the message doesn't wait for an answer
    DEV_BUTTONS_OK = 1,
    DEV_BUTTONS_OKCANCEL = 3,
    DEV_BUTTONS_YESNO = 4,
    DEV_BUTTONS_YESNOCANCEL = 5,
};

// The messages that can be shown to the user. The DEV_MSG_CLEAR... values remove messages.
enum EDEVMSG : int {
    DEV_MSG_UNDEFINED = 0,
    DEV_MSG_CANCELING = 1,
    DEV_MSG_CALIBRATING = 2,
    DEV_MSG_CLEAR = 3,
    DEV_MSG_CLEARINDICATOR = 4,
    DEV_MSG_CLEARIFVISIBLE = 5,
    DEV_MSG_DEVICEOFFLINE = 6,
    DEV_MSG_DOWNLOADING = 7,
    DEV_MSG_FAIL = 8,
    DEV_MSG_INFO = 9,
    DEV_MSG_INITIALIZING = 10,
    DEV_MSG_MULTIFEED = 11,
    DEV_MSG_NOPAPER = 12,
    DEV_MSG_PAPERJAM = 13,
    DEV_MSG_SCANSOURCE = 15,
    DEV_MSG_SHOW = 16,
    DEV_MSG_SUCCESS = 17,
    DEV_MSG_WAITPAPER = 18, // the value is the time limit in seconds
    DEV_MSG_WARMUP = 19,    // the value is the remaining time in seconds
    DEV_MSG_EXCLAMATION = 20,
    DEV_MSG_ERROR = 21,
    DEV_MSG_UIABOUT = 22, // all DEV_MSG_UI... messages are about the settings window
    DEV_MSG_UIDESTROY = 23,
    DEV_MSG_UISCAN = 24,
    DEV_MSG_UISCANADVANCED = 25,
    DEV_MSG_UISCANPREVIEW = 26,
    DEV_MSG_UISETUP = 27,
    DEV_MSG_UISETUPADVANCED = 28,
    DEV_MSG_UISETUPEOL = 29,
    DEV_MSG_UISETUPIAPRINTER = 30,
    DEV_MSG_UISETUPNOIAPRINTER = 31,
    DEV_MSG_UISETUPNOIAPRINTEROCP = 32,
    DEV_MSG_UISETUPSERVICE = 33,
    DEV_MSG_WAITANSWER = 34,
    DEV_MSG_TESTING = 35,
    DEV_MSG_UISETUPSORTBARCODE = 36,
};
