// Stores the logs and the results of diagnostic tests that a device library reports.

#include <algorithm>
#include <cstdlib>

#include "db/core/db_cdatabase.h"
#include "dev/dev_devicelog.h"
#include "dev/dp_cdispatch.h"
#include "os/base/os_coslog.h"
#include "os/document/os_xmlelement.h"

static uint64_t ReadNumberElement(std::string_view a_xml, std::string_view a_element)
{
    const std::string number = OsXmlReadElement(a_xml, a_element);
    return static_cast<uint64_t>(std::max(std::strtoll(number.c_str(), nullptr, 10), 0LL));
}

// Stores the paths of the files that a report names, and reads the first file, the log. The report
// names either a single file, or several files in <datafile> elements.
static bool StoreLogFiles(DeviceLog* a_log, const std::string& a_reportXml)
{
    std::vector<std::string> files;
    for (OsXmlElementIterator each(a_reportXml, "datafile"); each.Next();) {
        files.push_back(OsXmlReadElement(each.Content(), "filename"));
    }
    a_log->otherFiles.assign(files.begin() + (files.empty() ? 0 : 1), files.end());
    a_log->file = files.empty() ? OsXmlReadElement(a_reportXml, "filename") : files.front();
    const std::string first = OsXmlReadElement(a_reportXml, "datafile");
    return DevReadLogFile(a_log, ReadNumberElement(first, "dataoffset"),
                          ReadNumberElement(first, "datasize")) == OS_STS_SUCCESS;
}

bool DpStoreLogIfRequested(CDispatch& a_reply, const std::string& a_reportXml)
{
    if (a_reply.log == nullptr) {
        return true;
    }
    a_reply.log->type = OsXmlReadElement(a_reportXml, "logtype");
    return StoreLogFiles(a_reply.log, a_reportXml);
}

bool DpStoreDebugLogIfRequested(CDispatch& a_reply, const std::string& a_reportXml)
{
    if (a_reply.log == nullptr) {
        return true;
    }
    a_reply.log->file = OsXmlReadElement(a_reportXml, "logfilename");
    return DevReadLogFile(a_reply.log) == OS_STS_SUCCESS;
}

// Stores the result of a diagnostic test in the setting with the keyword a_testType. If the value
// of this setting is "cycle", the test is still being repeated, and the value isn't changed.
static bool StoreTestResult(CDispatch& a_reply, const std::string& a_testType,
                            const std::string& a_value)
{
    const DbLookup2* const lookup = a_reply.database.LookupLexicon(a_testType.c_str());
    const DbSetting test = lookup == nullptr ? DbSetting() : DbGetSetting(lookup->id);
    const DbValueNames* const current =
        test ? test.FindValueNames(test.GetNumber(DbValueKind::STORED)) : nullptr;
    if (current == nullptr) {
        OS_LOG_ERROR("pdblookup2 is NULL %s", a_testType.c_str());
        return false;
    }
    if (std::string_view(current->lexicon) == "cycle") {
        return true;
    }
    const DbValueNames* const value = test.FindValueNames(a_value);
    if (value == nullptr) {
        OS_LOG_ERROR("pdblookupenum is NULL %s", a_value.c_str());
        return false;
    }
    test.SetIfSupported(value->value);
    return true;
}

bool DpStoreDiagnosticsInDatabase(CDispatch& a_reply, const std::string& a_reportXml)
{
    for (const char* const time : {"diagendtime", "diagruntimeout"}) {
        const std::string value = OsXmlReadElement(a_reportXml, time);
        if (!value.empty()) {
            a_reply.database.Config().SetNumber(time, ReadNumberElement(a_reportXml, time));
        }
    }
    // The report can contain several tests, and some tests have no value. A value belongs to the
    // last type before it, or to the first type in the report if there is none before it.
    for (OsXmlElementIterator values(a_reportXml, "diagnosticvalue"); values.Next();) {
        const size_t place = values.GetRawContent().data() - a_reportXml.data();
        const size_t type = a_reportXml.rfind("<diagnostictype>", place);
        const std::string testType = OsXmlReadElement(
            a_reportXml.substr(type == a_reportXml.npos ? 0 : type), "diagnostictype");
        if (!values.Content().empty() &&
            !StoreTestResult(a_reply, testType, std::string(values.Content()))) {
            return false;
        }
    }
    const bool hasFile = !OsXmlReadElement(a_reportXml, "filename").empty();
    return a_reply.log == nullptr || !hasFile || StoreLogFiles(a_reply.log, a_reportXml);
}
