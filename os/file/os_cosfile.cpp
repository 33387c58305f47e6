// Functions of COsFile that forward the call to COsFileImpl.

#include "os/file/os_cosfile.h"

#include "os/file/os_cosfileimpl.h"

COsFile::COsFile() : m_impl(OS_NEW(COsFileImpl)) {}
COsFile::~COsFile() = default;

EOSSTS COsFile::Open(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                     EOSFILESHARE a_share)
{
    return OsCallImpl(m_impl, &COsFileImpl::Open, a_name, a_open, a_access, a_share);
}

EOSSTS COsFile::Close() { return OsCallImpl(m_impl, &COsFileImpl::Close); }
bool COsFile::IsOpen() const { return OsCallImpl(m_impl, &COsFileImpl::IsOpen); }

EOSSTS COsFile::GetName(char* a_buffer, size_t a_size) const
{
    return OsCallImpl(m_impl, &COsFileImpl::GetName, a_buffer, a_size);
}

std::string COsFile::GetName() const { return OsCallImpl(m_impl, &COsFileImpl::GetPathOrEmpty); }

EOSSTS COsFile::Read(void* a_buffer, size_t a_count, size_t* a_read)
{
    return OsCallImpl(m_impl, &COsFileImpl::Read, a_buffer, a_count, a_read);
}

EOSSTS COsFile::Write(const void* a_buffer, size_t a_count, size_t* a_written)
{
    return OsCallImpl(m_impl, &COsFileImpl::Write, a_buffer, a_count, a_written);
}

int COsFile::Printf(const char* a_format, ...)
{
    va_list args;
    va_start(args, a_format);
    const int written = VPrintf(a_format, args);
    va_end(args);
    return written;
}

int COsFile::VPrintf(const char* a_format, va_list a_args)
{
    return OsCallImplOr(-1, m_impl, &COsFileImpl::Print, a_format, a_args);
}

int COsFile::SetPrintfBufferSize(int a_size)
{
    return OsCallImplOr(-1, m_impl, &COsFileImpl::ExchangePrintBufferSize, a_size);
}

// Converts a size or offset to 32 bits. Logs an error and fails if the value is too large. If
// a_previousStatus is an error, only returns this error.
static EOSSTS ConvertTo32Bits(EOSSTS a_previousStatus, uint64_t a_value, uint32_t* a_out)
{
    if (a_previousStatus != OS_STS_SUCCESS) {
        return a_previousStatus;
    }
    *a_out = static_cast<uint32_t>(a_value);
    if (*a_out != a_value) {
        OS_LOG_ERROR("too large for 32 bits...%llu", static_cast<unsigned long long>(a_value));
        return OS_STS_FAILED;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFile::Size(uint32_t* a_bytes)
{
    if (a_bytes == nullptr) {
        OS_LOG_SEVERE("a_psizetBytes is null...");
        return OS_STS_FAILED;
    }
    uint64_t bytes = 0;
    const EOSSTS status = Size64(&bytes);
    return ConvertTo32Bits(status, bytes, a_bytes);
}

EOSSTS COsFile::Size64(uint64_t* a_bytes)
{
    return OsCallImpl(m_impl, &COsFileImpl::Size, a_bytes);
}

// a_offset can be a negative number that was cast to uint32_t, unless it is relative to the start.
EOSSTS COsFile::SetFilePointer(EOSFILEPOINTER a_origin, uint32_t a_offset)
{
    const bool isForward = a_origin == OS_FILEPOINTER_START;
    return OsCallImpl(m_impl, &COsFileImpl::SetFilePointer, a_origin,
                      isForward ? int64_t{a_offset} : static_cast<int32_t>(a_offset));
}

EOSSTS COsFile::SetFilePointer64(EOSFILEPOINTER a_origin, uint64_t a_offset)
{
    return OsCallImpl(m_impl, &COsFileImpl::SetFilePointer, a_origin,
                      static_cast<int64_t>(a_offset));
}

EOSSTS COsFile::GetFilePointer(uint32_t* a_offset)
{
    if (a_offset == nullptr) {
        OS_LOG_ERROR("a_sizetBytes is NULL...");
        return OS_STS_BADARGUMENT;
    }
    uint64_t offset = 0;
    const EOSSTS status = OsCallImpl(m_impl, &COsFileImpl::GetFilePointer, &offset);
    return ConvertTo32Bits(status, offset, a_offset);
}

EOSSTS COsFile::GetFilePointer64(uint64_t* a_offset)
{
    if (a_offset == nullptr) {
        OS_LOG_SEVERE("a_pu64Bytes is NULL...");
        return OS_STS_FAILED;
    }
    const EOSSTS status = OsCallImpl(m_impl, &COsFileImpl::GetFilePointer, a_offset);
    return status == OS_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsFile::SetEndOfFile() { return OsCallImpl(m_impl, &COsFileImpl::SetEndOfFile); }
EOSSTS COsFile::Flush() { return OsCallImpl(m_impl, &COsFileImpl::Flush); }

EOSSTS COsFile::GetFileTimes(uint64_t* a_accessed, uint64_t* a_modified)
{
    return OsCallImpl(m_impl, &COsFileImpl::GetFileTimesIn100Ns, a_accessed, a_modified);
}

EOSSTS COsFile::GetFileTimes(OsTimeRecord* a_accessed, OsTimeRecord* a_modified)
{
    return OsCallImpl(m_impl, &COsFileImpl::GetFileTimes, a_accessed, a_modified);
}

EOSSTS COsFile::SetFileTimes(const OsTimeRecord* a_accessed, const OsTimeRecord* a_modified)
{
    return OsCallImpl(m_impl, &COsFileImpl::SetFileTimes, a_accessed, a_modified);
}

EOSSTS COsFile::Lock(uint32_t a_offset, uint32_t a_length, int a_timeoutMs, const char* a_label,
                     bool a_logIfBusy, bool a_unlockImmediately)
{
    return OsCallImpl(m_impl, &COsFileImpl::Lock, a_offset, a_length, a_timeoutMs, a_label,
                      a_logIfBusy, a_unlockImmediately);
}

EOSSTS COsFile::Unlock(uint32_t a_offset, uint32_t a_length)
{
    return OsCallImpl(m_impl, &COsFileImpl::Unlock, a_offset, a_length);
}

EOSSTS COsFile::TestLock(uint32_t a_offset, uint32_t a_length)
{
    return OsCallImpl(m_impl, &COsFileImpl::TestLock, a_offset, a_length);
}

void COsFile::KeepFromForks() { OsCallImpl(m_impl, &COsFileImpl::PreventLockInheritance); }

EOSSTS COsFile::SharedLibraryLoad(const char* a_name, EOSFILEOPEN a_mode, const char* a_alternate,
                                  unsigned a_flags)
{
    return OsCallImpl(m_impl, &COsFileImpl::LoadLibrary, a_name, a_mode, a_alternate, a_flags);
}

void* COsFile::SharedLibraryGetProc(const char* a_procedure, void* a_module, EOSFILEMANGLE a_mangle)
{
    return OsCallImpl(m_impl, &COsFileImpl::FindLibraryFunction, a_procedure, a_module, a_mangle);
}

bool COsFile::SharedLibraryInUse() const
{
    return OsCallImpl(m_impl, &COsFileImpl::IsLibraryLoaded);
}
void COsFile::SharedLibraryFree() { OsCallImpl(m_impl, &COsFileImpl::FreeLibrary); }
