// Writes image files completely or not at all.

#include "os/image/os_imageoutput.h"

#include <fcntl.h>
#include <filesystem>
#include <tuple>

#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/file/os_tidy.h"

OsImageOutput::~OsImageOutput()
{
    if (!m_isUnfinished) {
        return;
    }
    if (!m_isNew) {
        std::ignore = m_file.SetFilePointer64(OS_FILEPOINTER_START, m_originalSize);
        std::ignore = m_file.SetEndOfFile();
        return;
    }
    std::ignore = m_file.Close();
    OsDeleteFile(m_path);
}

bool OsImageOutput::Create(const std::string& a_path, const std::string& a_inputPath)
{
    m_isNew = true;
    m_isUnfinished = Open(a_path, OS_FILEOPEN_CREATE, a_inputPath);
    return m_isUnfinished;
}

bool OsImageOutput::Append(const std::string& a_path, const std::string& a_inputPath)
{
    m_isNew = false;
    m_isUnfinished = Open(a_path, OS_FILEOPEN_EXISTING, a_inputPath) &&
                     m_file.Size64(&m_originalSize) == OS_STS_SUCCESS;
    return m_isUnfinished;
}

bool OsImageOutput::Open(const std::string& a_path, EOSFILEOPEN a_open,
                         const std::string& a_inputPath)
{
    std::error_code missing;
    if (std::filesystem::equivalent(a_path, a_inputPath, missing)) {
        OS_LOG_ERROR("an image can't be written over its own input...<%s>", a_path.c_str());
        return false;
    }
    OsFd file;
    std::string path = a_path;
    if (OsIsInSharedFolder(a_path)) {
        file =
            a_open == OS_FILEOPEN_CREATE ? OsCreatePrivateFile(a_path) : OsOpenFile(a_path, O_RDWR);
        // Don't pass a_path to COsFile::Open, which would let all users read the file.
        path = OsGetPathOfFd(file.Get());
        a_open = OS_FILEOPEN_EXISTING;
    }
    if (m_file.Open(path.c_str(), a_open, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) !=
        OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Open failed...<%s>", a_path.c_str());
        return false;
    }
    m_path = a_path;
    return true;
}

bool OsImageOutput::WriteBytes(std::string_view a_bytes)
{
    if (!a_bytes.empty() &&
        m_file.Write(a_bytes.data(), a_bytes.size(), nullptr) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Write image failed...<%s>", m_path.c_str());
        m_hasFailed = true;
        return false;
    }
    return true;
}

bool OsImageOutput::SetPosition(uint64_t a_offset)
{
    return m_file.SetFilePointer64(OS_FILEPOINTER_START, a_offset) == OS_STS_SUCCESS;
}

uint64_t OsImageOutput::Size()
{
    uint64_t bytes = 0;
    std::ignore = m_file.Size64(&bytes); // on failure, `bytes` remains 0
    return bytes;
}

bool OsImageOutput::Finish()
{
    m_isUnfinished = m_file.Close() != OS_STS_SUCCESS;
    return !m_isUnfinished;
}
