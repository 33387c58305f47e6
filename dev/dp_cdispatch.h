// CDispatch: what a device library reports in a reply goes to where it is kept.

#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "db/model/db_types.h"
#include "db/values/db_cdbdatum.h"
#include "dev/dev_types.h"

class CDatabase;
struct DeviceLog;

// While it lives, the values that this thread stores are the scanner's own: none is sent back.
struct DpFromScanner : CDbDoing {
    DpFromScanner() : CDbDoing(DB_STATE_DEVICEEXCHANGE) {}
};

// Decodes one reply.
class CDispatch {
public:
    // An opening's inquiry is kept apart from later ones. Without a_log nobody wants the logs in
    // it.
    CDispatch(CDatabase& a_database, EDBID_FIRMWARE a_part, bool a_isOpening,
              DeviceLog* a_log = nullptr)
        : database(a_database), part(a_part), isOpening(a_isOpening), log(a_log)
    {
    }

    // The status that the reply tells. Without one its reports make it a success; a reply that has
    // neither, or can't be read, is DEV_STS_FAIL.
    EDEVSTS Process(const std::string& a_reply);

    // The same for the word alone.
    static EDEVSTS StatusOf(std::string_view a_word);

    CDatabase& database;
    const EDBID_FIRMWARE part;
    const bool isOpening;
    DeviceLog* const log;
    std::optional<EDEVSTS> status; // once it has been read
};

// What becomes of an element. False refuses the rest of the reply.
struct DpRow {
    const char* element; // below its report
    bool (*store)(CDispatch& a_reply, const DpRow& a_row, const char* a_content);
    int id = 0;             // the capability that takes it
    const char* words = ""; // where the scanner knows fewer words than the capability
};

// A report: rows for its elements, or one that takes it whole.
struct DpReport {
    std::string_view name;
    std::span<const DpRow> rows;
    bool (*store)(CDispatch& a_reply, const std::string& a_content) = nullptr;
};
extern const std::span<const DpRow> g_dpConfig;      // dp_creportconfig.cpp
extern const std::span<const DpRow> g_dpVersion;     // dp_creportversion.cpp
extern const std::span<const DpRow> g_dpVersionUser; // dp_creportversion.cpp

// dp_cdispatchlog.cpp
bool DpStoreLog(CDispatch& a_reply, const std::string& a_content);
bool DpStoreDebugLog(CDispatch& a_reply, const std::string& a_content);
bool DpStoreDiagnostic(CDispatch& a_reply, const std::string& a_content);

// A signed decimal number, up to the first other character.
int DpNumber(const char* a_text);
