// COsMem, the tracked memory manager: every block is known by the place that took it.
// It also keeps the file-backed blocks that processes share, and a set of plain helpers
// for bytes and bits.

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

enum EOSMEMMETHOD : unsigned {
    OS_MEM_METHOD_MALLOC = 1,
    OS_MEM_METHOD_GLOBALALLOC = 2,
};

enum EOSMEMACCESS : int {
    OS_MEM_ACCESS_READONLY = 1,
    OS_MEM_ACCESS_READWRITE = 2,
};

// How a shared block's file is opened.
enum EOSSHAREDALLOC : int {
    OS_SHAREDALLOC_CREATE = 1,    // create it, or empty an existing one
    OS_SHAREDALLOC_TEMPORARY = 2, // the same, and delete it at release
    OS_SHAREDALLOC_OPEN = 3,      // it must exist
    OS_SHAREDALLOC_KEEP = 4,      // create it, or open it as it is
};

// The lock that is taken on the first byte of the file at opening.
enum EOSSHAREDLOCK : int {
    OS_SHAREDLOCK_NONE = 1,
    OS_SHAREDLOCK_TRY = 2,
    OS_SHAREDLOCK_TRYNEW = 3, // only when the file was new
};

enum EOSSHAREDMODE : int {
    OS_SHAREDMODE_UNDEFINED = 0,
    OS_SHAREDMODE_MAPFILEASNEEDED = 1,
    OS_SHAREDMODE_MAPFILEALL = 2,
    OS_SHAREDMODE_MAPPAGEFILEASNEEDED = 3,
    OS_SHAREDMODE_MAPPAGEFILEALL = 4,
    OS_SHAREDMODE_LAST = 5,
};

// Options of SharedAlloc, a bit set.
enum : int {
    OS_SHAREDOPTION_WHOLEFILE = 1,
    OS_SHAREDOPTION_KEEPFILE = 4,  // never temporary by the manager's mode
    OS_SHAREDOPTION_READONLY = 16, // when opening
    OS_SHAREDOPTION_SETLENGTH = 32,
    OS_SHAREDOPTION_PRIVATE = 64,
    OS_SHAREDOPTION_CUTATRELEASE = 128,
};

// A mark on the flag of an allocation: the block needn't be zero-filled.
inline constexpr unsigned g_osMemUncleared = 0x10000;

// What the manager knows of a block.
struct OsMemSettings {
    uint32_t slot = 0;
    void* address = nullptr;
    uint32_t type = 0;
    size_t size = 0; // of a shared block: its logical length
    size_t offset = 0;
    size_t view = 0;
    char name[512] = {};
};

struct OsMemList {
    uint32_t count = 0;
    uint32_t entries[32] = {};
};

class COsMemImpl;

class OS_EXPORT COsMem {
public:
    COsMem(EOSMEMMETHOD a_method, int a_owns);
    ~COsMem();
    COsMem(const COsMem&) = delete;
    COsMem& operator=(const COsMem&) = delete;

    // A zero-filled block, or null. Callers use OsMemAlloc and OsMemFree below.
    void* Alloc(size_t a_size, const char* a_file, int a_line, unsigned a_flag = OS_LOGFLAG_MEMORY,
                bool a_lock = true, const char* a_name = nullptr);
    void Free(const void* a_block, const char* a_file, long a_line,
              unsigned a_flag = OS_LOGFLAG_MEMORY, bool a_lock = true);

    void FreeHeap(void* a_block, const char* a_file, int a_line); // whichever manager it is from

    // Blocks of a host module that brings its own memory functions.
    EOSSTS RegisterNotOwnerFunctions(void* (*a_alloc)(unsigned), void (*a_free)(void*),
                                     void* (*a_lock)(void*), void (*a_unlock)(void*));
    void* AllocNotOwner(size_t a_size, const char* a_file, int a_line, unsigned a_flag, bool a_lock,
                        const char* a_name);
    void FreeNotOwner(const void* a_block, const char* a_file, long a_line, unsigned a_flag,
                      bool a_lock);
    void* Lock(void* a_handle);
    void Unlock(void* a_handle);

    // One block for each thread that asks for the name; it grows, and keeps its content.
    void* ThreadSafeAlloc(const char* a_name, uint64_t a_bytes, const char* a_file, int a_line,
                          unsigned a_flag = OS_LOGFLAG_MEMORY);
    // Every thread's block of that name; with null only those of threads that have ended.
    void ThreadSafeFree(const char* a_name, const char* a_file, int a_line,
                        unsigned a_flag = OS_LOGFLAG_MEMORY);

    // Named pointers of modules that share the library, released in one go at the end.
    void GlobalStart();
    bool GlobalSet(const char* a_name, void* a_value, void (*a_release)(void*));
    void* GlobalGet(const char* a_name);
    void GlobalStop();

    // File-backed blocks that processes share. Released with Free. A block is a_size bytes long
    // (0: as long as its file), and a window of it is mapped: a_view bytes from a_offset on, or
    // (0 or -1) all the rest. SharedRemap moves the window; a_length makes the block shorter.
    void* SharedAlloc(EOSSHAREDALLOC a_kind, const char* a_path, size_t a_size, size_t a_offset,
                      size_t a_view, EOSSHAREDLOCK a_lock, int a_options, const char* a_file,
                      int a_line);
    void* SharedRemap(const void* a_address, size_t a_offset, size_t a_size, const char* a_file,
                      int a_line, EOSSHAREDLOCK a_lock = OS_SHAREDLOCK_NONE, int64_t a_length = -1);
    EOSSTS SharedLock(const void* a_address, const char* a_file, int a_line);
    EOSSTS SharedTestLock(const void* a_address, const char* a_file, int a_line);
    EOSSTS SharedUnlock(const void* a_address, const char* a_file, int a_line);
    EOSSTS SharedSync(const void* a_address);
    EOSSTS SharedFlush(const void* a_address);
    EOSSHAREDMODE SetSharedMode(EOSSHAREDMODE a_mode);
    EOSSTS SharedSetMode(EOSSHAREDMODE a_mode, const char* a_file, int a_line);
    // A char pointer is taken for a path: a block of text needs a cast.
    EOSSTS GetSettings(const char* a_path, OsMemSettings* a_settings, int a_quiet);
    EOSSTS GetSettings(const void* a_address, OsMemSettings* a_settings, int a_quiet);
    EOSSTS SetAccess(const void* a_address, EOSMEMACCESS a_access);
    EOSSTS AddExternal(const void* a_address, size_t a_size);

    void Dump(const void* a_block = nullptr);
    void DumpSystem(const char* a_name);
    int Validate(const char* a_file, int a_line);
    void CleanRam() {}
    void* ReserveVirtualMemory(uint64_t a_size);
    void ReleaseVirtualMemory(void* a_block);
    static uint64_t GetPageSize();

    // Plain helpers; they need no manager.
    static void Swab(unsigned char* a_destination, const unsigned char* a_source, int a_count);
    static uint32_t Checksum32(const unsigned char* a_data, unsigned a_length, int* a_sum);
    static uint16_t ChecksumInternet(const void* a_data, int a_length);
    static int64_t Find(const unsigned char* a_haystack, int64_t a_start, int64_t a_end,
                        const unsigned char* a_needle, int64_t a_needleLength);
    static int CpyBits(unsigned char* a_destination, uint64_t a_destinationSize,
                       uint64_t a_destinationBit, const unsigned char* a_source,
                       uint64_t a_sourceSize, uint64_t a_sourceBit, uint64_t a_count);
    static int SetBits(unsigned char* a_buffer, uint64_t a_size, uint64_t a_bit, uint64_t a_count,
                       bool a_value);
    static int DisplayBits(const unsigned char* a_buffer, uint64_t a_size, uint64_t a_bit,
                           uint64_t a_count, bool a_ruler);
    static int ConvertToUri(unsigned char* a_destination, int a_size, int* a_length,
                            const unsigned char* a_source, int a_sourceLength);
    static int ConvertFromUri(unsigned char* a_destination, int a_size, int* a_length,
                              const unsigned char* a_source, int a_sourceLength);
    static int ConvertToBase64(unsigned char* a_destination, int a_size, int* a_length,
                               const unsigned char* a_source, int a_sourceLength, bool a_urlSafe);
    static int ConvertFromBase64(unsigned char* a_destination, int a_size, int* a_length,
                                 const unsigned char* a_source, int a_sourceLength);
    static void HashString(char* a_text);
    static void UnhashString(char* a_text);
    static int GetFreeContiguousList(OsMemList* a_list);

private:
    friend class COsMemImpl;
    std::unique_ptr<COsMemImpl> m_impl;
};

OS_GLOBAL(COsMem, g_posmem);

// A tracked, zero-filled block; null without a manager or memory.
OS_EXPORT void* OsMemAllocAt(const char* a_file, int a_line, size_t a_size,
                             const char* a_name = nullptr);
OS_EXPORT void OsMemFreeAt(const char* a_file, int a_line, const void* a_block);
#define OsMemAlloc(...) OsMemAllocAt(OS_SOURCE, __LINE__, __VA_ARGS__)
#define OsMemFree(a_block) OsMemFreeAt(OS_SOURCE, __LINE__, a_block)

// A block that is tracked while there is a manager. Its owner may outlive the manager, or be older.
OS_EXPORT void* OsMemTakeHeap(const char* a_file, int a_line, size_t a_size, const char* a_name,
                              bool a_isCleared = true);
OS_EXPORT void OsMemGiveHeap(const char* a_file, int a_line, void* a_block);

// Owns such a block of plain values.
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

    // Replaces what was held. False when there is no memory; nothing is held then. What is written
    // before it is read needn't be cleared: large blocks cost nothing then until they are used.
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
    // Hands the block to a caller, who frees it through the manager.
    T* Release()
    {
        m_count = 0;
        return std::exchange(m_data, nullptr);
    }

    T* Get() const { return m_data; }
    size_t Count() const { return m_count; }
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
