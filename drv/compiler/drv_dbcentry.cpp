// The database compiler: reads the task and compiles each source.

#include "drv/compiler/drv_dbcentry.h"

#include <filesystem>
#include <functional>
#include <string>
#include <utility>

#include "drv/compiler/drv_dbcsource.h"
#include "drv/compiler/drv_dbcsteps.h"
#include "drv/compiler/drv_dbcsymbols.h"
#include "drv/compiler/drv_dbctext.h"
#include "drv/drv_entry.h"
#include "os/document/os_cosxml.h"
#include "os/file/os_cosfile.h"
#include "os/file/resource/os_cosresource.h"
#include "os/start/os_services.h"

namespace fs = std::filesystem;

namespace {

// Runs one task of the database compiler, from the XML of the task to the .edres files. ParseTask
// stores the folders and the target, Validate derives from them which sources to compile, then the
// symbols are loaded, and Compile handles the sources one after the other. Each source is read
// with its included files, merged if needed, converted by its step and written to the destination.
// The stages pass their results on in the members, so their order matters, and the first failure
// ends the task. The exported function starts the OS services around all this and uses a new
// object for each task.
class CDbc {
public:
    bool DbcEntry(const char* a_task);

private:
    EOSSTS ParseTask(const char* a_task);
    EOSSTS Validate();
    EOSSTS Compile();
    using Step = std::function<std::string(const std::string& a_source)>;
    EOSSTS Compile(const std::string& a_name, const char* a_mergedRootName,
                   const Step& a_step) const;

    // Looks in m_source, so ParseTask must have run.
    bool HasSource(const char* a_fileName) const
    {
        return COsFile::Exists((m_source / a_fileName).c_str());
    }

    fs::path m_include;
    fs::path m_source;
    fs::path m_destination;
    std::string m_target;
    // Validate sets these three flags. A false flag makes Compile skip the source, either because
    // the target doesn't include it or because the library already has the resource.
    bool m_hasDatabase = false;
    bool m_hasLabels = false;
    bool m_hasLookup = false;
    // The steps for the database and the lookup table keep a reference to this while they run.
    CDbcSymbols m_symbols;
};

} // namespace

bool CDbc::DbcEntry(const char* a_task)
{
    OS_LOG_DEBUG("CDbc::DbcEntry <%s>", a_task);
    if (ParseTask(a_task) != OS_STS_SUCCESS || Validate() != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("ParseTask failed...<%s>", a_task);
        return false;
    }
    // Must come before Compile, because the steps translate names to numbers with these symbols.
    // The table is loaded for every valid task, even if labels.dbc is the only source to compile.
    if (m_symbols.LoadLookupTable(m_include) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Lookup failed...<%s>", a_task);
        return false;
    }
    if (Compile() != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Compile failed...<%s>", a_task);
        return false;
    }
    OS_LOG_DEBUG("CDbc::DbcEntry success");
    return true;
}

EOSSTS CDbc::ParseTask(const char* a_task)
{
    COsXml xml;
    if (xml.DocumentLoad(a_task) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("DocumentLoad failed...<%s>", a_task);
        return OS_STS_FAILED;
    }
    // Walks through the children of the root element. Their order doesn't matter, unknown elements
    // are ignored, and the last one counts if a name is repeated. A task without children skips
    // the loop and fails in the check below.
    for (EOSSTS status = xml.NodeChild(); status == OS_STS_SUCCESS; status = xml.NodeSibling()) {
        const std::string name = OsXmlCurrentName(xml);
        const std::string content = OsXmlCurrentContent(xml);
        if (name == "include") {
            m_include = content;
        } else if (name == "source") {
            m_source = content;
        } else if (name == "destination") {
            m_destination = content;
        } else if (name == "target") {
            m_target = content;
        }
    }
    if (m_source.empty() || m_destination.empty() || m_target.empty()) {
        OS_LOG_SEVERE("Source, destination or target missing...<%s>", a_task);
        return OS_STS_FAILED;
    }
    if (m_include.empty()) {
        m_include = m_source;
    }
    return OS_STS_SUCCESS;
}

// Tells whether a resource can be opened from g_osResourceLocal. Validate accepts this in place of
// a missing source if the target is "product".
static bool HasResource(const char* a_name)
{
    COsResource resource;
    return resource.Open(g_osResourceLocal, a_name) == OS_STS_SUCCESS;
}

// Checks the <target> of the task, and determines which sources are compiled. Fails if a required
// source is missing (see DbcEntry).
EOSSTS CDbc::Validate()
{
    const bool isProduct = m_target == "product";
    if (!isProduct && m_target != "component") {
        OS_LOG_SEVERE("Unrecognized target...<%s>", m_target.c_str());
        return OS_STS_FAILED;
    }
    m_hasLabels = HasSource("labels.dbc");
    // For example, a product without labels.dbc passes if the LABELS resource exists. m_hasLabels
    // then stays false, and no labels.edres is written.
    if (!m_hasLabels && !(isProduct && HasResource("LABELS"))) {
        OS_LOG_SEVERE(isProduct ? "labels.dbc and LABELS resource is missing...<%s>"
                                : "labels.dbc is missing...<%s>",
                      (m_source / "labels.dbc").c_str());
        return OS_STS_FAILED;
    }
    m_hasLookup = HasSource("lookup.dbc");
    if (!m_hasLookup && !(isProduct && HasResource("LOOKUP"))) {
        OS_LOG_SEVERE("lookup.dbc is missing...");
        return OS_STS_FAILED;
    }
    // Unlike the other two sources, database.dbc can't be replaced by an existing resource.
    m_hasDatabase = isProduct;
    if (m_hasDatabase && !HasSource("database.dbc")) {
        OS_LOG_SEVERE("database.dbc is missing...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbc::Compile()
{
    // Each step runs only if the ones before it succeeded. If the labels fail, lookup.dbc isn't
    // compiled, but a database.edres that has just been written stays in the destination.
    EOSSTS status = OS_STS_SUCCESS;
    if (m_hasDatabase) {
        status = Compile("database", "db", [this](const std::string& a_source) {
            return DbcCompileDatabase(a_source, m_symbols);
        });
    }
    if (status == OS_STS_SUCCESS && m_hasLabels) {
        status = Compile("labels", "labels", DbcCompileLabels);
    }
    if (status == OS_STS_SUCCESS && m_hasLookup) {
        // Null means that included files aren't merged. OpenSource still reads them, so an include
        // that can't be read makes this step fail too.
        status = Compile("lookup", nullptr, [this](const std::string& a_source) {
            return DbcCompileSettingLookup(a_source, m_symbols);
        });
    }
    return status;
}

// Compiles a source. a_mergedRootName is the name of its root element, or null to leave out
// included files.
EOSSTS CDbc::Compile(const std::string& a_name, const char* a_mergedRootName,
                     const Step& a_step) const
{
    const fs::path path = m_source / (a_name + ".dbc");
    CDbcSource source;
    if (source.OpenSource(path) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("OpenSource failed...<%s>", path.c_str());
        return OS_STS_FAILED;
    }
    // Merging needs the included files that OpenSource has collected, so it can't come first.
    if (a_mergedRootName != nullptr && source.MergeSource(a_mergedRootName) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("MergeDbSource failed...");
        return OS_STS_FAILED;
    }
    const std::string text = a_step(source.GetText());
    // The steps return the text itself rather than a status, so an empty text stands for a
    // failure.
    if (text.empty()) {
        OS_LOG_SEVERE("Parse failed...<%s>", path.c_str());
        return OS_STS_FAILED;
    }
    const fs::path output = m_destination / (a_name + ".edres");
    constexpr size_t maxSize = 0xffffff; // the header has six hexadecimal digits for the size
    // 0xffffff is 16777215, the largest number with six hexadecimal digits. One byte more would
    // need a seventh digit and break the fixed width. The check also ensures that the size fits
    // into the uint32_t below.
    if (text.size() > maxSize) {
        OS_LOG_SEVERE("resource is too large...<%s> %zu", output.c_str(), text.size());
        return OS_STS_NOROOM;
    }
    return COsFile::WriteFile(output.c_str(), text.c_str(), false, false, -1,
                              static_cast<uint32_t>(text.size()));
}

namespace {

// Starts the OS services for the compiler, which converts .dbc files to resources (DbcEntry). If a
// driver is already running in this process, the compiler uses the driver's services.
class CompilerServicesScope {
public:
    CompilerServicesScope()
    {
        // The services get these arguments through a global variable. The previous value is put
        // back right after the start, so that other code in the process doesn't see the compiler's
        // arguments.
        const char* arguments = std::exchange(g_szOsXml, "<arguments>\n"
                                                         "\t<uniquename>driver</uniquename>\n"
                                                         "\t<entity>driver</entity>\n"
                                                         "\t<loglevel>0</loglevel>\n"
                                                         "</arguments>\n");
        isRunning = OsServicesTryStart(nullptr);
        g_szOsXml = arguments;
    }
    ~CompilerServicesScope() { OsServicesStop(); }
    // A copy would stop the services a second time in its destructor.
    CompilerServicesScope(const CompilerServicesScope&) = delete;
    CompilerServicesScope& operator=(const CompilerServicesScope&) = delete;

    bool isRunning = false;
};

} // namespace

const char* DbcEntry(const char* a_task)
{
    // Must be created before the task is processed and destroyed after it, because the code in the
    // callback uses the services.
    const CompilerServicesScope services;
    return DrvProcessTask(a_task, "<status>fail</status>", [&](const char* a_given) {
        // If the services didn't start, no CDbc is created and the task counts as failed. Null
        // reports the failure to DrvProcessTask, which has received the text for this case as an
        // argument.
        return services.isRunning && CDbc().DbcEntry(a_given) ? "<status>success</status>"
                                                              : nullptr;
    });
}
