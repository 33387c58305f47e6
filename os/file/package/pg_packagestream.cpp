// Implements CPackage::GetPacket, which reads the files for one component, such as the scanner, in
// parts.

#include "os/file/package/pg_cpackageimpl.h"

#include <algorithm>

bool CPackageImpl::BeginReadingFilesFor(EPGDESTINATION a_destination)
{
    if (m_packageFile.Open(m_path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                           OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
        Fail("GetPacket", "Unable to open file: " + m_path);
        return false;
    }
    m_readProgress = {};
    for (const PgFile& file : m_package.files) {
        m_readProgress.totalBytes += file.destination == a_destination ? file.size : 0;
    }
    return true;
}

void CPackageImpl::EndReadingFiles()
{
    if (m_packageFile.IsOpen()) {
        std::ignore = m_packageFile.Close(); // no error is possible, because the file was only read
    }
}

// Reads the next a_size bytes of a file. Fails if the package file contains fewer bytes, because an
// incomplete firmware must never be treated as complete.
EPGSTS CPackageImpl::ReadNextBytes(const PgFile& a_file, unsigned char* a_buffer, size_t a_size)
{
    const uint32_t position = a_file.offset + m_readProgress.fileBytesRead;
    size_t count = 0;
    if (m_packageFile.SetFilePointer(OS_FILEPOINTER_START, position) != OS_STS_SUCCESS) {
        EndReadingFiles();
        return Fail("GetPacket", "Unable to set file pointer: " + m_path);
    }
    if (m_packageFile.Read(a_buffer, a_size, &count) != OS_STS_SUCCESS || count < a_size) {
        EndReadingFiles();
        return Fail("GetPacket", "Unable to read file: " + m_path);
    }
    m_readProgress.fileBytesRead += static_cast<uint32_t>(count);
    m_readProgress.read += count;
    return PG_STS_SUCCESS;
}

EPGSTS CPackageImpl::GetPacket(unsigned char* a_buffer, int a_size, int* a_read, int* a_percent,
                               unsigned char* a_fileDone, EPGDESTINATION a_destination)
{
    if (a_size == 0) {
        OS_LOG_DEBUG("CPackage::GetPacket(): cancel request...");
        EndReadingFiles();
        return PG_STS_SUCCESS;
    }
    if (a_buffer == nullptr || a_size < 0 || a_read == nullptr || a_percent == nullptr ||
        a_fileDone == nullptr) {
        return Fail("GetPacket", "Invalid parameters");
    }
    *a_read = 0;
    *a_percent = 0;
    *a_fileDone = 0;
    if (!m_packageFile.IsOpen() && !BeginReadingFilesFor(a_destination)) {
        return PG_STS_FAILED;
    }
    const std::vector<PgFile>& files = m_package.files;
    while (m_readProgress.file < files.size() &&
           files[m_readProgress.file].destination != a_destination) {
        ++m_readProgress.file;
    }
    if (m_readProgress.file < files.size()) {
        const PgFile& file = files[m_readProgress.file];
        const uint32_t size =
            std::min(static_cast<uint32_t>(a_size), file.size - m_readProgress.fileBytesRead);
        if (ReadNextBytes(file, a_buffer, size) != PG_STS_SUCCESS) {
            return PG_STS_FAILED;
        }
        *a_read = static_cast<int>(size);
        if (m_readProgress.fileBytesRead == file.size) {
            *a_fileDone = 1;
            ++m_readProgress.file;
            m_readProgress.fileBytesRead = 0;
        }
    }
    if (m_readProgress.read == m_readProgress.totalBytes) {
        *a_percent = 100;
        EndReadingFiles();
    } else {
        *a_percent = static_cast<int>(m_readProgress.read * 100 / m_readProgress.totalBytes);
    }
    return PG_STS_SUCCESS;
}
