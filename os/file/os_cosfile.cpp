// The functions of COsFile that only forward the call to COsFileImpl.

#include "os/file/os_cosfile.h"

#include "os/file/os_cosfileimpl.h"

COsFile::COsFile() : m_impl(OS_NEW(COsFileImpl)) {}
COsFile::~COsFile() = default;

EOSSTS COsFile::Open(const char* a_name, EOSFILEOPEN a_open, EOSFILEACCESS a_access,
                     EOSFILESHARE a_share)
{
    return Forward(m_impl, &COsFileImpl::Open, a_name, a_open, a_access, a_share);
}

EOSSTS COsFile::Close() { return Forward(m_impl, &COsFileImpl::Close); }
bool COsFile::IsOpen() const { return Forward(m_impl, &COsFileImpl::IsOpen); }

EOSSTS COsFile::GetName(char* a_buffer, size_t a_size) const
{
    return Forward(m_impl, &COsFileImpl::GetName, a_buffer, a_size);
}

std::string COsFile::GetName() const { return Forward(m_impl, &COsFileImpl::Name); }

EOSSTS COsFile::Read(void* a_buffer, size_t a_count, size_t* a_read)
{
    return Forward(m_impl, &COsFileImpl::Read, a_buffer, a_count, a_read);
}

EOSSTS COsFile::Write(const void* a_buffer, size_t a_count, size_t* a_written)
{
    return Forward(m_impl, &COsFileImpl::Write, a_buffer, a_count, a_written);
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
    return ForwardOr(-1, m_impl, &COsFileImpl::Print, a_format, a_args);
}

int COsFile::SetPrintfBufferSize(int a_size)
{
    return ForwardOr(-1, m_impl, &COsFileImpl::SetPrintBufferSize, a_size);
}

// Converts a size or offset to 32 bits. Logs an error and fails if the value is too large.
static EOSSTS Narrow(EOSSTS a_status, uint64_t a_value, uint32_t* a_out)
{
    if (a_status != OS_STS_SUCCESS) {
        return a_status;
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
    return Narrow(status, bytes, a_bytes);
}

EOSSTS COsFile::Size64(uint64_t* a_bytes) { return Forward(m_impl, &COsFileImpl::Size, a_bytes); }

// a_offset can be a negative number that was cast to uint32_t, unless it is relative to the start.
EOSSTS COsFile::SetFilePointer(EOSFILEPOINTER a_origin, uint32_t a_offset)
{
    const bool isForward = a_origin == OS_FILEPOINTER_START;
    return Forward(m_impl, &COsFileImpl::SetFilePointer, a_origin,
                   isForward ? int64_t{a_offset} : static_cast<int32_t>(a_offset));
}

EOSSTS COsFile::SetFilePointer64(EOSFILEPOINTER a_origin, uint64_t a_offset)
{
    return Forward(m_impl, &COsFileImpl::SetFilePointer, a_origin, static_cast<int64_t>(a_offset));
}

EOSSTS COsFile::GetFilePointer(uint32_t* a_offset)
{
    if (a_offset == nullptr) {
        OS_LOG_ERROR("a_sizetBytes is NULL...");
        return OS_STS_BADARGUMENT;
    }
    uint64_t offset = 0;
    const EOSSTS status = Forward(m_impl, &COsFileImpl::GetFilePointer, &offset);
    return Narrow(status, offset, a_offset);
}

EOSSTS COsFile::GetFilePointer64(uint64_t* a_offset)
{
    if (a_offset == nullptr) {
        OS_LOG_SEVERE("a_pu64Bytes is NULL...");
        return OS_STS_FAILED;
    }
    const EOSSTS status = Forward(m_impl, &COsFileImpl::GetFilePointer, a_offset);
    return status == OS_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAILED;
}

EOSSTS COsFile::SetEndOfFile() { return Forward(m_impl, &COsFileImpl::SetEndOfFile); }
EOSSTS COsFile::Flush() { return Forward(m_impl, &COsFileImpl::Flush); }

EOSSTS COsFile::GetFileTimes(uint64_t* a_accessed, uint64_t* a_modified)
{
    return Forward(m_impl, &COsFileImpl::GetFileTicks, a_accessed, a_modified);
}

EOSSTS COsFile::GetFileTimes(OsTimeRecord* a_accessed, OsTimeRecord* a_modified)
{
    return Forward(m_impl, &COsFileImpl::GetFileTimes, a_accessed, a_modified);
}

EOSSTS COsFile::SetFileTimes(const OsTimeRecord* a_accessed, const OsTimeRecord* a_modified)
{
    return Forward(m_impl, &COsFileImpl::SetFileTimes, a_accessed, a_modified);
}

EOSSTS COsFile::Lock(uint32_t a_offset, uint32_t a_length, int a_milliseconds, const char* a_label,
                     bool a_logBusy, bool a_release)
{
    return Forward(m_impl, &COsFileImpl::Lock, a_offset, a_length, a_milliseconds, a_label,
                   a_logBusy, a_release);
}

EOSSTS COsFile::Unlock(uint32_t a_offset, uint32_t a_length)
{
    return Forward(m_impl, &COsFileImpl::Unlock, a_offset, a_length);
}

EOSSTS COsFile::TestLock(uint32_t a_offset, uint32_t a_length)
{
    return Forward(m_impl, &COsFileImpl::TestLock, a_offset, a_length);
}

void COsFile::KeepFromForks() { Forward(m_impl, &COsFileImpl::KeepFromForks); }

EOSSTS COsFile::SharedLibraryLoad(const char* a_name, EOSFILEOPEN a_mode, const char* a_alternate,
                                  unsigned a_flags)
{
    return Forward(m_impl, &COsFileImpl::LoadLibrary, a_name, a_mode, a_alternate, a_flags);
}

void* COsFile::SharedLibraryGetProc(const char* a_procedure, void* a_module, EOSFILEMANGLE a_mangle)
{
    return Forward(m_impl, &COsFileImpl::GetProcedure, a_procedure, a_module, a_mangle);
}

bool COsFile::SharedLibraryInUse() const { return Forward(m_impl, &COsFileImpl::HasLibrary); }
void COsFile::SharedLibraryFree() { Forward(m_impl, &COsFileImpl::FreeLibrary); }
