// Implements COsFile::Unpackage. The package may come from an untrusted source, so the paths in it
// are checked.

#include <algorithm>
#include <fcntl.h>
#include <filesystem>

#include "os/base/os_fileactions.h"
#include "os/base/os_openfile.h"
#include "os/config/os_coscfg.h"
#include "os/file/os_cosfileimpl.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/package/os_filecompressor.h"
#include "os/file/package/os_packageformat.h"

namespace fs = std::filesystem;

namespace {

// Writes a list of the package's content to a text file in the log folder. Does nothing if Open
// wasn't called.
class PackageContentList {
public:
    // Must succeed before the Add functions have any effect, because they return at once while
    // m_file isn't open.
    EOSSTS Open();
    void AddHeader(const std::string& a_packagePath, const OsPackageHeader& a_header);
    void AddEntry(const OsPackageEntry& a_entry, uint64_t a_offset);

private:
    COsFile m_file;
    int m_entries = 0;
};

EOSSTS PackageContentList::Open()
{
    const std::string path =
        COsCfg::GetText(OS_CFGTAG_LOG_DIRECTORY) + std::string("/ospackagedump.txt");
    const EOSSTS status =
        m_file.Open(path.c_str(), OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", path.c_str());
    }
    return status;
}

// Writes the sizes from the header under two titles, and the total size under the second one only.
// Results of Printf are ignored here and in AddEntry, so a failed write to the list doesn't stop
// the unpacking.
void PackageContentList::AddHeader(const std::string& a_packagePath,
                                   const OsPackageHeader& a_header)
{
    if (!m_file.IsOpen()) {
        return;
    }
    m_file.Printf("Package: %s\r\n", a_packagePath.c_str());
    for (const char* title : {"Package Common Header", "Package Header"}) {
        m_file.Printf("\r\n%s\r\n"
                      " au8Tag...................%8.8s\r\n"
                      " u32OsFilePackageHeader...%u\r\n"
                      " u32OsFilePackageChunk....%u\r\n",
                      title, "TAVPKG01", a_header.headerSize, a_header.entrySize);
    }
    m_file.Printf(" u64TotalOriginalBytes....%llu\r\n",
                  static_cast<unsigned long long>(a_header.totalBytes));
}

void PackageContentList::AddEntry(const OsPackageEntry& a_entry, uint64_t a_offset)
{
    if (!m_file.IsOpen()) {
        return;
    }
    // The count is increased before it is printed, so the first entry has the number 1.
    m_file.Printf("\r\n"
                  "Package Chunk (count=%d offset=%llu)\r\n"
                  " u64Size..................%llu\r\n"
                  " szFilename...............%s\r\n"
                  " u32OsFileType............%u (%s)\r\n"
                  " u32OsFileAccess..........%u (%s)\r\n",
                  ++m_entries, static_cast<unsigned long long>(a_offset),
                  static_cast<unsigned long long>(a_entry.size), a_entry.name.c_str(), a_entry.type,
                  a_entry.type == OS_FILETYPE_FOLDER ? "dir" : "file",
                  static_cast<unsigned>(a_entry.access),
                  a_entry.access == OS_FILEACCESS_READ ? "readonly" : "readwrite");
    for (const auto& [title, time] : {std::pair(" ostimerecordAccessed.....", a_entry.accessed),
                                      std::pair(" ostimerecordModified.....", a_entry.modified)}) {
        m_file.Printf("%s%04d/%02d/%02d %02d:%02d:%02d.%03d (%d)\r\n", title, time.year, time.month,
                      time.day, time.hour, time.minute, time.second, time.milliseconds,
                      time.dayOfWeek);
    }
}

// Unpacks a package into m_folder. Open must succeed before Run, which reads the entries in their
// stored order and passes each one to Unpack. Unpack finds the path below m_folder and calls
// UnpackFolder or UnpackFile. If the first folder entry names an existing folder that isn't to be
// kept, its new content is collected in a temporary folder, and Run puts this in place at the end.
class Unpackager {
public:
    Unpackager(const fs::path& a_folder, bool a_keepExistingFolder,
               OsFilePackageCallback a_callback)
        : m_folder(a_folder), m_keepExistingFolder(a_keepExistingFolder),
          m_progress(a_callback, &m_record)
    {
    }

    EOSSTS Open(const char* a_package);
    EOSSTS Run(PackageContentList& a_contentList);

private:
    fs::path GetTargetPath(const std::string& a_pathInPackage) const;
    fs::path GetTemporaryPath(const fs::path& a_targetPath) const;
    EOSSTS Unpack(const OsPackageEntry& a_entry);
    EOSSTS UnpackFolder(const fs::path& a_path, const OsPackageEntry& a_entry);
    EOSSTS UnpackFile(const fs::path& a_path, const OsPackageEntry& a_entry);

    const fs::path m_folder;
    // Not const, because UnpackFolder sets it to true at the first folder entry.
    bool m_keepExistingFolder;
    // The existing folder that will be replaced when everything is unpacked, or an empty string.
    std::string m_replacedFolder;
    OsFileReplacer m_replacer;
    OsFilePackageProgress m_record;
    // Uses the address of m_record, so an Unpackager must stay where it was constructed.
    OsFileProgress m_progress;
    COsFile m_package;
    OsFileCompressor m_compressor;
};

EOSSTS Unpackager::UnpackFolder(const fs::path& a_path, const OsPackageEntry& a_entry)
{
    std::error_code error;
    // An entry named "." leads to m_folder itself, which is never replaced, because it may hold
    // files that have nothing to do with the package.
    const bool replaces =
        !m_keepExistingFolder && a_path != m_folder && fs::is_directory(a_path, error);
    // A package made by COsFile::Package can contain an entry for the same folder both before and
    // after its content. Without this line, the later entry would start a second replacement.
    m_keepExistingFolder = true; // only the first folder is replaced
    if (replaces) {
        m_replacedFolder = a_path;
        const EOSSTS status = m_replacer.CreateTemporary(m_replacedFolder, OS_FILETYPE_FOLDER);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    // Must come after m_replacedFolder is set, so that the replaced folder itself is already
    // mapped to the temporary one.
    const fs::path path = GetTemporaryPath(a_path);
    if (!OsMakeFolders(path)) {
        // Saved first, because logging may change errno.
        const int reason = errno;
        OS_LOG_ERROR("OsFileCreateDirectory failed...<%s>", a_path.c_str());
        // If something exists at this path although the folder couldn't be made, it is in the way,
        // for example a file with the same name.
        return OsPathExists(path) ? OS_STS_ALREADYEXISTS : OsStatusFromErrno(reason);
    }
    const OsFd folder = OsOpenFile(path, O_RDONLY | O_DIRECTORY);
    // Wrong times are logged but don't end the unpacking. Files that are written into the folder
    // later change its modification time again, until another entry for the folder sets it.
    if (COsFileImpl::SetTimes(folder.Get(), &a_entry.accessed, &a_entry.modified) !=
        OS_STS_SUCCESS) {
        OS_LOG_ERROR("SetFileTimes failed...<%s>", a_path.c_str());
    }
    return m_progress.EndFile();
}

EOSSTS Unpackager::UnpackFile(const fs::path& a_path, const OsPackageEntry& a_entry)
{
    // Create the folder of the file, because the package may contain no entry for this folder. If
    // this fails, the file can't be created, either.
    OsMakeFolders(a_path.parent_path());
    // Delete an existing file first, because it may be write-protected or a symbolic link.
    OsUnlink(a_path);
    uint64_t written = 0;
    // An entry of size 0 has no data to decompress. Decompress calls EndFile itself, so it is
    // called here only for the empty file.
    EOSSTS status = a_entry.size == 0
                        ? m_progress.EndFile()
                        : m_compressor.Decompress(a_path.c_str(), &written, m_package, m_progress);
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    COsFile file;
    // For an entry of size 0, this call creates the file, because an existing one was deleted
    // above. Otherwise it opens the file that Decompress has written.
    status =
        file.Open(a_path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_path.c_str());
        return status;
    }
    // Must come after Open, because a read-only file couldn't be opened for writing. The file that
    // is already open can still be used to set the times.
    if (OsSetFileAccess(a_path, a_entry.access, false) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("SetAccess failed...<%s>", a_path.c_str());
    }
    if (file.SetFileTimes(&a_entry.accessed, &a_entry.modified) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("SetFileTimes failed...<%s>", a_path.c_str());
    }
    return OS_STS_SUCCESS;
}

// Returns the path to which an entry must be unpacked. Returns an empty path if the entry would be
// unpacked outside m_folder.
fs::path Unpackager::GetTargetPath(const std::string& a_pathInPackage) const
{
    // Built up part by part, so that "." and ".." never get into the result. The comparisons with
    // m_folder and m_replacedFolder rely on this.
    fs::path place = m_folder;
    for (const fs::path& part : fs::path(a_pathInPackage)) {
        // Rejects every "..", even in "a/../b", which would stay inside m_folder. A part "/" means
        // that the name is an absolute path, and appending it would discard m_folder.
        if (part == ".." || part == "/") {
            OS_LOG_ERROR("the name of an entry leads elsewhere...<%s>", a_pathInPackage.c_str());
            return {};
        }
        // A slash at the end of a name yields an empty part, which would leave a slash at the end
        // of the result. Both "./logs" and "logs/" become "logs" below m_folder.
        if (part != "." && !part.empty()) {
            place /= part;
        }
    }
    return place;
}

// Returns the path to which the file or folder a_targetPath is written first. The new content of
// m_replacedFolder is first written to a temporary folder. Everything else is written directly to
// a_targetPath.
fs::path Unpackager::GetTemporaryPath(const fs::path& a_targetPath) const
{
    const std::string& place = a_targetPath.native();
    // The character after the prefix must be a slash. If "/x/logs" is replaced, "/x/logs/a" is
    // mapped to the temporary path plus "/a", but "/x/logs_normal/a" isn't mapped although it
    // begins with the same text.
    const bool isReplaced =
        !m_replacedFolder.empty() && place.starts_with(m_replacedFolder) &&
        (place.size() == m_replacedFolder.size() || place[m_replacedFolder.size()] == '/');
    return isReplaced
               ? fs::path(m_replacer.GetTemporaryPath() + place.substr(m_replacedFolder.size()))
               : a_targetPath;
}

EOSSTS Unpackager::Open(const char* a_package)
{
    std::error_code missing;
    // A missing folder is accepted, because it is created with the first entry that needs it. The
    // error code keeps these calls from throwing.
    if (fs::exists(m_folder, missing) && !fs::is_directory(m_folder, missing)) {
        OS_LOG_ERROR("Destination not a directory...<%s>", m_folder.c_str());
        return OS_STS_FAILED;
    }
    const EOSSTS status =
        m_package.Open(a_package, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READWRITE);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Open failed...<%s>", a_package);
    }
    return status;
}

EOSSTS Unpackager::Unpack(const OsPackageEntry& a_entry)
{
    const fs::path place = GetTargetPath(a_entry.name);
    if (place.empty()) {
        return OS_STS_FAILED;
    }
    // Reports the final path, even if the entry is first written to the temporary folder.
    const EOSSTS status = m_progress.BeginFile(place.c_str());
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    if (a_entry.type == OS_FILETYPE_FOLDER) {
        // Gets the final path, because UnpackFolder must first decide whether this folder is
        // replaced. UnpackFile gets the path that is already mapped.
        return UnpackFolder(place, a_entry);
    }
    // Skip entries without a name. Old packages contain them for files whose names were too long.
    return place == m_folder ? OS_STS_SUCCESS : UnpackFile(GetTemporaryPath(place), a_entry);
}

EOSSTS Unpackager::Run(PackageContentList& a_contentList)
{
    OsPackageReader reader(m_package);
    EOSSTS status = reader.ReadHeader();
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    // Set before the first entry, so that the total is known when progress is first reported.
    m_record.totalBytes = reader.GetHeader().totalBytes;
    a_contentList.AddHeader(m_package.GetName(), reader.GetHeader());
    OsPackageEntry entry;
    while ((status = reader.ReadNextEntryHeader(&entry)) == OS_STS_SUCCESS) {
        // Listed before it is unpacked, so if unpacking fails, the last entry in the list is the
        // one that failed.
        a_contentList.AddEntry(entry, reader.GetCurrentEntryOffset());
        status = Unpack(entry);
        if (status != OS_STS_SUCCESS) {
            return status;
        }
    }
    // OS_STS_NOTHING means that there are no more entries. Any other status is a read error.
    if (status != OS_STS_NOTHING) {
        return status;
    }
    // Reached only when all entries were unpacked. After an error, the existing folder hasn't been
    // replaced, but entries outside it have already been written to their final place.
    return m_replacedFolder.empty() ? OS_STS_SUCCESS : m_replacer.Commit();
}

} // namespace

EOSSTS COsFile::Unpackage(const char* a_folder, const char* a_package, bool a_keepExistingFolder,
                          OsFilePackageCallback a_callback, bool a_writeContentList)
try {
    if (a_folder == nullptr || a_package == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    PackageContentList dump;
    EOSSTS status = a_writeContentList ? dump.Open() : OS_STS_SUCCESS;
    // If a list was requested but can't be created, nothing is unpacked.
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    Unpackager unpackager(a_folder, a_keepExistingFolder, a_callback);
    status = unpackager.Open(a_package);
    return status == OS_STS_SUCCESS ? unpackager.Run(dump) : status;
}
OS_CATCH(OS_STS_FAILED)
