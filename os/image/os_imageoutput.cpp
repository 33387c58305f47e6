// Writes image files completely or not at all.

#include "os/image/os_imageoutput.h"

#include <filesystem>
#include <tuple>

#include "os/file/os_tidy.h"

OsImageOutput::~OsImageOutput()
{
    if (!m_isPending) {
        return;
    }
    if (!m_isNew) {
        std::ignore = m_file.SetFilePointer64(OS_FILEPOINTER_START, m_oldSize);
        std::ignore = m_file.SetEndOfFile();
        return;
    }
    std::ignore = m_file.Close();
    OsDropFile(m_name);
}

bool OsImageOutput::Create(const std::string& a_name, const std::string& a_input)
{
    m_isNew = true;
    m_isPending = Open(a_name, OS_FILEOPEN_CREATE, a_input);
    return m_isPending;
}

bool OsImageOutput::Append(const std::string& a_name, const std::string& a_input)
{
    m_isNew = false;
    m_isPending =
        Open(a_name, OS_FILEOPEN_EXISTING, a_input) && m_file.Size64(&m_oldSize) == OS_STS_SUCCESS;
    return m_isPending;
}

bool OsImageOutput::Open(const std::string& a_name, EOSFILEOPEN a_open, const std::string& a_input)
{
    std::error_code missing;
    if (std::filesystem::equivalent(a_name, a_input, missing)) {
        OS_LOG_ERROR("an image can't be written over its own input...<%s>", a_name.c_str());
        return false;
    }
    if (m_file.Open(a_name.c_str(), a_open, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) !=
        OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Open failed...<%s>", a_name.c_str());
        return false;
    }
    m_name = a_name;
    return true;
}

bool OsImageOutput::Put(std::string_view a_bytes)
{
    if (!a_bytes.empty() &&
        m_file.Write(a_bytes.data(), a_bytes.size(), nullptr) != OS_STS_SUCCESS) {
        OS_LOG_SEVERE("Write image failed...<%s>", m_name.c_str());
        m_hasFailed = true;
        return false;
    }
    return true;
}

bool OsImageOutput::MoveTo(uint64_t a_place)
{
    return m_file.SetFilePointer64(OS_FILEPOINTER_START, a_place) == OS_STS_SUCCESS;
}

uint64_t OsImageOutput::Size()
{
    uint64_t bytes = 0;
    std::ignore = m_file.Size64(&bytes); // on failure, `bytes` remains 0
    return bytes;
}

bool OsImageOutput::Finish()
{
    m_isPending = m_file.Close() != OS_STS_SUCCESS;
    return !m_isPending;
}
