// COsMem, a memory manager that has a table of all its blocks and can log which source line has
// allocated them. It also provides memory that several processes share, and helper functions for
// bytes and bits.

#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <type_traits>
#include <utility>

#include "os/base/os_coslog.h"
#include "os/base/os_export.h"
#include "os/base/os_status.h"

// The allocation method that the log shows for heap memory. The value doesn't change how memory is
// allocated.
enum EOSMEMMETHOD : unsigned {
    OS_MEM_METHOD_MALLOC = 1,
    OS_MEM_METHOD_GLOBALALLOC = 2,
};

enum EOSMEMACCESS : int {
    OS_MEM_ACCESS_READONLY = 1,
    OS_MEM_ACCESS_READWRITE = 2,
};

// How SharedAlloc opens the file of a shared block.
enum EOSSHAREDALLOC : int {
    OS_SHAREDALLOC_CREATE = 1,    // create the file, or empty an existing file
    OS_SHAREDALLOC_TEMPORARY = 2, // like CREATE; Free deletes the file
    OS_SHAREDALLOC_OPEN = 3,      // open a file that must exist
    OS_SHAREDALLOC_KEEP = 4,      // create the file, or open it and keep its content
};

// Whether SharedAlloc also tries to lock the file of the shared block (see SharedLock). SharedAlloc
// succeeds even if another process has already locked the file. Call SharedTestLock to check
// whether SharedAlloc has locked the file.
enum EOSSHAREDLOCK : int {
    OS_SHAREDLOCK_NONE = 1,
    OS_SHAREDLOCK_TRY = 2,
    OS_SHAREDLOCK_TRYNEW = 3, // lock only if SharedAlloc has created the file
};

// How shared blocks are mapped. On this platform the mode is only stored and logged; it doesn't
// change the mapping.
enum EOSSHAREDMODE : int {
    OS_SHAREDMODE_UNDEFINED = 0,
    OS_SHAREDMODE_MAPFILEASNEEDED = 1,
    OS_SHAREDMODE_MAPFILEALL = 2,
    OS_SHAREDMODE_MAPPAGEFILEASNEEDED = 3,
    OS_SHAREDMODE_MAPPAGEFILEALL = 4,
    OS_SHAREDMODE_LAST = 5,
};

// Options of SharedAlloc; they can be combined.
enum : int {
    OS_SHAREDOPTION_WHOLEFILE = 1,      // no effect
    OS_SHAREDOPTION_KEEPFILE = 4,       // Free doesn't delete the file
    OS_SHAREDOPTION_READONLY = 16,      // with OS_SHAREDALLOC_OPEN: the block can't be written
    OS_SHAREDOPTION_SETLENGTH = 32,     // with OS_SHAREDALLOC_OPEN: set the length of the file
    OS_SHAREDOPTION_PRIVATE = 64,       // changes are visible only in this process
    OS_SHAREDOPTION_CUTATRELEASE = 128, // Free cuts the file to the length of the block
};

// Tells COsMem::Alloc that the block needn't be filled with zeros. Combine this flag with the type
// of memory: a_flag = OS_LOGFLAG_MEMORY | g_osMemUncleared.
inline constexpr unsigned g_osMemUncleared = 0x10000;

// The properties of a block, as GetSettings returns them.
struct OsMemSettings {
    uint32_t slot = 0; // position in the manager's table
    void* address = nullptr;
    uint32_t type = 0;   // EOSMEMTYPE
    size_t size = 0;     // total length in bytes, not only of the mapped part
    size_t offset = 0;   // position of the mapped part in the file of a shared block
    size_t view = 0;     // length of the mapped part in bytes
    char name[512] = {}; // path of a shared block, or key of a ThreadSafeAlloc block
};

// The sizes of free memory areas, as GetFreeContiguousList returns them.
struct OsMemList {
    uint32_t count = 0;
    uint32_t entries[32] = {};
};

class COsMemImpl;

// A memory manager with a table of all its blocks. Several threads can use it at the same time.
// a_file and a_line are the source file and line of the caller, for the log. The bool parameters
// a_lock have no effect.
class OS_EXPORT COsMem {
public:
    // Makes the new object the global object g_posmem. a_owns has no effect.
    COsMem(EOSMEMMETHOD a_method, int a_owns);
    ~COsMem();
    COsMem(const COsMem&) = delete;
    COsMem& operator=(const COsMem&) = delete;

    // Returns a block that is filled with zeros, or null if there isn't enough memory. a_flag
    // selects heap memory (OS_LOGFLAG_MEMORY) or complete memory pages (OS_LOGFLAG_PAGES). a_lock
    // has no effect. Most callers use OsMemAlloc below.
    void* Alloc(size_t a_size, const char* a_file, int a_line, unsigned a_flag = OS_LOGFLAG_MEMORY,
                bool a_lock = true, const char* a_name = nullptr);
    // Frees a block of this manager.
    void Free(const void* a_block, const char* a_file, long a_line,
              unsigned a_flag = OS_LOGFLAG_MEMORY, bool a_lock = true);
    // Frees a block, whether this manager or malloc has allocated it.
    void FreeHeap(void* a_block, const char* a_file, int a_line);

    // Registers the memory functions of another module in the process. AllocNotOwner and
    // FreeNotOwner use these functions if the configuration value ForceUseGlobalAlloc is 1 or 2.
    // Otherwise they use the heap.
    EOSSTS RegisterNotOwnerFunctions(void* (*a_alloc)(unsigned), void (*a_free)(void*),
                                     void* (*a_lock)(void*), void (*a_unlock)(void*));
    // Allocates memory that another module in the process will free. a_flag must contain
    // OS_LOGFLAG_FOREIGN.
    void* AllocNotOwner(size_t a_size, const char* a_file, int a_line, unsigned a_flag, bool a_lock,
                        const char* a_name);
    // Like Free, but for memory that the host program or another library has allocated. a_lock has
    // no effect.
    void FreeNotOwner(const void* a_block, const char* a_file, long a_line, unsigned a_flag,
                      bool a_lock);
    // Returns the address of a memory block of another module. a_handle is the module's handle for
    // this block.
    void* Lock(void* a_handle);
    // Call this function when the address that Lock has returned for a_handle is no longer needed.
    void Unlock(void* a_handle);

    // Returns the calling thread's own block with the name a_name, or null on failure. a_name must
    // not contain a colon.
    //
    // The first call creates the block. If the block has less than a_bytes, a larger copy replaces
    // it, and the old pointer becomes invalid.
    void* ThreadSafeAlloc(const char* a_name, uint64_t a_bytes, const char* a_file, int a_line,
                          unsigned a_flag = OS_LOGFLAG_MEMORY);
    // Frees the blocks that ThreadSafeAlloc has created for threads that have ended. If a_name
    // isn't null, also frees all blocks with this name.
    void ThreadSafeFree(const char* a_name, const char* a_file, int a_line,
                        unsigned a_flag = OS_LOGFLAG_MEMORY);

    // ---- Named pointers, through which the modules of the process share objects

    // Allows calls of GlobalSet.
    void GlobalStart();
    // Stores a_value under the name a_name. Returns false if the name exists already. Works only
    // between GlobalStart and GlobalStop. GlobalStop calls a_release with a_value, unless a_release
    // is null.
    bool GlobalSet(const char* a_name, void* a_value, void (*a_release)(void*));
    // Returns the pointer that GlobalSet has stored under the name a_name, or null.
    void* GlobalGet(const char* a_name);
    // Removes all pointers that GlobalSet has stored, and calls the release functions that were
    // passed to GlobalSet.
    void GlobalStop();

    // ---- Shared blocks: memory that several processes share by mapping the same file

    // Creates or opens a shared block: the first a_size bytes of the file a_path. Maps a part of
    // the block into memory, and returns the address of this part, or null on failure. Release the
    // block with Free.
    // - a_size: length of the block. 0 or -1 stands for the length of the file.
    // - a_offset: position of the mapped part in the file.
    // - a_mappedSize: length of the mapped part in bytes. The mapped part never extends beyond the
    //   end of the block. 0 or -1 stands for the rest of the block, and is allowed only with
    //   OS_SHAREDALLOC_OPEN.
    //
    // If the file is too short for the mapped part, the function extends it, or fails if the file
    // is read-only.
    void* SharedAlloc(EOSSHAREDALLOC a_openMode, const char* a_path, size_t a_size, size_t a_offset,
                      size_t a_mappedSize, EOSSHAREDLOCK a_lock, int a_options, const char* a_file,
                      int a_line);
    // Maps another part of a shared block into memory: a_size bytes from a_offset on, or a memory
    // page if a_size is 0. Returns the new address, and a_address becomes invalid. On failure
    // returns null, and a_address remains valid. a_lock has no effect.
    //
    // If a_length is greater than 0, a longer block is also shortened to a_length bytes. Other
    // processes must then no longer access the removed part. If the file must have exactly this
    // length in the end, allocate the block with OS_SHAREDOPTION_CUTATRELEASE.
    void* SharedRemap(const void* a_address, size_t a_offset, size_t a_size, const char* a_file,
                      int a_line, EOSSHAREDLOCK a_lock = OS_SHAREDLOCK_NONE, int64_t a_length = -1);
    // Tries to lock the file that the shared block a_address maps, without waiting. Returns
    // OS_STS_LOCKED on success, or if the file was already locked through this block.
    EOSSTS SharedLock(const void* a_address, const char* a_file, int a_line);
    // Returns OS_STS_LOCKED if this process has locked the shared block a_address with SharedAlloc
    // or SharedLock.
    EOSSTS SharedTestLock(const void* a_address, const char* a_file, int a_line);
    // Unlocks the file that the shared block a_address maps. Returns OS_STS_UNLOCKED on success, or
    // if the file wasn't locked through this block.
    EOSSTS SharedUnlock(const void* a_address, const char* a_file, int a_line);
    // Writes a shared block to its file, and waits until the data is on the disk. Writes only the
    // part that is mapped into memory (see SharedAlloc). Also asks the system to update other
    // mappings of the file.
    EOSSTS SharedSync(const void* a_address);
    // Writes a shared block to its file, and waits until the data is on the disk. Writes only the
    // part that is mapped into memory (see SharedAlloc).
    EOSSTS SharedFlush(const void* a_address);
    // Stores and logs the mode in which SharedAlloc should map files, and returns the old mode. On
    // this platform, the mode has no effect.
    EOSSHAREDMODE SetSharedMode(EOSSHAREDMODE a_mode);
    // Like SetSharedMode, but doesn't log the mode. a_file and a_line aren't used.
    EOSSTS SharedSetMode(EOSSHAREDMODE a_mode, const char* a_file, int a_line);
    // Copies the properties of the shared block with the path a_path to *a_settings. If a_quiet
    // isn't 0, an unknown block isn't logged as an error.
    EOSSTS GetSettings(const char* a_path, OsMemSettings* a_settings, int a_quiet);
    // Copies the properties of the block with the address a_address to *a_settings. If the address
    // is a char*, cast it to const void*. Otherwise the other GetSettings is called, which expects
    // a path.
    EOSSTS GetSettings(const void* a_address, OsMemSettings* a_settings, int a_quiet);
    // Makes a block read-only or writable again. Works only for shared blocks and for blocks that
    // were allocated with OS_LOGFLAG_PAGES.
    EOSSTS SetAccess(const void* a_address, EOSMEMACCESS a_access);
    // Registers memory that other code has allocated, so that it appears in the log. Free removes
    // the memory from the manager's table, but doesn't release it.
    EOSSTS AddExternal(const void* a_address, size_t a_size);

    // Logs the properties of all blocks, or only those of a_block.
    void Dump(const void* a_block = nullptr);
    // Writes the memory map of the process to a file in the log folder. The current time is added
    // to the file name a_fileName.
    void DumpSystem(const char* a_fileName);
    // Exists for other platforms. On this platform, checks nothing and returns 1.
    int Validate(const char* a_file, int a_line);
    void CleanRam() {}
    // Exists for other platforms. On this platform, reserves nothing. Returns a pointer for
    // ReleaseVirtualMemory, or null if a_size is 0.
    void* ReserveVirtualMemory(uint64_t a_size);
    // Frees the pointer that ReserveVirtualMemory has returned.
    void ReleaseVirtualMemory(void* a_block);
    static uint64_t GetPageSize();

    // Helper functions for bytes and bits. In the functions for bits, positions and counts are in
    // bits, and bit 0 is the most significant bit of the first byte. Functions that return int
    // return an EOSSTS.

    // Copies a_count bytes and swaps the two bytes of each pair. If a_count is odd, the last byte
    // isn't copied.
    static void Swab(unsigned char* a_destination, const unsigned char* a_source, int a_count);
    // Returns a 16-bit checksum. If the data consists of several pieces, call the function for each
    // piece with the same a_sum, and use the last result. *a_sum must be 0 before the first call.
    static uint32_t Checksum32(const unsigned char* a_data, unsigned a_length, int* a_sum);
    // Returns the checksum that IP headers use.
    static uint16_t ChecksumInternet(const void* a_data, int a_length);
    // Searches a_haystack for a_needle, from position a_start up to the byte before a_end. Returns
    // the position of a_needle in a_haystack, or -1.
    static int64_t Find(const unsigned char* a_haystack, int64_t a_start, int64_t a_end,
                        const unsigned char* a_needle, int64_t a_needleLength);
    static int CpyBits(unsigned char* a_destination, uint64_t a_destinationSize,
                       uint64_t a_destinationBit, const unsigned char* a_source,
                       uint64_t a_sourceSize, uint64_t a_sourceBit, uint64_t a_count);
    static int SetBits(unsigned char* a_buffer, uint64_t a_size, uint64_t a_bit, uint64_t a_count,
                       bool a_value);
    // Logs a_count bits as 0 and 1, beginning with bit number a_bit. Logs at most about 900 bits.
    //
    // If a_count is 0, logs all bits of the buffer; a_bit must then be 0. If a_ruler is true, also
    // logs the number of each bit, counted from a_bit.
    static int DisplayBits(const unsigned char* a_buffer, uint64_t a_size, uint64_t a_bit,
                           uint64_t a_count, bool a_ruler);
    // Converts bytes to percent encoding. *a_length receives the length of the result. Returns
    // OS_STS_NOROOM if a_size is less than 3 * a_sourceLength + 1, even if the result is shorter.
    static int ConvertToUri(unsigned char* a_destination, int a_size, int* a_length,
                            const unsigned char* a_source, int a_sourceLength);
    // Converts percent encoding back to bytes. *a_length receives the length of the result. Returns
    // OS_STS_NOROOM if a_size is less than a_sourceLength, even if the result is shorter.
    static int ConvertFromUri(unsigned char* a_destination, int a_size, int* a_length,
                              const unsigned char* a_source, int a_sourceLength);
    // Converts bytes to Base64 and adds a NUL. *a_length receives the length without the NUL.
    // Returns OS_STS_FAILED if the result doesn't fit.
    static int ConvertToBase64(unsigned char* a_destination, int a_size, int* a_length,
                               const unsigned char* a_source, int a_sourceLength, bool a_urlSafe);
    // Converts Base64 back to bytes. *a_length receives the number of bytes. Returns OS_STS_FAILED
    // if they don't fit or a_source is invalid.
    static int ConvertFromBase64(unsigned char* a_destination, int a_size, int* a_length,
                                 const unsigned char* a_source, int a_sourceLength);
    // Scrambles a string so that it can't be read at a glance. This isn't encryption.
    static void HashString(char* a_text);
    // Restores a string that HashString has scrambled.
    static void UnhashString(char* a_text);
    // Copies the sizes of free contiguous memory areas to *a_list. On this platform, the list
    // always contains a single large area. Returns an EOSSTS.
    static int GetFreeContiguousList(OsMemList* a_list);

private:
    friend class COsMemImpl;
    std::unique_ptr<COsMemImpl> m_impl;
};

OS_GLOBAL(COsMem, g_posmem);

// Allocates a block from g_posmem and fills it with zeros. Returns null if there isn't enough
// memory or the OS services aren't running. Use the macro: OsMemAlloc(size).
OS_EXPORT void* OsMemAllocAt(const char* a_file, int a_line, size_t a_size,
                             const char* a_name = nullptr);
// Frees a block of g_posmem. a_block may be null. Use the macro: OsMemFree(block).
OS_EXPORT void OsMemFreeAt(const char* a_file, int a_line, const void* a_block);
#define OsMemAlloc(...) OsMemAllocAt(OS_SOURCE, __LINE__, __VA_ARGS__)
#define OsMemFree(a_block) OsMemFreeAt(OS_SOURCE, __LINE__, a_block)

// Allocates a block like OsMemAlloc, but also works while the OS services aren't running. Free the
// block with OsMemGiveHeap.
OS_EXPORT void* OsMemTakeHeap(const char* a_file, int a_line, size_t a_size, const char* a_name,
                              bool a_isCleared = true);
// Frees a block of OsMemTakeHeap, even if the OS services have been started or stopped since its
// allocation.
OS_EXPORT void OsMemGiveHeap(const char* a_file, int a_line, void* a_block);

// Owns an array of simple values, which is allocated with OsMemTakeHeap.
template <class T>
class OsBuffer {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    OsBuffer() = default;
    OsBuffer(OsBuffer&& a_other) noexcept { Swap(a_other); }
    OsBuffer& operator=(OsBuffer&& a_other) noexcept
    {
        OsBuffer taken(std::move(a_other));
        Swap(taken);
        return *this;
    }
    ~OsBuffer() { Free(); }

    // Frees the current array and allocates a new one. Returns false if there isn't enough memory;
    // the buffer is empty then. Pass a_isCleared = false to save the time for filling the array
    // with zeros.
    bool Alloc(size_t a_count, const char* a_file, int a_line, const char* a_name = nullptr,
               bool a_isCleared = true)
    {
        Free();
        if (a_count > SIZE_MAX / sizeof(T)) {
            return false;
        }
        m_data = static_cast<T*>(
            OsMemTakeHeap(a_file, a_line, a_count * sizeof(T), a_name, a_isCleared));
        m_count = m_data == nullptr ? 0 : a_count;
        m_file = a_file;
        m_line = a_line;
        return m_data != nullptr;
    }
    void Free()
    {
        if (m_data != nullptr) {
            OsMemGiveHeap(m_file, m_line, m_data);
        }
        m_data = nullptr;
        m_count = 0;
    }
    // Returns the array and empties the buffer. The caller frees the array with OsMemGiveHeap.
    // OsMemFree also works if the OS services were already running when the array was allocated,
    // and haven't been stopped since.
    T* Release()
    {
        m_count = 0;
        return std::exchange(m_data, nullptr);
    }

    T* Get() const { return m_data; }
    size_t GetElementCount() const { return m_count; }
    T& operator[](size_t a_index) const { return m_data[a_index]; }
    explicit operator bool() const { return m_data != nullptr; }

private:
    void Swap(OsBuffer& a_other) noexcept
    {
        std::swap(m_data, a_other.m_data);
        std::swap(m_count, a_other.m_count);
        std::swap(m_file, a_other.m_file);
        std::swap(m_line, a_other.m_line);
    }

    T* m_data = nullptr;
    size_t m_count = 0;
    const char* m_file = nullptr;
    int m_line = 0;
};
