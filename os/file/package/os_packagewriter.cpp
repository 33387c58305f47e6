#include "os/file/package/os_packagewriter.h"

#include <algorithm>
#include <fcntl.h>
#include <filesystem>

#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfileimpl.h"

namespace fs = std::filesystem;

OsPackageWriter::~OsPackageWriter()
{
    if (m_hasCreatedEmptyPackage && m_existingPackage.IsStillAtPath()) {
        OsUnlink(m_replacer.GetTargetPath());
    }
}

// Compares the files instead of the path strings, because a_path may contain links.
bool OsPackageWriter::IsPackagePath(const std::string& a_path) const
{
    std::error_code missing;
    return fs::equivalent(a_path, m_replacer.GetTargetPath(), missing) ||
           fs::equivalent(a_path, m_replacer.GetTemporaryPath(), missing);
}

EOSSTS OsPackageWriter::Create(const char* a_path, bool a_isPrivate)
{
    if (a_isPrivate) {
        m_replacer.SetPermissions(0600);
    }
    EOSSTS status = m_replacer.CreateTemporary(a_path, OS_FILETYPE_FILE);
    if (status == OS_STS_SUCCESS) {
        // Don't pass the path to COsFile::Open, which would let all users read the file.
        const std::string file = OsGetPathOfFd(m_replacer.GetFd());
        status = m_file.Open(file.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE,
                             OS_FILESHARE_READWRITE);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_path);
        return status;
    }
    m_endOffset = OsPackageHeader::ms_size;
    return OsWritePackageHeader(m_file, 0);
}

EOSSTS OsPackageWriter::Append(const char* a_path, std::string* a_firstFolder)
{
    constexpr int timeout = 10 * 60 * 1'000; // milliseconds; writing a large package takes minutes
    uint64_t size = 0;
    const bool isThere = OsPathExists(a_path);
    EOSSTS status = OsOpenAndLockFile(&m_existingPackage, a_path, OS_FILEOPEN_ALWAYS,
                                      OS_FILEACCESS_READWRITE, OS_LOGFLAG_ERROR, timeout);
    if (status == OS_STS_SUCCESS) {
        status = m_existingPackage.Size(&size);
    }
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    m_hasCreatedEmptyPackage = !isThere && size == 0;
    status = Create(a_path);
    m_isNew = size == 0;
    return status == OS_STS_SUCCESS && size > 0 ? CopyExistingPackage(a_firstFolder) : status;
}

// Returns true if the entry is complete. A program that was killed may have left zeros instead of
// an entry.
static bool IsCompleteEntry(const OsPackageEntry& a_entry)
{
    return a_entry.type == OS_FILETYPE_FILE || a_entry.type == OS_FILETYPE_FOLDER;
}

EOSSTS OsPackageWriter::CopyExistingPackage(std::string* a_firstFolder)
{
    const std::string& old = m_replacer.GetTargetPath();
    EOSSTS status = OsCopyFileContent(OsOpenFile(old, O_RDONLY).Get(), m_replacer.GetFd())
                        ? OS_STS_SUCCESS
                        : OS_STS_FAILED;
    OsPackageReader reader(m_file);
    if (status == OS_STS_SUCCESS) {
        status = reader.ReadHeader();
    }
    const OsPackageHeader& header = reader.GetHeader();
    const bool isLikeOurs = header.headerSize == OsPackageHeader::ms_size &&
                            header.entrySize == OsPackageEntry::ms_size;
    if (status != OS_STS_SUCCESS || !isLikeOurs) {
        OS_LOG_ERROR("Corrupt package file...%s", old.c_str());
        return OS_STS_FAILED;
    }
    m_totalBytes = header.totalBytes;
    OsPackageEntry entry;
    while ((status = reader.ReadNextEntryHeader(&entry)) == OS_STS_SUCCESS &&
           IsCompleteEntry(entry)) {
        if (a_firstFolder->empty() && entry.type == OS_FILETYPE_FOLDER) {
            *a_firstFolder = entry.name;
        }
    }
    m_endOffset = status == OS_STS_NOTHING ? reader.GetSize() : reader.GetCurrentEntryOffset();
    if (status != OS_STS_NOTHING) {
        // The last entry is incomplete. The next entry overwrites it.
        OS_LOG_ERROR("Corrupt package file...%s", old.c_str());
    }
    return OS_STS_SUCCESS;
}

// Writes the header of an entry at m_endOffset. If the entry has content, Compress has already
// written it after the space for this header.
EOSSTS OsPackageWriter::Add(const OsPackageEntry& a_entry)
{
    EOSSTS status = m_file.SetFilePointer64(OS_FILEPOINTER_START, m_endOffset);
    if (status == OS_STS_SUCCESS) {
        status = OsWritePackageEntryHeader(m_file, a_entry);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", m_replacer.GetTargetPath().c_str());
        return status;
    }
    m_endOffset += OsPackageEntry::ms_size + a_entry.size;
    return OS_STS_SUCCESS;
}

EOSSTS OsCreateTemporaryTextFile(COsFile* a_file, std::string_view a_text)
{
    char path[g_osPathSize] = {};
    EOSSTS status = COsFile::GetTempName(COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY), path,
                                         "package.proxy", sizeof(path));
    if (status == OS_STS_SUCCESS) {
        // The text can come from a file that other users can't read. So create a private file
        // without a name, and don't pass its path to COsFile::Open.
        const OsFd file = OsCreatePrivateFile(path);
        OsUnlink(path);
        status = a_file->Open(OsGetPathOfFd(file.Get()).c_str(), OS_FILEOPEN_EXISTING,
                              OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", path);
        return status;
    }
    size_t written = 0;
    if (a_file->Write(a_text.data(), a_text.size(), &written) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Write failed...<%s>", path);
        return OS_STS_FAILED;
    }
    return a_file->SetFilePointer64(OS_FILEPOINTER_START, 0);
}

// Creates a temporary file, writes an error message with the status a_error to it, and leaves the
// file open.
static EOSSTS CreateErrorTextFile(COsFile* a_file, EOSSTS a_error)
{
    char text[64];
    COsString::SStrPrintf(text, sizeof text, "Unable to package file: eossts=0x%x\r\n", a_error);
    return OsCreateTemporaryTextFile(a_file, text);
}

// Compresses a_content into the package. Leaves space before the compressed data for the entry,
// which Add writes later. Stores the compressed size in *a_entry.
EOSSTS OsPackageWriter::Compress(OsPackageEntry* a_entry, COsFile& a_content,
                                 EOSFILECOMPRESSION a_method, OsFileProgress& a_progress)
{
    uint64_t size = 0;
    EOSSTS status = a_content.Size64(&size);
    if (status == OS_STS_SUCCESS && size > 0) {
        status =
            m_file.SetFilePointer64(OS_FILEPOINTER_START, m_endOffset + OsPackageEntry::ms_size);
    }
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Size64 failed...<%s>", a_content.GetName().c_str());
        return status;
    }
    return size == 0
               ? a_progress.EndFile()
               : m_compressor.Compress(m_file, &a_entry->size, a_content, a_method, a_progress);
}

EOSSTS OsPackageWriter::AddFile(OsPackageEntry a_entry, COsFile& a_content,
                                EOSFILECOMPRESSION a_method, OsFileProgress& a_progress)
{
    EOSSTS status = Compress(&a_entry, a_content, a_method, a_progress);
    if (status != OS_STS_SUCCESS && m_compressor.HasReadError()) {
        // A read error in one file must not prevent the other files from being packaged.
        status = CreateErrorTextFile(&a_content, OS_STS_IOERROR);
        if (status == OS_STS_SUCCESS) {
            status = Compress(&a_entry, a_content, a_method, a_progress);
        }
    }
    return status == OS_STS_SUCCESS ? Add(a_entry) : status;
}

EOSSTS OsPackageWriter::Finish(uint64_t a_uncompressedBytes, bool a_overwrite)
{
    // SetEndOfFile cuts off incomplete data after m_endOffset. Such data can remain if a file could
    // not be read.
    const bool isWritten =
        m_file.SetFilePointer64(OS_FILEPOINTER_START, m_endOffset) == OS_STS_SUCCESS &&
        m_file.SetEndOfFile() == OS_STS_SUCCESS &&
        m_file.SetFilePointer64(OS_FILEPOINTER_START, 0) == OS_STS_SUCCESS &&
        OsWritePackageHeader(m_file, m_totalBytes + a_uncompressedBytes) == OS_STS_SUCCESS &&
        m_file.Close() == OS_STS_SUCCESS;
    if (!isWritten) {
        OS_LOG_ERROR("Write failed...<%s>", m_replacer.GetTargetPath().c_str());
        return OS_STS_FAILED;
    }
    if (m_existingPackage.IsOpen() && !m_existingPackage.IsStillAtPath()) {
        OS_LOG_ERROR("somebody has replaced the package...<%s>",
                     m_replacer.GetTargetPath().c_str());
        return OS_STS_BUSY;
    }
    return m_replacer.Commit(a_overwrite);
}

// Uses the real name of the folders "." and "..", because Unpackage refuses the name "..".
std::string OsGetFolderNameInPackage(const OsFileProperties& a_folder)
{
    const std::string& name = a_folder.name;
    return name == "." || name == ".." ? OsSplitPath(a_folder.path).second : name;
}

bool OsIsPathShortEnoughForPackage(const std::string& a_path)
{
    const bool fits = a_path.size() <= OsPackageEntry::ms_maxNameLength;
    if (!fits) {
        OS_LOG_ERROR("the name is too long for a package...<%s>", a_path.c_str());
    }
    return fits;
}

bool OsIsExcludedFromPackage(const OsFileProperties& a_file, bool a_includeImages)
{
    const std::string name = OsToLower(a_file.name);
    const std::string_view path = a_file.path;
    const auto isIn = [](std::string_view a_text) {
        return [a_text](std::string_view a_part) { return a_text.find(a_part) != a_text.npos; };
    };
    constexpr std::string_view images[] = {".jpg", ".tif", ".bmp", ".pdf", ".png"};
    const bool isImage = std::any_of(std::begin(images), std::end(images), isIn(name));
    return name == "thumbs.db" || isIn(name)(".nolog") || isIn(name)(".socket") ||
           isIn(path)(".socket") || isIn(path)("mirel/tmp") || isIn(path)("mirel\\tmp") ||
           (isImage && !a_includeImages && !isIn(path)("profiles"));
}

EOSSTS OsOpenFileToPack(COsFile* a_file, const std::string& a_path)
{
    const EOSSTS status = a_file->Open(a_path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ,
                                       OS_FILESHARE_READWRITE);
    return status == OS_STS_SUCCESS ? status : CreateErrorTextFile(a_file, status);
}
