// Writes packages entry by entry. The header gets the total at the end, so that a package to which
// something is added stays whole until then.

#include "os/file/package/os_packagewriter.h"

#include <algorithm>

#include "os/config/os_coscfg.h"
#include "os/base/os_cosspin.h"

OsPackageWriter::~OsPackageWriter()
{
    if (!m_isBegun) {
        return;
    }
    const OsNoCancel whole;
    if (IsNew()) {
        m_file.Close();
        COsFile::Delete(m_path.c_str(), OS_FILETYPE_FILE);
        return;
    }
    m_file.SetFilePointer64(OS_FILEPOINTER_START, 0);
    OsWritePackageHeader(m_file, m_totalBytes);
    m_file.SetFilePointer64(OS_FILEPOINTER_START, m_start);
    m_file.SetEndOfFile();
}

EOSSTS OsPackageWriter::Open(const char* a_path, EOSFILEOPEN a_open)
{
    const EOSSTS status =
        m_file.Open(a_path, a_open, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_path);
        return status;
    }
    char path[g_osPathSize] = {};
    COsFile::PathAbsolute(path, sizeof(path), a_path);
    m_path = path;
    return OS_STS_SUCCESS;
}

EOSSTS OsPackageWriter::Begin()
{
    m_isBegun = true;
    m_end = OsPackageHeader::ms_size;
    return OsWritePackageHeader(m_file, 0);
}

bool OsPackageWriter::IsPackage(const char* a_path) const { return m_path == a_path; }

EOSSTS OsPackageWriter::Create(const char* a_path)
{
    const EOSSTS status = Open(a_path, OS_FILEOPEN_CREATE);
    return status == OS_STS_SUCCESS ? Begin() : status;
}

EOSSTS OsPackageWriter::Append(const char* a_path, std::string* a_firstFolder)
{
    uint64_t size = 0;
    EOSSTS status = Open(a_path, OS_FILEOPEN_ALWAYS);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    if (m_file.Size64(&size) == OS_STS_SUCCESS && size == 0) {
        return Begin();
    }
    OsPackageReader reader(m_file);
    OsPackageEntry entry;
    for (status = reader.ReadHeader(); status == OS_STS_SUCCESS;
         status = reader.ReadEntry(&entry)) {
        if (a_firstFolder->empty() && entry.type == OS_FILETYPE_FOLDER) {
            *a_firstFolder = entry.name;
        }
    }
    const OsPackageHeader& header = reader.GetHeader();
    const bool isLikeOurs = header.headerSize == OsPackageHeader::ms_size &&
                            header.entrySize == OsPackageEntry::ms_size;
    if (status != OS_STS_NOTHING || !isLikeOurs) {
        OS_LOG_ERROR("Corrupt package file...%s", a_path);
        return OS_STS_FAILED;
    }
    m_isBegun = true;
    m_start = m_end = size;
    m_totalBytes = header.totalBytes;
    return OS_STS_SUCCESS;
}

// Writes an entry at the end, with a_entry.size bytes that stand behind it already.
EOSSTS OsPackageWriter::Add(const OsPackageEntry& a_entry)
{
    EOSSTS status = m_file.SetFilePointer64(OS_FILEPOINTER_START, m_end);
    if (status == OS_STS_SUCCESS) {
        status = OsWritePackageEntry(m_file, a_entry);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", m_path.c_str());
        return status;
    }
    m_end += OsPackageEntry::ms_size + a_entry.size;
    return OS_STS_SUCCESS;
}

EOSSTS OsPackageWriter::AddFile(OsPackageEntry a_entry, COsFile& a_content,
                                EOSFILECOMPRESSION a_method, OsFileProgress& a_progress)
{
    uint64_t size = 0;
    EOSSTS status = a_content.Size64(&size);
    if (status == OS_STS_SUCCESS && size > 0) {
        status = m_file.SetFilePointer64(OS_FILEPOINTER_START, m_end + OsPackageEntry::ms_size);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Size64 failed...<%s>", a_content.GetName().c_str());
        return status;
    }
    if (size == 0) {
        status = a_progress.EndFile();
    } else {
        status = m_compressor.Compress(m_file, &a_entry.size, a_content, a_method, a_progress);
    }
    return status == OS_STS_SUCCESS ? Add(a_entry) : status;
}

EOSSTS OsPackageWriter::Finish(uint64_t a_bytes, bool a_flush)
{
    const bool isWritten = m_file.SetFilePointer64(OS_FILEPOINTER_START, 0) == OS_STS_SUCCESS &&
                           OsWritePackageHeader(m_file, m_totalBytes + a_bytes) == OS_STS_SUCCESS &&
                           (!a_flush || m_file.Flush() == OS_STS_SUCCESS);
    if (!isWritten) {
        OS_LOG_ERROR("Write failed...<%s>", m_path.c_str());
        return OS_STS_FAILED;
    }
    const EOSSTS status = m_file.Close();
    m_isBegun = status != OS_STS_SUCCESS;
    return status;
}

// No package can be unpacked in which "." or ".." is the name of a folder.
std::string OsNameInPackage(const OsFileInfo& a_folder)
{
    const std::string name = a_folder.name;
    const std::string path = a_folder.fullPath;
    return name == "." || name == ".." ? path.substr(path.rfind('/') + 1) : name; // npos + 1 is 0
}

bool OsFitsInPackage(const std::string& a_name)
{
    const bool fits = a_name.size() <= OsPackageEntry::ms_mostName;
    if (!fits) {
        OS_LOG_ERROR("the name is too long for a package...<%s>", a_name.c_str());
    }
    return fits;
}

bool OsIsLeftOut(const OsFileInfo& a_file, bool a_withImages)
{
    const std::string_view name = a_file.lowerName;
    const std::string_view path = a_file.fullPath;
    const auto isIn = [](std::string_view a_text) {
        return [a_text](std::string_view a_part) { return a_text.find(a_part) != a_text.npos; };
    };
    constexpr std::string_view images[] = {".jpg", ".tif", ".bmp", ".pdf", ".png"};
    const bool isImage = std::any_of(std::begin(images), std::end(images), isIn(name));
    return name == "thumbs.db" || isIn(name)(".nolog") || isIn(name)(".socket") ||
           isIn(path)(".socket") || isIn(path)("mirel/tmp") || isIn(path)("mirel\\tmp") ||
           (isImage && !a_withImages && !isIn(path)("profiles"));
}

EOSSTS OsOpenForPackage(COsFile* a_file, const char* a_path)
{
    const EOSSTS reason =
        a_file->Open(a_path, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE);
    if (reason == OS_STS_SUCCESS) {
        return OS_STS_SUCCESS;
    }
    char proxy[g_osPathSize] = {};
    COsFile::GetTempName(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY), proxy, "package.proxy",
                         sizeof(proxy));
    const EOSSTS status =
        a_file->Open(proxy, OS_FILEOPEN_TEMPORARY, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", proxy);
        return status;
    }
    if (a_file->Printf("Unable to package file: eossts=0x%x\r\n", reason) < 0) {
        OS_LOG_ERROR("Write failed...<%s>", proxy);
        return OS_STS_FAILED;
    }
    return a_file->SetFilePointer64(OS_FILEPOINTER_START, 0);
}
