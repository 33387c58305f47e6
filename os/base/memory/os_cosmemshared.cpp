// Shared blocks: files that several processes map into their memory. The part of the file that a
// process has mapped is called the window. The processes coordinate only by a lock on the first
// byte of the file.

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include "os/base/memory/os_cosmemimpl.h"
#include "os/base/os_cfgvalue.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"

namespace {

constexpr size_t s_cutUnit = 65536;

bool IsToTheEnd(size_t a_view) { return a_view == 0 || a_view == SIZE_MAX; }

size_t LengthOf(int a_file)
{
    struct stat state = {};
    const bool isKnown = fstat(a_file, &state) == 0;
    return isKnown ? static_cast<size_t>(std::min<uint64_t>(state.st_size, SIZE_MAX)) : 0;
}

bool CutFile(int a_file, size_t a_length)
{
    return ftruncate(a_file, static_cast<off_t>(a_length)) == 0;
}

// Extends a file to a_length bytes and reserves the disk space for it. Fails if the disk is full.
// Without the reservation, the process would be ended by a signal later, when it writes to the
// mapped memory.
bool GrowFile(int a_file, size_t a_length)
{
    const size_t length = LengthOf(a_file);
    if (length >= a_length) {
        return true;
    }
    int result = 0;
    do {
        result =
            fallocate(a_file, 0, static_cast<off_t>(length), static_cast<off_t>(a_length - length));
    } while (result != 0 && errno == EINTR);
    return result == 0 || (errno == EOPNOTSUPP && CutFile(a_file, a_length));
}

// Maps a_size bytes of the file, beginning at a_offset. Memory beyond the end of the file can't be
// accessed, so a file that is too short is extended first. If it is read-only, the function fails
// instead.
bool MapView(const OsMemDetails& a_details, size_t a_offset, size_t a_size, OsMemView* a_view)
{
    const int file = a_details.file.Get();
    const bool isThere = a_details.isReadOnly ? a_offset + a_size <= LengthOf(file)
                                              : GrowFile(file, a_offset + a_size);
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
    a_view->pages = static_cast<char*>(pages);
    a_view->mapped = inPage + a_size;
    a_view->address = a_view->pages + inPage;
    a_view->offset = a_offset;
    a_view->size = a_size;
    return true;
}

// Maps another window of a block. If a_newLength is greater than 0 and less than *a_length, also
// shortens the block. Returns null on success, otherwise an error message.
const char* MapAnew(const OsMemDetails& a_details, size_t a_offset, size_t a_size,
                    int64_t a_newLength, size_t* a_length, OsMemView* a_view)
{
    const bool isShorter = a_newLength > 0 && static_cast<uint64_t>(a_newLength) < *a_length;
    const size_t length = isShorter ? static_cast<size_t>(a_newLength) : *a_length;
    if (a_offset >= length) {
        return "mem>>> The offset is larger than the file...";
    }
    const size_t size = a_size == 0 ? COsMem::GetPageSize() : a_size;
    if (!MapView(a_details, a_offset, std::min(size, length - a_offset), a_view)) {
        return "mem>>> mmap failed...";
    }
    // Shorten the file last. If the new window couldn't be mapped after that, the old one could
    // reach beyond the end of the file. Shorten it only to a multiple of s_cutUnit. ReleaseShared
    // cuts it to the exact length if OS_SHAREDOPTION_CUTATRELEASE is set.
    const size_t kept = (length + s_cutUnit - 1) / s_cutUnit * s_cutUnit;
    if (isShorter && !CutFile(a_details.file.Get(), std::min(kept, *a_length))) {
        munmap(a_view->pages, a_view->mapped);
        return "ftruncate failed...";
    }
    *a_length = length;
    return nullptr;
}

const char* FindFault(EOSSHAREDALLOC a_kind, const char* a_path, size_t a_view,
                      EOSSHAREDLOCK a_lock)
{
    if (a_kind < OS_SHAREDALLOC_CREATE || a_kind > OS_SHAREDALLOC_KEEP) {
        return "mem>>> Unrecognized a_eossharedalloc...";
    }
    if (IsToTheEnd(a_view) && a_kind != OS_SHAREDALLOC_OPEN) {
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

std::unique_ptr<OsMemDetails> DetailsOf(EOSSHAREDALLOC a_kind, const char* a_path, int a_options)
{
    auto details = std::make_unique<OsMemDetails>();
    const auto has = [&](int a_option) { return (a_options & a_option) != 0; };
    details->name = a_path;
    details->isReadOnly = a_kind == OS_SHAREDALLOC_OPEN && has(OS_SHAREDOPTION_READONLY);
    details->isPrivate = has(OS_SHAREDOPTION_PRIVATE);
    details->isTemporary = a_kind == OS_SHAREDALLOC_TEMPORARY && !has(OS_SHAREDOPTION_KEEPFILE);
    details->isCutAtRelease = has(OS_SHAREDOPTION_CUTATRELEASE);
    return details;
}

OsFd OpenFile(EOSSHAREDALLOC a_kind, const OsMemDetails& a_details)
{
    constexpr int options[] = {O_CREAT | O_TRUNC, O_CREAT | O_TRUNC, 0, O_CREAT};
    const int access = a_details.isReadOnly ? O_RDONLY : O_RDWR;
    OsFd file = OsOpenFile(a_details.name, access | options[a_kind - 1], 0666);
    if (file && a_kind == OS_SHAREDALLOC_OPEN && !a_details.isReadOnly) {
        OsShareFile(a_details.name, file.Get());
    }
    return file;
}

// Changes the length of the file to a_size, the length of the block, if a_kind or a_options require
// this.
bool SetLength(EOSSHAREDALLOC a_kind, int a_options, const OsMemDetails& a_details, size_t a_size)
{
    const int file = a_details.file.Get();
    if (a_kind == OS_SHAREDALLOC_CREATE || a_kind == OS_SHAREDALLOC_TEMPORARY) {
        return GrowFile(file, a_size);
    }
    const bool isSet = a_kind == OS_SHAREDALLOC_OPEN && !a_details.isReadOnly &&
                       (a_options & OS_SHAREDOPTION_SETLENGTH) != 0;
    return !isSet || (LengthOf(file) > a_size ? CutFile(file, a_size) : GrowFile(file, a_size));
}

} // namespace

void* COsMemImpl::SharedAlloc(EOSSHAREDALLOC a_kind, const char* a_path, size_t a_size,
                              size_t a_offset, size_t a_view, EOSSHAREDLOCK a_lock, int a_options,
                              OsMemPlace a_place)
{
    if (const char* fault = FindFault(a_kind, a_path, a_view, a_lock)) {
        OS_LOG_SEVERE("%s", fault);
        OsMemSayWhere(a_place);
        return nullptr;
    }
    struct stat state = {};
    const bool isNew = stat(a_path, &state) != 0;
    const bool getsLength = !isNew && (a_options & OS_SHAREDOPTION_SETLENGTH) != 0;
    // If the file doesn't exist or is empty, return null without an error: another process may
    // create the file later.
    if (a_kind == OS_SHAREDALLOC_OPEN && state.st_size == 0 && !getsLength) {
        OS_LOG_DEBUG("mem>>> no file to share...<%s>", a_path);
        return nullptr;
    }
    ChooseSharedMode();
    OsMemBlock block;
    block.type = OS_MEMTYPE_MEMORYMAP;
    block.size = a_size;
    block.details = DetailsOf(a_kind, a_path, a_options);
    if (!MapShared(block, a_kind, a_offset, a_view, a_options)) {
        if (block.details->isTemporary && block.details->file) {
            unlink(a_path);
        }
        Fail(a_place);
        return nullptr;
    }
    if (a_lock == OS_SHAREDLOCK_TRY || (a_lock == OS_SHAREDLOCK_TRYNEW && isNew)) {
        block.details->isLocked = OsMemSetLock(block.details->file.Get(), F_WRLCK);
    }
    void* const address = block.details->view.address;
    OsMemCounters counters;
    if (!Add(block, &counters)) {
        OS_LOG_SEVERE("mem>>> Manage failed...<%s>", a_path);
        Release(block, a_place);
        return nullptr;
    }
    if (OsMemIsTraced()) {
        OsMemTrace(a_place, OS_LOGFLAG_PAGES, "+", block, counters, " ", a_path);
    }
    return address;
}

// Opens the file of a new block and maps the first window. On failure returns false and logs the
// reason.
bool COsMemImpl::MapShared(OsMemBlock& a_block, EOSSHAREDALLOC a_kind, size_t a_offset,
                           size_t a_view, int a_options)
{
    OsMemDetails& details = *a_block.details;
    const char* const path = details.name.c_str();
    details.file = OpenFile(a_kind, details);
    if (!details.file) {
        constexpr const char* modes[] = {"w+", "w+", "r+", "a+"};
        OS_LOG_SEVERE("mem>>> fopen failed...<%s> <%s>", path,
                      details.isReadOnly ? "r" : modes[a_kind - 1]);
        return false;
    }
    if (IsToTheEnd(a_block.size)) {
        a_block.size = LengthOf(details.file.Get());
    }
    if (!SetLength(a_kind, a_options, details, a_block.size)) {
        OS_LOG_SEVERE("mem>>> ftruncate failed...<%s>", path);
        return false;
    }
    if (a_offset >= a_block.size) {
        OS_LOG_SEVERE("mem>>> The offset is larger than the file...");
        return false;
    }
    const size_t rest = a_block.size - a_offset;
    const size_t size = IsToTheEnd(a_view) ? rest : std::min(a_view, rest);
    if (!MapView(details, a_offset, size, &details.view)) {
        OS_LOG_SEVERE("mem>>> mmap failed...<%s> o=%zu v=%zu ro=%d f=0x%x %d", path, a_offset, size,
                      details.isReadOnly, a_options, errno);
        return false;
    }
    a_block.address = details.view.address;
    return true;
}

void COsMemImpl::ReleaseShared(OsMemBlock& a_block)
{
    const OsMemDetails& details = *a_block.details;
    if (details.isTemporary) {
        unlink(details.name.c_str());
    }
    munmap(details.view.pages, details.view.mapped);
    if (details.isCutAtRelease && !CutFile(details.file.Get(), a_block.size)) {
        OS_LOG_SEVERE("mem>>> ftruncate failed...<%s>", details.name.c_str());
    }
}

// Unmaps the old window only after the new one has been mapped, so that the caller's pointer
// remains valid after a failure.
//
// The table of blocks isn't locked during the mapping, because the disk may be slow. The details of
// the block can be used without the lock, since only the caller can release the block.
void* COsMemImpl::SharedRemap(const void* a_address, size_t a_offset, size_t a_size,
                              OsMemPlace a_place, int64_t a_length)
{
    const char* fault = nullptr;
    OsMemDetails* details = nullptr;
    size_t length = 0;
    {
        const OsGuard guard(m_lock);
        if (const OsMemBlock* block = FindShared(a_address, &fault)) {
            details = block->details.get();
            length = block->size;
        }
    }
    OsMemView view;
    if (fault == nullptr) {
        fault = MapAnew(*details, a_offset, a_size, a_length, &length, &view);
    }
    if (fault != nullptr) {
        OS_LOG_SEVERE("%s", fault);
        OsMemSayWhere(a_place);
        return nullptr;
    }
    OsMemView old;
    {
        const OsGuard guard(m_lock);
        const uint32_t slot = m_index.Remove(a_address);
        m_index.Add(view.address, slot);
        old = std::exchange(details->view, view);
        m_blocks[slot].address = view.address;
        m_counters.bytes -= m_blocks[slot].size - length;
        m_blocks[slot].size = length;
    }
    munmap(old.pages, old.mapped);
    if (OsMemIsTraced()) {
        OS_LOG_AT(a_place.file, a_place.line, OS_LOGFLAG_PAGES,
                  "mem>>> remap: %p --> %p %9zu %9zu %s", a_address,
                  static_cast<void*>(view.address), view.offset, view.size, details->name.c_str());
    }
    return view.address;
}
