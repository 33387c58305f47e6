// Functions that read, write, copy and move complete files.

#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_strgive.h"
#include "os/file/os_cosfileimpl.h"
#include "os/file/os_ownedfile.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/stat.h>

EOSSTS OsOpenAndLockFile(COsFileImpl* a_file, const char* a_name, EOSFILEOPEN a_open,
                         EOSFILEACCESS a_access, EOSLOGFLAG a_logLevel, int a_lockTimeoutMs)
{
    constexpr int tries = 100;
    for (int i = 0; i < tries; ++i) {
        EOSSTS status = a_file->Open(a_name, a_open, a_access, OS_FILESHARE_READWRITE);
        if (status == OS_STS_FILENOTFOUND && a_open == OS_FILEOPEN_EXISTING) {
            return status; // another process has deleted the file
        }
        if (status != OS_STS_SUCCESS) {
            OS_LOG(a_logLevel, "Open failed...<%s>", a_name);
            return OS_STS_FAILED;
        }
        if (a_lockTimeoutMs < 0) {
            return OS_STS_SUCCESS;
        }
        status = a_file->Lock(0, 1, a_lockTimeoutMs, nullptr, true, false);
        if (status == OS_STS_BUSY) {
            OS_LOG_DEBUG("Lock timeout...<%s>", a_name);
            return status;
        }
        if (status != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Lock failed...<%s> %d", a_name, status);
            return status;
        }
        if (a_file->IsStillAtPath()) {
            return OS_STS_SUCCESS;
        }
        // The file was deleted or replaced while this thread waited for the lock. Open the new
        // file.
    }
    return OS_STS_BUSY;
}

// Implements COsFile::ReadFile for an open file. If a_bufferSize isn't 0, the caller must have
// filled the buffer with zeros, because this function doesn't write the NUL at the end of the
// string.
static EOSSTS ReadOpenFile(COsFileImpl* a_file, const char* a_nameForLog, char** a_text,
                           uint32_t a_bufferSize, uint32_t* a_length, EOSLOGFLAG a_logLevel)
{
    uint64_t bytes = 0;
    if (a_file->Size(&bytes) != OS_STS_SUCCESS) {
        OS_LOG(a_logLevel, "Size failed...<%s>", a_nameForLog);
        return OS_STS_FAILED;
    }
    OsBuffer<char> text;
    if (a_bufferSize > 0) {
        bytes = std::min<uint64_t>(bytes, a_bufferSize - 1);
    } else if (bytes >= UINT32_MAX || !text.Alloc(bytes + 1, OS_SOURCE, __LINE__)) {
        OS_LOG_ERROR("OsMemAlloc failed...");
        return OS_STS_FAILED;
    }
    size_t count = 0;
    if (a_file->Read(a_bufferSize > 0 ? *a_text : text.Get(), bytes, &count) != OS_STS_SUCCESS) {
        OS_LOG(a_logLevel, "Read failed...<%s>", a_nameForLog);
        return OS_STS_FAILED;
    }
    if (a_bufferSize == 0) {
        *a_text = text.Release();
    }
    if (a_length != nullptr) {
        *a_length = static_cast<uint32_t>(count);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::ReadFile(const char* a_name, char** a_text, bool a_quiet, uint32_t a_size,
                         uint32_t* a_length, int a_lockTimeoutMs)
try {
    OS_LOG_DEBUG("OsLogReadFile(%s)", OsStrOrDefault(a_name));
    if (a_name == nullptr || a_text == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    if (a_size > 0) {
        std::memset(*a_text, 0, a_size);
    } else {
        *a_text = nullptr;
    }
    if (a_length != nullptr) {
        *a_length = 0;
    }
    if (!OsPathExists(a_name)) {
        return OS_STS_FILENOTFOUND;
    }
    const EOSLOGFLAG flag = a_quiet ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR;
    COsFileImpl file;
    const EOSSTS status = OsOpenAndLockFile(&file, a_name, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                                            flag, a_lockTimeoutMs);
    return status == OS_STS_SUCCESS ? ReadOpenFile(&file, a_name, a_text, a_size, a_length, flag)
                                    : status;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS OsReadFileAndOwner(const std::string& a_path, int a_lockTimeoutMs, std::string* a_text,
                          uid_t* a_owner)
{
    a_text->clear();
    if (!OsPathExists(a_path)) {
        return OS_STS_FILENOTFOUND;
    }
    COsFileImpl file;
    uint64_t bytes = 0;
    size_t count = 0;
    EOSSTS status = OsOpenAndLockFile(&file, a_path.c_str(), OS_FILEOPEN_EXISTING,
                                      OS_FILEACCESS_READ, OS_LOGFLAG_DEBUG, a_lockTimeoutMs);
    status = status == OS_STS_SUCCESS ? file.GetOwnerUnlessOthersCanWrite(a_owner) : status;
    status = status == OS_STS_SUCCESS ? file.Size(&bytes) : status;
    if (status == OS_STS_SUCCESS) {
        a_text->resize(bytes);
        status = file.Read(a_text->data(), bytes, &count);
        a_text->resize(count);
    }
    return status;
}

EOSSTS COsFile::WriteFile(const char* a_name, const char* a_text, bool a_quiet, bool a_flush,
                          int a_lockTimeoutMs, uint32_t a_length)
try {
    OS_LOG_DEBUG("OsLogWriteFile(%s)", OsStrOrDefault(a_name));
    if (a_name == nullptr || a_text == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_FAILED;
    }
    const size_t length = a_length == 0 ? std::strlen(a_text) : a_length;
    if (OsIsScannerButtonsFile(a_name)) {
        return ReplaceFile(a_name, a_text, length);
    }
    const EOSLOGFLAG flag = a_quiet ? OS_LOGFLAG_DEBUG : OS_LOGFLAG_ERROR;
    COsFileImpl file;
    const EOSSTS status = OsOpenAndLockFile(&file, a_name, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE,
                                            flag, a_lockTimeoutMs);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    const bool isWritten = file.TruncateToZero() &&
                           file.Write(a_text, length, nullptr) == OS_STS_SUCCESS &&
                           (!a_flush || file.Flush() == OS_STS_SUCCESS);
    if (file.Close() != OS_STS_SUCCESS || !isWritten) {
        OS_LOG(flag, "Write failed...<%s>", a_name);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)

static bool AreBothPathsSet(const char* a_old, const char* a_new)
{
    if (a_old == nullptr) {
        OS_LOG_ERROR("a_szFilename is null...");
    } else if (a_new == nullptr) {
        OS_LOG_ERROR("a_szNewFilename is NULL...");
    }
    return a_old != nullptr && a_new != nullptr;
}

bool OsCopyFileContent(int a_sourceFd, int a_destinationFd)
{
    constexpr size_t piece = 2 * 1024 * 1024;
    OsBuffer<char> buffer;
    struct stat from;
    struct stat to;
    if (!buffer.Alloc(piece, OS_SOURCE, __LINE__) || fstat(a_sourceFd, &from) != 0 ||
        fstat(a_destinationFd, &to) != 0 || S_ISDIR(from.st_mode) ||
        (from.st_dev == to.st_dev && from.st_ino == to.st_ino)) {
        return false;
    }
    off_t copied = 0;
    size_t got = 0;
    do {
        if (!OsReadAll(a_sourceFd, buffer.Get(), piece, &got) ||
            !OsWriteAll(a_destinationFd, buffer.Get(), got)) {
            return false;
        }
        copied += static_cast<off_t>(got);
    } while (got == piece);
    // Shorten the file only now, because an empty file in a shared folder is opened to all users.
    return to.st_size <= copied || ftruncate(a_destinationFd, copied) == 0;
}

EOSSTS COsFile::Copy(const char* a_source, const char* a_destination)
try {
    if (!AreBothPathsSet(a_source, a_destination)) {
        return OS_STS_BADARGUMENT;
    }
    const OsFd from = OsOpenFile(a_source, O_RDONLY);
    OsFd to = !from ? OsFd()
              : OsIsClosedSharedFile(a_source, from)
                  ? OsCreatePrivateFile(a_destination)
                  : OsOpenFile(a_destination, O_WRONLY | O_CREAT, 0666);
    const bool isCopied = to && OsCopyFileContent(from.Get(), to.Get());
    if (!OsCloseFile(to) || !isCopied) {
        OS_LOG_DEBUG("CopyFile failed...");
        OS_LOG_DEBUG("src: %s", a_source);
        OS_LOG_DEBUG("dst: %s", a_destination);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::ProtectedModeCopy(const char* a_source, const char* a_destination)
{
    return Copy(a_source, a_destination);
}

EOSSTS COsFile::Move(const char* a_old, const char* a_new)
try {
    if (!AreBothPathsSet(a_old, a_new)) {
        return OS_STS_BADARGUMENT;
    }
    if (!OsRename(a_old, a_new)) {
        OS_LOG_ERROR("rename failed...%d <%s> <%s>", errno, a_old, a_new);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)
