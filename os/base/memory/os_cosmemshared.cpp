// Shared blocks: files that several processes map into their memory, completely or in part. The
// processes coordinate only by a lock on the first byte of the file.

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include "os/base/memory/os_cosmemimpl.h"
#include "os/base/os_cfgvalue.h"
#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"

namespace {

constexpr size_t s_truncateUnit = 65536;

bool IsRestOfBlock(size_t a_size) { return a_size == 0 || a_size == SIZE_MAX; }

size_t GetFileLength(int a_file)
{
    struct stat state = {};
    const bool isKnown = fstat(a_file, &state) == 0;
    return isKnown ? static_cast<size_t>(std::min<uint64_t>(state.st_size, SIZE_MAX)) : 0;
}

bool TruncateFile(int a_file, size_t a_length)
{
    return ftruncate(a_file, static_cast<off_t>(a_length)) == 0;
}

// Extends a file to a_length bytes and, if possible, reserves the disk space. If the disk were full
// later, a signal would end the process when it writes to the mapped memory.
bool ExtendFile(int a_file, size_t a_length)
{
    const size_t length = GetFileLength(a_file);
    if (length >= a_length) {
        return true;
    }
    int result = 0;
    do {
        result =
            fallocate(a_file, 0, static_cast<off_t>(length), static_cast<off_t>(a_length - length));
    } while (result != 0 && errno == EINTR);
    return result == 0 || (errno == EOPNOTSUPP && TruncateFile(a_file, a_length));
}

// Maps a_size bytes of the file, beginning at a_offset. If the file is too short, extends it, or
// fails if the file is read-only.
bool MapFilePart(const OsMemExtraData& a_details, size_t a_offset, size_t a_size,
                 OsMemMappedPart* a_window)
{
    const int file = a_details.file.Get();
    const bool isThere = a_details.isReadOnly ? a_offset + a_size <= GetFileLength(file)
                                              : ExtendFile(file, a_offset + a_size);
    if (!isThere || a_size == 0) {
        return false;
    }
    const size_t inPage = a_offset % COsMem::GetPageSize();
    void* const pages =
        mmap(nullptr, inPage + a_size, a_details.isReadOnly ? PROT_READ : PROT_READ | PROT_WRITE,
             a_details.isPrivate ? MAP_PRIVATE : MAP_SHARED, file,
             static_cast<off_t>(a_offset - inPage));
    if (pages == MAP_FAILED) {
        return false;
    }
    a_window->pages = static_cast<char*>(pages);
    a_window->mapped = inPage + a_size;
    a_window->address = a_window->pages + inPage;
    a_window->offset = a_offset;
    a_window->size = a_size;
    return true;
}

// Maps another part of a block's file into memory. *a_window receives the address and position of
// the new part. If a_newBlockSize is greater than 0 and less than *a_blockSize, also shortens the
// block. Returns null on success, otherwise an error message.
const char* MapNewPartOrGetError(const OsMemExtraData& a_details, size_t a_offset, size_t a_size,
                                 int64_t a_newBlockSize, size_t* a_blockSize,
                                 OsMemMappedPart* a_window)
{
    const bool isShorter =
        a_newBlockSize > 0 && static_cast<uint64_t>(a_newBlockSize) < *a_blockSize;
    const size_t length = isShorter ? static_cast<size_t>(a_newBlockSize) : *a_blockSize;
    if (a_offset >= length) {
        return "mem>>> The offset is larger than the file...";
    }
    const size_t size = a_size == 0 ? COsMem::GetPageSize() : a_size;
    if (!MapFilePart(a_details, a_offset, std::min(size, length - a_offset), a_window)) {
        return "mem>>> mmap failed...";
    }
    // Shorten the file only after the new part has been mapped. If the mapping fails, the caller
    // may still need the whole file.
    //
    // The new length of the file is rounded up. With OS_SHAREDOPTION_CUTATRELEASE, UnmapSharedBlock
    // later cuts the file to the exact length.
    const size_t kept = (length + s_truncateUnit - 1) / s_truncateUnit * s_truncateUnit;
    if (isShorter && !TruncateFile(a_details.file.Get(), std::min(kept, *a_blockSize))) {
        munmap(a_window->pages, a_window->mapped);
        return "ftruncate failed...";
    }
    *a_blockSize = length;
    return nullptr;
}

const char* GetArgumentError(EOSSHAREDALLOC a_openMode, const char* a_path, size_t a_mappedSize,
                             EOSSHAREDLOCK a_lock)
{
    if (a_openMode < OS_SHAREDALLOC_CREATE || a_openMode > OS_SHAREDALLOC_KEEP) {
        return "mem>>> Unrecognized a_eossharedalloc...";
    }
    if (IsRestOfBlock(a_mappedSize) && a_openMode != OS_SHAREDALLOC_OPEN) {
        return "mem>>> a_sizetView can only be -1 for OS_SHAREDALLOC_OPEN...";
    }
    if (a_path == nullptr) {
        return "mem>>> We need a bit of code here...";
    }
    if (a_lock < OS_SHAREDLOCK_NONE || a_lock > OS_SHAREDLOCK_TRYNEW) {
        return "mem>>> Unrecognized a_eossharedlock...";
    }
    return nullptr;
}

std::unique_ptr<OsMemExtraData> CreateSharedBlockDetails(EOSSHAREDALLOC a_openMode,
                                                         const char* a_path, int a_options)
{
    auto details = std::make_unique<OsMemExtraData>();
    const auto has = [&](int a_option) { return (a_options & a_option) != 0; };
    details->name = a_path;
    details->isReadOnly = a_openMode == OS_SHAREDALLOC_OPEN && has(OS_SHAREDOPTION_READONLY);
    details->isPrivate = has(OS_SHAREDOPTION_PRIVATE);
    details->isTemporary = a_openMode == OS_SHAREDALLOC_TEMPORARY && !has(OS_SHAREDOPTION_KEEPFILE);
    details->isCutAtRelease = has(OS_SHAREDOPTION_CUTATRELEASE);
    return details;
}

OsFd OpenFile(EOSSHAREDALLOC a_openMode, const OsMemExtraData& a_details)
{
    constexpr int options[] = {O_CREAT | O_TRUNC, O_CREAT | O_TRUNC, 0, O_CREAT};
    const int access = a_details.isReadOnly ? O_RDONLY : O_RDWR;
    OsFd file = OsOpenFile(a_details.name, access | options[a_openMode - 1], 0666);
    if (file && a_openMode == OS_SHAREDALLOC_OPEN && !a_details.isReadOnly) {
        OsSetSharedFileMode(a_details.name, file.Get());
    }
    return file;
}

// Makes the file as long as the block, which has a_length bytes, in two cases:
// - With OS_SHAREDALLOC_CREATE and OS_SHAREDALLOC_TEMPORARY, because the file is still empty.
// - With OS_SHAREDALLOC_OPEN, if OS_SHAREDOPTION_SETLENGTH is set and the file isn't read-only.
// In all other cases, does nothing and returns true.
bool SetFileLengthIfRequired(EOSSHAREDALLOC a_openMode, int a_options,
                             const OsMemExtraData& a_details, size_t a_length)
{
    const int file = a_details.file.Get();
    if (a_openMode == OS_SHAREDALLOC_CREATE || a_openMode == OS_SHAREDALLOC_TEMPORARY) {
        return ExtendFile(file, a_length);
    }
    const bool isSet = a_openMode == OS_SHAREDALLOC_OPEN && !a_details.isReadOnly &&
                       (a_options & OS_SHAREDOPTION_SETLENGTH) != 0;
    return !isSet || (GetFileLength(file) > a_length ? TruncateFile(file, a_length)
                                                     : ExtendFile(file, a_length));
}

} // namespace

void* COsMemImpl::SharedAlloc(EOSSHAREDALLOC a_openMode, const char* a_path, size_t a_size,
                              size_t a_offset, size_t a_mappedSize, EOSSHAREDLOCK a_lock,
                              int a_options, OsMemCaller a_caller)
{
    if (const char* fault = GetArgumentError(a_openMode, a_path, a_mappedSize, a_lock)) {
        OS_LOG_SEVERE("%s", fault);
        OsMemLogErrorLocation(a_caller);
        return nullptr;
    }
    struct stat state = {};
    const bool isNew = stat(a_path, &state) != 0;
    const bool getsLength = !isNew && (a_options & OS_SHAREDOPTION_SETLENGTH) != 0;
    // If the file doesn't exist or is empty, return null without an error: another process may
    // create the file later.
    if (a_openMode == OS_SHAREDALLOC_OPEN && state.st_size == 0 && !getsLength) {
        OS_LOG_DEBUG("mem>>> no file to share...<%s>", a_path);
        return nullptr;
    }
    InitializeSharedMemoryMode();
    OsMemBlock block;
    block.type = OS_MEMTYPE_MEMORYMAP;
    block.size = a_size;
    block.details = CreateSharedBlockDetails(a_openMode, a_path, a_options);
    if (!MapSharedBlock(block, a_openMode, a_offset, a_mappedSize, a_options)) {
        if (block.details->isTemporary && block.details->file) {
            OsUnlink(a_path);
        }
        LogFailedAllocation(a_caller);
        return nullptr;
    }
    if (a_lock == OS_SHAREDLOCK_TRY || (a_lock == OS_SHAREDLOCK_TRYNEW && isNew)) {
        block.details->isLocked = OsMemSetFileLock(block.details->file.Get(), F_WRLCK);
    }
    void* const address = block.details->window.address;
    OsMemCounters counters;
    if (!Add(block, &counters)) {
        OS_LOG_SEVERE("mem>>> Manage failed...<%s>", a_path);
        ReleaseBlock(block, a_caller);
        return nullptr;
    }
    if (OsMemIsLoggingEnabled()) {
        OsMemLogBlock(a_caller, OS_LOGFLAG_PAGES, "+", block, counters, " ", a_path);
    }
    return address;
}

// Opens or creates the file of the shared block a_block, depending on a_openMode, and maps the
// requested part. On failure returns false and logs the reason.
bool COsMemImpl::MapSharedBlock(OsMemBlock& a_block, EOSSHAREDALLOC a_openMode,
                                size_t a_mappedOffset, size_t a_mappedSize, int a_sharedOptions)
{
    OsMemExtraData& details = *a_block.details;
    const char* const path = details.name.c_str();
    details.file = OpenFile(a_openMode, details);
    if (!details.file) {
        constexpr const char* modes[] = {"w+", "w+", "r+", "a+"};
        OS_LOG_SEVERE("mem>>> fopen failed...<%s> <%s>", path,
                      details.isReadOnly ? "r" : modes[a_openMode - 1]);
        return false;
    }
    if (IsRestOfBlock(a_block.size)) {
        a_block.size = GetFileLength(details.file.Get());
    }
    if (!SetFileLengthIfRequired(a_openMode, a_sharedOptions, details, a_block.size)) {
        OS_LOG_SEVERE("mem>>> ftruncate failed...<%s>", path);
        return false;
    }
    if (a_mappedOffset >= a_block.size) {
        OS_LOG_SEVERE("mem>>> The offset is larger than the file...");
        return false;
    }
    const size_t rest = a_block.size - a_mappedOffset;
    const size_t size = IsRestOfBlock(a_mappedSize) ? rest : std::min(a_mappedSize, rest);
    if (!MapFilePart(details, a_mappedOffset, size, &details.window)) {
        OS_LOG_SEVERE("mem>>> mmap failed...<%s> o=%zu v=%zu ro=%d f=0x%x %d", path, a_mappedOffset,
                      size, details.isReadOnly, a_sharedOptions, errno);
        return false;
    }
    a_block.address = details.window.address;
    return true;
}

void COsMemImpl::UnmapSharedBlock(OsMemBlock& a_block)
{
    const OsMemExtraData& details = *a_block.details;
    if (details.isTemporary) {
        OsUnlink(details.name);
    }
    munmap(details.window.pages, details.window.mapped);
    if (details.isCutAtRelease && !TruncateFile(details.file.Get(), a_block.size)) {
        OS_LOG_SEVERE("mem>>> ftruncate failed...<%s>", details.name.c_str());
    }
}

// Maps the new part of the file before unmapping the old part, so that the caller's pointer remains
// valid after a failure.
//
// The table of blocks isn't locked during the mapping, because the disk may be slow. The details of
// the block can be used without the lock, since only the caller can release the block.
void* COsMemImpl::SharedRemap(const void* a_address, size_t a_offset, size_t a_size,
                              OsMemCaller a_caller, int64_t a_length)
{
    const char* fault = nullptr;
    OsMemExtraData* details = nullptr;
    size_t length = 0;
    {
        const OsGuard guard(m_lock);
        if (const OsMemBlock* block = FindSharedBlock(a_address, &fault)) {
            details = block->details.get();
            length = block->size;
        }
    }
    OsMemMappedPart window;
    if (fault == nullptr) {
        fault = MapNewPartOrGetError(*details, a_offset, a_size, a_length, &length, &window);
    }
    if (fault != nullptr) {
        OS_LOG_SEVERE("%s", fault);
        OsMemLogErrorLocation(a_caller);
        return nullptr;
    }
    OsMemMappedPart old;
    {
        const OsGuard guard(m_lock);
        const uint32_t slot = m_index.Remove(a_address);
        m_index.Add(window.address, slot);
        old = std::exchange(details->window, window);
        m_blocks[slot].address = window.address;
        m_counters.bytes -= m_blocks[slot].size - length;
        m_blocks[slot].size = length;
    }
    munmap(old.pages, old.mapped);
    if (OsMemIsLoggingEnabled()) {
        OS_LOG_AT(a_caller.file, a_caller.line, OS_LOGFLAG_PAGES,
                  "mem>>> remap: %p --> %p %9zu %9zu %s", a_address,
                  static_cast<void*>(window.address), window.offset, window.size,
                  details->name.c_str());
    }
    return window.address;
}
