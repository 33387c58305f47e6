// The part of COsFileImpl that opens, reads and writes files. Data is written directly to the file
// descriptor, without a buffer, so that other processes can read it immediately.

#include "os/base/os_fileactions.h"
#include "os/file/os_cosfileimpl.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strgive.h"

namespace {

struct OpenMode {
    const char* name; // the equivalent mode of fopen()
    int flags;
};

// How Open opens a file. The rows are the values of EOSFILEACCESS. The columns are
// OS_FILEOPEN_CREATE, OS_FILEOPEN_EXISTING, OS_FILEOPEN_ALWAYS and OS_FILEOPEN_TEMPORARY. If the
// name of a mode begins with "w", such as "w+", Open truncates the file.
//
// With OS_FILEACCESS_READ, Open never creates a file. Nevertheless, OS_FILEOPEN_CREATE and
// OS_FILEOPEN_TEMPORARY require the permission to write to the file.
constexpr OpenMode s_modes[3][4] = {
    // row OS_FILEACCESS_READ
    {{"r+", O_RDWR}, {"r", O_RDONLY}, {"r", O_RDONLY}, {"r+", O_RDWR}},
    // row OS_FILEACCESS_WRITE
    {{"w", O_WRONLY | O_CREAT},
     {"r+", O_RDWR},
     {"r+", O_RDWR | O_CREAT},
     {"w", O_WRONLY | O_CREAT}},
    // row OS_FILEACCESS_READWRITE
    {{"w+", O_RDWR | O_CREAT}, {"r+", O_RDWR}, {"r+", O_RDWR | O_CREAT}, {"w+", O_RDWR | O_CREAT}},
};

// Opens the file, and also locks it if a_share is OS_FILESHARE_NONE.
EOSSTS OpenFileDescriptor(const char* a_path, int a_flags, EOSFILESHARE a_share, OsFd* a_file)
{
    constexpr int tries = 100;
    for (int i = 0; i < tries; ++i) {
        *a_file = OsOpenFile(a_path, a_flags, 0666);
        if (!*a_file) {
            return OsStatusFromErrno(errno);
        }
        if (a_share != OS_FILESHARE_NONE) {
            return OS_STS_SUCCESS;
        }
        if (flock(a_file->Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
            break;
        }
        if (OsIsPathOfOpenFile(a_path, a_file->Get())) {
            return OS_STS_SUCCESS;
        }
        // Another process deleted or replaced the file between opening and locking. Open the new
        // file.
    }
    OS_LOG_DEBUG("file inuse...<%s>", a_path);
    return OS_STS_FILEINUSE;
}

EOSSTS CheckOpenArguments(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                          EOSFILESHARE a_share)
{
    const char* fault = nullptr;
    if (a_name == nullptr) {
        fault = "a_szFilename is null...";
    } else if (a_open < OS_FILEOPEN_CREATE || a_open > OS_FILEOPEN_FOLDER) {
        fault = "a_eosfileopen is bad...";
    } else if (a_access < OS_FILEACCESS_READ || a_access > OS_FILEACCESS_EXECUTE) {
        fault = "a_eosfileaccess is bad...";
    } else if (a_share < OS_FILESHARE_NONE || a_share > OS_FILESHARE_READWRITE) {
        fault = "a_eosfileshare is bad...";
    } else {
        return OS_STS_SUCCESS;
    }
    OS_LOG_ERROR("%s", fault);
    return OS_STS_BADARGUMENT;
}

} // namespace

bool OsIsPathOfOpenFile(const std::string& a_path, int a_fd)
{
    struct stat named;
    struct stat opened;
    return stat(a_path.c_str(), &named) == 0 && fstat(a_fd, &opened) == 0 &&
           named.st_dev == opened.st_dev && named.st_ino == opened.st_ino;
}

COsFileImpl::~COsFileImpl()
{
    MonitorStop();
    std::ignore = Close(); // logs any error itself
    FreeLibrary();
}

// Truncates the file only after it is locked, so that an Open that fails doesn't destroy the
// content.
EOSSTS COsFileImpl::Open(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                         EOSFILESHARE a_share)
{
    if (CheckOpenArguments(a_name, a_open, a_access, a_share) != OS_STS_SUCCESS) {
        return OS_STS_BADARGUMENT;
    }
    std::ignore = Close(); // an error would only concern the previous file
    if (a_open == OS_FILEOPEN_FOLDER || a_access == OS_FILEACCESS_EXECUTE) {
        OS_LOG_DEBUG("fopen failed... <%s>", a_name);
        return OS_STS_FAILED;
    }
    const OpenMode& mode = s_modes[a_access - 1][a_open - 1];
    OsFd file;
    EOSSTS status = OpenFileDescriptor(a_name, mode.flags, a_share, &file);
    const bool empties = mode.name[0] == 'w';
    if (status == OS_STS_SUCCESS) {
        // Before the file is truncated: OsSetSharedFileMode opens empty files to all users, and
        // this one could be a private file that another user has moved here.
        OsSetSharedFileMode(a_name, file.Get());
    }
    if (status == OS_STS_SUCCESS && empties && !OsTruncateFileToZero(file.Get())) {
        status = OsStatusFromErrno(errno);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_DEBUG("fopen failed...%s <%s>", mode.name, a_name);
        return status;
    }
    m_file = std::move(file);
    m_path = a_name;
    m_openerPid = getpid();
    m_isDeletedAtClose = a_open == OS_FILEOPEN_TEMPORARY;
    return OS_STS_SUCCESS;
}

// Deletes a temporary file before it is unlocked, because another process could use the file as
// soon as it is unlocked.
EOSSTS COsFileImpl::Close()
{
    if (m_isDeletedAtClose && IsStillAtPath()) {
        OsUnlink(m_path);
    }
    m_isDeletedAtClose = false;
    ReleaseLocks();
    m_forkGuard.reset();
    const bool isComplete = OsCloseFile(m_file);
    m_printBuffer.Free();
    if (!isComplete) {
        OS_LOG_ERROR("close failed...%d <%s>", errno, m_path.c_str());
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

bool COsFileImpl::IsStillAtPath() const { return OsIsPathOfOpenFile(m_path, m_file.Get()); }

bool COsFileImpl::CheckIfClosedAndLog() const
{
    if (!IsOpen()) {
        OS_LOG_ERROR("Need to open a file first...");
    }
    return !IsOpen();
}

EOSSTS COsFileImpl::GetName(char* a_buffer, size_t a_size) const
{
    if (a_buffer == nullptr) {
        OS_LOG_SEVERE("a_szName is null...");
        return OS_STS_FAILED;
    }
    if (!IsOpen()) {
        OS_LOG_ERROR("file must be open to get the name...");
        return OS_STS_FAILED;
    }
    return OsStrCopyToBuffer(a_buffer, a_size, m_path);
}

// If fewer than a_count bytes are read, appends a NUL. This allows callers to read a small file
// into a larger buffer and use the buffer as a string.
EOSSTS COsFileImpl::Read(void* a_buffer, size_t a_count, size_t* a_read)
{
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    if (a_buffer == nullptr) {
        OS_LOG_ERROR("a_pBuffer is NULL...");
        return OS_STS_BADARGUMENT;
    }
    size_t count = 0;
    const bool isGood = OsReadAll(m_file.Get(), a_buffer, a_count, &count);
    if (!isGood) {
        OS_LOG_DEBUG("read failed...%d <%s>", errno, m_path.c_str());
    }
    if (count < a_count) {
        static_cast<char*>(a_buffer)[count] = '\0';
    }
    if (a_read != nullptr) {
        *a_read = count;
    }
    return isGood ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsFileImpl::Write(const void* a_buffer, size_t a_count, size_t* a_written)
{
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    if (a_buffer == nullptr) {
        OS_LOG_ERROR("a_pBuffer is NULL...");
        return OS_STS_BADARGUMENT;
    }
    const bool isGood = OsWriteAll(m_file.Get(), a_buffer, a_count);
    if (!isGood) {
        OS_LOG_DEBUG("write failed...%d <%s>", errno, m_path.c_str());
    }
    if (a_written != nullptr) {
        *a_written = isGood ? a_count : 0;
    }
    return isGood ? OS_STS_SUCCESS : OS_STS_FAILED;
}

int COsFileImpl::Print(const char* a_format, va_list a_args)
{
    if (a_format == nullptr) {
        OS_LOG_ERROR("a_szFormat is null...");
        return -1;
    }
    if (!m_printBuffer &&
        (m_printBufferSize < 1 ||
         !m_printBuffer.Alloc(static_cast<size_t>(m_printBufferSize), OS_SOURCE, __LINE__))) {
        OS_LOG_SEVERE("OsMemAlloc failed...");
        return -1;
    }
    const int length = COsString::SStrVprintf(m_printBuffer.Get(), m_printBuffer.GetElementCount(),
                                              a_format, a_args);
    if (length < 1 ||
        Write(m_printBuffer.Get(), static_cast<size_t>(length), nullptr) != OS_STS_SUCCESS) {
        return -1;
    }
    return length;
}

int COsFileImpl::ExchangePrintBufferSize(int a_size)
{
    m_printBuffer.Free();
    return std::exchange(m_printBufferSize, a_size);
}

EOSSTS COsFileImpl::Size(uint64_t* a_bytes) const
{
    if (a_bytes == nullptr) {
        OS_LOG_SEVERE("a_pu64Bytes is null...");
        return OS_STS_FAILED;
    }
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    struct stat state;
    if (fstat(m_file.Get(), &state) != 0) {
        return OS_STS_FAILED;
    }
    *a_bytes = static_cast<uint64_t>(state.st_size);
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::GetOwnerUnlessOthersCanWrite(uid_t* a_user) const
{
    struct stat state;
    if (fstat(m_file.Get(), &state) != 0) {
        return OS_STS_FAILED;
    }
    if (geteuid() == 0 && OsGetModeWithoutUnsafeWrite(m_path, state) != state.st_mode) {
        OS_LOG_ERROR("others could write what root starts: root has to save it again...<%s>",
                     m_path.c_str());
        return OS_STS_ACCESSDENIED;
    }
    if (geteuid() == 0 && state.st_uid == 0 && OsIsScannerButtonsFile(m_path) &&
        !OsIsProtectedFile(m_path, m_file)) {
        OS_LOG_ERROR("others can replace this file, so root starts none of its programs...<%s>",
                     m_path.c_str());
        return OS_STS_ACCESSDENIED;
    }
    *a_user = state.st_uid;
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::SetFilePointer(EOSFILEPOINTER a_origin, int64_t a_offset)
{
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    if (a_origin < OS_FILEPOINTER_START || a_origin > OS_FILEPOINTER_END) {
        OS_LOG_SEVERE("Unrecognized a_eosfilepointer...%d", a_origin);
        return OS_STS_FAILED;
    }
    constexpr int origins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    const off_t offset = lseek(m_file.Get(), a_offset, origins[a_origin - OS_FILEPOINTER_START]);
    return offset < 0 ? OS_STS_FAILED : OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::GetFilePointer(uint64_t* a_offset) const
{
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    const off_t offset = lseek(m_file.Get(), 0, SEEK_CUR);
    *a_offset = static_cast<uint64_t>(offset);
    return offset < 0 ? OS_STS_FAILED : OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::SetEndOfFile()
{
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    if (ftruncate(m_file.Get(), lseek(m_file.Get(), 0, SEEK_CUR)) != 0) {
        OS_LOG_DEBUG("ftruncate failed...");
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::Flush()
{
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    // EINVAL means that m_file isn't a file on a disk, so there is nothing to flush.
    if (fdatasync(m_file.Get()) != 0 && errno != EINVAL) {
        OS_LOG_ERROR("flush failed...%d <%s>", errno, m_path.c_str());
        return OsStatusFromErrno(errno);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::GetFileTimesIn100Ns(uint64_t* a_accessed, uint64_t* a_modified) const
{
    struct stat state;
    if (CheckIfClosedAndLog()) {
        return OS_STS_BADARGUMENT;
    }
    if (fstat(m_file.Get(), &state) != 0) {
        return OS_STS_FAILED;
    }
    const auto ticks = [](const timespec& a_time) { // units of 100 nanoseconds
        return static_cast<uint64_t>(a_time.tv_sec) * 10'000'000 +
               static_cast<uint64_t>(a_time.tv_nsec) / 100;
    };
    if (a_accessed != nullptr) {
        *a_accessed = ticks(state.st_atim);
    }
    if (a_modified != nullptr) {
        *a_modified = ticks(state.st_mtim);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::GetFileTimes(OsTimeRecord* a_accessed, OsTimeRecord* a_modified) const
{
    uint64_t accessed = 0;
    uint64_t modified = 0;
    const EOSSTS status = GetFileTimesIn100Ns(&accessed, &modified);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    const auto convert = [](uint64_t a_ticks, OsTimeRecord* a_record) {
        const int64_t seconds = static_cast<int64_t>(a_ticks / 10'000'000);
        return a_record == nullptr ? OS_STS_SUCCESS
                                   : COsTime::ConvertTimetToSystem(&seconds, a_record);
    };
    const EOSSTS first = convert(accessed, a_accessed);
    const EOSSTS second = convert(modified, a_modified);
    return first != OS_STS_SUCCESS ? first : second;
}

EOSSTS COsFileImpl::SetFileTimes(const OsTimeRecord* a_accessed, const OsTimeRecord* a_modified)
{
    return CheckIfClosedAndLog() ? OS_STS_BADARGUMENT
                                 : SetTimes(m_file.Get(), a_accessed, a_modified);
}

EOSSTS COsFileImpl::SetTimes(int a_fd, const OsTimeRecord* a_accessed,
                             const OsTimeRecord* a_modified)
{
    timespec times[2] = {{0, UTIME_OMIT}, {0, UTIME_OMIT}};
    const OsTimeRecord* const records[2] = {a_accessed, a_modified};
    for (int i = 0; i < 2; ++i) {
        int64_t seconds = 0;
        if (records[i] == nullptr) {
            continue;
        }
        if (COsTime::ConvertSystemToTimet(records[i], &seconds) != OS_STS_SUCCESS) {
            return OS_STS_FAILED;
        }
        times[i] = {static_cast<time_t>(seconds), 0};
    }
    if (futimens(a_fd, times) != 0) {
        OS_LOG_DEBUG("futimens failed...%d", errno);
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}
