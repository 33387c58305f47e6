// Implements COsFile::PackageBegin, PackageAdd and PackageCreate. PackageAdd only lists the files,
// so that their total size is known when PackageCreate starts to compress them. The files can
// change or disappear in between.

#include <algorithm>
#include <cstdint>
#include <strings.h>
#include <unistd.h>
#include <utility>
#include <vector>

#include "os/base/os_cfgsecret.h"
#include "os/base/os_fileactions.h"
#include "os/base/text/os_cosstring.h"
#include "os/base/text/os_strlower.h"
#include "os/file/ini/os_initext.h"
#include "os/file/os_treewalk.h"
#include "os/file/package/os_packagewriter.h"

// A package that is being created. PackageBegin creates this object and stores it in
// OsFilePackageDetails::data, and PackageEnd deletes it.
class OsFilePackageData {
public:
    OsFilePackageData(bool a_withImages, OsFilePackageCallback a_callback, void* a_argument)
        : m_withImages(a_withImages), m_progress(a_callback, &m_record)
    {
        m_record.argument = a_argument;
    }

    using Exclusions = decltype(OsFilePackageDetails::exclusions);
    EOSSTS Add(const char* a_path, const char* a_folderInPackage, bool a_recurse,
               bool a_deleteSource, const Exclusions& a_exclusions);
    EOSSTS Create(const char* a_package, bool a_overwrite);

private:
    // A file or folder that will be added to the package.
    struct Item {
        std::string source; // absolute path; empty for a folder that exists only in the package
        std::string name;   // path in the package
        uint64_t size;
        EOSFILETYPE type;
        EOSFILEACCESS access;
        bool isTemporary; // delete the source when the package is complete
    };

    EOSSTS AddItem(const Item& a_item);
    EOSSTS AddFoundFile(const OsFileProperties& a_file, const std::string& a_pathInPackage,
                        bool a_deleteSource);
    bool IsFileIncluded(const OsFileProperties& a_file) const;
    EOSSTS WriteItem(OsPackageWriter& a_package, const Item& a_item);
    EOSSTS WriteFolder(OsPackageWriter& a_package, OsPackageEntry a_entry, const Item& a_item);
    EOSSTS WriteFile(OsPackageWriter& a_package, OsPackageEntry a_entry, const Item& a_item);

    const bool m_withImages;
    std::vector<Item> m_items;
    std::vector<std::string> m_filesToDelete; // files to delete when the package is complete
    OsFilePackageProgress m_record;
    OsFileProgress m_progress;
};

EOSSTS OsFilePackageData::AddItem(const Item& a_item)
{
    constexpr size_t maxItems = 204'800;
    if (m_items.size() == maxItems) {
        OS_LOG_ERROR("No room for the item");
        return OS_STS_NOROOM;
    }
    m_items.push_back(a_item);
    ++m_record.totalFiles;
    m_record.totalBytes += a_item.size;
    return OS_STS_SUCCESS;
}

EOSSTS OsFilePackageData::AddFoundFile(const OsFileProperties& a_file,
                                       const std::string& a_pathInPackage, bool a_deleteSource)
{
    if (!OsIsPathShortEnoughForPackage(a_pathInPackage)) {
        return OS_STS_NOTHING;
    }
    return AddItem({a_file.path, a_pathInPackage, a_file.size, a_file.type, a_file.access,
                    a_deleteSource && a_file.type == OS_FILETYPE_FILE});
}

bool OsFilePackageData::IsFileIncluded(const OsFileProperties& a_file) const
{
    const std::string& path = a_file.path;
    const bool isMoreStamps =
        path.find("profiles") != path.npos && path.find("more stamps") != path.npos;
    return !isMoreStamps && OsToLower(a_file.name) != "desktop.ini" &&
           !OsIsExcludedFromPackage(a_file, m_withImages);
}

static bool IsFolderExcluded(const OsFilePackageData::Exclusions& a_exclusions,
                             const OsWalkEntry& a_folder)
{
    return std::any_of(std::begin(a_exclusions), std::end(a_exclusions), [&](const auto& a_one) {
        const bool isLevel =
            a_one.level == OsFilePackageDetails::ms_everyLevel || a_one.level == a_folder.level;
        return isLevel && strcasecmp(a_one.name, a_folder.file.name.c_str()) == 0;
    });
}

EOSSTS OsFilePackageData::Add(const char* a_path, const char* a_folderInPackage, bool a_recurse,
                              bool a_deleteSource, const Exclusions& a_exclusions)
{
    const bool isInFolder = a_folderInPackage != nullptr && *a_folderInPackage != '\0';
    std::string front = ".";
    EOSSTS status = OS_STS_SUCCESS;
    if (isInFolder) {
        front = a_folderInPackage;
        status = AddItem({"", front, 0, OS_FILETYPE_FOLDER, OS_FILEACCESS_READWRITE, false});
    }
    OsFolderWalker walk;
    walk.pattern = a_path;
    walk.recurse = a_recurse;
    walk.maxDepth = 32;
    OsFileProperties file;
    if (status == OS_STS_SUCCESS && !OsHasWildcards(walk.pattern)) {
        status = OsGetFilePropertiesAndName(walk.pattern, &file);
    }
    if (status == OS_STS_SUCCESS && file.type == OS_FILETYPE_FOLDER) {
        walk.pattern += "/*";
        const std::string name = OsGetFolderNameInPackage(file);
        if (!name.empty()) {
            front = isInFolder ? front + '/' + name : name;
            status = AddFoundFile(file, front, false);
        }
    }
    walk.visit = [&](const OsWalkEntry& a_entry) {
        const bool isFile = a_entry.step == OsWalkStep::FILE;
        if (isFile ? !IsFileIncluded(a_entry.file) : IsFolderExcluded(a_exclusions, a_entry)) {
            return OS_STS_NOTHING;
        }
        return AddFoundFile(a_entry.file, front + '/' + a_entry.path, a_deleteSource);
    };
    if (status == OS_STS_SUCCESS) {
        status = walk.Run();
    }
    if (status == OS_STS_SUCCESS) {
        return walk.GetFirstReadError();
    }
    if (status == OS_STS_FILENOTFOUND) {
        OS_LOG_ERROR("FindFirst failed...<%s>", a_path);
    } else {
        OS_LOG_ERROR("Unable to add directory...<%s>", a_path);
    }
    return status;
}

EOSSTS OsFilePackageData::WriteFolder(OsPackageWriter& a_package, OsPackageEntry a_entry,
                                      const Item& a_item)
{
    if (!a_item.source.empty()) {
        OsFileProperties folder;
        if (OsGetFileProperties(a_item.source, &folder) != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Cannot find directory...<%s>", a_item.source.c_str());
            return m_progress.EndFile();
        }
        a_entry.accessed = a_entry.modified = folder.modified;
    }
    const EOSSTS status = a_package.Add(a_entry);
    return status == OS_STS_SUCCESS ? m_progress.EndFile() : status;
}

// Returns the content of an INI file with all passwords and other secrets replaced, because users
// send packages with logs to other people. Returns an empty string if the file can be added as it
// is.
//
// Copies of INI files count as INI files, too, such as const.ini.txt or const.ini~.
static std::string ReadIniWithoutSecrets(const std::string& a_path)
{
    if (OsToLower(OsSplitPath(a_path).second).find(".ini") == std::string::npos) {
        return {};
    }
    const std::string text = OsReadIniFile(a_path, SIZE_MAX).value_or("");
    std::string cleaned;
    bool hasSecret = false;
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = OsStrPopToken(&rest, '\n');
        const size_t value = line.find('=') + 1;
        const bool isSecret = value != 0 && OsHasSecretValue(line.substr(0, value));
        cleaned.append(isSecret ? line.substr(0, value) : line);
        cleaned.append(isSecret ? g_osHiddenValue : "").append("\n");
        hasSecret = hasSecret || isSecret;
    }
    return hasSecret ? cleaned : "";
}

EOSSTS OsFilePackageData::WriteFile(OsPackageWriter& a_package, OsPackageEntry a_entry,
                                    const Item& a_item)
{
    const std::string& source = a_item.source;
    if (a_package.IsPackagePath(source)) {
        return m_progress.EndFile();
    }
    COsFile content;
    const std::string cleaned = ReadIniWithoutSecrets(source);
    if ((cleaned.empty() ? OsOpenFileToPack(&content, source)
                         : OsCreateTemporaryTextFile(&content, cleaned)) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("Cannot get file contents...<%s>", source.c_str());
        const EOSSTS status = a_package.Add(a_entry);
        return status == OS_STS_SUCCESS ? m_progress.EndFile() : status;
    }
    if (content.GetFileTimes(&a_entry.accessed, &a_entry.modified) != OS_STS_SUCCESS) {
        OS_LOG_ERROR("GetFileTimes failed...<%s>", source.c_str());
    }
    const EOSSTS status =
        a_package.AddFile(a_entry, content, OS_FILECOMPRESSION_AUTOMATIC, m_progress);
    if (a_item.isTemporary && (!cleaned.empty() || content.GetName() == source)) {
        m_filesToDelete.push_back(source);
    }
    return status;
}

EOSSTS OsFilePackageData::WriteItem(OsPackageWriter& a_package, const Item& a_item)
{
    const EOSSTS status = m_progress.BeginFile(a_item.source.c_str());
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    m_progress.SetFileSize(a_item.size);
    OsPackageEntry entry;
    entry.name = a_item.name;
    entry.type = a_item.type;
    entry.access = a_item.access;
    entry.modified = OsLocalTime(); // used if the source has no time
    entry.accessed = entry.modified;
    return a_item.type == OS_FILETYPE_FOLDER ? WriteFolder(a_package, entry, a_item)
                                             : WriteFile(a_package, entry, a_item);
}

EOSSTS OsFilePackageData::Create(const char* a_package, bool a_overwrite)
{
    m_record.filesDone = 0;
    m_record.bytesDone = 0;
    m_filesToDelete.clear();
    if (!a_overwrite && OsPathExists(a_package)) {
        return OS_STS_ALREADYEXISTS;
    }
    OsPackageWriter package;
    // The package can contain private files: other users could have moved them to a shared folder.
    EOSSTS status = package.Create(a_package, true);
    for (auto item = m_items.begin(); status == OS_STS_SUCCESS && item != m_items.end(); ++item) {
        status = WriteItem(package, *item);
    }
    if (status == OS_STS_SUCCESS) {
        status = package.Finish(0, a_overwrite);
    }
    if (status != OS_STS_SUCCESS) {
        return status;
    }
    for (const std::string& file : m_filesToDelete) {
        if (!OsUnlink(file)) {
            OS_LOG_ERROR("DeleteFile failed...%s", file.c_str());
        }
    }
    return OS_STS_SUCCESS;
}

static bool AreValidDetails(const OsFilePackageDetails* a_details)
{
    return a_details != nullptr && a_details->size == sizeof(OsFilePackageDetails);
}

EOSSTS COsFile::PackageBegin(OsFilePackageDetails* a_details, bool a_withImages,
                             OsFilePackageCallback a_callback, void* a_argument)
try {
    if (!AreValidDetails(a_details)) {
        return OS_STS_BADARGUMENT;
    }
    *a_details = {};
    a_details->data = OS_NEW(OsFilePackageData, a_withImages, a_callback, a_argument).release();
    return a_details->data == nullptr ? OS_STS_NOROOM : OS_STS_SUCCESS;
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::PackageAdd(OsFilePackageDetails* a_details, const char* a_path,
                           const char* a_folderInPackage, bool a_recurse, bool a_deleteSource)
try {
    if (!AreValidDetails(a_details) || a_details->data == nullptr || a_path == nullptr ||
        *a_path == '\0') {
        return OS_STS_BADARGUMENT;
    }
    return a_details->data->Add(a_path, a_folderInPackage, a_recurse, a_deleteSource,
                                a_details->exclusions);
}
OS_CATCH(OS_STS_FAILED)

EOSSTS COsFile::PackageCreate(OsFilePackageDetails* a_details, const char* a_package,
                              bool a_overwrite)
try {
    if (!AreValidDetails(a_details) || a_details->data == nullptr || a_package == nullptr ||
        *a_package == '\0') {
        OS_LOG_DEBUG("pointer is null");
        return OS_STS_BADARGUMENT;
    }
    return a_details->data->Create(a_package, a_overwrite);
}
OS_CATCH(OS_STS_FAILED)

void COsFile::PackageEnd(OsFilePackageDetails* a_details)
{
    if (a_details == nullptr) {
        OS_LOG_DEBUG("pointer is null, so nothing to free");
        return;
    }
    const OsPtr<OsFilePackageData> data(std::exchange(a_details->data, nullptr),
                                        OsLoggingDelete(OS_SOURCE, __LINE__));
}
