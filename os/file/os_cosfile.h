// The class COsFile, which represents an open file or a loaded shared library. Its static functions
// work with paths, folders and complete files.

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

// The size of a path buffer in bytes, including the terminating NUL.
inline constexpr size_t g_osPathSize = 512;

// How COsFile::Open opens a file. A file that is opened only for reading is never created or
// truncated.
enum EOSFILEOPEN : int {
    OS_FILEOPEN_CREATE = 1,    // creates the file, or truncates an existing one
    OS_FILEOPEN_EXISTING = 2,  // fails if the file doesn't exist
    OS_FILEOPEN_ALWAYS = 3,    // creates the file, or opens an existing one without truncating it
    OS_FILEOPEN_TEMPORARY = 4, // like CREATE, but Close deletes the file
    OS_FILEOPEN_FOLDER = 5,    // not supported by Open
};
// The access to a file: what COsFile::Open requests, or what the permissions of the file allow.
enum EOSFILEACCESS : int {
    OS_FILEACCESS_READ = 1,
    OS_FILEACCESS_WRITE = 2,
    OS_FILEACCESS_READWRITE = 3,
    OS_FILEACCESS_EXECUTE = 4, // not supported by Open
};
// Whether COsFile::Open locks the file. While a file is open with OS_FILESHARE_NONE, opening it
// again with OS_FILESHARE_NONE fails with OS_STS_FILEINUSE. The other values neither lock the file
// nor check whether it is locked.
enum EOSFILESHARE : int {
    OS_FILESHARE_NONE = 1,
    OS_FILESHARE_READ = 2,
    OS_FILESHARE_WRITE = 3,
    OS_FILESHARE_READWRITE = 4,
};
// The position to which the offset of COsFile::SetFilePointer is added.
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
// How COsFile::SharedLibraryGetProc converts a function name into the symbol that it searches for.
enum EOSFILEMANGLE : int {
    OS_FILEMANGLE_NONE = 1, // the symbol is the name itself
    // Converts "Class_Function" to the symbol of Class::Class_Function(OsXmlCallback*).
    OS_FILEMANGLE_XML = 2,
    // For the simulator: converts "Class_Function" to the symbol of
    // Class::Class_Function(SimCallback*). "Class_Create" and "Class_Destroy" are exceptions: they
    // are converted to the symbols of the global functions CSimTolvane_Create and
    // CSimTolvane_Destroy, whatever the name of the class is.
    OS_FILEMANGLE_SIMULATOR = 3,
};
// A flag for COsFile::SharedLibraryLoad. It changes LD_LIBRARY_PATH while an alternate library is
// being loaded. The dynamic linker ignores this change, so new code doesn't need the flag.
enum : unsigned { OS_SHAREFLAG_ALTSEARCH = 1 };

// A file or folder that COsFile::FindFirst or FindNext has found. For a symbolic link, the type,
// size, access and times are those of the target.
struct OsFileInfo {
    char name[g_osPathSize] = {};
    char lowerName[g_osPathSize] = {};
    char fullPath[g_osPathSize] = {};
    uint32_t size = 0; // the lower 32 bits of the size in bytes
    EOSFILETYPE type = OS_FILETYPE_UNDEFINED;
    EOSFILEACCESS access = OS_FILEACCESS_READ;
    OsTimeRecord accessed = {};
    OsTimeRecord modified = {};
    void* folder = nullptr;          // internal: the open folder from which FindNext reads
    char pattern[g_osPathSize] = {}; // internal: the pattern that FindNext searches for
};

// A key for COsFile::PressKey, which isn't supported.
enum EOSFILEKEY : int {};

enum EOSFILECOMPRESSION : uint32_t; // os_cosfilepackage.h
enum EOSFILEPACKAGE : uint32_t;     // os_cosfilepackage.h
struct OsFilePackageProgress;       // os_cosfilepackage.h
struct OsFilePackageDetails;        // os_cosfilepackage.h
struct OsFileCopyDirectoryInfo;     // os_cosfilepackage.h

struct OsFileAndProcess; // os_cosfileinuse.h
struct OsFileSnapshot;   // os_filewatch.h
class COsThread;
class COsFileImpl;

// An object of this class can open a file, load a shared library, watch files for changes, and read
// lines from the console. The destructor closes the file, unloads the library and stops watching.
class OS_EXPORT COsFile {
public:
    COsFile();
    ~COsFile();

    // Opens a file. If this object already has an open file, that file is closed first.
    EOSSTS Open(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                EOSFILESHARE a_share);
    // Closes the file and releases its locks. Fails if written data could not be stored.
    EOSSTS Close();
    bool IsOpen() const;
    // Returns the path that was passed to Open. Fails if no file is open.
    EOSSTS GetName(char* a_buffer, size_t a_size) const;
    std::string GetName() const; // empty if no file is open
    // Reads up to a_count bytes, and stores their number in *a_read if a_read isn't null. At the
    // end of the file, the function reads fewer bytes, succeeds, and writes a NUL after the data.
    EOSSTS Read(void* a_buffer, size_t a_count, size_t* a_read);
    // Writes a_count bytes. *a_written receives a_count, or 0 after a write error. If no file is
    // open, *a_written isn't changed. a_written may be null.
    EOSSTS Write(const void* a_buffer, size_t a_count, size_t* a_written);
    // Writes a formatted string and returns its length. Returns -1 after an error, if the string is
    // empty, or if it doesn't fit into the buffer (see SetPrintfBufferSize).
    int Printf(const char* a_format, ...) __attribute__((format(printf, 2, 3)));
    // Like Printf, but with a va_list.
    int VPrintf(const char* a_format, va_list a_args) __attribute__((format(printf, 2, 0)));
    // Sets the size in bytes of the buffer for Printf, which is 64 KiB by default. Returns the
    // previous size.
    int SetPrintfBufferSize(int a_size);
    // Returns the size of the file in bytes. Fails if the size doesn't fit into 32 bits.
    EOSSTS Size(uint32_t* a_bytes);
    EOSSTS Size64(uint64_t* a_bytes);
    // Sets the position for the next Read or Write. To use a negative offset from the current
    // position or the end, cast the offset to the type of a_offset.
    EOSSTS SetFilePointer(EOSFILEPOINTER a_origin, uint32_t a_offset);
    EOSSTS SetFilePointer64(EOSFILEPOINTER a_origin, uint64_t a_offset);
    EOSSTS GetFilePointer(uint32_t* a_offset); // fails if the offset doesn't fit into 32 bits
    EOSSTS GetFilePointer64(uint64_t* a_offset);
    EOSSTS SetEndOfFile(); // truncates or extends the file to the current position
    EOSSTS Flush();        // waits until written data is on the disk
    // Returns the times of the last access and the last modification, in units of 100 nanoseconds
    // since 1970. Either pointer may be null.
    EOSSTS GetFileTimes(uint64_t* a_accessed, uint64_t* a_modified);
    // Returns the times of the last access and the last modification in UTC. Either pointer may be
    // null.
    EOSSTS GetFileTimes(OsTimeRecord* a_accessed, OsTimeRecord* a_modified);
    // Sets the times of the last access and the last modification. If a pointer is null, that time
    // isn't changed.
    EOSSTS SetFileTimes(const OsTimeRecord* a_accessed, const OsTimeRecord* a_modified);
    int Print(const char*, size_t, int) { return 0; } // not supported

    // Locks a range of bytes, so that no other COsFile can lock it, in this process or another.
    // Objects that have opened the file only for reading can share a lock. A lock doesn't prevent
    // other programs from reading or writing the file. By convention, programs that share a file
    // lock its first byte.
    //
    // Waits up to a_timeoutMs for the lock, then returns OS_STS_BUSY, and logs a_label if
    // a_logIfBusy is true. If a_unlockImmediately is true, the range is unlocked again at once.
    EOSSTS Lock(uint32_t a_offset, uint32_t a_length, int a_timeoutMs, const char* a_label,
                bool a_logIfBusy, bool a_unlockImmediately);
    // Unlocks a range that was locked with the same offset and length.
    EOSSTS Unlock(uint32_t a_offset, uint32_t a_length);
    // Returns OS_STS_SUCCESS if the range can be locked, and OS_STS_BUSY if another COsFile has
    // locked it. If this object itself has locked the range, this function unlocks it.
    EOSSTS TestLock(uint32_t a_offset, uint32_t a_length);
    // Prevents forked child processes from using this file and from sharing its locks. Call this
    // function directly after Open, because it sets the file position to 0 and releases all locks.
    // The lock that Open has acquired for OS_FILESHARE_NONE is lost, too.
    void KeepFromForks();

    // Reads a complete file and appends a NUL. If a_size is 0, the caller must free *a_text with
    // OsMemFree. Otherwise *a_text must point to a buffer of a_size bytes, and content that doesn't
    // fit is cut off. *a_length receives the number of bytes without the NUL.
    //
    // If a_lockTimeoutMs is 0 or more, the function locks the first byte of the file, and waits up
    // to this time for the lock. If a_quiet is true, most errors are logged only as debug messages.
    static EOSSTS ReadFile(const char* a_name, char** a_text, bool a_quiet = false,
                           uint32_t a_size = 0, uint32_t* a_length = nullptr,
                           int a_lockTimeoutMs = -1);
    // Writes a_length bytes to a file, which is created or overwritten. If a_length is 0, writes
    // the string a_text without its NUL. If a_flush is true, waits until the data is on the disk.
    //
    // a_quiet and a_lockTimeoutMs have the same meaning as in ReadFile, but are ignored for files
    // whose name ends in ".buttons".
    static EOSSTS WriteFile(const char* a_name, const char* a_text, bool a_quiet = false,
                            bool a_flush = false, int a_lockTimeoutMs = -1, uint32_t a_length = 0);
    // Creates or replaces a file. A crash or a full disk can't damage an existing file. Use this
    // function for files that users don't want to lose.
    static EOSSTS ReplaceFile(const char* a_name, const void* a_data, size_t a_length);
    // Creates a folder and its missing parent folders. Returns OS_STS_ALREADYEXISTS if a folder or
    // a file with this path exists.
    static EOSSTS Create(const char* a_folder, void* a_reserved = nullptr);
    // Returns true if the file or folder exists. The last part of a_name may be a pattern with '*'
    // and '?'. "*" matches even in an empty folder, because it also matches the folder ".".
    static bool Exists(const char* a_name);
    // Deletes a file or folder. Fails if a_name isn't of the type a_type. A folder that isn't empty
    // is deleted only if a_recurse is OS_BOOL_TRUE. If a_pattern is true, the last part of a_name
    // is a pattern, and errors are ignored.
    static EOSSTS Delete(const char* a_name, EOSFILETYPE a_type, EOSBOOL a_recurse = OS_BOOL_FALSE,
                         bool a_pattern = false);
    // Copies the content of a file to another file, which is created or overwritten.
    static EOSSTS Copy(const char* a_source, const char* a_destination);
    // Does the same as Copy.
    static EOSSTS ProtectedModeCopy(const char* a_source, const char* a_destination);
    // Renames a file or folder. An existing file a_new is replaced. Fails if the two paths are on
    // different file systems.
    static EOSSTS Move(const char* a_old, const char* a_new);
    // Waits until the length of a file in bytes fulfills a condition. a_comparison is "<", "<=",
    // "=", "!=", ">=" or ">" and compares the length with a_value. To wait until a file is empty or
    // deleted, pass "empty-or-notfound" and the value 0.
    //
    // The function reads the file every a_intervalMs milliseconds. It returns OS_STS_FILENOTFOUND
    // after a_timeoutMs, and OS_STS_CANCELLED if a_thread has been told to stop. *a_text receives
    // the content of the file, which the caller must free with OsMemFree. a_text, a_length and
    // a_thread may be null.
    static EOSSTS WaitForFile(const char* a_name, int a_timeoutMs, int a_intervalMs, char** a_text,
                              uint32_t* a_length, const char* a_comparison, uint32_t a_value,
                              COsThread* a_thread);
    // Replaces the permissions of a file or folder. OS_FILEACCESS_READ lets all users read it, but
    // not write to it. OS_FILEACCESS_READWRITE gives full access to the owner and the group, and
    // none to other users. If a_recurse is true, also changes the files and folders in a folder.
    static EOSSTS SetFileAccess(const char* a_path, EOSFILEACCESS a_access, bool a_recurse,
                                int a_reserved);
    // Changes the permissions of the owner and the group to read-only, write-only or read-write.
    // OS_FILEACCESS_EXECUTE only adds the permission to execute the file. A folder with
    // OS_FILEACCESS_READWRITE can be read and written by all users.
    static EOSSTS SetAccess(const char* a_path, EOSFILEACCESS a_access);

    // Functions for paths. Pass buffers of g_osPathSize bytes. PathSet and PathAppend write an
    // empty string if the path doesn't fit into the buffer. The functions from PathNormalize to
    // PathSplit treat both '/' and '\' as separators.

    // Replaces each sequence of separators with a single a_separator. Keeps two backslashes at the
    // start, which begin a network path. Returns a pointer to the terminating NUL.
    static char* PathNormalize(char* a_path, char a_separator);
    // Copies and normalizes a path. Returns a pointer to the terminating NUL.
    static char* PathSet(char* a_destination, size_t a_size, const char* a_source);
    // Appends a separator and a_component, without its drive letter if it starts with one.
    static void PathAppend(char* a_path, size_t a_size, const char* a_component);
    // Only normalizes the path, because programs have no file name extension on Linux.
    static void PathAppendExe(char* a_path, size_t a_size);
    static void PathAppendDll(char* a_path, size_t a_size); // appends ".so" if it is missing
    static void PathRemoveTrailingSlash(char* a_path);
    // Splits a path at its last separator. *a_folderLength receives the length of the folder
    // without that separator, and *a_last a pointer to the last part, which points into a_path.
    static void PathSplit(char* a_path, uint32_t* a_folderLength, char** a_last);
    // Returns the absolute path of an existing file or folder. If a_name is ".." and the parent
    // folder is "/", the result is an empty string. If a_name is empty, a_out isn't changed.
    static EOSSTS PathAbsolute(char* a_out, size_t a_size, const char* a_name);
    static int PathRedirection(bool) { return 0; } // not supported
    static EOSSTS GetCurrentDir(char* a_buffer, size_t a_size);
    static EOSSTS SetCurrentDir(const char* a_folder);
    // Returns the configured folder for temporary files, and creates it if necessary.
    static EOSSTS GetTempDir(char* a_buffer, size_t a_size);
    // Returns the environment variable TMPDIR, or "/tmp" if it isn't set.
    static EOSSTS GetTempDirFromOs(char* a_buffer, size_t a_size);
    // Returns an unused path in a_folder. The file name consists of a_prefix and six random
    // characters.
    static EOSSTS GetTempName(const char* a_folder, char* a_out, const char* a_prefix,
                              size_t a_size);
    // Returns a path in the log folder. The file name consists of the time of day, such as
    // "142530", and a_name.
    static EOSSTS GetLogTempName(const char* a_name, char* a_out, size_t a_size);
    // Copies a_text and replaces all characters except ASCII letters, digits, '-' and '_' with '_'.
    static void GetSafeFileName(char* a_out, size_t a_size, const char* a_text);

    // Finds the first file or folder that matches a_name. The last part of a_name may be a pattern,
    // which can also match the folders "." and "..". Call FindNext for further matches, and finally
    // FindClose. In this library, OsForEachEntry is easier to use.
    static EOSSTS FindFirst(const char* a_name, OsFileInfo* a_info);
    // Finds the next file or folder that matches the a_name passed to FindFirst. Returns
    // OS_STS_FILENOTFOUND if there is none.
    static EOSSTS FindNext(OsFileInfo* a_info);
    // Ends the search that FindFirst has started, and clears *a_info.
    static EOSSTS FindClose(OsFileInfo* a_info);

    // Copies the content of a folder to another folder, including subfolders if a_recurse is true.
    // a_callback selects the files and folders to copy (see OsFileCopyDirectoryInfo), and may be
    // null. After an error, the function continues with the next file and finally returns the first
    // error. It succeeds if a_source doesn't exist.
    static EOSSTS CopyDirectory(const char* a_source, const char* a_destination, bool a_recurse,
                                EOSSTS (*a_callback)(OsFileCopyDirectoryInfo*), void* a_argument);

    // Writes a folder, a file, or the files that match a pattern into a package, which is a single
    // compressed file. If a_withImages is false, image files are left out. a_folderInPackage is the
    // folder in the package to which the files are added, or null for the top level. a_callback is
    // ignored.
    //
    // Folders that can't be read are skipped. The function then returns the error for the first of
    // them.
    static EOSSTS Package(const char* a_package, const char* a_source, bool a_withImages,
                          EOSFILEPACKAGE a_mode, bool a_recurse, EOSFILECOMPRESSION a_method,
                          EOSSTS (*a_callback)(OsFilePackageProgress*),
                          const char* a_folderInPackage);
    // Unpacks a package into a_folder. Fails if the package contains a path that leads out of
    // a_folder. a_callback reports the progress, and may be null. If a_writeContentList is true, a
    // list of the package's content is written to the log folder.
    //
    // Files are added to existing folders. They remain there if the function fails later.
    //
    // If a_keepExistingFolder is false, the first folder in the package replaces an existing folder
    // with the same path. The existing folder isn't changed until everything is unpacked.
    static EOSSTS Unpackage(const char* a_folder, const char* a_package, bool a_keepExistingFolder,
                            EOSSTS (*a_callback)(OsFilePackageProgress*), bool a_writeContentList);

    // Starts a package, a single compressed file that contains several files and folders. Then call
    // PackageAdd for each file or folder, and PackageCreate. Always call PackageEnd at the end,
    // even after a failure.
    //
    // a_callback receives the progress of PackageCreate, and may be null.
    static EOSSTS PackageBegin(OsFilePackageDetails* a_details, bool a_withImages,
                               EOSSTS (*a_callback)(OsFilePackageProgress*), void* a_argument);
    // Adds a folder, a file, or the files that match a pattern to the files that PackageCreate
    // packs. a_folderInPackage is their folder in the package, or null for the top level. If
    // a_deleteSource is true, PackageCreate deletes the source files as soon as the package is
    // complete.
    //
    // Folders that can't be read are skipped. The function then returns the error for the first of
    // them.
    static EOSSTS PackageAdd(OsFilePackageDetails* a_details, const char* a_path,
                             const char* a_folderInPackage, bool a_recurse, bool a_deleteSource);
    // Writes the package file, which only root and the user of this process can access. If
    // a_overwrite is false and the file exists, returns OS_STS_ALREADYEXISTS.
    static EOSSTS PackageCreate(OsFilePackageDetails* a_details, const char* a_package,
                                bool a_overwrite);
    // Frees the memory that PackageBegin has allocated.
    static void PackageEnd(OsFilePackageDetails* a_details);

    // Loads a shared library, and unloads the library that this object has loaded before. System
    // folders aren't searched. ".so" is appended if the file name contains neither ".so" nor ".ds".
    // With OS_FILEOPEN_EXISTING, the function succeeds only if the process has already loaded the
    // library.
    //
    // a_alternate is null, or '+' and a suffix for a second attempt. For example, if "scan" can't
    // be loaded and a_alternate is "+64", the function tries "scan64".
    EOSSTS SharedLibraryLoad(const char* a_name, EOSFILEOPEN a_mode = OS_FILEOPEN_CREATE,
                             const char* a_alternate = nullptr, unsigned a_flags = 0);
    // Returns the address of a function in the library that this object has loaded, or null if
    // there is no such function. To search in another library, pass its handle from dlopen() as
    // a_module.
    void* SharedLibraryGetProc(const char* a_procedure, void* a_module = ms_ownLibrary,
                               EOSFILEMANGLE a_mangle = OS_FILEMANGLE_NONE);
    bool SharedLibraryInUse() const; // returns true if this object has loaded a library
    void SharedLibraryFree();
    static bool SharedLibraryExists(const char* a_name); // a_name must not contain ".so"
    static inline void* const ms_ownLibrary = reinterpret_cast<void*>(UINTPTR_MAX);

    // Watches the files in a folder whose names match a_patterns, such as "*.list;online". Calls
    // a_callback when they change. a_name becomes part of the thread's name in the log.
    //
    // The callback receives a pointer to this COsFile, and can call MonitorGetInfo for details. It
    // is called:
    // - once by MonitorStart itself,
    // - after changes, on a separate thread,
    // - a last time if the watched file or folder no longer exists. *a_status of MonitorGetInfo is
    //   an error then.
    //
    // The callback may call MonitorStop and MonitorStart, and may delete this COsFile.
    //
    // If this object is already watching the same path, MonitorStart succeeds, but ignores the new
    // arguments. If this object is watching another path, MonitorStart fails.
    EOSSTS MonitorStart(const char* a_name, const char* a_folder, const char* a_patterns,
                        EOSSTS (*a_callback)(void*), void* a_argument);
    // Like the other MonitorStart, but watches only the file a_file. a_name is ignored.
    EOSSTS MonitorStart(const char* a_name, const char* a_file, EOSSTS (*a_callback)(void*),
                        void* a_argument);
    // Stops watching the file or folder that was passed to MonitorStart. If the callback is running
    // on another thread, waits until it returns. So don't call this function while you hold a lock
    // that the callback acquires.
    void MonitorStop();
    // Returns details of the current or last watch. *a_isInitial is true while MonitorStart itself
    // calls the callback. *a_status is an error if the watched file or folder no longer exists.
    // Each pointer may be null.
    EOSSTS MonitorGetInfo(bool* a_isInitial, char* a_path, unsigned a_size, EOSSTS* a_status,
                          EOSSTS (**a_callback)(void*), void** a_argument);
    // Returns true if files in the watched folder have changed since the last comparison. *a_list
    // receives a list of the files, which says how each file has changed. Initialize *a_list with
    // null before the first call. Later calls free the previous list.
    //
    // Don't use this function in the callback of MonitorStart to find new or changed files. The
    // monitor has just compared the files itself, so these files now count as unchanged.
    //
    // If only a single file is watched, always returns true, without a list.
    bool SnapshotCompare(OsFileSnapshot** a_list);
    // Frees the list that SnapshotCompare has returned. Also makes SnapshotCompare forget the files
    // that it has listed as deleted. Otherwise, later lists could contain them again.
    void SnapshotClean(OsFileSnapshot** a_list);

    // Enables line editing and a history of lines for EditLineRead, if libedit is installed. The
    // process has only one console, so only one COsFile at a time may read from it.
    void EditLineInit();
    // Shows a prompt and reads a line from the console, including its newline. If the line doesn't
    // fit into the buffer, the next call returns the rest. a_color is null or the escape sequence
    // for the color of the prompt.
    //
    // At the end of the input, the buffer receives an empty string. With libedit, this also happens
    // for an empty line.
    void EditLineRead(const char* a_color, const char* a_prompt, char* a_buffer, size_t a_size);
    void EditLinePush(const char* a_text);           // the next EditLineRead returns this text
    static void EditLineDisplay(const char* a_text); // prints a text on the console
    void EditLineCleanup();                          // ends line editing
    static char* EditLinePrompt(void* a_editor);     // libedit calls this to get the prompt
    // Not supported: always fails.
    static EOSSTS PressKey(EOSFILEKEY a_key, bool a_flag1, bool a_flag2, bool a_flag3);

    // Plays a sound file. Waits for the program that plays the sound, and stops this program after
    // a_timeoutMs, or after one minute if a_timeoutMs is 0.
    static EOSSTS Sound(const char* a_path, int a_timeoutMs);
    // Finds the processes that have a file open whose path begins with one of a_files. a_files
    // contains absolute paths and ends with a null pointer.
    //
    // *a_rows receives a table of up to 255 open files, which the caller must free with OsMemFree.
    // The table ends with a row whose process ID is 0. If a_onePerProcess is true, it contains only
    // one row for each process.
    static EOSSTS FilesInUse(const char* const* a_files, OsFileAndProcess** a_rows,
                             bool a_onePerProcess);

    static void CleanStatic() {} // does nothing
    static void Shutdown() {}    // does nothing

private:
    OsPtr<COsFileImpl> m_impl;
};

#ifdef SCANCORE_INSIDE // for this library only; other programs use FindFirst and MonitorGetInfo

// For callbacks of COsFile::MonitorStart: returns the a_argument that was passed to MonitorStart.
// a_file is the pointer that the callback has received.
//
// Returns null while MonitorStart itself calls the callback, so that the callback can ignore this
// call.
void* OsGetMonitorCallbackArgument(void* a_file);

// Returns true if a file or folder with exactly this path exists. Unlike COsFile::Exists, this
// function doesn't treat '*' and '?' as a pattern.
bool OsPathExists(const std::string& a_path);
// Returns false if a_name is empty, "." or "..", or contains a separator, a wildcard or a control
// character. Check names from devices and from the network with this function before you use them
// in a path.
bool OsIsSafeFileName(const std::string& a_name);

// A file, folder or symbolic link that OsForEachEntry has found.
struct OsFolderEntry {
    std::string name;
    std::string path;
    EOSFILETYPE type; // OS_FILETYPE_FILE for a symbolic link, even if its target is a folder
    bool isLink;
};
// Calls a_visit for everything in a folder, but not in its subfolders, until a_visit returns false.
// a_visit may create and delete files in the folder. Returns false if the folder can't be read.
bool OsForEachEntry(const std::string& a_folder,
                    const std::function<bool(const OsFolderEntry&)>& a_visit);

#endif
