// COsFileImpl, the implementation of COsFile, and functions that several .cpp files of this folder
// use.

#pragma once

#include <memory>
#include <optional>
#include <sys/types.h>
#include <vector>

#include "os/base/memory/os_cosmem.h"
#include "os/base/os_mutex.h"
#include "os/file/os_cosfile.h"
#include "os/file/os_fileio.h"
#include "os/process/os_forkguard.h"

class COsFileMonitor;
class OsLineEditor;

// The implementation of COsFile. The comments in COsFile describe most of the functions.
class COsFileImpl {
public:
    static constexpr const char* ms_noImplMessage = "m_posfileimpl is null...";

    ~COsFileImpl();

    EOSSTS Open(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                EOSFILESHARE a_share);
    EOSSTS Close();
    bool IsOpen() const { return static_cast<bool>(m_file); }
    bool IsStillAtPath() const; // returns false if the file was deleted or replaced after Open
    EOSSTS GetName(char* a_buffer, size_t a_size) const;
    std::string GetPathOrEmpty() const { return IsOpen() ? m_path : std::string(); }
    EOSSTS Read(void* a_buffer, size_t a_count, size_t* a_read);
    EOSSTS Write(const void* a_buffer, size_t a_count, size_t* a_written);
    int Print(const char* a_format, va_list a_args) __attribute__((format(printf, 2, 0)));
    int ExchangePrintBufferSize(int a_size);
    EOSSTS Size(uint64_t* a_bytes) const;
    // Returns the user ID of the file's owner. Fails with OS_STS_ACCESSDENIED if this process runs
    // as root and the file is a .buttons file of root to which other users can write. Such a file
    // names programs that services start as root.
    EOSSTS GetOwnerUnlessOthersCanWrite(uid_t* a_user) const;
    EOSSTS SetFilePointer(EOSFILEPOINTER a_origin, int64_t a_offset);
    EOSSTS GetFilePointer(uint64_t* a_offset) const;
    EOSSTS SetEndOfFile();
    bool TruncateToZero() { return OsTruncateFileToZero(m_file.Get()); }
    EOSSTS Flush();
    EOSSTS GetFileTimesIn100Ns(uint64_t* a_accessed, uint64_t* a_modified) const;
    EOSSTS GetFileTimes(OsTimeRecord* a_accessed, OsTimeRecord* a_modified) const;
    EOSSTS SetFileTimes(const OsTimeRecord* a_accessed, const OsTimeRecord* a_modified);
    // Sets the times of the last access and the last modification of an open file or folder. If a
    // pointer is null, that time isn't changed.
    static EOSSTS SetTimes(int a_fd, const OsTimeRecord* a_accessed,
                           const OsTimeRecord* a_modified);

    EOSSTS Lock(uint32_t a_offset, uint32_t a_length, int a_timeoutMs, const char* a_label,
                bool a_logIfBusy, bool a_unlockImmediately);
    EOSSTS Unlock(uint32_t a_offset, uint32_t a_length);
    EOSSTS TestLock(uint32_t a_offset, uint32_t a_length);
    void PreventLockInheritance();

    EOSSTS LoadLibrary(const char* a_name, EOSFILEOPEN a_mode, const char* a_alternate,
                       unsigned a_flags);
    void* FindLibraryFunction(const char* a_functionName, void* a_libraryHandle,
                              EOSFILEMANGLE a_mangle) const;
    bool IsLibraryLoaded() const { return m_library != nullptr; }
    void FreeLibrary();

    // Watches the file a_path if a_patterns is null, otherwise the folder a_path. The callback
    // receives a_file, and can get a_argument from MonitorGetInfo. For a_name, see
    // COsFile::MonitorStart.
    EOSSTS MonitorStart(COsFile* a_file, const char* a_name, const char* a_path,
                        const char* a_patterns, EOSSTS (*a_callback)(void*), void* a_argument);
    void MonitorStop();
    EOSSTS MonitorGetInfo(bool* a_isInitial, char* a_path, unsigned a_size, EOSSTS* a_status,
                          EOSSTS (**a_callback)(void*), void** a_argument);
    bool SnapshotCompare(OsFileSnapshot** a_list);
    void SnapshotClean(OsFileSnapshot** a_list);

    OsLineEditor* GetLineEditor();

private:
    struct Range {
        uint32_t offset;
        uint32_t length;
        bool operator==(const Range&) const = default;
    };

    bool CheckIfClosedAndLog() const;
    EOSSTS CheckLockArguments(uint32_t a_length) const;
    EOSSTS TryLock(const Range& a_range, bool a_unlockImmediately);
    void ReleaseLocks();

    EOSSTS LoadAlternateLibrary(const std::string& a_name, EOSFILEOPEN a_mode, unsigned a_flags);

    std::string m_path; // the path that was passed to Open
    OsFd m_file;
    // The process that called Open. Only this process may release the locks, because forked child
    // processes share them.
    pid_t m_openerPid = 0;
    std::optional<OsForkGuard> m_forkGuard;
    bool m_isDeletedAtClose = false;
    int m_printBufferSize = 65536;
    OsBuffer<char> m_printBuffer;

    // Protects m_lockedRanges. Also held while ranges are locked and unlocked, so that
    // m_lockedRanges matches the locks of the file.
    OsMutex m_lockedRangesLock;
    std::vector<Range> m_lockedRanges OS_GUARDED_BY(m_lockedRangesLock);

    void* m_library = nullptr;

    // m_monitor and m_lineEditor are created when they are first used, because few objects need
    // them.
    std::shared_ptr<COsFileMonitor> m_monitor;
    std::shared_ptr<OsLineEditor> m_lineEditor;
};

// The properties of a file or folder. Unlike OsFileInfo, this structure supports paths of any
// length. For a symbolic link, the type, size, access and times are those of the target.
struct OsFileProperties {
    std::string name;
    std::string path; // absolute
    uint64_t size = 0;
    EOSFILETYPE type = OS_FILETYPE_UNDEFINED;
    EOSFILEACCESS access = OS_FILEACCESS_READ;
    OsTimeRecord accessed = {};
    OsTimeRecord modified = {};
};
// Reads all properties of a file or folder, except its name, into *a_file. a_path must be absolute.
EOSSTS OsGetFileProperties(const std::string& a_path, OsFileProperties* a_file);
// Like OsGetFileProperties, but also sets the name, and a_path may be a relative path.
EOSSTS OsGetFilePropertiesAndName(const std::string& a_path, OsFileProperties* a_file);
// Copies a_file to *a_info. If the path is too long for an OsFileInfo, logs an error and returns
// OS_STS_NOROOM.
EOSSTS OsCopyToFileInfo(const OsFileProperties& a_file, OsFileInfo* a_info);
// Appends all files, folders and links in a folder to *a_entries. Subfolders aren't searched. After
// a read error, *a_entries contains the entries that were read before the error.
EOSSTS OsListFolder(const std::string& a_folder, std::vector<OsFolderEntry>* a_entries);

// Converts st_mode of a struct stat into a file type. Returns OS_FILETYPE_FILE for a symbolic link.
EOSFILETYPE OsFileTypeFromMode(mode_t a_mode);
// Splits a path into its folder, which ends with a slash, and its last part. If the path contains
// no slash, the folder is ".".
std::pair<std::string, std::string> OsSplitPath(const std::string& a_path);
// Returns true if the last part of a_path contains '*' or '?'.
bool OsHasWildcards(const std::string& a_path);
// Returns the absolute path of an existing file or folder. If a_name is ".." and the parent folder
// is the root folder, returns an empty string.
EOSSTS OsGetAbsolutePath(const std::string& a_name, std::string* a_path);
// Returns true if the path a_path refers to the open file a_fd. Returns false if the file was
// deleted, renamed or replaced after it was opened.
bool OsIsPathOfOpenFile(const std::string& a_path, int a_fd);

// Replaces the content of the open file a_destinationFd with the content of the open file
// a_sourceFd. Returns false after an error, or if both are the same file.
bool OsCopyFileContent(int a_sourceFd, int a_destinationFd);

// Opens a file. If a_lockTimeoutMs isn't negative, also locks the first byte of the file, and
// returns OS_STS_BUSY if this isn't possible within a_lockTimeoutMs milliseconds. a_logLevel is the
// log level for a failure to open the file.
EOSSTS OsOpenAndLockFile(COsFileImpl* a_file, const char* a_name, EOSFILEOPEN a_open,
                         EOSFILEACCESS a_access, EOSLOGFLAG a_logLevel, int a_lockTimeoutMs);

// Creates a folder and its missing parent folders. All users can access the new folders. The
// separator must be '/'. If the folder already exists, the result can be OS_STS_SUCCESS or
// OS_STS_ALREADYEXISTS, so callers must accept both.
EOSSTS OsCreateFolder(const std::string& a_path);
// Like COsFile::SetFileAccess, but doesn't check its arguments.
EOSSTS OsSetFileAccess(const std::string& a_path, EOSFILEACCESS a_access, bool a_recurse);
