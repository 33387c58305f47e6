#include "os/file/os_cosfileinuse.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <tuple>

#include "os/base/memory/os_cosmem.h"
#include "os/base/text/os_cosstring.h"
#include "os/process/os_costhread.h"

static constexpr std::string_view s_blanks = " \t";

// Searches a line of lsof's output for a path that begins with one of a_pathPrefixes. Returns the
// path, which extends to the end of the line, or an empty string.
static std::string_view FindPathInLsofLine(std::string_view a_line,
                                           const std::vector<std::string>& a_pathPrefixes)
{
    for (const std::string& file : a_pathPrefixes) {
        for (size_t at = a_line.find(file, 2); at != a_line.npos; at = a_line.find(file, at + 1)) {
            if (s_blanks.find(a_line[at - 1]) != s_blanks.npos) {
                return a_line.substr(at);
            }
        }
    }
    return {};
}

// Parses a line of lsof's output, such as "tail 4242 0 3r REG 8,1 10 77 /var/log/a.log". Returns
// false if the line doesn't describe a file whose path begins with one of a_pathPrefixes.
static bool ParseLsofLine(std::string_view a_line, const std::vector<std::string>& a_pathPrefixes,
                          OsFileAndProcess* a_record)
{
    const std::string_view file = FindPathInLsofLine(a_line, a_pathPrefixes);
    const size_t begin = std::min(a_line.find_first_not_of(s_blanks), a_line.size());
    const size_t end = std::min(a_line.find_first_of(s_blanks, begin), a_line.size());
    const uint64_t pid = std::strtoull(std::string(a_line.substr(end)).c_str(), nullptr, 10);
    if (file.empty() || pid == 0) {
        return false;
    }
    OsStrCopyOrTruncate(a_record->program, sizeof(a_record->program),
                        a_line.substr(begin, end - begin));
    OsStrCopyOrTruncate(a_record->file, sizeof(a_record->file), file);
    a_record->processId = pid;
    return true;
}

static bool CompareOsFileAndProcess(const OsFileAndProcess& a_left, const OsFileAndProcess& a_right)
{
    const int order = std::strcmp(a_left.program, a_right.program);
    const int fileOrder = order != 0 ? order : std::strcmp(a_left.file, a_right.file);
    return fileOrder != 0 ? fileOrder < 0 : a_left.processId < a_right.processId;
}

bool OsContainsProcess(const std::vector<OsFileAndProcess>& a_records, uint64_t a_processId)
{
    return std::any_of(
        a_records.begin(), a_records.end(),
        [a_processId](const OsFileAndProcess& a_user) { return a_user.processId == a_processId; });
}

// The output of lsof is processed line by line, because it can have several megabytes.
bool OsFindProcessesWithOpenFiles(const std::vector<std::string>& a_paths, bool a_onePerProcess,
                                  size_t a_maxRecords, std::vector<OsFileAndProcess>* a_records)
{
    constexpr int notFound = 127; // the exit code of env if lsof isn't installed
    constexpr int limit = 60'000; // milliseconds
    constexpr const char* program = "/usr/bin/env";
    constexpr const char* locale = "LC_ALL=C.UTF-8"; // otherwise lsof escapes non-ASCII letters
    COsThread lsof;
    if (lsof.Spawn(OS_SPAWNFLAGS_PIPES, program, "env", locale, "lsof", "-l", "-P", "-n",
                   nullptr) != OS_STS_SUCCESS) {
        return false;
    }
    char line[8192];
    unsigned length = 0;
    bool isEmpty = true;
    EOSSTS status = OS_STS_SUCCESS;
    while (a_records->size() < a_maxRecords &&
           ((status = lsof.SpawnReadLine(reinterpret_cast<unsigned char*>(line), sizeof(line),
                                         &length, limit)) == OS_STS_SUCCESS ||
            status == OS_STS_NOROOM)) {
        isEmpty = false;
        OsFileAndProcess user = {};
        const std::string_view text(line, strcspn(line, "\r\n"));
        if (ParseLsofLine(text, a_paths, &user) &&
            !(a_onePerProcess && OsContainsProcess(*a_records, user.processId))) {
            a_records->push_back(user);
        }
    }
    if (status == OS_STS_PEERDIED) {
        std::ignore = lsof.SpawnWait(limit); // lsof has closed its output: wait for its exit code
    }
    lsof.SpawnStop(0);
    std::sort(a_records->begin(), a_records->end(), CompareOsFileAndProcess);
    if (isEmpty || status == OS_STS_TIMEOUT || lsof.SpawnExitCode() == notFound) {
        OS_LOG_ERROR("fread failed...<lsof> %d %d", status, lsof.SpawnExitCode());
        return false;
    }
    return true;
}

EOSSTS COsFile::FilesInUse(const char* const* a_files, OsFileAndProcess** a_rows,
                           bool a_onePerProcess)
try {
    constexpr size_t rows = 256;
    if (a_files == nullptr || a_rows == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    *a_rows = nullptr;
    std::vector<std::string> files;
    for (; *a_files != nullptr && **a_files != '\0'; ++a_files) {
        files.emplace_back(*a_files);
    }
    std::vector<OsFileAndProcess> users;
    if (!files.empty() && !OsFindProcessesWithOpenFiles(files, a_onePerProcess, rows - 1, &users)) {
        return OS_STS_FAILED;
    }
    OsBuffer<OsFileAndProcess> table;
    if (!table.Alloc(rows, OS_SOURCE, __LINE__)) {
        OS_LOG_ERROR("OsMemAlloc failed...");
        return OS_STS_NOROOM;
    }
    std::copy(users.begin(), users.end(), table.Get());
    *a_rows = table.Release();
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)
