// What stands behind a COsFile: its open file with the ranges locked in it, and its library.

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

class COsFileImpl {
public:
    static constexpr const char* ms_missing = "m_posfileimpl is null...";

    ~COsFileImpl();

    EOSSTS Open(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                EOSFILESHARE a_share);
    EOSSTS Close();
    bool IsOpen() const { return static_cast<bool>(m_file); }
    bool IsStillNamed() const; // nobody deleted or replaced it since it was opened
    EOSSTS GetName(char* a_buffer, size_t a_size) const;
    std::string Name() const { return IsOpen() ? m_name : std::string(); }
    EOSSTS Read(void* a_buffer, size_t a_count, size_t* a_read);
    EOSSTS Write(const void* a_buffer, size_t a_count, size_t* a_written);
    int Print(const char* a_format, va_list a_args) __attribute__((format(printf, 2, 0)));
    int SetPrintBufferSize(int a_size);
    EOSSTS Size(uint64_t* a_bytes) const;
    EOSSTS Owner(uid_t* a_user) const;
    EOSSTS SetFilePointer(EOSFILEPOINTER a_origin, int64_t a_offset);
    EOSSTS GetFilePointer(uint64_t* a_offset) const;
    EOSSTS SetEndOfFile();
    bool Empty() { return OsEmptyFile(m_file.Get()); }
    EOSSTS Flush();
    EOSSTS GetFileTicks(uint64_t* a_accessed, uint64_t* a_modified) const;
    EOSSTS GetFileTimes(OsTimeRecord* a_accessed, OsTimeRecord* a_modified) const;
    EOSSTS SetFileTimes(const OsTimeRecord* a_accessed, const OsTimeRecord* a_modified);
    static EOSSTS SetTimes(int a_fd, const OsTimeRecord* a_accessed,
                           const OsTimeRecord* a_modified); // also of a folder

    EOSSTS Lock(uint32_t a_offset, uint32_t a_length, int a_milliseconds, const char* a_label,
                bool a_logBusy, bool a_release);
    EOSSTS Unlock(uint32_t a_offset, uint32_t a_length);
    EOSSTS TestLock(uint32_t a_offset, uint32_t a_length);
    void KeepFromForks();

    EOSSTS LoadLibrary(const char* a_name, EOSFILEOPEN a_mode, const char* a_alternate,
                       unsigned a_flags);
    void* GetProcedure(const char* a_procedure, void* a_module, EOSFILEMANGLE a_mangle) const;
    bool HasLibrary() const { return m_library != nullptr; }
    void FreeLibrary();

    // Without patterns one file is watched. The callbacks receive a_file.
    EOSSTS MonitorStart(COsFile* a_file, const char* a_name, const char* a_path,
                        const char* a_patterns, EOSSTS (*a_callback)(void*), void* a_argument);
    void MonitorStop();
    EOSSTS MonitorGetInfo(bool* a_isInitial, char* a_path, unsigned a_size, EOSSTS* a_status,
                          EOSSTS (**a_callback)(void*), void** a_argument);
    bool SnapshotCompare(OsFileSnapshot** a_copy);
    void SnapshotClean(OsFileSnapshot** a_copy);

    OsLineEditor* GetLineEditor();

private:
    struct Range {
        uint32_t offset;
        uint32_t length;
        bool operator==(const Range&) const = default;
    };

    bool NeedsOpenFile() const;
    EOSSTS CheckRange(uint32_t a_length) const;
    EOSSTS LockOnce(const Range& a_range, bool a_release);
    void ReleaseLocks();

    EOSSTS LoadAlternate(const std::string& a_name, EOSFILEOPEN a_mode, unsigned a_flags);

    std::string m_name; // as the caller gave it
    OsFd m_file;
    pid_t m_process = 0; // that opened it; one that is forked later has it open too
    std::optional<OsForkGuard> m_forkGuard;
    bool m_deleteAtClose = false;
    int m_printSize = 65536;
    OsBuffer<char> m_print;

    OsMutex m_rangesLock; // also keeps them equal to what the system holds
    std::vector<Range> m_ranges OS_GUARDED_BY(m_rangesLock);

    void* m_library = nullptr;

    // Made when they are needed, which is seldom.
    std::shared_ptr<COsFileMonitor> m_monitor;
    std::shared_ptr<OsLineEditor> m_lineEditor;
};

// What is known of a file or folder, however long its path is. As in OsFileInfo, all but the name
// and the path are those of a link's target.
struct OsFoundFile {
    std::string name;
    std::string path; // absolute
    uint64_t size = 0;
    EOSFILETYPE type = OS_FILETYPE_UNDEFINED;
    EOSFILEACCESS access = OS_FILEACCESS_READ;
    OsTimeRecord accessed = {};
    OsTimeRecord modified = {};
};
EOSSTS OsLookAt(const std::string& a_path, OsFoundFile* a_file);
// The same for any name, which need not be absolute.
EOSSTS OsFindFile(const std::string& a_name, OsFoundFile* a_file);
// OS_STS_NOROOM, with a line in the log, when the path is too long for the record.
EOSSTS OsGiveInfo(const OsFoundFile& a_file, OsFileInfo* a_info);
// Appends the entries of a folder but "." and "..": all that could be read, whatever the result.
EOSSTS OsListFolder(const std::string& a_folder, std::vector<OsFolderEntry>* a_entries);

// The type that a file's mode stands for. A link itself counts as a file.
EOSFILETYPE OsFileTypeFromMode(mode_t a_mode);
// The folder of a path, with its slash, or "." when it names none; and the name in that folder.
std::pair<std::string, std::string> OsSplitPath(const std::string& a_path);
// Callers may name many files by one pattern; folders in front of it are taken as they are.
bool OsIsPattern(const std::string& a_name);
EOSSTS OsAbsolutePath(const std::string& a_name, std::string* a_path); // of what exists
bool OsLeadsTo(const std::string& a_name, int a_fd); // while nobody deleted or replaced the file

// False when not all could be copied. They must be different files; what a_to held is lost.
bool OsCopyContent(int a_from, int a_to);

// Opens the file and locks its first byte, by which all who share a file exclude each other. Waits
// up to a_lock milliseconds; with -1 nothing is locked.
EOSSTS OsOpenLocked(COsFileImpl* a_file, const char* a_name, EOSFILEOPEN a_open,
                    EOSFILEACCESS a_access, EOSLOGFLAG a_flag, int a_lock);

// Callers' names may have other separators, and mean patterns. These take a path as it is.
EOSSTS OsCreateFolder(const std::string& a_path); // with its parents, open to everybody
EOSSTS OsSetFileAccess(const std::string& a_path, EOSFILEACCESS a_access, bool a_recurse);
