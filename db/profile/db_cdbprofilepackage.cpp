// Writes and reads packages of profiles. A package consists of a fixed string (the cookie), the
// contents of all files, and an XML list of the files, which ends with a NUL character.

#include "db/profile/db_cdbprofilepackage.h"

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>

#include "os/base/memory/os_mappedfile.h"
#include "os/base/os_coslog.h"
#include "os/base/os_openfile.h"
#include "os/document/os_cosxmldocument.h"
#include "os/document/os_cosxmltask.h"
#include "os/file/os_cosfilesuccessor.h"
#include "os/file/os_tidy.h"
#include "os/file/os_treewalk.h"
#include "os/process/os_user.h"

namespace fs = std::filesystem;

static constexpr std::string_view s_cookie = "*PROFILEPACKAGE*";
static constexpr const char* s_list = "packagelist";
static constexpr const char* s_item = "packageitem";

// ---- Export

class PackageWriter {
public:
    EDBSTS Run(const std::string& a_folder, const std::string& a_packagePath)
    {
        m_folder = a_folder;
        m_list.StartNonTask(s_list, 0);
        if (m_file.CreateTemporary(a_packagePath, OS_FILETYPE_FILE) != OS_STS_SUCCESS ||
            !Add("cookie", "", s_cookie)) {
            return DB_STS_FAILED;
        }
        OsFolderWalker walk;
        walk.pattern = a_folder + "/*";
        walk.visit = [this](const OsWalkEntry& a_entry) { return AddFileOrFolder(a_entry); };
        // The folder doesn't exist if no profile was saved yet. The package is empty then.
        const EOSSTS status = IsMissing(a_folder) ? OS_STS_SUCCESS : walk.Run();
        if (status != OS_STS_SUCCESS || walk.GetFirstReadError() != OS_STS_SUCCESS) {
            OS_LOG_ERROR("Export failed...%d <%s>", status, a_folder.c_str());
            return DB_STS_FAILED;
        }
        m_list.FinalizeNonTask(s_list);
        return !m_list.IsError(false) && Write({m_list.GetTaskBuffer(), m_list.Size()}) &&
                       m_file.Commit() == OS_STS_SUCCESS
                   ? DB_STS_SUCCESS
                   : DB_STS_FAILED;
    }

private:
    // Returns true only if a_path certainly doesn't exist, and not if it can't be accessed.
    static bool IsMissing(const std::string& a_path)
    {
        std::error_code error;
        return fs::status(a_path, error).type() == fs::file_type::not_found;
    }

    EOSSTS AddFileOrFolder(const OsWalkEntry& a_entry)
    {
        // Skip temporary files that are still being written. One of them may be the package itself.
        if (OsIsTemporaryFileName(fs::path(a_entry.path).filename().native())) {
            return OS_STS_NOTHING;
        }
        if (a_entry.step == OsWalkStep::ENTER) {
            m_list.StartCommand(s_item, 1);
            m_list.AddArgument("type", "directory");
            m_list.AddArgumentSafe("path", a_entry.path.c_str());
            m_list.FinalizeCommand(s_item);
        } else if (a_entry.step == OsWalkStep::FILE) {
            // OsOpenFile doesn't follow the links of other users, who could otherwise get copies of
            // private files.
            // Don't use a_entry.file.path, which doesn't begin with the path of the shared folder
            // if root has moved the profiles to another disk.
            const std::string path = m_folder + '/' + a_entry.path;
            const OsFd opened = OsOpenFile(path, O_RDONLY);
            if (OsIsClosedSharedFile(path, opened)) {
                return OS_STS_ACCESSDENIED;
            }
            const OsMappedFile file(opened, true);
            if (!file && !IsMissing(a_entry.file.path)) {
                OS_LOG_ERROR("OsMemSharedAllocReadonly failed...<%s>", a_entry.file.path.c_str());
                return OS_STS_FAILED;
            }
            if (file && !Add("file", a_entry.path, file.GetContent())) {
                return OS_STS_FAILED;
            }
        }
        return OS_STS_SUCCESS;
    }

    bool Add(const char* a_type, const std::string& a_path, std::string_view a_content)
    {
        m_list.StartCommand(s_item, 1);
        m_list.AddArgument("type", a_type);
        m_list.AddArgument("offset", m_offset);
        m_list.AddArgument("bytes", a_content.size());
        if (!a_path.empty()) {
            m_list.AddArgumentSafe("path", a_path.c_str());
        }
        m_list.FinalizeCommand(s_item);
        return Write(a_content);
    }
    bool Write(std::string_view a_bytes)
    {
        m_offset += a_bytes.size();
        const bool isWritten = OsWriteAll(m_file.GetFd(), a_bytes.data(), a_bytes.size());
        if (!isWritten) {
            OS_LOG_ERROR("Write failed...%d <%s>", errno, m_file.GetTargetPath().c_str());
        }
        return isWritten;
    }

    std::string m_folder; // the folder of the profiles
    OsFileReplacer m_file;
    size_t m_offset = 0;
    COsXmlTask m_list{nullptr, 0x100000};
};

EDBSTS DbExportProfiles(const std::string& a_folder, const std::string& a_packagePath)
{
    if (a_folder.empty() || a_packagePath.empty()) {
        return DB_STS_FAILED;
    }
    // Restores the folder if an import was interrupted.
    OsUndoInterruptedFolderReplacement(a_folder);
    return PackageWriter().Run(a_folder, a_packagePath);
}

// ---- Import

// Finds the list of the packed files, which is at the end of the package and begins with
// <packagelist>. The packed files may also contain this tag, so the function can need several
// attempts. It gives up if they take too long.
static bool FindFileList(std::string_view a_packageContent, OsXmlDocument* a_list)
{
    static constexpr std::string_view s_start = "<packagelist>";
    // Logging an error also takes time, so it counts like parsing this many bytes.
    static constexpr size_t s_failureCostBytes = 0x4000;
    size_t rest = 0x100000; // the number of bytes that may still be parsed
    for (size_t at = a_packageContent.rfind(s_start); at != a_packageContent.npos && rest > 0;
         at = at == 0 ? a_packageContent.npos : a_packageContent.rfind(s_start, at - 1)) {
        const size_t size = a_packageContent.size() - at;
        rest -= std::min(rest, size + s_failureCostBytes);
        if (a_list->Load(a_packageContent.data() + at, size) == OS_STS_SUCCESS) {
            return true;
        }
    }
    OS_LOG_ERROR("No footer in profile package...");
    return false;
}

// Returns the path to which a_pathInPackage is unpacked in a_folder. Returns an empty path if the
// result would be outside of a_folder.
static fs::path GetTargetPath(const fs::path& a_folder, const fs::path& a_pathInPackage)
{
    for (const fs::path& part : a_pathInPackage) {
        if (part == ".." || part == "/") {
            return {};
        }
    }
    return a_pathInPackage.empty() ? fs::path() : a_folder / a_pathInPackage;
}

// Creates a folder that all users can access.
static bool CreateFolderIfMissing(const fs::path& a_folder)
{
    const EOSSTS status = COsFile::Create(a_folder.c_str());
    return status == OS_STS_SUCCESS || status == OS_STS_ALREADYEXISTS;
}

static bool Unpack(const OsXmlDocument& a_list, const OsXmlAtom& a_item,
                   std::string_view a_packageContent, const fs::path& a_folder)
{
    std::string type;
    std::string path;
    size_t offset = 0;
    size_t bytes = 0;
    for (const OsXmlAtom* field = a_item.FirstChild(); field != nullptr;
         field = field->NextSibling()) {
        const std::string_view name = a_list.Name(*field);
        const std::string text(a_list.Data(*field));
        if (name == "type") {
            type = text;
        } else if (name == "path") {
            path = text;
        } else if (name == "offset") {
            offset = std::strtoull(text.c_str(), nullptr, 10);
        } else if (name == "bytes") {
            bytes = std::strtoull(text.c_str(), nullptr, 10);
        }
    }
    const fs::path place = GetTargetPath(a_folder, path);
    if (type == "directory" && !place.empty()) {
        return CreateFolderIfMissing(place);
    }
    if (type == "file" && !place.empty() && offset <= a_packageContent.size() &&
        bytes <= a_packageContent.size() - offset) {
        return CreateFolderIfMissing(place.parent_path()) &&
               OsWriteFileAtomically(place, a_packageContent.substr(offset, bytes)) ==
                   OS_STS_SUCCESS;
    }
    return type != "directory" && type != "file";
}

// Returns the owner of a folder, or of the nearest parent folder that exists.
static uid_t GetFolderOwner(fs::path a_folder)
{
    struct stat state = {};
    while (stat(a_folder.c_str(), &state) != 0 && a_folder.has_relative_path()) {
        a_folder = a_folder.parent_path();
    }
    return state.st_uid;
}

// Unpacks all files with the rights of the folder's owner. If root imports profiles for another
// user, the files then belong to that user.
static bool UnpackAllFiles(const OsXmlDocument& a_list, std::string_view a_packageContent,
                           const std::string& a_folder)
{
    const OsUserRightsScope owner(GetFolderOwner(a_folder));
    for (const OsXmlAtom* item = a_list.Root()->FirstChild(); item != nullptr;
         item = item->NextSibling()) {
        if (a_list.Name(*item) == s_item && !Unpack(a_list, *item, a_packageContent, a_folder)) {
            return false;
        }
    }
    return true;
}

static void PrepareProfilesFolder(const std::string& a_folder)
{
    OsUndoInterruptedFolderReplacement(a_folder);
    const OsUserRightsScope owner(GetFolderOwner(a_folder));
    OsCreateFolderIfMissing(a_folder);
}

EDBSTS DbImportProfiles(const std::string& a_profileFolder, const std::string& a_packagePath)
{
    static constexpr size_t s_minPackageBytes = 27;
    const OsMappedFile file(a_packagePath.c_str());
    const std::string_view package = file.GetContent();
    if (package.size() < s_minPackageBytes) {
        OS_LOG_ERROR("File is too small to be a profile package...<%s>", a_packagePath.c_str());
        return DB_STS_FAILED;
    }
    OsXmlDocument list;
    if (a_profileFolder.empty() || !FindFileList(package, &list)) {
        return DB_STS_FAILED;
    }
    PrepareProfilesFolder(a_profileFolder);
    OsFileReplacer folder;
    if (folder.CreateTemporary(a_profileFolder, OS_FILETYPE_FOLDER) != OS_STS_SUCCESS ||
        !folder.CopyPermissions()) {
        return DB_STS_FAILED;
    }
    if (!UnpackAllFiles(list, package, folder.GetTemporaryPath())) {
        OS_LOG_ERROR("can't unpack...<%s>", a_packagePath.c_str());
        return DB_STS_FAILED;
    }
    return folder.Commit() == OS_STS_SUCCESS ? DB_STS_SUCCESS : DB_STS_FAILED;
}
