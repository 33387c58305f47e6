// Stores the settings that the scanner reports, and its model, connection and serial number.

#include <algorithm>
#include <cstring>
#include <string>

#include "db/core/db_cdatabase.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"

namespace {

// Stores a number in a setting as if a user had entered it: the number is checked, and other
// settings are adapted to it.
bool StoreSettingNumber(CDispatch&, const DpElementHandler& a_row, const char* a_content)
{
    if (const DbSetting setting = DbGetSetting(a_row.id)) {
        setting.SetIfSupported(DpParseNumber(a_content));
    }
    return true;
}

bool StoreSettingText(CDispatch&, const DpElementHandler& a_row, const char* a_content)
{
    if (const DbSetting setting = DbGetSetting(a_row.id)) {
        std::ignore = setting.SetFromScanner(a_content);
    }
    return true;
}

bool IsInKeywordList(const std::string& a_keywords, const std::string& a_keyword)
{
    return a_keywords.empty() ||
           (" " + a_keywords + " ").find(" " + a_keyword + " ") != a_keywords.npos;
}

// Stores the value that a keyword stands for. If a_row contains a list of keywords, all other
// keywords are ignored.
bool StoreSettingKeyword(CDispatch&, const DpElementHandler& a_row, const char* a_content)
{
    const DbSetting setting = DbGetSetting(a_row.id);
    if (!setting || !IsInKeywordList(a_row.allowedKeywords, a_content)) {
        return true;
    }
    const DbValueNames* const value = setting.FindValueNames(a_content);
    if (value != nullptr) {
        setting.SetIfSupported(value->value);
    }
    return true;
}

// Stores a number that the device has counted or measured, even if users can't change the setting.
bool StoreDeviceNumber(CDispatch&, const DpElementHandler& a_row, const char* a_content)
{
    if (const DbSetting setting = DbGetSetting(a_row.id)) {
        setting.SetFromScanner(DpParseNumber(a_content));
    }
    return true;
}

bool StoreDeviceText(CDispatch&, const DpElementHandler& a_row, const char* a_content)
{
    if (const DbSetting setting = DbGetSetting(a_row.id)) {
        std::ignore = setting.SetFromScanner(a_content);
    }
    return true;
}

bool StoreFirstScanDate(CDispatch& a_reply, const DpElementHandler& a_row, const char* a_content)
{
    constexpr size_t length = std::string_view("2026/01/31 09:05:00.000").size();
    if (std::strlen(a_content) == length) {
        return StoreDeviceText(a_reply, a_row, a_content);
    }
    OS_LOG_ERROR("Invalid meterfirstscan detected...<%s> (discarding it and continuing)",
                 a_content);
    return true;
}

bool StorePaperDetected(CDispatch&, const DpElementHandler& a_row, const char* a_content)
{
    const std::string_view content = a_content;
    const DbSetting setting = DbGetSetting(a_row.id);
    if (setting && (content == "true" || content == "false")) {
        setting.SetFromScanner(content == "true" ? DB_ID_FEEDERLOADED_ENUM_TRUE
                                                 : DB_ID_FEEDERLOADED_ENUM_FALSE);
    }
    return true;
}

// Stores the model or the connection of the selected device in the database. a_row.element is
// "model" or "wire", and a_content is the value.
bool StoreModelOrConnection(CDispatch& a_reply, const DpElementHandler& a_row,
                            const char* a_content)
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
bool StoreSerialNumber(CDispatch& a_reply, const DpElementHandler& a_row, const char* a_content)
{
    constexpr const char* allowed =
        "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz-_";
    constexpr size_t maxLength = 127;
    std::string number(a_content, std::min(std::strspn(a_content, allowed), maxLength));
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
constexpr DpElementHandler s_rows[] = {
    {"model",                        StoreModelOrConnection},
    {"wire",                         StoreModelOrConnection},
    {"serialnumber",                 StoreSerialNumber},
    {"adfautostart",                 StoreSettingKeyword,         DB_ID_TRANSPORTAUTOSTART},
    {"adfhandling",                  StoreSettingKeyword,         DB_ID_FEEDERMODE, "normal special"},
    {"adftimeout",                   StoreSettingNumber,       DB_ID_TRANSPORTTIMEOUT},
    {"adftimeoutresponse",           StoreSettingKeyword,         DB_ID_TRANSPORTTIMEOUTRESPONSE},
    {"background",                   StoreSettingKeyword,         DB_ID_BACKGROUND},
    {"iascanner",                    StoreSettingText,         DB_ID_IMAGEADDRESSSCANNER},
    {"imagecount",                   StoreSettingNumber,       DB_ID_XFERCOUNT},
    {"indexingdocument",             StoreDeviceNumber, DB_ID_INDEXINGDOCUMENT},
    {"indexingprintonpatch",         StoreSettingKeyword,         DB_ID_INDEXINGPRINTONPATCH},
    {"indexingsheet",                StoreDeviceNumber, DB_ID_INDEXINGSHEET},
    {"feedguardian",                 StoreSettingKeyword,         DB_ID_FEEDGUARDIAN},
    {"lowpowermodetimeout",          StoreSettingNumber,       DB_ID_ENERGYSTAR},
    {"magnificationfrontx",          StoreDeviceNumber, DB_ID_MAGNIFICATIONFRONTX},
    {"magnificationfronty",          StoreDeviceNumber, DB_ID_MAGNIFICATIONFRONTY},
    {"magnificationrearx",           StoreDeviceNumber, DB_ID_MAGNIFICATIONREARX},
    {"magnificationreary",           StoreDeviceNumber, DB_ID_MAGNIFICATIONREARY},
    {"meterfirstscan",               StoreFirstScanDate,    DB_ID_METERFIRSTSCAN},
    {"meterlampfront",               StoreDeviceNumber, DB_ID_METERLAMPFRONT},
    {"meterlamprear",                StoreDeviceNumber, DB_ID_METERLAMPREAR},
    {"meterpagecount",               StoreDeviceNumber, DB_ID_METERPAGECOUNT},
    {"meterpower",                   StoreDeviceNumber, DB_ID_METERPOWER},
    {"meterrearexit",                StoreDeviceNumber, DB_ID_METERREAREXIT},
    {"metertransport",               StoreDeviceNumber, DB_ID_METERTRANSPORT},
    {"metertray",                    StoreDeviceNumber, DB_ID_METERTRAY},
    {"multifeedlength",              StoreSettingNumber,       DB_ID_PAGESIZELIMIT},
    {"multifeedresponse",            StoreSettingKeyword,         DB_ID_MULTIFEEDRESPONSE},
    {"multifeedsound",               StoreSettingText,         DB_ID_MULTIFEEDSOUND},
    {"multifeeduddssensitivity",     StoreSettingKeyword,         DB_ID_ULTRASONICSENSITIVITY},
    {"paperdetected",                StorePaperDetected,        DB_ID_FEEDERLOADED},
    {"paperjamresponse",             StoreSettingKeyword,         DB_ID_PAPERJAMRESPONSE},
    {"papersource",                  StoreSettingKeyword,         DB_ID_PAPERSOURCE, "adf flatbed"},
    {"patchtogglemode",              StoreSettingKeyword,         DB_ID_TOGGLEPATCH, "none bothsides sameside detectonly"},
    {"patchtype10",                  StoreSettingKeyword,         DB_ID_PATCHTYPE10},
    {"patchtype11",                  StoreSettingKeyword,         DB_ID_PATCHTYPE11},
    {"patchtype12",                  StoreSettingKeyword,         DB_ID_PATCHTYPE12},
    {"patchtype13",                  StoreSettingKeyword,         DB_ID_PATCHTYPE13},
    {"patchtype14",                  StoreSettingKeyword,         DB_ID_PATCHTYPE14},
    {"patchtype15",                  StoreSettingKeyword,         DB_ID_PATCHTYPE15},
    {"powerofftimeout",              StoreSettingNumber,       DB_ID_POWEROFFTIMEOUT},
    {"powerofftimeoutenabled",       StoreSettingKeyword,         DB_ID_POWEROFFTIMEOUTENABLED},
    {"printer",                      StoreSettingKeyword,         DB_ID_PRINTERENABLED},
    {"printerdatedelimiter",         StoreSettingKeyword,         DB_ID_PRINTERDATEDELIMITER},
    {"printerdateformat",            StoreSettingKeyword,         DB_ID_PRINTERDATEFORMAT},
    {"printerfont",                  StoreSettingKeyword,         DB_ID_PRINTERFONT, "largecomic largecine smallcomic smallcine"},
    {"printerfontresize",            StoreSettingNumber,       DB_ID_PRINTERFONTRESIZE},
    {"printerindex",                 StoreSettingNumber,       DB_ID_PRINTERINDEX},
    {"printerindexdigits",           StoreSettingNumber,       DB_ID_PRINTERINDEXDIGITS},
    {"printerindexformat",           StoreSettingKeyword,         DB_ID_PRINTERINDEXFORMAT},
    {"printerindexincrement",        StoreSettingKeyword,         DB_ID_PRINTERINDEXINCREMENT},
    {"printerindexreset",            StoreSettingKeyword,         DB_ID_PRINTERINDEXRESET},
    {"printerindexresetvalue",       StoreSettingNumber,       DB_ID_PRINTERINDEXRESETVALUE},
    {"printerposition",              StoreSettingNumber,       DB_ID_PRINTERPOSITION},
    {"printertimeformat",            StoreSettingKeyword,         DB_ID_PRINTERTIMEFORMAT},
    {"printerwritesequence1",        StoreSettingText,         DB_ID_PRINTERWRITESEQUENCESTRING},
    {"printerwritesequencemessage1", StoreSettingText,         DB_ID_PRINTERWRITESEQUENCEMESSAGE1},
    {"printertest",                  StoreSettingKeyword,         DB_ID_PRINTERTEST},
    {"printonimagefront",            StoreSettingKeyword,         DB_ID_PRINTONIMAGEFRONT},
    {"printonimagepositionx",        StoreSettingNumber,       DB_ID_PRINTONIMAGEPOSITIONX},
    {"printonimagepositiony",        StoreSettingNumber,       DB_ID_PRINTONIMAGEPOSITIONY},
    {"printonimagerear",             StoreSettingKeyword,         DB_ID_PRINTONIMAGEREAR},
    {"countonlymode",                StoreSettingKeyword,         DB_ID_COUNTONLYMODE},
    {"timedate",                     StoreDeviceText,   DB_ID_TIMEDATE},
    {"timedateutc",                  StoreDeviceText,   DB_ID_TIMEDATEUTC},
};
// clang-format on

} // namespace

constinit const std::span<const DpElementHandler> g_dpConfig = s_rows;
