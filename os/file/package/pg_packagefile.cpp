// The functions of CPackage that write package files and extract files from them.

#include "os/file/package/pg_cpackageimpl.h"

#include <algorithm>
#include <iterator>

namespace {

// A range of model numbers, including the first and the last one. In packages for these models,
// each file contains a tag of 16 bytes, which Pack copies to the table of the package.
struct ModelRange {
    uint32_t first;
    uint32_t last;
};
constexpr ModelRange s_taggedModels[] = {
    {0, 0}, // the model number of packages that aren't for a specific model
};
constexpr size_t s_tagStart = 70; // position of the tag in a file

std::array<char, 16> GetFileTag(uint32_t a_model, const std::string& a_fileContent)
{
    std::array<char, 16> tag = {};
    const bool isTagged = std::any_of(
        std::begin(s_taggedModels), std::end(s_taggedModels), [a_model](const ModelRange& a_range) {
            return a_model >= a_range.first && a_model <= a_range.last;
        });
    if (isTagged && a_fileContent.size() > s_tagStart) {
        a_fileContent.copy(tag.data(), tag.size(), s_tagStart);
    }
    return tag;
}

bool Open(COsFile* a_file, const std::string& a_path, std::string* a_error)
{
    if (a_file->Open(a_path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                     OS_FILESHARE_READWRITE) != OS_STS_SUCCESS) {
        *a_error = "Unable to open file: " + a_path;
        return false;
    }
    return true;
}

bool Read(COsFile* a_file, const std::string& a_path, char* a_buffer, size_t a_size,
          std::string* a_error)
{
    size_t count = 0;
    if (a_file->Read(a_buffer, a_size, &count) != OS_STS_SUCCESS || count < a_size) {
        *a_error = "Unable to read file: " + a_path;
        return false;
    }
    return true;
}

// Returns true if the data of all files fills the package file exactly, without gaps and overlaps.
bool IsPackageFileComplete(const PgPackage& a_package, uint64_t a_fileSize)
{
    uint64_t end = g_pgDataStart;
    for (const PgFile& file : a_package.files) {
        if (file.offset != end) {
            return false;
        }
        end += file.size;
    }
    return end == a_fileSize;
}

} // namespace

bool PgReadFile(const std::string& a_path, std::string* a_content, std::string* a_error)
{
    COsFile file;
    uint32_t size = 0;
    if (!Open(&file, a_path, a_error)) {
        return false;
    }
    if (file.Size(&size) != OS_STS_SUCCESS) {
        *a_error = "Unable to get file size: " + a_path;
        return false;
    }
    a_content->resize(size);
    return Read(&file, a_path, a_content->data(), size, a_error);
}

bool PgReadFilePart(const std::string& a_path, uint32_t a_offset, size_t a_size, char* a_buffer,
                    std::string* a_error)
{
    COsFile file;
    if (!Open(&file, a_path, a_error)) {
        return false;
    }
    if (file.SetFilePointer(OS_FILEPOINTER_START, a_offset) != OS_STS_SUCCESS) {
        *a_error = "Unable to set file pointer: " + a_path;
        return false;
    }
    return Read(&file, a_path, a_buffer, a_size, a_error);
}

bool PgReadPackageDescription(const std::string& a_packagePath, PgPackage* a_package,
                              std::string* a_error)
{
    COsFile file;
    uint64_t size = 0;
    std::string head(g_pgDataStart, '\0');
    if (!Open(&file, a_packagePath, a_error) ||
        !Read(&file, a_packagePath, head.data(), head.size(), a_error)) {
        return false;
    }
    if (head[0] != g_pgFormat) {
        *a_error = "Not a package: " + a_packagePath;
        return false;
    }
    *a_package = PgParsePackageTable(std::string_view(head).substr(1));
    if (file.Size64(&size) != OS_STS_SUCCESS || !IsPackageFileComplete(*a_package, size)) {
        *a_error = "Corrupt package (data missing): " + a_packagePath;
        return false;
    }
    return true;
}

std::string CPackageImpl::GetPathInPackageFolder(const std::string& a_fileName) const
{
    return m_path.substr(0, m_path.rfind('/') + 1) + a_fileName; // npos + 1 is 0
}

bool CPackageImpl::IsNameOfThisPackage(const std::string& a_fileName) const
{
    return GetPathInPackageFolder(a_fileName) == m_path;
}

// Reads all files before it writes the package file, so that a missing file doesn't leave an
// incomplete package.
EPGSTS CPackageImpl::Pack()
{
    if (m_path.empty()) {
        return Fail("Pack", "Unable to open file: ");
    }
    std::string data(g_pgDataStart, '\0');
    for (PgFile& file : m_package.files) {
        std::string content;
        if (IsNameOfThisPackage(file.name)) {
            return Fail("Pack", "Unable to write to file: " + m_path);
        }
        if (!PgReadFile(GetPathInPackageFolder(file.name), &content, &m_error)) {
            return Fail("Pack", m_error);
        }
        if (data.size() + uint64_t{content.size()} > UINT32_MAX) {
            return Fail("Pack", "Unable to allocate enough memory");
        }
        file.offset = static_cast<uint32_t>(data.size());
        file.size = static_cast<uint32_t>(content.size());
        file.tag = GetFileTag(m_package.model, content);
        data += content;
    }
    data.replace(0, g_pgDataStart, g_pgFormat + PgFormatPackageTable(m_package));
    if (COsFile::ReplaceFile(m_path.c_str(), data.data(), data.size()) != OS_STS_SUCCESS) {
        return Fail("Pack", "Unable to write to file: " + m_path);
    }
    return PG_STS_SUCCESS;
}

// Refuses file names that lead to another folder or would overwrite the package itself, because the
// package may come from an untrusted source.
EPGSTS CPackageImpl::Unpack()
{
    if (m_path.empty()) {
        return Fail("Unpack", "Unable to open file: ");
    }
    for (const PgFile& file : m_package.files) {
        if (file.name.find_first_of("/\\") != std::string::npos || file.name == "." ||
            file.name == ".." || IsNameOfThisPackage(file.name)) {
            return Fail("Unpack", "Unable to open file: " + file.name);
        }
    }
    for (const PgFile& file : m_package.files) {
        const std::string path = GetPathInPackageFolder(file.name);
        std::string content(file.size, '\0');
        if (!PgReadFilePart(m_path, file.offset, content.size(), content.data(), &m_error)) {
            return Fail("Unpack", m_error);
        }
        if (COsFile::ReplaceFile(path.c_str(), content.data(), content.size()) != OS_STS_SUCCESS) {
            return Fail("Unpack", "Unable to write to file: " + path);
        }
    }
    return PG_STS_SUCCESS;
}
