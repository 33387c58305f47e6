// Stores the settings that the scanner reports, and its model, connection and serial number.

#include <algorithm>
#include <cstring>
#include <string>

#include "db/core/db_cdatabase.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"

namespace {

// Stores a number as if a user had changed it: the value is checked, and other settings are adapted
// to it.
bool StoreNumber(CDispatch&, const DpRow& a_row, const char* a_content)
{
    if (const DbSetting setting = DbAt(a_row.id)) {
        setting.Try(DpNumber(a_content));
    }
    return true;
}

bool StoreText(CDispatch&, const DpRow& a_row, const char* a_content)
{
    if (const DbSetting setting = DbAt(a_row.id)) {
        std::ignore = setting.Force(a_content);
    }
    return true;
}

bool IsAmong(const std::string& a_words, const std::string& a_word)
{
    return a_words.empty() || (" " + a_words + " ").find(" " + a_word + " ") != a_words.npos;
}

// Stores the value that a keyword stands for. If the row of the table contains a list of keywords,
// all other keywords are ignored.
bool StoreWord(CDispatch&, const DpRow& a_row, const char* a_content)
{
    const DbSetting setting = DbAt(a_row.id);
    if (!setting || !IsAmong(a_row.words, a_content)) {
        return true;
    }
    const DbLookupEnum* const value = setting.Word(a_content);
    if (value != nullptr) {
        setting.Try(value->value);
    }
    return true;
}

// Stores a number in a setting that only the device can change, and not the user.
bool StoreDeviceNumber(CDispatch&, const DpRow& a_row, const char* a_content)
{
    if (const DbSetting setting = DbAt(a_row.id)) {
        setting.Force(DpNumber(a_content));
    }
    return true;
}

bool StoreDeviceText(CDispatch&, const DpRow& a_row, const char* a_content)
{
    if (const DbSetting setting = DbAt(a_row.id)) {
        std::ignore = setting.Force(a_content);
    }
    return true;
}

bool StoreFirstScan(CDispatch& a_reply, const DpRow& a_row, const char* a_content)
{
    constexpr size_t length = std::string_view("2026/01/31 09:05:00.000").size();
    if (std::strlen(a_content) == length) {
        return StoreDeviceText(a_reply, a_row, a_content);
    }
    OS_LOG_ERROR("Invalid meterfirstscan detected...<%s> (discarding it and continuing)",
                 a_content);
    return true;
}

bool StorePaper(CDispatch&, const DpRow& a_row, const char* a_content)
{
    const std::string_view content = a_content;
    const DbSetting setting = DbAt(a_row.id);
    if (setting && (content == "true" || content == "false")) {
        setting.Force(content == "true" ? DB_ID_FEEDERLOADED_ENUM_TRUE
                                        : DB_ID_FEEDERLOADED_ENUM_FALSE);
    }
    return true;
}

// Stores the model or the connection of the device that is selected in the database.
bool StoreIdentity(CDispatch& a_reply, const DpRow& a_row, const char* a_content)
{
    CDatabase& database = a_reply.database;
    const EDBID_FIRMWARE part = database.GetFirmware();
    database.Config().SetString(a_row.element, a_content,
                                part == DB_ID_FIRMWARE_ENUM_FLATBED ? DB_CONFIGTARGET_FLATBED
                                                                    : DB_CONFIGTARGET_ADF);
    if (std::string_view(a_row.element) == "model") {
        database.SetModelName(part, a_content);
    } else {
        database.SetWire(part, a_content);
    }
    return true;
}

// Stores the serial number. It becomes a part of file names, so it is cut at the first character
// that isn't safe there.
bool StoreSerialNumber(CDispatch& a_reply, const DpRow& a_row, const char* a_content)
{
    constexpr const char* allowed =
        "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_";
    constexpr size_t longest = 127;
    std::string number(a_content, std::min(std::strspn(a_content, allowed), longest));
    if (number.empty()) {
        OS_LOG_ERROR("We got a weird serial number from the scanner, so we're setting it to "
                     "'00000000'...<%s>",
                     a_content);
        number = "00000000";
    } else if (a_content[number.size()] != '\0') {
        OS_LOG_ERROR("We had to truncate the serial number...<%s>", a_content);
    }
    a_reply.database.Config().SetString(a_row.element, number);
    return true;
}

// clang-format off
constexpr DpRow s_rows[] = {
    {"model",                        StoreIdentity},
    {"wire",                         StoreIdentity},
    {"serialnumber",                 StoreSerialNumber},
    {"adfautostart",                 StoreWord,         DB_ID_TRANSPORTAUTOSTART},
    {"adfhandling",                  StoreWord,         DB_ID_FEEDERMODE, "normal special"},
    {"adftimeout",                   StoreNumber,       DB_ID_TRANSPORTTIMEOUT},
    {"adftimeoutresponse",           StoreWord,         DB_ID_TRANSPORTTIMEOUTRESPONSE},
    {"background",                   StoreWord,         DB_ID_BACKGROUND},
    {"iascanner",                    StoreText,         DB_ID_IMAGEADDRESSSCANNER},
    {"imagecount",                   StoreNumber,       DB_ID_XFERCOUNT},
    {"indexingdocument",             StoreDeviceNumber, DB_ID_INDEXINGDOCUMENT},
    {"indexingprintonpatch",         StoreWord,         DB_ID_INDEXINGPRINTONPATCH},
    {"indexingsheet",                StoreDeviceNumber, DB_ID_INDEXINGSHEET},
    {"feedguardian",                 StoreWord,         DB_ID_FEEDGUARDIAN},
    {"lowpowermodetimeout",          StoreNumber,       DB_ID_ENERGYSTAR},
    {"magnificationfrontx",          StoreDeviceNumber, DB_ID_MAGNIFICATIONFRONTX},
    {"magnificationfronty",          StoreDeviceNumber, DB_ID_MAGNIFICATIONFRONTY},
    {"magnificationrearx",           StoreDeviceNumber, DB_ID_MAGNIFICATIONREARX},
    {"magnificationreary",           StoreDeviceNumber, DB_ID_MAGNIFICATIONREARY},
    {"meterfirstscan",               StoreFirstScan,    DB_ID_METERFIRSTSCAN},
    {"meterlampfront",               StoreDeviceNumber, DB_ID_METERLAMPFRONT},
    {"meterlamprear",                StoreDeviceNumber, DB_ID_METERLAMPREAR},
    {"meterpagecount",               StoreDeviceNumber, DB_ID_METERPAGECOUNT},
    {"meterpower",                   StoreDeviceNumber, DB_ID_METERPOWER},
    {"meterrearexit",                StoreDeviceNumber, DB_ID_METERREAREXIT},
    {"metertransport",               StoreDeviceNumber, DB_ID_METERTRANSPORT},
    {"metertray",                    StoreDeviceNumber, DB_ID_METERTRAY},
    {"multifeedlength",              StoreNumber,       DB_ID_PAGESIZELIMIT},
    {"multifeedresponse",            StoreWord,         DB_ID_MULTIFEEDRESPONSE},
    {"multifeedsound",               StoreText,         DB_ID_MULTIFEEDSOUND},
    {"multifeeduddssensitivity",     StoreWord,         DB_ID_ULTRASONICSENSITIVITY},
    {"paperdetected",                StorePaper,        DB_ID_FEEDERLOADED},
    {"paperjamresponse",             StoreWord,         DB_ID_PAPERJAMRESPONSE},
    {"papersource",                  StoreWord,         DB_ID_PAPERSOURCE, "adf flatbed"},
    {"patchtogglemode",              StoreWord,         DB_ID_TOGGLEPATCH, "none bothsides sameside detectonly"},
    {"patchtype10",                  StoreWord,         DB_ID_PATCHTYPE10},
    {"patchtype11",                  StoreWord,         DB_ID_PATCHTYPE11},
    {"patchtype12",                  StoreWord,         DB_ID_PATCHTYPE12},
    {"patchtype13",                  StoreWord,         DB_ID_PATCHTYPE13},
    {"patchtype14",                  StoreWord,         DB_ID_PATCHTYPE14},
    {"patchtype15",                  StoreWord,         DB_ID_PATCHTYPE15},
    {"powerofftimeout",              StoreNumber,       DB_ID_POWEROFFTIMEOUT},
    {"powerofftimeoutenabled",       StoreWord,         DB_ID_POWEROFFTIMEOUTENABLED},
    {"printer",                      StoreWord,         DB_ID_PRINTERENABLED},
    {"printerdatedelimiter",         StoreWord,         DB_ID_PRINTERDATEDELIMITER},
    {"printerdateformat",            StoreWord,         DB_ID_PRINTERDATEFORMAT},
    {"printerfont",                  StoreWord,         DB_ID_PRINTERFONT, "largecomic largecine smallcomic smallcine"},
    {"printerfontresize",            StoreNumber,       DB_ID_PRINTERFONTRESIZE},
    {"printerindex",                 StoreNumber,       DB_ID_PRINTERINDEX},
    {"printerindexdigits",           StoreNumber,       DB_ID_PRINTERINDEXDIGITS},
    {"printerindexformat",           StoreWord,         DB_ID_PRINTERINDEXFORMAT},
    {"printerindexincrement",        StoreWord,         DB_ID_PRINTERINDEXINCREMENT},
    {"printerindexreset",            StoreWord,         DB_ID_PRINTERINDEXRESET},
    {"printerindexresetvalue",       StoreNumber,       DB_ID_PRINTERINDEXRESETVALUE},
    {"printerposition",              StoreNumber,       DB_ID_PRINTERPOSITION},
    {"printertimeformat",            StoreWord,         DB_ID_PRINTERTIMEFORMAT},
    {"printerwritesequence1",        StoreText,         DB_ID_PRINTERWRITESEQUENCESTRING},
    {"printerwritesequencemessage1", StoreText,         DB_ID_PRINTERWRITESEQUENCEMESSAGE1},
    {"printertest",                  StoreWord,         DB_ID_PRINTERTEST},
    {"printonimagefront",            StoreWord,         DB_ID_PRINTONIMAGEFRONT},
    {"printonimagepositionx",        StoreNumber,       DB_ID_PRINTONIMAGEPOSITIONX},
    {"printonimagepositiony",        StoreNumber,       DB_ID_PRINTONIMAGEPOSITIONY},
    {"printonimagerear",             StoreWord,         DB_ID_PRINTONIMAGEREAR},
    {"countonlymode",                StoreWord,         DB_ID_COUNTONLYMODE},
    {"timedate",                     StoreDeviceText,   DB_ID_TIMEDATE},
    {"timedateutc",                  StoreDeviceText,   DB_ID_TIMEDATEUTC},
};
// clang-format on

} // namespace

constinit const std::span<const DpRow> g_dpConfig = s_rows;
