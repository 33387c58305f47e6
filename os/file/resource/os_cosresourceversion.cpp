// The functions of COsResource that return the version of a program or library.

#include "os/file/resource/os_cosresource.h"

#include <string>

#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"
#include "os/file/os_cosfile.h"
#include "os/process/os_costhread.h"

EOSSTS COsResource::GetVersion(const char* a_file, char* a_buffer, size_t a_size,
                               const char* a_name, bool a_noFallback)
try {
    if (a_buffer == nullptr || a_size == 0) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    *a_buffer = 0;
    const bool isLocal = a_file != nullptr && std::string_view(a_file) == g_osResourceLocal;
    if (a_file == nullptr || *a_file == 0 || (!isLocal && !COsFile::Exists(a_file))) {
        return OS_STS_FILENOTFOUND;
    }
    COsResource resource;
    if (resource.Open(a_file, a_name) == OS_STS_SUCCESS) {
        char version[64] = "";
        COsString::StrConvertVersion(version, sizeof version, true,
                                     std::string(resource.GetText()).c_str());
        return OsStrCopyToBuffer(a_buffer, a_size, version);
    }
    if (!a_noFallback) {
        return GetVersionInfo(a_file, a_buffer, a_size, false);
    }
    OS_LOG_DEBUG("Resource %s not found", a_name);
    return OS_STS_NOTAVAILABLE;
}
OS_CATCH(OS_STS_FAILED)

// Runs a program with an option and the path of a file. If the output contains a_word, returns
// true, and *a_rest receives the rest of the line after a_word.
static bool FindInProgramOutput(const char* a_program, const char* a_option,
                                const std::string& a_path, const char* a_word, std::string* a_rest)
{
    constexpr int timeout = 5000; // milliseconds
    COsThread program;
    if (program.Spawn(OS_SPAWNFLAGS_PIPES, a_program, a_program, a_option, a_path.c_str(),
                      nullptr) != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("popen failed...<%s>", a_program);
        return false;
    }
    bool found = false;
    char line[1024];
    unsigned length = 0;
    while (!found && program.SpawnReadLine(reinterpret_cast<unsigned char*>(line), sizeof(line),
                                           &length, timeout) == OS_STS_SUCCESS) {
        const std::string_view text(line, length);
        const size_t at = text.find(a_word);
        found = at != text.npos;
        if (found) {
            *a_rest = text.substr(at + std::string_view(a_word).size());
        }
    }
    program.SpawnStop(0);
    return found;
}

EOSSTS COsResource::GetVersionInfo(const char* a_file, char* a_buffer, size_t a_size, bool)
try {
    if (a_file == nullptr || a_buffer == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    const std::string path = GetPath(a_file);
    std::string version;
    if (!FindInProgramOutput("/usr/bin/file", "--brief", path, ".Net assembly", &version)) {
        OS_LOG_DEBUG("Not a .NET assembly so cannot determine version...<%s> <%s>", a_file,
                     path.c_str());
        return OS_STS_NOTAVAILABLE;
    }
    if (!FindInProgramOutput("/usr/bin/monodis", "--assembly", path, "Version:", &version)) {
        OS_LOG_DEBUG("Version: not found...<%s>", path.c_str());
        return OS_STS_NOTAVAILABLE;
    }
    COsString::SStrTrim(a_buffer, a_size, version.c_str());
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)
