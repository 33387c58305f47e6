// Sets the path of the log file, the debug level and the filter of the log.

#include <algorithm>
#include <cstdlib>
#include <dlfcn.h>

#include "os/base/os_cfgvalue.h"
#include "os/base/os_coslogimpl.h"
#include "os/base/text/os_strgive.h"
#include "os/base/text/os_strlower.h"

namespace {

std::vector<std::string_view> SplitWords(std::string_view a_text, std::string_view a_separators)
{
    std::vector<std::string_view> words;
    size_t begin = 0;
    while ((begin = a_text.find_first_not_of(a_separators, begin)) != std::string_view::npos) {
        const size_t end = std::min(a_text.find_first_of(a_separators, begin), a_text.size());
        words.push_back(a_text.substr(begin, end - begin));
        begin = end;
    }
    return words;
}

// Words that the log filter can contain instead of the names of source files (see COsLog::Setup).
constexpr struct {
    std::string_view word;
    std::string_view sources;
} s_filterAliases[] = {
    {"twain", "tavdat twn_ db_cdbdatum"},
    {"wire", "tavhal tavprot"},
    {"xml", "twn_ctwngui img_cimgmirel"},
};

std::string ExpandFilterAliases(std::string_view a_filter)
{
    std::string filter;
    for (const std::string_view word : SplitWords(a_filter, " \t")) {
        const std::string lower = OsToLower(word);
        const auto group = std::find_if(std::begin(s_filterAliases), std::end(s_filterAliases),
                                        [&](const auto& a_group) { return a_group.word == lower; });
        filter += filter.empty() ? "" : " ";
        filter += group == std::end(s_filterAliases) ? lower : group->sources;
    }
    return filter;
}

// Replaces an environment variable at the beginning of a path, as in "@HOME@/tav.log", by its
// value, or by "." if it isn't set.
//
// If the path doesn't start with "@", copies it unchanged and returns false. An "@" at another
// position doesn't matter, because the names of home folders may contain this character.
bool ExpandEnvVariable(std::string_view a_path, std::string* a_expanded)
{
    const size_t end = a_path.rfind('@');
    if (!a_path.starts_with('@') || end == 0) {
        *a_expanded = a_path;
        return false;
    }
    const char* value = std::getenv(std::string(a_path.substr(1, end - 1)).c_str());
    *a_expanded = value == nullptr || *value == '\0' ? "." : value;
    *a_expanded += a_path.substr(end + 1);
    return true;
}

std::string GetLibraryFileName()
{
    Dl_info info = {};
    if (dladdr(reinterpret_cast<void*>(&GetLibraryFileName), &info) == 0 ||
        info.dli_fname == nullptr) {
        return {};
    }
    const std::string_view path = info.dli_fname;
    return std::string(path.substr(path.rfind('/') + 1));
}

// Returns the path of the log file that is used until COsLog::Setup changes it. If a_logFile starts
// with an environment variable, adds the file name of this library: "@HOME@/tav.log" becomes
// "/home/user/tav_scancore.so.log".
std::string CreateInitialLogPath(const char* a_logFile)
{
    std::string path;
    if (a_logFile == nullptr || !ExpandEnvVariable(a_logFile, &path)) {
        return path;
    }
    std::replace(path.begin(), path.end(), '\\', '/');
    const size_t name = path.rfind('/') + 1;
    const size_t extension = path.rfind('.');
    if (extension != std::string::npos && extension >= name) {
        path.resize(extension);
    }
    return path + "_" + GetLibraryFileName() + ".log";
}

} // namespace

void OsLogSettings::SetSourceFileFilter(std::string_view a_filter)
{
    filter = a_filter;
    includedSources.clear();
    excludedSources.clear();
    for (const std::string_view word : SplitWords(filter, " ")) {
        if (word.front() == '~') {
            excludedSources.emplace_back(word.substr(1));
        } else {
            includedSources.emplace_back(word);
        }
    }
}

bool OsLogSettings::IsSourceFileLogged(std::string_view a_fileName) const
{
    const auto isPart = [&](const std::string& a_word) {
        return a_fileName.find(a_word) != std::string_view::npos;
    };
    return (includedSources.empty() ||
            std::any_of(includedSources.begin(), includedSources.end(), isPart)) &&
           std::none_of(excludedSources.begin(), excludedSources.end(), isPart);
}

COsLogImpl::COsLogImpl(COsLog& a_log, const char* a_logFile, unsigned a_debugLevel,
                       const char* a_filter)
    : m_assertMode(static_cast<int>(OsGetEnvLong("TAV_ASSERT", 3))), m_log(a_log)
{
    auto settings = std::make_shared<OsLogSettings>();
    settings->path = CreateInitialLogPath(a_logFile);
    settings->SetSourceFileFilter(OsStrOrDefault(a_filter));
    m_isDisabled = settings->path.empty();
    m_settings = std::move(settings);
    ApplyDebugLevel(a_debugLevel);
    ForgetLogLineSlotsOfThreads();
}

void COsLogImpl::ApplyDebugLevel(unsigned a_level)
{
    static constexpr struct {
        unsigned bit;
        std::atomic<bool> COsLogImpl::*flag;
        bool isKept; // if true, the bit also remains set in g_logLevel
    } switches[] = {
        {OS_LOGLEVEL_DUMP, &COsLogImpl::m_isLabelDumpOn, false},
        {OS_LOGLEVEL_MDNS, &COsLogImpl::m_isMdnsLogged, false},
        {OS_LOGLEVEL_NETXFER, &COsLogImpl::m_isNetworkDataLogged, false},
        {OS_LOGLEVEL_FIND, &COsLogImpl::m_areFailedLookupsLogged, false},
        {OS_LOGLEVEL_ERRORSONLY, &COsLogImpl::m_isErrorsOnly, true},
    };
    m_requestedLevel = a_level;
    for (const auto& row : switches) {
        if ((a_level & row.bit) != 0) {
            this->*row.flag = true;
            a_level &= row.isKept ? ~0U : ~row.bit;
        }
    }
    m_log.SetDebugLevel(a_level);
}

void COsLogImpl::ChangeSettings(const std::function<void(OsLogSettings&)>& a_change)
{
    const OsGuard guard(m_changeLock);
    auto settings = std::make_shared<OsLogSettings>(*m_settings.load());
    a_change(*settings);
    m_settings = std::move(settings);
}

void COsLogImpl::Setup(const char* a_logFile, unsigned a_debugLevel, const char* a_filter,
                       unsigned char* a_dsState)
{
    const std::string oldPath = GetLogFilePath();
    std::string newPath = oldPath;
    if (a_logFile != nullptr) {
        ExpandEnvVariable(a_logFile, &newPath);
    }
    m_mustCheckDebugFolder = true;
    if (newPath.empty()) {
        m_isDisabled = 1;
        return;
    }
    // Normally, the first line that is logged empties the log file. OS_LOGLEVEL_PRESERVE prevents
    // this.
    if ((a_debugLevel & OS_LOGLEVEL_PRESERVE) != 0) {
        m_isFilePreserved = true;
    }
    ChangeSettings([&](OsLogSettings& a_settings) {
        a_settings.path = newPath;
        if (a_filter != nullptr) {
            a_settings.SetSourceFileFilter(ExpandFilterAliases(a_filter));
        }
    });
    // Set the new path before m_isNewFile. Otherwise, another thread could empty the old log file.
    m_isNewFile = a_logFile != nullptr && (m_isNewFile || newPath != oldPath);
    m_isDisabled = 0;
    ApplyDebugLevel(a_debugLevel);
    m_log.SetDebugLevel(m_log.GetDebugLevel() & ~OS_LOGLEVEL_PRESERVE);
    if (a_dsState != nullptr) {
        m_dsState = a_dsState;
    }
    StartLogCollector(newPath);
    if (m_log.GetDebugLevel() != 0) {
        m_log.Message(OS_SOURCE, __LINE__, OS_LOGFLAG_EXCHANGE, "### OsServicesStart...");
    }
}
