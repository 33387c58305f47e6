// Implements COsFile::Package, which writes a folder, a file, or all files that match a pattern
// into a package.

#include "os/file/package/os_cosfilepackage.h"

#include "os/base/text/os_strgive.h"
#include "os/file/os_treewalk.h"
#include "os/file/package/os_packagewriter.h"

namespace {

// Packs one source in three steps that must run in this order: Open chooses the folders inside the
// package, Add walks the source and writes its entries, and Finish hands the total size gathered
// on the way to the writer. Add sends a complete folder through AddFolder and other sources
// straight to AddMatchingFiles, whose walk calls AddFile for the files it visits. After an error
// from Open or Add, Finish must not run.
class TreePackager {
public:
    TreePackager(bool a_withImages, bool a_recurse, EOSFILECOMPRESSION a_method)
        : m_withImages(a_withImages), m_recurse(a_recurse), m_method(a_method)
    {
    }

    EOSSTS Open(const char* a_package, EOSFILEPACKAGE a_mode, const std::string& a_folderInPackage);
    EOSSTS Add(const char* a_source);
    EOSSTS Finish();

private:
    EOSSTS AddFolder(const OsFileProperties& a_folder, const std::string& a_pathInPackage);
    EOSSTS AddMatchingFiles(const std::string& a_pattern, const std::string& a_folderInPackage);
    EOSSTS AddFile(const OsFileProperties& a_file, const std::string& a_pathInPackage);

    const bool m_withImages;
    const bool m_recurse;
    const EOSFILECOMPRESSION m_method;
    OsPackageWriter m_package;
    std::string m_root;       // the folder in the package to which single files are added
    std::string m_folderRoot; // the folder in the package to which a complete folder is added
    uint64_t m_bytes = 0;     // total size of the uncompressed files, for the package's header
    // The first error for a file or folder that can't be read.
    EOSSTS m_firstReadError = OS_STS_SUCCESS;
    OsFilePackageProgress m_record;
    // Keeps the address of m_record in the same object, so a TreePackager must stay where it was
    // constructed.
    OsFileProgress m_progress{nullptr, &m_record};
};

// Without the check for an empty folder, "a" would become "/a", and Unpackage rejects names that
// begin with a slash.
std::string JoinPath(const std::string& a_folder, const std::string& a_name)
{
    return a_folder.empty() ? a_name : a_folder + '/' + a_name;
}

// Returns an entry for a file or folder. The modification time is also used as the access time,
// because the real access time of a folder changes when this process reads the folder.
OsPackageEntry CreatePackageEntry(const OsFileProperties& a_file,
                                  const std::string& a_pathInPackage)
{
    return {0, a_pathInPackage, a_file.type, a_file.access, a_file.modified, a_file.modified};
}

EOSSTS TreePackager::Open(const char* a_package, EOSFILEPACKAGE a_mode,
                          const std::string& a_folderInPackage)
{
    // The order must match the modes from OS_FILEPACKAGE_APPEND_EXTRA on, because the mode minus 3
    // is the index. Mode 4 selects endings[1], so "logs" in first gives the folder root
    // "logs_locallow".
    constexpr const char* endings[] = {"/extra", "_locallow", "_normal"};
    const bool appends = a_mode >= OS_FILEPACKAGE_APPEND && a_mode <= OS_FILEPACKAGE_APPEND_NORMAL;
    std::string first;
    EOSSTS status = appends ? m_package.Append(a_package, &first) : m_package.Create(a_package);
    m_root = m_folderRoot = a_folderInPackage;
    // For a new package first stays empty, so the index is computed for modes 3 to 5 only. m_root
    // keeps a_folderInPackage, so these modes don't move single files.
    if (!first.empty() && a_mode != OS_FILEPACKAGE_APPEND) {
        m_folderRoot = first + endings[a_mode - OS_FILEPACKAGE_APPEND_EXTRA];
    }
    if (status == OS_STS_SUCCESS && m_package.IsNewPackage() && !a_folderInPackage.empty()) {
        OsPackageEntry root;
        root.name = a_folderInPackage;
        root.modified = OsLocalTime();
        root.accessed = root.modified;
        status = m_package.Add(root);
    }
    return status;
}

EOSSTS TreePackager::AddFile(const OsFileProperties& a_file, const std::string& a_pathInPackage)
{
    // Files that are excluded even when images are allowed are skipped before they are counted.
    // The package itself is skipped because it may lie in the folder that is being packed.
    if (OsIsExcludedFromPackage(a_file, true) || m_package.IsPackagePath(a_file.path)) {
        return OS_STS_SUCCESS;
    }
    COsFile content;
    uint64_t size = 0;
    EOSSTS status = OsOpenFileToPack(&content, a_file.path);
    if (status == OS_STS_SUCCESS) {
        status = content.Size64(&size);
    }
    // Also count image files that are left out of the package, because the total size in its header
    // includes them.
    m_bytes += size;
    // An image that is left out, or a file whose path is too long, ends here with success and is
    // missing from the package without an error.
    if (status != OS_STS_SUCCESS || OsIsExcludedFromPackage(a_file, m_withImages) ||
        !OsIsPathShortEnoughForPackage(a_pathInPackage)) {
        return status;
    }
    return m_package.AddFile(CreatePackageEntry(a_file, a_pathInPackage), content, m_method,
                             m_progress);
}

EOSSTS TreePackager::AddMatchingFiles(const std::string& a_pattern,
                                      const std::string& a_folderInPackage)
{
    OsFolderWalker walk;
    walk.pattern = a_pattern;
    walk.recurse = m_recurse;
    walk.maxDepth = 31;
    walk.visit = [&](const OsWalkEntry& a_entry) {
        const std::string name = a_folderInPackage + '/' + a_entry.path;
        if (a_entry.step == OsWalkStep::FILE) {
            return AddFile(a_entry.file, name);
        }
        // A folder whose path is too long gets no entry, which the walk learns from
        // OS_STS_NOTHING.
        return OsIsPathShortEnoughForPackage(name)
                   ? m_package.Add(CreatePackageEntry(a_entry.file, name))
                   : OS_STS_NOTHING;
    };
    const EOSSTS status = walk.Run();
    if (status == OS_STS_FILENOTFOUND) {
        OS_LOG_ERROR("FindFirst failed...<%s>", a_pattern.c_str());
    }
    // Each walk overwrites this value. That is enough because Package adds one source per
    // TreePackager.
    m_firstReadError = walk.GetFirstReadError();
    return status;
}

EOSSTS TreePackager::AddFolder(const OsFileProperties& a_folder, const std::string& a_pathInPackage)
{
    // All paths below this folder would be even longer, so this is an error and not a skipped
    // entry.
    if (!OsIsPathShortEnoughForPackage(a_pathInPackage)) {
        return OS_STS_FAILED;
    }
    OsPackageEntry entry = CreatePackageEntry(a_folder, a_pathInPackage);
    // a_folder was read before the walk, so its access time isn't yet changed by listing the
    // content.
    entry.accessed = a_folder.accessed;
    EOSSTS status = m_package.Add(entry);
    if (status == OS_STS_SUCCESS) {
        status = AddMatchingFiles(a_folder.path + "/*", a_pathInPackage);
    }
    // The same entry is added again after the content. Unpacking files into a folder changes its
    // modification time, and the second entry makes UnpackFolder set the times once more.
    return status == OS_STS_SUCCESS ? m_package.Add(entry) : status;
}

EOSSTS TreePackager::Add(const char* a_source)
{
    const std::string source = a_source;
    // With "." the names look like "./a.txt". GetTargetPath drops the dot when the package is
    // unpacked.
    const std::string entries = m_root.empty() ? "." : m_root;
    if (OsHasWildcards(source)) {
        return AddMatchingFiles(source, entries);
    }
    OsFileProperties file;
    const EOSSTS status = OsGetFilePropertiesAndName(source, &file);
    if (status != OS_STS_SUCCESS) {
        OS_LOG_ERROR("FindFirst failed...<%s>", a_source);
        return status;
    }
    if (file.type != OS_FILETYPE_FOLDER) {
        // The path of a single file serves as the pattern, so the file passes through the same
        // checks in AddFile.
        return AddMatchingFiles(source, entries);
    }
    const std::string name = OsGetFolderNameInPackage(file);
    // A folder for which there is no name gets no entry of its own. Its content goes to m_root,
    // not to m_folderRoot.
    return name.empty() ? AddMatchingFiles(file.path + "/*", entries)
                        : AddFolder(file, JoinPath(m_folderRoot, name));
}

EOSSTS TreePackager::Finish()
{
    const EOSSTS status = m_package.Finish(m_bytes);
    // A file that couldn't be read doesn't keep the package from being finished, so the caller can
    // get an error although the package is complete.
    return status == OS_STS_SUCCESS ? m_firstReadError : status;
}

} // namespace

EOSSTS COsFile::Package(const char* a_package, const char* a_source, bool a_withImages,
                        EOSFILEPACKAGE a_mode, bool a_recurse, EOSFILECOMPRESSION a_method,
                        OsFilePackageCallback, const char* a_folderInPackage)
try {
    if (a_package == nullptr || a_source == nullptr) {
        OS_LOG_ERROR("null argument...");
        return OS_STS_BADARGUMENT;
    }
    TreePackager packager(a_withImages, a_recurse, a_method);
    EOSSTS status = packager.Open(a_package, a_mode, OsStrOrDefault(a_folderInPackage));
    if (status == OS_STS_SUCCESS) {
        status = packager.Add(a_source);
    }
    return status == OS_STS_SUCCESS ? packager.Finish() : status;
}
// Handles exceptions from the whole body, including a failed allocation in a string.
OS_CATCH(OS_STS_FAILED)
