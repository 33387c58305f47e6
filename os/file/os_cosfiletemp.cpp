// The functions of COsFile that return file names: for temporary files, for files in the log
// folder, and derived from any text.

#include "os/file/os_cosfile.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <random>

#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_strgive.h"
#include "os/config/os_coscfg.h"

EOSSTS COsFile::GetTempDir(char* a_buffer, size_t a_size)
try {
    if (a_buffer == nullptr) {
        OS_LOG_ERROR("a_szTempDir is null...");
        return OS_STS_BADARGUMENT;
    }
    std::string folder = COsCfg::GetText(OS_CFGTAG_TMP_DIRECTORY);
    PathNormalize(folder.data(), '/');
    if (folder[0] != '\0' && !OsPathExists(folder)) {
        std::ignore = Create(folder.c_str()); // callers notice if the folder is missing
    }
    return OsStrCopyToBuffer(a_buffer, a_size, folder.c_str());
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::GetTempDirFromOs(char* a_buffer, size_t a_size)
{
    const char* const folder = std::getenv("TMPDIR");
    const bool isSet = folder != nullptr && folder[0] != '\0';
    return OsStrCopyToBuffer(a_buffer, a_size, isSet ? folder : "/tmp");
}

// Replaces the letters XXXXXX at the end of a path by other letters and digits.
static std::string ReplaceByRandomLetters(std::string a_path)
{
    constexpr std::string_view letters =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    std::random_device random;
    std::generate(a_path.end() - 6, a_path.end(),
                  [&] { return letters[random() % letters.size()]; });
    return a_path;
}

EOSSTS COsFile::GetTempName(const char* a_folder, char* a_out, const char* a_prefix, size_t a_size)
try {
    if (a_folder == nullptr || a_out == nullptr || a_prefix == nullptr) {
        OS_LOG_ERROR("%s is NULL...", a_folder == nullptr ? "a_szTempDir"
                                      : a_out == nullptr  ? "a_szTempName"
                                                          : "a_szTempPrefix");
        return OS_STS_BADARGUMENT;
    }
    const std::string folder = a_folder;
    const bool needsSlash = !folder.empty() && folder.back() != '/' && folder.back() != '\\';
    const std::string pattern = folder + (needsSlash ? "/" : "") + a_prefix + "XXXXXX";
    if (pattern.size() >= std::min(a_size, g_osPathSize)) {
        OS_LOG_ERROR("mkstemp failed...");
        return OS_STS_FAILED;
    }
    constexpr int tries = 10;
    for (int i = 0; i < tries; ++i) {
        const std::string path = ReplaceByRandomLetters(pattern);
        if (OsOpenFile(path, O_WRONLY | O_CREAT | O_EXCL, 0600)) {
            OsUnlink(path);
            std::strcpy(a_out, path.c_str());
            return OS_STS_SUCCESS;
        }
        OS_LOG_ERROR("mkstemp failed, retrying...<%s>", pattern.c_str());
        COsTime::Sleep(0, OS_SOURCE, __LINE__);
    }
    OS_LOG_ERROR("mkstemp failed...");
    a_out[0] = '\0';
    return OS_STS_FAILED;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::GetLogTempName(const char* a_name, char* a_out, size_t a_size)
try {
    const OsTimeRecord now = OsLocalTime();
    char time[32];
    std::snprintf(time, sizeof(time), "%02d%02d%02d", now.hour, now.minute, now.second);
    std::string path =
        COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) + std::string("/") + time + OsStrOrDefault(a_name);
    PathNormalize(path.data(), '/');
    return OsStrCopyToBuffer(a_out, a_size, path.c_str());
}
OS_CATCH(OS_STS_FAILED)

void COsFile::GetSafeFileName(char* a_out, size_t a_size, const char* a_text)
try {
    if (a_out == nullptr || a_size == 0 || a_text == nullptr) {
        OS_LOG_ERROR("GetSafeFileName failed (bad argument)...%p %u %p", static_cast<void*>(a_out),
                     static_cast<unsigned>(a_size), static_cast<const void*>(a_text));
        return;
    }
    const size_t length = std::strlen(a_text);
    if (a_size <= length) {
        OS_LOG_ERROR("GetSafeFileName failed (destination string is too short...%s", a_text);
        return;
    }
    std::transform(a_text, a_text + length + 1, a_out, [](char c) {
        const bool isSafe = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
                            (c >= '0' && c <= '9') || c == '-' || c == '_' || c == '\0';
        return isSafe ? c : '_';
    });
}
OS_CATCH()
