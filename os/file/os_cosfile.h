// COsFile: one open file, one loaded library; and everything about paths, folders and
// whole files.

#pragma once

#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>

#include "os/base/os_costime.h"
#include "os/base/os_export.h"
#include "os/base/os_object.h"
#include "os/base/os_status.h"

inline constexpr size_t g_osPathSize = 512; // of every path buffer, the NUL included

enum EOSFILEOPEN : int {
    OS_FILEOPEN_CREATE = 1, // create it, or empty an existing one
    OS_FILEOPEN_EXISTING = 2,
    OS_FILEOPEN_ALWAYS = 3,    // open it as it is, or create it
    OS_FILEOPEN_TEMPORARY = 4, // as CREATE, and delete it at Close
    OS_FILEOPEN_FOLDER = 5,
};
enum EOSFILEACCESS : int {
    OS_FILEACCESS_READ = 1,
    OS_FILEACCESS_WRITE = 2,
    OS_FILEACCESS_READWRITE = 3,
    OS_FILEACCESS_EXECUTE = 4,
};
enum EOSFILESHARE : int {
    OS_FILESHARE_NONE = 1, // excludes every other open with NONE
    OS_FILESHARE_READ = 2,
    OS_FILESHARE_WRITE = 3,
    OS_FILESHARE_READWRITE = 4,
};
enum EOSFILEPOINTER : int {
    OS_FILEPOINTER_START = 1,
    OS_FILEPOINTER_CURRENT = 2,
    OS_FILEPOINTER_END = 3,
};
enum EOSFILETYPE : uint32_t {
    OS_FILETYPE_UNDEFINED = 0,
    OS_FILETYPE_FOLDER = 1,
    OS_FILETYPE_FILE = 2,
    OS_FILETYPE_OTHER = 3, // a block device, FIFO or socket
};
enum EOSBOOL : int { OS_BOOL_FALSE = 0, OS_BOOL_TRUE = 1 };
enum EOSFILEMANGLE : int {
    OS_FILEMANGLE_NONE = 1,
    OS_FILEMANGLE_XML = 2,       // Class_Function: a handler that takes an OsXmlCallback
    OS_FILEMANGLE_SIMULATOR = 3, // the same, taking a SimCallback
};
enum : unsigned { OS_SHAREFLAG_ALTSEARCH = 1 };

// One entry of a folder. Type, size, access and times are those of a link's target.
struct OsFileInfo {
    char name[g_osPathSize] = {};
    char lowerName[g_osPathSize] = {};
    char fullPath[g_osPathSize] = {};
    uint32_t size = 0;
    EOSFILETYPE type = OS_FILETYPE_UNDEFINED;
    EOSFILEACCESS access = OS_FILEACCESS_READ;
    OsTimeRecord accessed = {};
    OsTimeRecord modified = {};
    void* folder = nullptr; // a listing in progress
    char pattern[g_osPathSize] = {};
};

enum EOSFILEKEY : int {};

enum EOSFILECOMPRESSION : uint32_t; // os_cosfilepackage.h, as the next four
enum EOSFILEPACKAGE : uint32_t;
struct OsFilePackageProgress;
struct OsFilePackageDetails;
struct OsFileCopyDirectoryInfo;
struct OsFileAndProcess; // os_cosfileinuse.h
struct OsFileSnapshot;   // os_filewatch.h
class COsThread;
class COsFileImpl;

class OS_EXPORT COsFile {
public:
    COsFile();
    ~COsFile();

    EOSSTS Open(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                EOSFILESHARE a_share);
    EOSSTS Close();
    bool IsOpen() const;
    EOSSTS GetName(char* a_buffer, size_t a_size) const;
    std::string GetName() const; // empty when no file is open
    EOSSTS Read(void* a_buffer, size_t a_count, size_t* a_read);
    EOSSTS Write(const void* a_buffer, size_t a_count, size_t* a_written);
    int Printf(const char* a_format, ...) __attribute__((format(printf, 2, 3)));
    int VPrintf(const char* a_format, va_list a_args) __attribute__((format(printf, 2, 0)));
    int SetPrintfBufferSize(int a_size);
    EOSSTS Size(uint32_t* a_bytes);
    EOSSTS Size64(uint64_t* a_bytes);
    EOSSTS SetFilePointer(EOSFILEPOINTER a_origin, uint32_t a_offset);
    EOSSTS SetFilePointer64(EOSFILEPOINTER a_origin, uint64_t a_offset);
    EOSSTS GetFilePointer(uint32_t* a_offset);
    EOSSTS GetFilePointer64(uint64_t* a_offset);
    EOSSTS SetEndOfFile();
    EOSSTS Flush(); // to the disk
    EOSSTS GetFileTimes(uint64_t* a_accessed, uint64_t* a_modified);
    EOSSTS GetFileTimes(OsTimeRecord* a_accessed, OsTimeRecord* a_modified);
    EOSSTS SetFileTimes(const OsTimeRecord* a_accessed, const OsTimeRecord* a_modified);
    int Print(const char*, size_t, int) { return 0; }

    // Byte ranges, excluded from every other open of the file, in this process or another.
    // Whoever shares a file locks its first byte.
    EOSSTS Lock(uint32_t a_offset, uint32_t a_length, int a_milliseconds, const char* a_label,
                bool a_logBusy, bool a_release);
    EOSSTS Unlock(uint32_t a_offset, uint32_t a_length);
    EOSSTS TestLock(uint32_t a_offset, uint32_t a_length);
    // The locks end with this process: one that is forked from it finds the open file empty.
    void KeepFromForks();

    // Whole files. A lock time-out of -1 takes no lock. Allocated texts are tracked blocks,
    // terminated, which the caller frees.
    static EOSSTS ReadFile(const char* a_name, char** a_text, bool a_quiet = false,
                           uint32_t a_size = 0, uint32_t* a_length = nullptr, int a_lock = -1);
    static EOSSTS WriteFile(const char* a_name, const char* a_text, bool a_quiet = false,
                            bool a_flush = false, int a_lock = -1, uint32_t a_length = 0);
    // For files that people keep: the old content stays until the new one is on the disk.
    static EOSSTS ReplaceFile(const char* a_name, const void* a_data, size_t a_length);
    static EOSSTS Create(const char* a_folder, void* a_reserved = nullptr);
    static bool Exists(const char* a_name);
    static EOSSTS Delete(const char* a_name, EOSFILETYPE a_type, EOSBOOL a_recurse = OS_BOOL_FALSE,
                         bool a_pattern = false);
    static EOSSTS Copy(const char* a_source, const char* a_destination);
    static EOSSTS ProtectedModeCopy(const char* a_source, const char* a_destination);
    static EOSSTS Move(const char* a_old, const char* a_new);
    static EOSSTS WaitForFile(const char* a_name, int a_milliseconds, int a_interval, char** a_text,
                              uint32_t* a_length, const char* a_comparison, uint32_t a_value,
                              COsThread* a_thread);
    static EOSSTS SetFileAccess(const char* a_path, EOSFILEACCESS a_access, bool a_recurse,
                                int a_depth);
    static EOSSTS SetAccess(const char* a_path, EOSFILEACCESS a_access);

    // Paths, in buffers of g_osPathSize bytes, with '/' between their parts. A path that
    // doesn't fit leaves an empty buffer.
    static char* PathNormalize(char* a_path, char a_separator);
    static char* PathSet(char* a_destination, size_t a_size, const char* a_source);
    static void PathAppend(char* a_path, size_t a_size, const char* a_component);
    static void PathAppendExe(char* a_path, size_t a_size);
    static void PathAppendDll(char* a_path, size_t a_size);
    static void PathRemoveTrailingSlash(char* a_path);
    static void PathSplit(char* a_path, uint32_t* a_folderLength, char** a_last);
    static EOSSTS PathAbsolute(char* a_out, size_t a_size, const char* a_name);
    static int PathRedirection(bool) { return 0; }
    static EOSSTS GetCurrentDir(char* a_buffer, size_t a_size);
    static EOSSTS SetCurrentDir(const char* a_folder);
    static EOSSTS GetTempDir(char* a_buffer, size_t a_size);
    static EOSSTS GetTempDirFromOs(char* a_buffer, size_t a_size);
    static EOSSTS GetTempName(const char* a_folder, char* a_out, const char* a_prefix,
                              size_t a_size);
    static EOSSTS GetLogTempName(const char* a_name, char* a_out, size_t a_size);
    static void GetSafeFileName(char* a_out, size_t a_size, const char* a_text);

    // FindFirst with a name or a pattern, FindNext until it gives OS_STS_FILENOTFOUND,
    // FindClose. Inside the library OsForEachEntry is shorter.
    static EOSSTS FindFirst(const char* a_name, OsFileInfo* a_info);
    static EOSSTS FindNext(OsFileInfo* a_info);
    static EOSSTS FindClose(OsFileInfo* a_info);

    // Folders with all that they hold. The first status other than success is the result, but what
    // can be copied is copied.
    static EOSSTS CopyDirectory(const char* a_source, const char* a_destination, bool a_recurse,
                                EOSSTS (*a_callback)(OsFileCopyDirectoryInfo*), void* a_argument);

    // Packages: trees in one compressed file. The source is a folder, a file or a pattern; it lies
    // in the folder a_root of the package when that is not null. a_callback is never called. What
    // can't be read is missing in the package, and gives the status.
    static EOSSTS Package(const char* a_package, const char* a_source, bool a_withImages,
                          EOSFILEPACKAGE a_mode, bool a_recurse, EOSFILECOMPRESSION a_method,
                          EOSSTS (*a_callback)(OsFilePackageProgress*), const char* a_root);
    // Writes nothing outside a_folder. The first folder of the package replaces one that is there
    // when all is unpacked, or with a_keep adds to it. Else what was unpacked before a failure
    // stays.
    static EOSSTS Unpackage(const char* a_folder, const char* a_package, bool a_keep,
                            EOSSTS (*a_callback)(OsFilePackageProgress*), bool a_dump);

    // Packages of many parts: PackageBegin, PackageAdd for each, PackageCreate, and PackageEnd
    // also after a failure. a_folder is where the part lies in the package, null for its top. What
    // shall be deleted goes when it is safe in the package.
    static EOSSTS PackageBegin(OsFilePackageDetails* a_details, bool a_withImages,
                               EOSSTS (*a_callback)(OsFilePackageProgress*), void* a_argument);
    static EOSSTS PackageAdd(OsFilePackageDetails* a_details, const char* a_path,
                             const char* a_folder, bool a_recurse, bool a_delete);
    static EOSSTS PackageCreate(OsFilePackageDetails* a_details, const char* a_package,
                                bool a_overwrite);
    static void PackageEnd(OsFilePackageDetails* a_details);

    // One shared library for each object. Pass full paths: a bare name means this folder.
    EOSSTS SharedLibraryLoad(const char* a_name, EOSFILEOPEN a_mode = OS_FILEOPEN_CREATE,
                             const char* a_alternate = nullptr, unsigned a_flags = 0);
    void* SharedLibraryGetProc(const char* a_procedure, void* a_module = ms_ownLibrary,
                               EOSFILEMANGLE a_mangle = OS_FILEMANGLE_NONE);
    bool SharedLibraryInUse() const;
    void SharedLibraryFree();
    static bool SharedLibraryExists(const char* a_name);
    static inline void* const ms_ownLibrary = reinterpret_cast<void*>(UINTPTR_MAX);

    // Watches the files of a folder whose names match one of the patterns, "*.list;online", or
    // one file. The callback receives this COsFile and asks MonitorGetInfo for the rest. It is
    // called once during the start, then by a thread of the watch after every change, and a last
    // time, with a status, when what is watched has gone. MonitorStop waits for a callback that
    // runs: never call it while holding a lock that the callback takes. The callback itself may
    // stop the watch, start another one, or delete the COsFile.
    EOSSTS MonitorStart(const char* a_name, const char* a_folder, const char* a_patterns,
                        EOSSTS (*a_callback)(void*), void* a_argument);
    EOSSTS MonitorStart(const char* a_name, const char* a_file, EOSSTS (*a_callback)(void*),
                        void* a_argument);
    void MonitorStop();
    EOSSTS MonitorGetInfo(bool* a_isInitial, char* a_path, unsigned a_size, EOSSTS* a_status,
                          EOSSTS (**a_callback)(void*), void** a_argument);
    bool SnapshotCompare(OsFileSnapshot** a_copy);
    void SnapshotClean(OsFileSnapshot** a_copy);

    // The console, of which each process has one. A line that was read keeps its end.
    void EditLineInit(); // libedit, with a history; without it, or this call, plain input
    void EditLineRead(const char* a_color, const char* a_prompt, char* a_buffer, size_t a_size);
    void EditLinePush(const char* a_text); // the next read gives this line
    static void EditLineDisplay(const char* a_text);
    void EditLineCleanup();
    static char* EditLinePrompt(void* a_editor);
    static EOSSTS PressKey(EOSFILEKEY a_key, bool a_flag1, bool a_flag2, bool a_flag3);

    // Plays a sound file, and waits for its end; 0 means a minute at most.
    static EOSSTS Sound(const char* a_path, int a_milliseconds);
    // What processes hold of files and folders: a table that the caller frees. The list of files
    // ends with a null. Without success there is no table.
    static EOSSTS FilesInUse(const char* const* a_files, OsFileAndProcess** a_rows,
                             bool a_onePerProcess);

    static void CleanStatic() {}
    static void Shutdown() {}

private:
    OsPtr<COsFileImpl> m_impl;
};

#ifdef SCANCORE_INSIDE // other programs have FindFirst, and ask MonitorGetInfo

// For a callback of MonitorStart, which receives the COsFile: the argument that was given there.
// Null in the first call, which only says that the watch stands.
void* OsMonitorOwner(void* a_file);

// True when there is a file or folder of exactly this name, which COsFile::Exists would take for a
// pattern when it holds '*' or '?'.
bool OsIsThere(const std::string& a_path);
// A name that can only mean one entry of a folder: no path, and no pattern. What comes from devices
// and from the network is asked before it becomes part of a path.
bool OsIsPlainName(const std::string& a_name);

// Calls a_visit for every entry of a folder but "." and "..", links to nothing included, in the
// order of the system, until it gives false. The folder is read to its end first, so a_visit may
// change it. False when the folder cannot be listed.
struct OsFolderEntry {
    std::string name;
    std::string path;
    EOSFILETYPE type; // of the entry itself: a link is a file, wherever it leads
    bool isLink;
};
bool OsForEachEntry(const std::string& a_folder,
                    const std::function<bool(const OsFolderEntry&)>& a_visit);

#endif
