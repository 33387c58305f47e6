// The path functions of COsFile.

#include "os/file/os_cosfileimpl.h"

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <string>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/text/os_strgive.h"

char* COsFile::PathNormalize(char* a_path, char a_separator)
{
    if (a_path == nullptr) {
        return nullptr;
    }
    const bool isNetworkName = a_path[0] == '\\' && a_path[1] == '\\';
    char* end = isNetworkName ? a_path + 2 : a_path;
    bool inRun = false;
    for (const char* from = end; *from != '\0'; ++from) {
        const bool isSeparator = *from == '/' || *from == '\\';
        if (!isSeparator) {
            *end++ = *from;
        } else if (!inRun) {
            *end++ = a_separator;
        }
        inRun = isSeparator;
    }
    *end = '\0';
    return end;
}

char* COsFile::PathSet(char* a_destination, size_t a_size, const char* a_source)
{
    if (a_destination == nullptr || a_source == nullptr || a_size == 0) {
        OS_LOG_SEVERE("null argument...%p %d", static_cast<void*>(a_destination),
                      static_cast<int>(a_size));
        return a_destination;
    }
    const size_t length = std::strlen(a_source);
    if (length >= a_size) {
        OS_LOG_SEVERE("buffer overflow...%u <%s>", static_cast<unsigned>(a_size), a_source);
        a_destination[0] = '\0';
        return a_destination;
    }
    std::memmove(a_destination, a_source, length + 1);
    return PathNormalize(a_destination, '/');
}

void COsFile::PathAppend(char* a_path, size_t a_size, const char* a_component)
try {
    if (a_path == nullptr || a_component == nullptr) {
        OS_LOG_SEVERE("null argument...%p %d", static_cast<void*>(a_path),
                      static_cast<int>(a_size));
        return;
    }
    if (a_component[0] != '\0' && a_component[1] == ':') {
        OS_LOG_DEBUG("PathAppend stripping drive letter...<%s>", a_component);
        a_component += 2;
    }
    std::string joined = std::string(a_path) + '/' + a_component;
    PathNormalize(joined.data(), '/');
    PathSet(a_path, a_size, joined.c_str());
}
OS_CATCH()

// Appends nothing, because programs have no file name extension on Linux. Only normalizes the path.
void COsFile::PathAppendExe(char* a_path, size_t)
{
    if (a_path == nullptr) {
        OS_LOG_SEVERE("a_szPath is null...");
        return;
    }
    PathNormalize(a_path, '/');
}

void COsFile::PathAppendDll(char* a_path, size_t a_size)
{
    if (a_path == nullptr) {
        OS_LOG_SEVERE("a_szPath is null...");
        return;
    }
    const size_t length = std::strlen(a_path);
    const bool hasSuffix = length > 2 && strcasecmp(a_path + length - 3, ".so") == 0;
    const std::string library = std::string(a_path) + (hasSuffix ? "" : ".so");
    PathSet(a_path, a_size, library.c_str());
}

void COsFile::PathRemoveTrailingSlash(char* a_path)
{
    char* end = PathNormalize(a_path, '/');
    if (end != a_path && end[-1] == '/') {
        end[-1] = '\0';
    }
}

void COsFile::PathSplit(char* a_path, uint32_t* a_folderLength, char** a_last)
{
    PathNormalize(a_path, '/');
    char* slash = a_path == nullptr ? nullptr : std::strrchr(a_path, '/');
    if (a_folderLength != nullptr) {
        *a_folderLength = slash == nullptr ? 0 : static_cast<uint32_t>(slash - a_path);
    }
    if (a_last != nullptr) {
        *a_last = slash == nullptr ? a_path : slash + 1;
    }
}

std::pair<std::string, std::string> OsSplitPath(const std::string& a_path)
{
    const size_t slash = a_path.rfind('/');
    return {slash == std::string::npos ? "." : a_path.substr(0, slash + 1),
            a_path.substr(slash + 1)}; // npos + 1 is 0
}

// Returns the absolute path of an existing file or folder. Resolves symbolic links to folders. If
// a_name itself is a link to a file, keeps the name of the link.
static EOSSTS ResolvePath(const std::string& a_name, std::string* a_absolutePath)
{
    struct stat state;
    if (stat(a_name.c_str(), &state) != 0) {
        return OS_STS_FILENOTFOUND;
    }
    const auto [folder, last] =
        S_ISDIR(state.st_mode) ? std::pair(a_name, std::string()) : OsSplitPath(a_name);
    char resolved[PATH_MAX];
    if (realpath(folder.c_str(), resolved) == nullptr) {
        OS_LOG_SEVERE("chdir failed...<%s>", folder.c_str());
        return OS_STS_FAILED;
    }
    *a_absolutePath = resolved;
    if (!last.empty()) {
        *a_absolutePath += (a_absolutePath->back() == '/' ? "" : "/") + last;
    }
    return OS_STS_SUCCESS;
}

EOSSTS OsGetAbsolutePath(const std::string& a_name, std::string* a_path)
{
    const bool isParent = a_name == "..";
    const EOSSTS status = ResolvePath(isParent ? "." : a_name, a_path);
    // If the parent is the root folder, the result is an empty string, because callers append "/"
    // and a name.
    if (status == OS_STS_SUCCESS && isParent) {
        a_path->resize(a_path->rfind('/'));
    }
    return status;
}

EOSSTS COsFile::PathAbsolute(char* a_out, size_t a_size, const char* a_name)
try {
    if (a_out == nullptr || a_size == 0) {
        OS_LOG_ERROR("a_szAbsolute is null...");
        return OS_STS_FAILED;
    }
    if (a_name == nullptr) {
        OS_LOG_ERROR("a_szName is null...");
        return OS_STS_FAILED;
    }
    if (a_name[0] == '\0') {
        OS_LOG_DEBUG("a_szName is empty...");
        return OS_STS_SUCCESS;
    }
    const std::string name = a_name; // a copy, because a_name may be a_out
    a_out[0] = '\0';
    std::string path;
    const EOSSTS status = OsGetAbsolutePath(name, &path);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    return OsStrCopyToBuffer(a_out, a_size, path) == OS_STS_SUCCESS ? OS_STS_SUCCESS
                                                                    : OS_STS_FAILED;
}
OS_CATCH(OS_STS_FAILED)

bool OsIsSafeFileName(const std::string& a_name)
{
    return !a_name.empty() && a_name != "." && a_name != ".." &&
           std::none_of(a_name.begin(), a_name.end(), [](unsigned char a_character) {
               return a_character < ' ' || std::strchr("/\\*?", a_character) != nullptr;
           });
}

EOSSTS COsFile::GetCurrentDir(char* a_buffer, size_t a_size)
{
    if (a_buffer == nullptr) {
        return OS_STS_FAILED;
    }
    if (getcwd(a_buffer, a_size) != nullptr) {
        return OS_STS_SUCCESS;
    }
    const bool isTooLong = errno == ERANGE;
    if (a_size > 0) {
        a_buffer[0] = '\0';
    }
    return isTooLong ? OS_STS_NOROOM : OS_STS_FAILED;
}

EOSSTS COsFile::SetCurrentDir(const char* a_folder)
{
    if (a_folder == nullptr) {
        OS_LOG_ERROR("a_szDirectory is NULL...");
        return OS_STS_BADARGUMENT;
    }
    return chdir(a_folder) == 0 ? OS_STS_SUCCESS : OS_STS_FAILED;
}
