// CDispatch: reads the reply of a device library, and stores its data in the database.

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

// While an object of this type exists, values that this thread stores in the database aren't sent
// to the scanner. Use this to store values that the scanner has reported.
struct DpFromScannerScope : CDbStateScope {
    DpFromScannerScope() : CDbStateScope(DB_STATE_DEVICEEXCHANGE) {}
};

// Reads a reply of a device library, and stores its data in the database. Create a new object for
// each reply.
class CDispatch {
public:
    // a_isInterfaceOpenReply is true for the reply to <interfaceopen>. a_log receives a log that
    // the reply contains. If a_log is null, logs are ignored.
    CDispatch(CDatabase& a_database, EDBID_FIRMWARE a_device, bool a_isInterfaceOpenReply,
              DeviceLog* a_log = nullptr)
        : database(a_database), part(a_device), isInterfaceOpenReply(a_isInterfaceOpenReply),
          log(a_log)
    {
    }

    // Stores the data from a reply in the database, and returns the status of the reply. If the
    // reply has reports but no status, the result is DEV_STS_SUCCESS. Returns DEV_STS_FAIL if the
    // reply can't be read or stored.
    EDEVSTS Process(const std::string& a_reply);

    // Returns the status for a keyword in a reply, such as "paperjam", or DEV_STS_FAIL if the
    // keyword is unknown.
    static EDEVSTS ParseStatus(std::string_view a_keyword);

    CDatabase& database;
    const EDBID_FIRMWARE part;
    const bool isInterfaceOpenReply;
    DeviceLog* const log;
    std::optional<EDEVSTS> status; // empty until Process has found it in the reply
};

// How to store one element of a report.
struct DpElementHandler {
    const char* element; // name of the element
    // Stores the element. Returns false on failure: the rest of the reply is then ignored.
    bool (*store)(CDispatch& a_reply, const DpElementHandler& a_row, const char* a_content);
    int id = 0;                       // the setting in which the value is stored, if any
    const char* allowedKeywords = ""; // accepted keywords, separated by spaces; empty: all
};

// How to process a report: `rows` contains a handler for each of its elements, or `store` processes
// the complete report.
struct DpReportHandler {
    std::string_view name;
    std::span<const DpElementHandler> rows;
    bool (*store)(CDispatch& a_reply, const std::string& a_content) = nullptr;
};
extern const std::span<const DpElementHandler> g_dpConfig;      // dp_creportconfig.cpp
extern const std::span<const DpElementHandler> g_dpVersion;     // dp_creportversion.cpp
extern const std::span<const DpElementHandler> g_dpVersionUser; // dp_creportversion.cpp

// ---- Defined in dp_cdispatchlog.cpp

// Reads the log file whose name is in a_reportXml, and stores its content in *a_reply.log. Does
// nothing if a_reply.log is null. Returns false if the file can't be read.
bool DpStoreLogIfRequested(CDispatch& a_reply, const std::string& a_reportXml);
// Reads the debug log whose file name is in a_reportXml, and stores the content in *a_reply.log.
// Does nothing if a_reply.log is null. Returns false if the file can't be read.
bool DpStoreDebugLogIfRequested(CDispatch& a_reply, const std::string& a_reportXml);
// Stores the results of diagnostic tests in the database. If a_reportXml also names a log file, and
// a_reply.log isn't null, reads this file into *a_reply.log.
bool DpStoreDiagnosticsInDatabase(CDispatch& a_reply, const std::string& a_reportXml);

// ---- Defined in dp_cdispatch.cpp

// Returns the signed decimal number at the start of a_text, or 0 if there is none.
int DpParseNumber(const char* a_text);
