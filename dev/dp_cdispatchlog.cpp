// Stores the logs and the results of diagnostic tests that a device library reports.

#include <algorithm>
#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_devicelog.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

static uint64_t NumberIn(std::string_view a_xml, std::string_view a_element)
{
    const std::string number = OsXmlElement(a_xml, a_element);
    return static_cast<uint64_t>(std::max(std::strtoll(number.c_str(), nullptr, 10), 0LL));
}

// Stores the files that a report names, and reads the log. The report contains either a single
// file, or several <datafile> elements, of which the first is the log.
static bool StoreFiles(DeviceLog* a_log, const std::string& a_content)
{
    std::vector<std::string> files;
    for (OsXmlElements each(a_content, "datafile"); each.Next();) {
        files.push_back(OsXmlElement(each.Content(), "filename"));
    }
    a_log->otherFiles.assign(files.begin() + (files.empty() ? 0 : 1), files.end());
    a_log->file = files.empty() ? OsXmlElement(a_content, "filename") : files.front();
    const std::string first = OsXmlElement(a_content, "datafile");
    return DevReadLog(a_log, NumberIn(first, "dataoffset"), NumberIn(first, "datasize")) ==
           OS_STS_SUCCESS;
}

bool DpStoreLog(CDispatch& a_reply, const std::string& a_content)
{
    if (a_reply.log == nullptr) {
        return true;
    }
    a_reply.log->type = OsXmlElement(a_content, "logtype");
    return StoreFiles(a_reply.log, a_content);
}

bool DpStoreDebugLog(CDispatch& a_reply, const std::string& a_content)
{
    if (a_reply.log == nullptr) {
        return true;
    }
    a_reply.log->file = OsXmlElement(a_content, "logfilename");
    return DevReadLog(a_reply.log) == OS_STS_SUCCESS;
}

// Stores the result of a test in its setting. The value "cycle" isn't replaced, because the part is
// still moving.
static bool StoreTest(CDispatch& a_reply, const std::string& a_type, const std::string& a_value)
{
    const DbLookup2* const lookup = a_reply.database.LookupLexicon(a_type.c_str());
    const DbSetting test = lookup == nullptr ? DbSetting() : DbAt(lookup->id);
    const DbLookupEnum* const current = test ? test.Word(test.Number(DbOf::KEPT)) : nullptr;
    if (current == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL %s", a_type.c_str());
        return false;
    }
    if (std::string_view(current->lexicon) == "cycle") {
        return true;
    }
    const DbLookupEnum* const value = test.Word(a_value);
    if (value == nullptr) {
        OS_LOG_ERROR("pdblookupenum is NULL %s", a_value.c_str());
        return false;
    }
    test.Try(value->value);
    return true;
}

bool DpStoreDiagnostic(CDispatch& a_reply, const std::string& a_content)
{
    for (const char* const time : {"diagendtime", "diagruntimeout"}) {
        const std::string value = OsXmlElement(a_content, time);
        if (!value.empty()) {
            a_reply.database.Config().SetNumber(time, NumberIn(a_content, time));
        }
    }
    // The report can contain several values. The type of each test is written before its value.
    std::string type = OsXmlElement(a_content, "diagnostictype");
    const char* rest = a_content.data();
    for (OsXmlElements values(a_content, "diagnosticvalue"); values.Next();) {
        const char* const place = values.Written().data();
        for (OsXmlElements types({rest, place}, "diagnostictype"); types.Next();) {
            type = types.Content();
        }
        rest = place;
        if (!values.Content().empty() && !StoreTest(a_reply, type, std::string(values.Content()))) {
            return false;
        }
    }
    const bool hasFile = !OsXmlElement(a_content, "filename").empty();
    return a_reply.log == nullptr || !hasFile || StoreFiles(a_reply.log, a_content);
}
